import type { NodeExecutionResult, NodeRunProgress } from '#shared/generation/requests/answers.ts'
import type { NodeExecutionRequest } from '#shared/generation/requests/types.ts'
import { ID_PATTERN, matches } from '#shared/kit/records.ts'
import type { GenerationExecution as DeliveryPorts } from '#main/generation/delivery/register.ts'
import { rejected } from '#main/generation/delivery/runs/public-failures.ts'
import type { Executor } from '#main/generation/delivery/runs/run-request.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import { failGeneration, type GenerationPlan } from '../plans/generation-plan.ts'
import type { GenerationExecutionInput } from './stage-adapter.ts'

export interface FormalExecutionNeeds {
  readonly delivery: Pick<DeliveryPorts, 'owner' | 'runNode'> & {
    readonly results: Pick<DeliveryPorts['results'], 'executeWithLease'>
  }
  /** The page that shows the plan's canvas, and its right to the canvas's folder. */
  readonly eventForPlan: (
    plan: GenerationPlan,
  ) => Promise<{ readonly event: PageEvent; readonly rootGrantId: string }> | { event: PageEvent; rootGrantId: string }
}

/** Runs a plan on the very road of a node that the user runs: the same lock on the node, the same files, the same bill. */
export function createFormalCanvasGenerationExecutionOwnerV2({ delivery, eventForPlan }: FormalExecutionNeeds) {
  const { owner, results, runNode } = delivery

  /** The saved node proves whose task it is, also where nobody has written its id there yet. */
  function recoveryOf({ planDigest }: GenerationPlan, { executionIdentity, recoverOnly }: NodeExecutionRequest) {
    const taskId = executionIdentity?.expectedTaskId
    if (recoverOnly !== true) return undefined
    return {
      assertOriginalRecovery: (_request: unknown, data: { readonly runPlanDigest?: unknown }) =>
        data.runPlanDigest === planDigest ? taskId : undefined,
    }
  }

  return Object.freeze({
    async execute({ onRuntimeTask, plan, request }: GenerationExecutionInput): Promise<NodeExecutionResult> {
      const recovery = recoveryOf(plan, request)
      let hasBegun = false
      /** A run that waits for its turn has no task yet. */
      function noteTask({ kind, nodeId, taskId }: NodeRunProgress): void {
        if (taskId) onRuntimeTask({ kind, nodeId, taskId })
      }
      const run: Executor = (owned, hooks) => {
        hasBegun = true
        return runNode(owned, hooks)
      }
      // The one proof that nothing was paid: the request never reached the runtime.
      const isUnsent = () => !hasBegun && !recovery
      try {
        const { event, rootGrantId } = await eventForPlan(plan)
        if (!event?.sender || !matches(rootGrantId, ID_PATTERN)) failGeneration('generation-storage-grant-unavailable')
        const answer = await results.executeWithLease(event, { ...request, rootGrantId }, (owned) =>
          owner.runWithExecutor(owned, { onRuntimeTask: noteTask }, run, recovery),
        )
        return !answer.ok && isUnsent() ? { ...answer, upstreamCalled: false } : answer
      } catch (error) {
        if (isUnsent()) return rejected(error, { ...request })
        throw error
      }
    },
  })
}
