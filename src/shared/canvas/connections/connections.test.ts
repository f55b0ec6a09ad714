/*
 * Exercises the link rules on one small scene that the cases share: pictures, sounds, a text,
 * tables, a group and nodes that generate images, video and audio. Links are written as
 * 'source>target' strings, so a case can state the links already present, the new one and the
 * expected verdict in one row. The first tests ask the rules and the synchronising helpers
 * directly; the later ones plan whole operations and check the refusal or the resulting draft. The
 * fixtures set low limits: three pictures for an image, two reference items for a video.
 */
import { describe, expect, test } from 'vitest'
import { testDraft, testEdge, testGroup, testNode, testScene, testSession } from '../testing.ts'
import type { CanvasDraft, CanvasDraftEdge } from '../types.ts'
import type { ReferenceModel } from './model-needs.ts'
import type { PrivateGraphOperation } from './operations/operation.ts'
import { planPrivateGraphOperation } from './operations/plan-operation.ts'
import { reconcileReferenceEdges } from './reference-graph.ts'
import { createReferenceRules } from './reference-rules.ts'
import { applyAdaptiveAspectRatios, keepSingleAudioReference, removeReferenceEdges } from './reference-sync.ts'
import {
  checkConnectionPair,
  checkDirectNodeConnection,
  checkStructureInput,
  checkTableRowConnection,
} from './scene-checks.ts'
import { getTablePortAnchors, getTablePorts, measureTableBody } from './table-ports.ts'
import type { ConnectionVerdict } from './verdict.ts'

/**
 * Both answers are fixed here, so the cases don't depend on the real selection rules: a numeric
 * hint is itself the picture limit, and a video is refused from its third item on.
 */
const rules = createReferenceRules({
  findUniqueImageReferenceCount: (hints) => (typeof hints === 'number' ? hints : undefined),
  checkVideoReferenceAdmission: ({ referenceItems }) =>
    referenceItems.length > 2 ? { status: 'rejected', reason: 'reference-limit' } : { status: 'allowed' },
})
/**
 * A partial model, hence the cast through unknown. The hint of 3 is the picture limit that the
 * image cases count against.
 */
const model = {
  id: 'model',
  generationInputHints: 3,
  capabilityProfile: { inputSlots: [{ id: 'image_reference' }] },
  specs: [{ id: 'spec', inputTypes: ['image', 'audio'], supportedAspectRatios: ['1:1', '16:9'] }],
} as unknown as ReferenceModel
const options = { imageModelOptions: [model], videoModelOptions: [model], audioModelOptions: [model] }

const data = { modelId: 'model', specId: 'spec' }
const rows = ['r1', 'r2', 'r3'].map((id) => ({ id, cells: {} }))
/**
 * The annotation is what later turns up as a prompt line such as 'p1：红衣'.
 */
const pictures = ['p1', 'p2', 'p3', 'p4'].map((id, index) =>
  testNode('material', id, { x: index * 600, data: { referenceAnnotation: { name: id, note: '红衣' } } }),
)
/**
 * 'stale' names a spec that the model lacks. 'closed' has no row outputs switched on but holds a
 * cell reference to the group, which the dissolving test looks for.
 */
const nodes = [
  ...pictures,
  ...['s1', 's2'].map((id) => testNode('material', id, { y: 900, data: { kind: 'audio' } })),
  testNode('image', 'image', { y: 1800, data: { ...data, prompt: 'fox' } }),
  testNode('image', 'stale', { y: 2700, data: { ...data, specId: 'gone' } }),
  testNode('video', 'video', { y: 3600, data: { ...data, aspectRatio: 'adaptive' } }),
  testNode('audio', 'audio', { y: 4500, data }),
  testNode('text', 'text', { y: 5400 }),
  testNode('table', 'table', { y: 6300, data: { rows, rowOutputHandlesEnabled: true } }),
  testNode('table', 'closed', {
    y: 7200,
    data: { cellRefs: { 'row-1': { 'column-1': { kind: 'group', groupId: 'pair' } } } },
  }),
]
/**
 * 'p1>image p3>image' gives two edges. Splitting an empty string yields one empty part, which the
 * filter removes, so no links give no edges.
 */
