/*
 * Geometry on plain frames, with y growing downwards: validity checks, edges, comparison, moving,
 * overlap and union. The arithmetic helpers don't validate their input, so frames of unknown
 * origin should pass isValidFrame or isUsableFrame first.
 */
import { isFiniteNumber, isRecord } from '#shared/kit/values.ts'
import type { Frame } from '../types.ts'

/** Four finite numbers and no negative size. */
export function isValidFrame(frame: unknown): frame is Frame {
  if (!isRecord(frame)) return false
  const { x, y, width, height } = frame
  return isFiniteNumber(x) && isFiniteNumber(y) && isSize(width) && isSize(height)
}

/**
 * Zero counts as a size here; isUsableFrame is the stricter check that rules it out.
 */
export const isSize = (value: unknown): value is number => isFiniteNumber(value) && value >= 0

/** A valid frame that covers some room. */
export const isUsableFrame = (frame: unknown): frame is Frame =>
  isValidFrame(frame) && frame.width > 0 && frame.height > 0

export const rightOf = (frame: Frame): number => frame.x + frame.width
export const bottomOf = (frame: Frame): number => frame.y + frame.height

export const equalFrames = (a: Frame, b: Frame): boolean =>
  a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height

export const moveFrame = (frame: Frame, dx: number, dy: number): Frame =>
  Object.freeze({ x: frame.x + dx, y: frame.y + dy, width: frame.width, height: frame.height })

/** Frames that only touch do not intersect. */
export const framesIntersect = (a: Frame, b: Frame): boolean =>
  a.x < rightOf(b) && b.x < rightOf(a) && a.y < bottomOf(b) && b.y < bottomOf(a)

/**
 * Frames at (0, 0) sized 100 by 100 and at (200, 50) sized 50 by 50 give (0, 0) sized 250 by 100.
 */
export function unionFrames(frames: Iterable<Frame>): Frame | null {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const frame of frames) {
    left = Math.min(left, frame.x)
    top = Math.min(top, frame.y)
    right = Math.max(right, rightOf(frame))
    bottom = Math.max(bottom, bottomOf(frame))
  }
  // `left` is still Infinity when there were no frames, and the subtraction would then give a size
  // of -Infinity.
  return left === Infinity ? null : Object.freeze({ x: left, y: top, width: right - left, height: bottom - top })
}
