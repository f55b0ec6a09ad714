/*
 * Plans a tool call against a summary of the canvas, has a test page carry out the planned change,
 * and checks what report and follow-up summary are accepted for it. The order matters: the summary
 * is read first and the intent is bound to it, then the page commits, and only a new reading gives
 * the revision and context that the report must carry. Reports are built by hand from the intent,
 * so that single fields can be falsified. Changes that failed or were cancelled take the shorter
 * way from intent to report to the text the model reads.
 */
import { describe, expect, it } from 'vitest'
import { advanceAssistantProviderCanvasContinuationSummaryV1 } from '#main/assistant/cloud-agent/first-version/continuation-summary.ts'
import {
  type ArrangeIntent,
  createAssistantProviderCanvasExecutionIntentV1,
  type CreateNodeIntent,
  expectedMutationCount,
  type MoveIntent,
  type ProviderCanvasExecutionIntent,
} from '#main/assistant/cloud-agent/plans/canvas-tool-intent.ts'
import {
  cleanAssistantProviderCanvasToolReportV1,
  createAssistantProviderCanvasSafeResultTextV1,
} from '#main/assistant/cloud-agent/plans/canvas-tool-report.ts'
import { projectAssistantVerifiedCreatedSummary } from '#main/assistant/cloud-agent/plans/created-summary.ts'
import { buildAssistantCanvasContext, buildCanvasBinding } from '#pages/assistant/gateway/capture/canvas-binding.ts'
import { buildSafeCanvasSummary } from '#pages/assistant/gateway/capture/safe-summary.ts'
import { runPreparedAssistantSelectedLayout } from '#pages/assistant/gateway/changes/arrange-selection.ts'
import { runPreparedAssistantNodeCreation } from '#pages/assistant/gateway/changes/create-node.ts'
import { testCanvasHost } from '#pages/assistant/gateway/testing.ts'
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import { testNode } from '#shared/canvas/testing.ts'
import { catalogModel } from '#shared/generation/requests/testing.ts'
import { pickMembers } from '#shared/kit/values.ts'
import { changed } from '#shared/models/protocols/testing.ts'

// A call of the service's model becomes a change that the page carries out, and the page's report an answer to the model.

function openCanvas(selected: readonly string[] = []) {
  // Nodes stand at fractional positions, roughly (0.1, 0), (700.8, 33.3) and (1401.5, 66.6), so
  // the plan and the page have to agree on any rounding as well.
  const nodes = ['a', 'b', 'c'].map((id, index) => ({
    ...testNode('text', id, { x: 0.1 + index * 700.7, y: index * 33.3 }),
    selected: selected.includes(id),
  }))
  const page = testCanvasHost({ nodes }, [catalogModel([{ id: 'hd', label: '高清' }], { id: 'painter' })])
  // Takes a new capture on each call, so a call after a change shows the changed canvas, while
  // `safeCanvasSummary` stays the reading from before it.
  const readSummary = () =>
    cleanAssistantSafeCanvasSummaryV1(buildSafeCanvasSummary(buildAssistantCanvasContext(page.take()!)))
  const safeCanvasSummary = readSummary()
  // Every plan is bound to that first reading, even one made after a change. The identities
  // besides `toolCallId` are fixed, so two plans with equal arguments differ only by the call. The
  // type parameter is a plain cast: the caller has to name the intent type that belongs to the
  // tool.
  const plan = <Intent extends ProviderCanvasExecutionIntent>(toolName: string, args: unknown, toolCallId = 'call') =>
    createAssistantProviderCanvasExecutionIntentV1({
      scope: { ...page.scope, threadId: 'thread', runId: 'run' },
      requestId: 'request',
      providerRunId: 'cloud-run',
      modelCallRef: 'model-call',
      toolCallId,
      toolName: `tessary_canvas_${toolName}`,
      argumentsText: JSON.stringify(args),
      safeCanvasSummary,
      assistantModeId: 'low-risk-auto',
    }) as Intent
  return { ...page, plan, readSummary, safeCanvasSummary }
}

/**
 * `fields` comes last, so a verified report can replace the count of 0 that suits a change that
 * never happened.
 */
const reportOf = (intent: ProviderCanvasExecutionIntent, fields: object) => ({
  protocol: 'assistant-provider-canvas-tool-report-v1',
  tool: intent.toolName,
  executionKey: intent.executionKey,
  intentDigest: intent.intentDigest,
  mutationCount: 0,
  ...fields,
})

