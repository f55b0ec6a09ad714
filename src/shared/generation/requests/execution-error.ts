/*
 * Carries a failed run as an exception together with its retry, status and task details. The
 * constructor takes these details as unknown values, checks most of them against the allowed lists
 * or for finite numbers, and copies what remains onto the error.
 */
import { finiteOr, isOneOf, trimmedText, withoutAbsent } from '#shared/kit/values.ts'
import {
  RETRY_MODES,
  TASK_DISPOSITIONS,
  TERMINAL_TASK_STATUSES,
  type ConcurrencySnapshot,
  type NodeExecutionFailure,
  type RunOutcomeFields,
} from './answers.ts'

type FailureDetails = { readonly [Field in keyof NodeExecutionFailure]?: unknown }

/**
 * Compares with the listed values and does not convert: the string "true" leaves retryable unset,
 * whereas false is kept.
 */
const ifOneOf = (value: unknown, choices: readonly unknown[]) => (isOneOf(value, choices) ? value : undefined)

/** A failed node run. A detail that does not qualify stays unset. */
export class NodeExecutionError extends Error {
  override readonly name = 'NodeExecutionError'
  /**
   * With declare no field is emitted. Plain fields could exist on each error with the value
   * undefined, and an absent detail would then look like a present key.
   */
  declare readonly code?: string
  declare readonly errorCode?: string
  declare readonly concurrency?: ConcurrencySnapshot
  declare readonly retryAfterMs?: number
  declare readonly retryAfterSeconds?: number
  declare readonly retryable?: boolean
  declare readonly retryMode?: RunOutcomeFields['retryMode']
  declare readonly statusCode?: number
  declare readonly taskDisposition?: RunOutcomeFields['taskDisposition']
  declare readonly terminalTaskStatus?: RunOutcomeFields['terminalTaskStatus']
  declare readonly upstreamCalled?: boolean

  constructor(message: string, code?: string, details: FailureDetails = {}) {
    super(message)
    // A blank code becomes undefined. Both code and errorCode come from this argument; the same
    // names inside details are not read.
    const trimmedCode = trimmedText(code) || undefined
    Object.assign(
      this,
      withoutAbsent({
        code: trimmedCode,
        errorCode: trimmedCode,
        concurrency: details.concurrency ?? undefined,
        retryAfterMs: finiteOr(details.retryAfterMs, undefined),
        retryAfterSeconds: finiteOr(details.retryAfterSeconds, undefined),
        retryable: ifOneOf(details.retryable, [true, false]),
        retryMode: ifOneOf(details.retryMode, RETRY_MODES),
        statusCode: finiteOr(details.statusCode, undefined),
        taskDisposition: ifOneOf(details.taskDisposition, TASK_DISPOSITIONS),
        terminalTaskStatus: ifOneOf(details.terminalTaskStatus, TERMINAL_TASK_STATUSES),
        upstreamCalled: ifOneOf(details.upstreamCalled, [true, false]),
      }),
    )
  }
}
