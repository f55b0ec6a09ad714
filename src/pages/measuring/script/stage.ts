import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { screenToWorld, worldToScreen } from '#shared/canvas/scene/viewport.ts'
import type { Frame, Point } from '#shared/canvas/types.ts'
import type { Camera } from '#pages/canvas/engine/frame/boxes.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import { nextFrame } from './frames.ts'

// Where things are on the measured canvas, in the page's own coordinates.

const LONGEST_REST_MS = 10_000
const BLANK_GRID = 12

export const centreOf = ({ x, y, width, height }: Frame): Point => ({ x: x + width / 2, y: y + height / 2 })

export function pagePoint({ root }: MeasuredCanvas, { x, y }: Point): Point {
  const { left, top } = root.getBoundingClientRect()
  return { x: x + left, y: y + top }
}

/** The other way round: from the canvas's corner. */
export function canvasPoint({ root }: MeasuredCanvas, { x, y }: Point): Point {
  const { left, top } = root.getBoundingClientRect()
  return { x: x - left, y: y - top }
}

/** What the panels of the shell leave free. */
export function freeArea(canvas: MeasuredCanvas): Frame {
  const { visibleRect } = canvas.workspace.camera.measureFreeRegion()
  return { ...visibleRect, ...pagePoint(canvas, visibleRect) }
}

/** What a press there would take hold of; null where something lies over the canvas. */
function targetAt(canvas: MeasuredCanvas, point: Point) {
  const { root, workspace } = canvas
  const element = document.elementFromPoint(point.x, point.y)
  if (!element || !root.contains(element) || element.closest('button, input, textarea')) return null
  const world = screenToWorld(canvasPoint(canvas, point), workspace.sceneStore.getSnapshot().viewport)
  return workspace.getController()?.resolvePointerTargetAtWorld(world, element) ?? null
}

/**
 * Points of nodes that a pointer can take hold of, those nearest to the middle of the free area first. They lie above
 * the middle of their card, where a click would play a video.
 */
export function findNodePoints(canvas: MeasuredCanvas, count: number): readonly Point[] {
  const { engine, presentedFrames, sceneStore } = canvas.workspace
  const { viewport } = sceneStore.getSnapshot()
  const middle = centreOf(freeArea(canvas))
  const candidates = (engine.getSnapshot()?.getVisibleNodeIds() ?? []).flatMap((nodeId) => {
    const frame = presentedFrames.getNodeFrame(nodeId)
    if (!frame) return []
    const place = { x: frame.x + frame.width / 2, y: frame.y + frame.height / 4 }
    return { nodeId, point: pagePoint(canvas, worldToScreen(place, viewport)) }
  })
  const distance = ({ point }: { readonly point: Point }) => Math.hypot(point.x - middle.x, point.y - middle.y)
  const found: Point[] = []
  for (const { nodeId, point } of candidates.toSorted((a, b) => distance(a) - distance(b))) {
    if (found.length === count) break
    const target = targetAt(canvas, point)
    if (target?.kind === 'node' && target.id === nodeId) found.push(point)
  }
  return found
}

export function findBlankPoint(canvas: MeasuredCanvas): Point | null {
  const { x, y, width, height } = freeArea(canvas)
  for (let row = 0.5; row < BLANK_GRID; row += 1) {
    for (let column = 0.5; column < BLANK_GRID; column += 1) {
      const point = { x: x + (width * column) / BLANK_GRID, y: y + (height * row) / BLANK_GRID }
      if (targetAt(canvas, point)?.kind === 'blank') return point
    }
  }
  return null
}

export function showView({ workspace }: MeasuredCanvas, camera: Camera): void {
  workspace.getController()?.navigateViewportTo(camera, 0, { owner: 'user' })
}

export const cameraOf = ({ viewport: { x, y, zoom } }: SceneSnapshot): string => [x, y, zoom].join()

/** Whether this part of the scene has changed since, also when it is again as it was. */
export function watchScene({ session }: MeasuredCanvas, read: (scene: SceneSnapshot) => unknown) {
  const { getSnapshot, subscribe } = session.sceneStore
  const start = read(getSnapshot())
  let hasChanged = false
  const stop = subscribe(() => void (hasChanged ||= read(getSnapshot()) !== start))
  return { hasChanged: () => hasChanged, stop }
}

/** Also one that has ended and is still to be written down. */
export function hasGesture({ workspace }: MeasuredCanvas): boolean {
  const { interaction } = workspace.sceneStore.getSnapshot()
  return interaction.kind !== 'idle' || Boolean(workspace.getController()?.isUserGestureActive())
}

export async function gestureEnd(canvas: MeasuredCanvas): Promise<void> {
  do await nextFrame()
  while (hasGesture(canvas))
}

/** Until nothing is on its way to the screen any more; a medium that never comes is not waited for. */
export async function rest(canvas: MeasuredCanvas): Promise<void> {
  const { engine, media } = canvas.workspace
  const latest = performance.now() + LONGEST_REST_MS
  const isLoading = () => (engine.getSnapshot()?.materialNodeLayer.getPendingTextureCount() ?? 0) > 0
  await gestureEnd(canvas)
  while ((isLoading() || media.idleLease.isHeldBack()) && performance.now() < latest) await nextFrame()
}

export function clearSelection({ session, workspace }: MeasuredCanvas): void {
  workspace.getController()?.dispatchIntent({
    type: 'selection.multi',
    targets: [],
    mode: 'replace',
    transactionId: session.nextTransactionId('clear-selection'),
  })
}
