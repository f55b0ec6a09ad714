/*
 * Checks the page's report of a canvas change against the intent it was meant to carry out, then
 * reduces it to the little that the model may read. Cleaning ties the report to its intent through
 * the execution key and intent digest, demands the proofs that its status calls for, and seals the
 * outcome with a digest of its own. Building the model's result recomputes that digest first, so a
 * cleaned report must be passed on unchanged. Failures reach the model as public codes and
 * messages, while an outcome that needs recovery is thrown instead of returned.
 */
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import type { CreationContext } from '#shared/assistant/formats/creation-context.ts'
import { cleanAssistantProviderCanvasCreationContextRecordV1 } from '#shared/assistant/formats/creation-context.ts'
import { cleanAssistantRuntimeUndoRecoveryProofV1 } from '#shared/assistant/undo/recovery-proofs.ts'
import type { UndoRecovery } from '#shared/assistant/undo/types.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, hex64, literal, oneOf, plainRecord, safeInteger, text, type Fail } from '#shared/kit/records.ts'
import { isOneOf, withoutAbsent } from '#shared/kit/values.ts'
import { failCanvasContract } from '../catalogue/canvas-context.ts'
import { TOOL_OWNER_RESULT_STATUSES, type ToolOwnerResultStatus } from '../schema/fields.ts'
import {
  ARRANGE_INTENT_SCHEMA,
  changingMoves,
  CREATE_INTENT_SCHEMA,
  expectedMutationCount,
  type ProviderCanvasExecutionIntent,
} from './canvas-tool-intent.ts'
import { canonicalAssistantProviderCanvasReportSummaryV1 } from './report-summary.ts'
import { isPublicFailureCode, PUBLIC_FAILURE_MESSAGES } from './tool-arguments.ts'

// What the page reports of a change, held against what it was to do, and what the model is told of it.

export const RENDERER_REPORT_PROTOCOL = 'assistant-provider-canvas-tool-report-v1'
const RESULT_PROTOCOL = 'assistant-provider-canvas-tool-result-v1'
/**
 * Upper bound for the count in any report. A verified one must also match its intent exactly.
 */
const MAX_MUTATIONS = 6

const KEYS = ['protocol', 'tool', 'status', 'executionKey', 'intentDigest', 'mutationCount'] as const
/**
 * Which of these are needed depends on the status. resultDigest is in neither list, so the
 * cleaning step refuses a report that already carries one.
 */
const OPTIONAL_KEYS = [
  'summary',
  'readbackDigest',
  'receiptId',
  'canvasTransactionId',
  'undoTransactionId',
  'undoRecovery',
  'continuationContext',
  'code',
] as const
/**
 * Statuses after which nothing may have been written. They are the ones told to the model with ok
 * false.
 */
const ZERO_WRITES = ['failed', 'rejected', 'cancelled'] as const

const fail: Fail = (reason) => failCanvasContract(`Canvas tool report is invalid (${reason})`)

export interface ProviderCanvasToolReport {
  readonly protocol: typeof RENDERER_REPORT_PROTOCOL
  readonly tool: string
  readonly status: ToolOwnerResultStatus
  readonly executionKey: string
  readonly intentDigest: string
  /**
   * Zero for each status except verified, which needs at least 1, and recovery-required, where the
   * number is kept as reported.
   */
  readonly mutationCount: number
  readonly summary?: string
  readonly readbackDigest?: string
  readonly receiptId?: string
  readonly canvasTransactionId?: string
  readonly undoTransactionId?: string
  readonly undoRecovery?: UndoRecovery
  readonly continuationContext?: CreationContext
  readonly code?: string
  /**
   * Digest over the other members. It is added by the cleaning step and recomputed before the
   * model is told anything.
   */
  readonly resultDigest: string
}

type Given = ReturnType<typeof readFields>

/**
 * Its inferred return type also serves as Given, so the key lists above are the one place to
 * change when a field is added.
 */
const readFields = (value: unknown) => exactRecord(value, KEYS, fail, OPTIONAL_KEYS)

