/*
 * Turns a placement into styles and data attributes on the toolbar element. A positioner is bound
 * to one element and starts hidden; render computes the placement, remembers the side for the
 * anchor and writes the result, clear hides and forgets the side, and dispose hides for good. The
 * positioner for several nodes wraps a toolbar positioner and draws an outline around the
 * selection as well.
 */
import { isUsableFrame } from '#shared/canvas/layout/frames.ts'
import { frameToScreen } from '#shared/canvas/scene/viewport.ts'
import type { Frame } from '#shared/canvas/types.ts'
import { TOOLBAR } from '../constants.ts'
import { snapToDevicePixel } from '../frame/boxes.ts'
import {
  placeNodeToolbar,
  positiveScale,
  type PlacementRequest,
  type ToolbarPlacement,
  type ToolbarSide,
  toolbarWidth,
} from './toolbar-placement.ts'

const SAFE_LEFT = 'var(--canvas-v3-node-toolbar-safe-left, 8px)'
const SAFE_RIGHT = 'var(--canvas-v3-node-toolbar-safe-right, 8px)'

interface ToolbarState {
  readonly interactionActive?: boolean
  readonly interactive?: boolean
  readonly visible?: boolean
}

/** An attribute written again, even with the same value, makes the browser match its selectors again. */
function writeData(element: HTMLElement, values: Readonly<Record<string, string | boolean>>): void {
  for (const [name, value] of Object.entries(values)) {
    if (element.getAttribute(name) !== String(value)) element.setAttribute(name, String(value))
  }
}

export function applyToolbarPlacement(
  element: HTMLElement,
  {
    interactionActive = false,
    interactive = true,
    visible = true,
    placement,
    canvasWidth,
  }: ToolbarState & { readonly placement: ToolbarPlacement | null; readonly canvasWidth: number },
): void {
  // A toolbar that is not visible is treated like one without a placement, so the attributes and
  // the visibility cannot disagree.
  const shown = visible ? placement : null
  writeData(element, {
    'data-interaction-active': interactionActive,
    'data-interactive': shown !== null && interactive && !interactionActive,
    'data-placement': shown?.side ?? 'hidden',
    'data-positioned': shown !== null,
  })
  element.style.pointerEvents = 'none'
  element.style.visibility = shown ? 'visible' : 'hidden'
  // A hidden element keeps its last transform and width, which is why clear can pass a canvas
  // width of 0.
  if (!shown) return
  // The style engine knows the insets, so no layout is read inside the frame. The canvas is narrower than the window.
  const safeLeft = shown.top < TOOLBAR.addBarBottom ? `${TOOLBAR.addBarRight}px` : SAFE_LEFT
  // In clamp the lower limit wins over the upper one, so a toolbar too wide for the canvas starts
  // at the left inset. With a canvas of 1000, a width of 274 and a right inset of 8 pixels, the
  // upper limit is 718.
  const x = `clamp(${safeLeft}, ${shown.left}px, calc(${canvasWidth}px - ${SAFE_RIGHT} - ${shown.width}px))`
  element.style.transform = `translate3d(${x}, ${shown.top}px, 0)`
  element.style.setProperty('--canvas-v3-toolbar-width', `${shown.width}px`)
}

/** The canvas below the add bar, when a toolbar of this width has no room beside that. */
function boundaryFor(request: ToolbarRequest): Frame {
  const { boundary } = request
  // With the add bar ending at 202 and a margin of 8, a canvas of 440 pixels leaves 230, too
  // little for a toolbar of 274.
  const room = boundary.width - TOOLBAR.addBarRight - TOOLBAR.margin
  if ((toolbarWidth(request) ?? 0) <= room) return boundary
  // The margin is taken off because placeNodeToolbar adds it again, which puts the highest top
  // exactly at the bottom of the add bar. The height is right for a boundary that starts at y 0.
  const y = TOOLBAR.addBarBottom - TOOLBAR.margin
  return { ...boundary, y, height: boundary.height - y }
}

