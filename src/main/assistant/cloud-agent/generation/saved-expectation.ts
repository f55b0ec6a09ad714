/*
 * Works out what the saved node should hold after a recorded result is placed on it.
 * readExpectedOutcome takes task and result from the stage, digests them with the plan's digest,
 * and combines them with the recorded draft. Comparing the expectation with the saved canvas is
 * left to the caller.
 */
import { outcomeFacade } from '#shared/assistant/facades/outcome.ts'
import { materializedOutcomeDigest } from '#shared/assistant/generation/delivery.ts'
import type { AssistantGenerationSavedExpectation, AssistantRunResult } from '#shared/assistant/generation/types.ts'
import type { GenerationActionPlan } from '../plans/generation-action-plan.ts'
import { toolIdentityOf } from '../plans/plan-fields.ts'
import type { MutationSourceStore } from '../records/sources/source-store.ts'
import type { StageView } from '../records/stages/stage-chain.ts'

export interface ExpectedOutcome {
  readonly taskId: string
  readonly result: AssistantRunResult
  readonly outcomeDigest: string
  readonly expected: AssistantGenerationSavedExpectation
}

/** What the node must hold once the recorded result is on it, worked out from the canvas as the model has seen it. */
export async function readExpectedOutcome(
  records: Pick<MutationSourceStore, 'readMutationSourceV2'>,
  actionPlan: GenerationActionPlan,
  stage: StageView,
): Promise<ExpectedOutcome | null> {
  // Null means that nothing can be expected yet: no stage, no result, or no task id, which the
  // digest needs.
  if (stage.stage === 'none' || !stage.result || stage.taskId === undefined) return null
  const { taskId } = stage
  const result = stage.result as AssistantRunResult
  const outcomeDigest = materializedOutcomeDigest(stage.generationPlanDigest, taskId, result)
  // The draft comes from the records, so later edits of the canvas do not shift the expectation.
  const { draft: originalDraft } = await records.readMutationSourceV2({ identity: toolIdentityOf(actionPlan) })
  const outcome = { originalDraft, actionPlan, result, taskId, outcomeDigest }
  const expected = outcomeFacade.buildCanvasV3AssistantGenerationSavedExpectationV2(outcome)
  return { taskId, result, outcomeDigest, expected }
}
