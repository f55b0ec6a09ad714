import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import { adoptPlannedDraft, canvasTransactionOf } from '../adopt-change.ts'
import { buildTransaction } from '../transaction-builder.ts'
import type { UndoIdentity, UndoTransitionResult } from '../types.ts'
import { findCommittedRecoveryUndo, planUndo, writeUndoReceipt } from './undo-receipt.ts'
import { readUndoRecoverySteps, revertStep } from './undo-steps.ts'

export interface RecoveryUndoNeeds {
  readonly bridge: CanvasSceneSession
  readonly flushCurrentDraft: () => readonly string[]
  readonly identity: UndoIdentity
  readonly recovery: unknown
  /** Called as soon as the scene has changed, with the undo's key and the transactions that are undone now. */
  readonly onCommittedIdentity: (executionKey: string, undoneTransactionIds: readonly string[]) => void
}

/** Undoes one or several steps without the page's history, from the proofs in the canvas alone. */
export function undoWithRecovery(needs: RecoveryUndoNeeds): UndoTransitionResult {
  const { bridge, flushCurrentDraft, identity } = needs
  const steps = readUndoRecoverySteps(needs.recovery, identity)
  if (!steps) return { ...identity, status: 'transaction-not-found' }
  let unwritten: readonly string[]
  try {
    unwritten = flushCurrentDraft()
  } catch (error) {
    return { ...identity, status: 'rejected', reason: errorMessage(error, 'draft-flush-failed'), stage: 'sync' }
  }
  const draft = bridge.readDraft()
  const undo = planUndo(identity, steps)
  if (undo.targets.length === 0) return { ...identity, status: 'history-stale' }
  const earlier = findCommittedRecoveryUndo(draft, undo)
  if (earlier) return earlier

  let restored = draft
  for (const step of steps) {
    const reverted = revertStep(restored, step)
    if (reverted.status !== 'reverted') return { ...identity, status: reverted.status }
    restored = reverted.draft
  }
  const { actionTypes, executionKey } = undo
  const built = buildTransaction(
    {
      workflowScopeKey: '',
      actionTypes,
      expectedActionTypes: actionTypes,
      requiredActionTypes: actionTypes,
      beforeDraft: draft,
      afterDraft: restored,
      authorizationStatus: 'authorized',
      preflightStatus: 'passed',
      confirmationGranted: true,
      requiresConfirmation: false,
      executionKey,
      proposalId: steps[0]!.actionId,
      transactionId: identity.undoTransactionId,
      restoreInsertedOrder: true,
    },
    bridge.sceneStore,
  )
  if (built.status === 'rejected') {
    return built.reason === 'no-runtime-change'
      ? { ...identity, status: 'history-stale' }
      : { ...identity, status: 'rejected', reason: built.reason, stage: 'scene' }
  }
  if (unwritten.some((id) => built.changeSet.nodeIds.has(id))) return { ...identity, status: 'history-stale' }

  const result = bridge.sceneStore.dispatchImmediate(built.transaction)
  if (result.status === 'busy') return { ...identity, status: 'busy', reason: 'active-gesture' }
  if (result.status === 'duplicate') return { ...identity, status: 'duplicate-undo' }
  if (result.status !== 'committed') return { ...identity, status: 'rejected', reason: result.reason, stage: 'scene' }
  needs.onCommittedIdentity(
    executionKey,
    steps.map(({ canvasTransactionId }) => canvasTransactionId),
  )
  const { baseRevision, changedIds, nextRevision } = result.receipt
  try {
    const planned = writeUndoReceipt(restored, undo, canvasTransactionOf(result.receipt, executionKey))
    const proof = findCommittedRecoveryUndo(adoptPlannedDraft(bridge, planned, built.changeSet, result), undo)
    if (proof?.status !== 'undo-readback') throw new Error('undo saved evidence changed')
    return { ...proof, status: 'undone', changedIds }
  } catch (error) {
    const reason = errorMessage(error, 'draft-sync-failed')
    return { ...identity, status: 'rejected', reason, stage: 'sync', baseRevision, nextRevision }
  }
}
