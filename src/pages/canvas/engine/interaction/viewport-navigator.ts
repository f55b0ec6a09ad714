/*
 * Moves the camera by opening a pan or zoom gesture, feeding it camera targets and then committing
 * or cancelling it. Animated navigation, minimap panning and minimap wheel zooming share one
 * `running` slot, so `begin` first commits whatever occupies it. Targets go through `send`, which
 * expresses them relative to the camera at the start of the gesture. `end` empties the slot for
 * completion and interruption alike, while `interrupt` also notifies an assistant owner. A map pan
 * must have begun before its update or commit has any effect.
 */
import type { SceneStore, SceneViewport } from '#shared/canvas/scene/types.ts'
import { clampZoom, equalCameras } from '#shared/canvas/scene/viewport.ts'
import type { Point } from '#shared/canvas/types.ts'
import { clamp, finiteOr } from '#shared/kit/values.ts'
import { NAVIGATION_DURATION_MS } from '../constants.ts'
import { zoomAround, type Camera } from '../frame/boxes.ts'
import type { FrameScheduler } from '../frame/frame-scheduler.ts'
import { createTimer } from '../frame/timer.ts'
import { mix } from '../links/bezier.ts'
import { openGesture, type DispatchIntent, type OpenGesture } from './intents.ts'

const ZOOM_EPSILON = 1e-6
const MAP_ZOOM_PER_DELTA = 0.0015
const MAP_ZOOM_QUIET_MS = 140

export interface NavigationOptions {
  readonly owner?: 'user' | 'assistant'
  /** For the assistant: runs when its navigation is interrupted, never when it completes. */
  readonly onInterrupted?: () => void
}

export interface ViewportNavigatorNeeds {
  readonly dispatchIntent: DispatchIntent
  readonly sceneStore: Pick<SceneStore, 'getSnapshot'>
  readonly hasPointerGesture: () => boolean
  readonly nextGestureId: (label: string) => string
  readonly onHistoryAvailabilityChange?: () => void
  readonly getReducedMotion?: () => boolean
  /** Steps run ahead of the frame, so that each is drawn in the frame it was computed for. */
  readonly scheduleBeforeFrame: FrameScheduler['scheduleBeforeFrame']
}

/** Moves the view for the system and the minimap. A map position is the world point to centre. */
export interface ViewportNavigator {
  readonly navigateViewportTo: (target: Camera, durationMs?: number, options?: NavigationOptions) => boolean
  readonly beginMapPan: (centerWorld: Point) => boolean
  readonly updateMapPan: (centerWorld: Point) => boolean
  readonly commitMapPan: (centerWorld: Point) => boolean
  readonly zoomFromMap: (wheelDelta: number) => boolean
  /** With `commit` the view stays where it is, without it the view goes back. */
  readonly interrupt: (commit: boolean) => void
  readonly interruptAssistant: (commit: boolean) => void
  readonly hasActiveGesture: () => boolean
  readonly hasActiveUserGesture: () => boolean
  readonly dispose: () => void
}

interface Navigation extends NavigationOptions {
  readonly driver: 'animation' | 'map-pan' | 'map-zoom'
  readonly gesture: OpenGesture
  readonly start: SceneViewport
  /**
   * The last camera sent through the gesture, which `send` compares with to drop repeats.
   */
  lastTarget: Camera
  cancelStep?: () => void
}

const centreOf = ({ width, height }: SceneViewport): Point => ({ x: width / 2, y: height / 2 })

/** The screen point around which a zoom from one camera lands exactly on another. */
function fixedPoint(start: SceneViewport, target: Camera): Point {
  // Zooming around p turns an offset x into p - (p - x) * ratio; solving for p gives the division
  // below. From x 0 at zoom 1 to x -100 at zoom 2 the ratio is 2, so p is -100 / -1 = 100. Equal
  // zooms have no such point, hence the centre.
  const ratio = target.zoom / start.zoom
  if (Math.abs(1 - ratio) < Number.EPSILON) return centreOf(start)
  return { x: (target.x - start.x * ratio) / (1 - ratio), y: (target.y - start.y * ratio) / (1 - ratio) }
}

function send(navigation: Navigation, target: Camera): void {
  const { gesture, start, lastTarget } = navigation
  if (equalCameras(target, lastTarget)) return
  navigation.lastTarget = target
  // Both kinds of update carry totals since the start of the gesture, not steps since the previous
  // update.
  if (gesture.type === 'viewport.pan') gesture.update({ deltaScreen: { x: target.x - start.x, y: target.y - start.y } })
  else gesture.update({ anchorScreen: fixedPoint(start, target), zoom: target.zoom })
}

