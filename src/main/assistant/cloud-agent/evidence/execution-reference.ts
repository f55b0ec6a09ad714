/*
 * Reduces a verified action to the reference that a run keeps, so that the change can be found,
 * and where possible undone, later. `reportedActionOf` brings a stored report into the shape of
 * `ReportedAction`, and the function before it picks the form of the reference by the report's
 * protocol: generation, mutation or any other canvas change. An action that is not verified, a
 * generation without proof, or a canvas change without its undo data throws instead of giving a
 * partial reference.
 */
import type { MutationVerifiedReport } from '#shared/assistant/plans/mutation-proof.ts'
import type { UndoRecovery } from '#shared/assistant/undo/types.ts'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { assistantProviderCanvasMutationExecutionReferenceV2 } from '../../context/saved-canvas/execution-reference.ts'
import type { ExecutionReference } from '../../records/runs/types.ts'
import type { PrimitiveReport } from './report-kinds.ts'

/** An action and what its owner holds of its report. */
export interface ReportedAction {
  readonly status?: string
  readonly reference: { readonly actionRef: string; readonly executionKey: string }
  /**
   * The proof is optional because this shape also holds failed actions, for which
   * `reportedActionOf` leaves it out.
   */
  readonly result: {
    readonly status: string
    readonly receiptId?: string
    readonly readbackDigest?: string
    readonly transactionId?: string
    readonly undoRecovery?: unknown
  }
  readonly rendererReport?: UnknownRecord
  /** Of an owner of the first catalogue. */
  readonly execution?: { readonly undoTransactionId?: string }
}

/**
 * Typed `never`, so that a caller can use it as a returned value and the compiler takes the
 * checked members as present afterwards.
 */
export function failTruth(reason: string): never {
  throw codedError('ASSISTANT_RUNTIME_PRODUCT_RESULT_INVALID', reason)
}

/** Whatever a run holds of the same action. */
export const matchingReferences = (
  held: readonly ExecutionReference[],
  { actionId, executionKey, owner }: ExecutionReference,
): readonly ExecutionReference[] =>
  held.filter((each) => each.owner === owner && each.actionId === actionId && each.executionKey === executionKey)

/** What a run keeps of a change that its owner has verified. */
export function assistantProviderCanvasExecutionReferenceV1(reported: ReportedAction): ExecutionReference {
  const { execution, reference, rendererReport: report, result } = reported
  const { actionRef: actionId, executionKey } = reference
  // Comes before the choice by protocol, so none of the three forms can be made from a failed or
  // uncertain action.
  if (result.status !== 'verified') failTruth('canvas result is not verified')
  // A generation is kept under an owner of its own and without transaction or undo data. It has to
  // be handled before the general case, which would refuse it for lacking them.
  if (report?.protocol === 'assistant-provider-canvas-generation-action-report-v2') {
    const { receiptId, readbackDigest } = report as PrimitiveReport
    // The action's result is not enough: the report itself must say that it is verified, count one
    // change and hold both proofs. An empty receipt or digest counts as absent.
    const isProven = report.status === 'verified' && report.mutationCount === 1 && receiptId && readbackDigest
    if (!isProven) return failTruth('generation is not verified')
    return deepFreeze({
      owner: 'generation-task',
      actionId,
      executionKey,
      receiptId,
      readbackDigest,
      state: 'verified',
    })
  }
  // A mutation has its own form of reference, so it must leave here before the check for a created
  // node's undo data.
  if (report?.protocol === 'assistant-provider-canvas-mutation-report-v2') {
    const rendererReport = report as unknown as MutationVerifiedReport
    return assistantProviderCanvasMutationExecutionReferenceV2({ reference, result, rendererReport })
  }
  // The report is asked first. An owner of the first catalogue keeps the transaction under
  // `execution` and the recovery in its result, so these are the fallbacks.
  const undoTransactionId = (report as PrimitiveReport | undefined)?.undoTransactionId ?? execution?.undoTransactionId
  const undoRecovery = (report?.undoRecovery ?? result.undoRecovery) as UndoRecovery | undefined
  if (!undoTransactionId || !undoRecovery) return failTruth('verified canvas change cannot be undone')
  return deepFreeze({
    owner: 'canvas-action',
    actionId,
    executionKey,
    receiptId: result.receiptId!,
    readbackDigest: result.readbackDigest!,
    canvasTransactionId: result.transactionId!,
    undoTransactionId,
    undoRecovery,
    state: 'verified',
  })
}

/** The same from a stored report. */
export function reportedActionOf(
  { actionId, executionKey }: { readonly actionId: string; readonly executionKey: string },
  report: PrimitiveReport,
): ReportedAction {
  // The report says `canvasTransactionId` where an action's result says `transactionId`; the value
  // is the same.
  const { canvasTransactionId: transactionId, readbackDigest, receiptId, status, undoRecovery } = report
  const proof = { receiptId, readbackDigest, transactionId, undoRecovery }
  // Drops absent members, so the result of a failed report is just `{ status: 'failed' }` and has
  // no keys that hold undefined.
  const given = Object.fromEntries(Object.entries(proof).filter(([, fact]) => fact !== undefined))
  return {
    status: 'reported',
    reference: { actionRef: actionId, executionKey },
    result: { status, ...given },
    rendererReport: report,
  }
}
