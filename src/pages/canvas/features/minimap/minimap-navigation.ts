/*
 * Turns presses, moves, releases and keys on the minimap into new centres for the canvas view, in
 * world units. One `drag` variable holds the press in progress, so `move` and `release` act only
 * for the pointer whose `press` was accepted. A press on the view's rectangle becomes a drag, sent
 * on as begin, update and commit, while a still press elsewhere jumps to what lies under it.
 * `centreFor` clamps each centre to the map's world bounds before `navigate` gets it.
 */
import type { SceneViewport } from '#shared/canvas/scene/types.ts'
import { boundsOfFrame, screenToWorld } from '#shared/canvas/scene/viewport.ts'
import type { Frame, Point } from '#shared/canvas/types.ts'
import { containsPoint } from '../../engine/frame/boxes.ts'
import { distanceBetween } from '../../engine/links/bezier.ts'
import { clampMinimapViewportCenter, type MinimapModel } from './minimap-model.ts'

/** "begin", "update" and "commit" are the steps of a drag of the view's rectangle. */
export type NavigationMode = 'animate' | 'begin' | 'update' | 'commit'

export interface MinimapNavigationNeeds {
  readonly getModel: () => MinimapModel | null
  readonly getViewport: () => SceneViewport
  readonly navigate: (centre: Point, mode: NavigationMode) => boolean
  readonly goHome: () => void
}

/** Points are in panel pixels. */
export interface MinimapNavigation {
  readonly press: (pointerId: number, point: Point, onViewport: boolean) => boolean
  readonly move: (pointerId: number, point: Point) => void
  readonly release: (pointerId: number, point: Point) => void
  /** The pointer is lost: a drag ends where it is. */
  readonly abandon: () => void
  readonly pressKey: (key: string) => boolean
}

interface Drag {
  readonly pointerId: number
  readonly start: Point
  /** Null unless the press hit the view's rectangle. */
  readonly grabOffsetWorld: Point | null
  moved: boolean
  /**
   * Whether `navigate` has accepted a step; until then the next move sends "begin" again.
   */
  began: boolean
  target: Point | null
}

const DRAG_THRESHOLD_PX = 3
const KEY_STEP_PX = 10
const NO_OFFSET: Point = { x: 0, y: 0 }
const HOME_KEYS = new Set(['Home', 'Enter', ' '])
const ARROWS = new Map<string, Point>([
  ['ArrowLeft', { x: -1, y: 0 }],
  ['ArrowRight', { x: 1, y: 0 }],
  ['ArrowUp', { x: 0, y: -1 }],
  ['ArrowDown', { x: 0, y: 1 }],
])

const centreOf = ({ x, y, width, height }: Frame): Point => ({ x: x + width / 2, y: y + height / 2 })

export function createMinimapNavigation({
  getModel,
  getViewport,
  navigate,
  goHome,
}: MinimapNavigationNeeds): MinimapNavigation {
  let drag: Drag | null = null

  const centreFor = (model: MinimapModel, point: Point, grabOffset = NO_OFFSET) =>
    clampMinimapViewportCenter(model.mapToWorldPoint(point), grabOffset, getViewport(), model.worldBounds)

  function jumpTo(model: MinimapModel, point: Point): void {
    const isHit = (rect: Frame) => containsPoint(boundsOfFrame(rect), point)
    // Groups are asked before nodes, so a click on a member goes to its group's centre; in each
    // list the last match wins.
    const hit = model.groupRects.findLast(isHit) ?? model.nodeRects.findLast(isHit)
    navigate(centreFor(model, hit ? centreOf(hit) : point), 'animate')
  }

  function move(pointerId: number, point: Point): void {
    const model = getModel()
    if (drag?.pointerId !== pointerId || !model) return
    // Latches: once the pointer was 3 pixels from the start, coming back does not turn the drag
    // into a click.
    drag.moved ||= distanceBetween(drag.start, point) >= DRAG_THRESHOLD_PX
    if (!drag.moved || !drag.grabOffsetWorld) return
    drag.target = centreFor(model, point, drag.grabOffsetWorld)
    drag.began = navigate(drag.target, drag.began ? 'update' : 'begin') || drag.began
  }

  function endDrag(): void {
    const ending = drag
    // Cleared before `navigate` runs, so a second ending, such as the lost capture after a
    // release, sends nothing.
    drag = null
    if (ending?.target) navigate(ending.target, ending.began ? 'commit' : 'animate')
  }

  return Object.freeze<MinimapNavigation>({
    press(pointerId, start, onViewport) {
      const model = getModel()
      if (drag || !model) return false
      const viewport = getViewport()
      // With x and y at 0 the frame is the view on the screen: 1000 by 600 has its centre at (500,
      // 300), which is then taken to world units.
      const [pressed, centre] = [
        model.mapToWorldPoint(start),
        screenToWorld(centreOf({ ...viewport, x: 0, y: 0 }), viewport),
      ]
      const grabOffsetWorld = onViewport ? { x: pressed.x - centre.x, y: pressed.y - centre.y } : null
      drag = { pointerId, start, grabOffsetWorld, moved: false, began: false, target: null }
      return true
    },
    move,
    release(pointerId, point) {
      const model = getModel()
      if (drag?.pointerId !== pointerId) return
      // The last position comes first, as it may cross the threshold and so rule out the jump.
      move(pointerId, point)
      if (model && !drag.moved && !drag.grabOffsetWorld) jumpTo(model, point)
      endDrag()
    },
    abandon: endDrag,
    pressKey(key) {
      const [model, arrow] = [getModel(), ARROWS.get(key)]
      if (!model || !(arrow || HOME_KEYS.has(key))) return false
      // Keys step from the view's projected centre: at a map scale of 0.05, 10 panel pixels are
      // 200 world units.
      const { x, y } = centreOf(model.projectViewport(getViewport()))
      if (arrow) navigate(centreFor(model, { x: x + arrow.x * KEY_STEP_PX, y: y + arrow.y * KEY_STEP_PX }), 'animate')
      else goHome()
      return true
    },
  })
}
