/*
 * Turns a page's report of a created node into a proof, or fails. Basic and table plans share the
 * path; the options supply the node type, the check of the node's evidence and the word that keeps
 * their digests apart. The checks build on each other: the receipt id is needed for the undo
 * proof, whose revisions are then needed for the context of the canvas and for the digest. The
 * reported digest is compared last, with one computed from the checked values.
 */
import {
  cleanAssistantProviderCanvasCreationContextRecordV1 as cleanContext,
  type CreationContext,
  isNextCreationContext,
} from '#shared/assistant/formats/creation-context.ts'
import { cleanAssistantRuntimeUndoRecoveryProofV1 } from '#shared/assistant/undo/recovery-proofs.ts'
import type { CreateNodeRecovery } from '#shared/assistant/undo/types.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import type { Fail } from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { BasicPlan } from '../plans/basic-plan.ts'
import type { TablePlan } from '../plans/table-plan.ts'
import { exact, LOCAL_ID, safeId } from '../schema/fields.ts'

// A verified creation names one transaction of its call, the planned node and a canvas that has moved on by one step. One
// digest binds all of it. That the canvas was saved is for the saved file to prove.

export type CreationPlan = BasicPlan | TablePlan

export interface Frame {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export interface CreatedNodeEvidence {
  readonly nodeIdentity: string
  readonly nodeType: string
  readonly frame: Frame
  readonly nodeDigest: string
  /**
   * Which of the two optional digests is present is up to the evidenceFor that built the evidence.
   */
  readonly dataDigest?: string
  readonly tableDataDigest?: string
}

export interface CreationProof {
  readonly receiptId: string
  readonly canvasTransactionId: string
  readonly undoTransactionId: string
  readonly undoRecovery: CreateNodeRecovery
  /**
   * A proof holds either this context or the state reread-required, never both and never neither.
   */
  readonly continuationContext?: CreationContext
  readonly continuationState?: 'reread-required'
  readonly createdNodeEvidence: CreatedNodeEvidence
  readonly readbackDigest: string
}

export interface CreationProofOptions<Intent> {
  readonly nodeType: string
  /**
   * Becomes part of the digest label, so the readback of a basic node cannot pass for that of a
   * table.
   */
  readonly domain: 'create' | 'table'
  readonly evidenceFor: (evidence: unknown, intent: Intent, undo: CreateNodeRecovery) => CreatedNodeEvidence
  readonly fail: Fail
}

const FRAME_KEYS = ['x', 'y', 'width', 'height'] as const

export function cleanFrame(value: unknown, fail: Fail): Frame {
  const frame = exact(value, FRAME_KEYS, [], 'created node frame') as unknown as Frame
  // Strings, NaN and infinities fail the finite test. A position may be zero or negative, while a
  // width or height of 0 is refused.
  const isFrame = FRAME_KEYS.every((key) => Number.isFinite(frame[key])) && frame.width > 0 && frame.height > 0
  return isFrame ? frame : fail('frame of the created node is invalid')
}

type Intent = CreationPlan['primitiveIntent']

/**
 * Ties the undo proof to the action, receipt and node of this creation. The canvas may have moved
 * on since the plan: planned at revision 4, a base of 4 or 6 is accepted and 3 is not.
 */
function cleanUndo(
  value: unknown,
  receiptId: string,
  { actionId, binding, nodeIdentity }: Intent,
  { fail, nodeType }: Pick<CreationProofOptions<never>, 'fail' | 'nodeType'>,
): CreateNodeRecovery {
  const undo = cleanAssistantRuntimeUndoRecoveryProofV1(value, fail) as CreateNodeRecovery
  const isOfCreation =
    undo.schema === 'assistant-create-node-recovery-v1' &&
    undo.actionId === actionId &&
    undo.receiptId === receiptId &&
    undo.targetNodeId === nodeIdentity &&
    undo.targetNodeType === nodeType &&
    undo.baseRevision >= binding.sceneRevision
  return isOfCreation ? undo : fail('undo proof belongs to another creation')
}

/** The idle canvas after the creation, and after nothing else. */
function cleanNextContext(value: unknown, before: CreationContext, nextRevision: number, fail: Fail): CreationContext {
  const after = cleanContext(value)
  // The reported canvas has to agree with two sources: one content step after the planned context,
  // and the very revision that the undo proof names as next.
  const follows = isNextCreationContext(before, after, { contentSteps: 1 }) && after.sceneRevision === nextRevision
  return follows ? after : fail('canvas has not moved on by this creation alone')
}

export function cleanAssistantProviderCanvasCreationProofV2<Given extends Intent>(
  report: UnknownRecord,
  intent: Given,
  options: CreationProofOptions<Given>,
): CreationProof {
  const { domain, evidenceFor, fail } = options
  const { actionId, canvasTransactionId, executionKey, intentDigest, undoTransactionId } = intent
  const isOwn =
    report.mutationCount === 1 &&
    report.canvasTransactionId === canvasTransactionId &&
    report.undoTransactionId === undoTransactionId
  if (!isOwn) fail('verified creation has another transaction')
  const receiptId = safeId(report.receiptId, LOCAL_ID, 'creation receipt id')
  const undoRecovery = cleanUndo(report.undoRecovery, receiptId, intent, options)
  const { baseRevision, nextRevision } = undoRecovery

  const { continuationContext: context, continuationState: state } = report
  const isRecovered = state === 'reread-required'
  // A recovered report must leave the context out; any other must have a context and no state at
  // all. Both together, neither, or an unknown state are refused.
  if (isRecovered ? context !== undefined : state !== undefined || context === undefined) {
    fail('creation needs exactly one continuation')
  }
  const after = isRecovered ? undefined : cleanNextContext(context, intent.binding, nextRevision, fail)
  const createdNodeEvidence = evidenceFor(report.createdNodeEvidence, intent, undoRecovery)
  const facts = { receiptId, canvasTransactionId, undoTransactionId, createdNodeEvidence }
  // With a context its revision goes into the digest. A recovered creation has none, so both
  // revisions of the undo proof stand in: for a step from 6 to 7, sceneRevision 7 in the first
  // case, baseRevision 6 and nextRevision 7 in the second.
  const revisions = after ? { sceneRevision: after.sceneRevision } : { baseRevision, nextRevision }
  // A recovered basic creation gives "assistant-provider-canvas-create-recovered-readback-v2". The
  // page must use the same label and members, or the comparison below fails.
  const label = `assistant-provider-canvas-${domain}${isRecovered ? '-recovered' : ''}-readback-v2`
  const readbackDigest = digest(label, { actionId, executionKey, intentDigest, ...facts, ...revisions })
  if (report.readbackDigest !== readbackDigest) fail('readback of the creation differs')
  return {
    ...facts,
    undoRecovery,
    ...(after ? { continuationContext: after } : { continuationState: 'reread-required' as const }),
    readbackDigest,
  }
}
