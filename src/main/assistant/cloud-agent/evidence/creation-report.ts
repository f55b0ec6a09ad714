/*
 * Turns a page's untrusted report of a created node into the frozen, digested form that is stored.
 * `createCleaner` holds the steps common to both kinds, and the two exported cleaners supply what
 * differs: plan cleaner, node type, sentence and evidence check. A report is bounded in size, tied
 * to its plan by execution key and intent digest, and then judged by its status in `outcomeOf`. A
 * verified one must bring proof, while the others must bring none. The same input and plan give
 * the same digest, so a stored report can be cleaned again and compared.
 */
import { assertBoundedTablePlanData } from '#shared/assistant/formats/bounded-plan-data.ts'
import { canvasV3AssistantCreatedNodeDigestV1 } from '#shared/assistant/plans/created-node-digest.ts'
import type { CreateNodeRecovery } from '#shared/assistant/undo/types.ts'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { exactRecord, type Fail, refuse } from '#shared/kit/records.ts'
import { codePointLength, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { type BasicPlan, cleanAssistantProviderCanvasBasicPlanV2 } from '../plans/basic-plan.ts'
import { cleanAssistantProviderCanvasTablePlanV2, type TablePlan } from '../plans/table-plan.ts'
import { isPublicFailureCode, PUBLIC_FAILURE_MESSAGES } from '../plans/tool-arguments.ts'
import { DIGEST, exact, fail as failRecord, safeId } from '../schema/fields.ts'
import { cleanImmutableQueryData } from '../wire/verified-queries.ts'
import {
  cleanAssistantProviderCanvasCreationProofV2,
  cleanFrame,
  type CreatedNodeEvidence,
  type CreationPlan,
  type CreationProofOptions,
} from './creation-proof.ts'
import type { PrimitiveReport } from './report-kinds.ts'

// What the page says of a node that it was to make. Every sentence in a stored report is written here, not by the page.

export const CREATE_REPORT_PROTOCOL = 'assistant-provider-canvas-create-report-v2'
export const TABLE_REPORT_PROTOCOL = 'assistant-provider-canvas-table-report-v2'

/**
 * Required whatever the status. The generation report and the reader of stored creation reports
 * build their key checks on this list too.
 */
export const REPORT_KEYS = ['protocol', 'tool', 'status', 'executionKey', 'intentDigest', 'mutationCount'] as const
const PROOF_KEYS = [
  'readbackDigest',
  'receiptId',
  'canvasTransactionId',
  'undoTransactionId',
  'undoRecovery',
  'createdNodeEvidence',
] as const
const CONTINUATION_KEYS = ['continuationContext', 'continuationState'] as const
/**
 * The widest set that a report may use, for the first look at it. `outcomeOf` narrows the set once
 * the status is known.
 */
export const OPTIONAL_REPORT_KEYS = ['summary', 'code', ...PROOF_KEYS, ...CONTINUATION_KEYS] as const

export const STATUSES = ['verified', 'failed', 'rejected', 'cancelled', 'recovery-required'] as const
export const RECOVERY_SUMMARY = '画布执行结果需要核对；系统不会自动重试。'
/**
 * The first two limits count bytes, the third counts code points. The plan has a far larger bound
 * than the report because it holds the content itself, such as the rows of a table.
 */
const MAX_REPORT_BYTES = 32_768
const MAX_EXPECTATION_BYTES = 2_097_152
const MAX_SUMMARY = 240

/**
 * What sets one kind of node apart from another. `nodeType` is left out of the proof options
 * because it depends on the plan: `nodeTypeOf` works it out for each report.
 */
interface CreationKind<Plan extends CreationPlan> extends Omit<
  CreationProofOptions<Plan['primitiveIntent']>,
  'nodeType'
> {
  readonly protocol: string
  readonly cleanPlan: (value: unknown) => Plan
  readonly nodeTypeOf: (plan: Plan) => string
  readonly summaryOf: (plan: Plan) => string
}

/** Plans are large and are worked out again by their cleaner; a stored one can no longer change. */
function cleanExpectedPlan<Plan extends CreationPlan>(expectation: unknown, kind: CreationKind<Plan>): Plan {
  // Not copied: the plan is known by its identity.
  const { plan } = exactRecord(expectation, ['plan'], () =>
    failRecord('INVALID', 'creation report expectation is invalid'),
  )
  // The size bound sits inside the callback, in front of the cleaner, so an oversized plan is
  // refused before the costly work on it begins.
  return cleanImmutableQueryData(`${kind.protocol} plan`, plan, (value) =>
    kind.cleanPlan(assertBoundedTablePlanData(value, MAX_EXPECTATION_BYTES)),
  )
}

/**
 * Gives the members that depend on the status, to be joined to the common ones. The key check
 * comes first in each branch, so a proof in a failed report or a reason in a verified one is
 * refused and not silently dropped.
 */
function outcomeOf<Plan extends CreationPlan>(report: UnknownRecord, plan: Plan, kind: CreationKind<Plan>) {
  const { domain, evidenceFor, fail, nodeTypeOf, summaryOf } = kind
  const { code, mutationCount, status } = report
  if (status === 'verified') {
    exact(report, [...REPORT_KEYS, ...PROOF_KEYS], ['summary', ...CONTINUATION_KEYS], 'verified creation report')
    const options = { nodeType: nodeTypeOf(plan), domain, evidenceFor, fail }
    const intent: Plan['primitiveIntent'] = plan.primitiveIntent
    return { ...cleanAssistantProviderCanvasCreationProofV2(report, intent, options), summary: summaryOf(plan) }
  }
  // Nobody knows here whether the node exists, so a count of 0 and of 1 are both accepted, and no
  // reason or proof may be claimed.
  if (status === 'recovery-required') {
    exact(report, REPORT_KEYS, ['summary'], 'uncertain creation report')
    return { summary: RECOVERY_SUMMARY }
  }
  // Reached by `failed`, `rejected` and `cancelled`. The reason must be a public code, which then
  // picks the sentence, and the count must be 0: a change that did happen cannot be reported as a
  // failure.
  exact(report, [...REPORT_KEYS, 'code'], ['summary'], 'failed creation report')
  return isPublicFailureCode(code) && mutationCount === 0
    ? { code, summary: PUBLIC_FAILURE_MESSAGES[code] }
    : fail('failed creation has a private reason or a change')
}

/**
 * The first call fixes the kind, the second cleans one report. The order matters: size comes
 * before the plan, and identity before the outcome, so proof is read only for a report that names
 * this plan's execution.
 */
const createCleaner =
  <Plan extends CreationPlan>(kind: CreationKind<Plan>) =>
  (value: unknown, expectation: { readonly plan: unknown }): PrimitiveReport => {
    const { fail, protocol } = kind
    const bounded = assertBoundedTablePlanData(value, MAX_REPORT_BYTES)
    const plan = cleanExpectedPlan(expectation, kind)
    const given = exact(bounded, REPORT_KEYS, OPTIONAL_REPORT_KEYS, 'creation report')
    const { executionKey, intentDigest, toolName } = plan.primitiveIntent
    // A right execution key alone is not enough. The intent digest ties the report to the planned
    // content, and the protocol keeps a table report from passing for a basic one.
    const isOfPlan =
      given.protocol === protocol &&
      given.tool === toolName &&
      given.executionKey === executionKey &&
      given.intentDigest === intentDigest &&
      isOneOf(given.status, STATUSES) &&
      isOneOf(given.mutationCount, [0, 1])
    if (!isOfPlan) fail('creation report belongs to another plan')
    const { summary } = given
    // The page's summary is checked although it is not kept. Code points are counted, so 240 emoji
    // pass and 241 do not.
    const isShort = summary === undefined || (typeof summary === 'string' && codePointLength(summary) <= MAX_SUMMARY)
    if (!isShort) fail('creation report has too long a summary')
    const facts = { protocol, tool: toolName, status: given.status, executionKey, intentDigest }
    const report = { ...facts, mutationCount: given.mutationCount, ...outcomeOf(given, plan, kind) }
    // The digest covers the whole report except itself. Changing a sentence, a member or the
    // protocol therefore changes the digests of reports that are already stored.
    return deepFreeze({ ...report, resultDigest: digest(protocol, report) }) as unknown as PrimitiveReport
  }

const EVIDENCE_KEYS = ['nodeIdentity', 'nodeType', 'frame', 'nodeDigest'] as const

const failCreate = refuse('ASSISTANT_PROVIDER_CANVAS_CREATE_REPORT_V2_INVALID')
const failTable = refuse('ASSISTANT_PROVIDER_CANVAS_TABLE_REPORT_V2_INVALID')

const LABELS = { text: '文字节点', image: '图片草稿', video: '视频草稿', audio: '音频草稿' } as const

/**
 * Refuses missing and surplus members alike. Each kind names its data digest differently, so
 * evidence of a table cannot stand in for that of a basic node.
 */
function readEvidence(value: unknown, dataKey: 'dataDigest' | 'tableDataDigest', fail: Fail): CreatedNodeEvidence {
  const given = exact(value, [...EVIDENCE_KEYS, dataKey], [], 'created node evidence')
  return { ...given, frame: cleanFrame(given.frame, fail) } as unknown as CreatedNodeEvidence
}

export const cleanAssistantProviderCanvasCreateReportV2 = createCleaner<BasicPlan>({
  protocol: CREATE_REPORT_PROTOCOL,
  domain: 'create',
  fail: failCreate,
  cleanPlan: cleanAssistantProviderCanvasBasicPlanV2,
  nodeTypeOf: (plan) => NODE_TYPES[plan.arguments.kind],
  summaryOf: (plan) => `已创建${LABELS[plan.arguments.kind]}并完成画布核对。`,
  // The identity is compared with the plan, the type and digest with the undo record. Evidence and
  // undo must thus speak of the same node, in the same state.
  evidenceFor(value, { nodeIdentity }, undo) {
    const evidence = readEvidence(value, 'dataDigest', failCreate)
    const isPlanned =
      evidence.nodeIdentity === nodeIdentity &&
      evidence.nodeType === undo.targetNodeType &&
      safeId(evidence.nodeDigest, DIGEST, 'created node digest') === undo.postStateDigest
    if (!isPlanned) failCreate('created node is not the planned one')
    safeId(evidence.dataDigest, DIGEST, 'created node data digest')
    return evidence
  },
})

/** A frame cannot be reported apart from the node that it belongs to. */
const tableNodeDigest = ({ nodeIdentity: id, tableData }: TablePlan['primitiveIntent'], frame: Frame): string => {
  const { height, width, x, y } = frame
  // The members must match those that the page digested. The frame enters as position and style,
  // so a table standing at x 10 but reported at x 11 gives another digest and is refused.
  const node = { id, type: NODE_TYPES.table, position: { x, y }, style: { width, height }, data: tableData }
  return canvasV3AssistantCreatedNodeDigestV1(node as unknown as CanvasDraftNode)
}
type Frame = CreatedNodeEvidence['frame']

export const cleanAssistantProviderCanvasTableReportV2 = createCleaner<TablePlan>({
  protocol: TABLE_REPORT_PROTOCOL,
  domain: 'table',
  fail: failTable,
  cleanPlan: cleanAssistantProviderCanvasTablePlanV2,
  nodeTypeOf: () => NODE_TYPES.table,
  summaryOf: () => '已创建表格模式文本节点并完成画布核对。',
  // The plan holds the whole table, so both digests are worked out here and not taken from the
  // page. The node digest has to agree three ways: with the evidence, with the planned node in the
  // reported frame, and with the state that undo expects.
  evidenceFor(value, intent, { postStateDigest }: CreateNodeRecovery) {
    const evidence = readEvidence(value, 'tableDataDigest', failTable)
    const isPlanned =
      evidence.nodeIdentity === intent.nodeIdentity &&
      evidence.nodeType === NODE_TYPES.table &&
      evidence.tableDataDigest === digest('assistant-provider-canvas-table-data-v2', intent.tableData) &&
      evidence.nodeDigest === tableNodeDigest(intent, evidence.frame) &&
      evidence.nodeDigest === postStateDigest
    return isPlanned ? evidence : failTable('created table is not the planned one')
  },
})
