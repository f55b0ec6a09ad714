/*
 * Tests the plan codecs and the argument readers behind them. The fixtures build sealed plans for
 * several tools, with ids and references derived from the tool call; the first suite passes them
 * through cleanMainPlan untouched and then with altered fields. The later tests take arguments,
 * previews, descriptions and confirmations on their own, often at the last accepted value and the
 * first refused one. The fixtures depend on one another: an id derived from a call holds just for
 * those exact arguments.
 */
import { describe, expect, it, test } from 'vitest'
import type { UnknownRecord } from '#shared/kit/values.ts'
import {
  cleanArguments as cleanGraph,
  description as describeGraph,
  effectsFor,
  operationFor,
  parameters as graphParameters,
  requestedReferences,
} from './graph-arguments.ts'
import { allocatedGroupId, graphIdentity, SCHEMA as GRAPH } from './graph-plan.ts'
import { graphObjectFactsDigest, graphObjectRef } from './graph-reference.ts'
import { SCHEMA as LAYOUT, validLayoutArguments } from './layout-plan.ts'
import { compute, SCHEMA as LITERAL } from './literal-replacement.ts'
import { cleanMainPlan } from './main-plan.ts'
import { clean as cleanConfirmation, forPlan } from './mutation-confirmation.ts'
import { describeAssistantCanvasMutationV2, isAssistantCanvasMutationSummaryV2 } from './mutation-description.ts'
import { mutationIdentity, type MainMutationPlan } from './mutation-plan.ts'
import { cleanArguments as cleanSettings, IMAGE_V2_SCHEMA, SCHEMA as SETTINGS } from './node-settings-plan.ts'
import { sealPlan } from './plan-checks.ts'
import { argumentReferences, cleanArguments as cleanTable, type TableArguments } from './table-arguments.ts'
import * as tableDraft from './table-draft.ts'
import { preview, SCHEMA as TABLE, type MainTablePlan } from './table-plan.ts'
import { HEX, nodeRef, OTHER_HEX, PORTS, testPlan, testSource } from './testing.ts'

/**
 * References within a capture have 48 hex digits, while those that a call passes for nodes, edges
 * and groups have 64; the two are not interchangeable.
 */
const short = (kind: string, digit = '1') => `${kind}-${digit.repeat(48)}`
const edgeRef = `edge-${'5'.repeat(64)}`
const groupRef = `group-${'6'.repeat(64)}`
/**
 * The two digests differ, since a node change with equal digests is refused. A null `beforeDigest`
 * stands for an object that is created, a null `afterDigest` for one that is removed.
 */
const changeOf = (id: string, fields: object = {}) => ({
  kind: 'node',
  id,
  beforeDigest: HEX,
  afterDigest: OTHER_HEX,
  ...fields,
})
const PLANNED_NODE = {
  nodeId: 'n',
  nodeTitle: '文字1',
  nodeRef: nodeRef(),
  queryNodeRef: short('node'),
  queryNodeDigest: HEX,
  changes: [changeOf('n')],
  actionTypes: ['v2_update_node'],
}

/**
 * The identity is worked out for node `n`, the same id as in PLANNED_NODE; with another one the
 * plan's ids would no longer follow from its call. The table plan is built with this too.
 */
function textPlan(toolName: string, schema: string, args: UnknownRecord, fields: UnknownRecord) {
  const identity = (sourceDigest: string) => mutationIdentity(PORTS, sourceDigest, 'n')
  return testPlan(schema, { toolName, args: { nodeRef: nodeRef(), ...args }, prefix: 'main-mutation' }, identity, {
    ...PLANNED_NODE,
    ...fields,
  })
}

const replacePlan = textPlan(
  'canvas_replace_text',
  'assistant-main-text-replace-plan-v1',
  { text: '新的\n正文' },
  {
    operation: { type: 'text-replace', text: '新的\n正文' },
    requiresConfirmation: true,
    safeProjection: { summary: '已替换节点文字并保存。' },
  },
)

/**
 * `aaaa` holds `aa` at 0 and again at 2, so two matches become `b` and the result is `bb`. A
 * result that does not follow from the call, such as `bbb`, is refused further down.
 */
const literalPlan = textPlan(
  'canvas_replace_text',
  LITERAL,
  { findText: 'aa', replacementText: 'b' },
  {
    operation: { type: 'text-replace', text: 'bb' },
    requiresConfirmation: true,
    safeProjection: { summary: '已替换节点文字并保存。' },
    replacement: { originalText: 'aaaa', matchCount: 2 },
  },
)

