/*
 * Turns one planned change into a commit request whose after-draft already holds the receipt for
 * it. Evidence is drawn from the two drafts first, the receipt is then put into the task ledger,
 * and the draft with that ledger goes to the host's commit. Draft and receipt therefore reach the
 * host in the same call. The plan and creation paths both end here, after their own checks.
 */
import { buildPostStateEvidence } from '#shared/canvas/assistant/post-state.ts'
import { upsertExecutionReceipt } from '#shared/canvas/assistant/receipt-writer.ts'
import type { VerificationEvidence } from '#shared/canvas/assistant/types.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import type { AssistantCanvasHost, TransitionRejection, TransitionResult } from '../types.ts'

/** One change, with the proof that the main process will look for in the saved file. */
export interface PlannedChange {
  readonly actionId: string
  readonly executionKey: string
  readonly canvasTransactionId: string
  readonly actionTypes: readonly string[]
  readonly beforeDraft: CanvasDraft
  readonly afterDraft: CanvasDraft
  readonly targets: readonly string[]
  readonly createdTargets?: readonly string[]
  /**
   * Counts as 1 when left out.
   */
  readonly mutationCount?: number
  readonly summary: string
  /**
   * Spread over the computed evidence, so an entry here wins over one of the same name.
   */
  readonly evidence?: VerificationEvidence
  readonly mutationUndo?: object
  readonly confirmationGranted: boolean
  readonly requiresConfirmation: boolean
}

/** Nothing was written, and the caller may plan anew. */
export const refuseChange = (transactionId: string, reason: string): TransitionRejection =>
  Object.freeze({ status: 'rejected', stage: 'adapter', reason, transactionId })

export function commitChange(
  commit: NonNullable<AssistantCanvasHost['commitAuthorizedSceneDraft']>,
  change: PlannedChange,
): TransitionResult {
  const { actionId, actionTypes, afterDraft, beforeDraft, executionKey, targets } = change
  // One reading of the clock serves the receipt and its verification, so the two times cannot
  // differ.
  const now = Date.now()
  // Compares the drafts before the ledger is touched, so the new receipt is no part of the state
  // that it describes.
  const state = buildPostStateEvidence({ actionTypes, before: beforeDraft, after: afterDraft, targetIds: targets })
  const assistantTaskLedger = upsertExecutionReceipt(
    afterDraft.assistantTaskLedger,
    withoutAbsent({
      now,
      status: 'verified' as const,
      proposalId: actionId,
      executionKey,
      expectedActionTypes: actionTypes,
      executedActionTypes: actionTypes,
      summaries: [change.summary],
      targets,
      mutationUndo: change.mutationUndo,
      verification: {
        status: 'verified' as const,
        verifiedAt: now,
        mutationCount: change.mutationCount ?? 1,
        actionTypes: actionTypes as never,
        changedTargets: targets,
        createdTargets: change.createdTargets ?? [],
        evidence: { ...state.evidence, ...change.evidence },
        warnings: [],
      },
    }),
  )
  // Authorization and preflight are constants here: callers must have settled both before the
  // call, since nothing below the call to this function checks them again on their behalf.
  return commit({
    actionTypes,
    expectedActionTypes: actionTypes,
    requiredActionTypes: actionTypes,
    beforeDraft,
    afterDraft: { ...afterDraft, assistantTaskLedger },
    authorizationStatus: 'authorized',
    preflightStatus: 'passed',
    confirmationGranted: change.confirmationGranted,
    requiresConfirmation: change.requiresConfirmation,
    executionKey,
    proposalId: actionId,
    transactionId: change.canvasTransactionId,
  })
}
