/*
 * Defines what outputs a profile may promise and validates such a promise. The types tie each kind
 * of output to its own limits, and tables repeat that tie at run time: `LIMIT_KEYS` says which
 * limits a kind must have, `LIMIT_CHECKS` how each one is checked. `validateRules` checks the
 * group limits, sends every rule through `checkRule`, and then compares the rules with each other
 * and with the group.
 */
import { boolean, list, literal, matching, oneOf, safeInteger, type Fail } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { exact } from './core.ts'

// What a run of a profile may deliver: one rule for each output role, and limits for the group.

export const RESULT_ROLES = Object.freeze([
  'main',
  'grid',
  'candidate',
  'cover',
  'last_frame',
  'transcript',
  'lyrics',
] as const)

export type ResultRole = (typeof RESULT_ROLES)[number]

export interface Bounds {
  readonly min: number
  readonly max: number
}

interface MediaLimits {
  readonly mimeTypes: readonly string[]
  readonly maxAssetBytes: number
  readonly completeDecode: true
}

export interface PictureLimits extends MediaLimits {
  readonly width: Bounds
  readonly height: Bounds
  readonly maxPixels: number
  readonly aspectRatio: { readonly mode: 'request' | 'free'; readonly tolerancePermille: number }
}

export interface DurationLimits extends MediaLimits {
  readonly durationMs: Bounds
  readonly durationMode: 'requested' | 'bounded'
  readonly durationToleranceMs: number
}

export interface ResultLimitsByKind {
  readonly image: PictureLimits & { readonly minPixels?: number }
  readonly audio: DurationLimits & { readonly sampleRatesHz: readonly number[]; readonly channels: readonly number[] }
  readonly video: PictureLimits & DurationLimits & { readonly hasAudio: boolean | 'request' }
  readonly text: { readonly maxUtf8Bytes: number; readonly allowEmpty: boolean }
}

export type ResultKind = keyof ResultLimitsByKind

/**
 * Mapping over the kinds and indexing by them again gives a union with one member per kind, so
 * testing `kind` also narrows `limits`.
 */
export type ResultRule = {
  [Kind in ResultKind]: Bounds & {
    readonly role: ResultRole
    readonly kind: Kind
    readonly limits: ResultLimitsByKind[Kind]
  }
}[ResultKind]

export interface ResultLimits {
  readonly maxAssets: number
  readonly maxTotalAssetBytes: number
  readonly maxTotalTextUtf8Bytes: number
}

/**
 * The same cap applies to the number of rules, to the bounds of one rule and to the sum of all
 * maximums.
 */
const MAX_OUTPUTS = 16
const MAX_ASSET_BYTES = 2_147_483_648
const MAX_TEXT_BYTES = 1_048_576

const invalid: Fail = () => {
  throw new Error('GENERATION_RESULT_CONTRACT_INVALID')
}

/**
 * Returns the checked number, which lets one check supply the lower bound of the next.
 */
const whole = (value: unknown, min: number, max?: number) => safeInteger(value, { min, max }, invalid)
const distinct = (value: unknown, max: number, check: (item: unknown) => unknown) =>
  list(value, { min: 1, max, distinct: true }, check, invalid)

function checkBounds(value: unknown): void {
  const { min, max } = exact(value, ['min', 'max'])
  // The inner call runs first: `min` must be at least 1, and `max` at least `min`. So 5 to 5
  // passes and 5 to 3 is refused.
  whole(max, whole(min, 1))
}

