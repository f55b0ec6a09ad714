import { frameToScreen } from '#shared/canvas/scene/viewport.ts'
import { framesIntersect } from '#shared/canvas/layout/frames.ts'
import type { Frame } from '#shared/canvas/types.ts'
import { finiteOr } from '#shared/kit/values.ts'
import { TITLE_CLEARANCE_WORLD, TOOLBAR } from '../constants.ts'
import { snapToDevicePixel, type Camera } from '../frame/boxes.ts'

export type ToolbarSide = 'above' | 'below'

export interface ToolbarContent {
  readonly actionCount: number
  readonly showTypeLabels?: boolean
  readonly visibleLabelCount?: number
  readonly mediaActions?: boolean
}

export interface PlacementRequest extends ToolbarContent {
  /** In world units: a node, a group or the bounds of a selection. */
  readonly nodeFrame: Frame
  readonly viewport: Camera & { readonly deviceScaleFactor: number }
  /** In canvas pixels. */
  readonly boundary: Frame
  readonly devicePixelRatio?: number
  readonly margin?: number
  readonly gap?: number
  readonly titleClearanceWorld?: number
  readonly hysteresis?: number
  /** Allows the side below, where a single node has its editor. */
  readonly containVertically?: boolean
  readonly previousSide?: ToolbarSide | null
}

export interface ToolbarPlacement {
  readonly left: number
  readonly top: number
  readonly width: number
  readonly height: number
  readonly side: ToolbarSide
  readonly positioned: true
}

/** The width of the envelope in which a toolbar is centred; null when it has nothing to show. */
export function toolbarWidth({
  actionCount,
  showTypeLabels,
  visibleLabelCount,
  mediaActions,
}: ToolbarContent): number | null {
  if (!Number.isSafeInteger(actionCount) || actionCount < 1) return null
  const labels = Math.min(actionCount, finiteOr(visibleLabelCount, showTypeLabels ? actionCount : 0))
  const buttons = actionCount * TOOLBAR.buttonWidth + (actionCount - 1) * TOOLBAR.buttonGap
  return 2 * TOOLBAR.padding + buttons + labels * TOOLBAR.labelWidth + (mediaActions ? TOOLBAR.separatorWidth : 0)
}

export const positiveScale = (value: number | undefined) => Math.max(Number.MIN_VALUE, finiteOr(value, 1))
const length = (value: number | undefined, fallback: number) => Math.max(0, finiteOr(value, fallback))

function finiteFrame({ x, y, width, height }: Frame): Frame {
  return { x: finiteOr(x, 0), y: finiteOr(y, 0), width: length(width, 0), height: length(height, 0) }
}

/** What does not fit between the two limits starts at the lower one. */
const keepBetween = (start: number, size: number, low: number, high: number) =>
  Math.max(low, Math.min(high - size, start))

/** The spare room is what remains beside the toolbar on a side: negative when it does not fit. */
function chooseSide(
  spareAbove: number,
  spareBelow: number,
  previous: ToolbarSide | null | undefined,
  hysteresis: number,
): ToolbarSide {
  const neededAbove = previous === 'below' ? hysteresis : previous === 'above' ? -hysteresis : 0
  if (spareAbove >= neededAbove) return 'above'
  if (spareBelow >= 0) return 'below'
  if (spareAbove >= 0) return 'above'
  return previous ?? (spareAbove >= spareBelow ? 'above' : 'below')
}

/** Inside the boundary, and nowhere while all that it belongs to is out of view: it would lie on something else. */
export function placeNodeToolbar(request: PlacementRequest): ToolbarPlacement | null {
  const width = toolbarWidth(request)
  if (width === null) return null
  const { height } = TOOLBAR
  const { viewport } = request
  const zoom = positiveScale(viewport.zoom)
  const density = positiveScale(request.devicePixelRatio ?? viewport.deviceScaleFactor)
  const target = frameToScreen(finiteFrame(request.nodeFrame), {
    x: finiteOr(viewport.x, 0),
    y: finiteOr(viewport.y, 0),
    zoom,
  })
  const boundary = finiteFrame(request.boundary)
  if (!framesIntersect(target, boundary)) return null
  const margin = length(request.margin, TOOLBAR.margin)
  const gap = length(request.gap, TOOLBAR.gap)

  const lowestTop = boundary.y + margin
  let side: ToolbarSide = 'above'
  let top = target.y - length(request.titleClearanceWorld, TITLE_CLEARANCE_WORLD) * zoom - gap - height
  if (request.containVertically) {
    const topBelow = target.y + target.height + gap
    const highestBottom = boundary.y + boundary.height - margin
    const hysteresis = length(request.hysteresis, TOOLBAR.hysteresis)
    side = chooseSide(top - lowestTop, highestBottom - topBelow - height, request.previousSide, hysteresis)
    top = keepBetween(side === 'above' ? top : topBelow, height, lowestTop, highestBottom)
  } else top = Math.max(lowestTop, top)
  const centred = target.x + (target.width - width) / 2
  const left = keepBetween(centred, width, boundary.x + margin, boundary.x + boundary.width - margin)
  return Object.freeze({
    left: snapToDevicePixel(left, density),
    top: snapToDevicePixel(top, density),
    width,
    height,
    side,
    positioned: true,
  })
}
