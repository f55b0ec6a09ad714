/*
 * Takes the user's answer to a question that a run waits on, stores it and lets the same run go
 * on. A command passes through four steps in order: check the run and its prompt, append the
 * answer to the thread, append an event to the run, start the task in continue mode. The message
 * is written before the event, so a command repeated after a failure between the two finds the
 * message and uses it again. Until the message is stored a refusal changes nothing; once the event
 * is stored, a failed start ends the run.
 */
import { errorCode } from '#shared/kit/errors.ts'
import { type RunScope, runScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { normalizeAssistantRuntimeModeV1 } from '#shared/assistant/runtime/risk-policy.ts'
import {
  answerAssistantRuntimeClarificationPromptV1,
  type ClarificationAnswer,
  clarificationAnswerMessageId,
  type ClarificationPrompt,
  type GivenAnswer,
  parseAssistantRuntimeClarificationItemV1,
} from '../../records/clarifications/prompt.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import type { AssistantThread, ThreadMessage } from '../../records/threads/types.ts'
import { readAssistantThreadMessagesV1 } from '../../store/message-reader.ts'
import { readAllAssistantRuntimeEventsV1 } from '../../store/page-cursors.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { RuntimeStore } from '../../store/types.ts'
import { findRunItem } from '../../tasks/final-answer.ts'
import type { EphemeralContext } from '../../tasks/model-task-runtime.ts'
import { findMessage } from '../../tasks/start/task-run-lifecycle.ts'
import { goalSummaryOf } from '#shared/assistant/runtime/goal-summary.ts'
import { fieldId } from '../../tasks/task-fields.ts'
import {
  type CommandCanvas,
  failProduct,
  type ProductContext,
  readCommand,
  refuseInput,
  requireRecovery,
} from './product-context.ts'

const CONTINUATION_FAILED = '补充信息已保存，但模型没有安全恢复。本轮已停止，不会重复执行之前的工作。'

export interface AnswerEvidence {
  readonly threadStore: Pick<RuntimeStore['threadStore'], 'getThread' | 'readMessages' | 'appendMessage'>
  /**
   * Its cursor is what the append expects, so the thread should be read shortly before the call.
   */
  readonly thread: AssistantThread
  readonly scope: RunScope
  readonly clarificationId: string
  readonly answer: ClarificationAnswer
  readonly clock: () => number
}

/** The answer has one place in the thread: a repeated command finds it there, and must say the same. */
export async function ensureAssistantRuntimeClarificationAnswerV1(
  input: AnswerEvidence,
  invalid: (text: string) => never,
): Promise<{ readonly messageId: string; readonly answeredAt: number; readonly thread: AssistantThread }> {
  const { threadStore, thread, scope, clarificationId, answer, clock } = input
  const { runId } = scope
  // Derived from the run and the clarification, with nothing random in it, so a repeated command
  // arrives at the same id.
  const messageId = clarificationAnswerMessageId(scope, clarificationId)
  const isAnswer = ({ source, sourceRunId, sourceClarificationId }: ThreadMessage) =>
    source === 'clarification-answer' && sourceRunId === runId && sourceClarificationId === clarificationId
  const messages = await readAssistantThreadMessagesV1(threadStore, thread.scope)
  const answers = messages.filter(isAnswer)
  // With two answers stored there is no telling which one the run should follow, so neither is
  // chosen.
  if (answers.length > 1) return invalid('clarification already has multiple durable answers')
  // The second search finds a message that has the derived id but is not marked as this answer. It
  // then fails the comparison below instead of meeting a second append with the same id.
  const existing = answers[0] ?? messages.find((message) => message.messageId === messageId)
  if (existing) {
    // The body must match exactly: the same clarification answered in other words is refused, and
    // the first answer stands.
    const isSame =
      isAnswer(existing) &&
      existing.role === 'user' &&
      existing.body === answer.messageBody &&
      existing.attachmentRefs.length === 0
    if (!isSame) return invalid('durable clarification answer conflicts with its stable identity')
    // The given thread may be older than the stored one, so a fresh copy is preferred.
    const current = (await threadStore.getThread({ scope: thread.scope })) ?? thread
    return Object.freeze({ messageId: existing.messageId, answeredAt: existing.createdAt, thread: current })
  }
  // Read only for a new message. A repeat returns the stored createdAt, so the event gets the time
  // of the message and not that of the retry.
  const answeredAt = clock()
  const stored = await threadStore.appendMessage({
    expected: thread.cursor,
    message: {
      schema: 'assistant-thread-message-v1',
      scope: thread.scope,
      messageId,
      role: 'user',
      body: answer.messageBody,
      source: 'clarification-answer',
      sourceRunId: runId,
      sourceClarificationId: clarificationId,
      attachmentRefs: [],
      createdAt: answeredAt,
    },
  })
  return Object.freeze({ messageId, answeredAt, thread: stored.thread })
}

export interface ClarificationCommand extends CommandCanvas, GivenAnswer {
  readonly scope: RunScope
  readonly clarificationId: string
}

export function createClarificationAnswers(context: ProductContext) {
  const { runtimeStore, taskStarter, now, newId, onProgress } = context
  const { threadStore, runStore } = runtimeStore
  /** Runs whose answer is being recorded. */
  const recording = new Set<string>()

  async function readWaitingRun(scope: RunScope) {
    const run = await runStore.getRun({ scope })
    // A missing run, an ended one and one that was asked to stop all fail here in the same way,
    // before the prompt is read.
    const isWaiting = run?.status === 'waiting-clarification' && !run.terminal && !run.stopIntent
    if (!isWaiting || !run.clarificationRef) {
      return failProduct('CONFLICT', 'run is not waiting for this clarification')
    }
    return { run, itemId: run.clarificationRef }
  }

  async function readPrompt(scope: RunScope, clarificationId: string) {
    const { run, itemId } = await readWaitingRun(scope)
    const item = await findRunItem(runStore, scope, itemId)
    if (!item) return requireRecovery('pending clarification prompt is missing')
    const prompt = parseAssistantRuntimeClarificationItemV1(item.content ?? '', scope, requireRecovery)
    // The answer must fit the goal as it is now: a prompt made for revision 1 is stale once the
    // goal is at revision 2, even if the ids agree.
    if (prompt.clarificationId !== clarificationId || prompt.goalRevision !== run.goal.revision) {
      return failProduct('CONFLICT', 'clarification answer is stale or belongs to another run revision')
    }
    const events = await readAllAssistantRuntimeEventsV1(runStore, scope).catch((error) =>
      failProduct('RECOVERY_REQUIRED', 'clarification event history is incomplete', error),
    )
    // Searched from the end, so the latest request for this item at this revision counts.
    const asked = events.findLast(
      (event) =>
        event.kind === 'clarification-required' && event.goalRevision === run.goal.revision && event.itemId === itemId,
    )
    // Without such an event the left side is undefined, so a prompt that was never recorded as
    // asked is refused as well.
    if (asked?.evidenceDigest !== prompt.bindingDigest) {
      return requireRecovery('clarification binding evidence is incomplete')
    }
    return { run, prompt }
  }

  /** A goal keeps the beginning of a long message; the run goes on with the whole. */
  async function findGoalMessage({ scope, goal }: AssistantRun): Promise<ThreadMessage> {
    const message = await findMessage(threadStore, threadScopeOf(scope), goal.sourceMessageId)
    if (!message) return requireRecovery('committed user message is missing')
    // The source is checked too, because a clarification answer has the same role and could have
    // the same text as the goal.
    const isGoal = message.source === 'user-input' && goalSummaryOf(message.body) === goal.summary
    return isGoal ? message : requireRecovery('committed user message does not match the task input')
  }

  async function record(run: AssistantRun, { clarificationId }: ClarificationPrompt, answer: ClarificationAnswer) {
    const { scope } = run
    const thread = await threadStore.getThread({ scope: threadScopeOf(scope) })
    // The thread must still be on this very run; otherwise the answer would land in a conversation
    // that has moved on.
    if (thread?.state !== 'active' || thread.activeRunId !== scope.runId) {
      return failProduct('CONFLICT', 'clarification run is no longer active')
    }
    // Looked up before the answer is stored, although it is needed only for the restart: if it is
    // missing, the command stops with nothing written.
    const goalMessage = await findGoalMessage(run)
    const evidence = { threadStore, thread, scope, clarificationId, answer, clock: now }
    const stored = await ensureAssistantRuntimeClarificationAnswerV1(evidence, requireRecovery)
    // Read again for its cursor, since the run may have changed during the awaits above.
    const current = (await runStore.getRun({ scope })) ?? run
    // evidenceDigest and sourceMessageId tie the event to the stored message, and its time is that
    // of the message.
    await runStore.appendEvent({
      expected: current.cursor,
      event: {
        eventId: newId('clarification-answered-event'),
        scope,
        goalRevision: current.goal.revision,
        kind: 'clarification-answered',
        at: stored.answeredAt,
        itemId: clarificationId,
        evidenceDigest: answer.evidenceDigest,
        sourceMessageId: stored.messageId,
      },
    })
    return { goalMessage, messageId: stored.messageId }
  }

  async function endUnanswered(scope: RunScope): Promise<void> {
    // A failing start may already have ended the run itself. Reading it again avoids ending it
    // twice.
    const run = await runStore.getRun({ scope })
    if (!run || run.terminal) return
    const terminal = { status: 'failed', reasonCode: 'clarification-continuation-failed' } as const
    await context.endRun(scope, terminal, CONTINUATION_FAILED)
  }

  async function answerOnce(scope: RunScope, command: ClarificationCommand, ephemeral?: Partial<EphemeralContext>) {
    const { run, prompt } = await readPrompt(scope, command.clarificationId)
    const answer = answerAssistantRuntimeClarificationPromptV1(prompt, command, refuseInput)
    // Outside the try blocks on purpose: an error up to here goes to the caller and the run is not
    // ended, whereas a failed start below ends it.
    const { goalMessage, messageId } = await record(run, prompt, answer)
    const thread = threadScopeOf(scope)
    try {
      await onProgress?.({ scope, reason: 'clarification' })
    } catch {
      // A page that hears nothing reads the run again anyway.
    }
    try {
      // The run goes on with the body and attachments of the first message, not with the answer,
      // which is already in the thread. The continue mode names the existing run.
      const started = await taskStarter.start(
        {
          scope: thread,
          body: goalMessage.body,
          attachmentRefs: goalMessage.attachmentRefs,
          safeCanvasSummary: command.safeCanvasSummary,
          sourceMessageId: goalMessage.messageId,
          lifecycle: { mode: 'continue', runId: scope.runId },
          assistantModeId: normalizeAssistantRuntimeModeV1(command.assistantModeId),
        },
        ephemeral,
      )
      return Object.freeze({ status: 'answered' as const, scope: thread, runId: started.runId, messageId })
    } catch (error) {
      // Ended before the failure is returned, so the run does not stay open with nobody working on
      // it. The caller gets the error's own code, or the general one if it has none.
      await endUnanswered(scope)
      const reasonClass = errorCode(error) ?? 'clarification-continuation-failed'
      return Object.freeze({ status: 'failed' as const, scope: thread, runId: scope.runId, reasonClass })
    }
  }

  return {
    async answerClarification(input: ClarificationCommand, ephemeral?: Partial<EphemeralContext>) {
      const keys = ['scope', 'clarificationId', 'safeCanvasSummary'] as const
      const optional = ['optionId', 'text', 'assistantModeId'] as const
      const fields = readCommand(input, [...keys, ...optional], 'clarification answer', keys)
      const scope = runScope(fields.scope)
      // Called only for its refusal of a malformed id; the result is not needed.
      fieldId(fields.clarificationId, 'clarification id', refuseInput)
      const key = scopeDigest(scope)
      // There is no await between this check and the add below, so two calls for one run cannot
      // both pass.
      if (recording.has(key)) return failProduct('CONFLICT', 'clarification answer is already being recorded')
      recording.add(key)
      try {
        // Awaited so that the key is held until the continuation has started or failed, not just
        // until the promise exists.
        return await answerOnce(scope, input, ephemeral)
      } finally {
        recording.delete(key)
      }
    },
  }
}
