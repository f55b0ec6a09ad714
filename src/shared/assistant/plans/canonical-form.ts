import { copyPlainData } from '#shared/kit/plain-copy.ts'
import type { Fail } from '#shared/kit/records.ts'

const BOUNDS = { maxValues: 100_000, maxDepth: 24, maxKeys: 4096, maxItems: 1024, asSaved: true }

/** The data as a saved canvas gives it back, so that a live object and its saved form have one digest. */
export const canonicalForm = <Value>(value: Value, fail: Fail): Value => copyPlainData(value, BOUNDS, fail)
