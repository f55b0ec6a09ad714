/*
 * Offers the picture models that an account can use and later checks that a planned choice still
 * fits. For an offer, qualify turns the context's model options into bindings, reads a snapshot
 * for their one appId and joins both with the user's default preference. Because account and
 * settings can change while it waits, it compares them again after the read. verifyDraft makes a
 * similar check for a stored plan but reads no new snapshot.
 */
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import type { MediaCatalogFacts } from '#shared/assistant/catalogue/types.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { asRecord, unique } from '#shared/kit/values.ts'
import { readDefaultPreference } from '#shared/models/cloud/model-preferences.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { type ModelBinding, resolveHarnessModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import type { ImageCatalogChoices } from '#main/assistant/records/generation/images/catalog.ts'
import {
  assertQualifiedImageSelection,
  failChoices,
  qualifyImageCatalogChoices,
} from '#main/assistant/records/generation/images/choices.ts'
import type { CatalogContext } from '#main/assistant/records/generation/purposes.ts'
import type { ReadRunAccount } from '../run-account.ts'
import type { ImageSelection } from './image-selection.ts'

export interface ImageCatalogNeeds {
  readonly account: ReadRunAccount
  readonly readSettings: () => Pick<DesktopSettings, 'model' | 'cloud'>
  readonly readSnapshot: ImageSelection['readCatalogSnapshot']
}

/** What a plan with a chosen picture model brings along. */
export type ImageSelectingPlan = {
  readonly source: ToolSource
  readonly imageChoices: ImageCatalogChoices
  readonly expectedConfiguration: Parameters<typeof assertQualifiedImageSelection>[1]
}

const same = (a: unknown, b: unknown): boolean => canonicalJson(a ?? null) === canonicalJson(b ?? null)

export type ImageCatalogOwner = ReturnType<typeof createHarnessImageCatalogOwner>

/** Reads the service's catalogue anew for each call: an answer is never mixed from two accounts or two settings. */
export function createHarnessImageCatalogOwner({ account, readSettings, readSnapshot }: ImageCatalogNeeds) {
  const preferencesOf = () => asRecord(asRecord(readSettings().model).pool).preferences

  function bindingsOf({ mediaCatalogFacts }: CatalogContext): readonly ModelBinding[] {
    const settings = readSettings()
    const { imageModelOptions } = mediaCatalogFacts as MediaCatalogFacts
    // Options that do not resolve to a binding are dropped one by one; another kind of error ends
    // the whole reading.
    return imageModelOptions.flatMap(({ id }) => {
      try {
        return [resolveHarnessModelBinding(settings, 'image', id)]
      } catch (failure) {
        // Not a model of the service.
        if (errorCode(failure) === 'MAIN_GENERATION_MODEL_CHANGED') return []
        throw failure
      }
    })
  }

  return Object.freeze({
    async qualify({ scope }: ToolSource, context: CatalogContext, signal: AbortSignal): Promise<ImageCatalogChoices> {
      const assertGoing = () => (signal.aborted ? failChoices('STOPPED') : undefined)
      assertGoing()
      const accountDigest = await account(scope)
      const modelBindings = bindingsOf(context)
      // A snapshot is read for a single appId. Bindings for a, a give one; bindings for a, b fail
      // with NO_MODEL, as does an empty list.
      const [appId, ...others] = unique(modelBindings.map((binding) => binding.appId))
      if (appId === undefined || others.length > 0) return failChoices('NO_MODEL')
      assertGoing()
      const snapshot = await readSnapshot({ scope, accountDigest, appId, signal })
      const assertAccount = async () => {
        // Compares with the digest taken at the start, which also went into the snapshot request.
        // An abort ends with the same code as a changed account.
        if (signal.aborted || (await account(scope)) !== accountDigest) failChoices('ACCOUNT_CHANGED')
      }
      await assertAccount()
      // Settings are read a second time here, so a binding that changed during the snapshot read
      // is not joined with the older list.
      if (!same(bindingsOf(context), modelBindings)) failChoices('MODEL_BINDING_CHANGED')
      const preferences = preferencesOf()
      const hasPreferences = preferences !== undefined
      const defaultPreference = hasPreferences ? readDefaultPreference(preferences, 'image.generate') : undefined
      const choices = qualifyImageCatalogChoices({ snapshot, context, modelBindings, defaultPreference })
      // With preferences in the settings, the account is confirmed once more after they were used.
      if (hasPreferences) await assertAccount()
      return choices
    },

    /** Whether a choice that was planned may still be made. */
    async verifyDraft(plan: ImageSelectingPlan, signal: AbortSignal): Promise<boolean> {
      const { source, imageChoices, expectedConfiguration } = plan
      const { modelItemId, modelId, appId } = assertQualifiedImageSelection(imageChoices, expectedConfiguration)
      // Asked before and after the binding is resolved, so an account change or an abort in
      // between also gives false.
      const isOwn = async () => !signal.aborted && (await account(source.scope)) === imageChoices.snapshot.accountDigest
      if (!(await isOwn())) return false
      const binding = resolveHarnessModelBinding(readSettings(), 'image', modelItemId)
      // The model item may still exist yet point to another model or app; both ids must equal the
      // planned ones.
      return binding.modelId === modelId && binding.appId === appId && (await isOwn())
    },
  })
}