/** Whether an undo would take back exactly this change. */
function cleanUndoRecoveryForIntent(
  value: unknown,
  intent: ProviderCanvasExecutionIntent,
  receiptId: string,
): UndoRecovery {
  const proof = cleanAssistantRuntimeUndoRecoveryProofV1(value, (message) => failCanvasContract(message))
  const refuse = () => failCanvasContract('Canvas undo recovery does not match its intent')
  // Narrows the union of proofs to those that carry a receipt and a base revision. Any other kind
  // cannot belong to a canvas change.
  if (!('receiptId' in proof) || !('baseRevision' in proof)) return refuse()
  const { sceneRevision } = intent.binding
  const isCreation = intent.schema === CREATE_INTENT_SCHEMA
  // A creation may land on a later scene, whereas moves depend on the frames they were planned
  // from. With scene revision 7, a creation from 9 to 10 passes, but a move must go from 7 to 8.
  const follows = isCreation ? proof.baseRevision >= sceneRevision : proof.baseRevision === sceneRevision
  const isOfAction = proof.actionId === intent.actionId && proof.receiptId === receiptId
  if (!isOfAction || !follows || proof.nextRevision !== proof.baseRevision + 1) return refuse()
  const schema = 'schema' in proof ? proof.schema : undefined
  // A creation proof must name the node id fixed in the intent and the node type that belongs to
  // the requested kind.
  if (isCreation) {
    const isCreated =
      schema === 'assistant-create-node-recovery-v1' &&
      'targetNodeId' in proof &&
      proof.targetNodeId === intent.nodeIdentity &&
      proof.targetNodeType === NODE_TYPES[intent.arguments.kind]
    return isCreated ? proof : refuse()
  }
  // Moves with two zero deltas are left out, as they change nothing that an undo could take back.
  const expected = changingMoves(intent.moves)
  const isArrangement = intent.schema === ARRANGE_INTENT_SCHEMA
  // The proof of a single move carries no schema, so undefined is the expected value there and not
  // a gap.
  if (schema !== (isArrangement ? 'assistant-selected-layout-recovery-v1' : undefined)) return refuse()
  // A layout proof lists its nodes, while the proof of a single move is itself the one moved node.
  // A proof of neither shape gives an empty list, which then fails the length check.
  const moved = 'nodes' in proof ? proof.nodes : 'deltaX' in proof ? [proof] : []
  // Order does not matter. The lengths must agree and each expected move must be found with the
  // same node and both deltas.
  const areSame =
    moved.length === expected.length &&
    expected.every(({ deltaX, deltaY, node }) =>
      moved.some((each) => each.targetNodeId === node && each.deltaX === deltaX && each.deltaY === deltaY),
    )
  return areSame ? proof : refuse()
}

function verifiedFacts(given: Given, intent: ProviderCanvasExecutionIntent) {
  const isCreation = intent.schema === CREATE_INTENT_SCHEMA
  // The test for zero is needed beside the comparison: an intent without changing moves expects 0,
  // so a report of 0 would match and pass as verified.
  if (given.mutationCount !== expectedMutationCount(intent) || given.mutationCount === 0)
    fail('wrong number of changes')
  // Read before the undo proof, which has to name this same receipt.
  const receiptId = text(given.receiptId, { maxCodePoints: 180, trimmed: true, noControls: true }, fail)
  const context = given.continuationContext
  // Moves and arrangements may leave the context out, but one that is given is cleaned all the
  // same.
  if (context === undefined && isCreation) fail('a created node without its context')
  return {
    readbackDigest: hex64(given.readbackDigest, fail),
    receiptId,
    canvasTransactionId: literal(given.canvasTransactionId, intent.canvasTransactionId, fail),
    undoTransactionId: literal(given.undoTransactionId, intent.undoTransactionId, fail),
    undoRecovery: cleanUndoRecoveryForIntent(given.undoRecovery, intent, receiptId),
    ...(context !== undefined && {
      continuationContext: cleanAssistantProviderCanvasCreationContextRecordV1(context),
    }),
  }
}

/** What a status has to prove. Beyond that a report claims nothing. */
function factsOf(given: Given, status: ToolOwnerResultStatus, intent: ProviderCanvasExecutionIntent) {
  if (status === 'verified') return verifiedFacts(given, intent)
  const { code, readbackDigest } = given
  // Nothing is known for certain here, so no proof is demanded. A receipt or undo proof that came
  // along is dropped from the cleaned report and not refused.
  if (status === 'recovery-required') {
    return readbackDigest === undefined ? {} : { readbackDigest: hex64(readbackDigest, fail) }
  }
  // From here on the status says that nothing was written, so any trace of a change contradicts
  // it.
  const claimsChange = [given.receiptId, given.undoRecovery, given.continuationContext].some(
    (fact) => fact !== undefined,
  )
  if (given.mutationCount !== 0 || claimsChange) fail('a change where there was none')
  if (status === 'already-arranged') {
    // The page cannot decide this alone: the intent itself must have been planned without moves.
    if (intent.schema !== ARRANGE_INTENT_SCHEMA || !intent.alreadyArranged) fail('nothing was arranged')
    return { readbackDigest: hex64(readbackDigest, fail) }
  }
  // The page's own reasons say nothing to the model.
  return { code: isPublicFailureCode(code) ? code : 'CANVAS_ACTION_FAILED' }
}

