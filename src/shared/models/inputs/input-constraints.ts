/*
 * Checks and applies limits on prompts and reference images. The validators turn an unknown
 * profile value into a frozen constraint or throw GENERATION_RUN_INPUT_INVALID, while the issue
 * functions judge one prompt or image and return a named problem, or undefined when it fits. Areas
 * and ratios are compared as BigInt products, so rounding cannot tip a verdict at the boundary.
 * Two further predicates tell whether a profile carries such constraints and whether a negotiation
 * lets a client consume them.
 */
import { utf8Length } from '#primitives'
import { codedError } from '#shared/kit/errors.ts'
import { boolean, exactRecord, literal, oneOf, safeInteger, type Fail } from '#shared/kit/records.ts'
import { codePointLength } from '#shared/kit/values.ts'
import {
  IMAGE_REFERENCE_ROLES,
  MAX_PROMPT_UTF8_BYTES,
  type Fraction,
  type ImageGeometry,
  type InputLimits,
  type ProfileInputs,
  type PromptCharacters,
} from './input-profile.ts'

// The two optional constraints of a profile: a prompt limit in characters and a geometry for reference images.

export const PROFILE_PROTOCOL = 'input-constraints-v1'

export type PromptIssue = 'invalid-unicode' | 'empty-prompt' | 'byte-limit' | 'character-limit'
export type ImageIssue =
  | 'invalid-orientation'
  | 'invalid-dimensions'
  | 'pixel-limit'
  | 'dimension-limit'
  | 'ratio-limit'

export interface ImageFacts {
  readonly width: number
  readonly height: number
  readonly orientation: number
}

/** Orientations from 5 on are quarter turns. */
export const displayedSize = ({ width, height, orientation }: ImageFacts): Omit<ImageFacts, 'orientation'> =>
  orientation >= 5 ? { width: height, height: width } : { width, height }

const fail: Fail = () => {
  throw codedError('GENERATION_RUN_INPUT_INVALID')
}

const isScalarText = (value: unknown): value is string => typeof value === 'string' && !/\p{Surrogate}/u.test(value)
const isPositive = (value: number) => Number.isSafeInteger(value) && value >= 1
const positive = (value: unknown) => safeInteger(value, { min: 1 }, fail)
/**
 * Two safe integers can multiply to more than a number holds exactly. BigInt throws on a fraction,
 * so callers must check for integers first.
 */
const product = (a: number, b: number) => BigInt(a) * BigInt(b)
/**
 * Cross-multiplies instead of dividing. For 2/1 against 2001/1000 it compares 2 × 1000 with 2001 ×
 * 1, and 2000 < 2001 makes 2/1 the smaller. This holds only for positive denominators, which
 * readFraction and the dimension check ensure.
 */
const isBelow = (a: Fraction, b: Fraction) => product(a.numerator, b.denominator) < product(b.numerator, a.denominator)

/** A limit of nothing makes sense only where the prompt may be empty. */
function promptLimit(value: unknown, allowEmptyPrompt: unknown): number {
  // The byte ceiling also caps a limit in characters: a character takes at least one byte, so a
  // higher character limit could never take effect.
  return safeInteger(value, { min: boolean(allowEmptyPrompt, fail) ? 0 : 1, max: MAX_PROMPT_UTF8_BYTES }, fail)
}

export function unicodeScalarCount(value: unknown): number {
  return isScalarText(value) ? codePointLength(value) : fail()
}

export function validatePromptCharacters(value: unknown, allowEmptyPrompt: unknown): PromptCharacters {
  const record = exactRecord(value, ['unit', 'max'], fail)
  return Object.freeze({
    unit: literal(record.unit, 'unicode-scalar', fail),
    max: promptLimit(record.max, allowEmptyPrompt),
  })
}

/**
 * Returns the first issue in a fixed order: encoding, emptiness, bytes, characters. Malformed
 * limits throw instead of becoming an issue, since they are a fault of the profile and not of the
 * prompt.
 */
export function promptConstraintIssue(
  prompt: unknown,
  limits: Pick<InputLimits, 'allowEmptyPrompt' | 'maxPromptUtf8Bytes' | 'promptCharacters'>,
): PromptIssue | undefined {
  if (!isScalarText(prompt)) return 'invalid-unicode'
  // Both limits are read before the prompt is compared with them, so a malformed limit throws even
  // when the prompt is empty.
  const maxBytes = promptLimit(limits.maxPromptUtf8Bytes, limits.allowEmptyPrompt)
  // The presence of the key decides, not its value: a key that holds undefined goes to the
  // validator instead of passing as "no limit". Infinity makes the last comparison false.
  const maxCharacters = Object.hasOwn(limits, 'promptCharacters')
    ? validatePromptCharacters(limits.promptCharacters, limits.allowEmptyPrompt).max
    : Infinity
  if (prompt === '' && !limits.allowEmptyPrompt) return 'empty-prompt'
  // With 40 bytes and 10 characters allowed, eleven '😀' take 44 bytes and are reported here,
  // although they also exceed the character limit.
  if (utf8Length(prompt) > maxBytes) return 'byte-limit'
  return codePointLength(prompt) > maxCharacters ? 'character-limit' : undefined
}

