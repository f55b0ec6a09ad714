/*
 * Drives a whole canvas session through its own edit methods and checks what comes out on three
 * sides: the scene snapshot, the draft, and the drafts reported to the caller. The small helpers
 * at the top turn common actions into single commits, so that a test can count undo steps by its
 * calls. The first tests mix generation results with undo and redo, because a result must outlive
 * the undoing of edits made before it. A property test then replays random edit sequences, and the
 * last ones try refusals, gestures and group commands on a small fixed canvas.
 */
import fc from 'fast-check'
import { describe, expect, test } from 'vitest'
import { completeRemovalDelta } from '../../connections/removal-delta.ts'
import { commitDerivedArtifactNodes } from '../../derived/derived-commit.ts'
import { normalizeCanvasDraft } from '../../draft/canvas-draft.ts'
import { planNodeRemoval } from '../../layout/removal-plan.ts'
import { measureMemberBounds } from '../../layout/node-frames.ts'
import { appendArtifactRun, installGenerationResult } from '../../nodes/generation-result.ts'
import { mergeMediaResources } from '../../resources/media-resources.ts'
import { testAsset, testEdge, testGroup, testNode, testScene, testSession } from '../../testing.ts'
import type { CanvasDraft, DraftNodeOf, Size } from '../../types.ts'
import { sceneFromDraft } from '../adapter/from-draft.ts'
import { createDeltaCommand, deltaIds } from '../commands.ts'
import { equalValues } from '../freeze.ts'
import { selectOnly } from '../selection.ts'
import type { SceneDelta, SceneSnapshot } from '../types.ts'
import { patchVideoDimensions } from '../video-dimensions.ts'
import type { CanvasSceneSession } from './scene-session.ts'

/**
 * Sends a raw delta as one command, for changes that the tests build themselves. The changed ids
 * come from the delta, so they cannot disagree with it, while geometryChanged is claimed even for
 * a delta that holds only a selection.
 */
function dispatch(session: CanvasSceneSession, delta: SceneDelta, persistence: 'persistent-user' | 'transient') {
  const command = createDeltaCommand({
    id: 'test',
    family: 'scene',
    persistence,
    changedIds: deltaIds(delta),
    geometryChanged: true,
    delta,
  })
  return session.dispatchSingleCommand(command, 'test')
}

/**
 * The plan is made from the snapshot and then completed with the draft as well. Both are read
 * before the dispatch, so they describe the same state, and the removal goes out as one user
 * command.
 */
function remove(session: CanvasSceneSession, nodeId: string) {
  const snapshot = session.sceneStore.getSnapshot()
  const plan = planNodeRemoval({ snapshot, nodeIds: [nodeId] })
  return dispatch(session, completeRemovalDelta({ draft: session.readDraft(), snapshot }, plan), 'persistent-user')
}

function group(session: CanvasSceneSession, nodeIds: string[]) {
  const scene = session.sceneStore.getSnapshot()
  // createBasicGroup answers null for nodes that are not selected, so the selection has to come
  // first. It is transient and therefore adds no undo step. The bounds may still be measured on
  // the earlier snapshot, because selecting moves nothing.
  dispatch(session, { selection: selectOnly(scene.selection, { nodeIds }) }, 'transient')
  return session.createBasicGroup(nodeIds, measureMemberBounds(scene, nodeIds)!)
}

/**
 * Plays the end of a run: the result is installed in the node and the run is added to the list,
 * both in one commit. The answer is false when the session refuses, for instance during a gesture.
 * The id must belong to an image node of the draft, since the cast hides a missing one.
 */
function generate(session: CanvasSceneSession, id: string, size?: Size) {
  const { nodes, artifactRuns } = session.readDraft()
  const node = nodes.find((each) => each.id === id) as DraftNodeOf<'image'>
  const result = { completedAt: 5, output: '', assets: [testAsset('paid', 'image', size)], modelTitle: 'M' }
  const runs = appendArtifactRun(artifactRuns, { node, result, runMode: 'manual', startedAt: 1 })
  return session.commitGeneratedArtifact(id, installGenerationResult(node, result, 'image'), runs)
}

