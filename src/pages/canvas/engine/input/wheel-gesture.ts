import type { SceneStore } from '#shared/canvas/scene/types.ts'
import { clampZoom } from '#shared/canvas/scene/viewport.ts'
import type { Point } from '#shared/canvas/types.ts'
import { createTimer } from '../frame/timer.ts'
import { openGesture, type DispatchIntent, type OpenGesture } from '../interaction/intents.ts'
import { latestPerFrame, type FrameTurnNeeds } from '../interaction/pointer.ts'
import { distanceBetween } from '../links/bezier.ts'

/** A pause of this length ends a run of wheel events, which is one gesture and one commit. */
const QUIET_MS = 140
const PIXELS_PER_LINE = 16
const ZOOM_PER_PIXEL = 0.0018
/** A pinch on a touchpad arrives as wheel events with tiny deltas, a mouse notch as about 100. */
const PINCH_BOOST = 5
const LARGEST_PINCH_DELTA = 20

export type WheelSample = Pick<WheelEvent, 'deltaX' | 'deltaY' | 'deltaMode' | 'shiftKey'>

export interface WheelGestureNeeds extends FrameTurnNeeds {
  readonly dispatchIntent: DispatchIntent
  readonly sceneStore: Pick<SceneStore, 'getSnapshot'>
  readonly nextTransactionId: (label: string) => string
}

export interface WheelGesture {
  readonly pan: (wheel: WheelSample) => void
  readonly zoom: (wheel: WheelSample, anchorScreen: Point) => void
  /** Ends a running gesture where it stands (true) or where it began (false); false when none ran. */
  readonly end: (commit: boolean) => boolean
  readonly isActive: () => boolean
}

interface WheelRun {
  readonly gesture: OpenGesture
  readonly anchorScreen: Point
  deltaScreen: Point
  zoom: number
}

export function createWheelGesture(needs: WheelGestureNeeds): WheelGesture {
  const viewport = () => needs.sceneStore.getSnapshot().viewport
  const quietTimer = createTimer()
  const updates = latestPerFrame(needs, ({ gesture, ...totals }: WheelRun) => gesture.update(totals))
  let run: WheelRun | null = null

  function pixelsOf({ deltaX, deltaY, deltaMode }: WheelSample): Point {
    const unit = [1, PIXELS_PER_LINE, viewport().height][deltaMode] ?? 1
    return { x: deltaX * unit, y: deltaY * unit }
  }

  function end(commit: boolean): boolean {
    const ending = run
    if (!ending) return false
    run = null
    quietTimer.stop()
    if (commit) {
      updates.flush()
      ending.gesture.commit()
    } else {
      updates.drop()
      ending.gesture.cancel()
    }
    return true
  }

  /** A zoom has one anchor for its whole life, so a pointer that moved on begins a new one. */
  function extend(type: 'viewport.pan' | 'viewport.zoom', anchorScreen: Point, change: (run: WheelRun) => void): void {
    if (run && (run.gesture.type !== type || distanceBetween(run.anchorScreen, anchorScreen) > 2)) end(true)
    if (!run) {
      const gesture = openGesture(needs.dispatchIntent, { type, gestureId: needs.nextTransactionId('wheel') })
      if (!gesture) return
      run = { gesture, anchorScreen, deltaScreen: { x: 0, y: 0 }, zoom: viewport().zoom }
    }
    change(run)
    updates.push(run)
    quietTimer.start(() => end(true), QUIET_MS)
  }

  return Object.freeze<WheelGesture>({
    pan(wheel) {
      const pixels = pixelsOf(wheel)
      const { x, y } = wheel.shiftKey && pixels.x === 0 ? { x: pixels.y, y: 0 } : pixels
      extend('viewport.pan', { x: 0, y: 0 }, (pan) => {
        pan.deltaScreen = { x: pan.deltaScreen.x - x, y: pan.deltaScreen.y - y }
      })
    },
    zoom(wheel, anchorScreen) {
      const { y } = pixelsOf(wheel)
      const strength = Math.max(Math.abs(y), Math.min(Math.abs(y), LARGEST_PINCH_DELTA) * PINCH_BOOST)
      extend('viewport.zoom', anchorScreen, (zooming) => {
        zooming.zoom = clampZoom(zooming.zoom * Math.exp(-Math.sign(y) * strength * ZOOM_PER_PIXEL))
      })
    },
    end,
    isActive: () => run !== null,
  })
}
