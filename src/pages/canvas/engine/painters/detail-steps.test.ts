/*
 * Walks one view of 40 cards through a series of zooms and counts how many are held back after
 * each frame, feeding each answer into the next call.
 */
import { expect, it } from 'vitest'
import { testNode, testScene } from '#shared/canvas/testing.ts'
import { drawnZoomOf, holdBackDetails, NONE_HELD_BACK, type DetailView } from './detail-steps.ts'

it('shows details over several frames, the middle first, and leaves them out at once', () => {
  const nodes = Array.from({ length: 40 }, (_, index) => testNode('text', `n${index}`, { x: 600 * index }))
  const visibleNodeIds = new Set(nodes.map(({ id }) => id))
  const scene = testScene({ nodes })
  let view: DetailView = { zoom: 0.1, visibleNodeIds, heldBack: NONE_HELD_BACK }
  const look = (zoom: number) => {
    const viewport = { ...scene.viewport, x: -600 * 20 * zoom, y: 0, zoom }
    const heldBack = holdBackDetails(view, { zoom, visibleNodeIds }, { ...scene, viewport })
    view = { zoom, visibleNodeIds, heldBack }
    return heldBack.size
  }
  // Crossing the first step leaves all 40 cards waiting, so one comes alone and 39 stay back; the
  // next frame lets five more through.
  expect([look(0.15), look(0.24), look(0.24)]).toEqual([0, 39, 34])
  expect([drawnZoomOf(view, 'n20'), drawnZoomOf(view, 'n0')]).toEqual([0.24, 0.15])
  // All 40 wait again for the next level. The last four come together, as no more than five are
  // waiting.
  expect(Array.from({ length: 9 }, () => look(0.5))).toEqual([39, 34, 29, 24, 19, 14, 9, 4, 0])
  expect([look(0.24), look(0.5), look(0.1)]).toEqual([0, 39, 0])
})
