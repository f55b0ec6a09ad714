/*
 * Takes one submission from quote and approval to a delivered result, or to an outcome that tells
 * why there is none. Progress lives in the stored record, so a new runner over the same store can
 * go on where an earlier one ended. A run needs an approved quote unless it only recovers. It
 * finds or creates its task, watches it, fetches the result and claims the delivery before handing
 * the result over. Stops, recoveries and tasks found elsewhere enter the same record as events.
 */
import { errorCode } from '#shared/kit/errors.ts'
import { generationFailureMessage } from '#shared/models/failure-copy.ts'
import { fail } from '#shared/models/protocols/run-v2/core.ts'
import type { ErrorReply } from '#shared/models/protocols/run-v2/error-replies.ts'
import { message } from '#shared/models/protocols/run-v2/failure-texts.ts'
import type {
  GenerationRunQuote,
  GenerationRunStatus,
  GenerationRunV2Result,
  GenerationTaskHandle,
  TaskAcknowledgement,
} from '#shared/models/protocols/run-v2/replies.ts'
import { isOneOf, withoutAbsent } from '#shared/kit/values.ts'
import { withTimeLimit } from '#shared/kit/waiting.ts'
import type { CandidatesOnlyValidation } from '#main/generation/records/run-v2/candidates-only.ts'
import type { ObservationRefusal } from '#main/generation/records/run-v2/observation.ts'
import { cleanQuote, type PreparedRequest, taskHandle } from '#main/generation/records/run-v2/request.ts'
import { mayDeliver } from '#main/generation/records/run-v2/submission-events.ts'
import { cancelId, MAX_QUOTE_CLAIMS, type SubmissionState } from '#main/generation/records/run-v2/submission-state.ts'
import {
  isClosedWithoutTask,
  rejectionMessage,
  type RunOutcome,
  unresolvedOutcome,
} from '#main/generation/records/run-v2/outcomes.ts'
import type { Observer } from './read-retry.ts'
import { createRunContext, type RunContext, type SubmissionRunnerOptions } from './run-context.ts'
import { createTask, recoverTask, type TaskHooks } from './task-identity.ts'
import { fetchResult, type WatchHooks, watchTask } from './task-watch.ts'

// Every network step happens only after the record allows it, and every answer is recorded before it is acted on.

const STOP_LIMIT_MS = 1000

/**
 * `prepared` and `resultValidation` come from the record as it stands after the delivery was
 * claimed, the rest from the run.
 */
export interface Delivery {
  readonly prepared: PreparedRequest
  readonly status: GenerationRunStatus
  readonly signal?: AbortSignal
  readonly resultValidation?: CandidatesOnlyValidation
  readonly onObservation?: Observer
}

export interface RunOptions<Value> extends TaskHooks, WatchHooks {
  /** Never creates: only finds and finishes the task that the run already has. */
  readonly recoverOnly?: boolean
  /** The active user recovery, under which a stopped run may still be delivered. */
  readonly recoveryId?: string
  /** True when absent. */
  readonly withFailureDetails?: boolean
  /** What it throws reaches the caller of `run`; the result stays to be fetched again. */
  readonly deliver: (result: GenerationRunV2Result, delivery: Delivery) => Value | Promise<Value>
}

export interface RecoveredIdentity {
  readonly closedWithoutTask?: true
  readonly handle?: GenerationTaskHandle
}

export interface SubmissionRunner {
  /**
   * A refusal is returned; a lost reply on the last claim, or a record with no claims left,
   * throws.
   */
  readonly quote: (signal?: AbortSignal) => Promise<GenerationRunQuote | ErrorReply | ObservationRefusal>
  readonly approve: (quoteDigest: string) => Promise<SubmissionState>
  readonly run: <Value>(options: RunOptions<Value>) => Promise<RunOutcome<Value>>
  /**
   * Resolves once the stop is recorded, even when the cancel was refused or lost, so the caller
   * must look at `stop.ack`.
   */
  readonly stop: (signal?: AbortSignal) => Promise<SubmissionState>
  readonly readFailureMessage: (signal?: AbortSignal) => Promise<string | undefined>
  /** An empty answer: the create is still uncertain. */
  readonly recoverIdentity: (onTask: TaskHooks['onTask'], signal?: AbortSignal) => Promise<RecoveredIdentity>
  /** For an owner that has found the run's task by itself. */
  readonly acknowledge: (ack: TaskAcknowledgement) => Promise<SubmissionState>
  /** For an owner that has proof that the service will never report the task again. */
  readonly taskLost: () => Promise<SubmissionState>
  readonly authorizeRecovery: (recoveryId: string) => Promise<SubmissionState>
  readonly endRecovery: (recoveryId: string) => Promise<SubmissionState>
  readonly saved: (outcomeDigest: string) => Promise<SubmissionState>
}