const edgesOf = (links: string) =>
  links
    .split(' ')
    .filter(Boolean)
    .map((link) => testEdge(...(link.split('>') as [string, string])))
/**
 * p1 and p2 are the members of the group, so a link from 'pair' brings two pictures.
 */
const draftWith = (links = '') =>
  testDraft({ nodes, groups: [testGroup('pair', pictures.slice(0, 2))], edges: edgesOf(links) })
/**
 * A null verdict comes out as undefined, which the cases use for a check that does not apply.
 */
const outcome = (verdict: ConnectionVerdict | null) =>
  verdict?.status === 'rejected' ? verdict.reason : verdict?.status
const dataOf = (draft: Pick<CanvasDraft, 'nodes'>, id: string) => draft.nodes.find((node) => node.id === id)!.data

// Group links count by member: 'pair>image p3>image' already holds p1, p2 and p3, so p1 is a
// duplicate and p4 would be a fourth picture. A text link takes no place, which is why p4 still
// fits beside the pair and a text. For video, p3 and the pair make three items against a limit of
// two.
test.each([
  ['image', '', 'p1>image', 'allowed'],
  ['image', '', 'image>image', 'self'],
  ['image', '', 'pair>image', 'missing-source'],
  ['image', '', 's1>text', 'unsupported-source'],
  ['image', '', 'p1>video', 'unsupported-target'],
  ['image', 'pair>image p3>image', 'p1>image', 'duplicate'],
  ['image', '', 'p1>stale', 'unsupported-capability'],
  ['image', 'pair>image p3>image', 'p4>image', 'reference-limit'],
  ['image', 'pair>image text>image', 'p4>image', 'allowed'],
  ['video', 'text>video', 'pair>video', 'allowed'],
  ['video', '', 'nobody>video', 'missing-source'],
  ['video', '', 's1>video', 'unsupported-capability'],
  ['video', 'p2>video', 'pair>video', 'duplicate'],
  ['video', 'p3>video', 'pair>video', 'reference-limit'],
  ['audio', '', 's1>audio', 'allowed'],
  ['audio', '', 'p1>audio', 'unsupported-source'],
  ['audio', 's1>audio', 's1>audio', 'duplicate'],
  ['audio', 's1>audio', 's2>audio', 'reference-limit'],
] as const)('the %s rule over "%s" finds %s %s', (kind, links, link, expected) => {
  const [draft, edge] = [draftWith(links), edgesOf(link)[0]!]
  // Wrapped in functions so that only the rule of the given kind runs.
  const verdict = {
    image: () => rules.createImageReferenceResolver({ ...draft, ...options }).resolve(edge),
    video: () => rules.createVideoReferenceResolver({ ...draft, ...options }).resolve(edge),
    audio: () =>
      rules.checkAudioReferenceConnection({ draft, sourceNodeId: edge.source, targetNodeId: edge.target, ...options }),
  }[kind]()
  expect(outcome(verdict)).toBe(expected)
})

test('a link may be drawn from the input end, and a model without hints has the limit of its slots', () => {
  const { resolve } = rules.createImageReferenceResolver({ ...draftWith(), ...options })
  // The handles, not the order of the ends, give the direction, so the edge comes out as p1 to
  // image. With an input handle at both ends there is no source, and the link is refused.
  const reversed = { source: 'image', sourceHandle: 'v2-input', target: 'p1', targetHandle: 'v2-output' }
  expect(resolve(reversed)).toMatchObject({ edge: testEdge('p1', 'image') })
  expect(outcome(resolve({ ...reversed, targetHandle: 'v2-input' }))).toBe('invalid-ports')
  expect(
    rules.getImageReferenceLimit(testNode('image', 'i', { data }), [{ ...model, generationInputHints: undefined }]),
  ).toBe(8)
})

