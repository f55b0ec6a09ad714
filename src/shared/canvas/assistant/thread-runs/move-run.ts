/*
 * Reads the fields that belong to a move run and refuses a set whose parts contradict each other.
 * The order is fixed because later parts are held against earlier ones: the context gives the
 * target, the target settles what the action may say, and action and context together give the
 * digest that the confirmation must carry. Receipt and verification are then compared with the
 * action and the target, and the run's status is judged last, over parts already read. Values that
 * can be derived are worked out again rather than taken over, and a mismatch throws a reason code.
 */
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { moveActionDigest, moveContextDigest } from './run-digests.ts'
import { because, count, demand, id, nodeId, number, oneOf, optionalFields, record, time } from './run-fields.ts'
import type {
  MoveAction,
  MoveConfirmation,
  MoveReceiptRef,
  MoveTarget,
  MoveUndo,
  MoveVerification,
  RunContext,
  StoredRunStatus,
} from './types.ts'

// The one change that the page can make without a model: the selected text node goes 40 px to the right.

const DISTANCE = 40

function readContext(value: unknown, scope: RunScope): RunContext & { readonly target: MoveTarget } {
  const fail = because('context-invalid')
  const context = record(value, 'context-invalid')
  const stored = record(context.target, 'context-invalid')
  const target: MoveTarget = {
    nodeId: nodeId(stored.nodeId, fail),
    nodeType: oneOf(stored.nodeType, ['tessary-v2-basic-text'], fail),
    beforeX: number(stored.beforeX, fail),
    beforeY: number(stored.beforeY, fail),
  }
  const selected = context.selectedNodeIds
  // The selection has to be the target node and nothing else, so a second selected node is refused
  // even if the target is among them.
  const isBound =
    context.workflowScopeKey === scope.workflowScopeKey &&
    Array.isArray(selected) &&
    selected.length === 1 &&
    selected[0] === target.nodeId
  demand(isBound, 'context-binding-invalid')
  // Worked out anew from the scope and the stored target, so a target changed after its digest was
  // made no longer fits: a digest made for beforeX 10 fails once the stored beforeX is 11.
  const contextDigest = moveContextDigest(scope, target)
  demand(context.contextDigest === contextDigest, 'context-digest-invalid')
  return {
    workflowScopeKey: scope.workflowScopeKey,
    capturedAt: time(context.capturedAt, fail),
    selectedNodeIds: [target.nodeId],
    contextDigest,
    target,
  }
}

function readAction(value: unknown, target: MoveTarget): MoveAction {
  const fail = because('action-invalid')
  const action = record(value, 'action-invalid')
  const { planRevision } = optionalFields(action, { planRevision: (each, refuse) => count(each, 1, refuse) }, () =>
    because('action-plan-invalid')(),
  )
  // With a fixed distance the end position follows from the target: beforeX 10 and beforeY 20
  // demand expectedAfterX 50 and expectedAfterY 20. The comparison is exact, so whoever writes the
  // action has to do the same addition.
  const isBound =
    action.actionType === 'v2_move_node' &&
    action.deltaX === DISTANCE &&
    action.deltaY === 0 &&
    action.risk === 'low-risk-organize' &&
    action.targetNodeId === target.nodeId &&
    action.expectedAfterX === target.beforeX + DISTANCE &&
    action.expectedAfterY === target.beforeY
  demand(isBound, 'action-binding-invalid')
  return {
    actionId: id(action.actionId, fail),
    actionType: 'v2_move_node',
    deltaX: DISTANCE,
    deltaY: 0,
    risk: 'low-risk-organize',
    targetNodeId: target.nodeId,
    expectedAfterX: target.beforeX + DISTANCE,
    expectedAfterY: target.beforeY,
    executionKey: id(action.executionKey, fail),
    ...(planRevision !== undefined && { planRevision }),
    state: oneOf(
      action.state,
      ['prepared', 'authorized', 'dispatching', 'committed', 'verified', 'blocked'] as const,
      fail,
    ),
  }
}

function readConfirmation(value: unknown, scope: RunScope, action: MoveAction, context: RunContext): MoveConfirmation {
  const fail = because('confirmation-invalid')
  const confirmation = record(value, 'confirmation-invalid')
  const mode = oneOf(confirmation.mode, ['ask-each-step', 'low-risk-auto'] as const, fail)
  const status = oneOf(
    confirmation.status,
    ['pending', 'consumed', 'expired', 'not-required', 'rejected'] as const,
    fail,
  )
  const actionDigest = moveActionDigest(scope, action.actionId, context)
  // Comparing the two booleans ties them both ways: low-risk-auto demands not-required, and
  // ask-each-step refuses it.
  const isBound =
    confirmation.actionDigest === actionDigest && (status === 'not-required') === (mode === 'low-risk-auto')
  demand(isBound, 'confirmation-binding-invalid')
  // Two absent revisions also match; a revision on just one of the two sides is refused.
  demand(confirmation.planRevision === action.planRevision, 'confirmation-plan-invalid')
  return {
    confirmationId: id(confirmation.confirmationId, fail),
    mode,
    status,
    actionDigest,
    ...(action.planRevision !== undefined && { planRevision: action.planRevision }),
    ...optionalFields(confirmation, { consumedAt: time, decidedAt: time, reasonCode: id }, fail),
  }
}