async function quote(
  { read, write, http, now }: RunContext,
  signal?: AbortSignal,
): ReturnType<SubmissionRunner['quote']> {
  let state = await read()
  const { prepared } = state
  // Asked only while no quote is stored, and skipped for a client without the method. A refusal
  // ends the call before a quote claim is used up.
  const capability = state.quote ? undefined : await http.observationCapability?.(prepared, signal)
  if (capability?.ok === false) return capability

  // Each claim is recorded before its request, so a crash in between still counts. With a limit of
  // 2 and both replies lost: claim 1, undefined, read again, claim 2, throw.
  while (!state.quote && state.quoteClaims < MAX_QUOTE_CLAIMS) {
    if (signal?.aborted) fail('HTTP_ABORTED')
    const { quoteClaims } = await write({ type: 'quote-claimed', ordinal: state.quoteClaims + 1 })
    const answer = await http.quote(prepared, signal).catch((failure: unknown) => {
      // Only a lost reply that the caller did not abort is worth another claim; the handler then
      // returns undefined, and the loop goes on. Other failures are thrown at once.
      const wasLost = errorCode(failure) === 'GENERATION_RUN_V2_HTTP_UNCONFIRMED' && !signal?.aborted
      if (!wasLost || quoteClaims >= MAX_QUOTE_CLAIMS) throw failure
    })
    if (answer && !answer.ok) return answer
    // After a lost reply the record is read again, for the new claim count and for a quote that
    // another writer may have stored.
    state = await (answer ? write({ type: 'quoted', quote: answer }) : read())
  }
  // A stored quote is checked against the present time too, so it can be refused here although it
  // was good when recorded.
  return cleanQuote(state.quote ?? fail('QUOTE_LIMIT'), prepared, now())
}

/** A cancel that fails leaves the stop recorded, for its next owner to send again. */
async function stop({ read, write, http }: RunContext, signal?: AbortSignal): Promise<SubmissionState> {
  const held = await read()
  // The stop is recorded before the cancel is sent, and a repeated call does not record it twice.
  // Were the order reversed, a crash after the cancel would leave no trace of the stop.
  const state = held.stop ? held : await write({ type: 'stop-requested' })
  if (state.stop?.ack) return state
  const { prepared, ack } = state
  // The id is taken from the prepared request and not made up per call. The task handle goes along
  // only when the task is known.
  const cancel = (bounded: AbortSignal) =>
    http.stop(prepared, cancelId(prepared), ack ? taskHandle(ack) : undefined, bounded)
  // The cancel gets one second. After a refusal or a failure, including a failed write of the
  // acknowledgement, the caller gets the state from before the cancel.
  return withTimeLimit(STOP_LIMIT_MS, signal, cancel)
    .then((answer) => (answer.ok ? write({ type: 'stop-ack', ack: answer }) : state))
    .catch(() => state)
}

/**
 * Goes from the firmest source to the weakest: a rejected create, a success whose result is still
 * open, an observation, and last the bare status with an optional detail.
 */
async function readFailureMessage(
  { read, statePort, http }: RunContext,
  signal?: AbortSignal,
): Promise<string | undefined> {
  const state = await read()
  const { prepared, ack, status } = state
  if (state.createRejection) return rejectionMessage(state)
  if (status?.state === 'succeeded') return unresolvedOutcome(state).failureMessage
  const execution = (state.observation ?? (await statePort.readExecutionObservation?.()))?.execution
  // An observation that neither proves an end nor calls the outcome unknown explains nothing, so
  // the bare status decides.
  if (execution?.proof || execution?.outcome === 'unknown') return message(execution)
  // A status that is still under way has no failure to explain.
  if (!ack || !status || !isOneOf(status.state, ['failed', 'canceled', 'review_required'])) return undefined
  // The detail is an extra. When the client lacks the method or the call fails, the message rests
  // on the state alone.
  const detail = await http.failureDetail?.(prepared, taskHandle(ack), status, signal).catch(() => null)
  return generationFailureMessage(
    status.state === 'review_required' ? 'GENERATION_OUTCOME_UNKNOWN' : detail?.reasonCode,
    status.state,
  )
}

/** A review that found nothing was produced ends a run whose task itself never ended. */
function endedWithoutResult({ status, observation }: SubmissionState): 'failed' | 'canceled' | undefined {
  // The proof goes before the status: a task in "review_required" whose proof says "failed" counts
  // as failed.
  const state = observation?.execution.proof?.outcome ?? status?.state
  return isOneOf(state, ['failed', 'canceled']) ? state : undefined
}

