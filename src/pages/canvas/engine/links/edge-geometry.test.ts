/*
 * Pins down the shape of link curves, their hit test against rectangles, the direction of a
 * connection preview, and the placement and pacing of flow lights. Most cases are tables of inputs
 * with exact expected values, so a change to a constant in the geometry or flow code shows up here
 * as a changed number.
 */
import { describe, expect, it } from 'vitest'
import { testNode, testSession } from '../testing.ts'
import { buildEdgeArcTable, visibleArcRanges } from './arc-table.ts'
import { buildV3EdgeGeometry, edgeIntersectsRect } from './edge-geometry.ts'
import { buildFlowPolicy, collectFlowTrails, type PathRange } from './flow-policy.ts'
import { pacePaint } from './motion-timing.ts'
import { buildV3ConnectionPreviewGeometry } from './scene-edge-geometry.ts'

const curveTo = (x: number, y: number) =>
  buildV3EdgeGeometry({ identity: 'link', geometryRevision: 0, start: { x: 0, y: 0 }, end: { x, y } })

describe('link geometry', () => {
  // Handles are half the distance ahead, 100 / 2 = 50, and 6.25 times the root of the distance
  // behind: 62.5 for 100 and 125 for 400.
  it.each([
    [100, 'M 0,0 C 50,0 50,40 100,40'],
    [-100, 'M 0,0 C 62.5,0 -162.5,40 -100,40'],
    [-400, 'M 0,0 C 125,0 -525,40 -400,40'],
  ])('leaves rightwards and enters from the left for a target at x %i', (x, pathD) => {
    expect(curveTo(x, 40).pathD).toBe(pathD)
  })

  // The curve to (400, 400) passes through (200, 200) by symmetry. In the last row the 1 px margin
  // moves the left side from 400.5 to 399.5, which takes in the end point.
  it.each([
    ['around the whole curve', [-10, -10, 500, 500], true],
    ['crossed in the middle, corners swapped', [205, 205, 195, 195], true],
    ['inside the bounds but off the curve', [300, 0, 400, 100], false],
    ['within the margin of an end', [400.5, 390, 420, 410], true],
  ] as const)('meets a rectangle %s', (_, [minX, minY, maxX, maxY], expected) => {
    expect(edgeIntersectsRect(curveTo(400, 400), { minX, minY, maxX, maxY })).toBe(expected)
  })

  it('runs a preview from the pointer to the port when a target port is held', () => {
    const snapshot = testSession({ nodes: [testNode('a', 500, 0)] }).sceneStore.getSnapshot()
    const held = {
      identity: 'drag',
      fromEndpointId: 'a',
      fromPortId: 'v2-input',
      fromRole: 'target',
      fromWorldPoint: null,
    } as const
    const loose = { pointerWorld: { x: 1, y: 2 }, targetEndpointId: null, targetPortId: null }
    expect(buildV3ConnectionPreviewGeometry({ snapshot, ...held, ...loose })?.bezier).toMatchObject({
      start: { x: 1, y: 2 },
      end: { x: 500 },
    })
  })
})

describe('flow motion', () => {
  const policy = buildFlowPolicy({ pathLengthPx: 900, motionEnabled: true, budgeted: true })

  it('places each head once, clipped to the path, whatever the ranges', () => {
    const ends = (distancePx: number, visibleRanges?: PathRange[]) =>
      collectFlowTrails({ distancePx, policy, visibleRanges }).map(({ endPx }) => endPx)
    // Heads lie 300 px apart; the last is clipped to 896 on this 900 px path.
    expect(ends(-250)).toEqual([50, 350, 650, 896])
    expect(
      ends(50, [
        { startPx: 300, endPx: 310 },
        { startPx: 320, endPx: 330 },
      ]),
    ).toEqual([350])
    // An empty list of ranges means that nothing is visible, unlike leaving the ranges out.
    expect(ends(50, [])).toEqual([])
  })

  it('finds the stretch of a long link that is on screen', () => {
    const arcTable = buildEdgeArcTable(curveTo(10_000, 0), 1)
    const rangesAt = (y: number) =>
      visibleArcRanges({ arcTable, zoom: 1, viewport: { x: -4000, y, zoom: 1, width: 1000, height: 800 } })
    // The view covers world x 4000 to 5000, and ranges overshoot it because pieces are kept whole.
    // A precision of -2.4 allows about 126 px either way.
    expect(rangesAt(100)).toEqual([{ startPx: expect.closeTo(3900, -2.4), endPx: expect.closeTo(5100, -2.4) }])
    expect(rangesAt(-100)).toEqual([])
  })

  it.each([
    [90, false, 100],
    [99, true, 116.67],
    [140, true, 150],
    [400, true, 416.67],
  ])('with a slot at 100, a frame at %i paints: %s; next slot %d', (time, paint, nextSlot) => {
    expect(pacePaint(time, 100)).toEqual({ paint, nextSlot: expect.closeTo(nextSlot) })
  })
})
