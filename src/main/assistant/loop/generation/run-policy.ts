import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { GoalMethods, ModelSessionMethods } from '../../records/harness/run-methods.ts'
import { policyFromDerived } from '../../records/policy/execution-policy.ts'
import type { ExecutionPolicy } from '../../records/policy/types.ts'
import { harnessUsesGoalContinuation } from '../../records/registry/revisions.ts'
import type { CoreRunStore } from '../../store/types.ts'

export type PolicyStore = Pick<CoreRunStore, 'getRun'> &
  Pick<ModelSessionMethods, 'readHarnessModelSession'> &
  Pick<GoalMethods, 'readHarnessGoalInputs'>

/** What the user allowed the run to do without asking. */
export async function readExecutionPolicy(runStore: PolicyStore, scope: RunScope): Promise<ExecutionPolicy | null> {
  const record = await runStore.getRun({ scope })
  const { state: modelSession } = await runStore.readHarnessModelSession({ scope })
  // An earlier run takes no further goals, and has no list of them.
  const isSteerable = harnessUsesGoalContinuation(modelSession.budgetOffer?.registryRevision)
  const mainGoalInputs = isSteerable ? (await runStore.readHarnessGoalInputs({ scope })).state : undefined
  return record && policyFromDerived({ record, modelSession, mainGoalInputs })
}