test('a reference brings its ratio and note into the target, and takes the note away again', () => {
  const { session } = testSession(draftWith())
  const connection = rules.connectImageReference({
    draft: session.flushDraft(),
    sourceNodeId: 'p1',
    targetNodeId: 'image',
    ...options,
  })!
  // The nodes go in together with the edges, because connecting has also rewritten the prompt and
  // ratio of the target.
  expect(session.applyReferenceGraph(connection.nodes, connection.edges)).toBe(true)
  expect(dataOf(session.readDraft(), 'image')).toMatchObject({ aspectRatio: '16:9', prompt: 'p1：红衣\nfox' })
  expect(removeReferenceEdges({ edgeIds: [connection.edges[0]!.id], bridge: session })).toBe(true)
  expect([session.readDraft().edges, dataOf(session.readDraft(), 'image')]).toMatchObject([[], { prompt: 'fox' }])
})

test('derived data follows the links, and a draft that needs nothing stays the same object', () => {
  const plain = draftWith('p1>image')
  // toBe checks identity, so an equal copy would fail here.
  expect(applyAdaptiveAspectRatios(keepSingleAudioReference(plain))).toBe(plain)
  const adapted = applyAdaptiveAspectRatios(draftWith('pair>video'))
  expect(dataOf(adapted, 'video')).toMatchObject({ adaptiveVisualAspectRatio: '16:9' })
  expect(dataOf(applyAdaptiveAspectRatios({ ...adapted, edges: [] }), 'video')).not.toHaveProperty(
    'adaptiveVisualAspectRatio',
  )
  // The order of the links decides, not that of the nodes: s2 is linked first and stays, s1 goes.
  // The text link into the audio node goes as well, while the link into another target is left
  // alone.
  expect(keepSingleAudioReference(draftWith('text>audio s2>audio s1>audio p1>image')).edges).toEqual(
    edgesOf('s2>audio p1>image'),
  )
})

test('reconciling keeps, drops and appends the links of one target', () => {
  const wish = {
    edges: edgesOf('p1>image p2>image text>image p2>video'),
    targetNodeId: 'image',
    sourceIds: ['p3', 'p1'],
  }
  // p1 is wanted and present, p2 and the text are not wanted, and p3 is new and goes to the end;
  // p2>video has another target and stays. In the second call the text lies outside the manageable
  // ids, so its link survives and nothing changes.
  expect(reconcileReferenceEdges(wish).edges).toEqual(edgesOf('p1>image p2>video p3>image'))
  expect(
    reconcileReferenceEdges({ ...wish, sourceIds: ['p1', 'p2'], manageableSourceIds: new Set(['p1', 'p2']) }).changed,
  ).toBe(false)
})

test('text and table links', () => {
  const row = (id: string) => `v2-table-row-output:${id}`
  const scene = testScene({ nodes, edges: [testEdge('table', 'image', row('r1')), testEdge('text', 'image')] })
  // r1 is linked to the image already and r9 is no row of the table. The sixth case gets no
  // verdict because neither end is a table; the next one puts the same pair through the direct
  // check.
  const cases = [
    [checkTableRowConnection(scene, 'table', 'image', row('r2'), 'v2-input'), 'allowed'],
    [checkTableRowConnection(scene, 'table', 'image', row('r1'), 'v2-input'), 'duplicate'],
    [checkTableRowConnection(scene, 'table', 'image', row('r9'), 'v2-input'), 'missing-row'],
    [checkTableRowConnection(scene, 'closed', 'image', row('row-1'), 'v2-input'), 'ports-disabled'],
    [checkTableRowConnection(scene, 'text', 'table', 'v2-output', 'other'), 'unsupported-port'],
    [checkTableRowConnection(scene, 'text', 'image', 'v2-output', 'v2-input'), undefined],
    [checkDirectNodeConnection(scene, 'text', 'image'), 'duplicate'],
    [checkDirectNodeConnection(scene, 'text', 'p1'), 'unsupported-target'],
    [checkConnectionPair(scene, 'table', 'audio'), 'unsupported-structure-input'],
    [checkStructureInput(scene, 'audio', 'target', 'text'), 'unsupported-structure-input'],
    [checkStructureInput(scene, 'audio', 'source', 'text'), 'allowed'],
  ] as const
  expect(cases.map(([verdict]) => outcome(verdict))).toEqual(cases.map(([, expected]) => expected))
})

