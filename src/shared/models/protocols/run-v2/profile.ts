/*
 * Checks the description of what one model profile accepts and yields. profile starts with the ids
 * and the route, goes on to each parameter, reference rule, combination, pool and exclusion, and
 * ends with the rules that need the whole record. Failures come in two forms: exact and id throw
 * the coded errors of core.ts, while the other readers are given invalidInput and its plain error.
 * publicProfile prepares a larger record for this check by keeping only the keys that profile
 * knows.
 */
import { utf8Length } from '#primitives'
import { exactRecord, list, oneOf, safeInteger, text, type Fail } from '#shared/kit/records.ts'
import { asRecord } from '#shared/kit/values.ts'
import {
  MAX_REFERENCES,
  OPERATIONS,
  REFERENCE_ROLES,
  type GenerationOperation,
  type ParameterDescriptor,
  type ParameterValue,
  type ProfileInputs,
  type ReferenceRole,
} from '../../inputs/input-profile.ts'
import { parameterFits } from '../../inputs/parameter-values.ts'
import {
  readInputLimits,
  readParameterDescriptor,
  readParameterValue,
  readReferenceRules,
} from '../../inputs/profile-readers.ts'
import {
  assertProfile as assertActionProfile,
  PROTOCOL_V1 as FIRST_ACTIONS,
  type ImageActions,
} from '../../midjourney/image-actions.ts'
import { assertProfile as assertControlledProfile, FIELDS, namesResolution } from '../../midjourney/image-controls.ts'
import { exact, id } from './core.ts'
import { validateRules, type Bounds, type ResultLimits, type ResultRule } from './result-rules.ts'

export type RouteSelection = { readonly mode: 'auto' } | { readonly mode: 'user_select'; readonly lineId: string }

export type ExclusionCondition =
  | { readonly kind: 'role'; readonly role: ReferenceRole }
  | { readonly kind: string; readonly key: string; readonly equals: ParameterValue }

export interface PublicInputProfile extends ProfileInputs {
  readonly id: string
  readonly modelId: string
  readonly selection: RouteSelection
  /** When the parameter has the value, each listed role occurs exactly that often. */
  readonly combinations: readonly {
    readonly when: { readonly parameter: string; readonly equals: ParameterValue }
    readonly counts: Readonly<Partial<Record<ReferenceRole, number>>>
  }[]
  readonly capacityPools: readonly (Bounds & { readonly roles: readonly ReferenceRole[] })[]
  readonly exclusions: readonly { readonly left: ExclusionCondition; readonly right: ExclusionCondition }[]
  readonly resultProfile: readonly ResultRule[]
  readonly resultLimits: ResultLimits
  readonly imageActions?: ImageActions
}

export const PROFILE_KEYS = Object.freeze([
  'id',
  'modelId',
  'specId',
  'operation',
  'selection',
  'parameterSchema',
  'referenceRules',
  'combinations',
  'capacityPools',
  'exclusions',
  'inputLimits',
  'resultProfile',
  'resultLimits',
] as const)
/**
 * Allowed but not required, unlike PROFILE_KEYS. Presence alone has an effect, since profile looks
 * for 'imageControls' with the in operator.
 */
export const PROFILE_MARKS = Object.freeze(['imageControls', 'imageActions'] as const)

/** The media kind of each reference role. */
export const roles = Object.freeze({
  image_reference: 'image',
  first_frame: 'image',
  last_frame: 'image',
  video_reference: 'video',
  audio_reference: 'audio',
  voice_sample: 'audio',
} as const)

const SOUND_KEYS = ['format', 'speed', 'pitch', 'volume', 'language']

/**
 * The parameter names that each operation may use. profile requires none of them but rejects a
 * name outside the list, apart from FIELDS when the profile has image controls.
 */
export const parameterKeys: Readonly<Record<GenerationOperation, readonly string[]>> = Object.freeze({
  'image.generate': ['aspectRatio', 'imageCount'],
  'image.edit': ['aspectRatio', 'imageCount'],
  'audio.speech': ['voice', ...SOUND_KEYS],
  'audio.generate': ['voice', ...SOUND_KEYS, 'durationSeconds'],
  'audio.music': ['durationSeconds', 'instrumental'],
  'audio.voice-clone': ['voice', ...SOUND_KEYS, 'authorizedVoiceClone'],
  'audio.voice-design': ['voiceDescription', ...SOUND_KEYS],
  'audio.transcribe': ['language'],
  'video.generate': ['aspectRatio', 'durationSeconds', 'audioEnabled', 'videoInputMode'],
})

const DESCRIPTOR_KEYS = {
  enum: ['type', 'values', 'default'],
  number: ['type', 'min', 'max', 'precision', 'default'],
  text: ['type', 'maxUtf8Bytes', 'allowEmpty', 'default'],
}

/** Input faults carry the code with which the service itself would answer, as their message only. */
export const invalidInput: Fail = () => {
  throw new Error('GENERATION_RUN_INPUT_INVALID')
}

export function value(parameter: ParameterDescriptor, given: unknown): void {
  // Precision 0 asks for a whole number, so 5.5 fails even between min and max, as does a whole
  // number too large to be held exactly.
  const mustBeWhole = parameter.type === 'number' && parameter.precision === 0
  if (!parameterFits(given, parameter) || (mustBeWhole && !Number.isSafeInteger(given))) invalidInput()
}

