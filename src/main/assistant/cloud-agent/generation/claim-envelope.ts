/*
 * Builds the frozen, digested answer for a page that has claimed a generation.
 * generationEnvelopeOf joins the facts of the claimed action with a delivery, whose phase
 * deliveryOf picks from the recorded stage: reserve, reconcile, install or release. Stage and
 * outcome are not read here, so the caller must have worked them out first.
 */
import { outcomeFacade } from '#shared/assistant/facades/outcome.ts'
import type { ClaimedEnvelope } from '#shared/assistant/formats/provider-canvas.ts'
import type { AssistantGenerationDelivery } from '#shared/assistant/generation/types.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { claimedActionOf } from '../evidence/claimed-action.ts'
import type { StageView } from '../records/stages/stage-chain.ts'
import type { OwnedGeneration } from './control-report.ts'
import type { ExpectedOutcome } from './saved-expectation.ts'

const CLAIMED_SCHEMA = 'assistant-provider-canvas-generation-claimed-v2'

/** What the page is told besides the stage. */
export interface StageDetails {
  readonly outcome?: ExpectedOutcome | null
  /** Why there is no result, in a sentence that the node may show. */
  readonly failureMessage?: string
}

/** What the page has to do next. It never learns the request or the model. */
function deliveryOf({ claim, plan }: OwnedGeneration, stage: StageView, { failureMessage, outcome }: StageDetails) {
  const { planDigest: generationPlanDigest } = plan.primitiveIntent.generationPlan
  const reservation = outcomeFacade.canvasV3GenerationReservationFromPlanV2(plan, claim.claimedAt)
  const head = { reservation, generationPlanDigest }
  // A materialized stage whose outcome is absent or null does not install; it falls through to
  // 'reconcile' below.
  if (stage.stage === 'materialized' && outcome) return { ...head, phase: 'install', ...outcome } as const
  // Without a task id the key is left out altogether, so the digested delivery holds no undefined
  // taskId.
  const task = stage.stage !== 'none' && stage.taskId !== undefined ? { taskId: stage.taskId } : {}
  if (isOneOf(stage.stage, ['failed', 'rejected'])) {
    const terminal = stage.stage === 'failed' ? 'failed-terminal' : 'rejected-before-submit'
    return { ...head, ...task, phase: 'release', terminal, ...(failureMessage && { failureMessage }) } as const
  }
  // Any stage not handled so far ends in 'reconcile', so an unfamiliar one never asks the page to
  // reserve again.
  const isUnpaid = isOneOf(stage.stage, ['none', 'reserve-requested', 'reserved'])
  return { ...head, ...task, phase: isUnpaid ? 'reserve' : 'reconcile' } as const
}

export function generationEnvelopeOf(
  owned: OwnedGeneration,
  status: ClaimedEnvelope['status'],
  stage: StageView,
  details: StageDetails,
): ClaimedEnvelope {
  const { claim, grant, plan } = owned
  const delivery: AssistantGenerationDelivery = deliveryOf(owned, stage, details)
  return deepFreeze({
    schema: CLAIMED_SCHEMA,
    status,
    ...claimedActionOf(grant, claim, plan),
    delivery,
    deliveryDigest: digest('assistant-provider-canvas-generation-delivery-v2', delivery),
  })
}
