/*
 * Keeps an editor panel positioned under its canvas node by writing a width and a transform onto
 * the section. `followNode` places the panel once at once; after that, changes of the presented
 * frames or of observed sizes request a new placement in the next animation frame. The free area,
 * the dock parts and the panel's height are kept between placements and measured again by the
 * resize observer. An expanded panel is not followed: its inline position is removed and there is
 * nothing to release.
 */
import { isUsableFrame } from '../../../../../shared/canvas/layout/frames.ts'
import { visibleNodeFrame } from '../../../../../shared/canvas/layout/node-frames.ts'
import { frameToScreen } from '../../../../../shared/canvas/scene/viewport.ts'
import type { Frame } from '../../../../../shared/canvas/types.ts'
import type { Release } from '../../../../../shared/disposal.ts'
import type { WorkspaceCore } from '../../../workspace/core/workspace-core.ts'
import { collectShellOverlayElements, measureVisibleCanvasRegion } from '../../../workspace/focus/visible-region.ts'
import { placeEditorBelowNode } from '../frame/placements.ts'

export interface FollowRequest extends Pick<WorkspaceCore, 'sceneStore' | 'presentedFrames'> {
  readonly layer: HTMLElement
  readonly section: HTMLElement
  readonly root: HTMLElement
  readonly nodeId: string
  readonly expanded: boolean
  readonly onShown: () => void
}

/** The part of the canvas that the application's panels leave free, relative to the root. */
export function measureFreeArea(root: HTMLElement): Frame {
  const box = root.getBoundingClientRect()
  const canvasSize = {
    width: Math.max(1, root.clientWidth || box.width),
    height: Math.max(1, root.clientHeight || box.height),
  }
  const overlayElements = collectShellOverlayElements(root)
  return measureVisibleCanvasRegion({ canvasElement: root, canvasSize, margin: 0, overlayElements }).visibleRect
}

function frameWithin(root: HTMLElement, element: Element): Frame {
  // Both boxes are in window coordinates; subtracting the root's origin puts the result in the
  // same space as the free area.
  const [origin, { x, y, width, height }] = [root.getBoundingClientRect(), element.getBoundingClientRect()]
  return { x: x - origin.x, y: y - origin.y, width, height }
}

function setShown({ layer, root, onShown }: FollowRequest, isShown: boolean): void {
  const placement = isShown ? 'below' : 'hidden'
  // Leaving early when nothing changes means `onShown` runs only on the step to shown, not on each
  // placement.
  if (layer.dataset.canvasV3Placement === placement) return
  // Focus has to move before the layer becomes inert, or it would be lost along with the hidden
  // field.
  if (!isShown && layer.contains(document.activeElement)) root.focus({ preventScroll: true })
  layer.dataset.canvasV3Placement = placement
  layer.inert = !isShown
  if (!isShown) return layer.setAttribute('aria-hidden', 'true')
  layer.removeAttribute('aria-hidden')
  onShown()
}

/** Keeps the panel under its node. Sizes are read only when they change, so a pan forces no layout. */
export function followNode(request: FollowRequest): Release | undefined {
  const { section, root, nodeId, sceneStore, presentedFrames } = request
  if (request.expanded) {
    section.style.removeProperty('width')
    section.style.removeProperty('transform')
    setShown(request, true)
    return undefined
  }
  const dockElement = root.querySelector('[data-canvas-v3-viewport-dock]')
  // Reversed because `placeEditorBelowNode` expects the parts from the lowest up.
  const measureDock = () => [...(dockElement?.children ?? [])].map((part) => frameWithin(root, part)).reverse()
  let area = measureFreeArea(root)
  let dock = measureDock()
  let height = 1
  let width = 0
  let pendingFrame = 0

  function place(): void {
    pendingFrame = 0
    const { nodesById, viewport } = sceneStore.getSnapshot()
    const node = nodesById.get(nodeId)
    if (!node) return setShown(request, false)
    const presented = presentedFrames.getNodeFrame(nodeId)
    const frame = frameToScreen(isUsableFrame(presented) ? presented : visibleNodeFrame(node), viewport)
    // The width is settled first because the height depends on how the content wraps in it. It
    // depends on neither the height nor the dock, so the old height serves here. `width` starts at
    // 0 and the wanted one is at least 1, so the first placement measures the real height.
    const wantedWidth = Math.round(placeEditorBelowNode(height, frame, area).width)
    if (wantedWidth !== width) {
      section.style.width = `${(width = wantedWidth)}px`
      height = Math.max(1, section.offsetHeight)
    }
    const { left, top, visibility } = placeEditorBelowNode(height, frame, area, dock)
    section.style.transform = `translate(${Math.round(left)}px, ${Math.round(top)}px)`
    setShown(request, visibility === 'below')
  }

  function schedule(): void {
    // A pending request is reused, so many notifications within one frame lead to a single
    // placement; `place` resets the handle to 0 to allow the next.
    pendingFrame ||= requestAnimationFrame(place)
  }

  const sizes = new ResizeObserver(() => {
    area = measureFreeArea(root)
    dock = measureDock()
    height = Math.max(1, section.offsetHeight)
    schedule()
  })
  for (const element of [root, section, dockElement, ...collectShellOverlayElements(root)])
    if (element) sizes.observe(element)
  const unsubscribe = presentedFrames.subscribe(schedule)
  place()
  return () => {
    unsubscribe()
    sizes.disconnect()
    cancelAnimationFrame(pendingFrame)
  }
}
