/*
 * Works out what a request will cost from the public rate of its spec, together with the written
 * calculation. The unit of the rate decides how the quantity is found: one per request, seconds,
 * or characters. Rate, quantity and minimum become exact decimals before they are multiplied, and
 * rounding comes last. If one of them is missing or out of range, there is no estimate.
 */
import type { ProfileInputs } from '#shared/models/inputs/input-profile.ts'
import {
  type Decimal,
  decimalText,
  exactDecimal,
  HUNDREDTH_OF_A_POINT,
  pointsNumber,
  pointsText,
  roundPoints,
  times,
} from '#shared/kit/points.ts'
import { codePointLength, isFiniteNumber } from '#shared/kit/values.ts'
import type { RunRequest } from '../../records/references/types.ts'

/**
 * The highest price whose count of smallest units a number still holds exactly.
 */
const MAX_POINTS = pointsNumber(BigInt(Number.MAX_SAFE_INTEGER))

/** The public rate of a spec. */
export interface DisplayPrice {
  readonly costPoints: number
  readonly billingMode: string
  readonly quoteKind: 'exact' | 'estimated' | 'minimum'
  readonly unitLabel?: '秒' | '千字'
}

/** Of one request, however many pictures it returns. */
export interface PriceEstimate {
  readonly costPoints: number
  readonly billingMode: string
  readonly quoteKind: 'exact' | 'estimated'
  readonly calculation: string
}

type Profile = Pick<ProfileInputs, 'operation' | 'parameterSchema'>

export const isRate = (value: unknown): value is number => isFiniteNumber(value) && value >= 0 && value <= MAX_POINTS

const decimalOf = (value: unknown): Decimal | undefined => (isRate(value) ? exactDecimal(value) : undefined)

export function roundFixed(value: number): number | undefined {
  const decimal = decimalOf(value)
  return decimal && pointsNumber(roundPoints(decimal, HUNDREDTH_OF_A_POINT))
}

/**
 * A transcription without a set duration takes the length of its recording: 90_500 ms gives 90.5.
 * With two recordings there is no answer.
 */
function secondsOf({ operation, parameterSchema }: Profile, { node, referenceAssets = [] }: RunRequest): unknown {
  const chosen = node.generationSettings?.durationSeconds ?? parameterSchema.durationSeconds?.default
  if (chosen !== undefined || operation !== 'audio.transcribe') return chosen
  const [recording, another] = referenceAssets.filter(({ type }) => type === 'audio' || type === 'video')
  return isFiniteNumber(recording?.durationMs) && !another ? recording.durationMs / 1000 : undefined
}

/**
 * Counts code points after trimming, so an emoji of two UTF-16 units can count as one.
 */
function charactersOf({ operation }: Profile, { node, source }: RunRequest): unknown {
  const text = operation === 'audio.voice-clone' ? source : (node.input ?? source)
  return typeof text === 'string' ? codePointLength(text.trim()) : undefined
}

const ONE = exactDecimal(1)
const THOUSANDTH = exactDecimal(0.001)
/**
 * `share` converts the quantity to the unit of the rate: 1500 characters at 2 points per thousand
 * are 1500 × 2 × 0.001 = 3 points.
 */
const UNITS = {
  次: { label: '次', share: ONE, sign: ' × ', quantityOf: () => 1 },
  秒: { label: '秒', share: ONE, sign: ' × ', quantityOf: secondsOf },
  千字: { label: '字', share: THOUSANDTH, sign: ' ÷ 1000 × ', quantityOf: charactersOf },
}

/** Nothing where the price cannot be worked out exactly: never a guess. */
export function estimate(
  price: DisplayPrice | undefined,
  profile: Profile,
  request: RunRequest,
  minimumPoints = 0,
): PriceEstimate | undefined {
  const unit = price?.unitLabel ?? '次'
  const { label, share, sign, quantityOf } = UNITS[unit]
  const [cost, quantity, minimum] = [price?.costPoints, quantityOf(profile, request), minimumPoints].map(decimalOf)
  // Zero seconds means an unknown length and gives no estimate. Zero characters is allowed and
  // costs the minimum, if there is one.
  if (!price || !cost || !quantity || !minimum || (unit === '秒' && quantity.numerator === 0n)) return undefined

  // Billing by character keeps the smallest unit, other modes round to hundredths of a point.
  const step = price.billingMode === 'character' ? 1n : HUNDREDTH_OF_A_POINT
  const computed = roundPoints(times(times(cost, quantity), share), step)
  const floor = roundPoints(minimum, step)
  // Both sides are rounded to the same step first. The note on the minimum appears only when it is
  // higher, not when equal.
  const amount = floor > computed ? floor : computed
  if (amount > Number.MAX_SAFE_INTEGER) return undefined
  const total = `${pointsText(amount)}点${floor > computed ? '（最低费用）' : ''}`
  // A `minimum` rate is reported as `estimated`, since the result has no third kind.
  return {
    costPoints: pointsNumber(amount),
    billingMode: price.billingMode,
    quoteKind: price.quoteKind === 'exact' ? 'exact' : 'estimated',
    calculation: `${decimalText(quantity)}${label}${sign}${decimalText(cost)}点/${unit} = ${total}`,
  }
}
