/*
 * Draws the minimap, keeps it in step with the scene and wires the panel's input to the
 * navigation. `followScene` builds a model from the scene's snapshot, paints it on the canvas and
 * places the view's rectangle as a separate element, so a pan can move that element without a
 * repaint. `mountMinimap` lets the navigation read the same model at each event, and
 * `navigateWith` turns the resulting centres into calls on the controller. While the canvas is
 * locked the navigation gets no model, though the drawing goes on.
 */
import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import type { Point } from '#shared/canvas/types.ts'
import type { Release } from '#shared/kit/disposal.ts'
import { consume } from '#pages/ui/events.ts'
import { listen, releaseAll } from '#pages/ui/listeners.ts'
import { localPoint, PRIMARY_BUTTON, setPointerCaptured } from '../../engine/interaction/pointer.ts'
import type { WorkspaceCore } from '../../core/workspace-core.ts'
import { navigationDuration } from '../../core/focus/node-focus.ts'
import { createMinimapModelBuilder, type MinimapModel, type MinimapRect } from './minimap-model.ts'
import { createMinimapNavigation, type NavigationMode } from './minimap-navigation.ts'

export const MINIMAP_SIZE = Object.freeze({ width: 208, height: 132 })
const REBUILD_DELAY_MS = 80

/** Red, green, blue and opacity. */
type Fill = readonly [number, number, number, number]
const FILLS = {
  group: { plain: [255, 255, 255, 0.07], selected: [204, 163, 86, 0.24] },
  node: { plain: [150, 162, 180, 0.62], selected: [226, 189, 118, 1] },
} satisfies Record<string, Record<'plain' | 'selected', Fill>>
/** From this number of nodes on, each is a dot, and filling them one by one would hold the page. */
const DOTTED_NODE_COUNT = 1000

export interface MinimapElements {
  readonly panel: HTMLElement
  readonly canvas: HTMLCanvasElement
  readonly viewportElement: HTMLElement
}

const fillOf = ({ kind, selected }: MinimapRect): Fill =>
  FILLS[kind === 'group' ? 'group' : 'node'][selected ? 'selected' : 'plain']

function fillRects(context: CanvasRenderingContext2D, rects: readonly MinimapRect[]): void {
  for (const rect of rects) {
    const [red, green, blue, opacity] = fillOf(rect)
    context.fillStyle = `rgb(${red} ${green} ${blue} / ${opacity})`
    context.fillRect(rect.x, rect.y, rect.width, rect.height)
  }
}

/** The part of each pixel from `from` to `to` that the stretch covers. */
const coverage = (pixel: number, from: number, to: number) => Math.min(pixel + 1, to) - Math.max(pixel, from)

/** Gives the pixels that `fillRects` would. */
function drawDots(rects: readonly MinimapRect[], width: number, height: number, scale: number): ImageData {
  const image = new ImageData(width, height)
  const { data } = image
  for (const rect of rects) {
    const [red, green, blue, opacity] = fillOf(rect)
    // Clipped to the image, since an x beyond the width would land in the next row. A rectangle
    // wholly outside leaves the loops empty.
    const [left, top] = [Math.max(0, rect.x * scale), Math.max(0, rect.y * scale)]
    const right = Math.min(width, (rect.x + rect.width) * scale)
    const bottom = Math.min(height, (rect.y + rect.height) * scale)
    // Starts at the pixel the edge falls in, so partly covered pixels count by their share: a
    // stretch from 1.25 to 2.75 covers 0.75 of pixel 1 and 0.75 of pixel 2.
    for (let y = Math.floor(top); y < bottom; y += 1) {
      for (let x = Math.floor(left); x < right; x += 1) {
        const added = opacity * coverage(x, left, right) * coverage(y, top, bottom)
        const at = 4 * (y * width + x)
        // Source-over blending by hand; image data holds colours that are not multiplied by alpha.
        // Opacity 0.62 on a fully covered empty pixel gives added 0.62, kept 0 and a stored alpha
        // of about 158.
        const kept = (data[at + 3]! / 255) * (1 - added)
        const alpha = added + kept
        data[at] = (red * added + data[at]! * kept) / alpha
        data[at + 1] = (green * added + data[at + 1]! * kept) / alpha
        data[at + 2] = (blue * added + data[at + 2]! * kept) / alpha
        data[at + 3] = 255 * alpha
      }
    }
  }
  return image
}

function paint(canvas: HTMLCanvasElement, { groupRects, nodeRects }: MinimapModel): void {
  // Setting the size empties the canvas and resets its context, so the scale and blending mode set
  // below do not pile up over repaints.
  canvas.width = MINIMAP_SIZE.width * devicePixelRatio
  canvas.height = MINIMAP_SIZE.height * devicePixelRatio
  const context = canvas.getContext('2d')
  if (!context) return
  const areDots = nodeRects.length >= DOTTED_NODE_COUNT
  // `putImageData` replaces pixels and ignores scale and blending, so the dots must come before
  // the groups and be computed in device pixels.
  if (areDots) context.putImageData(drawDots(nodeRects, canvas.width, canvas.height, devicePixelRatio), 0, 0)
  context.scale(devicePixelRatio, devicePixelRatio)
  // Lays the groups beneath the dots already there, the same stacking as when groups are filled
  // first.
  if (areDots) context.globalCompositeOperation = 'destination-over'
  fillRects(context, groupRects)
  if (!areDots) fillRects(context, nodeRects)
}

