/*
 * Checks that a change planned on the main side comes out the same when it is planned again or
 * read back, and that the page can carry it out. openCanvas builds a small canvas, captures it as
 * a query would, and returns helpers that turn tool arguments into plans over that capture. The
 * main table test makes a plan twice, stores it, reads it back, alters it to see it refused, and
 * runs it on the page last. The other tests hold a plan to its source, a generation to one
 * execution identity, and malformed arguments to their error texts.
 */
import { expect, it } from 'vitest'
import { createAssistantCanvasDetailReferencesFromQuery } from '#main/assistant/context/detail-references.ts'
import { getAssistantToolCapabilityV2 } from '#main/assistant/cloud-agent/catalogue/catalogues.ts'
import type { ObjectSchema } from '#main/assistant/cloud-agent/catalogue/types.ts'
import {
  assertPlanDescriptorV2,
  describeAssistantProviderCanvasPlanV2,
} from '#main/assistant/cloud-agent/plans/canvas-plan.ts'
import {
  cleanGenerationActionPlanV2,
  createGenerationActionPlanV2,
} from '#main/assistant/cloud-agent/plans/generation-action-plan.ts'
import { generationExecutionRequestV2 } from '#main/assistant/cloud-agent/plans/generation-plan.ts'
import {
  cleanAssistantProviderCanvasMutationArgumentsV2,
  type MutationToolName,
} from '#main/assistant/cloud-agent/plans/mutation-arguments.ts'
import type { MutationDetail } from '#main/assistant/cloud-agent/plans/mutation-operation.ts'
import {
  assertMutationPlanSourceV2,
  cleanAssistantProviderCanvasMutationPlanV2,
  createAssistantProviderCanvasMutationPlanV2,
  type MutationPlanInput,
} from '#main/assistant/cloud-agent/plans/mutation-plan.ts'
import { buildAssistantCanvasContext } from '#pages/assistant/gateway/capture/canvas-binding.ts'
import { buildSafeCanvasSummary } from '#pages/assistant/gateway/capture/safe-summary.ts'
import { runPreparedAssistantMutationPlanV2 } from '#pages/assistant/gateway/changes/provider-mutation.ts'
import { testCanvasHost } from '#pages/assistant/gateway/testing.ts'
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import { checkProviderMutationOperation, UPDATE_TOOL } from '#shared/assistant/provider/mutation-intent.ts'
import { detailFacade } from '#shared/assistant/facades/detail.ts'
import { testEdge, testGroup, testNode } from '#shared/canvas/testing.ts'
import { createTableData } from '#shared/canvas/table/templates.ts'
import { catalogModel } from '#shared/generation/requests/testing.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { changed } from '#shared/models/protocols/testing.ts'
import { captureCanvas, overWire, queryScope } from './canvas-capture.ts'
import { startOf } from './cloud-start.ts'

// A change that a cloud run's model asks for is planned over the saved canvas, and the page comes to the same.

const HEX = 'a'.repeat(64)

/**
 * The tests pick nodes by position: 0 is the text, 1 the table, 2 the image, 3 and 4 are 'c' and
 * 'd'. Adding a node in between shifts what nodeRefs and generate point at.
 */
