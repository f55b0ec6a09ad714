/*
 * Works out which camera viewport brings target frames into the part of the canvas that panels
 * leave free, without moving anything itself. A request carries the current viewport and the
 * insets of the free region; the answer is a plan with either a new viewport or the reason there
 * is none. A single target gets room for its title and attachments, while several are fitted as
 * one union. The caller carries out the plan, so the insets must be measured against the same
 * viewport.
 */
import { bottomOf, isSize, isUsableFrame, rightOf, unionFrames } from '#shared/canvas/layout/frames.ts'
import { measureDraftNodeFrame } from '#shared/canvas/nodes/size-policies.ts'
import type { SceneViewport } from '#shared/canvas/scene/types.ts'
import {
  availableRectangle,
  boundsOfFrame,
  clampZoom,
  fitViewportToBounds,
  frameToScreen,
} from '#shared/canvas/scene/viewport.ts'
import type { CanvasDraftNode, Frame, Point } from '#shared/canvas/types.ts'
import { clamp } from '#shared/kit/values.ts'
import { TITLE_CLEARANCE_WORLD } from '../../engine/constants.ts'
import { encloses } from '../../engine/frame/boxes.ts'
import { DEFAULT_ATTACHMENTS, type FocusAttachments } from './attachments.ts'
import { FOCUS_PADDING, focusSafeRect, sameViewport, shrinkRect } from './placement.ts'
import { visibleRectOf, type Sides } from './visible-region.ts'

/**
 * The unavailable status also covers a target frame that cannot be used and a "center-single"
 * request without exactly one frame.
 */
export type FocusPlan =
  | { readonly status: 'viewport-unavailable' | 'already-visible' }
  | { readonly status: 'target'; readonly viewport: SceneViewport }

/** "reveal" keeps the zoom if it can and moves as little as it must. */
export type FocusPlacement = 'reveal' | 'center'
export type FocusBehavior = 'center-single' | 'fit-affected'

interface FocusRequest {
  readonly viewport: SceneViewport
  readonly insets: Sides
  readonly attachments?: FocusAttachments
}

export interface NodeFocusRequest extends FocusRequest {
  readonly targetFrame: Frame
  readonly placement?: FocusPlacement
}

export interface TargetsFocusRequest extends FocusRequest {
  readonly targetFrames: readonly Frame[]
  readonly behavior: FocusBehavior
  readonly centerTargets?: boolean
}

const UNAVAILABLE: FocusPlan = Object.freeze({ status: 'viewport-unavailable' })
const ALREADY_VISIBLE: FocusPlan = Object.freeze({ status: 'already-visible' })
const REVEAL_MARGIN = 16
const SMALLEST_TARGET_WIDTH = 69

/**
 * The area in which the target and its attachments must fit. Centring starts from the padded safe
 * rectangle but gives up padding when the attachments are wider: in a free 1000 by 600 the safe
 * width is 856, so a minWidth of 900 cuts the margin from 72 to 50. The margin does not go below
 * 16; a width that fails even then gets the unchanged area, and the planner refuses it.
 */
function workRectOf({ viewport, insets, placement }: NodeFocusRequest, minWidth: number): Frame | null {
  const safe = focusSafeRect(viewport, insets)
  if (!safe) return null
  const visible = visibleRectOf(viewport, insets)
  const work = placement === 'reveal' ? shrinkRect(visible, REVEAL_MARGIN) : safe
  if (minWidth <= work.width || minWidth > visible.width - 2 * REVEAL_MARGIN) return work
  const margin = Math.min((visible.width - minWidth) / 2, (visible.height - work.height) / 2)
  return shrinkRect(visible, Math.max(REVEAL_MARGIN, margin))
}

/** Where the middle of the target's top edge is to lie on screen. */
function topCentreOf(request: NodeFocusRequest, attachments: FocusAttachments, work: Frame, zoom: number): Point {
  const { targetFrame, viewport, placement } = request
  // The title grows with the zoom but attachments are in screen pixels, so only the title
  // clearance is multiplied.
  const height = targetFrame.height * zoom
  const highest = work.y + TITLE_CLEARANCE_WORLD * zoom + attachments.top
  // Without the maximum, rounding in a tight fit could put the lowest position above the highest
  // and turn the clamp range around.
  const lowest = Math.max(highest, bottomOf(work) - height - attachments.bottom)
  if (placement !== 'reveal') return { x: work.x + work.width / 2, y: (highest + lowest) / 2 }
  const now = frameToScreen(targetFrame, viewport)
  // Attachments wider than the node decide how near its centre may come to an edge. With minWidth
  // 900 and a work area from 16 to 984, the centre must lie between 466 and 534.
  const half = Math.max(targetFrame.width * zoom, attachments.minWidth) / 2
  return {
    x: clamp(now.x + now.width / 2, work.x + half, rightOf(work) - half),
    y: clamp(now.y + (now.height - height) / 2, highest, lowest),
  }
}

