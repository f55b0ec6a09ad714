/*
 * Turns a reported canvas change, and the result recorded for it, into the frozen reference that a
 * run keeps. The two sources must agree first; the reference is then built from the report and
 * handed, with a small proof record, to the cleaning function whose return value becomes
 * `mutationProof`. Any disagreement throws, so a caller gets a whole reference or none.
 */
import type { MutationVerifiedReport } from '#shared/assistant/plans/mutation-proof.ts'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { cleanAssistantCanvasMutationExecutionProofV2, proofError } from '../../records/runs/clean-execution.ts'
import type { ExecutionReference } from '../../records/runs/types.ts'

export interface ReportedMutation {
  readonly reference: { readonly actionRef: string; readonly executionKey: string }
  readonly rendererReport: MutationVerifiedReport
  readonly result: {
    readonly status: string
    readonly receiptId?: string
    readonly readbackDigest?: string
    readonly transactionId?: string
  }
}

/** What a run keeps of a change that was read back from the saved canvas. */
export function assistantProviderCanvasMutationExecutionReferenceV2({
  reference: { actionRef: actionId, executionKey },
  rendererReport: report,
  result,
}: ReportedMutation): ExecutionReference {
  const { canvasTransactionId, changedFactsDigest, intentDigest, readbackDigest, receiptId, undoTransactionId } = report
  const { undoRecovery } = report
  // Receipt, readback digest and transaction are compared across both sources because the
  // reference below copies them from the report alone.
  const isVerified =
    report.protocol === 'assistant-provider-canvas-mutation-report-v2' &&
    report.status === 'verified' &&
    report.mutationCount === 1 &&
    report.continuationState === 'reread-required' &&
    report.executionKey === executionKey &&
    result.status === 'verified' &&
    result.receiptId === receiptId &&
    result.readbackDigest === readbackDigest &&
    result.transactionId === canvasTransactionId
  if (!isVerified) throw proofError('mutation was not durably verified')
  const reference: ExecutionReference = {
    owner: 'canvas-action',
    actionId,
    executionKey,
    receiptId,
    readbackDigest,
    canvasTransactionId,
    undoTransactionId,
    state: 'verified',
    ...(undoRecovery && { undoRecovery }),
  }
  // The policy follows from the same `undoRecovery` that is spread into the reference, so the two
  // cannot disagree: with it, the key is there and the policy is `project-ledger-v1`; without it,
  // the key is left out and the policy is `session-history-only`.
  const proof = {
    schema: 'assistant-canvas-mutation-execution-proof-v2',
    intentDigest,
    changedFactsDigest,
    undoPolicy: undoRecovery ? 'project-ledger-v1' : 'session-history-only',
  }
  return deepFreeze({ ...reference, mutationProof: cleanAssistantCanvasMutationExecutionProofV2(proof, reference) })
}