/** Of the one change after which the scene stands at `revision`. */
const verifiedReport = (intent: ProviderCanvasExecutionIntent, revision: number, recovery: object, fields = {}) =>
  reportOf(intent, {
    status: 'verified',
    mutationCount: expectedMutationCount(intent),
    readbackDigest: 'a'.repeat(64),
    receiptId: 'receipt',
    canvasTransactionId: intent.canvasTransactionId,
    undoTransactionId: intent.undoTransactionId,
    undoRecovery: {
      actionId: intent.actionId,
      receiptId: 'receipt',
      baseRevision: revision - 1,
      nextRevision: revision,
      ...recovery,
    },
    ...fields,
  })

/**
 * Treats each node as if it had started at the origin: a move by (40, -10) is reported as 0 to 40
 * and 0 to -10. The true positions are not needed, as long as after minus before equals the delta.
 */
const movedNode = ({ deltaX, deltaY, node }: MoveIntent['moves'][number]) => ({
  targetNodeId: node,
  targetNodeType: 'tessary-v2-basic-text',
  beforeX: 0,
  beforeY: 0,
  afterX: deltaX,
  afterY: deltaY,
  deltaX,
  deltaY,
})

describe('an arrangement', () => {
  it.each(['grid', 'horizontal', 'vertical'])('as %s moves the nodes exactly as the page would', (layout) => {
    const { capture, host, plan, safeCanvasSummary, take } = openCanvas(['a', 'b', 'c'])
    const intent = plan<ArrangeIntent>('arrange_selected', { layout })
    // The page's request has flat fields where the intent nests or names them differently: digest
    // and revision come out of `binding`, `layout` becomes `layoutMode` and `gap` becomes
    // `gapWorld`.
    const arrange = () =>
      runPreparedAssistantSelectedLayout(host, capture, {
        ...intent,
        contextDigest: intent.binding.contextDigest,
        sceneRevision: intent.binding.sceneRevision,
        layoutMode: intent.layout,
        gapWorld: intent.gap,
      })
    expect(arrange()).toMatchObject({ status: 'committed' })
    const nodes = intent.moves.map(movedNode)
    const recovery = { schema: 'assistant-selected-layout-recovery-v1', actionType: 'v2_move_node', nodes }
    // The revision is read after the commit, and the report takes one less as its base. Had the
    // page advanced by more than one, that base would no longer be the revision the plan was made
    // on.
    const given = verifiedReport(intent, buildCanvasBinding(take()!).sceneRevision, recovery)
    const report = cleanAssistantProviderCanvasToolReportV1(given, { intent })
    // Compared whole, so the text for the model can gain no node ids, digests or undo details
    // unnoticed.
    expect(JSON.parse(createAssistantProviderCanvasSafeResultTextV1(report, { intent, safeCanvasSummary }))).toEqual({
      ok: true,
      protocol: 'assistant-provider-canvas-tool-result-v1',
      tool: 'tessary_canvas_arrange_selected',
      status: 'verified',
      affectedNodeCount: intent.moves.length,
      receiptId: 'receipt',
      undoAvailable: true,
    })
    // Each row spoils one field of a report that has just been accepted, so the refusal can only
    // come from that field. The count of 1 is too low for this arrangement, and the other rows
    // break the link to the intent, the receipt or the revision.
    for (const [path, value] of [
      ['undoRecovery.nodes.0.targetNodeId', 'other'],
      ['undoRecovery.baseRevision', 7],
      ['undoRecovery.receiptId', 'other'],
      ['mutationCount', 1],
      ['canvasTransactionId', 'other'],
      ['intentDigest', 'b'.repeat(64)],
    ] as const) {
      expect(() => cleanAssistantProviderCanvasToolReportV1(changed(given, path, value), { intent })).toThrow(
        'ASSISTANT_PROVIDER_CANVAS_TOOL_CONTRACT_INVALID',
      )
    }
  })
})