/** The view's rectangle follows every frame. The map walks the whole canvas, so it is drawn between gestures. */
function followScene(
  { host, sceneStore, presentedFrames }: WorkspaceCore,
  { canvas, viewportElement }: MinimapElements,
) {
  const build = createMinimapModelBuilder()
  const contentOf = ({ nodesById, groupsById, selection }: SceneSnapshot) => [
    nodesById,
    groupsById,
    selection,
    presentedFrames.getRevision(),
  ]
  let model: MinimapModel | null = null
  let drawn: readonly unknown[] = []
  let timer: ReturnType<typeof setTimeout> | undefined

  function placeViewport(): void {
    if (!model) return
    const { x, y, width, height } = model.projectViewport(sceneStore.getSnapshot().viewport)
    Object.assign(viewportElement.style, { translate: `${x}px ${y}px`, width: `${width}px`, height: `${height}px` })
  }

  function rebuild(): void {
    timer = undefined
    const snapshot = sceneStore.getSnapshot()
    // The old bounds are dropped only at rest, so that the window can be chosen afresh; during a
    // gesture they are passed on to the builder.
    const rebases = snapshot.interaction.kind === 'idle' && model?.shouldRebaseViewport(snapshot.viewport)
    const previousWorldBounds = rebases ? null : model?.worldBounds
    model = build(snapshot, { ...MINIMAP_SIZE, previousWorldBounds, presentedGeometry: presentedFrames })
    drawn = contentOf(snapshot)
    paint(canvas, model)
    host.measuring?.onMinimapUpdate?.()
    refresh()
  }

  function refresh(): void {
    const snapshot = sceneStore.getSnapshot()
    const outdated = () =>
      model?.shouldRebaseViewport(snapshot.viewport) || contentOf(snapshot).some((key, index) => key !== drawn[index])
    placeViewport()
    // A view that left the window asks for a rebuild even in mid-gesture, while changed content
    // waits for idle. A timer already set is not pushed back, so a stream of refreshes cannot
    // postpone the drawing.
    if (!model?.containsViewport(snapshot.viewport) || (snapshot.interaction.kind === 'idle' && outdated()))
      timer ??= setTimeout(rebuild, REBUILD_DELAY_MS)
  }

  rebuild()
  // A graphics process that ended took the drawing with it.
  const unbind = listen(canvas, { contextrestored: rebuild })
  const stop = () => clearTimeout(timer)
  return { getModel: () => model, release: releaseAll(unbind, presentedFrames.subscribe(refresh), stop) }
}

function navigateWith({ sceneStore, getController }: WorkspaceCore) {
  return (centre: Point, mode: NavigationMode): boolean => {
    const controller = getController()
    if (!controller) return false
    // The answer tells the navigation whether the step was accepted. The methods are called on
    // this small object, so `this` inside them is not the controller.
    if (mode !== 'animate')
      return { begin: controller.beginMapPan, update: controller.updateMapPan, commit: controller.commitMapPan }[mode](
        centre,
      )
    // The target x and y are the screen offset of the world's origin: for width 1000, zoom 0.5 and
    // centre 400, x is 500 - 200 = 300, and 400 * 0.5 + 300 is the middle again.
    const { width, height, zoom } = sceneStore.getSnapshot().viewport
    controller.markUserInteractionStarted()
    return controller.navigateViewportTo(
      { x: width / 2 - centre.x * zoom, y: height / 2 - centre.y * zoom, zoom },
      navigationDuration(),
      { owner: 'user' },
    )
  }
}

export function mountMinimap(core: WorkspaceCore, elements: MinimapElements): Release {
  const { panel, viewportElement } = elements
  const { getModel, release } = followScene(core, elements)
  const navigation = createMinimapNavigation({
    // A lock in mid-drag stops further moves, yet the release still ends the drag at its last
    // target.
    getModel: () => (core.isCanvasLocked() ? null : getModel()),
    getViewport: () => core.sceneStore.getSnapshot().viewport,
    navigate: navigateWith(core),
    goHome: core.camera.fitScene,
  })
  const pointOf = (event: PointerEvent) => localPoint(event, panel.getBoundingClientRect())

  const unbind = listen(
    panel,
    {
      // Capture keeps the moves coming when the pointer leaves the panel; only an accepted press
      // takes it.
      pointerdown(event) {
        consume(event)
        if (
          event.button === PRIMARY_BUTTON &&
          navigation.press(event.pointerId, pointOf(event), event.target === viewportElement)
        )
          setPointerCaptured(panel, event.pointerId, true)
      },
      pointermove: (event) => navigation.move(event.pointerId, pointOf(event)),
      pointerup(event) {
        consume(event)
        navigation.release(event.pointerId, pointOf(event))
      },
      lostpointercapture: navigation.abandon,
      keydown: (event) => navigation.pressKey(event.key) && consume(event),
      // Consumed while locked too, though it then zooms nothing. A passive listener could not
      // cancel the browser's scrolling, hence the option below.
      wheel(event) {
        consume(event)
        if (!core.isCanvasLocked()) core.getController()?.zoomFromMap(event.deltaY)
      },
    },
    { passive: false },
  )
  // Unmounting in mid-drag also ends the drag, with a commit if it had begun.
  return releaseAll(unbind, navigation.abandon, release)
}