const LIMIT_CHECKS = {
  // The kind is part of the pattern, so an image rule accepts `image/png` but not `video/mp4`, nor
  // any name with capitals.
  mimeTypes: (value, kind) =>
    distinct(value, 16, (type) => matching(type, new RegExp(`^${kind}/[a-z0-9.+-]+$`), invalid)),
  maxAssetBytes: (value) => whole(value, 1, MAX_ASSET_BYTES),
  completeDecode: (value) => literal(value, true, invalid),
  width: checkBounds,
  height: checkBounds,
  maxPixels: (value) => whole(value, 1, 268_435_456),
  aspectRatio: (value) => {
    const { mode, tolerancePermille } = exact(value, ['mode', 'tolerancePermille'])
    oneOf(mode, ['request', 'free'], invalid)
    whole(tolerancePermille, 0, 100)
  },
  durationMs: checkBounds,
  durationMode: (value) => oneOf(value, ['requested', 'bounded'], invalid),
  durationToleranceMs: (value) => whole(value, 0, 1000),
  sampleRatesHz: (value) => distinct(value, 32, (rate) => whole(rate, 8000, 384_000)),
  channels: (value) => distinct(value, 32, (count) => whole(count, 1, 8)),
  hasAudio: (value) => oneOf(value, [true, false, 'request'], invalid),
  maxUtf8Bytes: (value) => whole(value, 1, MAX_TEXT_BYTES),
  // `satisfies` checks the functions but keeps the exact key names, from which `LIMIT_KEYS` takes
  // its type. A misspelled limit there fails to compile.
  allowEmpty: (value) => boolean(value, invalid),
} satisfies Record<string, (value: unknown, kind: ResultKind) => unknown>

const MEDIA = ['mimeTypes', 'maxAssetBytes', 'completeDecode'] as const
const PICTURE = ['width', 'height', 'maxPixels', 'aspectRatio'] as const
const DURATION = ['durationMs', 'durationMode', 'durationToleranceMs'] as const

const LIMIT_KEYS: Readonly<Record<ResultKind, readonly (keyof typeof LIMIT_CHECKS)[]>> = {
  image: [...MEDIA, ...PICTURE],
  audio: [...MEDIA, ...DURATION, 'sampleRatesHz', 'channels'],
  video: [...MEDIA, ...PICTURE, ...DURATION, 'hasAudio'],
  text: ['maxUtf8Bytes', 'allowEmpty'],
}

function checkRule(value: unknown, imageMinimum: boolean): Bounds & { readonly role: ResultRole } {
  const rule = exact(value, ['role', 'kind', 'min', 'max', 'limits'])
  const role = oneOf(rule.role, RESULT_ROLES, invalid)
  // Transcripts and lyrics must be text, and every other role must be a media kind.
  const kinds: ResultKind[] = isOneOf(role, ['transcript', 'lyrics']) ? ['text'] : ['image', 'audio', 'video']
  const kind = oneOf(rule.kind, kinds, invalid)
  const min = whole(rule.min, 0, MAX_OUTPUTS)
  // A minimum of 0 makes an output optional, but a maximum of 0 is refused, since such a rule
  // could never deliver anything.
  const max = whole(rule.max, Math.max(1, min), MAX_OUTPUTS)
  const hasMinimum = imageMinimum && kind === 'image'
  const limits = exact(rule.limits, [...LIMIT_KEYS[kind], ...(hasMinimum ? (['minPixels'] as const) : [])])
  for (const key of LIMIT_KEYS[kind]) LIMIT_CHECKS[key](limits[key], kind)
  // Must follow the loop, which has already checked `maxPixels` as a whole number; it serves here
  // as the upper bound.
  if (hasMinimum) whole(limits.minPixels, 1, Number(limits.maxPixels))
  return { role, min, max }
}

/** With `imageMinimum` every image rule carries `minPixels`; without it none may. */
export function validateRules(rules: unknown, groupLimits: unknown, imageMinimum = false): true {
  const group = exact(groupLimits, ['maxAssets', 'maxTotalAssetBytes', 'maxTotalTextUtf8Bytes'])
  const maxAssets = whole(group.maxAssets, 1, MAX_OUTPUTS)
  whole(group.maxTotalAssetBytes, 0, MAX_ASSET_BYTES)
  whole(group.maxTotalTextUtf8Bytes, 0, MAX_TEXT_BYTES)
  const checked = list(rules, { min: 1, max: MAX_OUTPUTS }, (rule) => checkRule(rule, imageMinimum), invalid)
  // One rule per role, so that a role is enough to find its rule.
  if (new Set(checked.map((rule) => rule.role)).size !== checked.length) invalid()
  const total = (bound: keyof Bounds) => checked.reduce((sum, rule) => sum + rule[bound], 0)
  // Bounds that pass one by one can fail together: two rules of 1 to 9 add up to 18, over the cap
  // of 16.
  whole(total('max'), 1, MAX_OUTPUTS)
  // At least one output must be certain, and the certain ones must fit into `maxAssets`. The sum
  // of the maximums may be larger than `maxAssets`.
  whole(total('min'), 1, maxAssets)
  return true
}
