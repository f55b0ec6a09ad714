/*
 * Sends a paid submission and explains its failure without ever allowing a repeat. The wrapper
 * calls `submit` one time and marks a failure so that layers above do not retry it. The decision
 * function sorts a failure into a reason, from the most specific sign to the vaguest, and adds the
 * wait the service asked for.
 */
import { errorMessage } from '#shared/kit/errors.ts'
import { firstText, asRecord, finiteOr, isFiniteNumber, isRecord } from '#shared/kit/values.ts'
import { requestCancelled } from '#main/account/cloud/failures.ts'
import { publicRuntimeConcurrencySnapshot } from '#main/account/cloud/runtime-errors.ts'
import { type Cancellable } from '../runtime-request.ts'

// A run costs points, and nothing guarantees that the service merges two identical requests: it is sent at most once.

const MAX_SUBMISSION_RETRY_DELAY_MS = 30_000
/**
 * Matched against the error message, and only after every clearer cause has been ruled out.
 */
const BROKEN_CONNECTION =
  /fetch failed|network|econnreset|econnrefused|etimedout|enotfound|socket hang up|other side closed|connection.*closed/i

export interface SubmissionRetryDecision {
  /** How long the service asked the user to wait. */
  readonly delayMs: number
  /**
   * The literal type makes the compiler refuse any decision that permits a retry.
   */
  readonly retry: false
  readonly retryMode: 'none'
  readonly reason:
    | 'client-run-conflict'
    | 'client-run-conflict-uncertain'
    | 'capacity-task-creation-unconfirmed'
    | 'capacity-uncertain'
    | 'transport-ambiguous'
    | 'not-retryable'
}

export async function submitCloudRuntimeOnce<Reply>({
  signal,
  submit,
}: Cancellable & { readonly submit: () => Promise<Reply> }): Promise<Reply> {
  // The signal is looked at once, before sending. Cancelling a request already under way is up to
  // `submit`.
  if (signal?.aborted) throw requestCancelled()
  try {
    return await submit()
  } catch (failure) {
    // `Reflect.set` answers false on a frozen object where an assignment would throw, so the
    // original failure still reaches the caller.
    if (isRecord(failure)) Reflect.set(failure, 'retryMode', 'none')
    throw failure
  }
}

const decision = (reason: SubmissionRetryDecision['reason'], delayMs = 0): SubmissionRetryDecision =>
  Object.freeze({ delayMs, retry: false, retryMode: 'none', reason })

function capacityDecision(failure: unknown, isConcurrencyLimit: boolean): SubmissionRetryDecision {
  const { retryAfterSeconds, retryAfterMs, retryable, upstreamCalled, concurrency } = asRecord(failure)
  // Seconds win over milliseconds, and -1 stands for a missing value, so a wait of 0 is kept. 2
  // seconds give 2000; 90 seconds give 90000, which is capped at 30000 below.
  const delay = [finiteOr(retryAfterSeconds, -1) * 1000, finiteOr(retryAfterMs, -1)].find((wait) => wait >= 0)
  // Every one of these signs must be present, along with a stated wait, before the failure counts
  // as a refusal for capacity. If one is missing the outcome is uncertain.
  const wasTurnedAway =
    isConcurrencyLimit &&
    retryable === true &&
    upstreamCalled === false &&
    publicRuntimeConcurrencySnapshot(concurrency)
  const reason = wasTurnedAway && delay !== undefined ? 'capacity-task-creation-unconfirmed' : 'capacity-uncertain'
  return decision(reason, Math.min(Math.round(delay ?? 0), MAX_SUBMISSION_RETRY_DELAY_MS))
}

/** Explains a failed submission. No reason permits a second one. */
export function cloudRuntimeSubmissionRetryDecision(failure: unknown): SubmissionRetryDecision {
  const { name, statusCode, code: ownCode, errorCode } = asRecord(failure)
  const code = firstText(ownCode, errorCode).toUpperCase()
  // Must come before the test for 409: the code names the conflict, while a bare 409 leaves it
  // uncertain.
  if (code === 'RUNTIME_CLIENT_RUN_ID_CONFLICT') return decision('client-run-conflict')
  if (statusCode === 409) return decision('client-run-conflict-uncertain')
  const capacitySigns = [code === 'RUNTIME_CONCURRENCY_LIMIT', statusCode === 429]
  // One sign is enough to treat the failure as a matter of capacity, but the limit counts as
  // confirmed only when code and status agree. A bare 429 therefore ends as `capacity-uncertain`.
  if (capacitySigns.includes(true)) return capacityDecision(failure, !capacitySigns.includes(false))
  const hasOtherCause = code === 'CLIENT_REQUEST_CANCELLED' || isFiniteNumber(statusCode) || /^HTTP_\d+$/.test(code)
  // `fetch` rejects with a TypeError when the connection fails. A numeric status or an HTTP code
  // shows another cause, so such failures are not put down to transport.
  const isTransportError = !hasOtherCause && (name === 'TypeError' || BROKEN_CONNECTION.test(errorMessage(failure)))
  return decision(isTransportError ? 'transport-ambiguous' : 'not-retryable')
}