/**
 * The trip through JSON drops undefined fields, as storing the draft as text would, and
 * normalising then gives what a later opening would start from.
 */
const reopen = (draft: CanvasDraft) => normalizeCanvasDraft(JSON.parse(JSON.stringify(draft)))

test('no undo or redo wipes a generation result', () => {
  const { session, reportedDrafts, undo, redo } = testSession()
  // Reads the last draft that was reported, not the one the session holds, so each check also
  // proves that the undo or redo before it reported its outcome.
  const saved = () => reopen(reportedDrafts.at(-1)!)
  const withResult = (prompt: string, x: number) => [
    { position: { x }, data: { prompt, runStatus: 'done', generatedAsset: { path: '/media/paid.png' } } },
  ]
  session.insertDraftNode(testNode('image', 'i'), true)
  session.patchNodeContent('i', { prompt: 'fox' })
  // A system edit gets no undo step of its own. The three undos below therefore meet the move, the
  // prompt and the insertion, in that order.
  session.patchNodeContent('i', { runStatus: 'running' }, { persistence: 'persistent-system' })
  session.commitNodeEdit('i', {}, { x: 80 })
  expect(generate(session, 'i')).toBe(true)

  // The move goes back from x 80 to 0, but status and asset stay, although the result was
  // committed after the move.
  undo()
  expect(saved().nodes).toMatchObject(withResult('fox', 0))
  undo()
  expect(saved().nodes).toMatchObject(withResult('', 0))
  // Undoing the insertion removes the node, yet its run and its media resource stay in the draft,
  // so what was generated is still on record.
  undo()
  expect(saved()).toMatchObject({ nodes: [], artifactRuns: [{}], mediaResources: [{ sourceNodeId: 'i' }] })
  // The redos replay insertion, prompt and move. The node returns with the result already in it,
  // although the first insertion had none.
  redo()
  expect(saved().nodes).toMatchObject(withResult('', 0))
  redo()
  redo()
  expect(saved().nodes).toMatchObject(withResult('fox', 80))
})

test('a result that comes while the user types is not undone with the typing', () => {
  const { session, scene, undo, redo } = testSession({ nodes: [testNode('image', 'i')] })
  // All typing shares the step name 'typing', which lets neighbouring edits melt into one undo
  // step.
  const type = (prompt: string) => session.commitNodeEdit('i', { prompt }, null, { step: 'typing' })
  type('f')
  type('fo')
  generate(session, 'i')
  type('fox')
  // Each step runs before the content is read, so the list shows the state after it. The result
  // divides the typing in two: from 'fox' the first undo stops at 'fo' and the second reaches the
  // empty prompt. The asset is there at all four stops.
  const seen = [undo, undo, redo, redo].map((step) => {
    step()
    const { prompt, generatedAsset } = scene().nodesById.get('i')!.content
    return [prompt, generatedAsset !== undefined]
  })
  expect(seen).toEqual([
    ['fo', true],
    ['', true],
    ['fo', true],
    ['fox', true],
  ])
})

test('a group stays around a member whose result came since the step that is undone', () => {
  const [a, b] = [testNode('text', 'a', { x: 900 }), testNode('image', 'b')]
  const { session, scene, undo, redo } = testSession({ nodes: [a, b], groups: [testGroup('g', [a, b])] })
  // Measures both members afresh instead of expecting fixed numbers. A group frame taken back from
  // before the result would miss the size that came with it.
  const isFramed = () => equalValues(scene().groupsById.get('g')!.frame, measureMemberBounds(scene(), ['a', 'b']))
  session.commitNodeEdit('a', {}, { y: 500 })
  generate(session, 'b', { width: 400, height: 100 })
  undo()
  expect(isFramed()).toBe(true)
  redo()
  expect(isFramed()).toBe(true)
})