export function descriptor(raw: unknown, explicitConsent = false): void {
  // The type selects the permitted keys before the descriptor is read, so a 'text' descriptor that
  // carries 'min' fails.
  exact(raw, DESCRIPTOR_KEYS[oneOf(asRecord(raw).type, ['enum', 'number', 'text'], invalidInput)])
  const parameter = readParameterDescriptor(raw, invalidInput)
  if (parameter.type === 'enum') {
    // The limit counts UTF-8 bytes, not characters: 400 characters of three bytes each make 1200
    // and are too long.
    const isTooLong = (entry: ParameterValue) => typeof entry === 'string' && utf8Length(entry) > 1024
    if (new Set(parameter.values).size !== parameter.values.length || parameter.values.some(isTooLong)) invalidInput()
  }
  // A default must satisfy its own descriptor. With explicitConsent a null default is let through,
  // which leaves the consent unanswered instead of preset.
  if (!explicitConsent || parameter.default !== null) value(parameter, parameter.default)
}

/**
 * A caller with other rules for line ids can pass its own check; the shape of the selection is
 * tested either way.
 */
export function checkSelection(selection: unknown, checkLineId: (lineId: unknown) => unknown = id): void {
  const mode = oneOf(asRecord(selection).mode, ['auto', 'user_select'], invalidInput)
  if (mode === 'auto') exact(selection, ['mode'])
  else checkLineId(exact(selection, ['mode', 'lineId']).lineId)
}

const each = (items: unknown, check: (item: unknown) => unknown) => list(items, {}, check, invalidInput)
const role = (name: unknown) => oneOf(name, REFERENCE_ROLES, invalidInput)
/**
 * Gives back the checked amount, which checkCapacityPool needs as the lower bound for its maximum.
 */
const count = (amount: unknown, min = 0) => safeInteger(amount, { min, max: MAX_REFERENCES }, invalidInput)

function checkParameterTest(key: unknown, equals: unknown): void {
  text(key, {}, invalidInput)
  readParameterValue(equals, invalidInput)
}

function checkCombination(raw: unknown): void {
  const combination = exact(raw, ['when', 'counts'])
  const when = exact(combination.when, ['parameter', 'equals'])
  checkParameterTest(when.parameter, when.equals)
  // No role has to be listed, and 0 is a valid count: it demands that the role be absent when the
  // condition holds.
  for (const amount of Object.values(exact(combination.counts, [], REFERENCE_ROLES))) count(amount)
}

function checkCapacityPool(raw: unknown): void {
  const pool = exact(raw, ['roles', 'min', 'max'])
  list(pool.roles, { min: 1, distinct: true }, role, invalidInput)
  // The inner call runs first and its result becomes the new minimum, so a pool with min 2 and max
  // 1 fails because 1 lies below 2.
  count(pool.max, count(pool.min))
}

function checkExclusion(raw: unknown): void {
  for (const condition of Object.values(exact(raw, ['left', 'right']))) {
    // A 'role' condition has no key or equals, and every other kind needs both; exact refuses a
    // mixture of the two shapes.
    if (asRecord(condition).kind === 'role') {
      role(exact(condition, ['kind', 'role']).role)
    } else {
      const { key, equals } = exact(condition, ['kind', 'key', 'equals'])
      checkParameterTest(key, equals)
    }
  }
}

/** Whether the image rules of this profile's result carry `minPixels`. */
export function hasImageMinimum({
  imageControls,
  imageActions,
}: Pick<PublicInputProfile, 'imageControls' | 'imageActions'>): boolean {
  // Image actions count unless they use the first protocol; in that case the image controls alone
  // decide.
  return namesResolution(imageControls?.protocol) || (imageActions ? imageActions.protocol !== FIRST_ACTIONS : false)
}

export function profile(raw: unknown): PublicInputProfile {
  const record = exact(raw, PROFILE_KEYS, PROFILE_MARKS)
  for (const identity of [record.id, record.modelId, record.specId]) id(identity)
  checkSelection(record.selection)
  const operation = oneOf(record.operation, OPERATIONS, invalidInput)
  // The names depend on the operation, which is why it is checked before the parameters are read.
  const names = [...parameterKeys[operation], ...('imageControls' in record ? FIELDS : [])]
  for (const [name, parameter] of Object.entries(exactRecord(record.parameterSchema, [], invalidInput, names))) {
    descriptor(parameter, name === 'authorizedVoiceClone')
  }
  for (const rule of readReferenceRules(record.referenceRules, invalidInput)) {
    // The media type must match the role: 'image/png' suits 'first_frame', but 'video/mp4' there
    // is refused. One wrong entry fails the whole profile.
    if (!rule.mimeTypes.every((type) => type.startsWith(`${roles[rule.role]}/`))) invalidInput()
  }
  each(record.combinations, checkCombination)
  each(record.capacityPools, checkCapacityPool)
  each(record.exclusions, checkExclusion)
  readInputLimits(record.inputLimits, invalidInput)
  // The cast stands after the checks of the single fields because the three calls below take a
  // typed profile and compare its parts with each other.
  const checked = record as PublicInputProfile
  validateRules(checked.resultProfile, checked.resultLimits, hasImageMinimum(checked))
  assertControlledProfile(checked)
  assertActionProfile(checked)
  return checked
}

/** The profile without its run fields. */
export function publicProfile(full: object): PublicInputProfile {
  const record = asRecord(full)
  // Optional marks are copied only when present. Listing them regardless would create keys with
  // undefined values, and profile would then take 'imageControls' as given.
  const keys = [...PROFILE_KEYS, ...PROFILE_MARKS.filter((mark) => mark in record)]
  return Object.fromEntries(keys.map((key) => [key, record[key]])) as unknown as PublicInputProfile
}
