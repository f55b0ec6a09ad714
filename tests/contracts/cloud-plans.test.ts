/*
 * Covers plans that create nodes and plans that move the camera to nodes. A page, its summary and
 * a start descriptor are built once when the module loads and shared by the tests, and create and
 * focus make a fresh plan from them at each call. Plans are stored, read back, altered in one
 * place to see them refused, and in one test compared with fixed digests. A creation rests on the
 * canvas summary or on an earlier query, and a focus on what a query has shown.
 */
import { expect, it } from 'vitest'
import {
  assertPlanDescriptorV2,
  type CanvasPlan,
  cleanAssistantProviderCanvasPlanV2,
  describeAssistantProviderCanvasPlanV2,
  readAssistantProviderCanvasPlanIdentityV2,
} from '#main/assistant/cloud-agent/plans/canvas-plan.ts'
import { createAssistantProviderCanvasCreatePlanV2 } from '#main/assistant/cloud-agent/plans/create-plan.ts'
import {
  assertFocusPlanSourceV2,
  cleanFocusArgumentsV2,
  createFocusPlanV2,
  type FocusPlanInput,
} from '#main/assistant/cloud-agent/plans/focus-plan.ts'
import { cleanFocusReportV2, focusSafeResultV2 } from '#main/assistant/cloud-agent/plans/focus-report.ts'
import { createAssistantProviderQueryCreationSourceV2 } from '#main/assistant/cloud-agent/plans/query-source.ts'
import { openRecorded, REQUEST } from '#main/assistant/cloud-agent/store/testing.ts'
import { buildAssistantCanvasContext } from '#pages/assistant/gateway/capture/canvas-binding.ts'
import { buildSafeCanvasSummary } from '#pages/assistant/gateway/capture/safe-summary.ts'
import { runPreparedAssistantTableCreationV2 } from '#pages/assistant/gateway/changes/provider-mutation.ts'
import { testCanvasHost } from '#pages/assistant/gateway/testing.ts'
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import { testNode } from '#shared/canvas/testing.ts'
import { catalogModel } from '#shared/generation/requests/testing.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { changed } from '#shared/models/protocols/testing.ts'
import { startOf } from './cloud-start.ts'

// Plans of a run with the second catalogue, made from what a page says of its canvas.

const HEX = 'a'.repeat(64)
const NODE_REF = `node-${'1'.repeat(48)}`
/**
 * Turns a plan into what a reader of stored data would get: plain values parsed from canonical
 * JSON.
 */
const asStored = (value: unknown) => JSON.parse(canonicalJson(value)) as unknown

const page = testCanvasHost({ nodes: [testNode('text', 'a')] }, [
  catalogModel([{ id: 'hd', label: '高清' }], { id: 'painter' }),
])
const scope = { ...page.scope, threadId: 'thread', runId: 'run' }
/**
 * Taken once, before a test runs. The table that a later test commits to the shared page therefore
 * does not show up in this summary or in the start.
 */
const summary = cleanAssistantSafeCanvasSummaryV1(buildSafeCanvasSummary(buildAssistantCanvasContext(page.take()!)))
const start = startOf(scope, summary)
const creationContext = summary.creationContext!
const identity = { scope, requestId: 'request', providerRunId: 'cloud-run', modelCallRef: 'model-call' }
/**
 * The call that plans. Its toolCallId must differ from the 'query' in capture, because a query
 * source that names the planning call itself is refused below.
 */
const call = { ...identity, toolCallId: 'call', requestSequence: 5 }

/** As an earlier query has shown the canvas. */
const capture = {
  bundle: {
    identity: { ...identity, toolCallId: 'query' },
    captureId: `capture-${'0'.repeat(36)}`,
    openedDigest: HEX,
    readAt: 1000,
    expiresAt: 301_000,
    safeSummary: summary,
    creationContext,
    source: { snapshotDigest: HEX, nodes: [{ privateId: 'a', descriptor: { nodeRef: NODE_REF, nodeDigest: HEX } }] },
    descriptor: { descriptorDigest: start.nodeCapabilityDescriptorDigest },
  },
  sealed: { sealedDigest: HEX },
} as unknown as FocusPlanInput['capture']

/**
 * By default the digest is that of the creation context in the summary. querySource is left out
 * altogether when it is not given, and args could override the digest because it is spread last.
 */
const create = (args: object, snapshotDigest = creationContext.contextDigest, querySource?: unknown) =>
  createAssistantProviderCanvasCreatePlanV2({
    ...call,
    startDescriptor: start,
    safeCanvasSummary: summary,
    argumentsText: JSON.stringify({ snapshotDigest, ...args }),
    ...(querySource !== undefined && { querySource }),
  })
const focus = () =>
  createFocusPlanV2({
    ...call,
    startDescriptor: start,
    arguments: cleanFocusArgumentsV2(JSON.stringify({ nodeRefs: [NODE_REF], snapshotDigest: HEX })),
    capture,
  })

