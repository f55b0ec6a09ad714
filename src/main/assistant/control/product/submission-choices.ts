/*
 * Brings a waiting message to the end its user chose and records the progress on its submission.
 * `choose` claims the submission, compares the command with the recorded state and classification,
 * and then steers, opens a thread or queues. Steering and opening write a begin transition before
 * the work and a completing one after it. If the command breaks off in between, the next one looks
 * for a run whose goal names the submission, or asks the store whether the message was taken. The
 * queue commands at the end work on a queue whose runs start through the same task starter.
 */
import { errorCode } from '#shared/kit/errors.ts'
import { type RunScope, type ThreadScope, threadScope } from '#shared/kit/runtime-scopes.ts'
import { codePointLength, isOneOf } from '#shared/kit/values.ts'
import { normalizeAssistantRuntimeModeV1 } from '#shared/assistant/runtime/risk-policy.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import { MAX_GOAL_SUMMARY_CODE_POINTS } from '#shared/assistant/runtime/thread-terms.ts'
import type { AssistantRun, GoalRevisionTransition } from '../../records/runs/types.ts'
import type { AssistantSubmission, ThreadMessage } from '../../records/threads/types.ts'
import { readAllAssistantRuntimeEventsV1 } from '../../store/page-cursors.ts'
import { readAssistantRuntimeSubmissionsV1 } from '../../store/submission-reader.ts'
import type { SubmissionTransition } from '../../store/types.ts'
import { findCommittedUserMessageV1 } from '../../tasks/start/task-run-lifecycle.ts'
import { createAssistantRuntimeQueueV1, type SubmissionChoice } from '../../tasks/submissions/submission-queue.ts'
import { fieldId } from '../../tasks/task-fields.ts'
import { createAssistantRuntimeChoiceOwnershipV1 } from '../choice-ownership.ts'
import {
  atThreadCursor,
  type CommandCanvas,
  failProduct,
  type ProductContext,
  readCommand,
  refuseInput,
  requireRecovery,
} from './product-context.ts'

// What becomes of a message that came while a run worked: it steers the run, waits as a task of its own, or opens a new
// thread. Each decision is taken on what the journals say now, so a command that is repeated finds what the first one did.

const CHOICES = ['steer', 'queued-task', 'new-thread'] as const
/**
 * References in these states outlive a change of goal, since they tell of work that was carried
 * out or has to be checked. One that is only `prepared` is dropped.
 */
const KEPT_EXECUTIONS = ['committed', 'verified', 'failed', 'recovery-required'] as const
const STEER_FAILED = '补充要求已保存，但新一轮模型任务没有安全启动。本轮已停止，不会继续执行旧计划。'

export type ChoiceResult =
  | { readonly status: 'steered' | 'new-thread'; readonly scope: ThreadScope; readonly runId: string }
  | { readonly status: 'queued'; readonly scope: ThreadScope }

/**
 * Failure is a value here and not an exception, so that `steer` can settle the submission before
 * it throws.
 */
type Steered =
  | (ChoiceResult & { readonly status: 'steered' })
  | { readonly status: 'failed'; readonly reasonClass: string }