const TABLE_ARGUMENTS = { nodeRef: nodeRef(), operation: 'remove-rows', rowRefs: [short('row')] } as const
/**
 * Ties the references used in a call to ids and labels: the row reference becomes `row-1` in the
 * operation and `第一镜` in the preview.
 */
const EVIDENCE = {
  nodeId: 'n',
  nodeDigest: HEX,
  factsDigest: HEX,
  captureId: 'capture',
  entries: [
    { ref: short('row'), kind: 'row', id: 'row-1', label: '第一镜' },
    { ref: short('column'), kind: 'column', id: 'col-1', label: '画面' },
  ],
  sourceCalls: ['call'],
} as const

/**
 * The link lost with the row is told four times: as an edge change, as the disconnect action, in
 * `edgeCount` and in the summary.
 */
const tablePlan = textPlan('canvas_edit_table', TABLE, TABLE_ARGUMENTS, {
  operation: { type: 'table-remove-rows', rowIds: ['row-1'] },
  changes: [changeOf('n'), changeOf('link', { kind: 'edge', afterDigest: null })],
  actionTypes: ['v2_update_node', 'v2_disconnect_nodes'],
  requiresConfirmation: true,
  safeProjection: { summary: '删除 1 行表格（关联连接 1 条，素材引用 0 处）' },
  tableEvidence: EVIDENCE,
  effects: { edgeCount: 1, referenceCount: 0 },
  preview: '第一镜',
})

/**
 * The reference begins with the object's kind, and `digit` keeps references apart: two bindings
 * with the same one are refused.
 */
const bindingOf = (kind: string, id: string, digit: string) => ({
  kind,
  id,
  beforeDigest: HEX,
  queryRef: short(kind, digit),
  queryDigest: HEX,
})
const { scope } = testSource('canvas_group', {})
const refTo = (id: string) => graphObjectRef(PORTS.digest, scope, 'node', id)

const graphArguments = { operation: 'create', nodeRefs: [refTo('a'), refTo('b')], title: '一组' }
/**
 * Derived from the digest of these very arguments, so the plan below has to be made from the same
 * object. An id that does not follow from the call is refused.
 */
const groupId = allocatedGroupId(PORTS, testSource('canvas_group', graphArguments).sourceDigest)
/**
 * The new group stands among the changes but not among the bindings, which name objects that were
 * there before.
 */
const graphPlan = testPlan(
  GRAPH,
  { toolName: 'canvas_group', args: graphArguments, prefix: 'main-graph' },
  (sourceDigest) => graphIdentity(PORTS, sourceDigest),
  {
    nodeIds: ['a', 'b'],
    bindings: [bindingOf('node', 'a', '1'), bindingOf('node', 'b', '2')],
    configurationFacts: null,
    operation: {
      type: 'group',
      operation: 'create',
      nodeIds: ['a', 'b'],
      allocatedGroupId: groupId,
      title: '一组',
    },
    changes: [changeOf(groupId, { kind: 'group', beforeDigest: null })],
    actionTypes: ['v3_group_nodes'],
    requiresConfirmation: false,
    safeProjection: { summary: '创建分组' },
    preview: '一组',
    resultBindings: [{ kind: 'node', id: 'a', ref: refTo('a'), title: 'A', factsDigest: HEX }],
  },
)

/**
 * Layout, direction and distance are repeated from the call, while the node references are turned
 * into ids. Those ids also go into the identity.
 */
const layoutPlan = testPlan(
  LAYOUT,
  {
    toolName: 'canvas_layout',
    args: { nodeRefs: [nodeRef()], layout: 'move', direction: 'left', distance: 40 },
    prefix: 'main-layout',
  },
  (sourceDigest) => PORTS.digest('assistant-main-layout-identity-v1', { sourceDigest, nodeIds: ['n'] }),
  {
    nodeIds: ['n'],
    nodeTitles: ['文字1'],
    bindings: [bindingOf('node', 'n', '1')],
    operation: { type: 'layout', nodeIds: ['n'], layout: 'move', direction: 'left', distance: 40 },
    changes: [changeOf('n')],
    actionTypes: ['v2_move_node'],
    requiresConfirmation: false,
    safeProjection: { summary: '已整理节点位置并保存。' },
  },
)