function readReceiptRef(value: unknown, executionKey: string): MoveReceiptRef {
  const fail = because('receipt-invalid')
  const receipt = record(value, 'receipt-invalid')
  demand(receipt.status === 'verified' && receipt.executionKey === executionKey, 'receipt-invalid')
  const baseRevision = count(receipt.baseRevision, 0, because('receipt-revision-invalid'))
  // A receipt covers one step of the canvas revision: baseRevision 7 demands nextRevision 8. Zero
  // is the lowest base.
  demand(receipt.nextRevision === baseRevision + 1, 'receipt-revision-invalid')
  return {
    status: 'verified',
    executionKey,
    receiptId: id(receipt.receiptId, fail),
    canvasTransactionId: id(receipt.canvasTransactionId, fail),
    baseRevision,
    nextRevision: baseRevision + 1,
  }
}

function readVerification(value: unknown, action: MoveAction, target: MoveTarget): MoveVerification {
  const fail = because('verification-invalid')
  const verification = record(value, 'verification-invalid')
  const status = oneOf(verification.status, ['verified', 'failed'] as const, fail)
  const [afterX, afterY] = [number(verification.afterX, fail), number(verification.afterY, fail)]
  // The deltas come from where the node was found, not from the action. A node that went from 10
  // to 50 gives 40, and the stored delta must equal that exactly.
  const [deltaX, deltaY] = [afterX - target.beforeX, afterY - target.beforeY]
  const isBound =
    verification.nodeId === target.nodeId &&
    verification.beforeX === target.beforeX &&
    verification.beforeY === target.beforeY &&
    verification.deltaX === deltaX &&
    verification.deltaY === deltaY
  // Only a verified result has to end at the expected place. A failed one may carry another end
  // position, but its node, start and deltas must still agree with the target.
  const arrived = afterX === action.expectedAfterX && afterY === action.expectedAfterY
  demand(isBound && (status === 'failed' || arrived), 'verification-binding-invalid')
  return {
    status,
    nodeId: target.nodeId,
    beforeX: target.beforeX,
    beforeY: target.beforeY,
    afterX,
    afterY,
    deltaX,
    deltaY,
    reasonCode: id(verification.reasonCode, fail),
    verifiedAt: time(verification.verifiedAt, fail),
  }
}

/**
 * The status is required; the other members are checked only when they are there.
 */
function readUndo(value: unknown): MoveUndo {
  const fail = because('undo-invalid')
  const undo = record(value, 'undo-invalid')
  return {
    status: oneOf(undo.status, ['available', 'requested', 'verified', 'failed', 'expired'] as const, fail),
    ...optionalFields(
      undo,
      {
        readbackX: number,
        readbackY: number,
        reasonCode: id,
        requestedAt: time,
        settledAt: time,
        undoTransactionId: id,
      },
      fail,
    ),
  }
}

/** Which confirmation and which state of the action go with a run's status. */
function assertStatus(
  status: StoredRunStatus,
  action: MoveAction,
  confirmation: MoveConfirmation,
  { receiptRef, verification, undo }: { receiptRef?: unknown; verification?: MoveVerification; undo?: unknown },
): void {
  const isPrepared = action.state === 'prepared'
  // readConfirmation lets not-required go with low-risk-auto alone, so consumed here means a
  // confirmation in ask-each-step mode.
  const isAuthorized = confirmation.status === 'consumed' || confirmation.status === 'not-required'
  if (status === 'waiting-confirmation') {
    demand(confirmation.status === 'pending' && isPrepared, 'waiting-run-invalid')
  }
  // Through that same pairing, a created run is one in low-risk-auto mode; a pending confirmation
  // belongs to waiting-confirmation.
  if (status === 'created') demand(confirmation.status === 'not-required' && isPrepared, 'created-run-invalid')
  if (status === 'executing' || status === 'verifying') demand(isAuthorized, 'authorized-run-invalid')
  // An executing run needs no receipt yet. A verifying one does, since its action must already be
  // committed.
  if (status === 'verifying') demand(receiptRef && action.state === 'committed', 'verifying-run-invalid')
  if (status === 'succeeded') {
    // A verified verification has already been held to the expected end position, so success rests
    // on that as well as on the receipt and the action's state.
    const isProven = receiptRef && verification?.status === 'verified' && action.state === 'verified'
    demand(isProven && undo, 'success-run-invalid')
  }
  // With the demand above this ties undo to success both ways: a succeeded run must have an undo
  // record, and a run in another status must not.
  demand(!undo || status === 'succeeded', 'undo-terminal-invalid')
}

export function readMoveFields(run: UnknownRecord, scope: RunScope, status: StoredRunStatus) {
  // validateStoredRun reads a plan and a question before it looks at the kind, and copies them
  // into its result. Without this line a well-formed plan would pass through on a move run.
  demand(run.plan === undefined && run.clarification === undefined, 'direct-run-plan-invalid')
  const context = readContext(run.context, scope)
  const action = readAction(run.action, context.target)
  const confirmation = readConfirmation(run.confirmation, scope, action, context)
  // Each of the three may be absent at this point; assertStatus decides which of them the status
  // calls for.
  const results = optionalFields(
    run,
    {
      receiptRef: (value) => readReceiptRef(value, action.executionKey),
      verification: (value) => readVerification(value, action, context.target),
      undo: readUndo,
    },
    because('run-invalid'),
  )
  assertStatus(status, action, confirmation, results)
  return { context, action, confirmation, ...results }
}
