/*
 * Binds the shared value rules to this protocol: its name, its error codes, its digest label and
 * domains, and its acceptance of short time fractions. The other modules take their checks from
 * here, so their breaches surface as `GENERATION_RUN_` codes.
 */
import { codedError } from '#shared/kit/errors.ts'
import { list, matching } from '#shared/kit/records.ts'
import { numberFits } from '../../inputs/parameter-values.ts'
import { createValueRules } from '../value-rules.ts'

export const PROTOCOL = 'generation-run-v1'

export function fail(reason = 'CONTRACT'): never {
  throw codedError(`GENERATION_RUN_${reason}`)
}

export const { clone, parse, exact, id, sha, integer, oneOf, points, utc, digest } = createValueRules({
  fail,
  digestLabel: 'tessary-generation-run-v1',
  digestDomains: ['request', 'quote', 'result'],
  shortTimes: true,
})

/**
 * Takes 1 to 64 distinct items, each of which must pass `rule`.
 */
export function enumeration<Item>(values: unknown, rule: (item: unknown) => Item): readonly Item[] {
  return list(
    values,
    { min: 1, max: 64, distinct: true },
    (item) => rule(item),
    () => fail(),
  )
}

export function speed(value: unknown): number {
  return typeof value === 'number' && numberFits(value, { min: 0.25, max: 4, precision: 2 }) ? value : fail()
}

export function ratio(value: unknown): string {
  const text = matching(value, /^\d{1,3}:\d{1,3}$/, () => fail())
  // The pattern still admits zeros, so `0:9` is refused here while `16:9` passes.
  return text.split(':').every((side) => Number(side) >= 1) ? text : fail()
}