const SELECTION = { modelChoiceId: 'model', specChoiceId: 'spec', aspectRatio: '1:1' }
/**
 * `configuration` is what the call asks for. The operation holds choices by id and leaves out the
 * aspect ratio that SELECTION expects, which the codec allows. The null `imageChoices` fits the
 * schemas after the first.
 */
function settingsPlan(schema: string, configuration: UnknownRecord, fields: UnknownRecord = {}) {
  return testPlan(
    schema,
    {
      toolName: 'canvas_set_node_settings',
      args: { nodeRef: nodeRef(), configuration },
      prefix: 'main-settings',
    },
    (sourceDigest) => PORTS.digest('assistant-main-node-settings-identity-v1', { sourceDigest, nodeId: 'n' }),
    {
      ...PLANNED_NODE,
      configurationFacts: { imageModelOptions: [] },
      configurationSnapshot: { available: true, snapshotDigest: HEX },
      imageChoices: null,
      expectedConfiguration: { kind: 'image', mediaSnapshotDigest: HEX, selection: SELECTION },
      operation: {
        type: 'media-update',
        configuration: { snapshotDigest: HEX, modelChoiceId: 'model', specChoiceId: 'spec' },
      },
      requiresConfirmation: false,
      safeProjection: { summary: '已更新节点设置并保存。' },
      publicSettings: { kind: 'image' },
      unchanged: false,
      ...fields,
    },
  )
}

/** The plan with other fields and a digest that fits them again. */
const changed = ({ intentDigest: _old, ...plan }: UnknownRecord, fields: UnknownRecord) =>
  sealPlan(PORTS, { ...plan, ...fields } as { schema: string })

describe('a plan of the loop', () => {
  // `toBe` asks for the same object back: checking neither copies nor normalizes a plan. `weird`
  // is accepted because this schema admits the wider set of image controls.
  it.each([replacePlan, literalPlan, tablePlan, graphPlan, layoutPlan, settingsPlan(IMAGE_V2_SCHEMA, { weird: 5 })])(
    'passes as it was made: $schema',
    (plan) => expect(cleanMainPlan(plan)).toBe(plan),
  )

  // Cases made with `changed` carry a fresh digest, so their refusal has to come from the rule in
  // question and not from the seal; the first case keeps its old digest. The expected code is
  // anchored at both ends and must be the whole message.
  it.each<[string, UnknownRecord, string]>([
    ['a field changed after sealing', { ...layoutPlan, nodeTitles: ['x'] }, 'ASSISTANT_MAIN_LAYOUT_PLAN_INVALID'],
    [
      'a confirmation dropped',
      changed(replacePlan, { requiresConfirmation: false }),
      'ASSISTANT_MAIN_MUTATION_PLAN_INVALID',
    ],
    [
      'another text than the call',
      changed(replacePlan, { operation: { type: 'text-replace', text: 'x' } }),
      'ASSISTANT_MAIN_MUTATION_PLAN_INVALID',
    ],
    [
      'a literal text that does not follow',
      changed(literalPlan, { operation: { type: 'text-replace', text: 'bbb' } }),
      'MAIN_MUTATION_LITERAL_EFFECT',
    ],
    ['a removal without its link', changed(tablePlan, { changes: [changeOf('n')] }), 'MAIN_TABLE_PLAN_INVALID'],
    [
      'a row that nobody showed',
      changed(tablePlan, { tableEvidence: { ...EVIDENCE, entries: [] } }),
      'MAIN_TABLE_ARGUMENTS_INVALID',
    ],
    [
      'another group than the call',
      changed(graphPlan, {
        operation: { ...((graphPlan as UnknownRecord).operation as object), allocatedGroupId: 'mine' },
      }),
      'ASSISTANT_MAIN_GRAPH_PLAN_INVALID',
    ],
    ['an unbound change', changed(layoutPlan, { changes: [changeOf('other')] }), 'ASSISTANT_MAIN_LAYOUT_PLAN_INVALID'],
    ['missing image choices', settingsPlan(SETTINGS, { spec: '高清' }), 'MAIN_NODE_SETTINGS_INVALID'],
    [
      'an observation',
      { ...graphPlan, schema: 'assistant-main-graph-observation-v1' },
      'ASSISTANT_MAIN_MUTATION_TOOL_INVALID',
    ],
  ])('is refused with %s', (_, plan, code) => expect(() => cleanMainPlan(plan)).toThrow(new RegExp(`^${code}$`)))
})

