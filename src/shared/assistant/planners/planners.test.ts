/*
 * Tests the planners from outside, through planPrivateNodeUpdate for single nodes and
 * buildPrivateGraphPlan for changes of the structure. Small helpers build a draft, derive its
 * scene and run one operation, and the cases then compare just the parts of the plan they care
 * about. The media tests also build a catalogue bundle, since a configuration is valid only
 * against the digest of its snapshot.
 */
import { describe, expect, it } from 'vitest'
import { TABLE_ROW_OUTPUT_PREFIX } from '#shared/canvas/constants.ts'
import { normalizeDraftNode } from '#shared/canvas/draft/draft-nodes.ts'
import { sceneFromDraft } from '#shared/canvas/scene/adapter/from-draft.ts'
import { createTableData } from '#shared/canvas/table/templates.ts'
import { testAsset, testDraft, testEdge, testGroup, testNode } from '#shared/canvas/testing.ts'
import type { CanvasDraft, CanvasDraftNode, ImageNodeData, TableNodeData } from '#shared/canvas/types.ts'
import { catalogModel } from '#shared/generation/requests/testing.ts'
import { ACTION_DRAFT } from '#shared/models/protocols/testing.ts'
import { buildMediaConfigurationBundle } from '../catalogue/bundle.ts'
import { objectsOf } from '../plans/mutation-undo.ts'
import { MUTATION_KINDS } from '../plans/plan-checks.ts'
import { HEX } from '../plans/testing.ts'
import { readCurrentMediaConfiguration } from './current-configuration.ts'
import { buildPrivateGraphPlan } from './graph-change-plan.ts'
import { planPrivateNodeUpdate, type PlannerSource } from './node-update-plan.ts'

/**
 * Draft, snapshot and revision come from one draft and agree with each other. The idle interaction
 * matters, because any other kind is refused as active-gesture.
 */
function sourceOf(fields: Partial<CanvasDraft>): PlannerSource {
  const draft = testDraft(fields)
  const snapshot = sceneFromDraft(draft)
  const projection = { interactionKind: 'idle', sceneRevision: snapshot.sceneRevision }
  return { draft, snapshot, projection, runtimeKey: 'runtime', workflowScopeKey: 'scope' }
}

/**
 * Names cells by position, counting from 1: cells('1', '2') gives column-1 the text 1 and column-2
 * the text 2.
 */
const cells = (...texts: string[]) => Object.fromEntries(texts.map((text, index) => [`column-${index + 1}`, text]))
/**
 * Two rows by two columns, so a plan that touches everything changes 4 cells and one that removes
 * a column changes 2.
 */
const grid = {
  ...createTableData(
    'blank',
    '表',
    [
      { title: 'a', width: 160 },
      { title: 'b', width: 160 },
    ],
    [cells('1', '2'), cells('3', '4')],
  ),
  updatedAt: 1,
}
const table = (fields: Partial<TableNodeData> = {}) => testNode('table', 'table', { data: { ...grid, ...fields } })
/**
 * The cell at row-1 and column-1 stands for a group. The other three are plain, so a case can hit
 * the reference or miss it.
 */
const withReference = table({ cellRefs: { 'row-1': { 'column-1': { kind: 'group', groupId: 'group' } } } })

/**
 * Runs one operation on one node. The draft fields are spread after the default node list, so a
 * case can add nodes and links or put a different node under the same id. A rejection is returned
 * as it is; a ready plan also gets the node's new data.
 */
function update(
  node: CanvasDraftNode,
  operation: object,
  draft: Partial<CanvasDraft> = {},
  bundle = undefined as ReturnType<typeof buildMediaConfigurationBundle> | undefined,
) {
  const source = sourceOf({ nodes: [node], ...draft })
  const target = { nodeId: node.id, expectedNode: node, queryNodeRef: 'ref', queryNodeDigest: HEX, operation }
  const plan = planPrivateNodeUpdate({ updates: [target], source, ...(bundle && { configurationBundle: bundle }) })
  if (plan.status === 'rejected') return plan
  const after = plan.afterDraft.nodes.find(({ id }) => id === node.id)!
  // Normalising the planned node again must change nothing. Otherwise the saved draft would differ
  // from the plan.
  expect(normalizeDraftNode(after)).toEqual(after)
  // The spread reads every property, the planDigest getter included, so each accepted case also
  // works out the digest that is otherwise left until somebody asks for it.
  return { ...plan, data: after.data }
}

