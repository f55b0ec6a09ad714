/*
 * Checks, migrates and edits a pool's record of default models per generation purpose and of the
 * models that node menus list. Stored values arrive as `unknown`. The setters pass them through
 * `cleanPreferences`, which throws a coded error, while the readers go through
 * `normalizeModelPreferences`, which answers a damaged record with a marker. Version 1 tells a
 * usable record from such a marker. A setter cleans the record before and after its change, so
 * what it returns has passed the same checks as a stored one.
 */
import { OPERATIONS } from '../inputs/input-profile.ts'
import { boolean, exactRecord, id, ID_PATTERN, list, literal, matches, oneOf, type Fail } from '#shared/kit/records.ts'
import { codedError } from '#shared/kit/errors.ts'
import { unique, withoutAbsent } from '#shared/kit/values.ts'
import { recordOrMarker, type UnavailableMarker } from './unavailable-marker.ts'

export const KINDS = Object.freeze(['image', 'video', 'audio'] as const)
/**
 * A purpose is a bare kind or an operation. `kindOfPurpose` takes the text before the first dot as
 * the kind, so an operation name has to begin with its kind.
 */
export const PURPOSES = Object.freeze([...KINDS, ...OPERATIONS] as const)
/**
 * Bounds the visibility list of each kind separately, not the three together.
 */
export const MAX_ITEMS = 512

export type GenerationKind = (typeof KINDS)[number]
export type GenerationPurpose = (typeof PURPOSES)[number]
export type ModelIdsByKind = Readonly<Record<GenerationKind, readonly string[]>>

export interface ModelSelection {
  readonly modelItemId: string
  readonly specId?: string
  readonly lineId?: string
}

export interface ModelPreferences {
  /**
   * Separates this record from `UnavailableMarker`, whose version is 0; readers test for 1 before
   * they touch the other fields.
   */
  readonly version: 1
  readonly assistantGenerationDefaults: Readonly<Partial<Record<GenerationPurpose, ModelSelection>>>
  readonly nodeModelVisibility: ModelIdsByKind
}

export type StoredModelPreferences = ModelPreferences | UnavailableMarker

/** What the preferences read of a model pool. */
export interface PoolWithPreferences {
  readonly items?: readonly { readonly id: string; readonly capability: string; readonly accessType?: string }[]
  readonly defaults?: Readonly<Partial<Record<string, string>>>
  readonly routeSelections?: Readonly<Record<string, { readonly specId?: string; readonly lineId?: string }>>
  readonly preferences?: unknown
}

/**
 * `sourcePurpose` names the entry that supplied the selection, so it differs from the purpose
 * asked for when the general default of the kind stepped in.
 */
export type DefaultPreference =
  | { readonly status: 'configured'; readonly sourcePurpose: GenerationPurpose; readonly selection: ModelSelection }
  | { readonly status: 'unset' | 'unavailable' }

export interface NodeModelMenu<Option> {
  readonly options: readonly Option[]
  readonly current: Option | null
  readonly hiddenCurrent: boolean
  readonly unavailable: boolean
}

const fail: Fail = () => {
  throw codedError('MODEL_PREFERENCES_INVALID')
}

export const isModelItemId = (value: unknown): value is string => matches(value, ID_PATTERN)
export const kindOfPurpose = (purpose: GenerationPurpose) => purpose.split('.')[0] as GenerationKind

/**
 * Only the outer record is frozen here; what `valueOf` returns goes in as it is.
 */
export function byKind<Value>(valueOf: (kind: GenerationKind) => Value): Readonly<Record<GenerationKind, Value>> {
  return Object.freeze({ image: valueOf('image'), video: valueOf('video'), audio: valueOf('audio') })
}

export function readModelIdsByKind(value: unknown, refusal: Fail): ModelIdsByKind {
  const lists = exactRecord(value, KINDS, refusal)
  return byKind((kind) => list(lists[kind], { max: MAX_ITEMS, distinct: true }, (item) => id(item, refusal), refusal))
}

/**
 * Drops malformed ids and duplicates, so the result meets the id and `distinct` checks of
 * `readModelIdsByKind`.
 */
export function modelIdsOfKind(items: PoolWithPreferences['items'] = [], kind: GenerationKind): string[] {
  return unique(items.filter((item) => item.capability === kind && isModelItemId(item.id)).map((item) => item.id))
}

export function cleanSelection(value: unknown): ModelSelection {
  const record = exactRecord(value, ['modelItemId'], fail, ['specId', 'lineId'])
  // An absent spec or line adds no key at all, because spreading `false` adds nothing; the cleaned
  // record therefore holds no `undefined` values.
  return Object.freeze({
    modelItemId: id(record.modelItemId, fail),
    ...(record.specId !== undefined && { specId: id(record.specId, fail) }),
    ...(record.lineId !== undefined && { lineId: id(record.lineId, fail) }),
  })
}

export function cleanPreferences(value: unknown): ModelPreferences {
  const record = exactRecord(value, ['version', 'assistantGenerationDefaults', 'nodeModelVisibility'], fail)
  // No purpose is required, so an empty record is valid, but a key outside `PURPOSES` is refused.
  const defaults = Object.entries(exactRecord(record.assistantGenerationDefaults, [], fail, PURPOSES))
  return Object.freeze({
    version: literal(record.version, 1, fail),
    assistantGenerationDefaults: Object.freeze(
      Object.fromEntries(defaults.map(([purpose, selection]) => [purpose, cleanSelection(selection)])),
    ),
    nodeModelVisibility: readModelIdsByKind(record.nodeModelVisibility, fail),
  })
}