test('words are replaced literally and without overlap', () => {
  const replace = (text: string, findText: string, replacementText: string) =>
    compute(text, { nodeRef: nodeRef(), findText, replacementText })
  // The search resumes after the end of a match; overlapping matches would count 3 here.
  expect(replace('aaaa', 'aa', 'b')).toEqual({ text: 'bb', matchCount: 2 })
  // String.replace would expand `$&` to the matched text. Here it has to come out as typed,
  // followed by the one `a` left over.
  expect(replace('aaa', 'aa', '$&\\')).toEqual({ text: '$&\\a', matchCount: 1 })
  expect(() => replace('', 'a', 'b')).toThrow('MAIN_MUTATION_LITERAL_NO_MATCH')
  expect(() => replace('a', 'a', 'a')).toThrow('MAIN_MUTATION_LITERAL_NO_CHANGE')
  // Removing the whole text is refused: the result may not be empty.
  expect(() => replace('a', 'a', '')).toThrow('MAIN_MUTATION_LITERAL_RESULT_LIMIT')
  // A lone surrogate makes the text itself invalid, even though the words to find are in it.
  expect(() => replace('a\ud800', 'a', 'b')).toThrow('MAIN_MUTATION_LITERAL_INVALID')
})

describe('graph arguments', () => {
  // 33 references, one past the limit: `slice(1)` leaves 32, which pass.
  const refs = Array.from({ length: 33 }, (_, index) => `node-${String(index).padStart(64, '0')}`)

  // Nodes and edges count together for a deletion: 32 nodes pass, and one edge more is refused. A
  // new group needs two nodes, while one is enough to add to a group.
  it.each<[string, UnknownRecord, boolean]>([
    ['canvas_delete', {}, false],
    ['canvas_delete', { nodeRefs: refs.slice(1) }, true],
    ['canvas_delete', { nodeRefs: refs.slice(1), edgeRefs: [edgeRef] }, false],
    ['canvas_delete', { operation: 'delete', edgeRefs: [edgeRef] }, false],
    ['canvas_group', { operation: 'create', nodeRefs: refs.slice(0, 1) }, false],
    ['canvas_group', { operation: 'add', groupRef, nodeRefs: refs.slice(0, 1) }, true],
    ['canvas_group', { operation: 'create', nodeRefs: refs.slice(0, 2), title: '字'.repeat(81) }, false],
    ['canvas_connect', { operation: 'disconnect', edgeRef: groupRef }, false],
  ])('%s %j', (tool, args, isValid) => {
    if (isValid) expect(cleanGraph(tool, args)).toBe(args)
    else expect(() => cleanGraph(tool, args)).toThrow('MAIN_GRAPH_ARGUMENTS_INVALID')
  })

  it('become an operation over ids', () => {
    // Source and target are the same node, so a single reference is requested.
    const connect = { operation: 'connect', sourceRef: refs[0], targetRef: refs[0], sourceRowRef: short('row') }
    expect(requestedReferences('canvas_connect', connect)).toEqual([{ kind: 'node', ref: refs[0] }])
    const targets = [{ kind: 'node' as const, ref: refs[0]!, id: 'a' }]
    // The last argument is the id that belongs to `sourceRowRef`; it becomes part of the source
    // port. Without it the same call is refused below, rather than connected from the node as a
    // whole.
    expect(operationFor('canvas_connect', connect, targets, '', 'row-1')).toMatchObject({
      sourcePort: 'v2-table-row-output:row-1',
      targetPort: 'v2-input',
    })
    expect(() => operationFor('canvas_connect', connect, targets, '')).toThrow('MAIN_GRAPH_ARGUMENTS_INVALID')
    expect(describeGraph('canvas_connect', { ...connect, replaceEdgeRef: edgeRef })).toBe('替换连接')
    expect(graphParameters('canvas_group')).toMatchObject({
      properties: { operation: { enum: ['create', 'add', 'remove', 'set-collapsed'] } },
      oneOf: [{ properties: { nodeRefs: { minItems: 2 } } }, {}, {}, {}],
    })
  })

  it('name an object for one run, and its facts without the selection', () => {
    // The run id goes into a reference, so one made in this run does not fit another.
    expect(refTo('a')).not.toBe(graphObjectRef(PORTS.digest, { ...scope, runId: 'other' }, 'node', 'a'))
    const facts = (object: unknown) => graphObjectFactsDigest(PORTS.digest, 'node', object)
    // Selecting an object must not make its facts look changed.
    expect(facts({ id: 'a', selected: true })).toBe(facts({ id: 'a' }))
    expect(() => facts([])).toThrow('MAIN_GRAPH_FACTS_INVALID')
    const removed = { kind: 'edge', id: 'e', beforeDigest: HEX, afterDigest: null } as const
    expect(effectsFor([removed])).toMatchObject({ edgesRemoved: 1, edgesCreated: 0 })
  })
})

