import { DIGEST_PORTS, keyOf } from '#shared/assistant/plans/plan-checks.ts'
import { isNodeAsCreated } from '#shared/assistant/plans/created-node-digest.ts'
import { createAssistantCanvasMutationUndoV1 } from '#shared/assistant/plans/mutation-undo.ts'
import { draftAsCommitted } from '#shared/assistant/plans/object-changes.ts'
import type { MutationKind, MutationUndoReference } from '#shared/assistant/plans/types.ts'
import { movedNodesOf } from '#shared/assistant/undo/net-changes.ts'
import { cleanAssistantRuntimeUndoRecoveryProofV1 } from '#shared/assistant/undo/recovery-proofs.ts'
import type { CreateNodeRecovery, StepRecovery, TaskUndoStep } from '#shared/assistant/undo/types.ts'
import { verifyReceiptCurrent } from '#shared/canvas/assistant/receipt-check.ts'
import type { ExecutionReceipt } from '#shared/canvas/assistant/types.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, compareTexts } from '#shared/kit/values.ts'
import type { UndoIdentity } from '../types.ts'

// A step of the assistant is undone only while its receipt and the canvas prove that it still stands as it was made.

const mutationUndo = createAssistantCanvasMutationUndoV1(DIGEST_PORTS)

/** Newest first; null for a record that is not sound or that another undo request names. */
export function readUndoRecoverySteps(record: unknown, identity: UndoIdentity): readonly TaskUndoStep[] | null {
  const recovery = orNull(() => cleanAssistantRuntimeUndoRecoveryProofV1(record, () => {}))
  if (!recovery) return null
  if (recovery.schema !== 'assistant-task-canvas-recovery-v1') {
    return [{ ...identity, actionId: recovery.actionId, recovery }]
  }
  const newest = recovery.steps[0]!
  const isNewest = (['canvasTransactionId', 'executionKey', 'undoTransactionId'] as const).every(
    (key) => newest[key] === identity[key],
  )
  return isNewest ? recovery.steps : null
}

export type RevertedStep =
  | { readonly status: 'reverted'; readonly draft: CanvasDraft }
  | { readonly status: 'execution-key-mismatch' | 'transaction-not-found' | 'history-stale' }

/** The draft without the step. */
export function revertStep(draft: CanvasDraft, step: TaskUndoStep): RevertedStep {
  const { recovery } = step
  const receipt = (draft.assistantTaskLedger?.executionReceipts ?? []).find(
    ({ id, proposalId }) => id === recovery.receiptId && proposalId === step.actionId,
  )
  if (!receipt) return { status: 'transaction-not-found' }
  if (receipt.executionKey !== step.executionKey) return { status: 'execution-key-mismatch' }
  if (!isBoundTo(receipt, step)) return { status: 'transaction-not-found' }

  const reverted =
    recovery.schema === 'assistant-mutation-undo-recovery-v1'
      ? // A group that only followed the size of a member stands in no record. It follows the member back.
        orNull(() => draftAsCommitted(draft, mutationUndo.reverse(draft, { ...step, recovery }), true))
      : verifyReceiptCurrent(draft, receipt).current
        ? revertNodes(draft, recovery)
        : null
  return reverted ? { status: 'reverted', draft: reverted } : { status: 'history-stale' }
}

const MOVE_TYPES: readonly string[] = ['v2_move_node', 'v2_arrange_canvas']
const isOnly = (list: readonly string[] | undefined, item: string) => list?.length === 1 && list[0] === item

function isBoundTo(receipt: ExecutionReceipt, { canvasTransactionId, executionKey, recovery }: TaskUndoStep): boolean {
  const { canvasTransaction: transaction, executedActionTypes, expectedActionTypes, verification } = receipt
  const isOfTransaction =
    receipt.status === 'verified' &&
    verification?.status === 'verified' &&
    transaction?.transactionId === canvasTransactionId &&
    transaction.executionKey === executionKey &&
    // The user may have looked around between the plan and its commit, which raises the revision.
    transaction.baseRevision >= recovery.baseRevision &&
    transaction.nextRevision === transaction.baseRevision + 1
  if (!isOfTransaction || recovery.schema === 'assistant-mutation-undo-recovery-v1') return isOfTransaction

  const { changedTargets, createdTargets, mutationCount } = verification
  const actionTypes = [executedActionTypes, expectedActionTypes, verification.actionTypes]
  if (recovery.schema === 'assistant-create-node-recovery-v1') {
    const targets = [changedTargets, createdTargets]
    return (
      mutationCount === 1 &&
      actionTypes.every((types) => isOnly(types, 'v2_create_node')) &&
      targets.every((ids) => isOnly(ids, recovery.targetNodeId))
    )
  }
  const nodes = movedNodesOf(recovery)
  return (
    mutationCount === nodes.length &&
    changedTargets.length === nodes.length &&
    createdTargets.length === 0 &&
    nodes.every(({ targetNodeId }) => changedTargets.includes(targetNodeId)) &&
    actionTypes.every((types) => types.length > 0 && types.every((type) => MOVE_TYPES.includes(type)))
  )
}

