import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { GoalMethods, ModelSessionMethods } from '../../records/harness/run-methods.ts'
import { policyFromDerived } from '../../records/policy/execution-policy.ts'
import type { ExecutionPolicy } from '../../records/policy/types.ts'
import type { CoreRunStore } from '../../store/types.ts'

export type PolicyStore = Pick<CoreRunStore, 'getRun'> &
  Pick<ModelSessionMethods, 'readHarnessModelSession'> &
  Pick<GoalMethods, 'readHarnessGoalInputs'>

/** What the user allowed the run to do without asking. */
export async function readExecutionPolicy(runStore: PolicyStore, scope: RunScope): Promise<ExecutionPolicy | null> {
  const record = await runStore.getRun({ scope })
  const { state: modelSession } = await runStore.readHarnessModelSession({ scope })
  const { state: mainGoalInputs } = await runStore.readHarnessGoalInputs({ scope })
  return record && policyFromDerived({ record, modelSession, mainGoalInputs })
}