describe('table arguments', () => {
  const columnRefs = [short('column')]

  // Twenty rows pass and 21 do not, yet twenty rows of 1000 characters are refused as well, so the
  // amount of text counts besides the number of rows. A row needs a cell for its column, and the
  // `storyboard` template refuses the single title that `shot-list` takes.
  it.each<[UnknownRecord, boolean]>([
    [{ operation: 'append-rows', columnRefs, rows: Array.from({ length: 20 }, () => ['']) }, true],
    [{ operation: 'append-rows', columnRefs, rows: Array.from({ length: 21 }, () => ['']) }, false],
    [{ operation: 'append-rows', columnRefs, rows: [[]] }, false],
    [{ operation: 'append-columns', titles: Array.from({ length: 9 }, () => 't') }, false],
    [{ operation: 'patch-columns', columns: [{ columnRef: columnRefs[0], title: ' ' }] }, false],
    [{ operation: 'replace-table', template: 'storyboard', titles: ['t'], rows: [['x']] }, false],
    [{ operation: 'replace-table', template: 'shot-list', titles: ['t'], rows: [['x']] }, true],
    [{ operation: 'append-rows', columnRefs, rows: Array.from({ length: 20 }, () => ['字'.repeat(1000)]) }, false],
  ])('%#', (fields, isValid) => {
    const args = { nodeRef: nodeRef(), ...fields }
    if (isValid) expect(cleanTable(args)).toBe(args)
    else expect(() => cleanTable(args)).toThrow('MAIN_TABLE_ARGUMENTS_INVALID')
  })

  it('are shown by the labels that the model saw', () => {
    const cell = { rowRef: short('row'), columnRef: short('column'), text: '雨' }
    const patch = { nodeRef: nodeRef(), operation: 'patch-cells', cells: [cell] } as TableArguments
    expect(argumentReferences(patch)).toEqual([cell.rowRef, cell.columnRef])
    expect(preview(patch, EVIDENCE)).toBe('第一镜 · 画面：雨')
    // A reference missing from the evidence gives an empty label instead of an error.
    expect(preview({ ...patch, cells: [{ ...cell, rowRef: short('row', '9') }] }, EVIDENCE)).toBe(' · 画面：雨')
  })

  it('describe a new table, which is found again by its texts', () => {
    const draft = { titles: ['镜号', '画面'], rows: [['1', '雨\t夜']] }
    // Cells are keyed by column id, so their order comes from `columns`: reversing that list
    // breaks the match although the texts are the same.
    const data = {
      kind: 'table',
      columns: draft.titles.map((title, index) => ({ id: `col-${index}`, title })),
      rows: [{ id: 'row-1', cells: { 'col-0': '1', 'col-1': '雨\t夜' } }],
    }
    expect(tableDraft.clean(draft)).toBe(draft)
    // A control character is refused in a title, while the tab in a cell of `draft` passes.
    expect(() => tableDraft.clean({ ...draft, titles: ['a', '\u0001'] })).toThrow('ASSISTANT_TABLE_DRAFT_INVALID')
    expect(tableDraft.matches(draft, data)).toBe(true)
    expect(tableDraft.matches(draft, { ...data, columns: data.columns.toReversed() })).toBe(false)
    // An entry under `cellRefs` sets the table apart from the draft, even when the entry is empty.
    expect(tableDraft.matches(draft, { ...data, cellRefs: { 'row-1': {} } })).toBe(false)
  })
})

