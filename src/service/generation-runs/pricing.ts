/*
 * Formats clock readings and derives a revision from the whole spec, cut to 40 hex digits.
 */
import { canonical } from '#shared/models/protocols/run-v2/core.ts'
import type { Spec } from '../catalog/model.ts'
import { sha256Hex } from '../ids.ts'

export const isoTime = (time: number): string => new Date(time).toISOString()

export const pricingRevision = (spec: Spec): string => `gpb1-${sha256Hex(canonical(spec)).slice(0, 40)}`
