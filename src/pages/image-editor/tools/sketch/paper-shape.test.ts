/*
 * Projects a sheet of known proportions through a simple camera model and checks that
 * `sizeOfSheet` finds these proportions again from the four corners.
 */
import { expect, it } from 'vitest'
import type { Point } from '../../document/geometry.ts'
import type { Quad } from '../../document/transforms.ts'
import { sizeOfSheet } from './paper-shape.ts'

const PHOTO = { width: 1600, height: 1000 }

/** The corners of a sheet, 3 high, that a camera sees tilted backwards and sideways. */
function photographed(ratio: number, tilt: number, turn: number): Quad {
  // The sheet's middle is 7 away and lands on (800, 500), the middle of PHOTO, which is where
  // `sizeOfSheet` takes the camera to look.
  const corner = (across: number, down: number): Point => {
    const [x, y] = [across * 1.5 * ratio, down * 1.5]
    const depth = x * Math.sin(turn)
    const distance = 7 + y * Math.sin(tilt) + depth * Math.cos(tilt)
    const height = y * Math.cos(tilt) - depth * Math.sin(tilt)
    return { x: 800 + (1700 * x * Math.cos(turn)) / distance, y: 500 + (1700 * height) / distance }
  }
  return [corner(-1, -1), corner(1, -1), corner(1, 1), corner(-1, 1)]
}

// In the last case all corners are equally far away. Without perspective `ratioOfSheet` gives
// null, and the lengths of the sides decide.
it.each([
  ['seen at an angle from two sides', 0.707, 0.6, 0.3],
  ['a wide one', 1.414, -0.5, 0.5],
  ['seen straight from above', 0.707, 0, 0],
])('a sheet gets back its own shape: %s', (_, ratio, tilt, turn) => {
  const { width, height } = sizeOfSheet(photographed(ratio, tilt, turn), PHOTO)
  expect(width / height).toBeCloseTo(ratio, 2)
  expect(width).toBeGreaterThan(300)
})
