/*
 * Judges whether a remembered selection can serve a purpose, and gives purposes without a default
 * the first catalogue selection that passes the same judgement. The checks run from the question
 * to the pool item, the catalogue model, the route and finally its operations, and the first
 * shortfall is the answer, so their order decides which reason a caller sees. Catalogue data
 * counts as unknown and is read through helpers that accept malformed values.
 */
import { OPERATIONS } from '../inputs/input-profile.ts'
import { matches } from '#shared/kit/records.ts'
import { asList, asRecord, isOneOf, isRecord, unique, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import type { CloudModelBinding } from './model-binding.ts'
import {
  kindOfPurpose,
  PURPOSES,
  setDefaultPreference,
  type GenerationKind,
  type GenerationPurpose,
  type ModelSelection,
  type StoredModelPreferences,
} from './model-preferences.ts'

// Whether the catalogue says that a remembered selection can serve a purpose. This authorizes nothing.

type Shortfall = 'invalid' | 'unavailable' | 'wrong-purpose' | 'catalog-unavailable' | 'selection-required'

/**
 * The selection in a compatible answer is the resolved one, with default spec and line filled in,
 * so it can hold more than the one asked about.
 */
export type SelectionFitness =
  | { readonly status: Shortfall }
  | { readonly status: 'compatible'; readonly selection: ModelSelection; readonly operations: readonly string[] }

export interface SelectionQuestion {
  readonly purpose: string
  readonly selection: ModelSelection | null | undefined
  readonly poolItems: readonly {
    readonly id: string
    readonly capability: string
    readonly accessType: string
    readonly cloud?: Pick<CloudModelBinding, 'modelId' | 'appId'>
  }[]
  /**
   * No list at all gives 'catalog-unavailable', whereas an empty list means that the model is
   * 'unavailable'.
   */
  readonly catalogModels: readonly object[] | null | undefined
}

interface CatalogRoute {
  readonly spec: UnknownRecord
  readonly specId: string
  /**
   * Undefined when the model routes automatically.
   */
  readonly lineId: string | undefined
}

/**
 * A general purpose is served as soon as one of its operations is offered.
 */
const GENERAL_PURPOSES: ReadonlyMap<string, readonly string[]> = new Map([
  ['image', ['image.generate', 'image.edit']],
  ['video', ['video.generate']],
  ['audio', ['audio.generate', 'audio.speech', 'audio.music']],
])

export function desiredOperations(purpose: string): readonly string[] {
  // A specific purpose stands for itself. An unknown one wants nothing, so no operation can match
  // it.
  return GENERAL_PURPOSES.get(purpose) ?? (isOneOf(purpose, OPERATIONS) ? [purpose] : [])
}

export function operationsForPurpose(
  purpose: string,
  modelId: string,
  specId: string,
  operations: readonly string[],
): string[] {
  // The one model whose generic audio operation is speech; names and labels never decide this.
  const speaks = purpose === 'audio.speech' && modelId === 'tessary-torvaline-s1' && specId === 'speech'
  const wanted = [...desiredOperations(purpose), ...(speaks ? ['audio.generate'] : [])]
  // The result holds offered operations only: for 'image' with 'image.edit' and 'video.generate'
  // on offer it is ['image.edit'].
  return unique(operations.filter((operation) => wanted.includes(operation)))
}

/** The record with this id, when exactly one has it. */
function theOne(records: unknown, id: unknown): UnknownRecord | undefined {
  // Without the type test an undefined id would match a record that has no id. Duplicates count as
  // not found, because taking either would be a guess.
  const found = asList(records).filter((record) => isRecord(record) && typeof id === 'string' && record.id === id)
  return found.length === 1 ? asRecord(found[0]) : undefined
}

export function evaluateModelPreferenceSelection(question: SelectionQuestion): SelectionFitness {
  const { purpose, selection, poolItems, catalogModels } = question
  // The purpose is checked here so that kindOfPurpose is given known ones only.
  if (!isOneOf(purpose, PURPOSES) || !selection || !matches(selection.modelItemId, /^[^\u0000-\u001f\u007f]{1,180}$/)) {
    return { status: 'invalid' }
  }
  const kind = kindOfPurpose(purpose)
  const item = theOne(poolItems, selection.modelItemId)
  const { modelId, appId } = asRecord(item?.cloud)
  // An item of the user's own is 'unavailable' even if its id fits, since the catalogue is
  // searched by the cloud binding's model id.
  if (item?.accessType !== 'cloud' || typeof modelId !== 'string' || !modelId) return { status: 'unavailable' }
  // This comes before the catalogue is looked at, so a wrong kind is reported even while the
  // catalogue is missing.
  if (item.capability !== kind) return { status: 'wrong-purpose' }
  if (!Array.isArray(catalogModels)) return { status: 'catalog-unavailable' }

  const model = theOne(catalogModels, modelId)
  const runtime = asRecord(model?.runtime)
  // A missing model fails the first comparison. Both ids in the runtime must equal the binding, so
  // an entry for another app does not pass for this one.
  if (model?.capability !== kind || runtime.modelId !== modelId || runtime.appId !== appId) {
    return { status: 'unavailable' }
  }
  const route = routeOf(model, selection)
  if (typeof route === 'string') return { status: route }

  const offered = offeredOperations(model, kind, route)
  const operations = operationsForPurpose(purpose, modelId, route.specId, offered)
  // Operations that miss the purpose mean the wrong model for it; no operations at all mean that
  // the catalogue says too little to judge.
  if (operations.length === 0) return { status: offered.length > 0 ? 'wrong-purpose' : 'catalog-unavailable' }
  const resolved = withoutAbsent({ modelItemId: selection.modelItemId, specId: route.specId, lineId: route.lineId })
  return { status: 'compatible', selection: resolved, operations }
}

function routeOf(model: UnknownRecord, selection: ModelSelection): CatalogRoute | Shortfall {
  const runtime = asRecord(model.runtime)
  // A name that cannot be found is 'unavailable'. If nothing was named and the default does not
  // help, the user has to choose.
  const missing = (named: string | undefined): Shortfall => (named ? 'unavailable' : 'selection-required')
  let line: UnknownRecord | undefined
  if (model.routingMode === 'user_select') {
    // A blank line id counts as none and gives way to the default.
    line = theOne(model.lineOptions, selection.lineId || runtime.defaultLineId)
    if (!line) return missing(selection.lineId)
  } else if (model.routingMode !== 'auto' || selection.lineId !== undefined) {
    // A line named under automatic routing is refused rather than ignored, and so is an unknown
    // routing mode.
    return 'unavailable'
  }
  // With a line chosen, the spec has to be among that line's own specs; the model's list does not
  // count.
  const spec = theOne((line ?? model).specs, selection.specId || runtime.defaultSpecId)
  return spec ? { spec, specId: String(spec.id), lineId: line && String(line.id) } : missing(selection.specId)
}

function offeredOperations(model: UnknownRecord, kind: GenerationKind, route: CatalogRoute): string[] {
  // Task types speak for a model only if generationRun is undefined. A present but malformed one
  // leads to no operations, not back to the task types.
  if (model.generationRun === undefined) return operationsOfTaskTypes(model, route.spec)
  const capability = asRecord(model.generationRun)
  const profiles = asList(capability.inputProfiles)
    .filter(isRecord)
    .filter((profile) => profile.specId === route.specId)
  // Profiles of this protocol are matched one by one against the route and name their operation in
  // full. The older protocol is accepted or refused as a whole, and for automatic routing only.
  if (capability.protocol === 'generation-run-v2') {
    return profiles.filter((profile) => servesRoute(profile, model, route)).map(({ operation }) => String(operation))
  }
  const usable =
    capability.protocol === 'generation-run-v1' &&
    capability.mediaKind === kind &&
    capability.fundingContext === 'model-task-v2' &&
    model.routingMode === 'auto'
  return usable ? profiles.flatMap((profile) => operationsOfFirstProtocol(kind, profile.operation)) : []
}

function servesRoute(profile: UnknownRecord, model: UnknownRecord, route: CatalogRoute): boolean {
  const { mode, lineId } = asRecord(profile.selection)
  return (
    profile.modelId === model.id &&
    mode === model.routingMode &&
    asList(profile.fundingContexts).includes('model-task-v2') &&
    (mode !== 'user_select' || lineId === route.lineId)
  )
}

function operationsOfFirstProtocol(kind: GenerationKind, operation: unknown): string[] {
  // Each video profile counts as generation, whatever its operation says. For audio, 'speech'
  // becomes 'audio.speech', and an image profile yields nothing here.
  if (kind === 'video') return ['video.generate']
  return kind === 'audio' && isOneOf(operation, ['speech', 'generate']) ? [`audio.${operation}`] : []
}

function operationsOfTaskTypes(model: UnknownRecord, spec: UnknownRecord): string[] {
  const ownTypes = asList(spec.taskTypes)
  // The spec's own types replace the model's list and are not added to it.
  const taskTypes = ownTypes.length > 0 ? ownTypes : asList(asRecord(model.runtime).allowedTaskTypes)
  // The prefix is cut off to get the operation names used elsewhere: 'content-node.image.edit'
  // becomes 'image.edit'.
  return taskTypes.filter((type) => typeof type === 'string').map((type) => type.replace(/^content-node\./, ''))
}

/** Without a default for these the assistant could make no node of their kind. */
const NEEDED_PURPOSES: readonly GenerationPurpose[] = [
  'image',
  'video',
  'audio',
  'audio.transcribe',
  'audio.voice-clone',
]

/** Each model's specs as its generations name them. */
function selectionsOf(model: UnknownRecord, poolItems: SelectionQuestion['poolItems']): ModelSelection[] {
  const { inputProfiles, protocol } = asRecord(model.generationRun)
  // If several items are bound to the model, the first in the pool is the one that gets chosen.
  const item = poolItems.find(({ cloud }) => cloud?.modelId === model.id)
  if (!item || protocol !== 'generation-run-v2') return []
  return asList(inputProfiles).map((profile) => {
    const { selection, specId } = asRecord(profile)
    const { lineId } = asRecord(selection)
    // The cast checks nothing. A candidate is evaluated in withUsualDefaults before it becomes a
    // default.
    return withoutAbsent({ modelItemId: item.id, specId, lineId }) as ModelSelection
  })
}

/** A purpose for which nobody chose gets the first model and spec that can do it. What is stored stays. */
export function withUsualDefaults(
  preferences: StoredModelPreferences,
  { catalogModels, poolItems }: Pick<SelectionQuestion, 'poolItems' | 'catalogModels'>,
): StoredModelPreferences {
  // Preferences of another version are handed back untouched, since they have no defaults that
  // could be read or extended here.
  if (preferences.version !== 1) return preferences
  // Candidates stand in catalogue order and, within a model, in profile order, which settles what
  // counts as first.
  const offered = asList(catalogModels).flatMap((model) => selectionsOf(asRecord(model), poolItems))
  return NEEDED_PURPOSES.reduce<StoredModelPreferences>((current, purpose) => {
    // A purpose that already has a choice is passed over, even if that choice would no longer be
    // judged compatible.
    if (current.version !== 1 || current.assistantGenerationDefaults[purpose]) return current
    const usual = offered.find((selection) => {
      return evaluateModelPreferenceSelection({ purpose, selection, poolItems, catalogModels }).status === 'compatible'
    })
    // Where nothing fits, the purpose stays without a default.
    return usual ? setDefaultPreference(current, purpose, usual) : current
  }, preferences)
}
