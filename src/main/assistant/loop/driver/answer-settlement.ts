/*
 * Settles a run that has an answer. The answer is fitted to the limits of a message, finalized as
 * the run's item, appended to the thread as a message made from that item, and then committed by
 * the coordinator, which returns the terminal. The order matters, because each step uses what the
 * one before it stored. Ids and times come from the run and its item, so going through the steps
 * again describes the same message.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import { errorCode } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { codePointChunks, codePointLength } from '#shared/kit/values.ts'
import { withRetries } from '#shared/kit/waiting.ts'
import { MAX_MESSAGE_CODE_POINTS } from '#shared/assistant/runtime/thread-terms.ts'
import type { RunItem, RunTerminal } from '../../records/runs/types.ts'
import type { StoredMessage, ThreadMessage } from '../../records/threads/types.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { RuntimeStore } from '../../store/types.ts'
import { createAssistantRuntimeFinalAnswerCoordinatorV1, type FinalAnswerStore } from '../../tasks/final-answer.ts'
import { finalItemIdOf, type HarnessTaskProjector } from './task-projector.ts'

/**
 * Once the count reaches this number, a cursor conflict is passed on and not tried again.
 */
const MAX_ATTEMPTS = 4
const REASON = 'main-harness-completed'
const CUT_OFF = '\n\n（回复超过 100,000 字，其余部分没有显示。）'

export interface AnswerStore extends FinalAnswerStore {
  readonly threadStore: FinalAnswerStore['threadStore'] & Pick<RuntimeStore['threadStore'], 'appendMessage'>
}

/** An answer is paid for: one that no message takes as it is must not be lost for that. */
function messageTextOf(answer: string): string {
  // NUL characters go first, so they do not count towards the limit.
  const text = answer.replaceAll('\0', '')
  if (codePointLength(text) <= MAX_MESSAGE_CODE_POINTS) return text
  // The note has 28 characters, each a single code point, so its length can be taken off a limit
  // in code points. Cutting by code points also keeps an emoji from being split in half.
  return codePointChunks(text, MAX_MESSAGE_CODE_POINTS - CUT_OFF.length)[0] + CUT_OFF
}

/** All of it follows from the run and its item, so a repeated message is the same one. */
function messageOf(scope: RunScope, { content, completion }: RunItem): ThreadMessage {
  // The body is the content of the stored item, and the time is when that item was completed.
  // Taking the clock here would make a repeated message differ from the first. The item must be
  // completed, or there is no time to read.
  return {
    schema: 'assistant-thread-message-v1',
    scope: threadScopeOf(scope),
    messageId: `main-answer-${digest('assistant-main-final-message-v1', scope).slice(0, 32)}`,
    role: 'assistant',
    body: content,
    source: 'run-final-answer',
    attachmentRefs: [],
    createdAt: completion!.completedAt,
    sourceRunId: scope.runId,
  }
}

/** Writes the answer into the run and its thread, and then settles the run on both. Each step can be repeated. */
export function createAnswerSettlement(needs: {
  readonly runtimeStore: AnswerStore
  readonly projector: HarnessTaskProjector
  readonly clock: () => number
}) {
  const { runtimeStore, projector, clock } = needs
  const { runStore, threadStore } = runtimeStore
  const coordinator = createAssistantRuntimeFinalAnswerCoordinatorV1({ clock, runtimeStore })

  const append = (message: ThreadMessage): Promise<StoredMessage> =>
    withRetries({
      // The thread is read again on each attempt: after a conflict the old cursor is stale and
      // would be refused again.
      async attempt() {
        const thread = await threadStore.getThread({ scope: message.scope })
        return threadStore.appendMessage({ expected: thread!.cursor, message })
      },
      // Zero means another attempt without a pause, while undefined ends the retries. Errors other
      // than a cursor conflict are not retried.
      pauseAfter: (outcome, count) =>
        outcome.status === 'rejected' &&
        errorCode(outcome.reason) === 'THREAD_STORE_CURSOR_CONFLICT' &&
        count < MAX_ATTEMPTS
          ? 0
          : undefined,
    })

  return async function settleAnswer(scope: RunScope, answer: string): Promise<RunTerminal> {
    const output = messageTextOf(answer)
    // The item id follows from the scope, so an answer that was begun earlier is continued under
    // the same item.
    const { item } = await projector.finalize(output, { itemId: finalItemIdOf(scope) })
    const { message, messageDigest } = await append(messageOf(scope, item))
    // Read after the item is finalized, so that the execution references are those the run holds
    // now.
    const run = await runStore.getRun({ scope })
    // The commit ties item and message together by their ids, and the message digest comes from
    // what the thread store returned.
    const { terminal } = await coordinator.commit({
      scope,
      finalItemId: item.itemId,
      finalMessageId: message.messageId,
      messageCommit: { message, messageDigest },
      output,
      executionExpected: run!.executionTruthRefs.length > 0,
      reasonCode: REASON,
    })
    return terminal
  }
}
