/*
 * Checks the connection rules and geometry on small built scenes: the port that a dragged link
 * picks, the kinds that may be linked, the command for a created node, the ports a node offers and
 * the size of a table row's rail. The target cases replace the verdict with a stub, so they test
 * distance and stickiness apart from the rules. The cases about created nodes share pendingLink,
 * which opens a session with the given nodes and describes a link still waiting for its other end.
 */
import { describe, expect, it } from 'vitest'
import { ALLOWED, rejected } from '#shared/canvas/connections/verdict.ts'
import { testNode, testScene, testSession } from '#shared/canvas/testing.ts'
import type { CanvasDraftNode, Point } from '#shared/canvas/types.ts'
import { sceneEntries } from '../../engine/frame/scene-entries.ts'
import { createSpatialIndex } from '../../engine/frame/spatial-index.ts'
import type { CreatableKind } from '../commands/manual-node-record.ts'
import { TEST_CATALOG } from '../../testing.ts'
import { buildCreatedNodeConnectionCommand, resolveConnectability } from './connectability.ts'
import { findConnectionTarget } from './connection-target.ts'
import { portsOfNode } from './node-ports.ts'
import { measurePortRail } from './port-presentation.ts'

describe('the target of a dragged link', () => {
  // Materials are 480 by 270; the input of each lies at the middle of its left edge.
  const snapshot = testScene({
    nodes: [
      testNode('material', 'from', { x: -900 }),
      testNode('material', 'lower'),
      testNode('material', 'upper', { y: 50 }),
    ],
  })
  const spatialIndex = createSpatialIndex(sceneEntries(snapshot))
  // Its status has no effect on the search, which matches the held port by node and port id and
  // takes the status from the new verdict.
  const heldLower = { nodeId: 'lower', portId: 'v2-input', role: 'target', status: 'allowed' } as const

  // At zoom 1 the inputs lie at (0, 135) and (0, 185). From (-20, 150) lower is 25 away and upper
  // about 40.3, just past the capture radius. From (-50, 135) lower is 50 away and not held, so
  // nothing is found. From (-10, 185) upper is 10 away and lower about 51, which is still within
  // the 64 of a held port.
  it.each<[string, Point, boolean, boolean, string | undefined]>([
    ['inside two cards, the higher', { x: 10, y: 135 }, false, true, 'upper'],
    ['outside, the nearest port', { x: -20, y: 150 }, false, true, 'lower'],
    ['too far from any port', { x: -50, y: 135 }, false, true, undefined],
    ['the held port, though another is nearer', { x: -10, y: 185 }, true, true, 'lower'],
    ['not a held port that is refused now', { x: -10, y: 185 }, true, false, 'upper'],
    ['an entered card before the held port', { x: 2, y: 140 }, true, true, 'upper'],
  ])('%s', (_, pointerWorld, held, allowed, nodeId) => {
    const search = {
      snapshot,
      spatialIndex,
      pointerWorld,
      activeNodeId: 'from',
      activeRole: 'source',
      previousCandidate: held ? heldLower : null,
    } as const
    expect(
      findConnectionTarget({ ...search, resolveConnection: () => (allowed ? ALLOWED : rejected('duplicate')) })?.nodeId,
    ).toBe(nodeId)
  })
})

/**
 * The role is that of the existing node "old". sourceNodeId names the node where the drag began,
 * so it is "old" even when that node is the target of the link.
 */
function pendingLink(nodes: readonly CanvasDraftNode[], sourceRole: 'source' | 'target') {
  const { session } = testSession({ nodes })
  const connection = {
    sourceNodeId: 'old',
    sourcePortId: sourceRole === 'source' ? 'v2-output' : 'v2-input',
    sourceRole,
  }
  return {
    session,
    link: {
      snapshot: session.sceneStore.getSnapshot(),
      draft: session.flushDraft(),
      catalog: TEST_CATALOG,
      connection,
    },
  }
}

it.each<[CreatableKind | 'material', 'source' | 'target', CreatableKind, string]>([
  ['material', 'source', 'image', 'allowed'],
  ['video', 'source', 'image', 'unsupported-source'],
  ['text', 'source', 'audio', 'unsupported-structure-input'],
  ['image', 'target', 'table', 'allowed'],
  ['image', 'target', 'image', 'unsupported-source'],
  ['audio', 'target', 'text', 'unsupported-structure-input'],
  ['material', 'target', 'text', 'unsupported-target'],
])('a %s as %s of a new %s: %s', (existing, role, created, expected) => {
  const verdict = resolveConnectability(pendingLink([testNode(existing, 'old')], role).link, created)
  expect(verdict.status === 'allowed' ? 'allowed' : verdict.reason).toBe(expected)
})

it.each(['text', 'image'] as const)('builds the command that links a created %s', (kind) => {
  const { session, link } = pendingLink(
    [testNode('material', 'old'), testNode(kind, 'new', { data: { modelId: 'first' } })],
    'source',
  )
  session.dispatchSingleCommand(buildCreatedNodeConnectionCommand(session, link, 'new', kind)!, 'link')
  // toMatchObject compares array lengths as well, so a second edge would fail the test.
  expect(session.flushDraft().edges).toMatchObject([{ source: 'old', target: 'new' }])
})

it('gives a material an output, and an empty generation node an input and a waiting output', () => {
  const { nodesById } = testScene({ nodes: [testNode('material', 'a'), testNode('image', 'b')] })
  const ports = [...nodesById.values()].map((node) =>
    portsOfNode(node).map(({ role, availability }) => `${role} ${availability}`),
  )
  expect(ports).toEqual([['source available'], ['target available', 'source waiting-for-result']])
})

it('fits the port of a table row into its row', () => {
  // The row is 10 * 2 = 20 pixels high, so it starts at 100 - 10 = 90 and leaves room for 17. The
  // handle wants about 33.9 and is cut to 17, the dot keeps its 16, and the visual size of about
  // 5.7 stops at 5.
  const rail = measurePortRail({
    center: { x: 0, y: 100 },
    role: 'source',
    portId: 'v2-table-row-output:r',
    rowHeightWorld: 10,
    zoom: 2,
  })
  expect(rail).toMatchObject({ rail: { y: 90, height: 20 }, dotSize: 16, handleHeight: 17, visualSize: 5 })
})