type NodeRecovery = Exclude<StepRecovery, MutationUndoReference>

function revertNodes(draft: CanvasDraft, recovery: NodeRecovery): CanvasDraft | null {
  if (recovery.schema === 'assistant-create-node-recovery-v1') return withoutCreatedNode(draft, recovery)
  const moved = new Map(movedNodesOf(recovery).map((node) => [node.targetNodeId, node]))
  let stillThere = 0
  const nodes = draft.nodes.map((node) => {
    const move = moved.get(node.id)
    const isThere =
      node.type === move?.targetNodeType && node.position.x === move.afterX && node.position.y === move.afterY
    if (!isThere) return node
    stillThere += 1
    return { ...node, position: { x: move.beforeX, y: move.beforeY } }
  })
  return stillThere === moved.size ? { ...draft, nodes } : null
}

function withoutCreatedNode(draft: CanvasDraft, recovery: CreateNodeRecovery): CanvasDraft | null {
  const { postStateDigest, targetNodeId, targetNodeType } = recovery
  const node = draft.nodes.find(({ id }) => id === targetNodeId)
  const isUsed =
    draft.edges.some(({ source, target }) => source === targetNodeId || target === targetNodeId) ||
    draft.groups.some(({ nodeIds }) => nodeIds.includes(targetNodeId))
  if (node?.type !== targetNodeType || isUsed) return null
  if (!isNodeAsCreated(node, postStateDigest)) return null
  return { ...draft, nodes: draft.nodes.filter((each) => each !== node) }
}

interface ExpectedFact {
  readonly kind: MutationKind
  readonly id: string
  readonly object: object | null
}

export interface FinalFact {
  readonly kind: MutationKind
  readonly id: string
  /** Null for what is gone. */
  readonly digest: string | null
}

/** The frame of a group follows from its members: an older step may have resized one without naming the group. */
function withoutFrame(kind: MutationKind, object: object | null): object | null {
  if (kind !== 'group' || !object) return object
  const { bounds: _frame, ...facts } = asRecord(object)
  return facts
}

/** What the steps touched, as it stands now. Throws unless that is how it stood before the oldest of them. */
export function collectUndoFinalFacts(draft: CanvasDraft, steps: readonly TaskUndoStep[]): readonly FinalFact[] {
  const expected = new Map<string, ExpectedFact>()
  const expect = (fact: ExpectedFact) => expected.set(keyOf(fact), fact)
  for (const step of steps) {
    const { recovery } = step
    if (recovery.schema === 'assistant-mutation-undo-recovery-v1') {
      const { changes } = mutationUndo.readRecord(draft, { ...step, recovery })
      for (const { kind, id, before } of changes) expect({ kind, id, object: before })
    } else if (recovery.schema === 'assistant-create-node-recovery-v1') {
      expect({ kind: 'node', id: recovery.targetNodeId, object: null })
    } else {
      for (const { beforeX: x, beforeY: y, targetNodeId: id, targetNodeType } of movedNodesOf(recovery)) {
        const known = expected.get(keyOf({ kind: 'node', id }))
        const node = known ? known.object : mutationUndo.fact(draft, 'node', id)
        if (node && asRecord(node).type !== targetNodeType) throw new Error('move undo target changed')
        // A node that is gone was made by an older step, which says so further on in this walk.
        expect({ kind: 'node', id, object: { ...node, position: { x, y } } })
      }
    }
  }
  return [...expected.values()]
    .map(({ kind, id, object }) => {
      const now = mutationUndo.fact(draft, kind, id)
      const [current, before] = [now, object].map((each) => mutationUndo.hash(kind, withoutFrame(kind, each)))
      if (current !== before) throw new Error('undo final fact changed')
      return { kind, id, digest: mutationUndo.hash(kind, now) }
    })
    .sort((a, b) => compareTexts(keyOf(a), keyOf(b)))
}
