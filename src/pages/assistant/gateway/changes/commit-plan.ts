/*
 * Holds a plan rebuilt from the present canvas against the intent that was agreed to, and commits
 * it when the two agree. The comparison runs first, then the after-draft is brought into its
 * committed form, and an undo record is made from that form if the policy asks for one. Drafts
 * come from the rebuilt plan, while ids, targets and summary come from the intent. Each refusal
 * returns before the commit is called.
 */
import { createAssistantCanvasMutationUndoV1 } from '#shared/assistant/plans/mutation-undo.ts'
import { CHANGES_DOMAIN } from '#shared/assistant/plans/mutation-proof.ts'
import { diffMutationObjects, draftAsCommitted } from '#shared/assistant/plans/object-changes.ts'
import { DIGEST_PORTS } from '#shared/assistant/plans/plan-checks.ts'
import { type MutationIntent, PROJECT_UNDO_POLICY } from '#shared/assistant/plans/types.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import { orNull } from '#shared/kit/records.ts'
import { unique } from '#shared/kit/values.ts'
import type { AssistantCanvasHost, TransitionResult } from '../types.ts'
import { commitChange, refuseChange } from './commit-change.ts'

/** What was worked out anew from the canvas as it is. */
export interface RebuiltPlan {
  readonly beforeDraft: CanvasDraft
  readonly afterDraft: CanvasDraft
  readonly actionTypes: readonly string[]
  readonly requiresConfirmation: boolean
}

const undo = createAssistantCanvasMutationUndoV1(DIGEST_PORTS)

/** Whether a rebuilt plan does just what the user was told and agreed to. */
export function isPlannedChange(plan: RebuiltPlan, intent: MutationIntent): boolean {
  // Confirmation may only get looser: a user who was asked covers a plan that no longer needs
  // asking, but an intent without confirmation refuses a plan that now requires it.
  return (
    canonicalJson(plan.actionTypes) === canonicalJson(intent.actionTypes) &&
    canonicalJson(diffMutationObjects(plan.beforeDraft, plan.afterDraft)) === canonicalJson(intent.changes) &&
    (intent.requiresConfirmation || !plan.requiresConfirmation)
  )
}

export function commitAuthorizedPlanDraft(
  host: AssistantCanvasHost,
  plan: RebuiltPlan,
  intent: MutationIntent,
): TransitionResult {
  const refuse = (reason: string) => refuseChange(intent.canvasTransactionId, reason)
  const commit = host.commitAuthorizedSceneDraft
  if (!commit || !isPlannedChange(plan, intent)) return refuse('assistant-mutation-plan-changed')

  const { beforeDraft } = plan
  // The undo record and the commit must share this one form, or the record would describe a draft
  // other than the one handed over.
  const afterDraft = draftAsCommitted(beforeDraft, plan.afterDraft)
  const keepsUndo = intent.undoPolicy === PROJECT_UNDO_POLICY
  // Two kinds of nothing: undefined means that the policy wants no record, null that making one
  // failed, and only null refuses the change.
  const mutationUndo = keepsUndo ? orNull(() => undo.create(beforeDraft, afterDraft, intent)) : undefined
  if (mutationUndo === null) return refuse('assistant-mutation-undo-record-unavailable')

  const { actionId, actionTypes, canvasTransactionId, changes, executionKey, requiresConfirmation } = intent
  // A change without a digest from before is a created object. Several changes of one object count
  // once: changes of a, a and b give the targets a and b.
  return commitChange(commit, {
    actionId,
    actionTypes,
    canvasTransactionId,
    executionKey,
    beforeDraft,
    afterDraft,
    targets: unique(changes.map(({ id }) => id)),
    createdTargets: unique(changes.filter(({ beforeDigest }) => beforeDigest === null).map(({ id }) => id)),
    summary: intent.safeProjection.summary,
    evidence: {
      assistantMutationIntentDigestV2: intent.intentDigest,
      assistantMutationChangesDigestV2: digest(CHANGES_DOMAIN, changes),
    },
    ...(mutationUndo && { mutationUndo }),
    confirmationGranted: true,
    requiresConfirmation,
  })
}
