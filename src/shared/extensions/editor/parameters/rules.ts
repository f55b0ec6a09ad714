import { exactRecord, finiteNumber, matching, safeInteger, type Fail } from '#shared/kit/records.ts'

/** A family of parameters refuses everything with one code and one sentence. */
export const refusing =
  (sentence: string, code = 'EDITOR_JOB_INVALID'): Fail =>
  () => {
    throw Object.assign(new Error(sentence), { code })
  }

/** By field, the least and the greatest value. */
export type Ranges<Field extends string = string> = Readonly<Record<Field, readonly [number, number]>>

export const MAX_SEED = 4_294_967_295
export const MAX_SIDE = 16_384
/** 24 Mi pixels. */
export const MAX_PIXELS = 25_165_824

export function inRange(value: unknown, [min, max]: readonly [number, number], fail: Fail): number {
  return finiteNumber(value, { min, max }, fail)
}

/** Exactly the fields of `ranges` and those named besides, the ranges checked. A seed is a whole number. */
export function numbers<const Other extends string = never>(
  value: unknown,
  ranges: Ranges,
  fail: Fail,
  others: readonly Other[] = [],
): Readonly<Record<Other, unknown>> {
  const record = exactRecord(value, [...Object.keys(ranges), ...others], fail)
  for (const [field, range] of Object.entries(ranges)) inRange(record[field], range, fail)
  if (Object.hasOwn(ranges, 'seed')) safeInteger(record.seed, {}, fail)
  return record as Readonly<Record<Other, unknown>>
}

const COLOR = /^#(?:[0-9a-f]{6}|[0-9a-f]{8})$/i
export const color = (value: unknown, fail: Fail): string => matching(value, COLOR, fail)

/** Whole sides of a picture that fits into memory. */
export function pictureSize(width: unknown, height: unknown, fail: Fail): void {
  const side = { min: 1, max: MAX_SIDE }
  if (safeInteger(width, side, fail) * safeInteger(height, side, fail) > MAX_PIXELS) fail()
}
