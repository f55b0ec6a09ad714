// The part of the canvas that the shell's panels leave free. Everything is in canvas pixels.

import { bottomOf, isUsableFrame, rightOf } from '#shared/canvas/layout/frames.ts'
import { boundsOfFrame } from '#shared/canvas/scene/viewport.ts'
import type { Frame, Size } from '#shared/canvas/types.ts'
import { clamp, finiteOr } from '#shared/kit/values.ts'
import { collectShellOverlayElements } from '#pages/ui/shell-panels.ts'
import { encloses } from '../../engine/frame/boxes.ts'

/**
 * Used in two senses: as insets the numbers are distances from each canvas edge, as bounds they
 * are coordinates from the top left corner.
 */
export type Sides = Readonly<Record<'left' | 'top' | 'right' | 'bottom', number>>

export interface VisibleRegion {
  readonly insets: Sides
  readonly overlayBounds: readonly Sides[]
  readonly visibleRect: Frame
}

const OVERLAY_MARGIN = 24
const MAX_OVERLAYS = 16
const MAX_FREE_RECTS = 64
const EMPTY_RECT: Frame = Object.freeze({ x: 0, y: 0, width: 0, height: 0 })

/**
 * Cuts a panel out of a free rectangle, leaving up to four strips that run its full height or
 * width and so overlap at the corners. A panel over 376 to 1000 across and 500 to 600 down in a
 * canvas of 1000 by 600 leaves 376 by 600 beside it and 1000 by 500 above. The filter is for sides
 * where the panel reaches the edge and the strip has no extent.
 */
function partsBeside(rect: Frame, { left, top, right, bottom }: Sides): Frame[] {
  if (right <= rect.x || left >= rightOf(rect) || bottom <= rect.y || top >= bottomOf(rect)) return [rect]
  return [
    { ...rect, width: left - rect.x },
    { ...rect, x: right, width: rightOf(rect) - right },
    { ...rect, height: top - rect.y },
    { ...rect, y: bottom, height: bottomOf(rect) - bottom },
  ].filter(isUsableFrame)
}

/**
 * Equal areas are settled by width, then by the leftmost and topmost position, so the same panels
 * give the same region whatever their order in the list.
 */
const largestFirst = (a: Frame, b: Frame) =>
  b.width * b.height - a.width * a.height || b.width - a.width || a.x - b.x || a.y - b.y

/**
 * Cuts one panel after another out of the list of free rectangles and takes the largest that
 * remains. With no panels that is the whole canvas; with the canvas covered, or more than 16
 * panels, it is the empty rectangle.
 */
export function largestFreeRect({ width, height }: Size, overlayBounds: readonly Sides[]): Frame {
  if (overlayBounds.length > MAX_OVERLAYS) return EMPTY_RECT
  let free: Frame[] = [{ x: 0, y: 0, width, height }]
  for (const bound of overlayBounds) {
    // Sorting before the pruning matters: a rectangle that contains another is kept first, and the
    // limit of 64 drops the smallest ones.
    const parts = free.flatMap((rect) => partsBeside(rect, bound)).sort(largestFirst)
    free = []
    for (const part of parts) {
      if (free.length === MAX_FREE_RECTS) break
      if (!free.some((kept) => encloses(boundsOfFrame(kept), boundsOfFrame(part)))) free.push(part)
    }
  }
  return free[0] ?? EMPTY_RECT
}

/**
 * The empty rectangle sits at the origin, so it becomes a right inset of the full width and a
 * bottom inset of the full height, which visibleRectOf turns back into no area.
 */
export function freeRegionInsets(overlayBounds: readonly Sides[], size: Size): Sides {
  const free = largestFreeRect(size, overlayBounds)
  return { left: free.x, top: free.y, right: size.width - rightOf(free), bottom: size.height - bottomOf(free) }
}

export function visibleRectOf({ width, height }: Size, insets: Sides): Frame {
  // Left and top are served first, and right and bottom get at most what remains. In a width of
  // 1000, insets of 700 and 500 give x 700 and width 0, not a negative width.
  const [x, y] = [clamp(insets.left, 0, width), clamp(insets.top, 0, height)]
  return {
    x,
    y,
    width: Math.max(0, width - x - clamp(insets.right, 0, width - x)),
    height: Math.max(0, height - y - clamp(insets.bottom, 0, height - y)),
  }
}

/** A panel that only borders on the canvas takes nothing from it, not even the margin. */
function overlayBoundOf(overlay: DOMRect, canvas: DOMRect, size: Size, margin: number): Sides | [] {
  const overlapWidth = Math.min(overlay.right, canvas.right) - Math.max(overlay.left, canvas.left)
  const overlapHeight = Math.min(overlay.bottom, canvas.bottom) - Math.max(overlay.top, canvas.top)
  if (overlapWidth <= 0 || overlapHeight <= 0) return []
  // Moves page coordinates to the canvas origin, adds the margin and cuts off what lies outside.
  // The empty list returned above makes flatMap leave the panel out.
  return {
    left: clamp(overlay.left - canvas.left - margin, 0, size.width),
    top: clamp(overlay.top - canvas.top - margin, 0, size.height),
    right: clamp(overlay.right - canvas.left + margin, 0, size.width),
    bottom: clamp(overlay.bottom - canvas.top + margin, 0, size.height),
  }
}

export interface RegionRequest {
  readonly canvasElement: Element | null | undefined
  readonly canvasSize: Size
  readonly margin?: number
  readonly overlayElements: readonly Element[]
}

export function measureVisibleCanvasRegion(request: RegionRequest): VisibleRegion {
  const { canvasElement, canvasSize, margin = OVERLAY_MARGIN, overlayElements } = request
  const box = canvasElement?.getBoundingClientRect()
  // A margin that is negative or not finite counts as 0.
  const reach = Math.max(0, finiteOr(margin, 0))
  // A canvas that is absent or has no size yet cannot be compared with panels, so none are counted
  // and the whole canvasSize is reported free.
  const overlayBounds =
    box && Math.min(box.width, box.height, canvasSize.width, canvasSize.height) > 0
      ? overlayElements.flatMap((overlay) => overlayBoundOf(overlay.getBoundingClientRect(), box, canvasSize, reach))
      : []
  const insets = freeRegionInsets(overlayBounds, canvasSize)
  return Object.freeze({ insets, overlayBounds, visibleRect: visibleRectOf(canvasSize, insets) })
}

export function measureCanvasFreeRegion({
  canvasRoot,
  viewport,
  overlayElements = collectShellOverlayElements(canvasRoot),
}: {
  readonly canvasRoot: Element | null | undefined
  readonly viewport: Size
  readonly overlayElements?: readonly Element[]
}): VisibleRegion {
  return measureVisibleCanvasRegion({ canvasElement: canvasRoot, canvasSize: viewport, overlayElements })
}
