/*
 * Turns one model as the service sent it into the public catalogue entry, or into nothing. The
 * generation capability is judged first, because the input hints in the binding are derived from
 * it. The binding then supplies the runtime identity and defaults, which are regrouped under
 * `runtime`. An unusable capability does not remove the model; it is only marked unavailable.
 */
import { normalizeCloudModelBinding } from '#shared/models/cloud/model-binding.ts'
import type { CatalogGenerationRun, CloudCatalogModel } from '#shared/models/cloud/model-catalog.ts'
import { hasInputConstraints } from '#shared/models/inputs/input-constraints.ts'
import { generationInputHintsFromCapability } from '#shared/models/inputs/input-hints.ts'
import type { ProfileInputs } from '#shared/models/inputs/input-profile.ts'
import { hasImageControls, supportsProtocol } from '#shared/models/midjourney/image-controls.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, isOneOf, trimmedText, withoutAbsent } from '#shared/kit/values.ts'
import { GENERATION_RUN_V2, legacySpecFields, type NegotiatedProtocols } from './protocols.ts'

const UNAVAILABLE: CatalogGenerationRun = Object.freeze({ protocol: 'unavailable' })

/** Each protocol's own strict reader; it throws on what it cannot use. */
export interface CapabilityCleaners {
  readonly v2: (value: unknown) => CatalogGenerationRun & { readonly inputProfiles: readonly ProfileInputs[] }
  readonly v1: (value: unknown) => CatalogGenerationRun
}

/**
 * A profile may use only what was negotiated, since the client could not honour the rest. The mere
 * presence of `imageActions` rules it out, even when empty.
 */
function isUsable(profile: ProfileInputs, negotiated: NegotiatedProtocols): boolean {
  if (Object.hasOwn(profile, 'imageActions')) return false
  if (hasInputConstraints(profile) && !negotiated.generationProfileProtocol) return false
  return (
    !hasImageControls(profile) || supportsProtocol(negotiated.generationImageProtocol, profile.imageControls?.protocol)
  )
}

function publicGenerationCapability(value: unknown, negotiated: NegotiatedProtocols, cleaners: CapabilityCleaners) {
  // Not sent stays absent, whereas null goes on and ends as unavailable.
  if (value === undefined) return undefined
  const { protocol } = asRecord(value)
  if (protocol === 'generation-run-v1') return orNull(() => cleaners.v1(value)) ?? UNAVAILABLE
  const capability = protocol === GENERATION_RUN_V2 ? orNull(() => cleaners.v2(value)) : null
  // One unusable profile makes the whole capability unavailable. A failed reader or an unknown
  // protocol leaves null here, which ends the same way.
  return capability?.inputProfiles.every((profile) => isUsable(profile, negotiated)) ? capability : UNAVAILABLE
}

/** Nothing for a model without id, known capability or runtime identity; a broken default spec contract throws. */
export function normalizeCatalogModel(
  value: unknown,
  negotiated: NegotiatedProtocols,
  cleaners: CapabilityCleaners,
): CloudCatalogModel | undefined {
  // Both names are taken out so that spreading `model` below cannot carry in a legacy default that
  // was not negotiated; only legacySpecFields may add it.
  const { runtime: sentRuntime, legacyDefaultSpecId: _onlyByContract, ...model } = asRecord(value)
  const id = trimmedText(model.id)
  if (!id || !isOneOf(model.capability, ['assistant', 'image', 'video', 'audio'])) return undefined
  const runtime = asRecord(sentRuntime)
  const generationRun = publicGenerationCapability(model.generationRun, negotiated, cleaners)
  // The runtime fields follow the spread, so they win over members of the same name on the model
  // itself, even when undefined.
  const binding = normalizeCloudModelBinding({
    ...model,
    appId: runtime.appId,
    modelId: runtime.modelId,
    endpoint: runtime.endpoint,
    quoteEndpoint: runtime.quoteEndpoint,
    defaultSpecId: runtime.defaultSpecId,
    defaultLineId: runtime.defaultLineId,
    allowedTaskTypes: runtime.allowedTaskTypes,
    ...legacySpecFields(runtime, negotiated),
    generationInputHints: generationInputHintsFromCapability(generationRun, id),
  })
  if (!binding) return undefined

  const { appId, modelId, endpoint, quoteEndpoint, allowedTaskTypes, ...withDefaults } = binding
  // What is left in `described`, such as the input hints, goes to the top level of the entry; the
  // defaults move into `runtime`.
  const { defaultSpecId, legacyDefaultSpecId, defaultLineId, lineOptions = [], ...described } = withDefaults
  const defaults = { defaultSpecId, legacyDefaultSpecId, defaultLineId }
  // Undefined members are removed but null ones stay, so a default spec explicitly declared as
  // null remains visible.
  return withoutAbsent({
    id,
    title: trimmedText(model.title) || id,
    description: trimmedText(model.description),
    capability: model.capability,
    runtime: withoutAbsent({ appId, modelId, endpoint, quoteEndpoint, ...defaults, allowedTaskTypes }),
    ...described,
    lineOptions,
    generationRun,
  })
}
