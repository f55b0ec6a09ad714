/*
 * Takes the page's report on a move or layout it carried out and closes the run accordingly. The
 * prepared intent is read back from the journal, and the run must have been granted and still be
 * open. A verified result has to match that intent in its ids, its proof and its number of changes
 * before a reference is stored and the run succeeds. Any other accepted result ends as failed or,
 * if the canvas may have changed, as recovery-required.
 */
import type { ActionResult } from '#shared/bridge/assistant-runtime.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { movedNodesOf } from '#shared/assistant/undo/net-changes.ts'
import { cleanAssistantRuntimeUndoRecoveryProofV1 } from '#shared/assistant/undo/recovery-proofs.ts'
import type { MovedNode, UndoRecovery } from '#shared/assistant/undo/types.ts'
import { cleanExecutionReference } from '../../records/runs/clean-execution.ts'
import type { ExecutionReference } from '../../records/runs/types.ts'
import { type ActionContext, actionText, failAction } from './action-context.ts'
import { findPendingIntent } from './action-decisions.ts'
import type { PreparedIntent } from './prepared-actions.ts'
import type { VerifiedExecutions } from './verified-executions.ts'

/**
 * A run that still waits for confirmation is not among these, so a report cannot overtake the
 * user's decision.
 */
const OPEN = ['executing', 'verifying'] as const

export interface ActionResultInput {
  readonly scope: RunScope
  readonly authorizationId: string
  readonly result: ActionResult
}

export type ReportedStatus = 'succeeded' | 'failed' | 'recovery-required'

const refuse = (text: string): never => failAction('RESULT_INVALID', text)

/** What the page did not prove may still have changed the canvas. */
export function unverifiedStatus(status: string, mutationCount: number, onInvalid: () => never) {
  // Values other than these two are refused, among them canceled or a misspelled status.
  if (status !== 'failed' && status !== 'recovery-required') return onInvalid()
  // A failure with no changes stays failed. A failure that reports 2 changes becomes
  // recovery-required, because part of the action may be on the canvas.
  return status === 'recovery-required' || mutationCount > 0 ? 'recovery-required' : 'failed'
}

/**
 * The offsets must be equal, without tolerance: a planned move by 40 and 0 is not met by 41 and 0.
 * For a layout, the node is looked up among the planned moves.
 */
function isAsPlanned(intent: PreparedIntent, node: MovedNode): boolean {
  const isSame = (deltaX: number, deltaY: number) => node.deltaX === deltaX && node.deltaY === deltaY
  return intent.schema === 'assistant-deterministic-move-intent-v1'
    ? node.targetNodeId === intent.targetNodeId && isSame(intent.deltaX, intent.deltaY)
    : intent.moves.some((move) => move.node === node.targetNodeId && isSame(move.deltaX, move.deltaY))
}

/**
 * The proof of a move has no schema, and that of a layout must have its own, so one kind cannot
 * vouch for the other. An empty list stands for a mismatch, and one node off the plan empties it.
 */
function movedBy(intent: PreparedIntent, proof: UndoRecovery): readonly MovedNode[] {
  const isOfIntent =
    proof.schema ===
    (intent.schema === 'assistant-deterministic-move-intent-v1' ? undefined : 'assistant-selected-layout-recovery-v1')
  if (!isOfIntent || (proof.schema && proof.schema !== 'assistant-selected-layout-recovery-v1')) return []
  const nodes = movedNodesOf(proof)
  return nodes.every((node) => isAsPlanned(intent, node)) ? nodes : []
}

function readReference(intent: PreparedIntent, result: ActionResult): ExecutionReference {
  const mismatch = () => refuse('verified action result does not match the prepared action')
  const { actionId, executionKey, undoTransactionId } = intent
  // These come from the page and are compared or checked below; the ids above come from the
  // journaled intent. The canvas transaction is compared just when the intent fixed one in
  // advance, but it must be present in either case.
  const { receiptId, readbackDigest, canvasTransactionId, mutationCount } = result
  const isOfIntent =
    result.actionId === actionId &&
    result.executionKey === executionKey &&
    result.undoTransactionId === undoTransactionId &&
    (!('canvasTransactionId' in intent) || canvasTransactionId === intent.canvasTransactionId)
  if (!isOfIntent || !receiptId || !canvasTransactionId || !matches(readbackDigest, HEX64_PATTERN)) return mismatch()
  // The proof is cleaned before its moves are read, and a malformed one is refused as an invalid
  // result.
  const undoRecovery = cleanAssistantRuntimeUndoRecoveryProofV1(result.undoRecovery, refuse)
  const moved = movedBy(intent, undoRecovery)
  // Three moved nodes need a mutationCount of 3. The separate test for zero matters: an empty list
  // would otherwise agree with a reported count of 0.
  if (moved.length === 0 || moved.length !== mutationCount) return mismatch()
  return cleanExecutionReference({
    owner: 'canvas-action',
    actionId,
    executionKey,
    receiptId,
    readbackDigest,
    canvasTransactionId,
    undoTransactionId,
    undoRecovery,
    state: 'verified',
  })
}

/** The page's report of a move or a layout that it was given to carry out. */
export function createActionResults(context: ActionContext, executions: Pick<VerifiedExecutions, 'note'>) {
  const { runStore, endWith } = context
  return {
    async reportActionResult({ result, authorizationId, ...input }: ActionResultInput) {
      const { scope, intent, kind, later } = await findPendingIntent(context, input.scope, authorizationId)
      const isMove = intent.schema === 'assistant-deterministic-move-intent-v1'
      if (!isMove && intent.schema !== 'assistant-selected-layout-intent-v1') {
        return refuse('action result does not belong to this run')
      }
      // An intent found in an authorization event is granted by that event itself. One found in a
      // confirmation request needs an approval further on in the journal.
      const isGranted =
        kind === 'authorization-recorded' || later.some((event) => event.kind === 'confirmation-approved')
      const run = await runStore.getRun({ scope })
      if (!isGranted || !run || run.terminal || !isOneOf(run.status, OPEN)) {
        return refuse('action run cannot accept a result')
      }
      // Checked before any write, so that an unusable summary leaves the run open and unchanged.
      const summary = actionText(result.summary, 'action result summary', 4_000)
      if (result.status !== 'verified') {
        const onInvalid = () => refuse('action result status is invalid')
        // The page's word is not taken as the final status; the number of changes can turn failed
        // into recovery-required.
        const status = unverifiedStatus(result.status, result.mutationCount, onInvalid)
        await endWith(scope, { summary, status, reasonCode: `canvas-action-${status}` })
        return Object.freeze({ status })
      }
      // Throws on a mismatch, before anything is noted or stored; the run then stays open.
      const reference = readReference(intent, result)
      executions.note(reference)
      // The cursor is the one from the check above, as nothing in between has written to the run.
      await runStore.addExecutionReference({ expected: run.cursor, scope, reference })
      // Comes after the reference, since settling makes the run terminal.
      await endWith(scope, { summary, status: 'succeeded', reasonCode: 'canvas-action-verified' })
      return Object.freeze({ status: 'succeeded' })
    },
  }
}
