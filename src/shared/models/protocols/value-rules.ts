/*
 * Builds a frozen set of checks that take unknown values and return them typed, or fail with one
 * of six reasons. Shape and range errors go through one shared contract callback, while work that
 * may throw runs inside a wrapper that turns any exception into a single reason. The caller's fail
 * has to throw, because the checks treat the code after it as unreachable.
 */
import { sha256 } from '#primitives'
import { readPoints } from '#shared/kit/points.ts'
import { exactRecord, HEX64_PATTERN, isUtcTime, matches, safeInteger } from '#shared/kit/records.ts'
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { argumentsObject, canonical, freeze } from '#shared/kit/plain-json.ts'

// The values that all run protocols share. Each protocol makes its own set, which fails with that protocol's codes.

export const STATES = Object.freeze([
  'queued',
  'dispatching',
  'running',
  'delivering',
  'review_required',
  'succeeded',
  'failed',
  'canceled',
] as const)

export const MAX_BODY_BYTES = 131_072

export type RunState = (typeof STATES)[number]
export type ValueFault = 'CONTRACT' | 'JSON' | 'IDENTITY' | 'DIGEST' | 'POINTS' | 'TIME'

/**
 * A run in review_required is not over: only these three states end it. An unknown value is simply
 * not terminal, so the test works on unchecked input.
 */
export const terminal = (state: unknown): boolean => isOneOf(state, ['succeeded', 'failed', 'canceled'])

export interface ValueRuleOptions<Domain extends string> {
  readonly fail: (reason: ValueFault) => never
  /** The first line of every digested text. */
  readonly digestLabel: string
  readonly digestDomains: readonly Domain[]
  /** Also accepts times with fewer than three fraction digits, or none. */
  readonly shortTimes?: boolean
  /** The characters of an id; its length is bounded apart. */
  readonly idPattern?: RegExp
}

/**
 * The plus sign refuses the empty id; the upper bound comes from the maxLength of each call.
 */
const ID = /^[A-Za-z0-9._:-]+$/
const MAX_WHOLE_POINT_DIGITS = 9
const EXACT_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/
const SHORT_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d{1,3})?Z$/

export function createValueRules<const Domain extends string>(options: ValueRuleOptions<Domain>) {
  const { fail, digestLabel, digestDomains, shortTimes = false, idPattern = ID } = options
  const contract = () => fail('CONTRACT')
  const oneOf = <const Choice>(value: unknown, choices: readonly Choice[]): Choice =>
    isOneOf(value, choices) ? value : contract()

  // Whatever the work throws is replaced by the given reason, even a fault that fail itself raised
  // inside it. Checks that need a reason of their own must therefore run outside.
  function attempt<Value>(reason: ValueFault, work: () => Value): Value {
    try {
      return work()
    } catch {
      return fail(reason)
    }
  }

  return Object.freeze({
    oneOf,
    clone: <Value>(value: Value): Value => attempt('CONTRACT', () => freeze(value)),
    exact: <const Key extends string, const OptionalKey extends string = never>(
      value: unknown,
      keys: readonly Key[],
      optionalKeys?: readonly OptionalKey[],
    ) => exactRecord<Key, OptionalKey>(value, keys, contract, optionalKeys),
    // The pattern goes first, as it also proves that the value is a string. By default an id of 80
    // characters passes and one of 81 fails.
    id: (value: unknown, maxLength = 80): string =>
      matches(value, idPattern) && value.length <= maxLength ? value : fail('IDENTITY'),
    sha: (value: unknown): string => (matches(value, HEX64_PATTERN) ? value : fail('DIGEST')),
    integer: (value: unknown, min = 0, max = Number.MAX_SAFE_INTEGER): number =>
      safeInteger(value, { min, max }, contract),

    parse: (body: string | Uint8Array, maxBytes = MAX_BODY_BYTES): UnknownRecord =>
      attempt('JSON', () => {
        // Bounds the work before decoding. For bytes the length is exact, but for a string it
        // counts UTF-16 units, and a Chinese character is one unit and three bytes; the limit is
        // therefore handed on to argumentsObject as well.
        if (body.length > maxBytes) fail('JSON')
        // With fatal set, malformed UTF-8 throws and becomes a JSON fault instead of being
        // replaced silently by substitute characters.
        const text = typeof body === 'string' ? body : new TextDecoder('utf-8', { fatal: true }).decode(body)
        return argumentsObject(text, maxBytes)
      }),

    /** The amount in whole micro-points. */
    points: (value: unknown): bigint => readPoints(value, () => fail('POINTS'), MAX_WHOLE_POINT_DIGITS),

    /** Milliseconds since the epoch. A date that rolls over, such as February 30, is refused. */
    utc: (value: unknown): number => {
      // The form is tested before parsing because Date.parse alone also takes other notations.
      const hasForm = matches(value, shortTimes ? SHORT_TIME : EXACT_TIME)
      return hasForm && isUtcTime(value) ? Date.parse(value) : fail('TIME')
    },

    digest: (domain: Domain, value: unknown): string => {
      // Stands outside the wrapper so that an unknown domain fails as CONTRACT, not as DIGEST.
      oneOf(domain, digestDomains)
      // Label and domain have lines of their own before the value, so the same value gives
      // different digests in different domains.
      return attempt('DIGEST', () => sha256(`${digestLabel}\n${domain}\n${canonical(value)}`))
    },
  })
}
