/*
 * Pins the order in which overlapping things are picked under a pointer: a node before the groups
 * around it, and a small group before a larger one that encloses it.
 */
import { expect, it } from 'vitest'
import { sceneEntries } from '../frame/scene-entries.ts'
import { createSpatialIndex } from '../frame/spatial-index.ts'
import { testGroup, testMaterialLayer, testNode, testSession } from '../testing.ts'
import { createPointerTargets } from './pointer-targets.ts'

it('reaches a group that lies within the frame of a later one', () => {
  const [middle, left, right] = [testNode('middle', 1000, 1000), testNode('left', 0, 0), testNode('right', 2000, 2000)]
  const groups = [testGroup('small', [middle]), testGroup('large', [left, right])]
  const { sceneStore } = testSession({ nodes: [middle, left, right], groups })
  const { targetAt } = createPointerTargets({
    sceneStore,
    spatialIndex: createSpatialIndex(sceneEntries(sceneStore.getSnapshot())),
    presented: testMaterialLayer(),
    edgeHitTest: () => null,
  })
  // One row of points, walked leftwards: 1010 is inside the middle node, 990 is beside it but
  // within both group frames, and 800 lies in the large frame alone.
  expect([1010, 990, 800].map((x) => targetAt({ x, y: 1010 }))).toEqual([
    { kind: 'node', id: 'middle' },
    { kind: 'group', id: 'small' },
    { kind: 'group', id: 'large' },
  ])
})
