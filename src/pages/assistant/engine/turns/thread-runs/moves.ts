/*
 * Works out what became of a run's single node move by comparing the run, the receipt of its
 * action and the live canvas. A run that has not acted is kept or ended according to whether its
 * target still stands. After that, success needs both a receipt that proves this move and the node
 * at the expected place; then the missing events are added and undo opens. Contradictions end in
 * failure or in recovery, depending on whether the canvas may have changed.
 */
import { appendRunEvent, settleForRecovery, settleRun } from '#shared/canvas/assistant/thread-runs/run-changes.ts'
import { RUN_ID_PATTERN } from '#shared/canvas/assistant/thread-runs/run-fields.ts'
import { hasEnded, isWithin } from '#shared/canvas/assistant/thread-runs/run-rules.ts'
import { type LiveCanvasContext, runTargetContextMatches } from '#shared/canvas/assistant/thread-runs/run-store.ts'
import type { MoveReceiptRef, MoveVerification, ThreadKernelRun } from '#shared/canvas/assistant/thread-runs/types.ts'
import type { ExecutionReceipt, ReceiptActionType } from '#shared/canvas/assistant/types.ts'
import { matches } from '#shared/kit/records.ts'
import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
import { pickMembers } from '#shared/kit/values.ts'
import { expireConfirmation, isWaitingForWord } from './confirmations.ts'

// The one move that a run carries out by itself: what the receipt and the canvas say became of it.

const agree = <Item extends object>(a: Item | undefined, b: Item): boolean =>
  a !== undefined && Object.entries(b).every(([key, value]) => a[key as keyof Item] === value)

const hasEvent = ({ events }: ThreadKernelRun, kind: string) => events.some((event) => event.kind === kind)

function failReadback(run: ThreadKernelRun, now: number | undefined): ThreadKernelRun {
  const reasonCode = 'readback-mismatch'
  return settleRun(appendRunEvent(run, 'readback-failed', now, { reasonCode }), 'failed', { now, reasonCode })
}

export interface VerifiedMove extends Pick<
  MoveReceiptRef,
  'baseRevision' | 'canvasTransactionId' | 'nextRevision' | 'receiptId'
> {
  /** Where the node was found. */
  readonly afterX: number
  readonly afterY: number
  readonly now?: number | undefined
}

/** Takes up whatever of these facts the run does not hold yet. */
export function recordVerifiedMoveReceipt(run: ThreadKernelRun, move: VerifiedMove): ThreadKernelRun {
  const { action, context, receiptRef, verification } = run
  const { target } = context
  // An ended run comes back as the same object, so a late receipt can't reopen it.
  if (!action || !target || hasEnded(run.status)) return run
  const { afterX, afterY, baseRevision, now } = move
  const { executionKey, expectedAfterX, expectedAfterY } = action
  // Position is compared exactly, without tolerance. A node that starts at x 10 and is to move by
  // 40 must be found at 50; at 40 the run fails.
  if (afterX !== expectedAfterX || afterY !== expectedAfterY) return failReadback(run, now)

  // One move raises the canvas revision by exactly one: base 4 must lead to 5, and a receipt that
  // says 6 sends the run to recovery.
  const nextRevision = baseRevision + 1
  const { canvasTransactionId, receiptId } = move
  const reference = {
    baseRevision,
    canvasTransactionId,
    executionKey,
    nextRevision,
    receiptId,
    status: 'verified',
  } as const
  // A reference recorded earlier must agree in every field built above; fields it holds beyond
  // those are not compared.
  if (move.nextRevision !== nextRevision || (receiptRef && !agree(receiptRef, reference))) {
    return settleForRecovery(run, now, 'receipt-mismatch')
  }
  let next: ThreadKernelRun = {
    ...run,
    action: { ...action, state: 'committed' },
    receiptRef: reference,
    status: 'verifying',
  }
  // This check and the later ones look at the run as it came in, not at next. If an earlier pass
  // got only part of the way, the facts already held are kept and their events are not written
  // twice.
  if (!receiptRef || !hasEvent(run, 'action-receipt-recorded')) {
    next = appendRunEvent(next, 'action-receipt-recorded', now, { numericEvidence: { baseRevision, nextRevision } })
  }
  // A readback that failed before stays decisive: the receipt is still recorded, but the run ends
  // as failed with the old reason.
  if (verification?.status === 'failed') {
    return settleRun(next, 'failed', { now, reasonCode: verification.reasonCode })
  }

  const { beforeX, beforeY, nodeId } = target
  const places = { afterX, afterY, beforeX, beforeY, nodeId }
  const reasonCode = 'exact-position-readback'
  // Only the places are compared, so a stored verification is not renewed merely because its time
  // differs. A missing event is enough to write both again.
  if (!agree<Partial<MoveVerification>>(verification, places) || !hasEvent(run, 'readback-verified')) {
    const numericEvidence = { afterX, afterY, beforeX, beforeY, deltaX: action.deltaX, deltaY: action.deltaY }
    next = appendRunEvent(next, 'readback-verified', now, { numericEvidence })
    // The deltas are measured from the positions, from 10 to 50 giving 40, whereas the event's
    // evidence carries those the action asked for.
    const deltas = { deltaX: afterX - beforeX, deltaY: afterY - beforeY }
    next = {
      ...next,
      verification: { ...places, ...deltas, reasonCode, status: 'verified', verifiedAt: next.updatedAt },
    }
  }
  if (!hasEvent(run, 'run-succeeded')) next = appendRunEvent(next, 'run-succeeded', now)
  const succeeded = settleRun(next, 'succeeded', { now, reasonCode })
  // The action is set once more because settling worked on the 'committed' state; undo is offered
  // only on this path.
  return { ...succeeded, action: { ...action, state: 'verified' }, undo: { status: 'available' } }
}

