import { canonical } from '#shared/models/protocols/run-v2/core.ts'
import { type MicroPoints, toPoints } from '../accounts/billing.ts'
import type { Spec } from '../catalog/model.ts'
import { sha256Hex } from '../ids.ts'

/** This protocol writes amounts as decimal texts without trailing zeros. */
export const pointsText = (amount: MicroPoints): string =>
  toPoints(amount)
    .toFixed(6)
    .replace(/\.?0+$/, '')

export const isoTime = (time: number): string => new Date(time).toISOString()

export const pricingRevision = (spec: Spec): string => `gpb1-${sha256Hex(canonical(spec)).slice(0, 40)}`
