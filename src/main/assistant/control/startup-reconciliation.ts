/*
 * Goes through the threads of one canvas and brings runs, threads and submissions back into
 * agreement. For an active thread the order is fixed: interrupted new runs first, then submissions
 * caught in a choice, and last the run that the thread still names as active. The thread is read
 * again before that last step, because the earlier ones may have released or changed its run. A
 * thread whose deletion was pending is deleted instead. Calls for a canvas that is already being
 * repaired join the pass under way.
 */
import { codedError } from '#shared/kit/errors.ts'
import {
  type CanvasScope,
  canvasScope,
  type RunScope,
  scopeDigest,
  type ThreadScope,
} from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import type { AssistantRun } from '../records/runs/types.ts'
import { messageDigestOf } from '../records/threads/clean-message.ts'
import type { AssistantSubmission, AssistantThread } from '../records/threads/types.ts'
import { atCurrentCursor } from '../store/current-cursor.ts'
import { readAllAssistantRuntimeEventsV1, readAllPages } from '../store/page-cursors.ts'
import { readAssistantRuntimeSubmissionsV1 } from '../store/submission-reader.ts'
import { threadScopeOf } from '../store/thread-of-run.ts'
import type { Page, RuntimeStore, SubmissionTransition } from '../store/types.ts'
import { appendAssistantPublicFailureResultV1 } from '../tasks/failure-result.ts'
import { createAssistantRuntimeFinalAnswerCoordinatorV1 } from '../tasks/final-answer.ts'
import type { ChoiceOwnership } from './choice-ownership.ts'

// After a start, a canvas may hold work that an earlier process left half done. Only what the journals prove is carried
// on or ended here; no model is asked and nothing is executed again.

const MAX_ATTEMPTS = 3
const WAITING = ['waiting-clarification', 'waiting-confirmation'] as const
/** The page carries these out, and finds them again after a restart. */
const PAGE_RUNS = ['deterministic-action', 'run-control'] as const

type Transition = Extract<SubmissionTransition, 'abort-choice' | 'complete-choice' | 'retry-steer' | 'retry-choice'>

/**
 * The reason is 'terminal' or 'recovery' when it comes from this code; a provider coordinator may
 * report reasons of its own.
 */
export interface ReconciliationProgress {
  readonly scope: RunScope
  readonly reason: string
}

export interface StartupReconcilerNeeds {
  readonly clock: () => number
  /** Somebody in this process drives the run, or has created it. */
  readonly ownsRun: (scope: RunScope) => boolean
  /**
   * Without this function no submission counts as owned, and repairChoices may treat each prepared
   * one.
   */
  readonly ownsSubmissionChoice?: ChoiceOwnership['owns']
  readonly runtimeStore: RuntimeStore
  /**
   * When this is given and knows the active run, it takes over that run's recovery, and the rules
   * further down in settleActiveRun are skipped.
   */
  readonly providerRunCoordinator?: {
    readonly hasRun: (scope: RunScope) => Promise<boolean> | boolean
    readonly recover: (scope: RunScope, trigger: 'startup', onProgress: (reason: string) => void) => Promise<unknown>
  }
}

export interface StartupReconciler {
  readonly reconcileCanvas: (input: {
    readonly canvasScope: CanvasScope
    readonly onProgress?: (progress: ReconciliationProgress) => void
  }) => Promise<void>
}

function checkNeeds({
  clock,
  ownsRun,
  ownsSubmissionChoice,
  runtimeStore,
  providerRunCoordinator,
}: StartupReconcilerNeeds) {
  // The optional chaining turns a missing store into undefined, which then fails with the coded
  // error below instead of a TypeError. The two optional needs are checked only when they are
  // given.
  const operations: unknown[] = [clock, ownsRun, runtimeStore?.settleRunAndThread]
  if (ownsSubmissionChoice) operations.push(ownsSubmissionChoice)
  if (providerRunCoordinator) operations.push(providerRunCoordinator.hasRun, providerRunCoordinator.recover)
  if (operations.every((operation) => typeof operation === 'function')) return
  throw codedError('ASSISTANT_RUNTIME_STARTUP_RECONCILIATION_INVALID')
}