const patch = (rowId: string, columnId: string, text: string) => ({ rowId, columnId, text })

describe('an update of one node', () => {
  // Three code points but four UTF-16 units, which shows whether ranges are counted in the right
  // unit.
  const text = testNode('text', 'text', { data: { text: 'a😀b' } })
  // Each case holds a name, the node, the operation and the expected part of the plan. Replacing
  // points 1 to 2 of "a😀b" leaves a-b, while an end of 4 lies past the 3 points. The range 0 to 3
  // covers the whole text and so asks first. Removing column-1 changes a cell in each of 2 rows
  // but loses one reference, because only row-1 has one.
  it.each<[string, CanvasDraftNode, object, object]>([
    [
      'appends text',
      text,
      { type: 'text-append', text: 'c' },
      { data: { text: 'a😀bc' }, requiresConfirmation: false },
    ],
    [
      'counts code points',
      text,
      { type: 'text-patch', start: 1, end: 2, text: '-' },
      { data: { text: 'a-b' }, requiresConfirmation: false },
    ],
    [
      'asks before it replaces a whole text',
      text,
      { type: 'text-patch', start: 0, end: 3, text: '' },
      { data: { text: '' }, requiresConfirmation: true },
    ],
    [
      'refuses a range outside the text',
      text,
      { type: 'text-patch', start: 1, end: 4, text: '' },
      { reason: 'text-range-invalid' },
    ],
    ['refuses another kind', text, { type: 'table-remove-rows', rowIds: ['row-1'] }, { reason: 'wrong-node-kind' }],
    ['refuses what changes nothing', text, { type: 'text-replace', text: 'a😀b' }, { reason: 'no-change' }],
    [
      'refuses a locked node first',
      testNode('text', 'text', { data: { locked: true } }),
      { type: 'x' },
      { reason: 'target-locked' },
    ],
    [
      'adds rows',
      table(),
      { type: 'table-append-rows', rows: [{ 'column-2': 'new' }] },
      {
        data: { rows: [{}, {}, { id: 'row-3', cells: cells('', 'new') }] },
        changedCellCount: 1,
        requiresConfirmation: false,
      },
    ],
    [
      'counts only the cells that change',
      table(),
      { type: 'table-patch-cells', cells: [patch('row-1', 'column-1', '1'), patch('row-1', 'column-2', 'x')] },
      { changedCellCount: 1, requiresConfirmation: false },
    ],
    [
      'asks before every cell changes',
      table(),
      {
        type: 'table-patch-cells',
        cells: ['row-1', 'row-2'].flatMap((row) => ['column-1', 'column-2'].map((column) => patch(row, column, 'x'))),
      },
      { changedCellCount: 4, requiresConfirmation: true },
    ],
    [
      'protects a cell that stands for a group',
      withReference,
      { type: 'table-patch-cells', cells: [patch('row-1', 'column-1', 'x')] },
      { reason: 'cell-reference-protected' },
    ],
    [
      'keeps a table from losing all rows',
      table(),
      { type: 'table-remove-rows', rowIds: ['row-1', 'row-2'] },
      { reason: 'table-minimum-structure' },
    ],
    [
      'names the references that go with a column',
      withReference,
      { type: 'table-remove-columns', columnIds: ['column-1'] },
      {
        affectedCellReferenceTargets: [{ nodeId: 'table', rowId: 'row-1', columnId: 'column-1' }],
        changedCellCount: 2,
        requiresConfirmation: true,
      },
    ],
    [
      'adds and names columns',
      table(),
      { type: 'table-append-columns', columns: [{ title: 'c' }] },
      { data: { columns: [{}, {}, { id: 'column-3', title: 'c' }] }, changedCellCount: 2 },
    ],
    [
      'replaces a table but for its title',
      withReference,
      { type: 'table-replace', template: 'shot-list', columns: [{ title: 'x' }], rows: [['y']] },
      {
        data: { title: '表', template: 'shot-list', rows: [{ id: 'row-3', cells: { 'column-3': 'y' } }] },
        requiresConfirmation: true,
      },
    ],
    [
      'refuses an unknown template',
      table(),
      { type: 'table-replace', template: 'x', columns: [{ title: 'x' }], rows: [['y']] },
      { reason: 'table-limit' },
    ],
    [
      'shows a text as a table',
      text,
      { type: 'switch-mode', mode: 'table' },
      { data: { kind: 'table' }, requiresConfirmation: false },
    ],
  ])('%s', (_name, node, operation, expected) => {
    // toMatchObject ignores fields that a case leaves out, but arrays must have the same length.
    // The empty objects in the expected rows and columns therefore stand for entries that exist
    // and are not examined further.
    expect(update(node, operation)).toMatchObject(expected)
  })

  it('cuts the link of a row that goes, and of no other', () => {
    // One link leaves each row, named by the row id after the prefix. Removing row-2 must cut
    // edges[1] and leave edges[0] in the after-draft.
    const edges = ['row-1', 'row-2'].map((row) => testEdge('table', 'text', TABLE_ROW_OUTPUT_PREFIX + row))
    const plan = update(table(), { type: 'table-remove-rows', rowIds: ['row-2'] }, { nodes: [table(), text], edges })
    expect(plan).toMatchObject({
      affectedEdgeIds: [edges[1]!.id],
      actionTypes: ['v2_update_node', 'v2_disconnect_nodes'],
      afterDraft: { edges: [edges[0]] },
    })
  })

  it('is refused when the node is no longer as it was seen', () => {
    // It shares its id with the text node passed as the expected one, so the lookup succeeds and
    // the comparison of the two is what fails.
    const node = testNode('text', 'text', { data: { text: 'newer' } })
    expect(update(text, { type: 'text-append', text: 'c' }, { nodes: [node] })).toMatchObject({
      reason: 'before-facts-changed',
    })
  })
})

