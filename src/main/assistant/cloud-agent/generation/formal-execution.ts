import type { NodeExecutionFailure, NodeExecutionResult, NodeRunProgress } from '#shared/generation/requests/answers.ts'
import type { NodeExecutionRequest } from '#shared/generation/requests/types.ts'
import { ID_PATTERN, matches } from '#shared/kit/records.ts'
import { COPY } from '#shared/models/failure-copy.ts'
import type { GenerationExecution as DeliveryPorts } from '#main/generation/delivery/register.ts'
import { rejected, withLocalFailureIdentity } from '#main/generation/delivery/runs/public-failures.ts'
import type { Executor, RunRequest } from '#main/generation/delivery/runs/run-request.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import { failGeneration, type GenerationPlan } from '../plans/generation-plan.ts'
import type { GenerationExecutionInput } from './stage-adapter.ts'

export interface FormalExecutionNeeds {
  readonly delivery: Pick<DeliveryPorts, 'owner' | 'quoteNode' | 'runNode'> & {
    readonly results: Pick<DeliveryPorts['results'], 'executeWithLease'>
  }
  /** The page that shows the plan's canvas, and its right to the canvas's folder. */
  readonly eventForPlan: (
    plan: GenerationPlan,
  ) => Promise<{ readonly event: PageEvent; readonly rootGrantId: string }> | { event: PageEvent; rootGrantId: string }
}

const unsent = (errorCode: string, error: string): NodeExecutionFailure => {
  return { ok: false, upstreamCalled: false, errorCode, error }
}
const PRICE_EXCEEDED = unsent('CLIENT_GENERATION_PRICE_EXCEEDED', COPY.GENERATION_PRICE_CHANGED.message)
const PRICE_UNKNOWN = unsent('CLIENT_GENERATION_PRICE_UNKNOWN', COPY.GENERATION_SERVICE_UNAVAILABLE.message)

/** Runs a plan on the very road of a node that the user runs: the same lock on the node, the same files, the same bill. */
export function createFormalCanvasGenerationExecutionOwnerV2({ delivery, eventForPlan }: FormalExecutionNeeds) {
  const { owner, quoteNode, results, runNode } = delivery

  /** The saved node proves whose task it is, also where nobody has written its id there yet. */
  function recoveryOf({ planDigest }: GenerationPlan, { executionIdentity, recoverOnly }: NodeExecutionRequest) {
    const taskId = executionIdentity?.expectedTaskId
    if (recoverOnly !== true) return undefined
    return {
      assertOriginalRecovery: (_request: unknown, data: { readonly runPlanDigest?: unknown }) =>
        data.runPlanDigest === planDigest ? taskId : undefined,
    }
  }

  /**
   * The run itself names no limit. What the service asks at this moment must not exceed what the user has agreed to: null
   * when it does not.
   */
  async function checkPrice({ confirmationSummary: { cost } }: GenerationPlan, owned: RunRequest) {
    if (cost.quoteKind === 'unavailable') return null
    const answer = await quoteNode(owned)
    if (!answer.ok) return PRICE_UNKNOWN
    const { costPoints, quoteKind } = answer.quote
    return quoteKind === 'exact' && costPoints <= cost.costPoints ? null : PRICE_EXCEEDED
  }

  return Object.freeze({
    async execute({ onRuntimeTask, plan, request }: GenerationExecutionInput): Promise<NodeExecutionResult> {
      const recovery = recoveryOf(plan, request)
      let hasBegun = false
      /** A run that waits for its turn has no task yet. */
      function noteTask({ kind, nodeId, taskId }: NodeRunProgress): void {
        if (taskId) onRuntimeTask({ kind, nodeId, taskId })
      }
      const run: Executor = async (owned, hooks) => {
        const refusal = recovery ? null : await checkPrice(plan, owned)
        if (refusal) return withLocalFailureIdentity(refusal, owned)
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
