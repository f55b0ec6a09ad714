import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { StoredMessage } from '../../records/threads/types.ts'
import { atCurrentCursor } from '../../store/current-cursor.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { CoreThreadStore } from '../../store/types.ts'

// A model may still write changes of the canvas into its answer, as it does where the page carries them out. In a cloud
// run nobody does: its "done" must not pass for a change.

const MARKUP = /<tessary[-_]actions/i
const ATTEMPTS = 3
const NOTE =
  '注意：上一条回复中的画布动作指令未被执行，本回合没有通过受控工具写入画布。如需修改画布请重新发送需求；系统不会把未执行的动作当作完成。'

export const assistantFinalAnswerHasUnexecutedActionXml = (output: unknown): boolean =>
  typeof output === 'string' && MARKUP.test(output)

export interface UnexecutedActionsNote {
  readonly threadStore: Pick<CoreThreadStore, 'appendMessage' | 'getThread'>
  readonly scope: RunScope
  readonly output: unknown
  readonly messageId: string
  readonly createdAt: number
}

/** Undefined for an answer that carries no changes. */
export async function appendUnexecutedActionsNoteV1(input: UnexecutedActionsNote): Promise<StoredMessage | undefined> {
  const { createdAt, messageId, output, scope, threadStore } = input
  if (!assistantFinalAnswerHasUnexecutedActionXml(output)) return undefined
  const thread = threadScopeOf(scope)
  return atCurrentCursor(ATTEMPTS, async () => {
    const { cursor: expected } = (await threadStore.getThread({ scope: thread }))!
    return threadStore.appendMessage({
      expected,
      message: {
        schema: 'assistant-thread-message-v1',
        scope: thread,
        messageId,
        role: 'assistant',
        body: NOTE,
        source: 'run-unexecuted-actions-note',
        sourceRunId: scope.runId,
        attachmentRefs: [],
        createdAt,
      },
    })
  })
}