describe('after a verified arrangement', () => {
  // Carries out a real arrangement and then writes the result that a run would hold about it. Each
  // call opens its own canvas, so no test sees the changes of another.
  function arrange() {
    const { capture, host, plan, readSummary, safeCanvasSummary, scope } = openCanvas(['a', 'b', 'c'])
    const intent = plan<ArrangeIntent>('arrange_selected', { layout: 'horizontal' })
    const { binding, executionKey, gap: gapWorld, intentDigest, layout: layoutMode } = intent
    runPreparedAssistantSelectedLayout(host, capture, {
      ...intent,
      contextDigest: binding.contextDigest,
      sceneRevision: binding.sceneRevision,
      layoutMode,
      gapWorld,
    })
    // Must follow the layout run: its `creationContext` goes into the result as the state after
    // the change.
    const shown = readSummary()
    const result = {
      status: 'verified',
      mutationCount: intent.moves.length,
      executionKey,
      intentDigest,
      transactionId: intent.canvasTransactionId,
      receiptId: 'receipt',
      readbackDigest: 'a'.repeat(64),
      undoAvailable: true,
      undoRecovery: {
        schema: 'assistant-selected-layout-recovery-v1',
        actionId: intent.actionId,
        receiptId: 'receipt',
        baseRevision: binding.sceneRevision,
        nextRevision: binding.sceneRevision + 1,
        nodes: intent.moves.map(movedNode),
      },
      continuationContext: shown.creationContext,
    }
    const execution = { intent, binding, executionKey, intentDigest, expectedMutationCount: intent.moves.length }
    const given = { scope: { ...scope, threadId: 'thread', runId: 'run' }, safeCanvasSummary, execution, result }
    // Without a path it passes the consistent input on, with one it replaces a single value in it.
    // The cast to `never` lets values through that the types would forbid.
    const advance = (path = '', value?: unknown) =>
      advanceAssistantProviderCanvasContinuationSummaryV1((path ? changed(given, path, value) : given) as never)
    return { advance, intent, safeCanvasSummary, shown }
  }

  it('the run knows the canvas as the page shows it', () => {
    const { advance, shown } = arrange()
    // The prose and the overview are left out of the comparison; every remaining field has to
    // match what the page itself reports.
    const { canvasOverview: _overview, summary: _summary, ...facts } = shown
    expect(advance()).toMatchObject(facts)
  })

  // The last column is a part of the expected message. The `failed` row keeps the mutation count
  // of the successful arrangement, and that contradiction is what gets refused; a true failure
  // with a count of 0 is accepted in the next test.
  it.each<[string, unknown, string]>([
    ['result.status', 'recovery-required', 'RECOVERY_REQUIRED'],
    ['result.status', 'failed', 'zero-write Canvas continuation reports a mutation'],
    ['result.intentDigest', 'b'.repeat(64), 'owner identity is invalid'],
    ['result.mutationCount', 1, 'lacks one exact verified receipt'],
    ['result.undoRecovery.nodes.0.deltaX', 7, 'proof differs from its verified moves'],
    ['result.continuationContext', undefined, 'TOOL_CONTRACT_INVALID'],
  ])('nothing is taken on trust: %s as %s', (path, value, refusal) => {
    expect(() => arrange().advance(path, value)).toThrow(refusal)
  })

  it('a change counts once, and what was refused changes nothing', () => {
    const { advance, intent, safeCanvasSummary } = arrange()
    // The inner call gives the summary after the change. Using it as the starting point again
    // fails because the execution is still bound to the earlier revision, so one result cannot be
    // applied twice.
    expect(() => advance('safeCanvasSummary', advance())).toThrow('BINDING_CHANGED')
    // Even a failure has to carry the key and digest of its intent. With a count of 0 it needs no
    // receipt or recovery, and the summary comes back equal to the one put in.
    const result = { status: 'failed', mutationCount: 0, ...pickMembers(intent, ['executionKey', 'intentDigest']) }
    expect(advance('result', result)).toEqual(safeCanvasSummary)
  })
})

it('a created node is known to the run as the page shows it', () => {
  const { capture, host, plan, readSummary, safeCanvasSummary } = openCanvas(['a'])
  const intent = plan<CreateNodeIntent>('create_node', { kind: 'image', title: ' 海 ', content: '一片海\n' })
  // The title loses its outer spaces, while the content keeps its final line break.
  expect(intent.arguments).toEqual({ kind: 'image', title: '海', content: '一片海\n' })
  const request = { ...intent, ...intent.arguments, authorization: 'consumed' }
  expect(runPreparedAssistantNodeCreation(host, capture, request)).toMatchObject({ status: 'committed' })
  const shown = readSummary()
  const continuationContext = shown.creationContext!
  const recovery = {
    schema: 'assistant-create-node-recovery-v1',
    actionType: 'v2_create_node',
    postStateDigest: 'a'.repeat(64),
    targetNodeId: intent.nodeIdentity,
    targetNodeType: 'tessary-v2-basic-image',
  }
  const given = verifiedReport(intent, shown.sceneRevision!, recovery, { continuationContext })
  // Has no expectation around it: accepting the report means not throwing, and it shows that the
  // refusal below is due to the missing context alone.
  cleanAssistantProviderCanvasToolReportV1(given, { intent })
  expect(() =>
    cleanAssistantProviderCanvasToolReportV1({ ...given, continuationContext: undefined }, { intent }),
  ).toThrow()

  // Starts from the summary before the creation and gets the new state from the continuation
  // context, without reading the canvas again.
  const next = projectAssistantVerifiedCreatedSummary(safeCanvasSummary, continuationContext, 'image')
  const { canvasOverview, contextDigest, nodeCapabilityDescriptorBindingV2, sceneRevision } = shown
  expect(next).toMatchObject({
    contextDigest,
    nodeCapabilityDescriptorBindingV2,
    sceneRevision,
    creationContext: continuationContext,
  })
  // Only the counts have to agree with the page. The overview is marked as truncated whatever the
  // page says of its own.
  expect(next.canvasOverview).toMatchObject({
    nodeCount: canvasOverview!.nodeCount,
    typeCounts: canvasOverview!.typeCounts,
    truncated: true,
  })
})

