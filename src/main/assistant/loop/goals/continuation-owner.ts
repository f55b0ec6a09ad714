/*
 * Feeds accepted user messages into the kernel's goal one at a time. The kernel can look at the
 * waiting request or apply it, and the answer to an application tells whether there was one, so
 * repeated calls drain the queue until false.
 */
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { GoalMethods } from '../../records/harness/run-methods.ts'
import { pendingGoalInput } from '../../records/goals/goal-inputs.ts'
import { withRunCursor } from '../kernel/journal-port.ts'
import type { GoalPort } from '../kernel/kernel.ts'
import type { CoreRunStore } from '../../store/types.ts'

export interface GoalContinuationStore {
  readonly runStore: Pick<GoalMethods, 'readHarnessGoalInputs' | 'applyHarnessGoalInput'> & Pick<CoreRunStore, 'getRun'>
}

/** Turns the kernel to the oldest message that its run has accepted. */
export function createGoalContinuationOwner(
  { runStore }: GoalContinuationStore,
  scope: RunScope,
  clock: () => number,
): GoalPort {
  const pending = async () => pendingGoalInput((await runStore.readHarnessGoalInputs({ scope })).state)
  return Object.freeze<GoalPort>({
    pending,
    async applyNext({ version }) {
      const request = await pending()
      if (!request) return false
      // The run is read after the request, and its revision goes along as the expected one, so the
      // store can tell when the goal has moved on.
      const run = await runStore.getRun({ scope })
      const application = {
        scope,
        sourceMessageId: request.message.sourceMessageId,
        expectedGoalRevision: run!.goal.revision,
        kernelVersion: version,
        now: clock(),
      }
      // The application is built outside the callback, so each call of it sends the same revision,
      // version and time.
      await withRunCursor(() => runStore.applyHarnessGoalInput(application))
      return true
    },
  })
}