/** An absent value stays absent: that pool predates the preferences. */
export function normalizeModelPreferences(value: unknown): StoredModelPreferences | undefined {
  // Only `undefined` counts as absent. A stored `null` goes on to `recordOrMarker` instead of
  // starting a migration.
  return value === undefined ? undefined : recordOrMarker(value, cleanPreferences)
}

/**
 * Builds a version-1 record from the older pool fields, for the bare kinds only. With
 * `defaults.image` 'm1' and `routeSelections.m1` holding specId 's1', the image default becomes
 * modelItemId 'm1' with specId 's1'. Ids that fail the check are dropped one by one, so that a bad
 * spec id does not cost the whole default.
 */
export function migrateLegacyModelPreferences(pool: PoolWithPreferences): ModelPreferences {
  const validId = (value: unknown) => (isModelItemId(value) ? value : undefined)
  const defaults = KINDS.flatMap((kind) => {
    const modelItemId = validId(pool.defaults?.[kind])
    // An empty list makes `flatMap` leave the kind out, so it later reads as 'unset'.
    if (!modelItemId) return []
    const route = pool.routeSelections?.[modelItemId]
    return [[kind, withoutAbsent({ modelItemId, specId: validId(route?.specId), lineId: validId(route?.lineId) })]]
  })
  // Every valid model that the pool lists starts out visible.
  return cleanPreferences({
    version: 1,
    assistantGenerationDefaults: Object.fromEntries(defaults),
    nodeModelVisibility: byKind((kind) => modelIdsOfKind(pool.items, kind)),
  })
}

export function modelPreferencesForPool(pool: PoolWithPreferences): StoredModelPreferences {
  // A marker is an object, so `??` lets it through; only absent preferences are migrated, and a
  // damaged record is not replaced by one made from older fields.
  return normalizeModelPreferences(pool.preferences) ?? migrateLegacyModelPreferences(pool)
}

/** A specific purpose without a default of its own takes the general one of its kind. */
export function readDefaultPreference(preferences: unknown, purpose: GenerationPurpose): DefaultPreference {
  // An unknown purpose throws, whereas unusable preferences are reported as 'unavailable'.
  oneOf(purpose, PURPOSES, fail)
  const stored = normalizeModelPreferences(preferences)
  // Covers both a marker and absent preferences, as `stored` is `undefined` in the latter case.
  if (stored?.version !== 1) return Object.freeze({ status: 'unavailable' })
  const defaults = stored.assistantGenerationDefaults
  const sourcePurpose = defaults[purpose] ? purpose : kindOfPurpose(purpose)
  const selection = defaults[sourcePurpose]
  return Object.freeze(selection ? { status: 'configured', sourcePurpose, selection } : { status: 'unset' })
}

export function setDefaultPreference(
  preferences: unknown,
  purpose: GenerationPurpose,
  selection: ModelSelection | null,
): ModelPreferences {
  // Cleans directly instead of normalizing, so absent preferences or a marker throw here and
  // cannot be overwritten by an edit.
  const current = cleanPreferences(preferences)
  oneOf(purpose, PURPOSES, fail)
  const defaults = { ...current.assistantGenerationDefaults }
  // Removing a specific purpose makes `readDefaultPreference` fall back to the default of its
  // kind; removing the kind's own entry leaves it 'unset'.
  if (selection === null) delete defaults[purpose]
  else defaults[purpose] = cleanSelection(selection)
  return cleanPreferences({ ...current, assistantGenerationDefaults: defaults })
}

export function setNodeModelVisibility(
  preferences: unknown,
  kind: GenerationKind,
  modelItemId: string,
  visible: boolean,
): ModelPreferences {
  const current = cleanPreferences(preferences)
  const shown = current.nodeModelVisibility[oneOf(kind, KINDS, fail)]
  // Both arguments are checked before the comparison. If the model is already in the wanted state,
  // the cleaned record comes back unchanged, and a shown id is not appended twice, which the
  // `distinct` check would refuse.
  if (shown.includes(id(modelItemId, fail)) === boolean(visible, fail)) return current
  const next = visible ? [...shown, modelItemId] : shown.filter((other) => other !== modelItemId)
  return cleanPreferences({ ...current, nodeModelVisibility: { ...current.nodeModelVisibility, [kind]: next } })
}

export function projectNodeModelMenu<Option extends { readonly id: string }>(
  preferences: unknown,
  kind: GenerationKind,
  options: readonly Option[],
  currentId = '',
): NodeModelMenu<Option> {
  oneOf(kind, KINDS, fail)
  if (!Array.isArray(options as unknown)) fail()
  const stored = normalizeModelPreferences(preferences)
  // Without a usable record the set is empty: no option is listed, and `unavailable` tells this
  // apart from a user who hid everything.
  const visible = new Set(stored?.version === 1 ? stored.nodeModelVisibility[kind] : [])
  // Searched among all options, not just the visible ones, so a node whose model was hidden still
  // gets it as `current`, with `hiddenCurrent` set.
  const current = options.find((option) => option.id === currentId) ?? null
  return {
    options: options.filter((option) => visible.has(option.id)),
    current,
    hiddenCurrent: current !== null && !visible.has(current.id),
    unavailable: stored?.version !== 1,
  }
}
