/*
 * These tests drive the visible item tracker over a real spatial index, with a view of 1000 by
 * 500. They check which nodes a pan announces, and how seldom the index is queried.
 */
import { expect, it, vi } from 'vitest'
import { createSpatialIndex, type SpatialIndex } from '../frame/spatial-index.ts'
import { createVisibleItemTracker } from './visible-items.ts'

const entryAt = (id: string, minX: number) => {
  const box = { minX, minY: 0, maxX: minX + 10, maxY: 10 }
  return { id, kind: 'node', zIndex: 0, geometryRevision: 0, ...box }
}
const view = { x: 0, y: 0, zoom: 1, width: 1000, height: 500 }

it('tells once what a pan will bring next, and nothing of a zoom', () => {
  const entries = [entryAt('shown', 0), entryAt('right', 1200), entryAt('left', -200), entryAt('far', 1400)]
  const look = (x: number, zoom = 1) => {
    follow({ ...view, x, zoom })
    return takeApproaching()
  }
  let { follow, takeApproaching } = createVisibleItemTracker(createSpatialIndex(entries))
  // The pan starts at 0. Ten pixels are below the threshold of 24, thirty are above it and
  // announce the right node, and after that the start is used up.
  expect([look(0), look(-10), look(-30), look(-60)]).toEqual([[], [], ['right'], []])
  ;({ follow, takeApproaching } = createVisibleItemTracker(createSpatialIndex(entries)))
  // Zoom 1.1 differs from the start's, so nothing is told, yet the start is kept: 60 lies far
  // enough from 0 to announce the left node.
  expect([look(0), look(-50, 1.1), look(60)]).toEqual([[], [], ['left']])
})

it('asks when a moved item begins to show, and for one in the margin only once the view moves', () => {
  const index = createSpatialIndex([entryAt('a', 0), entryAt('b', 5000)])
  const query = vi.fn<SpatialIndex['query']>(index.query)
  const { follow } = createVisibleItemTracker({ get: index.get, query })
  const look = (x = 0, changed: string[] = []) => [
    follow({ ...view, x }, changed)
      .nodeIds.toSorted()
      .join(),
    query.mock.calls.length,
  ]
  const move = (id: string, minX: number) => {
    index.upsert(entryAt(id, minX))
    return look(0, [id])
  }
  expect(look()).toEqual(['a', 1])
  expect(move('b', 1100)).toEqual(['a', 1])
  // At 1020 the item already counts as showing, which costs the second query; at 1250 it stays
  // listed without another.
  expect(move('b', 1020)).toEqual(['a,b', 2])
  expect(move('b', 1250)).toEqual(['a,b', 2])
  expect(move('b', 4000)).toEqual(['a', 3])
  expect(move('b', 1100)).toEqual(['a', 3])
  expect(look(-20)).toEqual(['a,b', 4])
  expect(look(-40)).toEqual(['a,b', 4])
})
