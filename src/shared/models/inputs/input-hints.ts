/*
 * Derives hints from a capability and reads stored hints back through the same strict path.
 * generationInputHintsFromCapability picks the relevant fields and hands them to
 * normalizeGenerationInputHints, which runs readHints and answers a refusal with one shared
 * unavailable record. Callers must tell two results apart: undefined means there are no hints to
 * speak of, the unavailable record means there were some that cannot be used.
 */
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { exactRecord, list, literal, matching, nullable, oneOf, orNull, refuse } from '#shared/kit/records.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { assertInputProfile, FIELDS, readImageControls } from '../midjourney/image-controls.ts'
import { MAX_PROFILES, OPERATIONS, PARAMETER_NAMES, type ProfileInputs } from './input-profile.ts'
import { readInputLimits, readParameterSchema, readReferenceRules } from './profile-readers.ts'

// A read-only projection of a model's input profiles, kept with the model so that a page can show and pre-check what
// it accepts. Hints authorize nothing, and they are all or nothing: one bad profile makes the record unavailable.

export const SCHEMA = 'catalog-generation-input-hints-v1'

export interface GenerationInputProfile extends ProfileInputs {
  /** Null for a model that the service routes itself. */
  readonly lineId: string | null
}

export interface GenerationInputHints {
  readonly schema: typeof SCHEMA
  readonly revision: string
  readonly profiles: readonly GenerationInputProfile[]
}

/**
 * One object is shared by all callers, hence the freezing. Its revision also satisfies the pattern
 * in `id`, so consumers can treat it as an ordinary record without profiles.
 */
const UNAVAILABLE: GenerationInputHints = Object.freeze({
  schema: SCHEMA,
  revision: 'unavailable',
  profiles: Object.freeze([]),
})

/** Hints pass through every cleaning of the settings and every keystroke's check; frozen ones are checked once. */
const checkedHints = new WeakSet<object>()

const fail = refuse('GENERATION_INPUT_HINTS_INVALID')
/**
 * The anchors make the whole string count: 1 to 80 characters, so an empty id or one with a space
 * or slash is refused.
 */
const id = (value: unknown) => matching(value, /^[A-Za-z0-9._:-]{1,80}$/, fail)

function readProfile(value: unknown): GenerationInputProfile {
  const keys = ['specId', 'lineId', 'operation', 'parameterSchema', 'referenceRules', 'inputLimits'] as const
  const record = exactRecord(value, keys, fail, ['imageControls'])
  // The mere presence of imageControls widens the permitted parameter names by FIELDS. The same
  // parameter can therefore be valid in a marked profile and refused in a plain one.
  const isMarked = 'imageControls' in record
  const parameterNames = isMarked ? [...PARAMETER_NAMES, ...FIELDS] : PARAMETER_NAMES
  const profile = {
    specId: id(record.specId),
    lineId: nullable(record.lineId, id),
    operation: oneOf(record.operation, OPERATIONS, fail),
    parameterSchema: readParameterSchema(record.parameterSchema, parameterNames, fail),
    referenceRules: readReferenceRules(record.referenceRules, fail),
    ...(isMarked && { imageControls: readImageControls(record.imageControls) }),
    inputLimits: readInputLimits(record.inputLimits, fail),
  }
  // Runs last, on members that have already been read, and before the profile can reach the
  // finished hints.
  assertInputProfile(profile)
  return profile
}

function readHints(value: unknown): GenerationInputHints {
  // Membership goes by object identity, so a copy made through JSON is read in full again.
  if (checkedHints.has(asRecord(value))) return value as GenerationInputHints
  const record = exactRecord(value, ['schema', 'revision', 'profiles'], fail)
  const hints = deepFreeze<GenerationInputHints>({
    schema: literal(record.schema, SCHEMA, fail),
    revision: id(record.revision),
    profiles: list(record.profiles, { max: MAX_PROFILES }, readProfile, fail),
  })
  // Reached only after every profile has passed. The deep freeze comes first, because a remembered
  // object that could still change would skip the check with new contents.
  checkedHints.add(hints)
  return hints
}

/** Absent hints stay absent: that model publishes no profiles. */
export function normalizeGenerationInputHints(value: unknown): GenerationInputHints | undefined {
  return value === undefined ? undefined : (orNull(() => readHints(value)) ?? UNAVAILABLE)
}

function hintOf(profile: UnknownRecord): UnknownRecord {
  const { specId, operation, parameterSchema, referenceRules, inputLimits, imageControls } = profile
  const selection = asRecord(profile.selection)
  // A line is exposed only where the user chooses it; under another mode the hint carries null,
  // which is what a selection without a line is matched against.
  const lineId = selection.mode === 'user_select' ? selection.lineId : null
  const hint = { specId, lineId, operation, parameterSchema, referenceRules, inputLimits }
  // The key is left out instead of being set to undefined, because readProfile tests it with `in`
  // and would take the profile for a marked one.
  return imageControls === undefined ? hint : { ...hint, imageControls }
}

export function generationInputHintsFromCapability(
  capability: unknown,
  modelId?: string,
): GenerationInputHints | undefined {
  const { protocol, revision, inputProfiles } = asRecord(capability)
  if (!capability || protocol === 'generation-run-v1') return undefined
  // An unknown protocol or a missing profile list counts as unusable, not as absent.
  if (protocol !== 'generation-run-v2' || !Array.isArray(inputProfiles)) return UNAVAILABLE
  const profiles = inputProfiles.map(asRecord)
  // Without a modelId no profile is foreign, so the capability is taken as it comes.
  const isForeign = (profile: UnknownRecord) => modelId !== undefined && profile.modelId !== modelId
  // One action profile or one profile of another model spoils the whole answer; such profiles are
  // not filtered out.
  if (profiles.some((profile) => 'imageActions' in profile || isForeign(profile))) return UNAVAILABLE
  return normalizeGenerationInputHints({ schema: SCHEMA, revision, profiles: profiles.map(hintOf) })
}
