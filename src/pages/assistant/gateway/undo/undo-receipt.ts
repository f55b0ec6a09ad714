import { undoTargetIds } from '#shared/assistant/undo/net-changes.ts'
import type { TaskUndoStep } from '#shared/assistant/undo/types.ts'
import { receiptIdOf, undoExecutionKey } from '#shared/canvas/assistant/execution-receipt.ts'
import { buildAssistantExecutionPostStateEvidence } from '#shared/canvas/assistant/post-state.ts'
import { verifyReceiptCurrent } from '#shared/canvas/assistant/receipt-check.ts'
import { withReceipt } from '#shared/canvas/assistant/receipt-writer.ts'
import type { CanvasTransactionRef, ExecutionReceipt, ReceiptActionType } from '#shared/canvas/assistant/types.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import { orNull } from '#shared/kit/records.ts'
import type { UndoIdentity, UndoTransitionResult } from '../types.ts'
import { collectUndoFinalFacts } from './undo-steps.ts'

// The receipt of an undo lies in the canvas file. It answers a repeated request, so that nothing is undone twice.

export interface PlannedUndo {
  readonly identity: UndoIdentity
  /** Newest first. */
  readonly steps: readonly TaskUndoStep[]
  readonly targets: readonly string[]
  readonly actionTypes: readonly ReceiptActionType[]
  readonly executionKey: string
}

export function planUndo(identity: UndoIdentity, steps: readonly TaskUndoStep[]): PlannedUndo {
  const recoveries = steps.map(({ recovery }) => recovery)
  const removes = recoveries.some(
    (recovery) =>
      recovery.schema === 'assistant-create-node-recovery-v1' ||
      (recovery.schema === 'assistant-mutation-undo-recovery-v1' &&
        recovery.changes.some(({ beforeDigest }) => beforeDigest === null)),
  )
  const restores = recoveries.some(({ schema }) => schema === 'assistant-mutation-undo-recovery-v1')
  const moves = recoveries.some(
    ({ schema }) => schema === undefined || schema === 'assistant-selected-layout-recovery-v1',
  )
  return {
    identity,
    steps,
    targets: undoTargetIds(recoveries),
    actionTypes: [
      ...(removes ? (['v2_remove_created_node'] as const) : []),
      ...(restores ? (['v2_update_node'] as const) : []),
      ...(moves || restores ? (['v2_move_node'] as const) : []),
    ],
    executionKey: undoExecutionKey(identity.undoTransactionId),
  }
}

function receiptOf(
  { actionTypes, executionKey, steps, targets }: PlannedUndo,
  draft: CanvasDraft,
  canvasTransaction: CanvasTransactionRef,
  now: number,
): ExecutionReceipt {
  return {
    id: receiptIdOf(executionKey),
    proposalId: steps[0]!.actionId,
    executionKey,
    status: 'verified',
    expectedActionTypes: actionTypes,
    executedActionTypes: actionTypes,
    summaries: ['已一次撤销本次任务的画布操作。'],
    targets,
    hostRoleId: 'general',
    sourceRoleId: 'general',
    correctionCount: 0,
    createdAt: now,
    updatedAt: now,
    verifiedAt: now,
    verification: {
      status: 'verified',
      verifiedAt: now,
      mutationCount: targets.length,
      actionTypes,
      changedTargets: targets,
      createdTargets: [],
      evidence: {
        ...buildAssistantExecutionPostStateEvidence({ draft, actionTypes, stableTargetIds: targets }),
        assistantTaskUndoRecoveryDigestV1: digest('assistant-task-undo-recovery-v1', steps),
      },
      warnings: [],
    },
    canvasTransaction,
  }
}

/** `draft` with the proof that its canvas was undone. */
export function writeUndoReceipt(
  draft: CanvasDraft,
  undo: PlannedUndo,
  transaction: CanvasTransactionRef,
): CanvasDraft {
  const now = Math.max(1, Date.now())
  const ledger = draft.assistantTaskLedger ?? { status: 'done' }
  const receipts = draft.assistantTaskLedger?.executionReceipts
  const executionReceipts = withReceipt(receipts, receiptOf(undo, draft, transaction, now))
  return { ...draft, assistantTaskLedger: { ...ledger, executionReceipts, updatedAt: now, version: 1 } }
}

/** The answer when these very steps were undone before under the same id; null when they were not. */
export function findCommittedRecoveryUndo(draft: CanvasDraft, undo: PlannedUndo): UndoTransitionResult | null {
  const { executionKey, identity, steps, targets } = undo
  const receipt = draft.assistantTaskLedger?.executionReceipts?.find((each) => each.executionKey === executionKey)
  if (!receipt) return null
  const { canvasTransaction: transaction, createdAt, proposalId } = receipt
  if (proposalId !== steps[0]!.actionId || transaction?.transactionId !== identity.undoTransactionId) {
    return { ...identity, status: 'execution-key-mismatch' }
  }
  // What the canvas holds now shows in the evidence, and is asked for below.
  const written = (each: ExecutionReceipt) => {
    const { postStateFingerprint: _state, ...evidence } = each.verification?.evidence ?? {}
    return canonicalJson({ ...each, verification: { ...each.verification, evidence } })
  }
  if (written(receipt) !== written(receiptOf(undo, draft, transaction, createdAt))) {
    return { ...identity, status: 'transaction-not-found' }
  }
  const isInEffect =
    verifyReceiptCurrent(draft, receipt).current && orNull(() => collectUndoFinalFacts(draft, steps)) !== null
  if (!isInEffect) return { ...identity, status: 'history-stale' }
  const { baseRevision, nextRevision } = transaction
  return {
    ...identity,
    status: 'undo-readback',
    baseRevision,
    nextRevision,
    changedIds: targets,
    draft,
    receiptExecutionKey: executionKey,
    receiptId: receipt.id,
  }
}