test('only rows that lie wholly in the body get a port', () => {
  const { nodesById } = testScene({ nodes })
  // 'closed' has just its input, 'table' has an input and three row outputs.
  expect(['closed', 'table'].map((id) => getTablePorts(nodesById.get(id)).length)).toEqual([1, 4])
  // The input sits at 6300 + 150 / 2 = 6375. The centre of r2 lies 100 below the top of the node,
  // so with a height of 40 it spans 80 to 120, inside the body from 50 to 150. r1 would span 40 to
  // 80 and r3 120 to 160; each crosses an edge and gets no port.
  const sizes = { bodyTop: 50, frameHeight: 150, frameWidth: 400, rowHeight: 40, rowCount: 3, viewportHeight: 100 }
  const metrics = measureTableBody({ ...sizes, nodeId: 'table', viewportOffset: 10, visualScrollTop: 10 })
  expect(getTablePortAnchors(nodesById.get('table'), metrics)).toMatchObject([
    { portId: 'v2-input', centerWorld: { x: 0, y: 6375 } },
    { rowId: 'r2', centerWorld: { x: 400, y: 6400 } },
  ])
})

describe("the assistant's graph operations", () => {
  // These links fill the image node: p1 and p2 through the group and p3 directly make three of
  // three.
  const draft = draftWith('pair>image p3>image')
  const [groupLink, directLink] = draft.edges as [CanvasDraftEdge, CanvasDraftEdge]
  const entries = [{ rawModel: model }]
  // The last spread lets a case replace or unset part of the input, such as the model bundle.
  const plan = (operation: object, input: object = {}) =>
    planPrivateGraphOperation({
      operation: operation as PrivateGraphOperation,
      source: { draft, snapshot: testScene(draft) },
      referenceRules: rules,
      configurationBundle: { imageModels: entries, videoModels: entries, audioModels: entries },
      layoutPlacementPolicy: 'preserve-unselected-v1',
      ...input,
    })
  const move = { type: 'layout', layout: 'move', nodeIds: ['p1'], direction: 'left', distance: 240 }
  const create = { type: 'group', operation: 'create', nodeIds: ['p4', 'p3'], allocatedGroupId: 'new' }
  const add = { type: 'group', operation: 'add', groupId: 'pair', nodeIds: ['p4'] }
  const connect = {
    type: 'connect',
    sourceNodeId: 'p4',
    targetNodeId: 'image',
    sourcePort: 'v2-output',
    targetPort: 'v2-input',
  }
  const remove = { type: 'delete', nodeIds: [], groupIds: [], edgeIds: [] }

  // Each row changes one valid operation just enough to reach one refusal. Adding p4 to the pair
  // would feed the image four pictures, so the group's link is the affected one. The title has 81
  // characters that take two UTF-16 units each, and the check counts code points. The replacement
  // is refused because the old link ends at the image and the new one at the video.
  test.each<[object, string, string[]?, object?]>([
    [{ type: 'paint' }, 'invalid-operation'],
    [{ ...move, gap: 16 }, 'invalid-operation'],
    [{ ...move, distance: 241 }, 'invalid-layout'],
    [{ ...move, nodeIds: ['p1', 'p1'] }, 'invalid-targets'],
    [{ type: 'layout', layout: 'auto', nodeIds: ['p4'] }, 'invalid-layout', [], { layoutPlacementPolicy: undefined }],
    [{ ...create, allocatedGroupId: 'p1' }, 'group-identity-invalid'],
    [{ ...create, title: '𠮷'.repeat(81) }, 'invalid-title'],
    [{ ...create, nodeIds: ['p1', 'p3'] }, 'already-grouped'],
    [{ ...create, nodeIds: ['p3', 'nobody'] }, 'invalid-members'],
    [add, 'reference-limit', [groupLink.id]],
    [add, 'node-capability-required', [groupLink.id], { configurationBundle: undefined }],
    [{ ...add, operation: 'remove' }, 'not-group-member'],
    [connect, 'connection-rejected'],
    [{ ...connect, sourceNodeId: 'p3' }, 'duplicate'],
    [{ ...connect, sourceNodeId: 'table' }, 'unsupported-port'],
    [{ ...connect, targetNodeId: 'video', replaceEdgeId: directLink.id }, 'invalid-replacement'],
    [{ type: 'disconnect', edgeId: 'none' }, 'missing-edge'],
    [remove, 'invalid-targets'],
    [{ ...remove, groupIds: ['p1'] }, 'missing-target', ['p1']],
  ])('%j is refused as %s', (operation, message, affectedIds = [], input = {}) => {
    expect(() => plan(operation, input)).toThrow(expect.objectContaining({ message, affectedIds }))
  })

  test('a move refits the group; an arranged block keeps off the other nodes', () => {
    // p1 moves from x 0 to -240, and the frame of the group begins 32 to the left of its leftmost
    // member.
    expect(plan(move).afterDraft.groups[0]!.bounds.x).toBe(-240 - 32)
    const { afterDraft } = plan({ type: 'layout', layout: 'horizontal', nodeIds: ['p3', 'text'] })
    // Compared by index, which relies on the plan keeping the order of the nodes.
    const moved = afterDraft.nodes.filter((node, index) => node.position.y !== nodes[index]!.position.y)
    expect(moved.map(({ id, position }) => [id, position.y])).toEqual([
      ['p3', -318],
      ['text', -313],
    ])
  })

  test('a new group gets a default title; dissolving one takes its links and cell references along', () => {
    // Index 1, because 'pair' is already there. The active member is p3 although p4 is named
    // first.
    expect(plan(create).afterDraft.groups[1]).toMatchObject({ title: '编组 1', activeMemberId: 'p3', locked: false })
    // Taking p1 out leaves p2 alone, and a group needs two members, so the group goes, and with it
    // its link and the cell reference to it. The prompt then keeps just the line of p3.
    const step = plan({ ...add, operation: 'remove', nodeIds: ['p1'] })
    expect(step).toMatchObject({ requiresConfirmation: true, afterDraft: { groups: [], edges: [directLink] } })
    expect(['cellRefs' in dataOf(draft, 'closed'), 'cellRefs' in dataOf(step.afterDraft, 'closed')]).toEqual([
      true,
      false,
    ])
    expect(dataOf(step.afterDraft, 'image')).toMatchObject({ prompt: 'p3：红衣\nfox' })
  })

  test('replacing a link frees its place first and needs confirmation', () => {
    // The same link without a replacement is refused above, since the image is full. Once p3 is
    // unlinked, the pair and p4 make three again. p3 still counts as a participant because it
    // loses its link.
    expect(plan({ ...connect, replaceEdgeId: directLink.id })).toMatchObject({
      actionTypes: ['v2_connect_nodes', 'v2_disconnect_nodes'],
      requiresConfirmation: true,
      participantNodeIds: ['p4', 'image', 'p3'],
      afterDraft: { edges: edgesOf('pair>image p4>image') },
    })
  })
})