function openCanvas() {
  const table = createTableData(
    'blank',
    '表',
    [
      { title: 'a', width: 160 },
      { title: 'b', width: 160 },
    ],
    [{}, {}],
  )
  const nodes = [
    testNode('text', 'text', { data: { text: '一片海' } }),
    testNode('table', 'table', { x: 900, y: 33.3, data: { ...table, updatedAt: 1 } }),
    testNode('image', 'image', { x: 1800, data: { prompt: '一片海', modelId: 'painter' } }),
    testNode('text', 'c', { x: 2700 }),
    testNode('text', 'd', { x: 3600 }),
  ]
  // slice(3) takes 'c' and 'd', so the text, table and image nodes stay outside the group and can
  // be put into a new one.
  const groups = [testGroup('group', nodes.slice(3))]
  const models = [catalogModel([{ id: 'hd', label: '高清' }], { id: 'painter' })]
  const page = testCanvasHost({ nodes, edges: [testEdge('text', 'image')], groups }, models)
  const captured = captureCanvas(page)
  const { descriptor, identity, references, source } = captured
  const { scope } = identity
  const safeSummary = cleanAssistantSafeCanvasSummaryV1(
    buildSafeCanvasSummary(buildAssistantCanvasContext(page.take()!)),
  )
  const call = { scope, requestId: 'request', providerRunId: 'cloud-run', modelCallRef: 'model-call' }
  // What an earlier query is taken to have shown. Its toolCallId 'query' differs from the 'call'
  // that is planned, while scope, request, provider run and model call are shared by both.
  const bundle = {
    identity: { ...call, toolCallId: 'query' },
    captureId: identity.captureId,
    openedDigest: HEX,
    readAt: 1000,
    expiresAt: 301_000,
    source,
    safeSummary,
    creationContext: safeSummary.creationContext,
    descriptor,
    references: references.exportPrivateState(),
    mediaCatalogFacts: overWire(page.take()!.mediaCatalogFacts),
    storageBinding: { storage: { storageKind: 'project', canvasId: 'canvas-1', rootPath: '/projects/film' } },
  }

  /** As the model has read the node. */
  function readDetails(nodeRef: string, nodeDigest: string): MutationDetail {
    // One reference owner goes into the session and also gives the local references, so a rangeRef
    // or cellRef that a test takes from the page can be matched with them when the change is
    // planned.
    const referenceOwner = createAssistantCanvasDetailReferencesFromQuery({ ...bundle, scope }, nodeRef)
    const { facts } = overWire(captured.captures.detail({ ...identity, nodeRef }))
    const session = detailFacade.createAssistantCanvasNodeDetailFromFactsV2({
      querySource: source,
      referenceOwner,
      facts: {
        schema: 'assistant-canvas-node-detail-facts-v2',
        identity,
        captureId: identity.captureId,
        detailId: `capture-${'0'.repeat(36)}`,
        nodeRef,
        ...facts,
      },
    })
    const page = session.read({
      schema: 'assistant-canvas-node-capability-v1',
      scope: queryScope,
      nodeRef,
      snapshotDigest: source.snapshotDigest,
      expectedNodeDigest: nodeDigest,
    })
    return { reference: { sealedDigest: HEX }, page, localReferences: referenceOwner.exportLocalReferences() }
  }

  // Builds both keys from the kind: refOf('node', 2) reads source.nodes[2].descriptor.nodeRef. An
  // index that does not exist throws here, before a plan is made.
  const refOf = (kind: 'node' | 'edge' | 'group', index = 0) => {
    const entries: readonly { readonly descriptor: object }[] = source[`${kind}s`]
    return (entries[index]!.descriptor as UnknownRecord)[`${kind}Ref`] as string
  }
  const start = startOf(scope, safeSummary)
  // The sealedDigest is the same HEX that readDetails puts into its reference, so query and detail
  // agree. The draft has gone over the wire, as it would on its way from the page.
  const mutationSource = {
    reference: { identity: { ...call, toolCallId: 'call' }, queryReference: { sealedDigest: HEX } },
    draft: overWire(page.session.readDraft()),
    bundle,
  } as unknown as MutationPlanInput['source']
  const planned = { ...call, toolCallId: 'call', requestSequence: 9 }
  // The snapshot digest is that of the captured source, and args is spread after it, so a digest
  // given in args would win. Details are needed for update_node; the other tools plan without
  // them.
  function plan(tool: string, args: UnknownRecord, details: readonly MutationDetail[] = []) {
    return createAssistantProviderCanvasMutationPlanV2({
      ...planned,
      toolName: `tessary_canvas_${tool}` as MutationToolName,
      startDescriptor: start,
      argumentsText: JSON.stringify({ snapshotDigest: source.snapshotDigest, ...args }),
      source: mutationSource,
      details,
    })
  }
  // argsOf is a function because references to passages, columns and cells are known only once the
  // node's detail has been read. It gets that detail and returns the arguments, and the same
  // detail is then handed to the planner.
  function update(id: string, argsOf: (detail: MutationDetail['page']['detail']) => UnknownRecord) {
    const { nodeDigest, nodeRef } = source.nodes.find(({ privateId }) => privateId === id)!.descriptor
    const details = readDetails(nodeRef, nodeDigest)
    return plan('update_node', { nodeRef, nodeDigest, ...argsOf(details.page.detail) }, [details])
  }
  /** Of the picture that the canvas holds. */
  function generate(requestSequence = 9, draft = mutationSource.draft) {
    // Index 2 is the image node, the one with a prompt and a model.
    const { nodeDigest, nodeRef } = source.nodes[2]!.descriptor
    return createGenerationActionPlanV2({
      ...planned,
      requestSequence,
      startDescriptor: start,
      argumentsText: JSON.stringify({ nodeRef, nodeDigest, snapshotDigest: source.snapshotDigest }),
      source: { ...mutationSource, draft },
    })
  }
  // Keeps the order of the indexes, which the link test relies on to tell source from target.
  const nodeRefs = (...indexes: readonly number[]) => indexes.map((index) => refOf('node', index))
  return { ...page, start, mutationSource, plan, update, generate, refOf, nodeRefs }
}
type Canvas = ReturnType<typeof openCanvas>