it('the same call is the same action, and another call another one', () => {
  const { plan } = openCanvas(['a'])
  const move = (toolCallId: string) => plan<MoveIntent>('move_selected', { direction: 'up', distance: 40 }, toolCallId)
  expect(move('call')).toEqual(move('call'))
  expect(move('call')).toMatchObject({ targetNodeId: 'a', deltaX: 0, deltaY: -40 })
  // Collects the ids that two calls with equal arguments share, so an empty list means that all
  // four depend on the call id.
  const ids = ['actionId', 'executionKey', 'canvasTransactionId', 'undoTransactionId'] as const
  expect(ids.filter((id) => move('call')[id] === move('other')[id])).toEqual([])
})

// All of these are refused while planning, before a page could act. The arguments of the first row
// are valid in themselves: the test above plans the same move with one node selected.
it.each<[string, string, unknown]>([
  ['two selected nodes for a move', 'move_selected', { direction: 'up', distance: 40 }],
  ['a distance of 0', 'move_selected', { direction: 'up', distance: 0 }],
  ['a gap that is too wide', 'arrange_selected', { layout: 'grid', gap: 161 }],
  ['an unknown layout', 'arrange_selected', { layout: 'circle' }],
  ['a configured text', 'create_node', { kind: 'text', configuration: {} }],
  ['a title of two lines', 'create_node', { kind: 'text', title: 'a\nb' }],
  [
    'a control of the wrong type',
    'create_node',
    { kind: 'image', configuration: { snapshotDigest: 'a'.repeat(64), raw: 1 } },
  ],
  ['a tool of another kind', 'read_context', {}],
])('%s is refused', (_, toolName, args) => {
  expect(() => openCanvas(['a', 'b']).plan(toolName, args)).toThrow('ASSISTANT_PROVIDER_CANVAS_TOOL_CONTRACT_INVALID')
})

describe('the model hears of a change that did not happen', () => {
  // One canvas serves all the tests below, because they only plan and report and never carry out a
  // change.
  const { plan, safeCanvasSummary } = openCanvas()
  const { nodeConfigurationCapabilities } = safeCanvasSummary as {
    nodeConfigurationCapabilities: { snapshotDigest: string }
  }
  const { snapshotDigest } = nodeConfigurationCapabilities
  // Adds the digest of this canvas's own capabilities, so a configuration differs from a valid one
  // only in the choice under test. Without an argument the `configuration` key is absent
  // altogether.
  const create = (configuration?: object) =>
    plan<CreateNodeIntent>('create_node', {
      kind: 'image',
      ...(configuration && { configuration: { snapshotDigest, ...configuration } }),
    })
  const tell = (intent: ProviderCanvasExecutionIntent, fields: object) => {
    const report = cleanAssistantProviderCanvasToolReportV1(reportOf(intent, fields), { intent })
    return JSON.parse(createAssistantProviderCanvasSafeResultTextV1(report, { intent, safeCanvasSummary })) as unknown
  }

  it('why', () => {
    const cancelled = { status: 'cancelled', code: 'USER_CANCELLED' }
    expect(tell(create(), cancelled)).toMatchObject({
      ok: false,
      ...cancelled,
      message: '用户已经取消这个画布操作，本次没有修改。',
    })
    // A code such as `canvas-busy` is not passed on: the model gets the general code in its place,
    // unlike `USER_CANCELLED` above, which reaches it unchanged.
    expect(tell(create(), { status: 'failed', code: 'canvas-busy' })).toMatchObject({ code: 'CANVAS_ACTION_FAILED' })
  })

  it('which choices it has', () => {
    const failed = { status: 'failed', code: 'CANVAS_ACTION_FAILED' }
    // Planning lets a ratio of 7:1 through, so the choices reach the model only with the answer to
    // the failed action.
    expect(tell(create({ aspectRatio: '7:1' }), failed)).toMatchObject({
      message: expect.stringMatching(/画面比例可选：1:1、/),
    })
    // The id has the form of a model choice but names none on offer. The pattern is tied to the
    // start, so the message must open by saying that no node was created.
    expect(tell(create({ modelChoiceId: `model-${'0'.repeat(48)}` }), failed)).toMatchObject({
      message: expect.stringMatching(/^没有创建节点；模型可选：/),
    })
  })

  it('nothing of an outcome that nobody can prove', () => {
    // Throws instead of returning a text, since either success or failure would be a claim about
    // the canvas that the report does not support.
    expect(() => tell(create(), { status: 'recovery-required' })).toThrow('TOOL_RECOVERY_REQUIRED')
  })
})