/**
 * A fault in paging throws, so no caller decides on a list that was read in part. 'limit' keeps a
 * code of its own, and other faults share the second.
 */
const readAll = <Item>(read: (page: { limit: number; before?: string }) => Promise<Page<Item>>) =>
  readAllPages(read, (fault) => {
    throw codedError(`ASSISTANT_RUNTIME_STARTUP_PAGE_${fault === 'limit' ? 'LIMIT' : 'INVALID'}`)
  })

export function createAssistantRuntimeStartupReconcilerV1(needs: StartupReconcilerNeeds): StartupReconciler {
  checkNeeds(needs)
  const { clock, ownsRun, ownsSubmissionChoice, runtimeStore, providerRunCoordinator } = needs
  const { threadStore, runStore } = runtimeStore
  const answers = createAssistantRuntimeFinalAnswerCoordinatorV1({ clock, runtimeStore })
  // Passes under way, keyed by the digest of the canvas scope.
  const passes = new Map<string, Promise<void>>()

  // The thread is read inside the callback, so an attempt judges by the thread as it then stands
  // and writes against that cursor. A wanted 'retry-choice' can therefore still become
  // 'abort-choice' if the run has gone since the caller looked. A missing thread ends the step
  // quietly.
  const transition = ({ scope, submissionId, targetRunId }: AssistantSubmission, wanted: Transition): Promise<void> =>
    atCurrentCursor(MAX_ATTEMPTS, async () => {
      const thread = await threadStore.getThread({ scope })
      if (!thread) return
      // Once its run is gone, nothing is left to choose again for.
      const isLate = wanted === 'retry-choice' && thread.activeRunId !== targetRunId
      const step = { transition: isLate ? 'abort-choice' : wanted, now: clock() } as const
      await threadStore.updateSubmission({ expected: thread.cursor, scope, submissionId, ...step })
    })

  // Two things prove that a steer arrived: the run's goal stems from this submission, and a route
  // was frozen at that goal's revision. With the goal at revision 2, a route frozen at revision 1
  // does not count, since it belongs to the goal before.
  async function wasSteered(run: AssistantRun | null, submissionId: string): Promise<boolean> {
    if (run?.goal.sourceMessageId !== submissionId) return false
    const events = await readAllAssistantRuntimeEventsV1(runStore, run.scope)
    return events.some(({ kind, goalRevision }) => kind === 'route-frozen' && goalRevision === run.goal.revision)
  }

  async function repairSteer(submission: AssistantSubmission): Promise<void> {
    const { scope, submissionId, targetRunId, state } = submission
    // The store may be able to settle the steer by itself, so it is asked first. If it accepts, or
    // if the choice already waits for the user, nothing is left to do here.
    const taken = await threadStore.reconcileHarnessGoalSubmission?.({ scope, submissionId, now: clock() })
    if (taken?.accepted || state === 'waiting-choice') return
    const thread = await threadStore.getThread({ scope })
    // A steer has meaning only for the run it was aimed at, so it is aborted once the thread has
    // no run or another one.
    if (!targetRunId || thread?.activeRunId !== targetRunId) return transition(submission, 'abort-choice')
    const run = await runStore.getRun({ scope: { ...scope, runId: targetRunId } })
    // The run has ended but its thread still names it. The submission is left alone here, and
    // settleActiveRun comes to that run later in the same pass.
    if (run?.terminal) return
    return transition(submission, (await wasSteered(run, submissionId)) ? 'complete-choice' : 'retry-steer')
  }

  // Looks in the target thread for a run whose goal stems from this submission. Finding one proves
  // that the new thread was opened, and the choice is completed. Otherwise the choice is offered
  // again while the source thread still has the same run, and aborted if it has not.
  async function repairNewThread(submission: AssistantSubmission): Promise<void> {
    const { scope, submissionId, targetThreadId, targetRunId } = submission
    if (!targetThreadId) return transition(submission, 'abort-choice')
    const target = { ...scope, threadId: targetThreadId }
    const opened = await threadStore.getThread({ scope: target })
    // A target thread that was never created yields an empty list, and the code goes on to look at
    // the source thread.
    for (const runId of opened?.runIds.toReversed() ?? []) {
      const run = await runStore.getRun({ scope: { ...target, runId } })
      if (run?.goal.sourceMessageId === submissionId) return transition(submission, 'complete-choice')
    }
    const source = await threadStore.getThread({ scope })
    return transition(submission, source?.activeRunId === targetRunId ? 'retry-choice' : 'abort-choice')
  }

  // Works one submission at a time, because the repairs write to the same thread against its
  // current cursor. A steer is looked at in both prepared states, a new thread only while it is
  // 'starting'.
  async function repairChoices(scope: ThreadScope): Promise<void> {
    const submissions = await readAssistantRuntimeSubmissionsV1({ threadStore, scope })
    const isFree = ({ submissionId }: AssistantSubmission) => !ownsSubmissionChoice?.({ scope, submissionId })
    const prepared = submissions.filter(({ state }) => isOneOf(state, ['starting', 'waiting-choice']))
    for (const submission of prepared) {
      if (submission.classification === 'steer' && isFree(submission)) await repairSteer(submission)
    }
    for (const submission of prepared) {
      const isOpening = submission.classification === 'new-thread' && submission.state === 'starting'
      if (isOpening && isFree(submission)) await repairNewThread(submission)
    }
  }

  /** The answer stood in both journals, and only the end was missing. */
  async function publishAnswer({ scope, kind, executionTruthRefs }: AssistantRun): Promise<boolean> {
    // The commit below declares that no execution was expected, so a run that holds execution
    // references cannot be closed this way.
    if (kind !== 'model-task' || executionTruthRefs.length > 0) return false
    const thread = threadScopeOf(scope)
    const [items, messages] = await Promise.all([
      readAll((page) => runStore.readItems({ scope, ...page })),
      readAll((page) => threadStore.readMessages({ scope: thread, ...page })),
    ])
    // There must be exactly one completed provider answer and exactly one message with the same
    // text from this run. Two candidates on either side prove nothing, and the function returns
    // false.
    const [item, ...otherItems] = items.filter(
      ({ kind: itemKind, source, state }) =>
        itemKind === 'final-answer' && source === 'provider-answer' && state === 'completed',
    )
    const [message, ...otherMessages] = messages.filter(
      ({ role, source, sourceRunId, body }) =>
        role === 'assistant' && source === 'run-final-answer' && sourceRunId === scope.runId && body === item?.content,
    )
    if (!item || !message || otherItems.length > 0 || otherMessages.length > 0) return false
    const messageDigest = messageDigestOf(message)
    const { messageId, body } = message
    const proof = { scope: thread, messageId, messageDigest, sourceRunId: scope.runId, body }
    // The store has to confirm the message under the digest computed here before the run is ended
    // on its strength.
    if (!(await threadStore.verifyMessageCommit(proof))) return false
    await answers.commit({
      scope,
      executionExpected: false,
      finalItemId: item.itemId,
      finalMessageId: messageId,
      messageCommit: { message, messageDigest },
      output: body,
      reasonCode: 'model-task-completed-on-startup',
    })
    return true
  }

  async function end(scope: RunScope, status: 'failed' | 'recovery-required', reasonCode: string): Promise<void> {
    // The public failure result is written before the run is settled, and an error in writing it
    // is swallowed. Otherwise the run would stay open and block its thread.
    await appendAssistantPublicFailureResultV1({ clock, reasonCode, runtimeStore, scope }).catch(() => {})
    await runtimeStore.settleRunAndThread({ scope, terminal: { status, reasonCode, settledAt: clock() } })
  }

  type Report = (scope: RunScope, reason: string) => void

  /** A crash came between a run's birth and what its thread says of it. */
  async function endUnborn({ scope: threadScope, activeRunId }: AssistantThread, report: Report): Promise<void> {
    const runs = await readAll((page) => runStore.listRuns({ threadScope, ...page }))
    const submissions = await readAssistantRuntimeSubmissionsV1({ threadStore, scope: threadScope })
    // Run ids that a starting submission has set aside for itself.
    const reserved = submissions.flatMap(({ state, targetRunId }) => (state === 'starting' ? [targetRunId] : []))
    // The queue starts a reserved run again, unless its thread is bound to it: then the user decides.
    const isBindable = (runId: string) =>
      activeRunId === undefined ? !reserved.includes(runId) : activeRunId === runId
    const terminal = { status: 'failed', reasonCode: 'start-interrupted', executionEvidence: 'never-executed' } as const
    for (const { scope, status } of runs) {
      if (status !== 'created' || !isBindable(scope.runId) || ownsRun(scope)) continue
      const settledAt = clock()
      // The binding between run and thread has to be 'ready' before the run is settled; for any
      // other status the run is skipped.
      if ((await runtimeStore.reconcileRunBinding({ scope, now: settledAt })).status !== 'ready') continue
      // Such a run is bound and reserved at once. It is reported but not ended, so that the choice
      // stays open.
      if (reserved.includes(scope.runId)) {
        report(scope, 'recovery')
        continue
      }
      await runtimeStore.settleRunAndThread({ scope, terminal: { ...terminal, settledAt } })
      report(scope, 'terminal')
    }
  }

  // The order of the checks decides the outcome. A run driven in this process is left alone before
  // anything else is considered, and a recorded end is passed on before any recovery. What no
  // check claims is ended as 'recovery-required'.
  async function settleActiveRun({ scope: thread, activeRunId }: AssistantThread, report: Report): Promise<void> {
    if (!activeRunId) return
    const scope = { ...thread, runId: activeRunId }
    const run = await runStore.getRun({ scope })
    if (!run || ownsRun(scope)) return
    if (run.terminal) {
      await runtimeStore.settleRunAndThread({ scope, terminal: run.terminal })
      return report(scope, 'terminal')
    }
    if (await providerRunCoordinator?.hasRun(scope)) {
      await providerRunCoordinator!.recover(scope, 'startup', (reason) => report(scope, reason))
      return
    }
    // The agent loop takes its runs up again when the user asks for it.
    if (run.runtimeProtocol === MAIN_HARNESS_PROTOCOL) return
    // Comes before the test for waiting statuses and page runs, so a proven answer closes the run
    // whatever its status says.
    if (await publishAnswer(run)) return report(scope, 'terminal')
    if (isOneOf(run.status, WAITING) || isOneOf(run.kind, PAGE_RUNS)) return
    await end(scope, 'recovery-required', 'owner-lost-on-startup')
    report(scope, 'terminal')
  }

  async function reconcileThread(known: AssistantThread, report: Report): Promise<void> {
    const { scope } = known
    if (known.state === 'delete-pending') {
      await threadStore.deleteThread({ expected: known.cursor, scope, queueDisposition: 'cancel-all', now: clock() })
    }
    // Also stops here after the deletion above, because known still holds the state from before
    // it.
    if (known.state !== 'active') return
    // A damaged run of the folder hides which runs there are; the rest can still be repaired.
    await endUnborn(known, report).catch(() => {})
    await repairChoices(scope)
    // endUnborn and repairChoices may have written to the thread, so known can be out of date by
    // now.
    const thread = await threadStore.getThread({ scope })
    if (thread) await settleActiveRun(thread, report)
  }

  async function pass(scope: CanvasScope, onProgress?: (progress: ReconciliationProgress) => void): Promise<void> {
    const report: Report = (run, reason) => onProgress?.({ scope: run, reason })
    const { threads } = await threadStore.openCanvas({ canvasScope: scope })
    const failures: unknown[] = []
    // One thread that cannot be repaired must not keep the others waiting.
    for (const thread of threads) await reconcileThread(thread, report).catch((error) => void failures.push(error))
    // Thrown only after the whole list has been worked through. The caller gets the first failure,
    // and the repairs made in the other threads stand.
    if (failures.length > 0) throw failures[0]
  }

  return Object.freeze<StartupReconciler>({
    reconcileCanvas({ canvasScope: given, onProgress }) {
      const scope = canvasScope(given)
      const key = scopeDigest(scope)
      const running = passes.get(key)
      // A second caller receives the same promise; progress goes to the onProgress of the call
      // that started the pass.
      if (running) return running
      // The entry is removed after success and failure alike, so a later call begins a new pass.
      // The comparison makes sure that a pass takes away only its own entry.
      const started = pass(scope, onProgress).finally(() => {
        if (passes.get(key) === started) passes.delete(key)
      })
      passes.set(key, started)
      return started
    },
  })
}