// Each row holds a function and not a finished plan, because the test opens its own canvas and
// plans on it twice. The last column is the risk expected. Additions, layout, grouping, prompt
// changes and a patched cell are 'low'; replacing a passage or a table, and removing a column, a
// link or a node, asks to 'confirm'.
it.each<[string, (canvas: Canvas) => ReturnType<Canvas['plan']>, 'low' | 'confirm']>([
  ['more text', ({ update }) => update('text', () => ({ operation: 'append-text', content: '。' })), 'low'],
  [
    'a passage',
    ({ update }) =>
      update('text', ({ text }) => ({ operation: 'patch-text', patch: { rangeRef: text!.rangeRef, value: '山' } })),
    'confirm',
  ],
  ['another mode', ({ update }) => update('c', () => ({ operation: 'switch-mode', mode: 'table' })), 'low'],
  ['more rows', ({ update }) => update('table', () => ({ operation: 'append-rows', rows: [['1', '2']] })), 'low'],
  [
    'a cell',
    ({ update }) =>
      update('table', ({ rows }) => ({
        operation: 'patch-cells',
        cells: [{ cellRef: rows![1]!.cells[0]!.cellRef, value: '海' }],
      })),
    'low',
  ],
  [
    'a removed column',
    ({ update }) =>
      update('table', ({ columns }) => ({ operation: 'remove-columns', columnRefs: [columns![1]!.columnRef] })),
    'confirm',
  ],
  [
    'a new table',
    ({ update }) =>
      update('table', () => ({ operation: 'replace-table', template: 'blank', columns: [{ label: 'x' }], rows: [] })),
    'confirm',
  ],
  ['a prompt', ({ update }) => update('image', () => ({ operation: 'update-draft', content: '一座山' })), 'low'],
  [
    'a move',
    ({ nodeRefs, plan }) =>
      plan('layout_nodes', { nodeRefs: nodeRefs(0), layout: 'move', direction: 'up', distance: 40 }),
    'low',
  ],
  [
    'a row of nodes',
    ({ nodeRefs, plan }) => plan('layout_nodes', { nodeRefs: nodeRefs(0, 1), layout: 'vertical' }),
    'low',
  ],
  [
    'a new group',
    ({ nodeRefs, plan }) => plan('group_nodes', { operation: 'create', nodeRefs: nodeRefs(0, 1), title: '海' }),
    'low',
  ],
  [
    'a folded group',
    ({ plan, refOf }) =>
      plan('group_nodes', { operation: 'set-collapsed', nodeRefs: [], groupRef: refOf('group'), collapsed: true }),
    'low',
  ],
  [
    'a link',
    ({ nodeRefs, plan }) => {
      // The link goes from 'c' (3) to the image (2). The text node will not do as its source,
      // because the canvas already has an edge from it to the image.
      const [sourceNodeRef, targetNodeRef] = nodeRefs(3, 2)
      const ports = { sourcePort: 'v2-output', targetPort: 'v2-input' }
      return plan('connect_nodes', { operation: 'connect', sourceNodeRef, targetNodeRef, ...ports })
    },
    'low',
  ],
  [
    'a cut link',
    ({ plan, refOf }) => plan('connect_nodes', { operation: 'disconnect', edgeRef: refOf('edge') }),
    'confirm',
  ],
  ['a removed node', ({ nodeRefs, plan }) => plan('delete_nodes', { nodeRefs: nodeRefs(0) }), 'confirm'],
])('%s', (_, planOn, riskLevel) => {
  const canvas = openCanvas()
  const plan = planOn(canvas)
  expect(plan.riskLevel).toBe(riskLevel)
  // A second planning from the same arguments must give an equal plan, so nothing in it may come
  // from the time or from chance.
  expect(planOn(canvas)).toEqual(plan)
  // The plan as it looks after being written and read: plain data from canonical JSON. Equality
  // with the original shows that nothing was lost on the way.
  const stored = JSON.parse(canonicalJson(plan)) as unknown
  expect(assertPlanDescriptorV2(stored, canvas.start)).toEqual(plan)
  // Each change by itself is plausible: the other risk level, another summary, sequence 8 for 9.
  // The cleaner sees neither the start nor the canvas, so the plan itself has to give the change
  // away.
  for (const [path, value] of [
    ['riskLevel', riskLevel === 'low' ? 'confirm' : 'low'],
    ['primitiveIntent.safeProjection.summary', '别的'],
    ['requestSequence', 8],
  ] as const) {
    expect(() => cleanAssistantProviderCanvasMutationPlanV2(changed(stored, path, value))).toThrow(
      'MUTATION_PLAN_V2_INVALID',
    )
  }
  // The page gets the primitive intent alone, taken from the stored form. It runs last because
  // committing changes the canvas that the plan was made for.
  const intent = (stored as UnknownRecord).primitiveIntent
  expect(
    runPreparedAssistantMutationPlanV2(canvas.host, canvas.capture, { intent, authorization: 'consumed' }),
  ).toMatchObject({
    status: 'committed',
  })
})

