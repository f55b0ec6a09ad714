import type { MoveRecovery } from '#shared/assistant/undo/types.ts'
import { findExecutionReceipt } from '#shared/canvas/assistant/execution-receipt.ts'
import { hashText } from '#shared/canvas/assistant/post-state.ts'
import { identifier } from '#shared/canvas/assistant/readers.ts'
import { verifyReceiptCurrent } from '#shared/canvas/assistant/receipt-check.ts'
import type { AssistantCanvasAction, ExecutionReceipt } from '#shared/canvas/assistant/types.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { orNull } from '#shared/kit/records.ts'
import { commitChange } from '../../gateway/changes/commit-change.ts'
import type { AssistantTurnResult } from '../types.ts'
import { applyToCandidate, type ActionNeeds } from './candidate.ts'
import { isBatchFullyVerified, leavesCanvas } from './batch-runner.ts'
import { commitFailureMessage } from './failure-texts.ts'

/** An action that was planned and agreed to elsewhere. Its nodes are named by their ids. */
export interface PreparedCanvasAction {
  readonly actionId: string
  readonly executionKey: string
  readonly canvasTransactionId?: string
  readonly action: AssistantCanvasAction
  /** Given when the action fits no other state of the canvas: even a pan makes it stale. */
  readonly sceneRevision?: number
}

export interface PreparedActionResult extends AssistantTurnResult {
  readonly outcome: 'verified' | 'blocked'
  /** 1 with "blocked": the canvas was changed, now or earlier, and what came of it cannot be proven. */
  readonly mutationCount: 0 | 1
  /** Why it is blocked, for code: "canvas-revision-changed", "active-gesture", or the gateway's reason. */
  readonly reason?: string
  /** The proof with which a move is undone, also after a reload. */
  readonly undoRecovery?: MoveRecovery
}

/** The longest key that a receipt keeps whole. With another one it would never be found again. */
const MAX_KEY_LENGTH = 160
const INVALID = '这一步的内容不完整，因此没有修改画布。请重新发起。'
const STALE = '画布在这一步准备好之后发生了变化，因此没有修改画布。请重新发起。'
const ALREADY_DONE = '这一步已经完成，没有重复修改画布。'

function refuse(text: string, reason: string, mutationCount: 0 | 1 = 0): PreparedActionResult {
  return { outcome: 'blocked', visibleBody: text, feedback: text, mutationCount, reason, receipt: null }
}

/** What the undo of a move needs to know. After a reload, the place before the move follows from the one after it. */
function recoveryOfMove(
  { actionId, action }: PreparedCanvasAction,
  { canvasTransaction, id: receiptId }: ExecutionReceipt,
  after: CanvasDraft,
  before?: CanvasDraft,
): MoveRecovery | undefined {
  if (action.type !== 'v2_move_node' || !canvasTransaction) return undefined
  const nodeIn = (draft: CanvasDraft | undefined) => draft?.nodes.find(({ id }) => id === action.node)
  const node = nodeIn(after)
  if (!node) return undefined
  const { deltaX, deltaY } = action
  const { x: afterX, y: afterY } = node.position
  const { x: beforeX, y: beforeY } = nodeIn(before)?.position ?? { x: afterX - deltaX, y: afterY - deltaY }
  // Rounding can leave no number that leads back exactly. Then there is no proof to give.
  if (beforeX + deltaX !== afterX || beforeY + deltaY !== afterY) return undefined
  const { baseRevision, nextRevision } = canvasTransaction
  const moved = { targetNodeId: node.id, targetNodeType: node.type, beforeX, beforeY, deltaX, deltaY, afterX, afterY }
  return { actionId, actionType: 'v2_move_node', baseRevision, nextRevision, receiptId, ...moved }
}

function succeed(
  receipt: ExecutionReceipt,
  visibleBody: string,
  mutationCount: 0 | 1,
  undoRecovery: MoveRecovery | undefined,
): PreparedActionResult {
  const { canvasTransaction, verification = null } = receipt
  return {
    outcome: 'verified',
    visibleBody,
    mutationCount,
    receipt,
    verification,
    ...(canvasTransaction && { canvasTransaction }),
    ...(undoRecovery && { undoRecovery }),
  }
}

/** What the canvas proves of an action that was carried out before, also before a reload; undefined for a new one. */
export function readPreparedResult(
  draft: CanvasDraft,
  request: PreparedCanvasAction,
): PreparedActionResult | undefined {
  const receipt = findExecutionReceipt(draft.assistantTaskLedger, request.executionKey)
  if (!receipt) return undefined
  if (receipt.proposalId !== request.actionId) return refuse(INVALID, 'execution-key-mismatch')
  const check = verifyReceiptCurrent(draft, receipt)
  return check.current
    ? succeed(receipt, ALREADY_DONE, 0, recoveryOfMove(request, receipt, draft))
    : { ...refuse(check.summary, `receipt-${check.reason}`, receipt.canvasTransaction ? 1 : 0), receipt }
}

/**
 * Carries out one action that changes the canvas, as one step of the user's undo. The user has agreed to it already, so
 * neither the words of a message nor the assistant's mode are asked again.
 */
export function runPreparedCanvasAction(needs: ActionNeeds, request: PreparedCanvasAction): PreparedActionResult {
  const { host } = needs
  const { action, actionId, canvasTransactionId, executionKey, sceneRevision } = request
  const commit = host.commitAuthorizedSceneDraft
  const isNamed = [actionId, executionKey].every((id) => identifier(id, MAX_KEY_LENGTH) !== undefined)
  if (!commit || !isNamed || leavesCanvas(action) || action.type === 'v2_select_node') {
    return refuse(INVALID, 'prepared-action-invalid')
  }

  const before = host.prepareDraft?.() ?? host.getDraft()
  const earlier = readPreparedResult(before, request)
  if (earlier) return earlier
  const shown = orNull(() => host.getAssistantContextSource?.()?.projection.sceneRevision)
  if (sceneRevision !== undefined && shown !== sceneRevision) {
    return refuse(STALE, 'canvas-revision-changed')
  }

  const { draft: afterDraft, result } = applyToCandidate(needs, before, [action], '')
  const [summary = INVALID] = result.summaries
  if (!result.updated || !isBatchFullyVerified([action], result)) return refuse(summary, 'action-not-applied')
  const committed = commitChange(commit, {
    actionId,
    executionKey,
    canvasTransactionId: canvasTransactionId ?? `canvas-v3:assistant:${hashText(executionKey)}`,
    actionTypes: [action.type],
    beforeDraft: before,
    afterDraft,
    targets: result.verifications.flatMap(({ targetIds = [] }) => targetIds),
    createdTargets: result.createdNodes.map(({ id }) => id),
    summary,
    confirmationGranted: true,
    requiresConfirmation: false,
  })
  if (committed.status === 'committed') {
    const receipt = findExecutionReceipt(committed.draft.assistantTaskLedger, executionKey)
    if (receipt?.canvasTransaction) {
      return succeed(receipt, summary, 1, recoveryOfMove(request, receipt, committed.draft, before))
    }
    return refuse(commitFailureMessage('committed-sync-failed'), 'receipt-missing', 1)
  }
  const reason = 'reason' in committed ? committed.reason : committed.status
  return refuse(commitFailureMessage(committed.status), reason, committed.status === 'committed-sync-failed' ? 1 : 0)
}
