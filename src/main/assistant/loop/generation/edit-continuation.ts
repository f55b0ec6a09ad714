/*
 * Passes the stored amendments of a run's generations on as user messages, first into the thread
 * and then into the run's goal inputs. `attempt` leaves out those whose message id already stands
 * among the goal inputs, so the whole pass can be repeated after a cursor conflict or a new start
 * without telling them again.
 */
import { errorCode } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { withRetries } from '#shared/kit/waiting.ts'
import { messageBody } from '../../records/generation/amendments.ts'
import type { GenerationAmendment } from '../../records/generation/types.ts'
import type { GenerationMethods, GoalMethods } from '../../records/harness/run-methods.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { RuntimeStore } from '../../store/types.ts'

const MAX_ATTEMPTS = 4

export interface EditContinuation {
  readonly runtimeStore: {
    readonly threadStore: Pick<RuntimeStore['threadStore'], 'getThread' | 'appendMessage'>
    readonly runStore: Pick<RuntimeStore['runStore'], 'getRun'> &
      Pick<GenerationMethods, 'readHarnessGenerations'> &
      Pick<GoalMethods, 'readHarnessGoalInputs' | 'acceptHarnessGoalInput'>
  }
  readonly scope: RunScope
  readonly clock: () => number
}

/** Makes every change of a waiting generation a message to the running task, also when the program ended meanwhile. */
export function resumeGenerationEdits({ runtimeStore, scope, clock }: EditContinuation): Promise<void> {
  const { threadStore, runStore } = runtimeStore

  async function tell(amendment: GenerationAmendment): Promise<void> {
    const thread = threadScopeOf(scope)
    const found = await threadStore.getThread({ scope: thread })
    // The message may go only into a thread whose active run is still this one; otherwise it would
    // reach another task.
    if (found?.activeRunId !== scope.runId) throw new Error('HARNESS_GENERATION_EDIT_THREAD_CHANGED')
    const { messageId, at } = amendment
    const body = messageBody(amendment)
    await threadStore.appendMessage({
      expected: found.cursor,
      message: {
        schema: 'assistant-thread-message-v1',
        scope: thread,
        messageId,
        sourceRunId: scope.runId,
        role: 'user',
        body,
        source: 'user-input',
        attachmentRefs: [],
        createdAt: at,
      },
    })
    const message = { sourceMessageId: messageId, body, attachmentRefs: [] }
    // Comes after the append, because this input is what `attempt` counts as told. If the program
    // ends between the two writes, the next pass sends the same message with the same id and time.
    await runStore.acceptHarnessGoalInput({ scope, message, now: clock() })
  }

  async function attempt(): Promise<void> {
    const run = await runStore.getRun({ scope })
    if (!run || run.terminal || run.stopIntent) return
    const { state } = await runStore.readHarnessGenerations({ scope })
    if (!state.amendments?.length) return
    const { state: inputs } = await runStore.readHarnessGoalInputs({ scope })
    const told = new Set(inputs.requests.map(({ message }) => message.sourceMessageId))
    // One at a time, since each `tell` needs the thread's cursor as the append before it left it.
    for (const amendment of state.amendments) if (!told.has(amendment.messageId)) await tell(amendment)
  }

  return withRetries({
    attempt,
    // A conflict is worth another attempt because `attempt` reads all its state anew. The pause is
    // 0 while `count` is below 4; any other error, or success, gives undefined.
    pauseAfter: (outcome, count) =>
      outcome.status === 'rejected' &&
      errorCode(outcome.reason)?.includes('CURSOR_CONFLICT') === true &&
      count < MAX_ATTEMPTS
        ? 0
        : undefined,
  })
}
