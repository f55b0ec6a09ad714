/*
 * Moves a node by the distances in an intent and turns the outcome into an action result. The
 * facade runs the request on an idle canvas, then readSaved looks for the proof that readMoved
 * draws from a draft. The same request object serves both steps, so the proof is sought under the
 * key the move ran with. readMoved and readbackDigestOf also serve the reports in
 * first-version.ts.
 */
import type { ActionResult } from '#shared/bridge/assistant-runtime.ts'
import { canonicalForm } from '#shared/assistant/plans/canonical-form.ts'
import type { DeterministicMoveIntent } from '#shared/assistant/undo/types.ts'
import type { ExecutionReceipt } from '#shared/canvas/assistant/types.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { refuseBare } from '#shared/kit/records.ts'
import { pickMembers } from '#shared/kit/values.ts'
import { type PreparedCanvasAction, readPreparedResult } from '../engine/runner/prepared-action.ts'
import { type CanvasTools, readSaved, untilIdle } from './canvas-tools.ts'

const fail = refuseBare('CANVAS_RECEIPT_INVALID')
const UNSAVED = '画布上的修改没有核对成功，请检查画布。'

/** Names the receipt as the saved canvas holds it. */
export const readbackDigestOf = (receipt: ExecutionReceipt): string =>
  digest('assistant-canvas-action-readback-v1', canonicalForm(receipt, fail))

/** What a move was proven with, on the canvas as it is. */
export function readMoved(draft: Parameters<typeof readPreparedResult>[0], request: PreparedCanvasAction) {
  const { outcome, receipt, undoRecovery } = readPreparedResult(draft, request) ?? {}
  // Both callers rely on all parts being there: the result below reads canvasTransaction without a
  // check of its own.
  return outcome === 'verified' && receipt?.canvasTransaction && undoRecovery ? { receipt, undoRecovery } : null
}

/** The one move that needs no model. The user has just asked for it, so a look around in between does not matter. */
export async function carryOutExactMove(tools: CanvasTools, intent: DeterministicMoveIntent): Promise<ActionResult> {
  const { actionId, deltaX, deltaY, executionKey, targetNodeId: node } = intent
  const request = { actionId, executionKey, action: { type: 'v2_move_node', node, deltaX, deltaY } } as const
  await untilIdle(tools)
  // Checked after the wait, since the canvas may have changed meanwhile; no await lies between
  // this and the run.
  tools.assertCurrent()
  const { mutationCount, outcome, visibleBody: summary } = tools.facade.runPreparedAssistantCanvasAction(request)
  // Any other outcome goes on to the proof, even a blocked one that has counted a mutation.
  if (outcome === 'blocked' && mutationCount === 0) return { status: 'failed', mutationCount, summary }

  const proof = await readSaved(tools, (draft) => readMoved(draft, request))
  // The count is 1 although nothing is proven, because the move may stand on the canvas.
  if (!proof) return { status: 'recovery-required', mutationCount: 1, summary: UNSAVED }
  const { receipt, undoRecovery } = proof
  return {
    ...pickMembers(intent, ['actionId', 'executionKey', 'undoTransactionId']),
    status: 'verified',
    mutationCount: 1,
    summary,
    receiptId: receipt.id,
    canvasTransactionId: receipt.canvasTransaction!.transactionId,
    readbackDigest: readbackDigestOf(receipt),
    undoRecovery,
  }
}
