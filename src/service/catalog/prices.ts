/*
 * Computes what a run costs. The billing mode picks a meter, which multiplies usage by rate in
 * exact decimals so that no binary fractions creep in; priceOf then rounds the result and raises
 * it to the spec's sale price where it falls below.
 */
import { type Decimal, exactDecimal, HUNDREDTH_OF_A_POINT, plus, roundPoints, times } from '#shared/kit/points.ts'
import { type MicroPoints, toMicroPoints } from '../accounts/billing.ts'
import type { Spec } from './model.ts'

export interface Usage {
  readonly seconds?: number
  /** Code points of the trimmed text. */
  readonly characters?: number
  readonly inputTokens?: number
  readonly outputTokens?: number
  readonly referenceKinds?: readonly string[]
}

/**
 * A missing quantity or rate counts as 0, which leaves the sale price as the charge.
 */
const metered = (quantity = 0, rate = 0) => times(exactDecimal(quantity), exactDecimal(rate))
/**
 * Rates are per thousand: 500 characters at 4 points make 2.
 */
const perThousand = (count?: number, rate?: number) => times(metered(count, rate), exactDecimal(0.001))

/**
 * The most specific rate wins: with a video reference, with any reference, then the plain one. A
 * rate of 0 still counts as given, because ?? passes over undefined and null alone.
 */
function ratePerSecond(spec: Spec, { referenceKinds = [] }: Usage): number {
  const withVideo = referenceKinds.includes('video') ? spec.videoReferenceDurationPoints : undefined
  const withAny = referenceKinds.length > 0 ? spec.referenceDurationPoints : undefined
  return withVideo ?? withAny ?? spec.durationPoints ?? 0
}

const METERS: Readonly<Record<Spec['billingMode'], (spec: Spec, usage: Usage) => Decimal>> = {
  // Metering nothing lets the sale price win in priceOf.
  fixed: () => exactDecimal(0),
  duration: (spec, usage) => metered(usage.seconds, ratePerSecond(spec, usage)),
  character: (spec, usage) => perThousand(usage.characters, spec.characterPoints),
  token: (spec, usage) =>
    plus(
      perThousand(usage.inputTokens, spec.inputTokenPoints),
      perThousand(usage.outputTokens, spec.outputTokenPoints),
    ),
}

/** Rounded as clients round their estimates. `salePoints` is the fixed price, and the least of a metered one. */
export function priceOf(spec: Spec, usage: Usage): MicroPoints {
  // Costs are in micro-points, so 1n keeps characters at the finest step while other modes go by
  // hundredths of a point.
  const step = spec.billingMode === 'character' ? 1n : HUNDREDTH_OF_A_POINT
  const cost = roundPoints(METERS[spec.billingMode](spec, usage), step)
  return Math.max(Number(cost), toMicroPoints(spec.salePoints))
}
