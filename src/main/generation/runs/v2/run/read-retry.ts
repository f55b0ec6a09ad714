/*
 * Runs a read up to three times within a deadline and reports its progress to an optional
 * observer. Each attempt either settles the matter or yields a pause, after which the next one
 * starts. Two things lead to a retry: a thrown transfer failure, and a returned refusal that marks
 * itself retryable. Observers receive frozen events and cannot affect the result.
 */
import { errorCode } from '#shared/kit/errors.ts'
import { fail, type RunState, STATES } from '#shared/models/protocols/run-v2/core.ts'
import type { ReasonCode, ServiceErrorCode } from '#shared/models/protocols/run-v2/error-replies.ts'
import { category, type FailureCategory } from '#shared/models/protocols/run-v2/failure-texts.ts'
import type { ExecutionObservation, ExecutionOutcome } from '#shared/models/protocols/run-v2/replies.ts'
import { asRecord, finiteOr, isOneOf } from '#shared/kit/values.ts'
import { pause, withRetries } from '#shared/kit/waiting.ts'

const MAX_ATTEMPTS = 3
/**
 * Multiplied by the attempt number: 500 ms after the first attempt and 1000 ms after the second.
 */
const PAUSE_STEP_MS = 500
const MAX_PAUSE_MS = 5000
/**
 * Matches, for example, GENERATION_RUN_V2_HTTP_UNCONFIRMED. The anchors keep out codes that merely
 * contain such a part, so other errors are not retried.
 */
const TRANSFER_FAILURE = /^(?:GENERATION_RUN(?:_V2)?|IMAGE_RUN)_HTTP_(?:UNCONFIRMED|ABORTED)$/

export interface ObservationEvent {
  readonly operation: string
  readonly phase: 'started' | 'retrying' | 'succeeded' | 'interrupted'
  readonly httpClass?: '2xx' | '4xx' | '5xx' | 'unknown' | 'timeout' | 'network'
  readonly serviceCode?: ServiceErrorCode
  readonly failureReason?: ReasonCode | 'NO_OUTPUT'
  readonly failureSubject?: 'unspecified'
  readonly executionOutcome?: ExecutionOutcome
  readonly category?: FailureCategory | 'unavailable'
  readonly attempt?: number
  readonly deadlineRemainingMs?: number
  readonly waitMs?: number
  readonly remoteState?: RunState
  readonly remoteRevision?: number
  readonly assetIndex?: number
  readonly assetCount?: number
  readonly mimeFamily?: string
}

export type Observer = (event: ObservationEvent) => unknown

/** Rejects when the signal fires. */
export type Wait = (milliseconds: number, signal?: AbortSignal) => Promise<unknown>

export interface RetriedRead<Value> {
  readonly operation: string
  readonly read: () => Promise<Value>
  readonly wait: Wait
  readonly signal?: AbortSignal
  /** On the monotonic clock. */
  readonly deadline: number
  readonly observer?: Observer
}

/**
 * A rejected pause is given the protocol's abort code, so callers do not meet the timer's own
 * error.
 */
export const waitOnTimer: Wait = (milliseconds, signal) => pause(milliseconds, signal).catch(() => fail('HTTP_ABORTED'))

export const isTransferFailure = (failure: unknown): boolean => TRANSFER_FAILURE.test(errorCode(failure) ?? '')

/** No observer ever changes the outcome of a request. */
export function notify(observer: Observer | undefined, event: ObservationEvent): void {
  // The async wrapper turns a synchronous throw into a rejection, which is then swallowed. The
  // promise is not awaited, so a slow asynchronous observer does not hold up the read.
  const tell = async () => observer?.(Object.freeze(event))
  tell().catch(() => {})
}

/**
 * Copies only facts that are present and plausible. State and revision are taken from a nested
 * status if there is one, otherwise from the reply itself; an unknown state or a negative revision
 * is left out.
 */
function remoteFacts(value: unknown): Partial<ObservationEvent> {
  const reply = asRecord(value)
  const { state, revision } = asRecord(reply.status ?? reply)
  const { outcome, failure } = asRecord(reply.execution) as Partial<ExecutionObservation['execution']>
  return {
    ...(outcome && { executionOutcome: outcome }),
    ...(failure && { failureReason: failure.code }),
    ...(failure?.subject && { failureSubject: failure.subject }),
    ...(isOneOf(state, STATES) && { remoteState: state }),
    ...(Number.isSafeInteger(revision) && Number(revision) >= 0 && { remoteRevision: Number(revision) }),
  }
}

/** A last refusal is returned, a last failure thrown as it is. */
export function readWithRetry<Value>(terms: RetriedRead<Value>): Promise<Value> {
  const { operation, read, signal, deadline, observer } = terms

  function attempt(count: number): Promise<Value> {
    // Rounded down and never negative: 1200.7 ms left is reported as 1200, and a passed deadline
    // as 0. The deadline must come from performance.now as well, not from wall-clock time.
    const deadlineRemainingMs = Math.max(0, Math.floor(deadline - performance.now()))
    notify(observer, { operation, attempt: count, phase: 'started', deadlineRemainingMs })
    return read()
  }

  // Returns the pause before the next attempt, or undefined to stop with this outcome. It also
  // sends the one closing event of the attempt, so that the report and the choice cannot disagree.
  function pauseAfter(outcome: PromiseSettledResult<Value>, count: number): number | undefined {
    const report = (event: Omit<ObservationEvent, 'operation'>) =>
      notify(observer, { operation, attempt: count, ...event })
    // With a limit of three, a retry can follow attempts 1 and 2 but not 3.
    const mayRetry = count < MAX_ATTEMPTS && performance.now() < deadline && !signal?.aborted
    const leastMs = PAUSE_STEP_MS * count
    if (outcome.status === 'rejected') {
      const waitMs = mayRetry && isTransferFailure(outcome.reason) ? leastMs : undefined
      const found = category(outcome.reason, signal)
      report(waitMs ? { phase: 'retrying', category: found, waitMs } : { phase: 'interrupted', category: found })
      return waitMs
    }
    const { ok, retryable, retryAfterMs } = asRecord(outcome.value)
    if (mayRetry && ok === false && retryable === true) {
      // The service's hint can lengthen the pause but not shorten it, up to the cap. After the
      // first attempt, a hint of 100 gives 500, 3000 gives 3000, and 9000 gives 5000.
      const waitMs = Math.min(MAX_PAUSE_MS, Math.max(leastMs, finiteOr(retryAfterMs, 0)))
      report({ phase: 'retrying', category: 'unavailable', waitMs })
      return waitMs
    }
    // Reached by successes as well as by refusals that will not be retried. The latter are
    // reported as interrupted, though the value is still returned.
    const facts = remoteFacts(outcome.value)
    report(
      ok === false ? { phase: 'interrupted', category: 'unavailable', ...facts } : { phase: 'succeeded', ...facts },
    )
    return undefined
  }

  async function wait(milliseconds: number): Promise<void> {
    await terms.wait(milliseconds, signal)
    // The pause is not cut to fit the deadline, so the time is checked afterwards. If it has run
    // out, the deadline error replaces the earlier failure or refusal and no further read starts.
    if (performance.now() >= deadline) fail('OBSERVATION_DEADLINE')
  }

  return withRetries({ attempt, pauseAfter, wait })
}
