/*
 * Connects cloud generations to canvas storage and delivery. forInvocation builds ports bound to
 * one page event: two reads of the saved canvas, and the run itself. The reads answer null once
 * isCurrent turns false, whereas a run that needs its page in that state throws. For an outcome,
 * the recorded source supplies what to expect, and the saved canvas and its files must then bear
 * it out.
 */
import { codedError } from '#shared/kit/errors.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import { createAssistantCanvasGenerationStorageV2 } from '../../context/saved-canvas/generation-readback.ts'
import type { CanvasFileStorage } from '../../context/saved-canvas/read-canvas.ts'
import { verifyAssistantGenerationAssetsV2 } from '../../loop/generation/asset-verification.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import { cleanGenerationActionPlanV2 } from '../plans/generation-action-plan.ts'
import type { MutationSourceStore } from '../records/sources/source-store.ts'
import type { GenerationPorts } from './action-owner.ts'
import { createFormalCanvasGenerationExecutionOwnerV2, type FormalExecutionNeeds } from './formal-execution.ts'
import { readExpectedOutcome } from './saved-expectation.ts'

export interface GenerationMainNeeds extends Pick<FormalExecutionNeeds, 'delivery'> {
  readonly records: Pick<MutationSourceStore, 'readMutationSourceV2'>
  readonly storage: CanvasFileStorage & Pick<CanvasStorageRuntime, 'resolveAssistantGenerationExecutionContextV2'>
}

/** What the generations of cloud runs read and run, each time for one report of one page. */
export function createAssistantGenerationMainV2({ delivery, records, storage }: GenerationMainNeeds) {
  const saved = createAssistantCanvasGenerationStorageV2(storage, cleanGenerationActionPlanV2)

  return Object.freeze({
    forInvocation(event: PageEvent, isCurrent: () => boolean): Required<GenerationPorts> {
      // Asks isCurrent before and after the read, because it may change while the read is pending;
      // a value that arrives too late is dropped as null. Errors of the read pass through.
      const whileCurrent = async <Value>(read: () => Value | Promise<Value>): Promise<Value | null> => {
        if (!isCurrent()) return null
        const value = await read()
        return isCurrent() ? value : null
      }
      const execution = createFormalCanvasGenerationExecutionOwnerV2({
        delivery,
        eventForPlan({ scope }) {
          // The formal execution asks for the event before it takes the lease, so this throw stops
          // the run before its executor is reached.
          if (!isCurrent()) throw codedError('ASSISTANT_GENERATION_MAIN_V2_UNAVAILABLE')
          return { event, ...storage.resolveAssistantGenerationExecutionContextV2(event, threadScopeOf(scope)) }
        },
      })

      return Object.freeze<Required<GenerationPorts>>({
        readGenerationReservation: (plan) =>
          whileCurrent(() => saved.readAssistantGenerationReservationV2(event, plan)),

        readGenerationOutcome: (plan, stage) =>
          whileCurrent(async () => {
            const outcome = await readExpectedOutcome(records, plan, stage)
            const found = outcome && saved.readAssistantGenerationOutcomeV2(event, plan, outcome.expected)
            // A matching node is not enough: the files under its root path must also pass against
            // the recorded result. Null therefore covers a stage without a result, a canvas that
            // does not match and files that fail.
            if (!found || !(await verifyAssistantGenerationAssetsV2(found.rootPath, outcome.result))) return null
            const { executionIdentity, planDigest, settlementIdentity } = plan.primitiveIntent.generationPlan
            const { outcomeDigest, taskId } = outcome
            const { savedDigest } = found
            // The identities come from the plan, taskId and outcomeDigest from the recorded stage,
            // and savedDigest from the canvas as read.
            return {
              status: 'verified',
              planDigest,
              ...executionIdentity,
              settlementIdentity,
              taskId,
              outcomeDigest,
              savedDigest,
            }
          }),

        executeGeneration: execution.execute,
      })
    },
  })
}

export type GenerationMain = ReturnType<typeof createAssistantGenerationMainV2>