/**
 * One column and two rows of one cell each, the second cell empty, which is allowed. Tests spread
 * it and change one part.
 */
const TABLE = { kind: 'text', mode: 'table', title: '分镜', columns: [{ label: '镜头' }], rows: [['海'], ['']] }

// The last column is the path of a value that gets replaced. For the table and the focus it lies
// in the primitive intent and not in the arguments, so both halves of a plan are shown to be
// guarded.
it.each<[string, () => CanvasPlan, string, string]>([
  ['image', () => create({ kind: 'image', content: '一片海' }), '创建图片节点（草稿）', 'arguments.content'],
  ['text', () => create({ kind: 'text', title: '说明' }), '创建文本节点（草稿）', 'arguments.title'],
  ['table', () => create(TABLE), '创建表格模式文本节点（草稿）', 'primitiveIntent.tableData.title'],
  ['focus', focus, '聚焦画布节点（只移动镜头）', 'primitiveIntent.targets.0.nodeRef'],
])('a plan for %s comes out the same whenever it is read, and no other in its place', (carrier, plan, text, path) => {
  // plan is a function and is called anew for each comparison, so the test also shows that
  // planning twice gives equal plans.
  const stored = asStored(plan())
  expect(cleanAssistantProviderCanvasPlanV2(stored)).toEqual(plan())
  expect(assertPlanDescriptorV2(stored, start)).toEqual(plan())
  expect(describeAssistantProviderCanvasPlanV2(stored)).toEqual({ carrier, summary: text })
  expect(readAssistantProviderCanvasPlanIdentityV2(stored)).toMatchObject({ ...call, planDigest: plan().planDigest })
  expect(() => cleanAssistantProviderCanvasPlanV2(changed(stored, path, '别的'))).toThrow()
  // Here the plan is intact and the start is another one: a different prompt is enough for the
  // plan not to belong to it.
  expect(() => assertPlanDescriptorV2(stored, { ...start, prompt: '画山' })).toThrow('plan of another start')
})

it('tables and camera moves are planned as in the journals of earlier versions, where they are read again', async () => {
  const started = await openRecorded('owners').readStartDescriptor(REQUEST)
  // Narrows the type for the lines below, and names the status if the recorded run cannot be read.
  if (started.status !== 'ok') throw new Error(started.status)
  const { descriptor: startDescriptor } = started
  const { modelCallRef, safeCanvasSummary } = startDescriptor
  const ofRun = { ...REQUEST, providerRunId: 'cloud-1', modelCallRef: modelCallRef!, toolCallId: 'call' }
  const first = { ...ofRun, requestSequence: 5, startDescriptor }
  const { contextDigest: snapshotDigest } = safeCanvasSummary.creationContext as { readonly contextDigest: string }
  const plan = (args: object) =>
    createAssistantProviderCanvasCreatePlanV2({
      ...first,
      safeCanvasSummary,
      argumentsText: JSON.stringify({ ...args, snapshotDigest }),
    }).planDigest
  const { bundle, sealed } = capture
  // Moves the shared capture over to the recorded run: identity, summary, creation context and
  // descriptor digest have to agree with the start that the focus is planned for.
  const shown = {
    ...bundle,
    identity: { ...ofRun, toolCallId: 'query' },
    safeSummary: safeCanvasSummary,
    creationContext: safeCanvasSummary.creationContext,
    descriptor: { descriptorDigest: startDescriptor.nodeCapabilityDescriptorDigest },
  } as unknown as typeof bundle
  const wanted = cleanFocusArgumentsV2(JSON.stringify({ nodeRefs: [NODE_REF], snapshotDigest: HEX }))
  // The digests are written out and not computed, so a change in how these plans are built or
  // hashed shows up here. Taking over new values to make the test pass would give up the match
  // with plans already stored.
  expect({
    table: plan(TABLE),
    template: plan({ kind: 'text', mode: 'table', template: 'shot-list' }),
    focus: createFocusPlanV2({ ...first, arguments: wanted, capture: { bundle: shown, sealed } }).planDigest,
  }).toEqual({
    table: 'a80d28e731fb8019f7e08d8604387deda063fa9ac574a32ed094725747e1b7a0',
    template: '6f100c4fd0b0d20f6137d95d7b2b6a4e60c56c938c1496531510b159213a0579',
    focus: '82ab2c18b87e2dbdbf1259259c00d5b4a7ce81181e32722c36eeb098b1308a84',
  })
})

it('the page takes a planned table as it is', () => {
  // Each wave is one character but two UTF-16 units, so the title has 40 characters and a length
  // of 80. Planner and page must both accept it.
  const { primitiveIntent } = create({ ...TABLE, title: '🌊'.repeat(40) })
  const result = runPreparedAssistantTableCreationV2(page.host, page.capture, {
    intent: asStored(primitiveIntent),
    authorization: 'consumed',
  })
  expect(result).toMatchObject({ status: 'committed' })
})

