/*
 * Works out where a card is drawn while it grows into a new shape. The caller's state object
 * carries the last requested frame, the last painted frame and the running motion from one call to
 * the next. As long as `needsFrame` comes back true, the caller has to call again with a later
 * time.
 */
import { equalFrames } from '#shared/canvas/layout/frames.ts'
import type { Frame } from '#shared/canvas/types.ts'
import { clamp, finiteOr } from '#shared/kit/values.ts'

const RESHAPE_DURATION_MS = 240

export interface FrameMotion {
  readonly fromFrame: Frame
  readonly toFrame: Frame
  readonly startedAt: number
  readonly durationMs: number
}

export interface MovingFrame {
  /** Where the card belongs. */
  productionAuthoritativeFrame: Frame | null
  /** Where it is drawn. */
  productionPaintedFrame: Frame | null
  productionFrameMotion: FrameMotion | null
}

export function sampleFrameMotion({ fromFrame, toFrame, startedAt, durationMs }: FrameMotion, time: number) {
  const progress = clamp((finiteOr(time, startedAt) - startedAt) / durationMs, 0, 1)
  // Both ends hand back the given frame itself, so a finished motion lands on its target without
  // rounding. Between them the motion starts fast and slows: halfway in time, 1 - 0.5 ** 3 puts it
  // at 0.875 of the way.
  if (progress === 0 || progress === 1) return { done: progress === 1, frame: progress === 1 ? toFrame : fromFrame }
  const eased = 1 - (1 - progress) ** 3
  const mix = (side: keyof Frame) => fromFrame[side] + (toFrame[side] - fromFrame[side]) * eased
  const frame: Frame = Object.freeze({ x: mix('x'), y: mix('y'), width: mix('width'), height: mix('height') })
  return { done: false, frame }
}

/** A card that takes another shape, as for a new aspect ratio, grows into it. A move is followed at once. */
export function advanceNodeFrameMotion(state: MovingFrame, frame: Frame, time: number, suppress: boolean) {
  const { productionAuthoritativeFrame: known, productionPaintedFrame: painted } = state
  if (!known || !painted || suppress) state.productionFrameMotion = null
  else if (!equalFrames(known, frame)) {
    // Width and height changes are summed: half a unit on each gives 1, which still counts as a
    // move and ends a running motion.
    const reshaped = Math.abs(known.width - frame.width) + Math.abs(known.height - frame.height) > 1
    // Starting from the painted frame lets a reshape that interrupts another go on from what is on
    // screen.
    const motion = { fromFrame: painted, toFrame: frame, startedAt: time, durationMs: RESHAPE_DURATION_MS }
    state.productionFrameMotion = reshaped ? motion : null
  }
  const sample = state.productionFrameMotion
    ? sampleFrameMotion(state.productionFrameMotion, time)
    : { done: true, frame }
  if (sample.done) state.productionFrameMotion = null
  state.productionAuthoritativeFrame = frame
  state.productionPaintedFrame = sample.frame
  return { frame: sample.frame, changed: !painted || !equalFrames(painted, sample.frame), needsFrame: !sample.done }
}