describe('an update of a media node', () => {
  const specs = [
    { id: 'hd', label: '高清' },
    { id: 'uhd', label: '超清' },
  ]
  const facts = {
    imageModelOptions: [catalogModel(specs, { id: 'painter' })],
    videoModelOptions: [],
    audioModelOptions: [],
  }
  const bundle = buildMediaConfigurationBundle(facts)
  // By default the model and spec exist in the bundle. Single fields are overridden to make the
  // settings unreadable or the node occupied.
  const image = (data: Partial<ImageNodeData>) =>
    testNode('image', 'image', {
      data: { modelId: 'painter', specId: 'hd', resolution: 'hd', aspectRatio: '1:1', ...data },
    })

  it('keeps the model while it changes the spec, and takes a prompt even when the settings are unknown', () => {
    const { current } = readCurrentMediaConfiguration('image', image({}).data, bundle)
    if (current.status !== 'resolved') throw new Error(current.reason)
    const [model] = bundle.imageModels
    const { snapshotDigest } = bundle.snapshot
    // The second spec is uhd while the node starts on hd, so this choice counts as a change of
    // spec.
    const specChoiceId = model!.specs[1]!.publicSpec.choiceId
    const operation = { type: 'media-update', configuration: { snapshotDigest, specChoiceId } }
    // With this seed the current settings do not resolve for the painter model, so the update
    // stops before the new spec is merged in.
    expect(update(image({ seed: 3 }), operation, {}, bundle)).toMatchObject({ reason: 'current-settings-unavailable' })
    // The request names no model. The current one is carried over, and the patch moves specId and
    // resolution to uhd together.
    expect(update(image({}), operation, {}, bundle)).toMatchObject({
      data: { modelId: 'painter', specId: 'uhd', resolution: 'uhd' },
    })
    expect(update(image({ modelId: 'gone' }), operation, {}, bundle)).toMatchObject({
      reason: 'current-settings-unavailable',
    })
    // A prompt alone does not go through the configuration path, so a model that the catalogue
    // lacks is no obstacle.
    expect(update(image({ modelId: 'gone' }), { type: 'media-update', prompt: '山' }, {}, bundle)).toMatchObject({
      data: { prompt: '山' },
    })
    // The digest belongs to no snapshot of this bundle. Staleness is tested before the current
    // settings are read.
    const stale = { type: 'media-update', configuration: { snapshotDigest: HEX, specChoiceId } }
    expect(update(image({}), stale, {}, bundle)).toMatchObject({ reason: 'configuration-stale' })
  })

  it('prepares a follow-up on an empty node only, and may be repeated', () => {
    const { accountDigest, appId, assetId, sha256, taskId } = ACTION_DRAFT.origin
    // Repeats the identifying values of the action's origin, so that the source's asset is
    // recognised as the picture the action was drafted for.
    const origin = {
      schema: 'runtime-generation-media-origin-v1',
      kind: 'image',
      accountDigest,
      appId,
      assetId,
      sha256,
      taskId,
    }
    const generatedAsset = { ...testAsset('made'), cloudMediaOriginJson: JSON.stringify(origin) }
    const source = testNode('image', 'source', { data: { generatedAsset } })
    const intentJson = JSON.stringify(ACTION_DRAFT)
    const operation = {
      type: 'mj-action-configure',
      sourceNodeId: 'source',
      modelItemId: 'mj',
      intentJson,
      prompt: '山',
    }
    // The target comes first in the node list, which is why the repeat below finds the configured
    // node at index 0.
    const configure = (node: CanvasDraftNode) => update(node, operation, { nodes: [node, source] })
    // A chosen model, spec and ratio do not make a node occupied. Its prompt is blank and it has
    // no pictures, so it still counts as empty.
    expect(configure(image({}))).toMatchObject({ data: { modelId: 'mj', mjActionJson: intentJson, prompt: '山' } })
    // A prompt of its own is enough to make the node count as used.
    expect(configure(image({ prompt: 'mine' }))).toMatchObject({ reason: 'mj-action-empty-draft-required' })
    const done = configure(image({}))
    if (done.status === 'rejected') throw new Error(done.reason)
    // The second run meets a node with the same action, prompt and model. It passes the emptiness
    // check, produces equal data and is refused for having no effect, not for overwriting.
    expect(configure(done.afterDraft.nodes[0]!)).toMatchObject({ reason: 'no-change' })
  })
})