export function createSubmissionChoices(context: ProductContext) {
  const { runtimeStore, modelTaskRuntime, providerRunCoordinator, taskStarter, now, newId } = context
  const { threadStore, runStore } = runtimeStore
  const ownership = context.submissionChoiceOwnership ?? createAssistantRuntimeChoiceOwnershipV1()

  const steered = (scope: ThreadScope, runId: string) => Object.freeze({ status: 'steered' as const, scope, runId })

  async function readSubmission(scope: ThreadScope, submissionId: string): Promise<AssistantSubmission | undefined> {
    const submissions = await readAssistantRuntimeSubmissionsV1({ threadStore, scope })
    return submissions.find((submission) => submission.submissionId === submissionId)
  }

  // Only the scope and id of the submission are used. The cursor comes from the thread as read for
  // each attempt, so an older submission object may be passed again for a later transition.
  const transition = (
    { scope, submissionId }: AssistantSubmission,
    name: SubmissionTransition,
    target: { readonly targetThreadId?: string } = {},
  ): Promise<AssistantSubmission> =>
    atThreadCursor(context, scope, async (thread) => {
      if (!thread) return failProduct('CONFLICT', 'submission thread is unavailable')
      const { cursor: expected } = thread
      return threadStore.updateSubmission({ expected, scope, submissionId, transition: name, now: now(), ...target })
    })

  // The id of the submission is also the id of its message in the thread, which is how the
  // attachments are found again.
  const findMessage = ({ scope, submissionId, body }: Pick<AssistantSubmission, 'scope' | 'submissionId' | 'body'>) =>
    findCommittedUserMessageV1(threadStore, scope, { sourceMessageId: submissionId, body }, requireRecovery)

  // The scope must be that of the thread that received the message, also when the run starts in
  // another one. Without a runtime that restores media, the start gets an empty object.
  const restoreMedia = async (scope: ThreadScope, messageId: string) =>
    (await modelTaskRuntime?.restoreSubmissionMedia?.({ scope, messageId })) ?? {}

  /** A command that starts nothing gives no canvas. */
  function queueFor(canvas?: CommandCanvas) {
    const assistantModeId = normalizeAssistantRuntimeModeV1(canvas?.assistantModeId)
    return createAssistantRuntimeQueueV1({
      threadStore,
      createId: context.createId,
      clock: context.clock,
      readCanvasReference: async () => ({ safeCanvasSummary: canvas?.safeCanvasSummary ?? {} }),
      async startFreshRun({ scope, submissionId, runId, body, canvasReference, executionMode }) {
        // The queue hands over the body but no attachments, so these are read from the stored
        // message.
        const { attachmentRefs } = await findMessage({ scope, submissionId, body })
        // The queue has already given the run its id, and the lifecycle has to carry it on. The
        // mode of the assistant comes from the command that starts the queue, while
        // `executionMode` comes with the queued message.
        const task = {
          scope,
          body,
          attachmentRefs,
          ...canvasReference,
          sourceMessageId: submissionId,
          lifecycle: { mode: 'queued', runId } as const,
          assistantModeId,
          ...(executionMode && { executionMode }),
        }
        return taskStarter.start(task, await restoreMedia(scope, submissionId))
      },
    })
  }

  async function readSteerable({ scope, targetRunId }: AssistantSubmission): Promise<AssistantRun> {
    const thread = await threadStore.getThread({ scope })
    // A message aimed at one run must not steer its successor, so the active run has to be the
    // very one the submission names.
    if (!thread?.activeRunId || thread.activeRunId !== targetRunId) {
      return failProduct('CONFLICT', 'steer target is no longer the current run')
    }
    const run = await runStore.getRun({ scope: { ...scope, runId: thread.activeRunId } })
    return run && !run.terminal && !run.stopIntent ? run : failProduct('CONFLICT', 'current run cannot be steered')
  }

  async function revisionOf(run: AssistantRun, { submissionId, body }: AssistantSubmission) {
    const { scope, goal, planRevision, clarificationRef, activeItemIds, executionTruthRefs } = run
    const events = await readAllAssistantRuntimeEventsV1(runStore, scope)
    // Collects the confirmations asked for under the present goal. At revision 2 a confirmation
    // from revision 1 is passed over, as is an intent without a `confirmationId`.
    const confirmations = events.flatMap(({ kind, goalRevision, actionIntent }) => {
      const isOpen = kind === 'confirmation-required' && goalRevision === goal.revision
      return isOpen && actionIntent && 'confirmationId' in actionIntent ? [actionIntent.confirmationId] : []
    })
    // With a goal at revision 1 this supersedes 1 and sets 2, with the message as the new summary.
    // The optional references are left out, not set to `undefined`, when the run has none.
    const revision: GoalRevisionTransition = {
      schema: 'assistant-goal-revision-transition-v1',
      scope,
      supersededRevision: goal.revision,
      nextGoal: { revision: goal.revision + 1, summary: body, sourceMessageId: submissionId },
      invalidated: {
        ...(planRevision !== undefined && { planRevision }),
        ...(clarificationRef !== undefined && { clarificationRef }),
        grantRefs: [],
        actionIntentRefs: confirmations,
        itemIds: activeItemIds,
      },
      preservedExecutionTruthRefs: executionTruthRefs.filter(({ state }) => isOneOf(state, KEPT_EXECUTIONS)),
      requiresAbort: true,
      transitionedAt: now(),
    }
    return revision
  }

  /** The old plan must not go on under the new goal. */
  async function reviseGoal(run: AssistantRun, submission: AssistantSubmission): Promise<void> {
    // The goal already comes from this message when an earlier attempt got this far. Revising
    // again would raise the revision a second time for the same message.
    if (run.goal.sourceMessageId === submission.submissionId) return
    const { scope } = run
    const revision = await revisionOf(run, submission)
    // A runtime that answers `superseded` has dealt with the change itself. Otherwise the store is
    // written here, at a cursor read again because the attempt may have moved it.
    const superseded = await modelTaskRuntime?.supersedeRun?.({ scope, transition: revision })
    if (superseded?.status === 'superseded') return
    const current = await runStore.getRun({ scope })
    await runStore.reviseGoal({ expected: (current ?? run).cursor, scope, transition: revision })
  }

  async function endUnsteered(scope: RunScope): Promise<void> {
    const run = await runStore.getRun({ scope })
    // A run that has ended in the meantime keeps the terminal state it has.
    if (!run || run.terminal) return
    await context.endRun(scope, { status: 'failed', reasonCode: 'steer-continuation-failed' }, STEER_FAILED)
  }

  async function steerMainRun({ scope }: AssistantRun, submissionId: string, message: ThreadMessage) {
    const { body, attachmentRefs } = message
    const answer = await modelTaskRuntime?.steerMainRun?.({
      scope,
      message: { sourceMessageId: submissionId, body, attachmentRefs },
    })
    // A runtime without this operation and one that does not handle the message come to the same
    // error, since in neither case is it known that the message was taken.
    return answer?.handled ? answer.runId : requireRecovery('Main task continuation is unavailable')
  }

  async function continueSteered(submission: AssistantSubmission, canvas: CommandCanvas): Promise<Steered> {
    const { scope, submissionId, body } = submission
    // Declared outside the `try`, so that the `catch` can tell whether a run was found and which
    // protocol it follows.
    let run: AssistantRun | undefined
    try {
      run = await readSteerable(submission)
      const message = await findMessage(submission)
      if (run.runtimeProtocol === MAIN_HARNESS_PROTOCOL) {
        // The agent loop takes the message into the run it is working on, so neither a new goal
        // nor a new start is needed here. The `await` inside the `try` sends a rejection to the
        // `catch` below.
        return steered(scope, await steerMainRun(run, submissionId, message))
      }
      // The goal has to change before the start, because the continued run works under the goal it
      // finds.
      await reviseGoal(run, submission)
      const { runId } = await taskStarter.start({
        scope,
        body,
        attachmentRefs: message.attachmentRefs,
        safeCanvasSummary: canvas.safeCanvasSummary,
        sourceMessageId: submissionId,
        lifecycle: { mode: 'continue', runId: run.scope.runId },
        assistantModeId: normalizeAssistantRuntimeModeV1(canvas.assistantModeId),
      })
      return steered(scope, runId)
    } catch (error) {
      // A run of the agent loop is left running: that it did not take the message says nothing
      // against its present work.
      if (run?.runtimeProtocol === MAIN_HARNESS_PROTOCOL) {
        return { status: 'failed', reasonClass: errorCode(error) ?? 'main-goal-input-unavailable' }
      }
      // The goal may already be revised, so the run is ended and does not go on with the old plan.
      // When `readSteerable` itself failed, `run` is undefined and nothing is ended.
      if (run) await endUnsteered(run.scope)
      return { status: 'failed', reasonClass: errorCode(error) ?? 'steer-continuation-failed' }
    }
  }

  /** The agent loop may have taken the message although its answer was lost. */
  async function wasTaken({ scope, submissionId }: AssistantSubmission): Promise<boolean> {
    // A store without this operation counts as not having taken the message.
    return (await threadStore.reconcileHarnessGoalSubmission?.({ scope, submissionId, now: now() }))?.accepted === true
  }

  async function steer(submission: AssistantSubmission, canvas: CommandCanvas): Promise<ChoiceResult> {
    const { scope, targetRunId } = submission
    // The classification shows that a steer was begun before. Asking first keeps the message from
    // being handed over twice when only the answer was lost.
    if (submission.classification === 'steer' && (await wasTaken(submission))) return steered(scope, targetRunId!)
    // A goal holds no more than that; the message goes on waiting for another choice.
    if (codePointLength(submission.body) > MAX_GOAL_SUMMARY_CODE_POINTS) {
      refuseInput('a message this long cannot steer a run')
    }
    // `continueSteered` makes this check again, because the run may end while the transition is
    // written. Checking here as well refuses a hopeless steer before anything is recorded.
    const run = await readSteerable(submission)
    // A run of the service opens a new call only with the answer to a question. The other choices stay open.
    if (await providerRunCoordinator?.hasRun(run.scope)) failProduct('CONFLICT', 'current run cannot be steered')
    // Written before the work, so that a command repeated after an interruption finds the
    // classification `steer`.
    const begun = await transition(submission, 'begin-steer')
    const result = await continueSteered(begun, canvas)
    if (result.status === 'steered') {
      await transition(begun, 'complete-choice')
      return result
    }
    if (run.runtimeProtocol === MAIN_HARNESS_PROTOCOL) {
      // The error may have come after the message was accepted, so this is asked once more. If it
      // was not taken, `retry-steer` opens the submission to another choice.
      if (await wasTaken(begun)) return steered(scope, targetRunId!)
      await transition(begun, 'retry-steer')
    }
    return requireRecovery(result.reasonClass || 'steer continuation failed')
  }

  /** The run that this message has started in its new thread, if it has. */
  async function readNewThread({ scope, submissionId, targetThreadId }: AssistantSubmission) {
    if (!targetThreadId) return requireRecovery('new thread choice has no durable target')
    const target = threadScope({ ...scope, threadId: targetThreadId })
    const thread = await threadStore.getThread({ scope: target })
    // The newest run is read first: for runs `a` and `b`, `b` comes before `a`. A thread that does
    // not exist yet gives an empty list.
    for (const runId of thread?.runIds.toReversed() ?? []) {
      const run = await runStore.getRun({ scope: { ...target, runId } })
      if (run?.goal.sourceMessageId === submissionId) return { target, runId }
    }
    // Runs without a link to this message mean that the thread holds other work, and nothing may
    // be started in it. An empty or missing thread returns the target without a `runId`, which
    // tells the caller that the start is still to come.
    return thread?.runIds.length ? requireRecovery('new thread target contains unrelated work') : { target }
  }

  const inNewThread = (scope: ThreadScope, runId: string): ChoiceResult =>
    Object.freeze({ status: 'new-thread', scope, runId })

  async function continueNewThread(submission: AssistantSubmission, canvas: CommandCanvas): Promise<ChoiceResult> {
    const { scope, submissionId, body, executionMode } = submission
    // An earlier attempt may have started the run and failed afterwards, in which case that run is
    // the answer.
    const { target, runId } = await readNewThread(submission)
    if (runId) return inNewThread(target, runId)
    // A retry may find the thread already created but empty, so creation is skipped then. The
    // thread is read again below to make sure that it has no run.
    if (!(await threadStore.getThread({ scope: target }))) await threadStore.createThread({ scope: target, now: now() })
    const thread = await threadStore.getThread({ scope: target })
    if (!thread || thread.activeRunId || thread.runIds.length > 0) {
      return requireRecovery('new thread target is not empty')
    }
    // The message is looked up in the thread that received it, since the new thread has no copy
    // before the start.
    const { attachmentRefs } = await findMessage(submission)
    const task = {
      scope: target,
      body,
      attachmentRefs,
      safeCanvasSummary: canvas.safeCanvasSummary,
      sourceMessageId: submissionId,
      lifecycle: { mode: 'new' } as const,
      assistantModeId: normalizeAssistantRuntimeModeV1(canvas.assistantModeId),
      ...(executionMode && { executionMode }),
    }
    try {
      const started = await taskStarter.start(task, await restoreMedia(scope, submissionId))
      return inNewThread(target, started.runId)
    } catch (error) {
      // The start may have bound its run before it threw. Looking again keeps such a run from
      // being reported as a failure and then started a second time.
      const found = await readNewThread(submission)
      if (found.runId) return inNewThread(target, found.runId)
      throw error
    }
  }

  async function openThread(submission: AssistantSubmission, canvas: CommandCanvas): Promise<ChoiceResult> {
    // A target from an earlier attempt is used again, so a retry does not open a second thread. It
    // is recorded with the transition before the thread is created, which lets `readNewThread`
    // find it after an interruption.
    const targetThreadId = submission.targetThreadId ?? newId('thread')
    const begun = await transition(submission, 'begin-new-thread', { targetThreadId })
    let result: ChoiceResult
    try {
      result = await continueNewThread(begun, canvas)
    } catch (error) {
      // The submission is read again and put back only if it is still starting for a new thread.
      // If even that write fails, the caller gets `RECOVERY_REQUIRED` with the first error as its
      // cause; otherwise the first error is thrown unchanged.
      const current = await readSubmission(begun.scope, begun.submissionId)
      if (current?.state === 'starting' && current.classification === 'new-thread') {
        await transition(current, 'retry-choice').catch(() =>
          failProduct('RECOVERY_REQUIRED', 'new thread choice requires recovery', error),
        )
      }
      throw error
    }
    await transition(begun, 'complete-choice')
    return result
  }

  async function answerRecorded(
    submission: AssistantSubmission,
    choice: SubmissionChoice,
  ): Promise<ChoiceResult | null> {
    // The queue choice has no recorded answer, so repeating it on a consumed submission falls
    // through to the conflict in `carryOut`.
    if (submission.state !== 'consumed' || choice === 'queued-task') return null
    if (choice === 'steer') return steered(submission.scope, submission.targetRunId!)
    const { target, runId } = await readNewThread(submission)
    return runId ? inNewThread(target, runId) : requireRecovery('new thread choice has no run readback')
  }

  async function carryOut(scope: ThreadScope, submissionId: string, choice: SubmissionChoice, canvas: CommandCanvas) {
    const queue = queueFor(canvas)
    const submission = await readSubmission(scope, submissionId)
    // `starting` is let through because a steer or a new thread that broke off may be taken up
    // again, and `consumed` because a finished one is answered from its record.
    if (!submission || !isOneOf(submission.state, ['waiting-choice', 'starting', 'consumed'])) {
      return failProduct('CONFLICT', 'submission choice is no longer available')
    }
    // A submission that is still `pending` is open to each choice; after that only the same choice
    // may be repeated. One classified as `steer` thus refuses `new-thread`.
    if (!isOneOf(submission.classification, ['pending', choice])) {
      return failProduct('CONFLICT', 'submission already belongs to another choice')
    }
    // Must come before the branches below, or a finished choice would be carried out again.
    const recorded = await answerRecorded(submission, choice)
    if (recorded) return recorded
    if (choice === 'steer') return steer(submission, canvas)
    if (choice === 'new-thread') return openThread(submission, canvas)
    // Unlike the other two choices, queueing cannot be resumed from `starting`.
    if (submission.state !== 'waiting-choice') {
      return failProduct('CONFLICT', 'submission queue choice is already running')
    }
    await queue.choose({ scope, submissionId, choice })
    return Object.freeze<ChoiceResult>({ status: 'queued', scope })
  }

  return {
    async choose(
      input: CommandCanvas & {
        readonly scope: ThreadScope
        readonly submissionId: string
        readonly choice: SubmissionChoice
      },
    ): Promise<ChoiceResult> {
      const keys = ['scope', 'submissionId', 'choice', 'safeCanvasSummary'] as const
      const fields = readCommand(input, [...keys, 'assistantModeId'], 'submission choice', keys)
      const scope = threadScope(fields.scope)
      const submissionId = fieldId(fields.submissionId, 'submission id', refuseInput)
      const { choice } = fields
      if (!isOneOf(choice, CHOICES)) return refuseInput('submission choice is invalid')
      // The result is not used; a mode that this call rejects stops the command before the
      // submission is claimed.
      normalizeAssistantRuntimeModeV1(fields.assistantModeId)
      // There is no `await` before this claim, so of two commands sent at once only one gets past
      // it.
      if (!ownership.acquire({ scope, submissionId })) {
        return failProduct('CONFLICT', 'submission choice is already being recorded')
      }
      try {
        // The `await` matters: without it the `finally` would release the claim while the work is
        // still going on. The release also follows a failure, so that the user can choose again.
        return await carryOut(scope, submissionId, choice, input)
      } finally {
        ownership.release({ scope, submissionId })
      }
    },

    async updateQueue(input: {
      readonly scope: ThreadScope
      readonly submissionId: string
      readonly command: 'move-up' | 'move-down' | 'cancel'
    }) {
      readCommand(input, ['scope', 'submissionId', 'command'], 'queue update')
      const { command, ...target } = input
      // Neither command starts a run, so the queue is built without a canvas. `cancel` takes the
      // target alone, while a move also passes its direction.
      await (command === 'cancel' ? queueFor().cancel(target) : queueFor().reorder({ ...target, command }))
      return Object.freeze({ status: 'updated' as const, scope: threadScope(input.scope) })
    },

    async startNext(input: CommandCanvas & { readonly scope: ThreadScope }) {
      const keys = ['scope', 'safeCanvasSummary'] as const
      const scope = threadScope(readCommand(input, [...keys, 'assistantModeId'], 'queue start', keys).scope)
      // The checked scope stands last and replaces one that the queue's result might carry. With a
      // run still active the status is `active-run` and nothing is started.
      return Object.freeze({ ...(await queueFor(input).consumeNext({ scope })), scope })
    },
  }
}
