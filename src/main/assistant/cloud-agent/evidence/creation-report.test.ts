/*
 * Follows a page's report of a newly created node from its making to what the model and the next
 * call learn of it. Two plans, one for an image and one for a table, are made once; `reportOf`
 * builds a report whose digests agree with its plan, and `failureOf` a report of no change. The
 * refusal cases then spoil one of these, and `clean` runs the cleaner of the kind under test.
 * Cleaned reports go on to the result text and to the continuation of the canvas context.
 */
import { describe, expect, it } from 'vitest'
import { CREATION_CONTEXT_SCHEMA } from '#shared/assistant/formats/creation-context.ts'
import { canvasV3AssistantCreatedNodeDigestV1 } from '#shared/assistant/plans/created-node-digest.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { changed } from '#shared/models/protocols/testing.ts'
import { RUN } from '../../records/runs/testing.ts'
import { advanceAssistantProviderCanvasCreationContinuationV2 } from '../actions/creation-continuation.ts'
import { startIn, SUMMARY } from '../actions/testing.ts'
import { createAssistantProviderCanvasCreatePlanV2 } from '../plans/create-plan.ts'
import type { CreationPlan } from './creation-proof.ts'
import {
  cleanAssistantProviderCanvasCreateReportV2,
  cleanAssistantProviderCanvasTableReportV2,
} from './creation-report.ts'
import {
  createAssistantProviderCanvasCreationSafeResultTextV2 as resultTextOf,
  createAssistantProviderCanvasTableSafeResultTextV2,
} from './creation-result.ts'

const start = startIn('low-risk-auto')
/**
 * The plans name this digest in their arguments, so that they refer to the same canvas summary
 * that is handed to the planner beside them.
 */
const { contextDigest: snapshotDigest } = SUMMARY.creationContext!

/**
 * The identifiers are fixed, so two plans differ by their arguments alone. The digest is spread
 * after `given`, which therefore cannot replace it.
 */
const planOf = (given: object): CreationPlan =>
  createAssistantProviderCanvasCreatePlanV2({
    scope: RUN,
    requestId: 'request-1',
    providerRunId: 'cloud-1',
    modelCallRef: 'call-a',
    toolCallId: 'call-1',
    requestSequence: 1,
    startDescriptor: start,
    safeCanvasSummary: SUMMARY,
    argumentsText: JSON.stringify({ ...given, snapshotDigest }),
  })

const IMAGE = planOf({ kind: 'image', content: '一片海' })
const TABLE = planOf({ kind: 'text', mode: 'table', rows: [['海']], columns: [{ label: '镜头' }] })

const KINDS = {
  create: { plan: IMAGE, clean: cleanAssistantProviderCanvasCreateReportV2, nodeType: 'tessary-v2-basic-image' },
  table: { plan: TABLE, clean: cleanAssistantProviderCanvasTableReportV2, nodeType: 'tessary-v2-basic-table' },
}