describe('a change of the structure', () => {
  const [a, b, c] = ['a', 'b', 'c'].map((id, index) => testNode('text', id, { x: index * 900 })) as [
    CanvasDraftNode,
    CanvasDraftNode,
    CanvasDraftNode,
  ]
  const edge = testEdge('a', 'b')
  // The link joins a and b, while the group holds b and c. Moving b thus involves the group, and
  // deleting a involves the link.
  const fields = { nodes: [a, b, c], edges: [edge], groups: [testGroup('group', [b, c])] }

  // Binds just the objects whose ids are listed in seen, over all mutation kinds, as if the
  // assistant had read nothing else. Leaving out an id is how a case tests an incomplete view.
  function plan(operation: object, seen: readonly string[], draft: Partial<CanvasDraft> = fields) {
    const source = sourceOf(draft)
    const bindings = MUTATION_KINDS.flatMap((kind) =>
      objectsOf(source.draft, kind)
        .filter(({ id }) => seen.includes(id))
        .map((expected) => ({ kind, id: expected.id, expected, queryRef: expected.id, queryDigest: HEX })),
    )
    return buildPrivateGraphPlan({ source, bindings, operation: operation as never })
  }

  const move = { type: 'layout', nodeIds: ['b'], layout: 'move', direction: 'down', distance: 10 }
  const remove = { type: 'delete', nodeIds: ['a'], groupIds: [], edgeIds: [] }
  // The same move of b passes when c was seen and fails without it, because the group around b
  // changes too and c is its other member. Deleting a removes its link to b, which adds the
  // disconnect action and asks for confirmation.
  it.each<[string, object, readonly string[], object]>([
    [
      'moves a node with its group',
      move,
      ['b', 'c', 'group'],
      { affectedNodeIds: ['b'], affectedGroupIds: ['group'], requiresConfirmation: false },
    ],
    [
      'is refused when a member of the group was not seen',
      move,
      ['b', 'group'],
      { reason: 'scope-incomplete', affectedIds: ['node:c'] },
    ],
    [
      'asks before it cuts a link',
      remove,
      ['a', 'b', edge.id],
      {
        actionTypes: ['v3_delete_nodes', 'v2_disconnect_nodes'],
        removedEdgeIds: [edge.id],
        requiresConfirmation: true,
      },
    ],
    [
      'passes on why it cannot be planned',
      { ...remove, nodeIds: ['x'] },
      ['a'],
      { reason: 'missing-target', affectedIds: ['x'] },
    ],
  ])('%s', (_name, operation, seen, expected) => {
    expect(plan(operation, seen)).toMatchObject(expected)
  })

  it('leaves a locked group as it is', () => {
    // All members and the group are bound here, so the lock is the one thing that differs from the
    // accepted move above.
    const groups = [testGroup('group', [b, c], { locked: true })]
    expect(plan(move, ['b', 'c', 'group'], { ...fields, groups })).toMatchObject({ reason: 'target-locked' })
  })
})
