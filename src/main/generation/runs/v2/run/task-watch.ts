import { errorCode } from '#shared/kit/errors.ts'
import { terminal } from '#shared/models/protocols/run-v2/core.ts'
import {
  type ExecutionObservation,
  type GenerationRunStatus,
  type GenerationRunV2Result,
  stableResult,
} from '#shared/models/protocols/run-v2/replies.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { profileOf, sameJson } from '#main/generation/records/run-v2/request.ts'
import { knownTask } from '#main/generation/records/run-v2/submission-events.ts'
import { RESULT_UNAVAILABLE_CODES, type SubmissionState } from '#main/generation/records/run-v2/submission-state.ts'
import { isTransferFailure, type Observer, readWithRetry } from './read-retry.ts'
import type { RunContext } from './run-context.ts'

// Reads of a known task. One that fails changes nothing: the observer has been told why.

const POLL_PAUSE_MS = 2000
/** The line may be down for a while, as after the computer has slept. The task goes on meanwhile. */
const OUTAGE_PAUSE_MS = 10_000
const MAX_UNANSWERED_READS = 6
const RESULT_READ_MS = 120_000
/** The service delivered something else than the profile promises. */
const REFUSED_RESULT = /^GENERATION_RUN_V2_RESULT(?!_EXPIRED)/

export interface WatchHooks {
  readonly signal?: AbortSignal
  readonly onStatus?: (status: GenerationRunStatus) => unknown
  readonly onObservation?: Observer
}

type Report = GenerationRunStatus | ExecutionObservation

/** Nothing was said about the task: a lost connection, or the page of a gateway. */
const isOutage = (failure: unknown) =>
  isTransferFailure(failure) || errorCode(failure) === 'GENERATION_RUN_V2_HTTP_RESPONSE'

/** Such a refusal only says where the result is: it proves no failure and releases no charge. */
async function noteRefusal({ write }: RunContext, state: SubmissionState, { code }: { readonly code: string }) {
  const isGone = state.status?.state === 'succeeded' && isOneOf(code, RESULT_UNAVAILABLE_CODES)
  return isGone ? write({ type: 'result-unavailable', code }) : state
}

/** Most polls bring only a later time, which is not worth a durable write. */
async function recordReport({ write }: RunContext, state: SubmissionState, report: Report): Promise<SubmissionState> {
  const isOverview = 'execution' in report
  const status = isOverview ? report.status : report
  const isKnown =
    sameJson(state.status, { ...status, observedAt: state.status?.observedAt ?? null }) &&
    sameJson(state.observation?.execution ?? null, isOverview ? report.execution : null)
  if (isKnown) return state
  return write(isOverview ? { type: 'execution-observed', observation: report } : { type: 'status', status })
}

/** The first half of the polls come quickly; the others are spread over the time that the run may still take. */
function pauseAfter(polls: number, pollLimit: number, deadline: number): number {
  const spread = Math.floor((deadline - performance.now()) / (pollLimit - polls))
  return polls < pollLimit / 2 ? POLL_PAUSE_MS : Math.max(POLL_PAUSE_MS, spread)
}

/** Follows the task until it has ended, awaits review, or cannot be followed any further now. */
export async function watchTask(
  context: RunContext,
  acknowledged: SubmissionState,
  hooks: WatchHooks,
): Promise<SubmissionState> {
  const { signal, onObservation: observer } = hooks
  const { http, wait } = context
  const task = knownTask(acknowledged)
  const { queueSeconds, pollDeadlineSeconds, maxPollRequests } = profileOf(acknowledged.prepared).limits
  const deadline = performance.now() + (queueSeconds + pollDeadlineSeconds) * 1000
  const read = async () => (http.overview ?? http.status)(task, signal)
  let state = acknowledged
  let unanswered = 0

  async function readReport() {
    const reading = readWithRetry({ operation: 'status', read, wait, signal, deadline, observer })
    const report = await reading.catch((failure: unknown) => (isOutage(failure) ? 'unanswered' : null))
    return report !== 'unanswered' && report?.ok === false && report.retryable ? 'unanswered' : report
  }

  for (let polls = 1; !signal?.aborted; polls += 1) {
    const report = await readReport()
    unanswered = report === 'unanswered' ? unanswered + 1 : 0
    if (report !== 'unanswered') {
      if (!report?.ok) return report ? noteRefusal(context, state, report) : state
      state = await recordReport(context, state, report)
      const status = state.status!
      await hooks.onStatus?.(status)
      if (terminal(status.state) || status.state === 'review_required') break
    }
    const isOverdue = polls >= maxPollRequests || performance.now() >= deadline
    if (isOverdue || unanswered === MAX_UNANSWERED_READS) break
    const pauseMs = unanswered > 0 ? OUTAGE_PAUSE_MS : pauseAfter(polls, maxPollRequests, deadline)
    await wait(pauseMs, signal).catch(() => {})
  }
  return state
}

/** The live result, with its signed addresses, once its stable form is recorded; null when it was not to be had. */
export async function fetchResult(
  context: RunContext,
  state: SubmissionState,
  status: GenerationRunStatus,
  hooks: WatchHooks,
): Promise<GenerationRunV2Result | 'refused' | null> {
  let wasRefused = false
  const read = () =>
    context.http.result(knownTask(state), status, hooks.signal, state.resultValidation).catch((failure: unknown) => {
      wasRefused = REFUSED_RESULT.test(errorCode(failure) ?? '')
      throw failure
    })
  const { signal, onObservation: observer } = hooks
  const deadline = performance.now() + RESULT_READ_MS
  const reading = readWithRetry({ operation: 'result', read, wait: context.wait, signal, deadline, observer })
  const answer = await reading.catch(() => null)
  if (!answer) return wasRefused ? 'refused' : null
  await (answer.ok
    ? context.write({ type: 'result', result: stableResult(answer) })
    : noteRefusal(context, state, answer))
  return answer.ok ? answer : null
}
