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

export const actionModelTitle = (item?: { readonly title: string }): string => item?.title.slice(0, 160) || 'MJ'

/** The model and the fee of an action node, discovered anew from its source picture. */
export async function readMjActionCatalog(question: ActionCatalogQuestion): Promise<MjActionCatalog> {
  const { binding, intentJson, title, signal, ...access } = question
  const intent = decode(intentJson)
  const { origin, protocol } = intent
  const isOfSource =
    binding.kind === 'image' && binding.appId === origin.appId && binding.modelId === intent.sourceModelId
  if (!isOfSource || access.expectedAccountDigest !== origin.accountDigest) fail('ACTION_ACCOUNT')
  const discovery = await createMjActionHttp({ ...access, protocol }).read(origin, signal)
  return discovery.availability === 'available' ? catalogFor({ intent, discovery, title }) : fail(discovery.reasonCode)
}