test('a layout names distinct nodes and one of its forms', () => {
  const refs = Array.from({ length: 257 }, (_, index) => `node-${String(index).padStart(64, '0')}`)
  // A grid takes whole gaps, with 16 and 160 accepted and 15 and 20.5 refused. It accepts 32
  // nodes, but neither 1 nor 33.
  const grid = (gap: number, count = 32) => ({ nodeRefs: refs.slice(0, count), layout: 'grid', gap })
  expect(
    [grid(16), grid(160), grid(15), grid(20.5), grid(16, 1), grid(16, 33)].map((args) => validLayoutArguments(args)),
  ).toEqual([true, true, false, false, false, false])
  // `auto` has to be enabled by the second argument; it then takes 256 nodes but not 257.
  const auto = (count: number) => ({ nodeRefs: refs.slice(0, count), layout: 'auto' })
  expect([
    validLayoutArguments(auto(256), true),
    validLayoutArguments(auto(257), true),
    validLayoutArguments(auto(2)),
  ]).toEqual([true, false, false])
})

// The flags are spread into cleanSettings in the order image controls, second protocol, actions;
// those left out stay false. `weird` needs the first two, and `midjourneyAction` is refused here
// until the third is set.
test.each<[UnknownRecord, boolean[], boolean]>([
  [{ mode: 'table' }, [], true],
  [{ mode: 'table', configuration: { spec: 'a' } }, [], false],
  [{ configuration: {} }, [], false],
  [{ configuration: { model: ' a' } }, [], false],
  [{ configuration: { weird: 1 } }, [true], false],
  [{ configuration: { weird: 1 } }, [true, true], true],
  [{ configuration: { raw: 1 } }, [true], false],
  [{ midjourneyAction: { sourceNodeRef: nodeRef(), action: 'reroll' } }, [], false],
  [{ midjourneyAction: { sourceNodeRef: nodeRef(), action: 'reroll' } }, [true, true, true], true],
])('node settings %j with %j', (fields, flags, isValid) => {
  const args = { nodeRef: nodeRef(), ...fields }
  // A string given to toThrow matches part of the message, so the refusals are held to this prefix
  // and not to one full code.
  if (isValid) expect(cleanSettings(args, ...flags)).toBe(args)
  else expect(() => cleanSettings(args, ...flags)).toThrow('MAIN_NODE_SETTINGS')
})

test('a change is described alike wherever its plan is read', () => {
  // The row entries are undefined: the description counts them and does not read them. 101 rows
  // are too many for it, and it throws.
  const removal = (rows: number) => ({ operation: 'remove-rows', rowRefs: Array.from({ length: rows }) })
  const line = describeAssistantCanvasMutationV2('canvas_edit_table', removal(2), { edgeCount: 3, referenceCount: 4 })
  expect(line).toBe('删除 2 行表格（关联连接 3 条，素材引用 4 处）')
  expect(() => describeAssistantCanvasMutationV2('canvas_edit_table', removal(101))).toThrow('Invalid table impact')
  expect(describeAssistantCanvasMutationV2('tessary_canvas_group_nodes', {})).toBe('调整节点编组')
  // `replace` alters just the first `2`, giving `删除 02 行`. A padded number is not what the
  // describer writes, so the line is not recognized as a summary.
  expect([line, '删除指定表格行', line.replace('2', '02')].map(isAssistantCanvasMutationSummaryV2)).toEqual([
    true,
    true,
    false,
  ])
})

test('a confirmation says exactly what its plan will do', () => {
  const id = `mutation-confirm-${'c'.repeat(48)}`
  // The new text is quoted in full, line feed included, below the sentence that names the node.
  const forText = forPlan(replacePlan as unknown as MainMutationPlan, 5, id)
  expect(forText.summary).toBe('替换「文字1」的全部文字；可通过撤销恢复。\n\n新内容：\n新的\n正文')
  const forTable = forPlan(tablePlan as unknown as MainTablePlan, 5, id)
  // The two counts match the plan's `effects`, and the last line is its `preview`.
  expect(forTable.summary).toBe('删除 1 行表格 · 「文字1」。将移除 1 条连接、0 处素材引用。\n\n第一镜')
  expect(cleanConfirmation(forTable)).toEqual(forTable)
  // `创建分组` is the summary of the graph plan above, so a well-formed text is not enough: it has to
  // fit the rest of the confirmation. `extra` shows that an unknown key is refused too.
  for (const fields of [{ expiresAt: 1 }, { summary: 'x' }, { operationSummary: '创建分组' }, { extra: 1 }]) {
    expect(() => cleanConfirmation({ ...forTable, ...fields })).toThrow(/^MUTATION_CONFIRMATION_INVALID$/)
  }
})
