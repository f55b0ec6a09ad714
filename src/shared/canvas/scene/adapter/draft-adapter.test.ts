/*
 * Checks the round trip between stored drafts and scenes: which frame a node gets, which fields
 * survive an edit, and how undo brings back full records. Some tests drive the adapter directly
 * with `applyDelta`, while the removal test goes through a session so that its history takes part.
 * Strict equality matters here, since a lost or added field would change a user's saved draft.
 */
import { expect, test } from 'vitest'
import { NODE_TYPES } from '../../constants.ts'
import { testDraft, testEdge, testGroup, testNode, testSession } from '../../testing.ts'
import type { CanvasDraft } from '../../types.ts'
import { applyDelta, createDeltaCommand } from '../commands.ts'
import { createDraftAdapter } from './draft-adapter.ts'
import { frameFromDraftNode } from './from-draft.ts'

// Text ignores the stored width and caps 900 at 520. For the material node, -1 is no size, so the
// preview width of 200 is used, while a preview height of 0 falls back to 270. An unknown type
// gets a size only from a media kind in its data.
test.each([
  [{ type: NODE_TYPES.text, style: { width: 9, height: 900 } }, 420, 520],
  [{ type: 'builtin.text' }, 420, 260],
  [{ type: NODE_TYPES.material, style: { width: -1 }, data: { previewWidth: 200, previewHeight: 0 } }, 200, 270],
  [{ type: 'later', data: { kind: 'audio' } }, 480, 156],
  [{ type: 'later', position: 'nowhere' }, 0, 0],
])('the frame of %j is %i by %i', (node, width, height) => {
  expect(frameFromDraftNode(node)).toEqual({ x: 0, y: 0, width, height })
})

test('what the scene does not model survives, and a move writes only the position', () => {
  const [a, b] = [
    { id: 'a', type: 'later', data: { deep: [1] }, position: { x: 1, y: 2, z: 3 }, extra: true },
    testNode('image', 'b'),
  ]
  // The viewport is malformed and `future` is unknown, yet both must come back unchanged as long
  // as the scene did not alter them.
  const stored = {
    nodes: [a, b],
    edges: [{ ...testEdge('a', 'b'), label: 'kept' }],
    groups: [{ id: 'g', nodeIds: ['a', 'b'], locked: true, createdAt: 5 }],
    viewport: 'malformed',
    future: { field: 1 },
  }
  const adapter = createDraftAdapter()
  const scene = adapter.fromDraft(stored as unknown as CanvasDraft)
  expect(adapter.toDraft(scene)).toStrictEqual(stored)

  const node = scene.nodesById.get('b')!
  const first = scene.nodesById.get('a')!
  const moved = applyDelta(scene, {
    nodeUpserts: new Map([
      ['a', { ...first, frame: { ...first.frame, x: 9 } }],
      ['b', node],
    ]),
  })
  // Only x moved, so y and the unmodelled z stay, and no style is written to a node that had none.
  expect(adapter.readDraft(moved).nodes).toStrictEqual([{ ...a, position: { x: 9, y: 2, z: 3 } }, b])
  // A copied snapshot holds the same maps, so the cached draft is returned although the snapshot
  // object is new.
  expect(adapter.readDraft({ ...moved })).toBe(adapter.readDraft(moved))
  expect(() => createDraftAdapter().toDraft(scene)).toThrow('no source envelope')
})

test('undoing a removal restores the full records in their places, also after the envelope was replaced', () => {
  const nodes = [testNode('text', 'a'), { ...testNode('text', 'b'), extra: 1 }, testNode('text', 'c')]
  const groups = [testGroup('g', nodes.slice(0, 2), { locked: true, createdAt: 5 })]
  const { session, undo } = testSession({ nodes, groups })
  const delta = { nodeRemovals: ['b'], groupRemovals: ['g'] }
  const spec = {
    id: 'delete',
    family: 'scene',
    persistence: 'persistent-user',
    changedIds: ['b', 'g'],
    geometryChanged: true,
  } as const
  session.dispatchSingleCommand(createDeltaCommand({ ...spec, delta }), 'delete')
  // The adopted draft lists no nodes, and the scene has already lost `b`. The new envelope thus
  // has no record of `b`, and the undo below has to bring back its `extra` field from the history.
  // `updatedAt` must still come from the adopted draft.
  expect(session.adoptDraftEnvelope(testDraft({ updatedAt: 7 })).nodes).toHaveLength(2)
  undo()
  expect(session.flushDraft()).toStrictEqual(testDraft({ nodes, groups, updatedAt: 7 }))
})

test('restored facts must agree with the committed scene, wherever they lie in their list', () => {
  const [a, b] = [testNode('text', 'a'), testNode('text', 'b')]
  const adapter = createDraftAdapter()
  // Removing `a` leaves `b` with its old index 1, while the draft adopted below has it at 0. The
  // comparison must overlook that.
  const scene = applyDelta(adapter.fromDraft(testDraft({ nodes: [a, b] })), { nodeRemovals: ['a'] })
  const facts = [{ kind: 'node', id: 'b' }] as const
  const richer = { ...b, extra: 1 }
  expect(adapter.adoptDraftEnvelope(testDraft({ nodes: [richer] }), scene, facts).nodes).toEqual([richer])
  const different = testDraft({ nodes: [testNode('text', 'b', { x: 5 })] })
  expect(() => adapter.adoptDraftEnvelope(different, scene, facts)).toThrow('does not match the committed Canvas fact')
  // The failed adoption above must leave the earlier envelope in force, including the extra field.
  expect(adapter.toDraft(scene).nodes).toEqual([richer])
  expect(() => adapter.validateDraftRestoration(testDraft(), scene, facts)).toThrow('restored draft fact is missing')
  expect(() => adapter.withDraftRestoration(testDraft(), facts, () => 1)).toThrow('restoration source missing')
  // The inner call names no facts and is still refused: one open restoration is enough.
  expect(() =>
    adapter.withDraftRestoration(different, facts, () => adapter.withDraftRestoration(different, [], () => 1)),
  ).toThrow('nested')
})