/**
 * Picks the zoom first, then the position on screen, and turns that into a camera offset. A
 * missing placement counts as centring, which may also enlarge the target.
 */
export function planNodeFocusViewport(request: NodeFocusRequest): FocusPlan {
  const { viewport, targetFrame, placement, attachments = DEFAULT_ATTACHMENTS } = request
  const { top, bottom, minWidth } = attachments
  const work = workRectOf(request, minWidth)
  if (!work || !isUsableFrame(targetFrame)) return UNAVAILABLE
  if (![top, bottom, minWidth].every(isSize) || minWidth > work.width || top + bottom >= work.height) return UNAVAILABLE
  // The largest zoom at which target, title and attachments fit. A target narrower than 69 is
  // treated as 69 wide, which limits how far it is enlarged.
  const fitting = Math.min(
    work.width / Math.max(SMALLEST_TARGET_WIDTH, targetFrame.width),
    (work.height - top - bottom) / (targetFrame.height + TITLE_CLEARANCE_WORLD),
  )
  const zoom = clampZoom(placement === 'reveal' ? Math.min(viewport.zoom, fitting) : fitting)
  // clampZoom can raise the zoom to its lower limit, where the target no longer fits. The small
  // tolerance absorbs floating-point error.
  if (zoom > fitting + 0.000001) return UNAVAILABLE
  const { x, y } = topCentreOf(request, attachments, work, zoom)
  // A world point lands on screen at its coordinate times the zoom plus the offset, so the offset
  // is the wanted screen point minus the scaled world point.
  const next = { ...viewport, zoom, x: x - (targetFrame.x + targetFrame.width / 2) * zoom, y: y - targetFrame.y * zoom }
  return sameViewport(next, viewport) ? ALREADY_VISIBLE : Object.freeze({ status: 'target', viewport: next })
}

export function planTargetsFocusViewport(request: TargetsFocusRequest): FocusPlan {
  const { viewport, insets, targetFrames, behavior, centerTargets, attachments } = request
  const safe = focusSafeRect(viewport, insets)
  const union = unionFrames(targetFrames)
  if (!safe || !union) return UNAVAILABLE
  // A lone target goes through the single-node planner with no placement, so it is centred even if
  // already in view.
  if (behavior === 'center-single') {
    return targetFrames.length === 1
      ? planNodeFocusViewport({ viewport, insets, attachments, targetFrame: union })
      : UNAVAILABLE
  }
  if (!centerTargets && encloses(boundsOfFrame(safe), boundsOfFrame(frameToScreen(union, viewport))))
    return ALREADY_VISIBLE
  // The current zoom is the upper limit, so a group can be zoomed out for but not in.
  const options = { insets, padding: FOCUS_PADDING, maxZoom: viewport.zoom }
  return Object.freeze({ status: 'target', viewport: fitViewportToBounds(boundsOfFrame(union), viewport, options) })
}

const NODES_FIT = { padding: 96, minZoom: 0.42, maxZoom: 1 }
const SMALLEST_ROOM = { width: 320, height: 260 }

/** The view of a few nodes: one is focused, several are shown together, never enlarged. */
export function fitViewportToNodes(
  nodes: readonly CanvasDraftNode[],
  viewport: SceneViewport,
  insets: Sides,
): SceneViewport {
  // With no nodes there is no union, and the caller gets its own viewport object back, as in the
  // other cases where nothing is to change.
  const union = unionFrames(nodes.map((node) => measureDraftNodeFrame(node)))
  if (!union) return viewport
  // A lone node can be enlarged here, since the limit of 1 in NODES_FIT applies only to several.
  if (nodes.length === 1) {
    const plan = planNodeFocusViewport({ viewport, insets, targetFrame: union })
    return plan.status === 'target' ? plan.viewport : viewport
  }
  const room = availableRectangle(viewport, insets)
  if (room.width < SMALLEST_ROOM.width || room.height < SMALLEST_ROOM.height) return viewport
  return fitViewportToBounds(boundsOfFrame(union), viewport, { ...NODES_FIT, insets })
}
