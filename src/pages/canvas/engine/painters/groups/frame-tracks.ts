/*
 * Keeps one track per id: a target, the motion towards it if there is one, and the frames
 * presented now. Targets come in through `aim` and `shift`, time through `advance`, and each of
 * them stores its result through `put`, which also records what changed. An id is in `moving`
 * exactly while its track has a motion, and `advance` and `settle` rely on that. Changes pile up
 * until `takeChanged` collects them.
 */
import { moveFrame } from '#shared/canvas/layout/frames.ts'
import type { Frame, Point } from '#shared/canvas/types.ts'
import type { PresentedSlice } from '../../ports.ts'
import { sampleFrameMotion } from '../cards/frame-motion.ts'

/**
 * Sides that differ by no more than this count as equal, so rounding neither starts a motion nor
 * reports a change.
 */
export const MOVE_TOLERANCE = 0.001
const SIDES = ['x', 'y', 'width', 'height'] as const

/** For a group both are its frame. */
export type FramePair = Pick<PresentedSlice, 'visibleFrame' | 'contentFrame'>
export type TrackTarget = FramePair & Pick<PresentedSlice, 'groupId' | 'role' | 'targetCollapsed'>

interface Track {
  readonly target: TrackTarget
  /**
   * Null at rest. Otherwise `from` stays fixed for the whole motion, and each frame is sampled
   * from it instead of from the frame before.
   */
  readonly motion: { readonly from: FramePair; readonly startedAt: number } | null
  readonly presentation: PresentedSlice
}

export const pairOf = (frame: Frame): FramePair => ({ visibleFrame: frame, contentFrame: frame })

export const shiftPair = ({ visibleFrame, contentFrame }: FramePair, { x, y }: Point): FramePair => ({
  visibleFrame: moveFrame(visibleFrame, x, y),
  contentFrame: moveFrame(contentFrame, x, y),
})

const near = (a: Frame, b: Frame) => SIDES.every((side) => Math.abs(a[side] - b[side]) <= MOVE_TOLERANCE)
export const samePair = (a: FramePair, b: FramePair): boolean =>
  near(a.visibleFrame, b.visibleFrame) && near(a.contentFrame, b.contentFrame)
const sameTarget = (a: TrackTarget, b: TrackTarget) =>
  samePair(a, b) && a.groupId === b.groupId && a.role === b.role && a.targetCollapsed === b.targetCollapsed

export type FrameTracks = ReturnType<typeof createFrameTracks>

/** The presented frames of nodes or of groups, each at its target or on the way there. */
export function createFrameTracks(durationMs: number) {
  const tracks = new Map<string, Track>()
  const moving = new Set<string>()
  const changed = new Set<string>()

  function drop(id: string): void {
    if (tracks.delete(id)) changed.add(id)
    moving.delete(id)
  }

  /** What has left its stack is forgotten when it arrives. */
  function put(id: string, target: TrackTarget, frames: FramePair = target, motion: Track['motion'] = null): void {
    if (!motion && !target.targetCollapsed) return drop(id)
    const { visibleFrame, contentFrame } = frames
    const next = Object.freeze({ ...target, visibleFrame, contentFrame, nodeId: id, transitioning: motion !== null })
    // An unchanged presentation keeps its old object. Later frames are compared with that object,
    // so steps below the tolerance add up until they are reported.
    const last = tracks.get(id)?.presentation
    const same = last && sameTarget(last, next) && last.transitioning === next.transitioning
    tracks.set(id, { target, motion, presentation: same ? last : next })
    if (!same) changed.add(id)
    if (motion) moving.add(id)
    else moving.delete(id)
  }

  function advance(time: number): void {
    for (const id of moving) {
      const { target, motion } = tracks.get(id)!
      const { from, startedAt } = motion!
      const sample = (key: keyof FramePair) =>
        sampleFrameMotion({ fromFrame: from[key], toFrame: target[key], startedAt, durationMs }, time)
      const { done, frame: visibleFrame } = sample('visibleFrame')
      // The visible frame decides when the motion ends for both frames.
      put(id, target, { visibleFrame, contentFrame: sample('contentFrame').frame }, done ? null : motion)
    }
  }

  /** Without a start time the frames jump. A new track sets out from `origin`; a known one from where it is. */
  function aim(id: string, target: TrackTarget, startedAt: number | null, origin: FramePair = target): void {
    const track = tracks.get(id)
    // The same target again must not restart a motion under way. Without a start time a moving
    // track goes on to the jump below.
    if (track && sameTarget(track.target, target) && (startedAt !== null || !track.motion)) return
    const from = track?.presentation ?? origin
    // A track turned round midway gets the full duration again, counted from the new start. One
    // that is already in place gets no motion, and is dropped if its target is home.
    if (startedAt === null || samePair(from, target)) put(id, target)
    else put(id, target, from, { from, startedAt })
  }

  /** Carries a track along with its group, motion and all. */
  function shift(id: string, target: TrackTarget, delta: Point): void {
    const { motion, presentation } = tracks.get(id)!
    // Moving both the presented frames and the starting frames by the delta, with the old start
    // time, keeps the progress: a motion that is half done stays half done.
    if (motion) put(id, target, shiftPair(presentation, delta), { ...motion, from: shiftPair(motion.from, delta) })
    else put(id, target)
  }

  function settle(groupId: string): void {
    // Tracks at rest are already at their targets, so only the moving ones are looked at.
    for (const id of moving) {
      const { target } = tracks.get(id)!
      if (target.groupId === groupId) put(id, target)
    }
  }

  function takeChanged(): readonly string[] {
    const ids = Object.freeze([...changed].sort((a, b) => a.localeCompare(b)))
    changed.clear()
    return ids
  }

  return Object.freeze({
    all: tracks as ReadonlyMap<string, Track>,
    isMoving: () => moving.size > 0,
    advance,
    aim,
    shift,
    settle,
    drop,
    takeChanged,
  })
}
