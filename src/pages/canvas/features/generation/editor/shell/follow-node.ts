/*
 * Keeps the editor panel placed under its node on the screen while camera, node and panel change.
 * Frame changes schedule `place` for the next animation frame, and a ResizeObserver renews the
 * cached sizes before it does the same. `place` reckons from those sizes, moves the panel with a
 * transform, shows or hides its layer and passes the result to the crowding watch. An expanded
 * panel is only stripped of its inline position and shown, without being followed.
 */
import { isUsableFrame } from '#shared/canvas/layout/frames.ts'
import { visibleNodeFrame } from '#shared/canvas/layout/node-frames.ts'
import { frameToScreen } from '#shared/canvas/scene/viewport.ts'
import type { Frame } from '#shared/canvas/types.ts'
import type { Release } from '#shared/kit/disposal.ts'
import type { WorkspaceCore } from '#pages/canvas/core/workspace-core.ts'
import { measureVisibleCanvasRegion } from '#pages/canvas/core/focus/visible-region.ts'
import { collectShellOverlayElements } from '#pages/ui/shell-panels.ts'
import { type EditorPlacement, placeEditorBelowNode } from '../frame/placements.ts'

export interface FollowRequest extends Pick<WorkspaceCore, 'sceneStore' | 'presentedFrames'> {
  readonly layer: HTMLElement
  readonly section: HTMLElement
  readonly root: HTMLElement
  readonly nodeId: string
  readonly expanded: boolean
  readonly onShown: () => void
  /** The panel has buried its node, or lost it from view, because one of them grew or the canvas shrank. */
  readonly onCrowded: () => void
}

/** A further line of text may cover this much of the node before the camera makes room. */
const TOLERATED_OVERLAP = 20
const MINIMAP_COVERED = 'data-minimap-covered'

/** The part of the canvas that the application's panels leave free, relative to the root. */
export function measureFreeArea(root: HTMLElement): Frame {
  const box = root.getBoundingClientRect()
  // Never below 1 by 1, so a root without layout still gives a size to reckon with.
  const canvasSize = {
    width: Math.max(1, root.clientWidth || box.width),
    height: Math.max(1, root.clientHeight || box.height),
  }
  const overlayElements = collectShellOverlayElements(root)
  return measureVisibleCanvasRegion({ canvasElement: root, canvasSize, margin: 0, overlayElements }).visibleRect
}

/**
 * Turns window coordinates into root coordinates: an element at x 900 in a root that begins at x
 * 60 gets x 840.
 */
function frameWithin(root: HTMLElement, element: Element): Frame {
  const [origin, { x, y, width, height }] = [root.getBoundingClientRect(), element.getBoundingClientRect()]
  return { x: x - origin.x, y: y - origin.y, width, height }
}

/**
 * Forces layout, so it is called at the start and on resizes, not from `place`.
 */
function measureSurroundings(root: HTMLElement) {
  const minimap = root.querySelector('.canvas-v3-minimap')
  return { area: measureFreeArea(root), minimap: minimap && frameWithin(root, minimap) }
}

/**
 * The placement attribute also serves as the memory of the last state. Repeated calls end at once,
 * and `onShown` fires only on the change to shown.
 */
function setShown({ layer, root, onShown }: FollowRequest, isShown: boolean): void {
  const placement = isShown ? 'below' : 'hidden'
  if (layer.dataset.canvasV3Placement === placement) return
  // An inert layer cannot hold the focus. It goes to the canvas root first, or it would be lost
  // from the page's controls.
  if (!isShown && layer.contains(document.activeElement)) root.focus({ preventScroll: true })
  layer.dataset.canvasV3Placement = placement
  layer.inert = !isShown
  if (!isShown) return layer.setAttribute('aria-hidden', 'true')
  layer.removeAttribute('aria-hidden')
  onShown()
}

/** `position` names where camera and node are. What a move covers is the user's wish; what a size covers is not. */
function watchCrowding(onCrowded: () => void): (placement: EditorPlacement, position: string) => void {
  // Starting at Infinity, the first placement cannot count as growth.
  let last = { position: '', overlap: Infinity }
  let wantsRoom = false
  return (placement, position) => {
    const overlap = placement.visibility === 'below' ? placement.overlap : Infinity
    // An overlap of 0 that grows to 35 at the same position calls `onCrowded`. If a pan caused the
    // 35, `wantsRoom` turns false, and growth to 60 afterwards stays quiet too, until the overlap
    // has once been 20 or less again. A hidden panel counts as infinite overlap.
    if (overlap <= TOLERATED_OVERLAP) wantsRoom = true
    else if (overlap > last.overlap) {
      wantsRoom &&= position === last.position
      if (wantsRoom) onCrowded()
    }
    last = { position, overlap }
  }
}

