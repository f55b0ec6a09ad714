/*
 * Answers whether a planned change stands in the saved canvas by reading the file and comparing it
 * with both plan and request. There is one reader for changes of what exists and one for
 * creations. Each first ties the plan to the request, and only then opens the file and looks for
 * the receipt there. The work runs inside `orNull`, so a refused check gives null and not a
 * readback.
 */
import {
  assertAssistantProviderCanvasBasicSavedNodeV2,
  type BasicNodePlan,
} from '#shared/assistant/capabilities/saved-basic-node.ts'
import { copyBoundedPlainData } from '#shared/assistant/formats/bounded-copy.ts'
import {
  cleanAssistantCanvasMutationPlanReadbackRequestV2,
  cleanAssistantCanvasMutationReadbackRequestV2,
  type MutationPlanReadbackRequest,
} from '#shared/assistant/formats/mutation-readback.ts'
import { findCreation, type CreationReadback } from '#shared/assistant/plans/creation-readback.ts'
import type { MutationIntent, MutationReadback } from '#shared/assistant/plans/types.ts'
import { buildAssistantExecutionPostStateEvidence } from '#shared/canvas/assistant/post-state.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { literal, orNull, refuseBare } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { SenderEvent } from '#main/storage/grants/types.ts'
import { mutationProof } from '../../records/canvas-plans/retained-change.ts'
import { canvasOf, readSavedCanvas, type CanvasFileStorage } from './read-canvas.ts'

// A change of a cloud run counts once the saved file shows it. What a page reports of it is no evidence.

interface CallIdentity {
  /**
   * These three name one execution of an action. They are compared between plan and request before
   * the file is read.
   */
  readonly actionId: string
  readonly executionKey: string
  readonly canvasTransactionId: string
}

interface PlanOf<Intent extends CallIdentity> {
  readonly schema: string
  readonly scope: RunScope
  readonly planDigest: string
  readonly primitiveIntent: Intent
}

export type CanvasMutationPlan = PlanOf<MutationIntent>
/**
 * The fields of a basic node are optional here because other creation plans lack them; `schema`
 * tells which kind it is.
 */
export type CanvasCreationPlan = PlanOf<CallIdentity & { readonly nodeIdentity: string }> & Partial<BasicNodePlan>
export const BASIC_PLAN_SCHEMA = 'assistant-provider-canvas-basic-plan-v2'

/** The strict readers of stored plans; each throws for a plan of the other kind. */
export interface CanvasPlanReaders {
  readonly readMutationPlan: (plan: unknown) => CanvasMutationPlan
  readonly readCreationPlan: (plan: unknown) => CanvasCreationPlan
}

const fail = refuseBare('ASSISTANT_SAVED_MUTATION_READBACK_UNKNOWN')

/**
 * The request uses other names for two of these: its `intentDigest` is the plan's `planDigest`,
 * its `actionRef` the plan's `actionId`. Scopes are objects, so they are compared as canonical
 * text.
 */
function assertPlanOf(
  { planDigest, primitiveIntent, scope }: PlanOf<CallIdentity>,
  request: MutationPlanReadbackRequest,
): void {
  literal(canonicalJson(scope), canonicalJson(request.scope), fail)
  literal(planDigest, request.intentDigest, fail)
  literal(primitiveIntent.actionId, request.actionRef, fail)
  literal(primitiveIntent.executionKey, request.executionKey, fail)
  literal(primitiveIntent.canvasTransactionId, request.canvasTransactionId, fail)
}

/**
 * Builds the evidence anew from the saved canvas and holds the receipt's own against it. The loop
 * runs over the rebuilt keys, so a receipt without verification fails at the first key that has a
 * value. Missing targets count as an empty list.
 */
function assertEvidence(draft: ReturnType<typeof canvasOf>, { receipt }: CreationReadback): void {
  const { executedActionTypes: actionTypes, targets = [], verification } = receipt
  const evidence = buildAssistantExecutionPostStateEvidence({ draft, actionTypes, stableTargetIds: targets })
  for (const [key, value] of Object.entries(evidence)) literal(verification?.evidence?.[key], value, fail)
}

export type ChangeReadbacks = ReturnType<typeof createChangeReadbacks>

export function createChangeReadbacks(storage: CanvasFileStorage, plans: CanvasPlanReaders) {
  return Object.freeze({
    readPersistedAssistantCanvasMutationPlanV2: (page: SenderEvent, given: unknown, givenPlan: unknown) =>
      orNull((): MutationReadback | null => {
        const request = cleanAssistantCanvasMutationPlanReadbackRequestV2(given)
        const plan = plans.readMutationPlan(givenPlan)
        assertPlanOf(plan, request)
        return readSavedCanvas(storage, page, request.scope, (canvas) => {
          // Copied before the checks, so that what is verified is the very object that is
          // returned.
          const readback = copyBoundedPlainData(mutationProof.readDraft(canvasOf(canvas), plan.primitiveIntent), fail)
          literal(readback.receipt.id, request.receiptId, fail)
          // The result is not used: a readback that does not fit the intent can be refused here
          // only by a throw.
          mutationProof.verifyReadback(readback, plan.primitiveIntent)
          return readback
        })
      }),
    /** For a node or table that was made. */
    readPersistedAssistantCanvasMutationV2: (page: SenderEvent, given: unknown, givenPlan: unknown) =>
      orNull((): CreationReadback | null => {
        const request = cleanAssistantCanvasMutationReadbackRequestV2(given)
        const plan = plans.readCreationPlan(givenPlan)
        assertPlanOf(plan, request)
        // Creations have one more thing to agree on, the identity of the node, which
        // `assertPlanOf` does not know.
        literal(plan.primitiveIntent.nodeIdentity, request.nodeIdentity, fail)
        return readSavedCanvas(storage, page, request.scope, (canvas) => {
          const draft = canvasOf(canvas)
          // A canvas without the planned creation is refused here, before any receipt is looked
          // at.
          const created = findCreation(draft, plan.primitiveIntent) ?? fail()
          const { canvasTransaction, id } = created.receipt
          literal(id, request.receiptId, fail)
          // Plan and request already agree on these two values, so comparing the receipt with the
          // request ties it to the plan as well. A receipt without a transaction gives undefined
          // and fails.
          literal(canvasTransaction?.transactionId, request.canvasTransactionId, fail)
          literal(canvasTransaction?.executionKey, request.executionKey, fail)
          // Only a basic plan carries the fields this check needs, which is also what makes the
          // cast hold. Other creations go straight on to the evidence.
          if (plan.schema === BASIC_PLAN_SCHEMA)
            assertAssistantProviderCanvasBasicSavedNodeV2(created.node, plan as BasicNodePlan)
          assertEvidence(draft, created)
          return copyBoundedPlainData(created, fail)
        })
      }),
  })
}
