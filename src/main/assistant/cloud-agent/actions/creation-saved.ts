/*
 * Confirms a newly created node against the canvas file before its report may be stored. The
 * envelope is first cleaned against the stored grant, plan and claim; then the node and receipt
 * delivered by the caller's reader are compared with what the report says. Tables are compared by
 * node digest and receipt, basic plans also by configuration and by the separate parts of the
 * node. The check ends silently when there is nothing to prove, and with a recovery error when the
 * proof does not hold.
 */
import { assertAssistantProviderCanvasBasicSavedNodeV2 } from '#shared/assistant/capabilities/saved-basic-node.ts'
import type { CreationReadback } from '#shared/assistant/plans/creation-readback.ts'
import { canvasV3AssistantCreatedNodeDigestV1 } from '#shared/assistant/plans/created-node-digest.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { CreatedNodeEvidence } from '../evidence/creation-proof.ts'
import { recoveryError } from '../evidence/recovery-error.ts'
import type { PrimitiveReport } from '../evidence/report-kinds.ts'
import { cleanAssistantProviderCanvasToolReportV2 } from '../evidence/tool-report.ts'
import { BASIC_PLAN_SCHEMA, type BasicPlan } from '../plans/basic-plan.ts'
import { TABLE_PLAN_SCHEMA } from '../plans/table-plan.ts'
import { sameCanonical } from '../schema/fields.ts'
import type { CanvasActionReference } from '../types.ts'
import type { AssertSaved } from './action-families.ts'

type SavedDraftPlan = BasicPlan & Required<Pick<BasicPlan, 'expectedConfiguration'>>

/**
 * Position and size are compared apart because the evidence holds them in one frame: a frame of x
 * 10, y 20, width 300, height 200 needs the position 10, 20 and the style 300 by 200. A node
 * without a style counts as null and does not match.
 */
function isReportedNode({ node }: CreationReadback, evidence: CreatedNodeEvidence): boolean {
  const { dataDigest, frame, nodeIdentity, nodeType } = evidence
  const { height, width, x, y } = frame
  return (
    dataDigest === digest('assistant-provider-canvas-create-data-v2', node.data) &&
    nodeIdentity === node.id &&
    nodeType === node.type &&
    sameCanonical(node.position, { x, y }) &&
    sameCanonical(node.style ?? null, { width, height })
  )
}

/**
 * Ties three things to one action: the node by its digest, the receipt by its id, action and
 * execution key, and the transaction by its id and both revisions. A verified receipt with two
 * mutations is refused, since a creation is exactly one.
 */
function isSavedAsReported(
  { node, receipt }: CreationReadback,
  report: PrimitiveReport,
  { executionKey }: CanvasActionReference,
  actionId: string,
): boolean {
  const evidence = report.createdNodeEvidence as CreatedNodeEvidence
  const { baseRevision, nextRevision } = asRecord(report.undoRecovery)
  const { canvasTransaction: transaction } = receipt
  return (
    canvasV3AssistantCreatedNodeDigestV1(node) === evidence.nodeDigest &&
    receipt.id === report.receiptId &&
    receipt.proposalId === actionId &&
    receipt.executionKey === executionKey &&
    receipt.status === 'verified' &&
    receipt.verification?.mutationCount === 1 &&
    transaction?.transactionId === report.canvasTransactionId &&
    transaction?.executionKey === executionKey &&
    transaction?.baseRevision === baseRevision &&
    transaction?.nextRevision === nextRevision
  )
}

/** Nothing that the page has worked out itself proves that a new node was saved: the main process reads the file. */
export const assertAssistantProviderCanvasTableSavedV2: AssertSaved = async (reference, envelope, owner, readers) => {
  const { canonicalPlan: plan, claim, grant, status } = owner
  const isTable = plan.schema === TABLE_PLAN_SCHEMA
  // Plans of earlier releases say nothing of what has to be saved.
  const isChecked = isTable || (plan.schema === BASIC_PLAN_SCHEMA && plan.expectedConfiguration !== undefined)
  // A replay of a stored report passes here without another read of the file.
  if (status === 'reported' || !isChecked) return
  const { report } = cleanAssistantProviderCanvasToolReportV2(envelope, { grant, plan, claim })
  if (report.status !== 'verified') return
  const read = readers.readPersistedTableResult
  // A missing reader, a rejected read and an empty result all leave nothing to compare, so each of
  // them ends in the recovery error below.
  const saved = read && ((await read(reference, plan, report).catch(() => null)) as CreationReadback | null)
  const isSaved = orNull(() => {
    if (!saved?.node || !saved.receipt) return false
    if (!isTable) {
      // The cast holds because a plan that gets here and is no table has passed the test for a
      // basic plan with an expected configuration.
      assertAssistantProviderCanvasBasicSavedNodeV2(saved.node, plan as SavedDraftPlan)
      if (!isReportedNode(saved, report.createdNodeEvidence as CreatedNodeEvidence)) return false
    }
    return isSavedAsReported(saved, report, reference, plan.primitiveIntent.actionId)
  })
  if (isSaved) return
  const code = `ASSISTANT_PROVIDER_CANVAS_${isTable ? 'TABLE' : 'CREATE'}_SAVED_V2_RECOVERY_REQUIRED`
  throw recoveryError(code, 'the saved canvas does not show the reported node')
}
