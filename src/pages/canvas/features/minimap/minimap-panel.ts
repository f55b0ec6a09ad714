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

const FILLS = {
  group: { plain: 'rgb(255 255 255 / 7%)', selected: 'rgb(204 163 86 / 24%)' },
  node: { plain: 'rgb(150 162 180 / 62%)', selected: 'rgb(226 189 118)' },
}

export interface MinimapElements {
  readonly panel: HTMLElement
  readonly canvas: HTMLCanvasElement
  readonly viewportElement: HTMLElement
}

function paint(canvas: HTMLCanvasElement, { groupRects, nodeRects }: MinimapModel): void {
  canvas.width = MINIMAP_SIZE.width * devicePixelRatio
  canvas.height = MINIMAP_SIZE.height * devicePixelRatio
  const context = canvas.getContext('2d')
  if (!context) return
  context.scale(devicePixelRatio, devicePixelRatio)
  const fill = (rects: readonly MinimapRect[], fills: typeof FILLS.node) => {
    for (const { x, y, width, height, selected } of rects) {
      context.fillStyle = selected ? fills.selected : fills.plain
      context.fillRect(x, y, width, height)
    }
  }
  fill(groupRects, FILLS.group)
  fill(nodeRects, FILLS.node)
}

/** The view's rectangle follows every frame. The map walks the whole canvas, so it is drawn between gestures. */
function followScene({ sceneStore, presentedFrames }: WorkspaceCore, { canvas, viewportElement }: MinimapElements) {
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
    const rebases = snapshot.interaction.kind === 'idle' && model?.shouldRebaseViewport(snapshot.viewport)
    const previousWorldBounds = rebases ? null : model?.worldBounds
    model = build(snapshot, { ...MINIMAP_SIZE, previousWorldBounds, presentedGeometry: presentedFrames })
    drawn = contentOf(snapshot)
    paint(canvas, model)
    refresh()
  }

  function refresh(): void {
    const snapshot = sceneStore.getSnapshot()
    const outdated = () =>
      model?.shouldRebaseViewport(snapshot.viewport) || contentOf(snapshot).some((key, index) => key !== drawn[index])
    placeViewport()
    if (!model?.containsViewport(snapshot.viewport) || (snapshot.interaction.kind === 'idle' && outdated()))
      timer ??= setTimeout(rebuild, REBUILD_DELAY_MS)
  }

  rebuild()
  return { getModel: () => model, release: releaseAll(presentedFrames.subscribe(refresh), () => clearTimeout(timer)) }
}

function navigateWith({ sceneStore, getController }: WorkspaceCore) {
  return (centre: Point, mode: NavigationMode): boolean => {
    const controller = getController()
    if (!controller) return false
    if (mode !== 'animate')
      return { begin: controller.beginMapPan, update: controller.updateMapPan, commit: controller.commitMapPan }[mode](
        centre,
      )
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
    getModel: () => (core.isCanvasLocked() ? null : getModel()),
    getViewport: () => core.sceneStore.getSnapshot().viewport,
    navigate: navigateWith(core),
    goHome: core.camera.fitScene,
  })
  const pointOf = (event: PointerEvent) => localPoint(event, panel.getBoundingClientRect())

  const unbind = listen(
    panel,
    {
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
      wheel(event) {
        consume(event)
        if (!core.isCanvasLocked()) core.getController()?.zoomFromMap(event.deltaY)
      },
    },
    { passive: false },
  )
  return releaseAll(unbind, navigation.abandon, release)
}