it('a plan stands only while its source gives it', () => {
  const { mutationSource: source, nodeRefs, plan, start: startDescriptor } = openCanvas()
  const move = plan('layout_nodes', { nodeRefs: nodeRefs(0), layout: 'move', direction: 'up', distance: 40 })
  // By default the plan is checked against the draft it was made from, which must pass without an
  // error. Details stay empty, since a layout was planned without any.
  const check = (draft = source.draft) =>
    assertMutationPlanSourceV2(move, { startDescriptor, source: { ...source, draft }, details: [] })
  check()
  // A single coordinate is enough: with the first node's x at 7, the move no longer follows from
  // this draft.
  expect(() => check(changed(source.draft, 'nodes.0.position.x', 7) as typeof source.draft)).toThrow(
    'differs from original source',
  )
})

it('one call pays for one run, however often it is taken up', () => {
  const { generate, start } = openCanvas()
  const plan = generate()
  const stored = JSON.parse(canonicalJson(plan)) as unknown
  expect(assertPlanDescriptorV2(stored, start)).toEqual(plan)
  expect(describeAssistantProviderCanvasPlanV2(stored).summary).toBe('生成图片（需确认付费）')
  const { generationPlan } = plan.primitiveIntent
  const { executionIdentity, request } = generationPlan
  // The phrase stands both in the picture's own prompt and in the text node linked to it.
  expect(request.source).toContain('一片海')
  // Planned as sequence 12 where the first plan had 9, the same tool call keeps its execution
  // identity. A call that is taken up later therefore counts as the same run and not as a second
  // one to pay for.
  expect(generate(12).primitiveIntent.generationPlan.executionIdentity).toEqual(executionIdentity)
  // Without a task id the request starts a run, and recoverOnly must be absent altogether. With
  // one, the id goes into the identity and the node settings as well, so the request can only take
  // up that task.
  expect(generationExecutionRequestV2(generationPlan)).not.toHaveProperty('recoverOnly')
  expect(generationExecutionRequestV2(generationPlan, 'task')).toMatchObject({
    recoverOnly: true,
    executionIdentity: { ...executionIdentity, expectedTaskId: 'task' },
    node: { generationSettings: { recoverTaskId: 'task' } },
  })
  // A 7 in any of these places must be noticed, the cost shown to the user among them, so a stored
  // plan cannot end up with another price or another node than the one confirmed.
  const paths = ['settlementIdentity', 'request.runIndex', 'confirmationSummary.cost.costPoints', 'nodeId']
  for (const path of paths) {
    const change = changed(stored, `primitiveIntent.generationPlan.${path}`, 7)
    expect(() => cleanGenerationActionPlanV2(change)).toThrow('ASSISTANT_CANVAS_GENERATION_V2_INVALID')
  }
})