export interface ToolbarRequest extends Omit<PlacementRequest, 'previousSide'>, ToolbarState {
  /** The side is remembered, and held against small moves, as long as this stays the same. */
  readonly anchorId: string
}

export interface Positioner<Request> {
  readonly render: (request: Request) => ToolbarPlacement | null
  readonly clear: () => void
  readonly dispose: () => void
}

export function createToolbarPositioner(element: HTMLElement): Positioner<ToolbarRequest> {
  let last: { readonly anchorId: string; readonly side: ToolbarSide } | null = null
  let disposed = false

  function clear(): void {
    if (disposed) return
    last = null
    applyToolbarPlacement(element, { placement: null, canvasWidth: 0 })
  }

  function render(request: ToolbarRequest): ToolbarPlacement | null {
    const { anchorId } = request
    if (disposed || !anchorId) {
      clear()
      return null
    }
    // Another anchor starts without a previous side, so hysteresis does not carry over from one
    // node to the next.
    const previousSide = last?.anchorId === anchorId ? last.side : null
    const placement = placeNodeToolbar({ ...request, boundary: boundaryFor(request), previousSide })
    // Without a placement the old side is kept: an anchor that leaves the view and comes back
    // still has its memory, unless clear ran in between.
    if (placement) last = { anchorId, side: placement.side }
    applyToolbarPlacement(element, { ...request, placement, canvasWidth: request.boundary.width })
    return placement
  }

  function dispose(): void {
    // This has to come before the flag is set, because clear does nothing once disposed.
    clear()
    disposed = true
  }

  clear()
  return Object.freeze({ render, clear, dispose })
}

export interface MultiSelectionRequest extends Pick<
  PlacementRequest,
  'actionCount' | 'boundary' | 'devicePixelRatio' | 'viewport'
> {
  readonly interactionActive: boolean
  readonly selectionFrame: Frame | null
  readonly selectionKey: string
}

export function createMultiSelectionPositioner(
  toolbarElement: HTMLElement,
  outline: HTMLElement,
): Positioner<MultiSelectionRequest> {
  const toolbar = createToolbarPositioner(toolbarElement)
  let disposed = false

  function showOutline(frame: Frame, { viewport, devicePixelRatio, interactionActive }: MultiSelectionRequest): void {
    const box = frameToScreen(frame, { ...viewport, zoom: positiveScale(viewport.zoom) })
    // Position and size are snapped to the same device pixel grid as the toolbar, each value by
    // itself.
    const px = (value: number) => `${snapToDevicePixel(value, positiveScale(devicePixelRatio))}px`
    Object.assign(outline.style, {
      transform: `translate3d(${px(box.x)}, ${px(box.y)}, 0)`,
      width: px(box.width),
      height: px(box.height),
      visibility: 'visible',
      opacity: interactionActive ? '0.28' : '1',
    })
    writeData(outline, { 'data-interaction-active': interactionActive, 'data-positioned': true })
  }

  function clear(): void {
    if (disposed) return
    toolbar.clear()
    outline.style.visibility = 'hidden'
    writeData(outline, { 'data-interaction-active': false, 'data-positioned': false })
  }

  function render(request: MultiSelectionRequest): ToolbarPlacement | null {
    const { selectionFrame: nodeFrame, selectionKey: anchorId } = request
    // A selection without a usable frame, null included, hides the outline together with the
    // toolbar.
    if (disposed || !anchorId || !isUsableFrame(nodeFrame)) {
      clear()
      return null
    }
    // The outline does not depend on the toolbar's placement: it stays visible even when the
    // render below finds no place and returns null.
    showOutline(nodeFrame, request)
    return toolbar.render({ ...request, anchorId, nodeFrame, containVertically: true, titleClearanceWorld: 0 })
  }

  function dispose(): void {
    clear()
    toolbar.dispose()
    disposed = true
  }

  clear()
  return Object.freeze({ render, clear, dispose })
}