test('undoing an older choice of result, or a change of kind, leaves a newer result whole', () => {
  const { session, scene, undo, redo } = testSession({ nodes: [testNode('text', 'i')] })
  const content = () => scene().nodesById.get('i')!.content
  // The upsert replaces the text node by an image node under the same id, which makes the change
  // of kind an undo step of its own.
  dispatch(session, { nodeUpserts: testScene({ nodes: [testNode('image', 'i')] }).nodesById }, 'persistent-user')
  session.patchNodeContent('i', { generatedAsset: testAsset('older'), generatedAt: 1 })
  generate(session, 'i')
  const generated = content()
  // This takes back the choice of 'older', which the generated result has already replaced, so
  // nothing visible may change.
  undo()
  expect(content()).toEqual(generated)
  // Now the change of kind is undone, and the content must be plain text data without leftovers of
  // the image result.
  undo()
  expect(content()).toEqual(testNode('text', 'i').data)
  // The second redo is the step that once chose 'older', yet the newer result has to be there
  // afterwards.
  redo()
  redo()
  expect(content()).toEqual(generated)
})

test('undoing an edit of a failed node leaves the run that began after it', () => {
  const failed = { runStatus: 'error', runExecutionKey: 'first' } as const
  const { session, scene, undo } = testSession({ nodes: [testNode('image', 'i', { data: failed })] })
  const running = { runStatus: 'running', runExecutionKey: 'second' }
  // This user edit clears the failed run while it sets the prompt, so its inverse holds status
  // 'error' and key 'first'. Putting those back would overwrite the run 'second' that started
  // since; only the prompt may return to empty.
  session.patchNodeContent('i', { prompt: 'fox', runStatus: undefined, runExecutionKey: undefined })
  session.patchNodeContent('i', running, { persistence: 'persistent-system' })
  undo()
  expect(scene().nodesById.get('i')!.content).toMatchObject({ ...running, prompt: '' })
})

test('a link that came with a result goes with its source and comes back with it', () => {
  const { session, undo, redo } = testSession()
  const edges = [testEdge('video', 'frame')]
  session.insertDraftNode(testNode('video', 'video'))
  const nodes = [testNode('material', 'frame')]
  // The derived node and its link are committed without an undo step, so the undo below reaches
  // the insertion of the video node. The link loses its source and must go too, while the derived
  // node stays.
  commitDerivedArtifactNodes(session, { sourceNodeId: 'video', sourcePatch: {}, nodes, edges, artifactRuns: [] })
  undo()
  expect(session.readDraft()).toMatchObject({ nodes: [{ id: 'frame' }], edges: [] })
  // The redo has to restore the link as well, and to put the video node back in front of the
  // derived one, since the expected lists are ordered.
  redo()
  expect(session.readDraft()).toMatchObject({ nodes: [{ id: 'video' }, { id: 'frame' }], edges })
})

