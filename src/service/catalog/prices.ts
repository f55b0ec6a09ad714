import { type MicroPoints, toMicroPoints } from '../accounts/billing.ts'
import type { Spec } from './model.ts'

const HUNDREDTH_OF_A_POINT = 10_000

export interface Usage {
  readonly seconds?: number
  /** Code points of the trimmed text. */
  readonly characters?: number
  readonly inputTokens?: number
  readonly outputTokens?: number
  readonly referenceKinds?: readonly string[]
}

const perThousand = (count = 0, rate = 0) => (count * toMicroPoints(rate)) / 1000

function ratePerSecond(spec: Spec, { referenceKinds = [] }: Usage): number {
  const withVideo = referenceKinds.includes('video') ? spec.videoReferenceDurationPoints : undefined
  const withAny = referenceKinds.length > 0 ? spec.referenceDurationPoints : undefined
  return withVideo ?? withAny ?? spec.durationPoints ?? 0
}

const METERS: Readonly<Record<Spec['billingMode'], (spec: Spec, usage: Usage) => number>> = {
  fixed: () => 0,
  duration: (spec, usage) => (usage.seconds ?? 0) * toMicroPoints(ratePerSecond(spec, usage)),
  character: (spec, usage) => perThousand(usage.characters, spec.characterPoints),
  token: (spec, usage) =>
    perThousand(usage.inputTokens, spec.inputTokenPoints) + perThousand(usage.outputTokens, spec.outputTokenPoints),
}

/** Rounded as clients round their estimates. `salePoints` is the fixed price, and the least of a metered one. */
export function priceOf(spec: Spec, usage: Usage): MicroPoints {
  const step = spec.billingMode === 'character' ? 1 : HUNDREDTH_OF_A_POINT
  const metered = Math.round(METERS[spec.billingMode](spec, usage) / step) * step
  return Math.max(metered, toMicroPoints(spec.salePoints))
}
