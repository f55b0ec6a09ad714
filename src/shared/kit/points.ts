import { decimal, type Fail } from './records.ts'

// Money is a text of points outside ("1.5") and a whole number of millionths inside. Binary fractions never enter it.

/** Whole millionths of a point. */
export type MicroPoints = bigint

/** An exact value; the denominator is a power of ten. */
export interface Decimal {
  readonly numerator: bigint
  readonly denominator: bigint
}

const MICRO_POINTS_PER_POINT = 1_000_000n
const FRACTION_DIGITS = 6

export const HUNDREDTH_OF_A_POINT: MicroPoints = 10_000n

/** Reads an amount's text. Each value has one form: no sign, no needless zero, at most six fraction digits. */
export function readPoints(value: unknown, fail: Fail, maxWholeDigits = Infinity): MicroPoints {
  const [whole = '', fraction = ''] = decimal(value, fail).split('.')
  if (whole.length > maxWholeDigits) return fail('amount too large')
  return BigInt(`${whole}${fraction.padEnd(FRACTION_DIGITS, '0')}`)
}

export function decimalText({ numerator, denominator }: Decimal): string {
  const fraction = String(denominator + (numerator % denominator)).slice(1)
  return `${numerator / denominator}.${fraction}`.replace(/\.?0*$/, '')
}

/** The one text of an amount that is not negative. */
export const pointsText = (amount: MicroPoints): string =>
  decimalText({ numerator: amount, denominator: MICRO_POINTS_PER_POINT })

/** For records that hold points as a number. */
export const pointsNumber = (amount: MicroPoints): number => Number(amount) / Number(MICRO_POINTS_PER_POINT)

/** What the shortest text of a finite number that is not negative says. */
export function exactDecimal(value: number): Decimal {
  const [mantissa = '', exponent = '0'] = String(value).split('e')
  const [whole, fraction = ''] = mantissa.split('.')
  const shift = fraction.length - Number(exponent)
  const digits = BigInt(`${whole}${fraction}`)
  return shift < 0
    ? { numerator: digits * 10n ** BigInt(-shift), denominator: 1n }
    : { numerator: digits, denominator: 10n ** BigInt(shift) }
}

export function times(a: Decimal, b: Decimal): Decimal {
  return { numerator: a.numerator * b.numerator, denominator: a.denominator * b.denominator }
}

export function plus(a: Decimal, b: Decimal): Decimal {
  const numerator = a.numerator * b.denominator + b.numerator * a.denominator
  return { numerator, denominator: a.denominator * b.denominator }
}

/** Half up to whole steps. What costs anything never costs nothing. */
export function roundPoints({ numerator, denominator }: Decimal, step: MicroPoints = 1n): MicroPoints {
  const size = denominator * step
  const steps = (2n * numerator * MICRO_POINTS_PER_POINT + size) / (2n * size)
  return (steps === 0n && numerator > 0n ? 1n : steps) * step
}
