/*
 * Turns a granted action and its stored plan into the short record a page may hold. Both are
 * cleaned first and then compared, and the record takes its identity from the grant and its action
 * word, target count and summary from the plan. It is sealed with a digest and cleaned once more
 * on the way out.
 */
import {
  ACTION_REFERENCE_SCHEMA,
  cleanAssistantProviderCanvasProductReferenceV2,
  type ProviderCanvasActionReference,
} from '#shared/assistant/undo/canvas-action-references.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { refuseBare } from '#shared/kit/records.ts'
import { cleanAssistantProviderCanvasActionGrantV2 } from '../evidence/action-grant.ts'
import { grantFitsPlan } from '../evidence/grant-of-plan.ts'
import { type CanvasPlan, cleanAssistantProviderCanvasPlanV2 } from '../plans/canvas-plan.ts'
import type { ToolOwnerResponseV2 } from '../records/owners/owner-types.ts'
import { summaryForPlanV2 } from './plan-summary.ts'

/**
 * Basic and table plans share one word. The satisfies clause stops compiling when a plan schema
 * has no word here.
 */
const ACTIONS = {
  'assistant-provider-canvas-generation-action-plan-v2': 'generate',
  'assistant-provider-canvas-focus-plan-v2': 'focus',
  'assistant-provider-canvas-mutation-plan-v2': 'mutate',
  'assistant-provider-canvas-basic-plan-v2': 'create',
  'assistant-provider-canvas-table-plan-v2': 'create',
} as const satisfies Record<CanvasPlan['schema'], ProviderCanvasActionReference['action']>

const fail = refuseBare('ASSISTANT_PROVIDER_CANVAS_PRODUCT_REFERENCE_V2_INVALID')

/** What the page gets of a granted action: neither its plan nor its content. */
export function createAssistantProviderCanvasProductReferenceV2(
  owned: Pick<ToolOwnerResponseV2, 'grant' | 'canonicalPlan'>,
): ProviderCanvasActionReference {
  const grant = cleanAssistantProviderCanvasActionGrantV2(owned.grant)
  const plan = cleanAssistantProviderCanvasPlanV2(owned.canonicalPlan)
  // Grant and plan can each be well formed and still belong to different actions; the summary
  // would then describe something that was not granted.
  if (!grantFitsPlan(grant, plan)) fail()
  const { actionGrantDigest, actionId: actionRef, assistantModeId, capabilityId, executionKey, intentDigest } = grant
  // Still unknown here and possibly undefined; it goes into the record unjudged.
  const { targetCount } = plan.primitiveIntent.safeProjection as { readonly targetCount?: unknown }
  const reference = {
    schema: ACTION_REFERENCE_SCHEMA,
    scope: grant.scope,
    actionRef,
    executionKey,
    intentDigest,
    actionGrantDigest,
    capabilityId,
    action: ACTIONS[plan.schema],
    targetCount,
    summary: summaryForPlanV2(plan),
    assistantModeId,
  }
  // Taken before the digest itself is added, so it covers the other fields and not itself.
  const referenceDigest = digest(ACTION_REFERENCE_SCHEMA, reference)
  return cleanAssistantProviderCanvasProductReferenceV2({ ...reference, referenceDigest })
}