test('after random edits the draft rebuilds the scene, and undo and redo pass through the very same drafts', () => {
  // Reduces a scene to what a draft must be able to rebuild. Group zIndex is levelled to 0, so a
  // difference there does not count.
  const shapeOf = ({ nodesById, edgesById, groupsById }: SceneSnapshot) => ({
    nodes: [...nodesById.values()].map(({ id, frame, content }) => ({ id, frame, content })),
    edges: [...edgesById.values()],
    groups: [...groupsById.values()].map((each) => ({ ...each, zIndex: 0 })),
  })
  // Each edit gets two ids of present nodes, which may be the same one, and the step number to
  // vary its values. An edit need not suit its nodes: a refused one is a valid case too and must
  // leave draft and scene in agreement.
  const edits: ((session: CanvasSceneSession, a: string, b: string, step: number) => unknown)[] = [
    (session, _a, _b, step) =>
      session.insertDraftNode(testNode(step % 2 ? 'material' : 'image', `new${step}`, { x: step * 90 }), true),
    (session, a, _b, step) => session.commitNodeEdit(a, {}, { x: step * 33, y: -step }),
    (session, a, _b, step) => session.patchNodeContent(a, { displayName: step % 3 ? `name${step}` : undefined }),
    (session, a, b) => session.connectReference(a, b),
    (session, a, b) => session.disconnectReference(b, a),
    (session) => session.applyReferenceGraph(session.readDraft().nodes, session.readDraft().edges.toReversed()),
    (session, a) => remove(session, a),
    (session, a, b) => group(session, [a, b]),
    (session) => session.arrangeBasicGroup(session.readDraft().groups[0]?.id ?? '', 'grid'),
    (session) => session.arrangeScene(),
    (session) => session.adoptDraftEnvelope(session.flushDraft()),
  ]
  // With size 'max' the sequences really grow towards 30 edits; the default would favour short
  // ones. The two numbers have no upper bound here and are folded into the list of ids later.
  const steps = fc.array(fc.tuple(fc.constantFrom(...edits), fc.nat(), fc.nat()), { maxLength: 30, size: 'max' })
  const property = fc.property(steps, (chosen) => {
    const nodes = ['a', 'b', 'c', 'd', 'e'].map((id, index) => ({
      ...testNode(index % 2 ? 'material' : 'image', id, { x: index * 600 }),
      extra: id,
    }))
    const groups = [testGroup('g', nodes.slice(0, 3), { activeMemberId: 'a' })]
    const { session, scene, undo, redo } = testSession({
      nodes,
      groups,
      edges: [testEdge('g', 'e'), testEdge('b', 'c'), testEdge('d', 'a')],
    })
    // Media resources are left out because they only accumulate: an undo does not take them back,
    // so drafts on the way back would differ in them. They are compared on their own inside the
    // loop.
    const graph = () => ({ ...session.flushDraft(), mediaResources: undefined })
    const states = [graph()]
    let resources = mergeMediaResources(nodes)
    for (const [step, [edit, first, second]] of chosen.entries()) {
      const ids = [...scene().nodesById.keys()]
      // Without nodes the remainder below would be NaN and the ids undefined, so the sequence ends
      // here.
      if (ids.length === 0) break
      edit(session, ids[first % ids.length]!, ids[second % ids.length]!, step)
      // States are filed by history cursor. An edit that adds a step fills the next place; one
      // that is refused or adds no step overwrites the current place. After three edits of which
      // the second is refused, the list holds states 0, 1 and 2. This relies on no step falling
      // off the front of the history during a run.
      states[session.sceneStore.getHistorySnapshot().cursor] = graph()
      resources = mergeMediaResources(graph().nodes, resources)
      // A scene built anew from the draft must equal the one that was edited in place, after every
      // single edit.
      expect(shapeOf(sceneFromDraft(session.readDraft()))).toEqual(shapeOf(scene()))
      expect(session.readDraft().mediaResources).toEqual(resources)
    }
    // With states 0, 1 and 2 the session stands at 2, so the undos must give 1 and 0, and the
    // redos 1 and 2. Checking the status as well shows that there was a step to take each time.
    for (const state of states.slice(0, -1).toReversed()) expect([undo().status, graph()]).toEqual(['committed', state])
    for (const state of states.slice(1)) expect([redo().status, graph()]).toEqual(['committed', state])
  })
  // The fixed seed makes each run try the same 60 sequences, so a failure can be repeated.
  fc.assert(property, { seed: 3, numRuns: 60 })
})

