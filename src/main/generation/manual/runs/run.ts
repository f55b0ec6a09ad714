/*
 * Carries one manual generation attempt from a page's request to an answer, either by submitting
 * it or by recovering it. The handler claims the attempt id, enters the granted storage root,
 * finds the saved record and opens access to it, and then submit or recover works on that one
 * attempt object. Both may reach executeAttempt, and both settle the record before they report
 * that nothing was submitted after all. Recovery trusts the record first and the service second,
 * and a lookup that reports the run absent counts only once the quote has lapsed.
 */
import { COPY } from '#shared/models/failure-copy.ts'
import type { NodeExecutionFailure, NodeExecutionResult } from '#shared/generation/requests/answers.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import {
  NODE_BUSY,
  RECOVERY_REQUIRED,
  refusal,
  rejected,
  withLocalFailureIdentity,
} from '../../delivery/runs/public-failures.ts'
import { identityTextsOf } from '../../delivery/runs/run-request.ts'
import { profileOf } from '../../records/run-v2/request.ts'
import type { ManualContext } from '../context.ts'
import { failureCodeOf, quoteFeedback } from '../feedback.ts'
import { isManualAttempt, receiptDigest, type ReceiptDomain } from '../quotes/quote-terms.ts'
import type { ManualQuotes } from '../quotes/quote.ts'
import { openRecordAccess } from '../records/record-access.ts'
import type { GrantedCanvasView } from '../saved-node.ts'
import { approveAttempt } from './approval.ts'
import { type Attempt, findRecord } from './attempt.ts'
import { executeAttempt } from './execution.ts'
import { ATTEMPT_NOT_FOUND, NOT_SUBMITTED, taskLost, unresolvedAnswer } from './run-answers.ts'

type Answer = Promise<NodeExecutionResult>

/**
 * Also a yardstick: recoverTask compares error codes with this one to recognise an answer that
 * could not be read.
 */
const UNKNOWN = unresolvedAnswer({ status: 'unconfirmed' })

/** The attempt may have been sent by another request, so this refusal says nothing about the service. */
function keptFor(code: typeof NODE_BUSY | typeof RECOVERY_REQUIRED): NodeExecutionFailure {
  // Only the code and the text are taken over, so the page gets neither a disposition nor an
  // upstreamCalled flag from which it could conclude that the attempt is over.
  const { errorCode, error } = rejected(refusal(code), {})
  return { ok: false, errorCode, error }
}

/** An approved record blocks its node until it is settled, so the page may forget the attempt only after that. */
async function settle({ access, record }: Attempt, domain: ReceiptDomain, answer: NodeExecutionFailure): Answer {
  const receipt = { target: record.target, errorCode: answer.errorCode ?? '' }
  // Awaited before the answer leaves: if settling fails, the rejection replaces the terminal
  // answer, and the page is not told to forget an attempt whose record still blocks the node.
  await access.settle(domain, receiptDigest(domain, receipt))
  return answer
}

function localRefusal(failure: unknown): NodeExecutionFailure {
  const code = failureCodeOf(failure)
  const { errorCode, error } = NOT_SUBMITTED
  // A code with its own feedback gets that text, a code without feedback keeps the general text,
  // and an empty code falls back to the general code as well.
  return { ok: false, errorCode: code || errorCode, error: quoteFeedback(code)?.error ?? error, upstreamCalled: false }
}

