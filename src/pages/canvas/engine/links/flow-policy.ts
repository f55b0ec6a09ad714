// Where the moving lights of a link lie. All lengths are screen pixels along its path.

import { clamp, finiteOr } from '#shared/kit/values.ts'

/**
 * More than the length of a trail, so successive trails on a link never overlap.
 */
export const MIN_CYCLE_LENGTH_PX = 220
const ENDPOINT_SAFETY_PX = 4
const HEAD_LENGTH_PX = 12
const TRAIL_LENGTH_PX = 120
export const MIN_ANIMATED_LENGTH_PX = 36
const SHORTEST_TRAIL_PX = 0.1

export const CAPSULE_WIDTH_PX = 2.4
export const CAPSULE_INNER_WIDTH_PX = 1

export interface PathRange {
  readonly startPx: number
  readonly endPx: number
}

export interface FlowPolicy {
  readonly pathLengthPx: number
  readonly endpointSafetyPx: number
  readonly activeStartPx: number
  readonly activeEndPx: number
  /** The distance between successive heads. */
  readonly cycleLengthPx: number
  readonly headLengthPx: number
  readonly trailLengthPx: number
  readonly speedPxPerSecond: number
  readonly shouldAnimate: boolean
}

/** The visible part of one trail; progress runs from 0 at its tail to 1 at its head. */
export interface FlowTrail extends PathRange {
  readonly startProgress: number
  readonly endProgress: number
  readonly alpha: number
}

/**
 * A path of 900 pixels gets heads 300 apart at 300 pixels per second, visible from 4 to 896. One
 * of 300 pixels falls to the lower limits, 220 apart at 110 per second. A length that isn't finite
 * counts as 0 and is never animated.
 */
export function buildFlowPolicy(link: {
  readonly pathLengthPx: number
  readonly motionEnabled: boolean
  readonly budgeted: boolean
}): FlowPolicy {
  const pathLengthPx = Math.max(0, finiteOr(link.pathLengthPx, 0))
  return Object.freeze({
    pathLengthPx,
    endpointSafetyPx: ENDPOINT_SAFETY_PX,
    activeStartPx: ENDPOINT_SAFETY_PX,
    activeEndPx: Math.max(ENDPOINT_SAFETY_PX, pathLengthPx - ENDPOINT_SAFETY_PX),
    cycleLengthPx: Math.max(MIN_CYCLE_LENGTH_PX, pathLengthPx / 3),
    headLengthPx: HEAD_LENGTH_PX,
    trailLengthPx: TRAIL_LENGTH_PX,
    speedPxPerSecond: clamp(pathLengthPx / 3, 110, 320),
    shouldAnimate: link.motionEnabled && link.budgeted && pathLengthPx >= MIN_ANIMATED_LENGTH_PX,
  })
}

export interface FlowPosition {
  /** Where a head lies. */
  readonly distancePx: number
  readonly policy: FlowPolicy
  /** In ascending order. */
  readonly visibleRanges?: readonly PathRange[]
}

const flows = (policy: FlowPolicy) => policy.shouldAnimate && policy.cycleLengthPx > 0

/**
 * Cuts a trail to the active part of the path. With the head at 60 the tail would lie at -60, so 4
 * to 60 is shown, with progress from about 0.53 to 1. On a path of 300 a head at 350 is already
 * past the end, and 230 to 296 remains, with progress from 0 to 0.55. Null when hardly anything is
 * left.
 */
export function placeFlowTrail({ distancePx, policy }: FlowPosition): FlowTrail | null {
  const tail = distancePx - policy.trailLengthPx
  const startPx = Math.max(policy.activeStartPx, tail)
  const endPx = Math.min(policy.activeEndPx, distancePx)
  if (!flows(policy) || endPx - startPx <= SHORTEST_TRAIL_PX) return null
  const progress = (position: number) => clamp((position - tail) / policy.trailLengthPx, 0, 1)
  return Object.freeze({ startPx, endPx, startProgress: progress(startPx), endProgress: progress(endPx), alpha: 1 })
}

export function collectFlowTrails({ distancePx, policy, visibleRanges }: FlowPosition): FlowTrail[] {
  if (!flows(policy)) return []
  const cycle = policy.cycleLengthPx
  // Stays within 0 and the cycle for negative distances too: -50 with a cycle of 220 gives 170.
  const phase = ((distancePx % cycle) + cycle) % cycle
  const trails: FlowTrail[] = []
  // Carried on from range to range, so a trail that reaches into two of them is collected once.
  // This relies on the ascending order of the ranges.
  let head = 0
  for (const range of visibleRanges ?? [{ startPx: policy.activeStartPx, endPx: policy.activeEndPx }]) {
    // A head beyond the range still counts while its trail reaches back into it. For the range 4
    // to 296 with phase 100 and cycle 220 this gives 1: heads at 100 and 320, the second showing
    // only from 200 to 296.
    const lastHead = Math.floor((range.endPx + policy.trailLengthPx - phase) / cycle)
    for (head = Math.max(head, Math.ceil((range.startPx - phase) / cycle)); head <= lastHead; head += 1) {
      const trail = placeFlowTrail({ distancePx: phase + head * cycle, policy })
      if (trail) trails.push(trail)
    }
  }
  return trails
}

/** The cheaper motion: plain capsules without gradients. */
export interface CapsulePolicy {
  readonly shouldAnimate: boolean
  readonly capsuleCount: number
  readonly outerLengthPx: number
  readonly innerLengthPx: number
  readonly endpointSafetyPx: number
}

/**
 * Outer and inner line share `endPx`; only their starts differ.
 */
export interface FlowCapsule extends PathRange {
  readonly innerStartPx: number
}

export const CAPSULE_POLICY: CapsulePolicy = Object.freeze({
  shouldAnimate: true,
  capsuleCount: 1,
  outerLengthPx: 14,
  innerLengthPx: 6,
  endpointSafetyPx: ENDPOINT_SAFETY_PX,
})

export function placeFlowCapsules(link: {
  readonly pathLengthPx: number
  readonly phase: number
  readonly policy: CapsulePolicy
}): FlowCapsule[] {
  const { shouldAnimate, capsuleCount, outerLengthPx, innerLengthPx, endpointSafetyPx } = link.policy
  // Round caps add half the line width at each end, so the traced span is shorter by one width: 14
  // - 2.4 = 11.6 pixels.
  const outerSpan = outerLengthPx - CAPSULE_WIDTH_PX
  const innerSpan = innerLengthPx - CAPSULE_INNER_WIDTH_PX
  const clearance = endpointSafetyPx + CAPSULE_WIDTH_PX / 2
  const leadIn = clearance + outerSpan
  // The room in which the front end can move. On a path of 300 the clearance is 5.2 and the
  // lead-in 16.8, which leaves 278; paths of 22 pixels or less leave none and get no capsule.
  const travel = link.pathLengthPx - clearance - leadIn
  if (!shouldAnimate || travel <= 0) return []
  // Phase 1 would wrap to 0 in the remainder below and throw the capsule back to the start, so it
  // is held just under. Phase 0.5 gives 139, and on that path the front end lies at 155.8.
  const offset = clamp(link.phase, 0, 0.999999) * travel
  return Array.from({ length: capsuleCount }, (_, index) => {
    // Several capsules would be spaced evenly over the travel, those past its end coming in again
    // at the start.
    const endPx = leadIn + ((offset + (travel * index) / capsuleCount) % travel)
    return { startPx: endPx - outerSpan, innerStartPx: endPx - innerSpan, endPx }
  })
}