/** A press or an open list keeps the panel from leaving the pointer when it changes the node's shape. */
function watchHold(section: HTMLElement, onRelease: () => void) {
  const listening = new AbortController()
  // Capture sees the press even if a control inside stops the event, and the one signal removes
  // all three listeners.
  const options = { capture: true, signal: listening.signal }
  const lists = new MutationObserver(onRelease)
  let isPressed = false

  // Heard on the window, as the pointer may be let go outside the panel. Presses that began
  // elsewhere are ignored.
  function endPress(): void {
    if (isPressed) onRelease()
    isPressed = false
  }

  section.addEventListener('pointerdown', () => (isPressed = true), options)
  addEventListener('pointerup', endPress, options)
  addEventListener('pointercancel', endPress, options)
  lists.observe(section, { subtree: true, attributeFilter: ['aria-expanded'] })
  return {
    isHeld: () => isPressed || section.querySelector('[aria-expanded="true"]') !== null,
    dispose() {
      listening.abort()
      lists.disconnect()
    },
  }
}

/** Keeps the panel under its node. Sizes are read only when they change, so a pan forces no layout. */
export function followNode(request: FollowRequest): Release | undefined {
  const { section, root, nodeId, sceneStore, presentedFrames } = request
  // Inline styles would override the stylesheet's layout for the expanded form.
  if (request.expanded) {
    section.style.removeProperty('width')
    section.style.removeProperty('transform')
    setShown(request, true)
    return undefined
  }
  const dock = root.querySelector('[data-canvas-v3-viewport-dock]')
  const notePlacement = watchCrowding(request.onCrowded)
  const hold = watchHold(section, schedule)
  let surroundings = measureSurroundings(root)
  let height = 1
  // Differs from the first wanted width, so the first `place` writes the width and reads the true
  // height in place of the 1 above.
  let width = 0
  let pendingFrame = 0
  let placedFor = ''

  function place(): void {
    // Cleared first, so that a change arriving from here on can schedule another frame.
    pendingFrame = 0
    const { nodesById, viewport } = sceneStore.getSnapshot()
    const node = nodesById.get(nodeId)
    if (!node) return setShown(request, false)
    const { area, minimap } = surroundings
    const position = [viewport.x, viewport.y, viewport.zoom, node.frame.x, node.frame.y].join()
    // The node's own size is left out. While the panel is held, a change of only that size leaves
    // it where it is, whereas a pan still moves it. Letting go schedules `place` again, which then
    // catches up.
    const circumstances = [position, height, area.width, area.height].join()
    if (circumstances === placedFor && hold.isHeld()) return
    placedFor = circumstances
    const presented = presentedFrames.getNodeFrame(nodeId)
    const frame = frameToScreen(isUsableFrame(presented) ? presented : visibleNodeFrame(node), viewport)
    // The first pass only finds the width. Text wraps anew at another width, so the height must be
    // read again before the second pass can place the panel.
    const wantedWidth = Math.round(placeEditorBelowNode(height, frame, area).width)
    if (wantedWidth !== width) {
      section.style.width = `${(width = wantedWidth)}px`
      height = Math.max(1, section.offsetHeight)
    }
    const placement = placeEditorBelowNode(height, frame, area, minimap)
    section.style.transform = `translate(${Math.round(placement.left)}px, ${Math.round(placement.top)}px)`
    dock?.toggleAttribute(MINIMAP_COVERED, placement.coversMinimap)
    setShown(request, placement.visibility === 'below')
    notePlacement(placement, position)
  }

  function schedule(): void {
    // Many changes within one frame lead to a single `place`.
    pendingFrame ||= requestAnimationFrame(place)
  }

  const sizes = new ResizeObserver(() => {
    surroundings = measureSurroundings(root)
    height = Math.max(1, section.offsetHeight)
    schedule()
  })
  for (const element of [root, section, dock, ...collectShellOverlayElements(root)]) if (element) sizes.observe(element)
  const unsubscribe = presentedFrames.subscribe(schedule)
  place()
  // A frame still pending is cancelled as well, or `place` would move the panel once more after
  // the release.
  return () => {
    unsubscribe()
    sizes.disconnect()
    hold.dispose()
    cancelAnimationFrame(pendingFrame)
    dock?.removeAttribute(MINIMAP_COVERED)
  }
}