/** Of a report without its digest. Cleaning it again changes nothing. */
export function cleanAssistantProviderCanvasToolReportV1(
  value: unknown,
  { intent }: { readonly intent: ProviderCanvasExecutionIntent },
): ProviderCanvasToolReport {
  // The status has to be read before the facts, because it decides which of the optional fields
  // are looked at.
  const given = readFields(value)
  const status = oneOf(given.status, TOOL_OWNER_RESULT_STATUSES, fail)
  const line = { maxCodePoints: 240, trimmed: true, noControls: true }
  // Absent members are removed before digesting, so the digest covers only what the report really
  // holds. Each literal ties a field to the protocol or to the value in the intent.
  const report = withoutAbsent({
    protocol: literal(given.protocol, RENDERER_REPORT_PROTOCOL, fail),
    tool: literal(given.tool, intent.toolName, fail),
    status,
    executionKey: literal(given.executionKey, intent.executionKey, fail),
    intentDigest: literal(given.intentDigest, intent.intentDigest, fail),
    mutationCount: safeInteger(given.mutationCount, { min: 0, max: MAX_MUTATIONS }, fail),
    summary: given.summary === undefined ? undefined : text(given.summary, line, fail),
    ...factsOf(given, status, intent),
  })
  // Digested under the report protocol as domain. The safe result uses the same domain and the
  // same members to check it.
  return deepFreeze({ ...report, resultDigest: digest(RENDERER_REPORT_PROTOCOL, report) }) as ProviderCanvasToolReport
}

export interface ResultExpectation {
  readonly intent: ProviderCanvasExecutionIntent
  readonly safeCanvasSummary: unknown
}

/**
 * Without an expectation the message is the fixed one for the code. With one, the summary text is
 * built from report, intent and canvas summary together.
 */
function failureMessage(report: ProviderCanvasToolReport, expectation: ResultExpectation | undefined): string {
  const { code } = report
  if (!isPublicFailureCode(code)) return fail('a code that is not public')
  if (!expectation) return PUBLIC_FAILURE_MESSAGES[code]
  const { intent, safeCanvasSummary } = exactRecord(expectation, ['intent', 'safeCanvasSummary'], fail)
  const { intentDigest, toolName } = intent as ProviderCanvasExecutionIntent
  // Keeps a report from being explained with the intent of some other call.
  if (intentDigest !== report.intentDigest || toolName !== report.tool) fail('another intent')
  return canonicalAssistantProviderCanvasReportSummaryV1(
    report,
    intent as ProviderCanvasExecutionIntent,
    safeCanvasSummary,
  )
}

/** What the model is told. An outcome that nobody could prove is no failure, and is told to nobody. */
export function createAssistantProviderCanvasSafeResultV1(
  value: ProviderCanvasToolReport,
  expectation?: ResultExpectation,
): object {
  plainRecord(value, fail)
  // Splitting off resultDigest leaves exactly the members that were digested when the report was
  // cleaned.
  const { resultDigest, ...facts } = exactRecord(value, [...KEYS, 'resultDigest'], fail, OPTIONAL_KEYS)
  const report = value
  literal(report.protocol, RENDERER_REPORT_PROTOCOL, fail)
  // Fails when any member was altered after cleaning, since the digest of the remaining facts then
  // differs.
  literal(hex64(resultDigest, fail), digest(RENDERER_REPORT_PROTOCOL, facts), fail)
  const { receiptId, status, tool } = report
  // Thrown so that neither success nor failure can reach the model while the outcome is open.
  if (status === 'recovery-required') throw codedError('ASSISTANT_PROVIDER_CANVAS_TOOL_RECOVERY_REQUIRED')
  const head = { protocol: RESULT_PROTOCOL, tool, status }
  // The model gets the count and the receipt. Transaction ids, digests and the undo proof stay
  // behind.
  if (status === 'verified') {
    return Object.freeze({
      ok: true,
      ...head,
      affectedNodeCount: report.mutationCount,
      receiptId,
      undoAvailable: true,
    })
  }
  if (status === 'already-arranged') {
    return Object.freeze({ ok: true, ...head, affectedNodeCount: 0, undoAvailable: false })
  }
  // Only the statuses without writes may remain here, so a status added later is refused until it
  // gets its own branch.
  if (!isOneOf(status, ZERO_WRITES)) return fail('unknown status')
  return Object.freeze({ ok: false, ...head, code: report.code, message: failureMessage(report, expectation) })
}

/**
 * The expectation is required here, unlike above, so a failure told as text is checked against its
 * intent.
 */
export const createAssistantProviderCanvasSafeResultTextV1 = (
  report: ProviderCanvasToolReport,
  expectation: ResultExpectation,
): string => JSON.stringify(createAssistantProviderCanvasSafeResultV1(report, expectation))