export interface RunSurroundings {
  readonly now?: number | undefined
  readonly canvasScope: CanvasScope
  readonly liveContext: LiveCanvasContext
  /** Of the run's action. */
  readonly receipt: ExecutionReceipt | null
}

export const runMatchesScope = (
  { scope }: ThreadKernelRun,
  { canvasScope, liveContext }: Pick<RunSurroundings, 'canvasScope' | 'liveContext'>,
): boolean => isWithin(scope, canvasScope) && liveContext.workflowScopeKey === scope.workflowScopeKey

const isOneMove = (types: readonly ReceiptActionType[] = []) => types.length === 1 && types[0] === 'v2_move_node'

/** Undefined unless the receipt proves exactly the move of this run. */
function provenMove({ action }: ThreadKernelRun, receipt: ExecutionReceipt) {
  const { canvasTransaction, verification } = receipt
  const isOfAction = receipt.executionKey === action?.executionKey && receipt.proposalId === action.actionId
  // What was run, what was expected and what was verified must each be one v2_move_node. A missing
  // list defaults to empty and so fails.
  const types = [receipt.executedActionTypes, receipt.expectedActionTypes, verification?.actionTypes]
  const isProof =
    isOfAction &&
    types.every(isOneMove) &&
    verification?.status === 'verified' &&
    verification.mutationCount === 1 &&
    verification.changedTargets.includes(action.targetNodeId)
  // The revision rule is tested here too, so a receipt with a gap yields no proof and leads to
  // recovery before any position is recorded.
  if (!isProof || !canvasTransaction || canvasTransaction.nextRevision !== canvasTransaction.baseRevision + 1) {
    return undefined
  }
  const ids = { canvasTransactionId: canvasTransaction.transactionId, receiptId: receipt.id }
  if (!Object.values(ids).every((id) => matches(id, RUN_ID_PATTERN))) return undefined
  return { ...ids, ...pickMembers(canvasTransaction, ['baseRevision', 'nextRevision']) }
}

/** Settles a move by what can be seen. Where the canvas may have changed without proof, the user is to look. */
export function reconcileMoveRun(run: ThreadKernelRun, surroundings: RunSurroundings): ThreadKernelRun {
  if (hasEnded(run.status)) return run
  const { liveContext, now, receipt } = surroundings
  const { action, confirmation, context } = run
  const cancel = (eventReason: string) =>
    settleRun(expireConfirmation(run, now, eventReason), 'canceled', { now, reasonCode: eventReason })
  const fail = (reasonCode: string) => settleRun(run, 'failed', { now, reasonCode })
  const recover = (reasonCode: string) => settleForRecovery(run, now, reasonCode)

  const isWaiting = isWaitingForWord(run)
  // Scope comes first, as positions on another canvas say nothing about this run. A question still
  // waiting can be canceled, but a run past that point goes to recovery.
  if (!runMatchesScope(run, surroundings)) return isWaiting ? cancel('scope-left') : recover('scope-mismatch')
  const isCurrent = runTargetContextMatches(run, liveContext)
  if (isWaiting) return isCurrent ? run : cancel('target-stale')
  // A prepared move that needs no confirmation is treated like a waiting one: left alone while its
  // target stands, failed once it doesn't.
  if (run.status === 'created' && confirmation?.status === 'not-required' && action?.state === 'prepared') {
    return isCurrent ? run : fail('target-stale')
  }
  const { target } = context
  if (!action || !target) return fail('action-missing')

  // A node with the right id but another type counts as absent. hasArrived is then false, since
  // undefined never equals an expected coordinate.
  const node = liveContext.nodes.find(({ id, type }) => id === target.nodeId && type === target.nodeType)
  const hasArrived = node?.x === action.expectedAfterX && node.y === action.expectedAfterY
  if (receipt?.status === 'verified') {
    const proof = provenMove(run, receipt)
    if (!proof) return recover('receipt-mismatch')
    return hasArrived
      ? recordVerifiedMoveReceipt(run, { ...proof, afterX: node.x, afterY: node.y, now })
      : failReadback(run, now)
  }
  // A blocked action should have left the node where it was. If the node stands at the goal all
  // the same, the two sources contradict each other and the run goes to recovery instead of
  // failing.
  if (receipt?.status === 'blocked') {
    return hasArrived ? recover('blocked-receipt-post-state-present') : fail('action-dispatch-blocked')
  }
  // With no receipt that is verified or blocked, even a node at the right place proves nothing,
  // because something else may have moved it.
  return recover(hasArrived ? 'receipt-missing' : 'recovery-ambiguous')
}
