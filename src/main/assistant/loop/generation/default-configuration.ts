/*
 * Turns the model that the user's settings prefer for an image, video or audio purpose into a
 * configuration for the canvas. `read` first decides whether defaults apply at all, then takes the
 * account, the settings and the model binding, and lets `selectionOf` match the choice against the
 * catalogue. At the end it reads the account and the settings once more and fails if they differ,
 * so that an answer belongs to one state of both.
 */
import { resolveExpectedBasicConfigurationV2 } from '#shared/assistant/capabilities/expected-configuration.ts'
import type { MediaConfigurationBundle, PrivateModel } from '#shared/assistant/catalogue/types.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import { operationsForPurpose } from '#shared/models/cloud/model-preference-capabilities.ts'
import {
  type GenerationPurpose,
  type ModelSelection,
  readDefaultPreference,
} from '#shared/models/cloud/model-preferences.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { type ModelBinding, resolveHarnessModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import { bundleOf, type CatalogContext, operationsOf, requested } from '../../records/generation/purposes.ts'
import { harnessUsesGenerationRunImages } from '../../records/registry/revisions.ts'
import type { DefaultConfiguration } from '../canvas-tools/types.ts'
import type { ReadRunAccount } from './run-account.ts'

type Settings = Pick<DesktopSettings, 'model' | 'cloud'>

/** Undefined where defaults do not apply: the canvas's own hold then. */
export type ReadDefaultConfiguration = (
  source: ToolSource,
  context: CatalogContext,
  signal?: AbortSignal,
) => Promise<DefaultConfiguration | undefined>

function fail(reason: 'STOPPED' | 'ACCOUNT_CHANGED' | 'CHANGED'): never {
  throw new Error(`MAIN_GENERATION_DEFAULT_${reason}`)
}

const preferencesOf = ({ model }: Settings): unknown => asRecord(asRecord(model).pool).preferences
/**
 * Null and undefined count as equal here, so a value that is absent on both sides is no change.
 */
const same = (a: unknown, b: unknown): boolean => canonicalJson(a ?? null) === canonicalJson(b ?? null)

const GENERAL_PURPOSES = { image: 'image.generate', video: 'video.generate', audio: 'audio' } as const

/** The user's own choice, exactly as he made it; never another model in its place. */
function selectionOf(
  kind: MediaKind,
  purpose: GenerationPurpose,
  { modelItemId, specId, lineId }: ModelSelection,
  context: CatalogContext,
  binding: ModelBinding,
): DefaultConfiguration | null {
  const { descriptor, bundle } = bundleOf(context)
  const models = bundle[`${kind}Models`] as readonly PrivateModel<
    MediaConfigurationBundle['audioModels'][0]['specs'][0]
  >[]
  // The id has to be unique in the catalogue: with two models of the same id `others` is not
  // empty, and the choice is given up instead of taking the first.
  const [model, ...others] = models.filter(({ rawModel }) => rawModel.id === modelItemId)
  const isBound = model?.rawModel.runtimeModelId === binding.modelId && others.length === 0
  if (!isBound || (lineId !== undefined && model.lineId !== lineId)) return null
  // Without a `specId` the model's default spec is taken. With one, only that spec will do, and
  // the default does not step in when it is gone.
  const spec = model.specs.find(({ publicSpec, rawSpec }) =>
    specId === undefined ? publicSpec.choiceId === model.defaultSpecChoiceId : rawSpec.id === specId,
  )
  if (!spec) return null
  const operations = operationsOf(model.rawModel, spec.rawSpec)
  // A spec may exist and still offer no operation for this purpose, and then the choice cannot be
  // met.
  if (operationsForPurpose(purpose, binding.modelId, spec.rawSpec.id, operations).length === 0) return null
  const { snapshotDigest } = descriptor.mediaConfiguration
  const configuration = {
    snapshotDigest,
    modelChoiceId: model.choiceId,
    specChoiceId: spec.publicSpec.choiceId,
  }
  const expected = resolveExpectedBasicConfigurationV2({ kind, configuration }, descriptor)
  return expected.kind === 'text' ? null : { status: 'configured', kind, selection: expected.selection }
}

export function createHarnessGenerationDefaults({
  readSettings,
  account,
}: {
  readonly readSettings: () => Settings
  readonly account: ReadRunAccount
}): { readonly read: ReadDefaultConfiguration } {
  return Object.freeze({
    async read(source, context, signal) {
      const { kind } = source.arguments
      // Video and audio take defaults at every registry revision, images only at those that
      // `harnessUsesGenerationRunImages` accepts.
      const applies =
        isOneOf(kind, ['video', 'audio']) ||
        (kind === 'image' && harnessUsesGenerationRunImages(source.registryRevision))
      // Undefined says that defaults have no part in this call. It differs from the `unavailable`
      // at the end, which says that they apply but give no usable choice.
      if (!applies || preferencesOf(readSettings()) === undefined) return undefined
      if (signal?.aborted) fail('STOPPED')

      const accountDigest = await account(source.scope)
      // Read again, as the settings may have changed while the account was awaited. From here to
      // the second account call nothing is awaited, so preferences, binding and choice come from
      // this one snapshot.
      const settings = readSettings()
      const preferences = preferencesOf(settings)
      const purpose = (requested(source) ?? GENERAL_PURPOSES[kind]) as GenerationPurpose
      const preference = readDefaultPreference(preferences, purpose)
      const { selection } = preference as { readonly selection?: ModelSelection }
      const bindingIn = (current: Settings) =>
        selection && orNull(() => resolveHarnessModelBinding(current, kind, selection.modelItemId))
      const binding = bindingIn(settings)
      const chosen = binding && orNull(() => selectionOf(kind, purpose, selection!, context, binding))

      if (signal?.aborted) fail('STOPPED')
      if ((await account(source.scope)) !== accountDigest) fail('ACCOUNT_CHANGED')
      const now = readSettings()
      // The binding matters only if something was chosen. Without a choice, unchanged preferences
      // are enough to answer `unavailable`.
      if (!same(preferencesOf(now), preferences) || (chosen && !same(bindingIn(now), binding))) fail('CHANGED')
      return chosen ?? { status: 'unavailable', kind }
    },
  })
}
