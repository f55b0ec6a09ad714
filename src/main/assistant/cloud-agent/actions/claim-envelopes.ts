/*
 * Builds what a page receives once it has claimed a canvas action: a deeply frozen envelope
 * holding a schema name chosen by the stored plan, the caller's status, the facts of the claimed
 * action and the intent to carry out. Plans of the basic schema get a reference and an execution
 * record in place of the bare intent. A short reference to the action can be taken from the grant
 * alone, with no claim needed.
 */
import type { ClaimedEnvelope } from '#shared/assistant/formats/provider-canvas.ts'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { pickMembers } from '#shared/kit/values.ts'
import { claimedActionOf } from '../evidence/claimed-action.ts'
import { BASIC_PLAN_SCHEMA } from '../plans/basic-plan.ts'
import type { CreateNodeIntent } from '../plans/canvas-tool-intent.ts'
import { FOCUS_PLAN_SCHEMA } from '../plans/focus-plan.ts'
import { MUTATION_PLAN_SCHEMA } from '../plans/mutation-plan.ts'
import type { ToolOwnerResponseV2 } from '../records/owners/owner-types.ts'
import type { CanvasActionReference } from '../types.ts'
import type { EnvelopeStatus } from './action-families.ts'
import { failOwner } from './owner-failures.ts'

/**
 * A plan schema missing from this map gets the table envelope, except the basic one, which is
 * tested for first. A new kind of plan without an entry here would go out labelled as a table.
 */
const SCHEMAS: Readonly<Record<string, string>> = {
  [FOCUS_PLAN_SCHEMA]: 'assistant-provider-canvas-focus-claimed-v2',
  [MUTATION_PLAN_SCHEMA]: 'assistant-provider-canvas-mutation-claimed-v2',
}
const TABLE_CLAIMED = 'assistant-provider-canvas-table-claimed-v2'
export const BASIC_CLAIMED = 'assistant-provider-canvas-basic-claimed-v2'

export function referenceOf({ grant }: Pick<ToolOwnerResponseV2, 'grant'>): CanvasActionReference {
  const { actionGrantDigest, actionId: actionRef, executionKey, intentDigest, scope } = grant
  return Object.freeze({ scope, actionRef, executionKey, intentDigest, actionGrantDigest })
}

/** In the form in which a page carries out new nodes of either catalogue. */
function basicPayload(intent: CreateNodeIntent) {
  // Destructuring drops the four identifiers of the model call, so the page's intent carries all
  // the other members but not these.
  const { modelCallRef: _call, providerRunId: _run, requestId: _request, toolCallId: _tool, ...page } = intent
  const common = pickMembers(intent, ['capabilityId', 'executionKey', 'intentDigest', 'assistantModeId'])
  const { binding, canvasTransactionId, undoTransactionId, safeProjection, actionId } = intent
  return {
    reference: {
      schema: 'assistant-provider-canvas-tool-reference-v1',
      actionRef: actionId,
      action: 'create',
      targetCount: 1,
      summary: safeProjection.summary,
      ...common,
    },
    execution: {
      schema: 'assistant-provider-canvas-safe-execution-v1',
      actionId,
      canvasTransactionId,
      undoTransactionId,
      ...common,
      binding,
      safeProjection,
      expectedMutationCount: 1,
      intent: page,
    },
  }
}

/** What the page gets that has claimed an action. Only "dispatch" lets it carry the action out. */
export function claimEnvelopeOf(owner: ToolOwnerResponseV2, status: EnvelopeStatus): ClaimedEnvelope {
  const { canonicalPlan: plan, claim, grant } = owner
  if (!claim) return failOwner('IDENTITY_CONFLICT', 'an envelope needs a stored claim')
  const isBasic = plan.schema === BASIC_PLAN_SCHEMA
  // The payload is spread last, so its members would win over any of the same name from
  // claimedActionOf.
  return deepFreeze({
    schema: isBasic ? BASIC_CLAIMED : (SCHEMAS[plan.schema] ?? TABLE_CLAIMED),
    status,
    ...claimedActionOf(grant, claim, plan),
    ...(isBasic ? basicPayload(plan.primitiveIntent) : { intent: plan.primitiveIntent }),
  })
}
