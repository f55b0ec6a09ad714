/*
 * Holds the patterns, the closed lists of words and the small checks that the other schema modules
 * build on. The checks return the value when it passes and otherwise throw through one function,
 * which puts the fault behind a common prefix. Callers can therefore recognise a failure of this
 * store by its code, either in general or for one fault, and the fold relies on that to decide
 * which errors it wraps.
 */
import { canonicalJson, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'

// What every record of a cloud run's journal is checked with.

export const CLIENT_RUN_ID = /^[A-Za-z0-9._:-]{1,128}$/
/** As the service assigns it. */
export const PROVIDER_RUN_ID = /^[A-Za-z0-9._:-]{1,80}$/
/** Ids of requests, model calls, items, events, receipts, transactions. */
export const LOCAL_ID = /^[^\u0000-\u001f\u007f/\\]{1,180}$/u
export const TOOL_ID = /^[A-Za-z0-9._:-]{1,128}$/
export const DIGEST = HEX64_PATTERN
export const GENERATION_KEY = /^[A-Za-z0-9._:-]{1,128}$/
export const REASON_CODE = /^[A-Z0-9_]{1,96}$/

export const TOOL_RESULTS = Object.freeze(['succeeded', 'failed', 'rejected', 'cancelled'] as const)
export const TOOL_OWNER_STATES = Object.freeze(['none', 'prepared', 'claimed', 'reported'] as const)
export const TOOL_OWNER_RESULT_STATUSES = Object.freeze([
  'verified',
  'already-arranged',
  'failed',
  'rejected',
  'cancelled',
  'recovery-required',
] as const)
export const RECOVERY_PHASES = Object.freeze(['waiting-recovery', 'waiting-cancel', 'waiting-tool-recovery'] as const)
/**
 * The order matters: a phase is ranked by its index here, and a finalization record must move to a
 * higher rank. Inserting or moving a word changes which journals can be read.
 */
export const FINALIZATION_PHASES = Object.freeze([
  'provider-terminal',
  'projecting',
  'message-committed',
  'finalized',
] as const)
export const STREAM_EVENT_TYPES = Object.freeze([
  'reasoning_delta',
  'answer_delta',
  'tool',
  'terminal',
  'error',
  'cancel',
] as const)
/**
 * These must stay a part of the stream event types above. An accepted event of one of these types
 * ends the run; the other types leave it streaming.
 */
export const TERMINAL_EVENT_TYPES = Object.freeze(['terminal', 'error', 'cancel'] as const)

export type ToolResult = (typeof TOOL_RESULTS)[number]
export type ToolOwnerResultStatus = (typeof TOOL_OWNER_RESULT_STATUSES)[number]
export type RecoveryPhase = (typeof RECOVERY_PHASES)[number]
export type FinalizationPhase = (typeof FINALIZATION_PHASES)[number]

export type RunStoreFault =
  | 'INVALID'
  | 'SCOPE_MISMATCH'
  | 'IDENTITY_CONFLICT'
  | 'SEQUENCE_INVALID'
  | 'TRANSITION_INVALID'
  | 'TERMINAL'
  | 'TAIL_INVALID'
  | 'EXECUTION_EVIDENCE_MISSING'
  | 'QUERY_SOURCE_UNAVAILABLE'

const FAMILY = 'ASSISTANT_PROVIDER_PROCESS_RUN_STORE_'

/**
 * The return type never lets callers use this as the last branch of a conditional or after ??,
 * where the value keeps its checked type.
 */
export function fail(fault: RunStoreFault, message: string, cause?: unknown): never {
  throw codedError(`${FAMILY}${fault}`, message, cause === undefined ? undefined : { cause })
}

/**
 * Compares by prefix, so the empty default matches the whole family, while an error without a code
 * gives false.
 */
export const isRunStoreFault = (error: unknown, fault = ''): boolean =>
  errorCode(error)?.startsWith(`${FAMILY}${fault}`) === true

/** A validated, frozen copy of a record that has the required keys and none but these. */
export function exact<const Key extends string, const OptionalKey extends string = never>(
  value: unknown,
  keys: readonly Key[],
  optionalKeys: readonly OptionalKey[],
  label: string,
): Readonly<Record<Key, unknown> & Partial<Record<OptionalKey, unknown>>> {
  return snapshotExact<string>(value, [...keys, ...optionalKeys], {
    code: `${FAMILY}INVALID`,
    label,
    requiredKeys: keys,
  }) as Readonly<Record<Key, unknown> & Partial<Record<OptionalKey, unknown>>>
}

/**
 * The trim check matters for patterns that allow spaces, such as that of local ids: "a b" passes,
 * but " a" is refused although the pattern alone would take it.
 */
export function safeId(value: unknown, pattern: RegExp, label: string): string {
  return matches(value, pattern) && value === value.trim() ? value : fail('INVALID', `${label} is invalid`)
}

/** Whole milliseconds since 1970. */
export function safeTime(value: unknown, label = 'time'): number {
  // Zero passes. Fractions, NaN, negative numbers, numeric strings and integers beyond 2^53 - 1
  // are refused.
  return Number.isSafeInteger(value) && (value as number) >= 0
    ? (value as number)
    : fail('INVALID', `${label} is invalid`)
}

export const sameCanonical = (left: unknown, right: unknown): boolean => canonicalJson(left) === canonicalJson(right)

export const isTerminalEvent = (type: unknown): type is (typeof TERMINAL_EVENT_TYPES)[number] =>
  isOneOf(type, TERMINAL_EVENT_TYPES)