export function createViewportNavigator(needs: ViewportNavigatorNeeds): ViewportNavigator {
  const viewport = () => needs.sceneStore.getSnapshot().viewport
  const quietTimer = createTimer()
  let running: Navigation | null = null
  let disposed = false

  const isRefused = () => disposed || needs.hasPointerGesture()

  function end(navigation: Navigation, commit: boolean): boolean {
    // Emptied before the gesture is finished, so that a call coming back in through commit or
    // cancel finds nothing running and cannot end it twice.
    running = null
    navigation.cancelStep?.()
    // A timer left over from a map zoom would otherwise commit whichever navigation runs next.
    quietTimer.stop()
    if (!commit) navigation.gesture.cancel()
    const committed = commit && navigation.gesture.commit()
    if (committed) needs.onHistoryAvailabilityChange?.()
    return committed
  }

  function interrupt(commit: boolean): void {
    const navigation = running
    if (!navigation) return
    end(navigation, commit)
    if (navigation.owner === 'assistant') navigation.onInterrupted?.()
  }

  function begin(driver: Navigation['driver'], zooms: boolean, options: NavigationOptions = {}): Navigation | null {
    // Must come before the viewport is read below, so that the new gesture starts from the camera
    // the previous one left behind.
    interrupt(true)
    const gestureId = needs.nextGestureId(zooms ? 'map-zoom' : 'map-pan')
    const gesture = openGesture(needs.dispatchIntent, { type: zooms ? 'viewport.zoom' : 'viewport.pan', gestureId })
    if (!gesture) return null
    running = { ...options, driver, gesture, start: viewport(), lastTarget: viewport() }
    return running
  }

  function animate(navigation: Navigation, target: Camera, durationMs: number): void {
    const { start } = navigation
    const startedAt = performance.now()

    function step(time: number): void {
      // Clamped because the frame time can lie before `startedAt` or well past the end.
      const progress = clamp((time - startedAt) / durationMs, 0, 1)
      // Cubic ease-out: after half the time, 1 - 0.5 ** 3 = 0.875 of the way is covered.
      const eased = 1 - (1 - progress) ** 3
      send(navigation, { ...mix(start, target, eased), zoom: start.zoom + (target.zoom - start.zoom) * eased })
      // The update just sent may have interrupted this navigation; scheduling on would keep
      // feeding a finished gesture.
      if (running !== navigation) return
      if (progress === 1) end(navigation, true)
      else navigation.cancelStep = needs.scheduleBeforeFrame(step)
    }

    navigation.cancelStep = needs.scheduleBeforeFrame(step)
  }

  function navigateViewportTo(
    target: Camera,
    durationMs = NAVIGATION_DURATION_MS,
    options?: NavigationOptions,
  ): boolean {
    if (isRefused() || equalCameras(target, viewport())) return false
    // The gesture type cannot change once it is open, so a zoom difference above the epsilon
    // decides it here.
    const navigation = begin('animation', Math.abs(target.zoom - viewport().zoom) > ZOOM_EPSILON, options)
    if (!navigation) return false
    if (durationMs > 0 && !needs.getReducedMotion?.()) {
      animate(navigation, target, durationMs)
      // True means that the animation has begun; the immediate path below returns whether the
      // gesture was committed.
      return true
    }
    send(navigation, target)
    return end(navigation, true)
  }

  function updateMapPan(centerWorld: Point): boolean {
    if (running?.driver !== 'map-pan') return false
    const { zoom } = running.start
    const centre = centreOf(running.start)
    // Solves screen = world * zoom + offset for the centre: a view 1000 wide at zoom 2 with world
    // x 300 gets 500 - 600 = -100.
    send(running, { x: centre.x - centerWorld.x * zoom, y: centre.y - centerWorld.y * zoom, zoom })
    return true
  }

  function zoomFromMap(wheelDelta: number): boolean {
    if (isRefused()) return false
    const base = viewport().zoom
    // Exponential, so equal wheel steps scale by equal factors: a delta of 100 multiplies the zoom
    // by exp(-0.15), about 0.86, and -100 by about 1.16.
    const zoom = clampZoom(base * Math.exp(-MAP_ZOOM_PER_DELTA * finiteOr(wheelDelta, 0)))
    const changes = Math.abs(zoom - base) > ZOOM_EPSILON
    // Only the minimap's own zoom is continued; an animated one is committed where it stands.
    const navigation = running?.driver === 'map-zoom' ? running : changes ? begin('map-zoom', true) : null
    if (!navigation) return false
    if (changes) send(navigation, zoomAround(navigation.start, zoom, centreOf(navigation.start)))
    // A wheel has no release event, so the gesture is committed by this timer instead.
    quietTimer.start(() => interrupt(true), MAP_ZOOM_QUIET_MS)
    return changes
  }

  return Object.freeze<ViewportNavigator>({
    navigateViewportTo,
    beginMapPan: (centerWorld) => !isRefused() && begin('map-pan', false) !== null && updateMapPan(centerWorld),
    updateMapPan,
    // Sending the last position can itself lead to an interruption, hence the second look at
    // `running`.
    commitMapPan: (centerWorld) => updateMapPan(centerWorld) && running !== null && end(running, true),
    zoomFromMap,
    interrupt,
    interruptAssistant(commit) {
      if (running?.owner === 'assistant') interrupt(commit)
    },
    hasActiveGesture: () => running !== null,
    hasActiveUserGesture: () => running !== null && running.owner !== 'assistant',
    dispose() {
      interrupt(true)
      disposed = true
    },
  })
}
