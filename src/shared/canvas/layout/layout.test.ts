/*
 * Tests the layout functions together: whole scenes, free placement, grids of selected nodes and
 * the removal of grouped nodes. Most cases pin exact coordinates worked out from node sizes and
 * gaps, while one property test draws random graphs and checks only what must hold for all of
 * them.
 */
import fc from 'fast-check'
import { expect, test } from 'vitest'
import { testDraft, testEdge, testGroup, testNode, testScene } from '../testing.ts'
import type { Frame } from '../types.ts'
import { framesIntersect, rightOf } from './frames.ts'
import { findFreeFrame, findFreePlacementOffset, findFreeSlotBelow } from './free-placement.ts'
import { visibleNodeFrame } from './node-frames.ts'
import { planNodeRemoval } from './removal-plan.ts'
import { layoutScene, placeNewDraftNode } from './scene-layout.ts'
import { planSelectedLayout } from './selected-layout.ts'

const square = (x: number, y: number, side = 100): Frame => ({ x, y, width: side, height: side })

test('a chain flows to the right: a column gap within a block of lanes, the stage gap between blocks', () => {
  // Listed in the reverse of the chain, so the expected order has to come from the edges and not
  // from the array.
  const nodes = [testNode('text', 'last'), testNode('video', 'middle'), testNode('material', 'first')]
  const { nodeFrames } = layoutScene(
    testScene({ nodes, edges: [testEdge('first', 'middle'), testEdge('middle', 'last')] }),
  )
  // `middle` starts at 600 and its right edge is 1080, from where the wider stage gap of 200 leads
  // to `last`.
  expect(['first', 'middle', 'last'].map((id) => nodeFrames.get(id)!.x)).toEqual([0, 480 + 120, 1080 + 200])
})

test('nodes on a cycle are set out by lane as one block', () => {
  const nodes = [testNode('material', 'm'), testNode('text', 't1'), testNode('text', 't2')]
  const { nodeFrames } = layoutScene(
    testScene({ nodes, edges: [testEdge('m', 't1'), testEdge('t1', 't2'), testEdge('t2', 'm')] }),
  )
  // Both texts share the column at 0, one below the other, and `m` stands right of them although
  // an edge runs from `m` to `t1`.
  expect(['t1', 't2', 'm'].map((id) => nodeFrames.get(id))).toMatchObject([
    { x: 0, y: 0 },
    { x: 0, y: 328 },
    { x: 544, y: 0 },
  ])
})

test('free groups stack at the anchor and free nodes start right of every group', () => {
  // The nodes pair up as n0 and n1, n2 and n3, n4 and n5, which leaves n6 as the only free node.
  const nodes = [0, 1, 2, 3, 4, 5, 6].map((index) => testNode('text', `n${index}`, { x: index * 700, y: index * 10 }))
  const groups = [0, 2, 4].map((first) => testGroup(`g${first}`, nodes.slice(first, first + 2)))
  const { changedIds, groupFrames, nodeFrames } = layoutScene(testScene({ nodes, groups }), {
    fixedGroupIds: ['g4'],
    anchor: { x: 0, y: 0 },
  })
  // g4 is fixed, so neither it nor its members n4 and n5 may appear here.
  expect(changedIds).toEqual(['g0', 'g2', 'n0', 'n1', 'n2', 'n3', 'n6'])
  expect([groupFrames.get('g0'), groupFrames.get('g2')]).toMatchObject([
    { x: 0, y: 0 },
    { x: 0, y: 464 },
  ])
  expect(nodeFrames.get('n6')!.x).toBeGreaterThan(rightOf(groupFrames.get('g4')!))
})

test('on any graph nothing locked moves, and nothing placed overlaps anything', () => {
  const node = fc.tuple(
    fc.constantFrom('text', 'image', 'video', 'audio', 'table' as const),
    fc.nat(2000),
    fc.nat(2000),
    fc.nat(4),
  )
  // Links draw from 0 to 13 however many nodes there are, so an edge can name a node that wasn't
  // drawn, or join a node to itself.
  const graph = fc.tuple(
    fc.array(node, { minLength: 1, maxLength: 14 }),
    fc.array(fc.tuple(fc.nat(13), fc.nat(13)), { maxLength: 16 }),
  )
  const property = fc.property(graph, ([drawn, links]) => {
    const nodes = drawn.map(([kind, x, y, lock], index) =>
      testNode(kind, `n${index}`, { x, y, data: { locked: lock === 0 } }),
    )
    const draft = testDraft({ nodes, edges: links.map(([from, to]) => testEdge(`n${from}`, `n${to}`)) })
    const scene = testScene(draft)
    const { changedIds, nodeFrames } = layoutScene(scene)
    const frameOf = (id: string) => visibleNodeFrame(scene.nodesById.get(id)!, nodeFrames.get(id))
    for (const id of changedIds) {
      expect(scene.nodesById.get(id)!.content.locked).not.toBe(true)
      // Only moved nodes are checked, since the drawn ones may overlap from the start and those
      // left in place can still do so.
      expect(nodes.filter((other) => other.id !== id && framesIntersect(frameOf(id), frameOf(other.id)))).toEqual([])
    }
    const placed = placeNewDraftNode({ draft, node: testNode('material', 'new'), center: { x: 1000, y: 1000 } })
    const placedFrame = { ...placed.position, ...placed.style! }
    expect(
      [...scene.nodesById.values()].filter((other) => framesIntersect(placedFrame, visibleNodeFrame(other))),
    ).toEqual([])
  })
  // The fixed seed draws the same graphs on every run, so a failure can be repeated.
  fc.assert(property, { seed: 2 })
})

