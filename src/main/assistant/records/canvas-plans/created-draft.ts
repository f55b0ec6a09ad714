/*
 * Proves that a planned node was created, and later that a recorded creation was proven. The live
 * check compares plan, receipt and saved canvas and returns a proof; from it come the execution
 * reference and the tool outcome that the run keeps. The retained check has no canvas: it rebuilds
 * the reference, the node ref and the model's text from the plan and the stored proof, and
 * compares them with the records. Whatever goes into those values must therefore stay
 * reproducible, or results already stored stop verifying.
 */
import { sha256 } from '#primitives'
import { canvasV3AssistantNodeConfigurationDigestFromNodeV1 } from '#shared/assistant/catalogue/node-configuration.ts'
import { cleanWorkflowPlacement, WORKFLOW_PLACEMENT_SCHEMA } from '#shared/assistant/generation/workflow-placement.ts'
import { canvasV3AssistantCreatedNodeDigestV1 } from '#shared/assistant/plans/created-node-digest.ts'
import { matches as matchesTable } from '#shared/assistant/plans/table-draft.ts'
import type { CanvasTransactionRef, ExecutionReceipt } from '#shared/canvas/assistant/types.ts'
import { verifyReceiptCurrent } from '#shared/canvas/assistant/receipt-check.ts'
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import { exactRecord, HEX64_PATTERN, matches, orNull } from '#shared/kit/records.ts'
import { type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { asList, asRecord } from '#shared/kit/values.ts'
import { harnessRegistryPolicy } from '../registry/revisions.ts'
import type { ExecutionReference } from '../runs/types.ts'
import type { HarnessToolOutcome } from '../tools/types.ts'
import { cleanCanvasDraftPlan, demandDraft, draftNodeType } from './create-draft-plan.ts'
import type { CanvasDraftPlan, CreatedDraftReadback, CreatedNodeBinding, CreationProof } from './draft-plan.ts'

// The saved canvas alone proves that the planned node was created, once and exactly. What was proven stays provable
// from the run's own records.

const CREATE = 'v2_create_node'
const RECEIPT_ID = /^[A-Za-z0-9._:-]{1,160}$/
/**
 * Null and undefined count as equal here, so a missing list is simply unequal to the expected one.
 */
const same = (a: unknown, b: unknown): boolean => canonicalJson(a ?? null) === canonicalJson(b ?? null)

export const createdNodeRef = (scope: RunScope, nodeIdentity: string, receiptId: string): string =>
  `node-${digest('assistant-main-created-node-ref-v1', { scope, nodeIdentity, receiptId })}`

/**
 * Decides whether a proof carries the node's position. The retained check demands that the
 * position is there exactly when this holds.
 */
const placesResults = ({ source }: CanvasDraftPlan): boolean =>
  harnessRegistryPolicy(source.registryRevision).workflowResultPlacement === true

/** The text for the model. */
export function draftResultContent({ command }: CanvasDraftPlan, nodeRef: string): string {
  const { kind, table, title } = command
  // Only tables report their title and size: two column titles and three rows give columnCount 2
  // and rowCount 3.
  const counts = table && {
    saved: true,
    ...(title !== undefined && { title }),
    rowCount: table.rows.length,
    columnCount: table.titles.length,
  }
  // The retained check compares this string as a whole, so even another order of the keys would
  // make stored results fail.
  return JSON.stringify({ nodeRef, kind: table ? 'table' : kind, state: 'draft', ...counts })
}

/**
 * A creation moves the canvas by exactly one revision, for instance from 7 to 8. A missing
 * transaction fails at the first comparison.
 */
function isTransactionOf({ command }: CanvasDraftPlan, transaction: CanvasTransactionRef | undefined): boolean {
  return (
    transaction?.transactionId === command.canvasTransactionId &&
    transaction.executionKey === command.executionKey &&
    transaction.nextRevision === transaction.baseRevision + 1
  )
}

/**
 * Used on the live receipt and again on the stored one, so it relies on nothing but the plan and
 * the receipt.
 */
function isReceiptOf(plan: CanvasDraftPlan, receipt: ExecutionReceipt): boolean {
  const { executionKey, actionId } = plan.command
  return (
    receipt.status === 'verified' &&
    receipt.executionKey === executionKey &&
    receipt.proposalId === actionId &&
    isTransactionOf(plan, receipt.canvasTransaction)
  )
}

function assertReceipt(plan: CanvasDraftPlan, receipt: ExecutionReceipt): void {
  const { binding, nodeIdentity } = plan.command
  const { verification, canvasTransaction, executedActionTypes, expectedActionTypes } = receipt
  demandDraft(matches(receipt.id, RECEIPT_ID) && isReceiptOf(plan, receipt))
  // The canvas may have moved on since the planning, but it may not be older: with a plan made at
  // revision 5, a base of 5 or 9 passes and 4 is refused. The transaction is known to exist, as
  // the line above has checked it.
  demandDraft(canvasTransaction!.baseRevision >= binding.sceneRevision)
  const { status, mutationCount, evidence, actionTypes, createdTargets, changedTargets } = asRecord(verification)
  // The receipt must tell of one mutation, of the create action alone in all three lists, and of
  // the planned node as the only target created or changed. One more action or target refuses the
  // whole receipt.
  const isOneCreation =
    status === 'verified' &&
    mutationCount === 1 &&
    asRecord(evidence).assistantCreateNodeConfigurationDigestV1 === plan.expectedConfigurationDigest &&
    [actionTypes, executedActionTypes, expectedActionTypes].every((types) => same(types, [CREATE])) &&
    [createdTargets, changedTargets].every((targets) => same(targets, [nodeIdentity]))
  demandDraft(isOneCreation)
}

/** Throws unless the saved canvas holds exactly what was planned. */
export function verifyCreatedDraft(value: CanvasDraftPlan, readback: CreatedDraftReadback | null): CreationProof {
  const plan = cleanCanvasDraftPlan(value)
  const { command, source, expectedConfigurationDigest } = plan
  const { nodeIdentity, content, title, kind, table } = command
  // A missing readback becomes an empty object, so it is refused below together with one that
  // lacks a part.
  const { node, receipt, draft } = readback ?? ({} as Partial<CreatedDraftReadback>)
  // The planned id must occur exactly once in the saved canvas: none means that the node was not
  // saved, two that it cannot be told which one is meant.
  const saved = asList(draft?.nodes).filter((candidate) => asRecord(candidate).id === nodeIdentity)
  if (!node || !receipt || !draft || saved.length !== 1) return demandDraft(false) as never
  // The node handed over must equal the one in the canvas; otherwise the checks below would prove
  // something about a node that was never saved.
  demandDraft(same(saved[0], node) && verifyReceiptCurrent(draft, receipt).current === true)

  const data = asRecord(node.data)
  // Text nodes, tables among them, keep their words under text and title, the other kinds under
  // prompt and displayName.
  const [text, name] = kind === 'text' ? [data.text, data.title] : [data.prompt, data.displayName]
  // Content and title are compared only if the plan has them. The settings are compared through
  // their digest, with the one worked out at planning time.
  const isPlanned =
    node.type === draftNodeType(command) &&
    (!table || matchesTable(table, data)) &&
    (content === undefined || text === content) &&
    (title === undefined || name === title) &&
    canvasV3AssistantNodeConfigurationDigestFromNodeV1(node) === expectedConfigurationDigest
  demandDraft(isPlanned)
  assertReceipt(plan, receipt)

  const { x, y } = exactRecord(node.position, ['x', 'y'], () => demandDraft(false) as never)
  const receiptId = receipt.id
  // The data digest covers the type and the data but not the position, which is recorded apart and
  // only under a revision that places results.
  return Object.freeze<CreationProof>({
    receiptId,
    nodeIdentity,
    nodeDigest: canvasV3AssistantCreatedNodeDigestV1(node),
    dataDigest: digest('assistant-main-node-data-v1', { type: node.type, data: node.data }),
    ...(placesResults(plan) && { layoutOrigin: cleanWorkflowPlacement({ schema: WORKFLOW_PLACEMENT_SCHEMA, x, y }) }),
    nodeRef: createdNodeRef(source.scope, nodeIdentity, receiptId),
  })
}

/**
 * Built from the plan, the proof and the two revisions alone, with no clock and no random id, so
 * that the retained check can build it again and expect an equal one.
 */
function referenceOf(
  { command, planDigest }: CanvasDraftPlan,
  proof: CreationProof,
  { baseRevision, nextRevision }: CanvasTransactionRef,
): ExecutionReference {
  const { actionId, executionKey, canvasTransactionId, undoTransactionId } = command
  const { receiptId, nodeDigest, nodeIdentity } = proof
  return Object.freeze<ExecutionReference>({
    owner: 'canvas-action',
    state: 'verified',
    actionId,
    executionKey,
    receiptId,
    canvasTransactionId,
    undoTransactionId,
    readbackDigest: digest('assistant-main-draft-readback-v1', { ...proof, planDigest }),
    undoRecovery: {
      schema: 'assistant-create-node-recovery-v1',
      actionId,
      actionType: CREATE,
      baseRevision,
      nextRevision,
      postStateDigest: nodeDigest,
      receiptId,
      targetNodeId: nodeIdentity,
      targetNodeType: draftNodeType(command),
    },
  })
}

export function draftExecutionReference(
  plan: CanvasDraftPlan,
  readback: CreatedDraftReadback | null,
): { readonly proof: CreationProof; readonly reference: ExecutionReference } {
  const proof = verifyCreatedDraft(plan, readback)
  // Both assertions hold because the verification above throws on a missing readback and on a
  // receipt without its transaction.
  return { proof, reference: referenceOf(plan, proof, readback!.receipt.canvasTransaction!) }
}

/** What the tool records of a creation that it has proven. */
interface CreatedDraftResult {
  readonly receiptRef: string
  readonly content: string
  readonly receiptJson: string
  readonly receiptSha256: string
  readonly nodeBinding: CreatedNodeBinding
}

/** The outcome of a creation that the saved canvas proves. */
export function createdDraftOutcome(
  plan: CanvasDraftPlan,
  receipt: ExecutionReceipt,
  proof: CreationProof,
): HarnessToolOutcome {
  // The hash is taken over this very text, so the text is stored as it is and not serialized again
  // later.
  const receiptJson = canonicalJson(receipt)
  const { scope, sourceDigest } = plan.source
  const result: CreatedDraftResult = {
    receiptRef: proof.receiptId,
    content: draftResultContent(plan, proof.nodeRef),
    receiptJson,
    receiptSha256: sha256(receiptJson),
    nodeBinding: { ...proof, scopeKey: scopeDigest(scope), sourceDigest },
  }
  return { status: 'completed', effects: 'committed', ...result } as unknown as HarnessToolOutcome
}

function isRetained(
  plan: CanvasDraftPlan,
  result: CreatedDraftResult,
  references: readonly ExecutionReference[],
): boolean {
  const { command, source } = plan
  const { receiptJson, receiptSha256, receiptRef, content } = result
  // The text is checked against its hash before anything is parsed from it.
  if (sha256(receiptJson) !== receiptSha256) return false
  // The scope key and the source digest were added to the proof for storage. They have to come off
  // again, because the reference digest was taken over the proof without them.
  const { scopeKey, sourceDigest, ...proof } = result.nodeBinding
  const { receiptId, nodeIdentity, nodeDigest, dataDigest, nodeRef, layoutOrigin } = proof
  const isOwn =
    scopeKey === scopeDigest(source.scope) &&
    sourceDigest === source.sourceDigest &&
    nodeIdentity === command.nodeIdentity &&
    receiptId === receiptRef &&
    [nodeDigest, dataDigest].every((value) => matches(value, HEX64_PATTERN)) &&
    nodeRef === createdNodeRef(source.scope, nodeIdentity, receiptId) &&
    content === draftResultContent(plan, nodeRef)
  if (!isOwn || (layoutOrigin !== undefined) !== placesResults(plan)) return false
  if (layoutOrigin) cleanWorkflowPlacement(layoutOrigin)
  const receipt = JSON.parse(receiptJson) as ExecutionReceipt
  // The stored text must also be the canonical form of what it parses to, and its receipt must
  // still fit the plan's action, execution key and transaction.
  if (canonicalJson(receipt) !== receiptJson || receipt.id !== receiptId || !isReceiptOf(plan, receipt)) return false
  const expected = referenceOf(plan, proof, receipt.canvasTransaction!)
  // The run's list may hold references of other calls, so only those with this execution key
  // count. Exactly one must remain: none means that the creation was not recorded, two that it was
  // recorded twice.
  const ofCall = references.filter(({ executionKey }) => executionKey === command.executionKey)
  return ofCall.length === 1 && same(ofCall[0], expected)
}

/** Whether a creation that the run recorded was proven then. It says nothing of the node as it is now. */
export const verifyRetainedDraftResult = (
  plan: unknown,
  result: HarnessToolOutcome | undefined,
  references: readonly ExecutionReference[],
): boolean =>
  result?.status === 'completed' &&
  result.effects === 'committed' &&
  orNull(() => isRetained(cleanCanvasDraftPlan(plan), result as unknown as CreatedDraftResult, references)) === true