/** As a page proves a new node. `after` are changes of the canvas as it is afterwards. */
function reportOf(
  kind: keyof typeof KINDS,
  { after = {}, facts = {} }: { after?: object; facts?: UnknownRecord } = {},
) {
  const { nodeType, plan } = KINDS[kind]
  const intent = plan.primitiveIntent
  const { actionId, binding, canvasTransactionId, executionKey, intentDigest, nodeIdentity, undoTransactionId } = intent
  const frame = { x: 10, y: 20, width: 320, height: 240 }
  // An image intent has no `tableData`, so its node carries empty data. A table must carry exactly
  // the planned data, because the cleaner works out the node's digest again from the plan.
  const data = 'tableData' in intent ? intent.tableData : {}
  const node = {
    id: nodeIdentity,
    type: nodeType,
    position: { x: 10, y: 20 },
    style: { width: 320, height: 240 },
    data,
  }
  // One digest serves twice, as `nodeDigest` of the evidence and as `postStateDigest` of the undo
  // record. The cleaner refuses a report in which the two differ.
  const nodeDigest = canvasV3AssistantCreatedNodeDigestV1(node as never)
  const receiptId = 'receipt-1'
  // The canvas may have moved on since the plan. With a planned revision of 5 the node appears at
  // 8, and the undo record below spans 7 to 8.
  const sceneRevision = binding.sceneRevision + 3
  const undoRecovery = {
    schema: 'assistant-create-node-recovery-v1',
    actionType: 'v2_create_node',
    actionId,
    receiptId,
    baseRevision: sceneRevision - 1,
    nextRevision: sceneRevision,
    postStateDigest: nodeDigest,
    targetNodeId: nodeIdentity,
    targetNodeType: nodeType,
  }
  // The old context digest covers the old revisions, so it is taken off here and a new one is
  // worked out over the changed context at the end.
  const { contextDigest: _digest, ...before } = binding
  // `after` comes last and enters the digest below. An altered context thus still agrees with its
  // own digest, and a refusal is owed to its content.
  const context = {
    ...before,
    contentRevision: binding.contentRevision + 1,
    geometryRevision: binding.geometryRevision + 1,
    sceneRevision,
    placementDigest: 'f'.repeat(64),
    ...after,
  }
  // The table's digest must equal the one worked out from the planned data. For a basic node the
  // cleaner checks just the form of the data digest, so 64 equal hex digits will do.
  const dataDigests =
    kind === 'table'
      ? { tableDataDigest: digest('assistant-provider-canvas-table-data-v2', data) }
      : { dataDigest: 'c'.repeat(64) }
  // `facts` overrides the evidence before the readback digest is taken. A case such as a frame of
  // width 0 therefore fails by its value and not by a stale digest.
  const createdNodeEvidence = { nodeIdentity, nodeType, ...dataDigests, frame, nodeDigest, ...facts }
  const shared = { receiptId, canvasTransactionId, undoTransactionId, createdNodeEvidence }
  const readback = { actionId, executionKey, intentDigest, ...shared, sceneRevision }
  return {
    protocol: `assistant-provider-canvas-${kind}-report-v2`,
    tool: 'tessary_canvas_create_node',
    status: 'verified',
    executionKey,
    intentDigest,
    mutationCount: 1,
    ...shared,
    undoRecovery,
    continuationContext: { ...context, contextDigest: digest(CREATION_CONTEXT_SCHEMA, context) },
    readbackDigest: digest(`assistant-provider-canvas-${kind}-readback-v2`, readback),
  }
}

/**
 * Borrows the identity of a full report but none of its proof, since a failed report may carry no
 * receipt or evidence. `changes` is spread last, so a case can replace the status, the count or
 * the code.
 */
const failureOf = (kind: keyof typeof KINDS, changes: object = {}) => {
  const { executionKey, intentDigest, protocol, tool } = reportOf(kind)
  const head = { protocol, tool, executionKey, intentDigest }
  return { ...head, status: 'failed', mutationCount: 0, code: 'CANVAS_REVISION_CHANGED', ...changes }
}
const clean = (kind: keyof typeof KINDS, report: unknown) => KINDS[kind].clean(report, { plan: KINDS[kind].plan })

