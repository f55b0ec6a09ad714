/*
 * Stores a run's answer in its thread once, and can add a note on unexecuted actions after it. The
 * answer is first looked for among the thread's messages, and only if it is absent is it appended
 * at the current cursor. Message ids are derived from the run's scope, so a repeated call names
 * the same message.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { messageDigestOf } from '../../records/threads/clean-message.ts'
import type { StoredMessage } from '../../records/threads/types.ts'
import { atCurrentCursor } from '../../store/current-cursor.ts'
import { readAssistantThreadMessagesV1 } from '../../store/message-reader.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { CoreThreadStore } from '../../store/types.ts'
import { appendUnexecutedActionsNoteV1 } from './unexecuted-actions.ts'

const ATTEMPTS = 3

export interface FinalMessage {
  readonly threadStore: Pick<CoreThreadStore, 'appendMessage' | 'getThread' | 'readMessages'>
  readonly scope: RunScope
  readonly output: string
  readonly now: () => number
  /** Is to throw: the thread holds another answer of this run. */
  readonly onConflict: () => never
}

/** The answer of a run in its thread. One that stands there already is taken as it is. */
export async function commitFinalMessage(input: FinalMessage): Promise<StoredMessage> {
  const { now, onConflict, output, scope, threadStore } = input
  const { runId } = scope
  const thread = threadScopeOf(scope)
  const messages = await readAssistantThreadMessagesV1(threadStore, thread)
  const known = messages.find(
    ({ role, source, sourceRunId }) => role === 'assistant' && source === 'run-final-answer' && sourceRunId === runId,
  )
  // The body has to be equal to the letter. An answer that differs is a conflict and is neither
  // replaced nor added to.
  if (known && known.body !== output) return onConflict()
  if (known) return { message: known, messageDigest: messageDigestOf(known) }
  // The label in the digest keeps this id apart from the note's, although both come from the same
  // scope.
  const messageId = `final-message-${digest('assistant-provider-recovery-final-message-v1', scope).slice(0, 32)}`
  // Taken once, outside the attempts, so that each of them sends the same message.
  const createdAt = now()
  return atCurrentCursor(ATTEMPTS, async () => {
    // The thread has to exist, and only its cursor is taken. It is read within the attempt because
    // an append by someone else moves it.
    const { cursor: expected } = (await threadStore.getThread({ scope: thread }))!
    return threadStore.appendMessage({
      expected,
      message: {
        schema: 'assistant-thread-message-v1',
        scope: thread,
        messageId,
        role: 'assistant',
        body: output,
        source: 'run-final-answer',
        sourceRunId: runId,
        attachmentRefs: [],
        createdAt,
      },
    })
  })
}

/** Follows the answer, which stands whatever becomes of the note. */
export async function noteUnexecutedActions({ now, output, scope, threadStore }: Omit<FinalMessage, 'onConflict'>) {
  const messageId = `unexecuted-actions-${digest('assistant-unexecuted-actions-note-v1', scope).slice(0, 32)}`
  // A failed append is dropped, so the caller cannot take it for a failure of the answer.
  await appendUnexecutedActionsNoteV1({ threadStore, scope, output, messageId, createdAt: now() }).catch(() => {})
}