it('a plan may rest on what an earlier query has shown', () => {
  // The plan keeps two digests apart: its arguments hold the query's digest (HEX) as the model
  // gave it, while the primitive intent holds the digest of the creation context. Without the
  // source, HEX matches nothing and the canvas counts as changed.
  const source = createAssistantProviderQueryCreationSourceV2(capture)
  const plan = create(TABLE, HEX, source)
  expect(plan).toMatchObject({
    arguments: { snapshotDigest: HEX },
    primitiveIntent: { arguments: { snapshotDigest: creationContext.contextDigest } },
  })
  expect(cleanAssistantProviderCanvasPlanV2(asStored(plan))).toEqual(plan)
  expect(() => create({ kind: 'text' }, HEX)).toThrow('the canvas changed')
  // Each entry spoils one field of a good source: an expiry of 61,000 in place of 301,000, a query
  // with the same toolCallId as the plan, another model call, and another seal.
  for (const [path, value] of [
    ['expiresAt', 61_000],
    ['identity.toolCallId', 'call'],
    ['identity.modelCallRef', 'another'],
    ['sealedDigest', 'b'.repeat(64)],
  ] as const) {
    expect(() => create({ kind: 'text' }, HEX, changed(source, path, value))).toThrow(
      'QUERY_CREATION_SOURCE_V2_INVALID',
    )
  }
})

// Each row is refused under its own code, which tells the stage that noticed it. The two
// configuration rows carry the valid configuration digest, so it is the ratio or the control that
// fails and not a stale snapshot.
it.each<[string, object, string]>([
  ['a picture as a table', { kind: 'image', mode: 'table' }, 'BASIC_PLAN_V2_INVALID'],
  ['a row that does not fit', { ...TABLE, rows: [['a', 'b']] }, 'TABLE_ARGUMENTS_V2_INVALID'],
  ['a template that is not offered', { ...TABLE, template: 'none' }, 'TABLE_PLAN_V2_INVALID'],
  [
    'a ratio that is not offered',
    {
      kind: 'image',
      configuration: { snapshotDigest: creationContext.nodeConfigurationSnapshotDigest, aspectRatio: '7:1' },
    },
    'CONFIGURATION_V2_ARGUMENTS_INVALID',
  ],
  [
    'a control that the model has not',
    { kind: 'image', configuration: { snapshotDigest: creationContext.nodeConfigurationSnapshotDigest, stylize: 5 } },
    'CONFIGURATION_V2_ARGUMENTS_INVALID',
  ],
])('%s is refused', (_, args, code) => {
  expect(() => create(args)).toThrow(code)
})

it('a plan that names the same part over and over is refused once it weighs too much', () => {
  // Twelve rounds, each making an array of 20 references to the one before. In memory that is a
  // handful of small arrays, but walked by value it has 20^12, about 4 * 10^15, ends. The cleaner
  // has to give up at a limit, or this test would not finish.
  const canvasFacts = Array.from({ length: 12 }).reduce<unknown>((part) => Array.from({ length: 20 }, () => part), [])
  const plan = { ...create({ kind: 'text' }), canvasFacts }
  expect(() => cleanAssistantProviderCanvasPlanV2(plan)).toThrow('BASIC_PLAN_V2_INVALID')
})

it('a focus is told in fixed words, and only of nodes that the query has shown', () => {
  const plan = focus()
  const { executionKey, intentDigest } = plan.primitiveIntent
  // A valid report apart from its summary, which is free text. The result below carries a fixed
  // sentence instead, so words from the page do not reach the model.
  const report = {
    protocol: 'assistant-provider-canvas-focus-report-v2',
    tool: plan.toolName,
    status: 'verified',
    executionKey,
    intentDigest,
    mutationCount: 0,
    presentation: 'already-visible',
    summary: '随便写的',
  }
  expect(JSON.parse(focusSafeResultV2(cleanFocusReportV2(report, plan), plan))).toMatchObject({
    status: 'succeeded',
    summary: '已发起节点定位，未修改画布内容',
    targetCount: 1,
  })
  // A discarded presentation, a count of one change, and the key of another execution are each
  // refused, though the rest of the report is valid.
  for (const wrong of [{ presentation: 'discarded' }, { mutationCount: 1 }, { executionKey: 'other' }]) {
    expect(() => cleanFocusReportV2({ ...report, ...wrong }, plan)).toThrow('FOCUS_REPORT_V2_INVALID')
  }
  assertFocusPlanSourceV2(plan, start, capture.bundle)
  // The reference and its digest stay the same and only the node behind them becomes 'b'. The plan
  // was made for 'a', so it must not be carried out on this query.
  const moved = changed(capture.bundle, 'source.nodes.0.privateId', 'b') as typeof capture.bundle
  expect(() => assertFocusPlanSourceV2(plan, start, moved)).toThrow('differs from its query')
})
