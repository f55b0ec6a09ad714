/*
 * Checks `motionOf` with nine points on a line and three ways in which a node may be shown for
 * them.
 */
import { expect, it } from 'vitest'
import type { Point } from '#shared/canvas/types.ts'
import { type MotionSample, motionOf } from './motion.ts'

/**
 * x runs from 1 to 25. With y at 2, no point lies on the grid below, not even the one where x is
 * 16.
 */
const path = Array.from({ length: 9 }, (_, index): Point => ({ x: 3 * index + 1, y: 2 }))
const shownAs = (show: (led: Point, index: number) => Point): readonly MotionSample[] =>
  path.map((led, index) => ({ led, shown: show(led, index) }))

// On the grid x is shown as 0, 0, 0, 8, 8, 16, 16, 16, 24: three jumps and five still steps, at
// most two in a row.
it.each([
  ['follows the pointer', shownAs((led) => led), [0, 9, 0, 0]],
  ['jumps along a grid', shownAs(({ x }) => ({ x: Math.floor(x / 8) * 8, y: 0 })), [3, 0, 2, 5]],
  ['hangs for three moves', shownAs((_led, index) => path[index > 2 && index < 6 ? 2 : index]!), [0, 6, 3, 3]],
])('tells of a node that %s', (_, samples, [jumps, followed, longest, still]) => {
  expect(motionOf(samples)).toEqual({
    samples: 9,
    snappedTransitions: jumps,
    unsnappedSamples: followed,
    longestStationaryRun: longest,
    stationarySteps: still,
  })
})