function readFraction(value: unknown): Fraction {
  const record = exactRecord(value, ['numerator', 'denominator'], fail)
  return Object.freeze({ numerator: positive(record.numerator), denominator: positive(record.denominator) })
}

function readRatioBounds(value: unknown): ImageGeometry['aspectRatio'] {
  const record = exactRecord(value, ['min', 'max'], fail)
  const bounds = Object.freeze({ min: readFraction(record.min), max: readFraction(record.max) })
  // Equal bounds are allowed and pin the ratio to one value; a min of 2/1 with a max of 1/1 is
  // refused.
  return isBelow(bounds.max, bounds.min) ? fail() : bounds
}

/**
 * Geometry belongs to image roles, so a rule for 'video_reference' that carries one is refused.
 */
export function validateImageGeometry(value: unknown, role: unknown, maxPixels: unknown): ImageGeometry {
  oneOf(role, IMAGE_REFERENCE_ROLES, fail)
  const record = exactRecord(value, ['minWidth', 'minHeight'], fail, ['aspectRatio'])
  const minWidth = positive(record.minWidth)
  const minHeight = positive(record.minHeight)
  // The smallest permitted image must itself fit the pixel limit, or no image could satisfy both.
  // 4001 × 4000 is 16,004,000 and fails against 16,000,000. A null maxPixels is refused too, so
  // geometry requires a pixel limit.
  if (product(minWidth, minHeight) > positive(maxPixels)) fail()
  return Object.freeze({
    minWidth,
    minHeight,
    ...('aspectRatio' in record && { aspectRatio: readRatioBounds(record.aspectRatio) }),
  })
}

export function imageGeometryIssue(
  geometry: ImageGeometry,
  image: ImageFacts,
  maxPixels: number | null,
): ImageIssue | undefined {
  // Orientation runs from 1 to 8, as in EXIF.
  if (!isPositive(image.orientation) || image.orientation > 8) return 'invalid-orientation'
  if (!isPositive(image.width) || !isPositive(image.height)) return 'invalid-dimensions'
  // Minimums and ratio apply to the image as shown: 1000 by 2000 in orientation 6 becomes 2000 by
  // 1000 and meets a 2/1 maximum.
  const { width, height } = displayedSize(image)
  if (product(width, height) > positive(maxPixels)) return 'pixel-limit'
  if (width < geometry.minWidth || height < geometry.minHeight) return 'dimension-limit'
  const ratio = { numerator: width, denominator: height }
  const bounds = geometry.aspectRatio
  // Both bounds are inclusive: 2000 by 1000 passes a maximum of 2/1, 2001 by 1000 does not.
  return bounds && (isBelow(ratio, bounds.min) || isBelow(bounds.max, ratio)) ? 'ratio-limit' : undefined
}

export function hasInputConstraints(profile: Partial<Pick<ProfileInputs, 'inputLimits' | 'referenceRules'>>): boolean {
  return (
    Object.hasOwn(profile.inputLimits ?? {}, 'promptCharacters') ||
    (profile.referenceRules ?? []).some((rule) => Object.hasOwn(rule, 'imageGeometry'))
  )
}

/** What was asked of the catalogue, what it acknowledged, and whether its answer uses the newer fields. */
export interface ProtocolNegotiation {
  readonly generationProtocol?: unknown
  readonly requestedProtocol?: unknown
  readonly acknowledgedProtocol?: unknown
  readonly hasNewFields?: boolean
}

export function canConsumeInputConstraints(negotiation: ProtocolNegotiation): boolean {
  // An answer without new fields needs no negotiation. If the flag is missing, the result is
  // false, because only an explicit false counts as "no new fields".
  if (negotiation.hasNewFields !== true) return negotiation.hasNewFields === false
  return (
    negotiation.generationProtocol === 'generation-run-v2' &&
    negotiation.requestedProtocol === PROFILE_PROTOCOL &&
    negotiation.acknowledgedProtocol === PROFILE_PROTOCOL
  )
}
