/*
 * Checks whether a profile's result rules and limits fit the outputs it promises. `GRID` and
 * `CANDIDATES` hold the expected roles, counts and bounds, and `hasOutputs` compares a profile
 * with a list of them, leaving the limits of a single rule to a callback. `hasFixedGridResult`
 * uses it with a plain size limit and answers with a boolean, while `assertImageOutputEnvelope`
 * adds the bounds of a resolution and throws.
 */
import { codedError } from '#shared/kit/errors.ts'
import { asRecord, isFiniteNumber, isOneOf } from '#shared/kit/values.ts'
import type { ImageResolution } from '../inputs/input-profile.ts'

// The result that a Midjourney profile promises: four candidates, with or without their grid in front.

export interface ProfileResults {
  readonly resultProfile: readonly {
    readonly role: string
    readonly kind: string
    readonly min: number
    readonly max: number
    readonly limits: object
  }[]
  readonly resultLimits: {
    readonly maxAssets: number
    readonly maxTotalAssetBytes: number
    readonly maxTotalTextUtf8Bytes: number
  }
}

export const RESOLUTIONS = Object.freeze(['1K', '2K'] as const)

const MIB = 1024 * 1024

const GRID = {
  role: 'grid',
  count: 1,
  minPixels: { '1K': 3_600_000, '2K': 15_200_000 },
  maxPixels: 64_000_000,
  maxSide: 8192,
}
const CANDIDATES = {
  role: 'candidate',
  count: 4,
  minPixels: { '1K': 900_000, '2K': 3_800_000 },
  maxPixels: 16_000_000,
  maxSide: 4096,
}

type Output = typeof GRID
type OutputRule = ProfileResults['resultProfile'][number]

/**
 * A missing limit or one that isn't a finite number gives false, so a profile can't pass by
 * leaving a bound out.
 */
const atMost = (value: unknown, max: number): value is number => isFiniteNumber(value) && value <= max

function hasOutputs(
  { resultProfile, resultLimits }: ProfileResults,
  outputs: readonly Output[],
  limitsFit: (rule: OutputRule, output: Output) => boolean,
): boolean {
  return (
    resultProfile.length === outputs.length &&
    resultLimits.maxAssets === outputs.reduce((sum, output) => sum + output.count, 0) &&
    outputs.every((output, index) => {
      // The lengths are equal by now, so the rule exists. Rules are paired by position, which
      // makes the order binding: the grid comes before the candidates.
      const rule = resultProfile[index]!
      const isCounted = rule.min === output.count && rule.max === output.count
      return rule.role === output.role && rule.kind === 'image' && isCounted && limitsFit(rule, output)
    })
  )
}

/** The result of the protocols that name no resolution. */
export function hasFixedGridResult(profile: ProfileResults): boolean {
  return (
    atMost(profile.resultLimits.maxTotalAssetBytes, 80 * MIB) &&
    hasOutputs(profile, [GRID, CANDIDATES], (rule) => atMost(asRecord(rule.limits).maxAssetBytes, 16 * MIB))
  )
}

/**
 * The rule's own bounds must lie inside the output's. A candidate rule at '2K' needs a whole
 * `minPixels` from 3,800,000 up to its own `maxPixels`, which may reach 16,000,000; at '1K' the
 * floor is 900,000.
 */
function fitsEnvelope(rule: OutputRule, output: Output, resolution: ImageResolution): boolean {
  const { minPixels, maxPixels, width, height, maxAssetBytes, completeDecode, aspectRatio } = asRecord(rule.limits)
  return (
    atMost(maxPixels, output.maxPixels) &&
    atMost(minPixels, maxPixels) &&
    Number.isSafeInteger(minPixels) &&
    minPixels >= output.minPixels[resolution] &&
    atMost(asRecord(width).max, output.maxSide) &&
    atMost(asRecord(height).max, output.maxSide) &&
    atMost(maxAssetBytes, 64 * MIB) &&
    completeDecode === true &&
    asRecord(aspectRatio).mode === 'request' &&
    atMost(asRecord(aspectRatio).tolerancePermille, 10)
  )
}

export function assertImageOutputEnvelope(profile: ProfileResults, resolution: unknown, candidatesOnly = false): void {
  // The expected asset total follows from this list: 4 without the grid, 1 + 4 = 5 with it. A grid
  // rule in a profile of candidates only therefore fails.
  const outputs = candidatesOnly ? [CANDIDATES] : [GRID, CANDIDATES]
  const fits =
    isOneOf(resolution, RESOLUTIONS) &&
    atMost(profile.resultLimits.maxTotalAssetBytes, 256 * MIB) &&
    profile.resultLimits.maxTotalTextUtf8Bytes === 0 &&
    hasOutputs(profile, outputs, (rule, output) => fitsEnvelope(rule, output, resolution))
  if (!fits) throw codedError('GENERATION_IMAGE_OUTPUT_INVALID')
}
