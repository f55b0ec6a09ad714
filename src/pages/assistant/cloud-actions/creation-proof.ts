/*
 * Finds a node made by an assistant action in a draft and derives from it the evidence that it was
 * made and the data needed to undo it. proveCreation builds on readCreation and yields null
 * whenever that finds no creation that still stands. Both only read the draft, so they can be
 * repeated on a later one.
 */
import { canonicalForm } from '#shared/assistant/plans/canonical-form.ts'
import { canvasV3AssistantCreatedNodeDigestV1 } from '#shared/assistant/plans/created-node-digest.ts'
import { type CreationIdentity, findCreation } from '#shared/assistant/plans/creation-readback.ts'
import type { CreateNodeRecovery } from '#shared/assistant/undo/types.ts'
import { verifyReceiptCurrent } from '#shared/canvas/assistant/receipt-check.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { refuseBare } from '#shared/kit/records.ts'
import { pickMembers, type UnknownRecord } from '#shared/kit/values.ts'

const fail = refuseBare('CANVAS_CREATION_UNPROVEN')

export interface CreationIntent extends CreationIdentity {
  readonly intentDigest: string
  readonly canvasTransactionId: string
  readonly undoTransactionId: string
}

/** A node that still stands as it was made, and how it is taken back. */
export function readCreation(draft: CanvasDraft, intent: CreationIdentity) {
  const { node, receipt } = findCreation(draft, intent) ?? {}
  // The receipt must still match the draft: a node changed since in a way the check notices yields
  // no proof, even though it exists.
  if (!node || !receipt?.canvasTransaction || !verifyReceiptCurrent(draft, receipt).current) return null
  const { baseRevision, nextRevision } = receipt.canvasTransaction
  const undoRecovery: CreateNodeRecovery = {
    schema: 'assistant-create-node-recovery-v1',
    actionId: intent.actionId,
    actionType: 'v2_create_node',
    baseRevision,
    nextRevision,
    postStateDigest: canvasV3AssistantCreatedNodeDigestV1(node),
    receiptId: receipt.id,
    targetNodeId: node.id,
    targetNodeType: node.type,
  }
  return { node, receipt, undoRecovery }
}

/**
 * Both kinds share one report shape and differ in the name of the data digest and its domain. A
 * table, for example, reports tableDataDigest where a plain node reports dataDigest.
 */
const KINDS = {
  create: { dataField: 'dataDigest', dataDomain: 'assistant-provider-canvas-create-data-v2' },
  table: { dataField: 'tableDataDigest', dataDomain: 'assistant-provider-canvas-table-data-v2' },
} as const

/**
 * The facts of a new node for the main process, which looks for them in the saved file. The model has to look at the canvas
 * again in any case, so the user may pan and select meanwhile.
 */
export function proveCreation(
  draft: CanvasDraft,
  intent: CreationIntent,
  kind: keyof typeof KINDS,
): UnknownRecord | null {
  const creation = readCreation(draft, intent)
  // Width and height of the frame are read from the style, so a node without one cannot be proven.
  if (!creation?.node.style) return null
  const { node, undoRecovery } = creation
  const { baseRevision, nextRevision, postStateDigest, receiptId } = undoRecovery
  const { dataDomain, dataField } = KINDS[kind]
  const ids = { receiptId, ...pickMembers(intent, ['canvasTransactionId', 'undoTransactionId']) }
  // The frame is flat: position x 10, y 20 and style width 300, height 200 give { x: 10, y: 20,
  // width: 300, height: 200 }, and other style members are left out.
  const createdNodeEvidence = {
    nodeIdentity: node.id,
    nodeType: node.type,
    [dataField]: digest(dataDomain, canonicalForm(node.data, fail)),
    frame: { ...pickMembers(node.position, ['x', 'y']), ...pickMembers(node.style!, ['width', 'height']) },
    nodeDigest: postStateDigest,
  }
  // This object is not sent, only its digest. It binds the evidence to the action, execution key
  // and intent, so changing its members changes readbackDigest for the receiver.
  const readback = {
    ...pickMembers(intent, ['actionId', 'executionKey', 'intentDigest']),
    ...ids,
    createdNodeEvidence,
    baseRevision,
    nextRevision,
  }
  return {
    ...ids,
    undoRecovery,
    createdNodeEvidence,
    continuationState: 'reread-required',
    readbackDigest: digest(`assistant-provider-canvas-${kind}-recovered-readback-v2`, readback),
  }
}