describe.each(['create', 'table'] as const)('a page that was to %s', (kind) => {
  const { plan } = KINDS[kind]
  const family = `ASSISTANT_PROVIDER_CANVAS_${kind.toUpperCase()}_REPORT_V2_INVALID`

  it('proves the node, in words that are not its own', () => {
    // Each wave is one code point but two UTF-16 units, so this text has a `length` of 480 and
    // still meets the limit of 240. The equal results on the next line show that the page's words
    // are dropped.
    const stored = clean(kind, { ...reportOf(kind), summary: '🌊'.repeat(240) })
    expect(clean(kind, reportOf(kind))).toEqual(stored)
    expect(stored.summary).toMatch(/^已创建.+并完成画布核对。$/)
    expect(JSON.parse(resultTextOf(stored, plan))).toMatchObject({ ok: true, affectedNodeCount: 1 })
  })

  // The third member names the fault where another check speaks first: the exact key check stops a
  // failure with a receipt, and the size bound stops 33,000 characters, as more than 32,768 bytes,
  // before the plan is compared. The other cases end in the family's own code.
  it.each<[string, () => object, string?]>([
    ['too many words', () => ({ ...reportOf(kind), summary: '🌊'.repeat(241) })],
    ['no change', () => ({ ...reportOf(kind), mutationCount: 0 })],
    ['both continuations', () => ({ ...reportOf(kind), continuationState: 'reread-required' })],
    ['no continuation', () => changed(reportOf(kind), 'continuationContext', undefined)],
    ['another selection', () => reportOf(kind, { after: { selectionRevision: 99 } })],
    [
      'the same place',
      () => reportOf(kind, { after: { placementDigest: plan.primitiveIntent.binding.placementDigest } }),
    ],
    ['an earlier canvas', () => changed(reportOf(kind), 'undoRecovery.baseRevision', -1)],
    ['another node', () => reportOf(kind, { facts: { nodeIdentity: 'other' } })],
    ['no width', () => reportOf(kind, { facts: { frame: { x: 0, y: 0, width: 0, height: 1 } } })],
    ['another readback', () => ({ ...reportOf(kind), readbackDigest: 'a'.repeat(64) })],
    ['a failure that changed something', () => failureOf(kind, { mutationCount: 1 })],
    ['a reason of its own', () => failureOf(kind, { code: 'SECRET' })],
    ['a failure with a receipt', () => failureOf(kind, { receiptId: 'r' }), 'RUN_STORE_INVALID'],
    ['the report of another kind', () => reportOf(kind === 'create' ? 'table' : 'create')],
    ['too much', () => ({ ...reportOf(kind), summary: 'a'.repeat(33_000) }), 'TABLE_PLAN_V2_INVALID'],
  ])('reports %s in vain', (_name, report, fault = family) => {
    expect(() => clean(kind, report())).toThrow(fault)
  })

  it('tells the model nothing of an uncertain or altered report', () => {
    // An uncertain report may say that something changed, as the count is not held to 0 for this
    // status. It may not carry a reason, so `code` is taken out first.
    const { code: _code, ...uncertain } = failureOf(kind, { status: 'recovery-required', mutationCount: 1 })
    const stored = clean(kind, uncertain)
    expect(() => resultTextOf(stored, plan)).toThrow(`${kind.toUpperCase()}_RESULT_V2_RECOVERY_REQUIRED`)
    const failed = clean(kind, failureOf(kind))
    // Both alterations leave facts and digest at odds: the first changes the reason under the old
    // digest, the second the digest over the old facts.
    for (const altered of [
      { ...failed, code: 'USER_REJECTED' },
      { ...failed, resultDigest: 'a'.repeat(64) },
    ]) {
      expect(() => resultTextOf(altered, plan)).toThrow(`${kind.toUpperCase()}_RESULT_V2_INVALID`)
    }
  })

  it('leaves the next call what it knew, or nothing', () => {
    // The report is cleaned before it is handed on, so the continuation sees the stored form and
    // not the page's own.
    const advance = (report: object, safeCanvasSummary = SUMMARY) =>
      advanceAssistantProviderCanvasCreationContinuationV2({
        scope: RUN,
        safeCanvasSummary,
        plan,
        report: clean(kind, report),
      })
    const code = `ASSISTANT_PROVIDER_CANVAS_${kind.toUpperCase()}_CONTINUATION_V2_RECOVERY_REQUIRED`
    // Nothing was created, so the summary known before the call still holds.
    expect(advance(failureOf(kind))).toEqual(SUMMARY)
    const marks = { code, toolExecutionRecoveryRequired: true }
    // Turns the error into a plain object, so that `toEqual` compares its whole set of enumerable
    // members and an extra mark would fail the test. If nothing is thrown, the returned value is
    // compared instead and differs.
    const failing = (run: () => unknown) => {
      try {
        return run()
      } catch (error) {
        return { ...asRecord(error) }
      }
    }
    // Even a proven creation ends in an error for this summary: the canvas has to be read again
    // before another call can build on it.
    expect(failing(() => advance(reportOf(kind)))).toEqual({ ...marks, canvasReadRequired: true })
  })
})

it('a text is not taken for a table', () => {
  const stored = clean('create', failureOf('create'))
  // The plan's schema decides this before the stored report is looked at, so a report that is
  // valid for its own plan does not help.
  expect(() => createAssistantProviderCanvasTableSafeResultTextV2(stored, IMAGE)).toThrow('TABLE_RESULT_V2_INVALID')
})
