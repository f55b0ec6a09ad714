/*
 * Puts a run's question into its thread as an assistant message. The body is built once from the
 * model's output and the prompt. Each attempt then reads the thread, checks that the run still
 * holds it, and appends at the cursor it has just read. The stored message goes back to the
 * caller.
 */
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import {
  assistantRuntimeClarificationMessageBodyV1,
  clarificationMessageId,
  type ClarificationPrompt,
  type OnInvalid,
} from '../../records/clarifications/prompt.ts'
import type { StoredMessage } from '../../records/threads/types.ts'
import { atCurrentCursor } from '../../store/current-cursor.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { CoreThreadStore } from '../../store/types.ts'

const ATTEMPTS = 3

export interface ClarificationMessage {
  readonly threadStore: Pick<CoreThreadStore, 'appendMessage' | 'getThread'>
  readonly scope: RunScope
  /** With the model's words before the question. */
  readonly output: string
  readonly prompt: ClarificationPrompt
  readonly onInvalid: OnInvalid
  /** Is to throw: the thread has gone on without this run. */
  readonly onUnbound: () => never
}

/** Shows the question in the thread. Its message has one name, so a repeated call finds it there. */
export async function commitClarificationMessage(input: ClarificationMessage): Promise<StoredMessage> {
  const { onInvalid, onUnbound, output, prompt, scope, threadStore } = input
  const { clarificationId, createdAt } = prompt
  const body = assistantRuntimeClarificationMessageBodyV1(output, prompt, onInvalid)
  const thread = threadScopeOf(scope)
  // The read and the append share one callback, so a further attempt gets a new cursor and tests
  // the binding again.
  return atCurrentCursor(ATTEMPTS, async () => {
    const current = await threadStore.getThread({ scope: thread })
    // A missing thread fails the first test too, so the cursor below is read from a thread that
    // exists.
    if (current?.state !== 'active' || current.activeRunId !== scope.runId) return onUnbound()
    // The time comes from the prompt and not from a clock, so a repeated call builds the same
    // message.
    return threadStore.appendMessage({
      expected: current.cursor,
      message: {
        schema: 'assistant-thread-message-v1',
        scope: thread,
        messageId: clarificationMessageId(scope, clarificationId),
        role: 'assistant',
        body,
        source: 'run-clarification-prompt',
        sourceRunId: scope.runId,
        sourceClarificationId: clarificationId,
        attachmentRefs: [],
        createdAt,
      },
    })
  })
}