async function submit(context: ManualContext, quotes: ManualQuotes, attempt: Attempt): Answer {
  const { access, record } = attempt
  // An approved record may already have been sent, so submitting it again could create a second
  // run. The page has to recover it instead.
  if (record.approval) return keptFor(RECOVERY_REQUIRED)
  try {
    // Approval comes before execution, so a failure here means that executeAttempt was never
    // reached and the attempt can be settled as a local rejection.
    await approveAttempt(context, quotes, attempt)
  } catch (failure) {
    return settle(attempt, 'local-rejection', localRefusal(failure))
  }
  // Noted under the same id with which hasQuoteLapsed later asks, and before execution, so the
  // note exists even when the execution fails.
  context.quoteLapse.noteCreate(record.target.generationAttemptId)
  const { answer, dispatchRefusal } = await executeAttempt(context, attempt)
  if (answer.ok) return answer
  // Only an explicit false proves that nothing was sent. A missing flag falls through to the
  // checks below.
  if (answer.upstreamCalled === false) return settle(attempt, 'local-rejection', answer)
  // If the access never got as far as executing, the reason lies in the refused dispatch and not
  // in the answer, so the answer is rebuilt from that refusal.
  if (!access.isExecuting()) return settle(attempt, 'local-rejection', localRefusal(dispatchRefusal))
  // Any other failure leaves the record approved and unsettled, which is what a later recovery
  // needs to take the attempt up again.
  if (answer.errorCode !== NOT_SUBMITTED.errorCode) return answer
  context.clearPriceObservations()
  // The record in hand was loaded before the execution, so the rejection code is read afresh.
  // Without a code or matching feedback, the text of the answer stays.
  const reason = quoteFeedback((await access.read()).state.createRejection?.code ?? '')
  return settle(attempt, 'not-submitted', { ...answer, error: reason?.error ?? answer.error })
}

/** Waits as long as any other read does. The runner looks only briefly, which never succeeds on a slow line. */
const lookUp = ({ access, record }: Attempt) => access.http.lookup(record.state.prepared).catch(() => undefined)

function hasQuoteLapsed({ quoteLapse }: ManualContext, { record: { state, target } }: Attempt): boolean {
  // Without a quote there is no expiry to measure, and the result is false: the absence of such a
  // run is never taken as final.
  if (!state.quote) return false
  const { expiresAt } = state.quote.quote
  const { quoteSeconds } = profileOf(state.prepared).retention
  return quoteLapse.hasLapsed({ clientRunId: target.generationAttemptId, expiresAt, quoteSeconds })
}

/** What the service says of a run that it cannot report. It is believed only when its refusal names the run. */
function absenceIn(answer: Awaited<ReturnType<typeof lookUp>>) {
  // A failed lookup (undefined), a found run and a refusal without a run id all prove nothing
  // about this run.
  if (answer?.ok !== false || answer.clientRunId === null) return undefined
  if (answer.code === 'GENERATION_RUN_EXPIRED') return 'expired'
  // "Not found" is not enough alone; the service must also state that the request was not created.
  return answer.code === 'GENERATION_RUN_NOT_FOUND' && answer.requestState === 'not_created' ? 'unknown' : undefined
}

async function giveUp({ access }: Attempt): Answer {
  // The loss goes through the runner before the page hears of it. The id is optional, because a
  // run can expire without this record ever having learned its task.
  const { ack } = await access.runner.taskLost()
  return taskLost(ack?.taskId)
}

async function recoverTask(context: ManualContext, attempt: Attempt, taskId: string): Answer {
  const { answer } = await executeAttempt(context, attempt, taskId)
  const isUnreadable = !answer.ok && answer.errorCode === UNKNOWN.errorCode
  // The lookup costs a request, so it comes last, after an unreadable answer and a lapsed quote.
  // Either kind of absence ends the attempt as lost, since a task id shows that the run did exist.
  const isGone = isUnreadable && hasQuoteLapsed(context, attempt) && absenceIn(await lookUp(attempt))
  return isGone ? giveUp(attempt) : answer
}

/** A run that has expired did exist, and may have been paid for. */
async function recoverWithoutTask(context: ManualContext, attempt: Attempt): Answer {
  const found = await lookUp(attempt)
  if (found?.ok) {
    // The runner learns the task before it is followed, so that the execution below continues a
    // task it already knows.
    await attempt.access.runner.acknowledge(found)
    return recoverTask(context, attempt, found.taskId)
  }
  // Uses the lookup made above. A failed one gives no absence, so a broken connection ends as
  // UNKNOWN and stays recoverable.
  const absence = hasQuoteLapsed(context, attempt) && absenceIn(found)
  if (!absence) return UNKNOWN
  // "Expired" is reported as a lost task whose bill should be checked, while "unknown" means that
  // no run was created and the attempt can be closed as not submitted.
  return absence === 'expired' ? giveUp(attempt) : settle(attempt, 'not-submitted', NOT_SUBMITTED)
}

