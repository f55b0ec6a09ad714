/*
 * Ties an action on a generated picture to the cloud model that can run it. One path picks a pool
 * item for a source that has just been discovered; the other starts from a stored draft, asks for
 * the discovery again and builds a catalogue from it. Both refuse with a coded failure when the
 * binding's app or model differs from the source's.
 */
import type { MediaKind } from '#shared/canvas/types.ts'
import { modelSettingsForCloudRuntime } from '#shared/models/cloud/model-choice.ts'
import type { ModelPoolItem } from '#shared/models/cloud/model-pool-types.ts'
import type { AvailableDiscovery } from '#shared/models/midjourney/action-discovery.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { decode } from '#shared/models/midjourney/action-draft.ts'
import { fail } from '#shared/models/protocols/run-v2/core.ts'
import type { ModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import { catalogFor, type MjActionCatalog } from '../../runs/v2/actions/action-catalog.ts'
import { createMjActionHttp, type MjActionHttpOptions } from '../../runs/v2/actions/action-http.ts'

export interface ActionCatalogQuestion extends Omit<MjActionHttpOptions, 'protocol'> {
  readonly binding: ModelBinding
  /** The node's stored action draft. */
  readonly intentJson: unknown
  readonly title: string
  readonly signal?: AbortSignal
}

/**
 * An empty title falls back to 'MJ' just as a missing item does, because the test is for a falsy
 * value.
 */
export const actionModelTitle = (item?: { readonly title: string }): string => item?.title.slice(0, 160) || 'MJ'

export interface ActionModelNeeds {
  readonly readSettings: () => Pick<DesktopSettings, 'model' | 'cloud'>
  readonly modelBinding: (kind: MediaKind, modelItemId: string) => ModelBinding
}

/** The pool item that runs the actions: the node's own, else the only one of the source's model. */
export function matchActionModel(
  { readSettings, modelBinding }: ActionModelNeeds,
  { appId, sourceSnapshot }: AvailableDiscovery,
  ownItemId: unknown,
): ModelPoolItem {
  const isOfSource = (bound?: { readonly appId?: string; readonly modelId?: string }) =>
    bound?.appId === appId && bound.modelId === sourceSnapshot.modelId
  const { model, cloud } = readSettings()
  const items = modelSettingsForCloudRuntime(model, cloud).pool.items.filter(
    (item) => item.capability === 'image' && item.accessType === 'cloud' && isOfSource(item.cloud),
  )
  // An own id that is not among the matching items is passed over, not refused. With two matches
  // and no own one the result is undefined, so the call fails instead of picking one by chance.
  const item = items.find((each) => each.id === ownItemId) ?? (items.length === 1 ? items[0] : undefined)
  // The pool entry does not decide alone: the binding resolved for its id must name the same app
  // and model.
  return item && isOfSource(modelBinding('image', item.id)) ? item : fail('ACTION_MODEL_UNAVAILABLE')
}

/** The model and the fee of an action node, discovered anew from its source picture. */
export async function readMjActionCatalog(question: ActionCatalogQuestion): Promise<MjActionCatalog> {
  const { binding, intentJson, title, signal, ...access } = question
  const intent = decode(intentJson)
  const { origin, protocol } = intent
  const isOfSource =
    binding.kind === 'image' && binding.appId === origin.appId && binding.modelId === intent.sourceModelId
  // These checks stand before the request, so a draft of another account, app or model fails
  // without asking the service.
  if (!isOfSource || access.expectedAccountDigest !== origin.accountDigest) fail('ACTION_ACCOUNT')
  const discovery = await createMjActionHttp({ ...access, protocol }).read(origin, signal)
  return discovery.availability === 'available' ? catalogFor({ intent, discovery, title }) : fail(discovery.reasonCode)
}