describe('on a small canvas', () => {
  const [a, b, c] = [
    testNode('material', 'a'),
    testNode('material', 'b', { x: 900, y: 700 }),
    testNode('image', 'c', { x: 2000 }),
  ]
  // A node with a run under way is needed because progress is refused for a node without one; here
  // only the value 1.5 can be the cause of refusal.
  const running = testNode('video', 'v', {
    y: 2000,
    data: { runStatus: 'running', runExecutionKey: 'k', runInputSignature: 's' },
  })
  const open = (fields = {}) =>
    testSession({ nodes: [a, b, c, running], groups: [testGroup('g', [a, b], fields)], edges: [testEdge('g', 'c')] })
  // Made from node 'a' and offered below with node 'n', so that the two do not match.
  const foreignResource = mergeMediaResources([a])[0]

  // The third column is the method's own way to refuse: false, null or an empty list. For the
  // surface colour, null means an unknown colour and the empty list a valid one that is already
  // set. In the equal patch the prompt is empty already, and the new x beside it does not earn a
  // commit.
  test.each<[string, (session: CanvasSceneSession) => unknown, unknown]>([
    ['selecting an unknown node', (session) => session.selectNode('x'), false],
    ['clearing an empty selection', (session) => session.selectNode(), false],
    ['linking into a group', (session) => session.connectReference('c', 'g'), false],
    ['linking twice', (session) => session.connectReference('g', 'c'), false],
    [
      'an equal patch with a frame',
      (session) => session.commitGeneratedArtifact('c', { prompt: '' }, [], { x: 1 }),
      false,
    ],
    ['an unusable frame', (session) => session.commitNodeEdit('c', {}, { width: Number.NaN }), false],
    [
      'a graph that links outside',
      (session) => session.insertDraftGraph([testNode('text', 'n')], [testEdge('n', 'c')]),
      false,
    ],
    [
      'a resource of another node',
      (session) => session.insertDraftNode(testNode('material', 'n'), true, foreignResource),
      false,
    ],
    ['progress above 1', (session) => session.patchNodeRunPresentation('v', { runProgress: 1.5 }), false],
    ['progress without a run', (session) => session.patchNodeRunPresentation('c', { runProgress: 0.5 }), false],
    ['the same viewport', (session) => session.setViewport(session.sceneStore.getSnapshot().viewport), false],
    ['an unknown colour', (session) => session.setBasicGroupSurfaceColor('g', 'plaid'), null],
    ['the same colour', (session) => session.setBasicGroupSurfaceColor('g', null), []],
    ['activating in an expanded group', (session) => session.activateBasicGroupMember('g', 'b'), null],
    ['revealing a visible node', (session) => session.revealBasicGroupMember('a'), []],
    [
      'grouping unselected nodes',
      (session) => session.createBasicGroup(['c', 'v'], { x: 0, y: 0, width: 9, height: 9 }),
      null,
    ],
  ])('%s changes nothing', (_, edit, answer) => {
    const { session, scene, reportedDrafts } = open()
    const [sceneBefore, draftBefore] = [scene(), session.readDraft()]
    expect(edit(session)).toEqual(answer)
    // Identity is compared, not content: a refused edit may not even rebuild an equal snapshot or
    // draft, and it reports nothing.
    expect([scene() === sceneBefore, session.readDraft() === draftBefore, reportedDrafts]).toEqual([true, true, []])
  })

  test('selection, metrics and progress are not saved; the viewport is saved but not undoable', () => {
    const { session, scene, reportedDrafts } = open()
    expect([
      session.selectNode('c'),
      session.setViewportMetrics({ width: 800, height: 600, deviceScaleFactor: 2 }),
      session.patchNodeRunPresentation('v', { runProgress: 0.5, runStage: 'queued' }),
      reportedDrafts,
    ]).toEqual([true, true, true, []])
    // The draft calls the zoom scale and keeps no canvas size or device scale, so only x, y and
    // scale are expected.
    session.setViewport({ ...scene().viewport, x: 3, zoom: 2 })
    expect(reportedDrafts.map(({ viewport }) => viewport)).toEqual([{ x: 3, y: 0, scale: 2 }])
    // A transient viewport change is not yet in the draft. syncViewportDraft carries it over, here
    // y from 0 to 4, and leaves the rest of the draft as it was.
    dispatch(session, { viewport: { ...scene().viewport, y: 4 } }, 'transient')
    expect(session.syncViewportDraft()).toEqual({ ...reportedDrafts[0], viewport: { x: 3, y: 4, scale: 2 } })
    expect(session.sceneStore.canUndo()).toBe(false)
  })

  test('a result waits for the end of a gesture', () => {
    const { session } = open()
    session.sceneStore.beginGesture({ gestureId: 'drag', changedIds: [] })
    // The refusal is complete: the run is not recorded either. The caller has to offer the result
    // again, which works once the gesture has ended.
    expect([generate(session, 'c'), session.flushDraft().artifactRuns]).toEqual([false, []])
    session.sceneStore.cancelGesture('drag')
    expect(generate(session, 'c')).toBe(true)
  })

  test('a group is collapsed, browsed, revealed, arranged and disconnected', () => {
    const { session, scene } = open()
    session.selectNode('a')
    session.setBasicGroupCollapsed('g', true)
    // Collapsing moves the selection from the member to the group itself.
    expect(scene().selection.primaryTarget).toEqual({ kind: 'group', id: 'g' })
    expect(session.activateBasicGroupMember('g', 'b')).toEqual(['g', 'a', 'b'])
    expect(session.activateBasicGroupMember('g', 'b')).toEqual([])
    // Revealing 'a' does not make it the active member: at the end the group is expanded and
    // activeMemberId is still 'b'.
    session.revealBasicGroupMember('a')
    session.renameBasicGroup('g', ' 角色 ')
    // Only the group and 'b' are answered, because 'a' keeps its place and 'b' is laid beside it.
    expect(session.arrangeBasicGroup('g', 'horizontal')).toEqual(['g', 'b'])
    // The link is selected first to show that a removed link also leaves the selection.
    dispatch(session, { selection: selectOnly(scene().selection, { edgeIds: scene().edgesById.keys() }) }, 'transient')
    // The target comes first here, the reverse of connectReference. The link starts at the group,
    // and naming its member 'a' is enough to remove it.
    expect(session.disconnectReference('c', 'a')).toBe(true)
    expect(scene().selection.edgeIds.size).toBe(0)
    expect(session.readDraft()).toMatchObject({
      edges: [],
      groups: [{ title: '角色', collapsed: false, activeMemberId: 'b', bounds: { width: 2 * 480 + 48 + 64 } }],
    })
  })

  test('arranging the scene leaves a locked group where it is', () => {
    // Neither the locked group nor its members 'a' and 'b' are among the ids that moved.
    expect(open({ locked: true }).session.arrangeScene()).toEqual(['c', 'v'])
  })
})

test('a probed size reaches every record of that file, once', () => {
  const clip = testAsset('clip', 'video')
  const content = {
    kind: 'video',
    generatedAsset: clip,
    artifactVersions: [{ assets: [clip, testAsset('other', 'video')] }],
  }
  const probe = (fields: object, path = clip.path) =>
    patchVideoDimensions({ definitionId: 'builtin.video', content: fields }, path, 640, 360)
  const sized = { ...clip, width: 640, height: 360 }
  // The answer is a patch with the changed fields alone, so kind is absent. The asset of the other
  // file comes back without a size.
  expect(probe(content)).toEqual({
    generatedAsset: sized,
    artifactVersions: [{ assets: [sized, testAsset('other', 'video')] }],
  })
  expect(probe({ kind: 'video', pendingGeneratedArtifact: { token: 't', generatedAsset: clip } })).toEqual({
    pendingGeneratedArtifact: { token: 't', generatedAsset: sized },
  })
  // Null means nothing to patch: once because the size is there already, once because no record
  // uses that path. A caller can thus probe again without causing another edit.
  expect([probe({ ...content, ...probe(content) }), probe(content, '/media/unused.mp4')]).toEqual([null, null])
})