test('a very long chain does not overflow the stack, and a known id is not placed again', () => {
  const nodes = Array.from({ length: 8000 }, (_, index) => testNode('text', `n${index}`))
  // The slice shifts the index by one: index 0 comes with the id n1 and gives the edge from n0 to
  // n1.
  const draft = testDraft({ nodes, edges: nodes.slice(1).map(({ id }, index) => testEdge(`n${index}`, id)) })
  expect(layoutScene(testScene(draft)).changedIds).toHaveLength(7999)
  expect(() => placeNewDraftNode({ draft, node: nodes[0]!, center: { x: 0, y: 0 } })).toThrow(
    'CANVAS_LAYOUT_NEW_NODE_REQUIRED',
  )
})

// The gap is 48. A blocker at -60 ends at 40, so the place right of it is 40 + 48 = 88, nearer
// than 148 up or down. A blocker at 0 leaves all four sides 148 away, and the smaller y wins; with
// that place taken too, left beats right by its smaller x.
test.each([
  ['nothing in the way', [square(100, 0)], { x: 0, y: 0 }],
  ['the nearest side', [square(-60, 0)], { x: 88, y: 0 }],
  ['the smaller y on a tie', [square(0, 0)], { x: 0, y: -148 }],
  ['past a second node', [square(0, 0), square(0, -148)], { x: -148, y: 0 }],
])('free placement: %s', (_, others, offset) => {
  expect(findFreePlacementOffset([square(0, 0)], others)).toEqual(offset)
  // The frame starts at the origin, so its new corner equals the offset and both functions can
  // share one expectation.
  expect(findFreeFrame(square(0, 0), others)).toMatchObject(offset)
})

test('a new node goes below the anchor, then beside it, then below everything', () => {
  const wall = (x: number) => ({ x, y: -50, width: 50, height: 5000 })
  // The row step is 220 and the column step 360, the smallest allowed, as 100 + 48 is less than
  // either.
  const place = (...occupied: Frame[]) => findFreeSlotBelow({ width: 100, height: 100 }, { x: 0.4, y: 0 }, occupied)
  expect(place()).toEqual({ x: 0, y: 0 })
  expect(place(square(0, 0))).toEqual({ x: 0, y: 220 })
  expect(place(wall(0))).toEqual({ x: 360, y: 0 })
  // Walls block all five columns, so the fallback goes 5 * 220 down, one row step for each
  // occupied frame, and keeps the anchor's x unrounded.
  expect(place(...[-720, -360, 0, 360, 720].map(wall))).toEqual({ x: 0.4, y: 1100 })
})

test('a grid centres each member in its cell and reports only those that move', () => {
  const members = [square(0, 0), square(500, 10, 50), square(0, 900, 60)].map((logicalFrame, index) => ({
    id: `m${index}`,
    logicalFrame,
    value: index,
  }))
  const plan = planSelectedLayout({ mode: 'grid', members, gapWorld: 20 })!
  // Each column and row is as large as its largest member. m1 has a column of its own width but a
  // row 100 high, so only its y is centred: (100 - 50) / 2 = 25. m2 is centred in the column 100
  // wide, at x 20.
  expect([...plan.targetLogicalFrames.values()]).toEqual([square(0, 0), square(120, 25, 50), square(20, 120, 60)])
  expect(plan.changedNodeIds).toEqual(['m1', 'm2'])
  expect(planSelectedLayout({ mode: 'grid', members, gapWorld: 161 })).toBeNull()
})

test('a group of two dissolves with its links when it loses a member; one of three is refitted', () => {
  const nodes = ['a', 'b', 'c', 'd', 'e', 'target'].map((id, index) => testNode('image', id, { x: index * 600 }))
  // `c` is made the active member of the trio and then removed, so the plan has to choose another.
  const groups = [testGroup('pair', nodes.slice(0, 2)), testGroup('trio', nodes.slice(2, 5), { activeMemberId: 'c' })]
  const edges = [testEdge('pair', 'target'), testEdge('trio', 'target')]
  const plan = planNodeRemoval({ snapshot: testScene({ nodes, groups, edges }), nodeIds: ['a', 'c'] })
  expect(plan).toMatchObject({ nodeRemovals: ['a', 'c'], groupRemovals: ['pair'], edgeRemovals: [edges[0]!.id] })
  // `d` comes first in reading order of the two that remain. It stands at 3 * 600 = 1800, and the
  // group's frame begins 32 to its left.
  expect(plan.groupUpserts.get('trio')).toMatchObject({
    memberIds: ['d', 'e'],
    activeMemberId: 'd',
    frame: { x: 1800 - 32 },
  })
})