it('the page takes every setting that the model may change', () => {
  // The names come from the tool's own input schema, so a setting added there is tried on the
  // page's check without a change to this test.
  const { configuration } = getAssistantToolCapabilityV2(UPDATE_TOOL)!.inputSchema.properties
  const names = Object.keys((configuration as ObjectSchema).properties)
  const settings = Object.fromEntries(names.map((name) => [name, HEX]))
  // There is nothing to expect: the test passes when the check does not throw. HEX serves as the
  // value of every setting.
  checkProviderMutationOperation({ type: 'media-update', configuration: settings }, UPDATE_TOOL)
})

/**
 * Gives references of the right form that no canvas knows: ref('node', '2') is 'node-' and 48
 * times the digit 2.
 */
const ref = (kind: string, digit = '1') => `${kind}-${digit.repeat(48)}`
const NODE = { nodeRef: ref('node'), nodeDigest: HEX }
/**
 * Two different nodes, so these ends are valid by themselves. The self connection row then copies
 * the source over the target.
 */
const ENDS = {
  sourceNodeRef: ref('node'),
  targetNodeRef: ref('node', '2'),
  sourcePort: 'v2-output',
  targetPort: 'v2-input',
}

// No canvas is opened here; the arguments fail before a node is looked up. Rows of one and two
// cells are not rectangular, one column does not fit a row of two cells, and a distance of 241 is
// over the limit where the move above gets by with 40. The last column is the end of the error
// text.
it.each<[string, UnknownRecord, string]>([
  ['update_node', { ...NODE, operation: 'append-text', content: '' }, 'empty append'],
  ['update_node', { ...NODE, operation: 'append-text', content: 'a\v' }, 'text or reference'],
  ['update_node', { ...NODE, operation: 'append-text', mode: 'text' }, 'operation fields'],
  ['update_node', { ...NODE, operation: 'append-rows', rows: [['a'], ['b', 'c']] }, 'rectangular rows required'],
  [
    'update_node',
    { ...NODE, operation: 'replace-table', template: 'blank', columns: [{ label: 'a' }], rows: [['b', 'c']] },
    'column/row mismatch',
  ],
  ['update_node', { ...NODE, operation: 'remove-rows', rowRefs: [ref('row'), ref('row')] }, 'duplicate targets'],
  ['update_node', { ...NODE, operation: 'update-draft' }, 'no draft update'],
  ['layout_nodes', { nodeRefs: [ref('node')], layout: 'move', direction: 'up', distance: 241 }, 'number limit'],
  ['group_nodes', { operation: 'add', nodeRefs: [], groupRef: ref('group') }, 'group operation targets'],
  ['connect_nodes', { operation: 'replace', ...ENDS }, 'operation fields'],
  ['connect_nodes', { operation: 'connect', ...ENDS, targetNodeRef: ENDS.sourceNodeRef }, 'self connection'],
  ['delete_nodes', {}, 'delete target limit'],
  ['delete_nodes', { nodeRefs: ['a'] }, 'text or reference'],
  ['create_node', {}, 'tool or body limit'],
])('%s with %j is refused', (tool, args, text) => {
  // The digest is valid in each case, so a refusal stems from the tool name or from the arguments
  // in the row.
  const clean = () =>
    cleanAssistantProviderCanvasMutationArgumentsV2(
      `tessary_canvas_${tool}`,
      JSON.stringify({ snapshotDigest: HEX, ...args }),
    )
  // The reason is part of the expected text, so a row that is refused for some other fault makes
  // the test fail.
  expect(clean).toThrow(`ASSISTANT_PROVIDER_CANVAS_MUTATION_V2_ARGUMENTS_INVALID: ${text}`)
})
