/*
 * Proves from a draft that an arrangement was made and still stands, and gathers what an undo
 * needs. readArranged finds the receipt by execution key, checks that it belongs to the action and
 * is current, and has movedNode work out each node's earlier position. The proof is all or
 * nothing: one node that cannot be traced back makes it null.
 */
import type { MovedNode, SelectedLayoutRecovery } from '#shared/assistant/undo/types.ts'
import { findExecutionReceipt } from '#shared/canvas/assistant/execution-receipt.ts'
import { verifyReceiptCurrent } from '#shared/canvas/assistant/receipt-check.ts'
import type { ExecutionReceipt } from '#shared/canvas/assistant/types.ts'
import type { NodeMove } from '#shared/canvas/layout/selected-layout.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'

export interface ArrangedAction {
  readonly actionId: string
  readonly executionKey: string
  readonly moves: readonly NodeMove[]
}

export interface Arranged {
  readonly receipt: ExecutionReceipt
  readonly undoRecovery: SelectedLayoutRecovery
}

/** Where a node stood before follows from where it stands. Rounding can leave no number that leads back exactly. */
function movedNode(draft: CanvasDraft, { deltaX, deltaY, node: nodeId }: NodeMove): readonly MovedNode[] {
  const node = draft.nodes.find(({ id }) => id === nodeId)
  if (!node) return []
  const { x: afterX, y: afterY } = node.position
  const [beforeX, beforeY] = [afterX - deltaX, afterY - deltaY]
  // At 43 after a move by 40 the start is 3, and 3 + 40 is 43 again. At 0.1 after a move by 1e16
  // the start rounds to -1e16, which leads back to 0, so the node is left out.
  if (beforeX + deltaX !== afterX || beforeY + deltaY !== afterY) return []
  const [targetNodeId, targetNodeType] = [node.id, node.type]
  return [{ afterX, afterY, beforeX, beforeY, deltaX, deltaY, targetNodeId, targetNodeType }]
}

/** The proof of an arrangement that still stands. */
export function readArranged(draft: CanvasDraft, { actionId, executionKey, moves }: ArrangedAction): Arranged | null {
  const receipt = findExecutionReceipt(draft.assistantTaskLedger, executionKey)
  const isOwn = receipt?.proposalId === actionId && verifyReceiptCurrent(draft, receipt).current
  if (!isOwn || !receipt.canvasTransaction) return null
  // Moves by zero leave nothing to undo, so their nodes need not be found.
  const nodes = moves.filter(({ deltaX, deltaY }) => deltaX !== 0 || deltaY !== 0)
  const moved = nodes.flatMap((move) => movedNode(draft, move))
  // With two real moves and one node gone, 1 is less than 2 and there is no proof; a partial undo
  // is not offered.
  if (moved.length === 0 || moved.length < nodes.length) return null
  const { baseRevision, nextRevision } = receipt.canvasTransaction
  const proof = { actionId, actionType: 'v2_move_node', baseRevision, nextRevision, receiptId: receipt.id } as const
  return { receipt, undoRecovery: { schema: 'assistant-selected-layout-recovery-v1', ...proof, nodes: moved } }
}