/** Reads the task back and never creates. */
async function recover(context: ManualContext, attempt: Attempt): Answer {
  const { access, record } = attempt
  const { state } = record
  const taskId = state.ack?.taskId
  // These three checks answer from the record alone and must precede access.resume(), so that an
  // attempt which has already ended is not taken up again.
  if (record.notSubmitted) return NOT_SUBMITTED
  // The outcome has already been saved, so the page is told that the task succeeded but has no
  // result to give here.
  if (taskId && state.savedOutcomeDigest) return unresolvedAnswer({ status: 'terminal', state: 'succeeded', taskId })
  if (state.taskLost) return taskLost(taskId)
  access.resume()
  const { handle, closedWithoutTask } = await access.runner.recoverIdentity(() => {})
  if (handle) return recoverTask(context, attempt, handle.taskId)
  // A run that the runner knows to be closed without a task needs no lookup and no lapsed quote.
  return closedWithoutTask ? settle(attempt, 'not-submitted', NOT_SUBMITTED) : recoverWithoutTask(context, attempt)
}

export function createManualRun(context: ManualContext, quotes: ManualQuotes) {
  // Shared by all calls of the returned handler, so that two requests cannot work on the same
  // attempt at once.
  const liveAttempts = new Set<string>()

  async function runAttempt(event: PageEvent, request: UnknownRecord, view: GrantedCanvasView): Answer {
    const record = await findRecord(context, view, request)
    if (!record) return ATTEMPT_NOT_FOUND
    const { accountDigest } = record.state
    // The record belongs to another account than the current one. Without approval nothing was
    // sent and the attempt can be dropped. With approval the answer keeps the recoverable
    // disposition of UNKNOWN, and only its code and text change.
    if (accountDigest !== context.account.digest()) {
      if (!record.approval) return NOT_SUBMITTED
      return {
        ...UNKNOWN,
        errorCode: ATTEMPT_NOT_FOUND.errorCode,
        error: COPY.LOCAL_GENERATION_ACCOUNT_CHANGED.message,
      }
    }
    const access = openRecordAccess(context, { view, target: record.target, accountDigest, mode: 'execute' })
    const attempt = { event, request, view, record, access }
    // Only the literal true recovers; any other value submits.
    const running = request.recoverOnly === true ? recover(context, attempt) : submit(context, quotes, attempt)
    // Disposes of the access whether the run resolves or rejects.
    return running.finally(access.dispose)
  }

  /** Answers nothing for a request that does not name a manual attempt. */
  return async (event: PageEvent, given: UnknownRecord): Promise<NodeExecutionResult | undefined> => {
    const { generationAttemptId } = identityTextsOf(given)
    if (!isManualAttempt(generationAttemptId)) return undefined
    if (liveAttempts.has(generationAttemptId)) return withLocalFailureIdentity(keptFor(NODE_BUSY), given)
    // There is no await between the check and this line, so a second request cannot slip in
    // between them.
    liveAttempts.add(generationAttemptId)
    // A recovery sends no references, so it must not depend on their files.
    const request = given.recoverOnly === true ? { ...given, referenceAssets: [] } : given
    // A rejection becomes UNKNOWN, which is recoverable, because work that broke off may already
    // have sent the run. It also lets control reach the release of the id below.
    const answer = await context.storage
      .withGrantedExecutionRoot(event, request, (owned, storage) =>
        runAttempt(event, owned, context.viewOf(event, storage)),
      )
      .catch(() => UNKNOWN)
    liveAttempts.delete(generationAttemptId)
    return withLocalFailureIdentity(answer, request)
  }
}