async function deliverResult<Value>(
  context: RunContext,
  status: GenerationRunStatus,
  options: RunOptions<Value>,
): Promise<RunOutcome<Value>> {
  const { recoveryId, signal, onObservation } = options
  const state = await context.read()
  // An aborted run or a record that does not allow delivery gives false, and the result is not
  // fetched at all.
  const result =
    !signal?.aborted && mayDeliver(state, recoveryId) && (await fetchResult(context, state, status, options))
  // Read again, because the record may have changed since `state` was taken.
  if (!result) return unresolvedOutcome(await context.read())
  if (result === 'refused') {
    const failureMessage = generationFailureMessage('LOCAL_GENERATION_RESULT_REFUSED')
    // Only the message changes; the status stays what the record says, so a refused result remains
    // open.
    return { ...unresolvedOutcome(await context.read()), failureMessage }
  }
  // Claimed before `deliver` is called. If another writer has moved the record on, this write
  // rejects and the result is not handed over from here.
  const { prepared, resultValidation } = await context.write(withoutAbsent({ type: 'delivery-claimed', recoveryId }))
  const value = await options.deliver(result, { prepared, status, signal, resultValidation, onObservation })
  // Nothing is recorded after the delivery; the owner reports the saved outcome through `saved`.
  return { status: 'materialized', taskId: status.taskId, value }
}

async function run<Value>(context: RunContext, options: RunOptions<Value>): Promise<RunOutcome<Value>> {
  const { recoverOnly = false, withFailureDetails = true, signal } = options
  const held = await context.read()
  // A recovery needs no approval, since it cannot create anything.
  if (!recoverOnly && held.approvedQuoteDigest === null) fail('SUBMISSION_APPROVAL')
  // Creating is left to a run that is no recovery and whose record shows neither a dispatch nor a
  // stop. Once `dispatched` is set, an earlier process may have sent the create, so the task is
  // looked for and not made a second time.
  const identified = await (recoverOnly || held.dispatched || held.stop ? recoverTask : createTask)(context, options)
  if (isClosedWithoutTask(identified))
    return withoutAbsent({ status: 'not-submitted', failureMessage: rejectionMessage(identified) })
  // The run is not closed and yet has no task, so the create is still uncertain and there is
  // nothing to watch.
  if (!identified.ack) return unresolvedOutcome(identified)

  // A record that already shows a failed or canceled end needs no further polling.
  const state = endedWithoutResult(identified) ? identified : await watchTask(context, identified, options)
  const { status } = state
  // A recorded read failure keeps the same result from being fetched again; the run then ends with
  // a message below.
  if (status?.resultReady && !state.resultReadFailure) return deliverResult(context, status, options)
  const ending = endedWithoutResult(state)
  const outcome = ending
    ? ({ status: 'terminal', state: ending, taskId: identified.ack.taskId } as const)
    : unresolvedOutcome(state)
  // A message found here replaces one that the outcome already carries. When details are switched
  // off or none is found, the outcome stays as it was.
  const failureMessage = withFailureDetails && (await readFailureMessage(context, signal))
  return failureMessage ? { ...outcome, failureMessage } : outcome
}

export function createSubmissionRunner(options: SubmissionRunnerOptions): SubmissionRunner {
  // The methods share one context, so a state that belongs to another account or request is
  // refused even between two different calls.
  const context = createRunContext(options)
  const { write } = context
  return Object.freeze<SubmissionRunner>({
    quote: (signal) => quote(context, signal),
    // This and the other one-line writes check nothing themselves; a version that has moved on
    // makes them reject.
    approve: (quoteDigest) => write({ type: 'approved', quoteDigest }),
    run: (runOptions) => run(context, runOptions),
    stop: (signal) => stop(context, signal),
    readFailureMessage: (signal) => readFailureMessage(context, signal),
    async recoverIdentity(onTask, signal) {
      // Takes the same way as a `recoverOnly` run, but stops once the task is identified: no
      // watching and no delivery.
      const state = await recoverTask(context, { onTask, signal })
      if (isClosedWithoutTask(state)) return { closedWithoutTask: true }
      return state.ack ? { handle: taskHandle(state.ack) } : {}
    },
    acknowledge: (ack) => write({ type: 'task-ack', ack }),
    taskLost: () => write({ type: 'task-lost' }),
    authorizeRecovery: (recoveryId) => write({ type: 'recovery-authorized', recoveryId }),
    endRecovery: (recoveryId) => write({ type: 'recovery-ended', recoveryId }),
    saved: (outcomeDigest) => write({ type: 'saved', outcomeDigest }),
  })
}
