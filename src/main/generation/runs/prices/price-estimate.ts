import type { ProfileInputs } from '#shared/models/inputs/input-profile.ts'
import { codePointLength, isFiniteNumber } from '#shared/kit/values.ts'
import type { RunRequest } from '../v2/input/types.ts'

// Whole-number arithmetic on decimals, so that no binary rounding enters a price that is shown.

const MICRO = 1_000_000n
const HUNDREDTHS = 100n
const MAX_POINTS = Number.MAX_SAFE_INTEGER / Number(MICRO)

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

/** The denominator is a power of ten. */
interface Decimal {
  readonly numerator: bigint
  readonly denominator: bigint
}

type Profile = Pick<ProfileInputs, 'operation' | 'parameterSchema'>

export const isRate = (value: unknown): value is number => isFiniteNumber(value) && value >= 0 && value <= MAX_POINTS

/** The exact value of a number's shortest text. */
function decimalOf(value: unknown): Decimal | undefined {
  if (!isRate(value)) return undefined
  const [mantissa = '', exponent = '0'] = String(value).split('e')
  const [whole, fraction = ''] = mantissa.split('.')
  return { numerator: BigInt(`${whole}${fraction}`), denominator: 10n ** BigInt(fraction.length - Number(exponent)) }
}

function textOf({ numerator, denominator }: Decimal): string {
  const fraction = String(denominator + (numerator % denominator)).slice(1)
  return `${numerator / denominator}.${fraction}`.replace(/\.?0*$/, '')
}

/** Half up at the scale, in micro-points. What costs anything never costs nothing. */
function rounded({ numerator, denominator }: Decimal, scale: bigint): bigint {
  const units = (2n * numerator * scale + denominator) / (2n * denominator)
  return (units === 0n && numerator > 0n ? 1n : units) * (MICRO / scale)
}

const pointsOf = (microPoints: bigint) => Number(microPoints) / Number(MICRO)

export function roundFixed(value: number): number | undefined {
  const decimal = decimalOf(value)
  return decimal && pointsOf(rounded(decimal, HUNDREDTHS))
}

function secondsOf({ operation, parameterSchema }: Profile, { node, referenceAssets = [] }: RunRequest): unknown {
  const chosen = node.generationSettings?.durationSeconds ?? parameterSchema.durationSeconds?.default
  if (chosen !== undefined || operation !== 'audio.transcribe') return chosen
  const [recording, another] = referenceAssets.filter(({ type }) => type === 'audio' || type === 'video')
  return isFiniteNumber(recording?.durationMs) && !another ? recording.durationMs / 1000 : undefined
}

function charactersOf({ operation }: Profile, { node, source }: RunRequest): unknown {
  const text = operation === 'audio.voice-clone' ? source : (node.input ?? source)
  return typeof text === 'string' ? codePointLength(text.trim()) : undefined
}

const UNITS = {
  次: { label: '次', divisor: 1n, times: ' × ', quantityOf: () => 1 },
  秒: { label: '秒', divisor: 1n, times: ' × ', quantityOf: secondsOf },
  千字: { label: '字', divisor: 1000n, times: ' ÷ 1000 × ', quantityOf: charactersOf },
}

/** Nothing where the price cannot be worked out exactly: never a guess. */
export function estimate(
  price: DisplayPrice | undefined,
  profile: Profile,
  request: RunRequest,
  minimumPoints = 0,
): PriceEstimate | undefined {
  const unit = price?.unitLabel ?? '次'
  const { label, divisor, times, quantityOf } = UNITS[unit]
  const [cost, quantity, minimum] = [price?.costPoints, quantityOf(profile, request), minimumPoints].map(decimalOf)
  if (!price || !cost || !quantity || !minimum || (unit === '秒' && quantity.numerator === 0n)) return undefined

  const scale = price.billingMode === 'character' ? MICRO : HUNDREDTHS
  const numerator = cost.numerator * quantity.numerator
  const computed = rounded({ numerator, denominator: cost.denominator * quantity.denominator * divisor }, scale)
  const floor = rounded(minimum, scale)
  const amount = floor > computed ? floor : computed
  if (amount > Number.MAX_SAFE_INTEGER) return undefined
  const total = `${textOf({ numerator: amount, denominator: MICRO })}点${floor > computed ? '（最低费用）' : ''}`
  return {
    costPoints: pointsOf(amount),
    billingMode: price.billingMode,
    quoteKind: price.quoteKind === 'exact' ? 'exact' : 'estimated',
    calculation: `${textOf(quantity)}${label}${times}${textOf(cost)}点/${unit} = ${total}`,
  }
}
