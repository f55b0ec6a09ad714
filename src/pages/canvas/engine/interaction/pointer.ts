/*
 * Gathers the pointer helpers shared by canvas sessions: reading modifiers and targets, converting
 * client coordinates to root and world coordinates, and capturing a pointer. Most are stateless
 * functions on a small sample of the event. The exception is `latestPerFrame`, which holds one
 * waiting value and its scheduled turn, so that a burst of events leads to a single call before
 * the frame.
 */
import { screenToWorld } from '#shared/canvas/scene/viewport.ts'
import type { Point } from '#shared/canvas/types.ts'
import type { MeasuringHooks } from '#shared/measuring/hooks.ts'
import { CANVAS_ATTRIBUTES } from '../constants.ts'
import { containsPoint, type Camera } from '../frame/boxes.ts'
import type { FrameScheduler } from '../frame/frame-scheduler.ts'

/** As much of a pointer event as the sessions read. */
export type PointerSample = Pick<
  PointerEvent,
  'pointerId' | 'button' | 'clientX' | 'clientY' | 'shiftKey' | 'ctrlKey' | 'metaKey' | 'target'
>

export const PRIMARY_BUTTON = 0
export const MIDDLE_BUTTON = 1
export const SECONDARY_BUTTON = 2

const EXCLUDED_OVERLAYS = `[${CANVAS_ATTRIBUTES.ignoreGesture}], [${CANVAS_ATTRIBUTES.viewportDock}]`

export const hasModifier = ({ shiftKey, ctrlKey, metaKey }: PointerSample) => shiftKey || ctrlKey || metaKey

/**
 * Anything that is not an element, such as a text node, the window or null, gives null rather than
 * an error.
 */
export function closestWith(target: EventTarget | null | undefined, attribute: string): Element | null {
  return target instanceof Element ? target.closest(`[${attribute}]`) : null
}

export function closestValue(target: EventTarget | null | undefined, attribute: string): string {
  return closestWith(target, attribute)?.getAttribute(attribute) ?? ''
}

/** Toolbars, menus and editors over the canvas keep their input to themselves. */
export function isExcludedOverlay(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest(EXCLUDED_OVERLAYS) !== null
}

export type ClientPoint = Pick<PointerSample, 'clientX' | 'clientY'>

/**
 * Client coordinates become coordinates in the box: clientX 150 in a box whose left edge is at 100
 * gives 50.
 */
export function localPoint({ clientX, clientY }: ClientPoint, box: Pick<DOMRect, 'left' | 'top'>): Point {
  return { x: clientX - box.left, y: clientY - box.top }
}

/**
 * In screen pixels; callers divide by the zoom to get world units.
 */
export function offsetFrom(press: ClientPoint, { clientX, clientY }: ClientPoint): Point {
  return { x: clientX - press.clientX, y: clientY - press.clientY }
}

/** Null while the pointer is outside the root. */
export function worldPointOver(root: HTMLElement, pointer: ClientPoint, camera: Camera): Point | null {
  // Measured on each call, so scrolling or resizing the page between calls does not shift the
  // result.
  const box = root.getBoundingClientRect()
  const point = localPoint(pointer, box)
  return containsPoint({ minX: 0, minY: 0, maxX: box.width, maxY: box.height }, point)
    ? screenToWorld(point, camera)
    : null
}

/**
 * The DOM throws for a pointer id that is no longer active, for instance after a touch was lifted.
 * Cleanup calls this without knowing, so that case must not stop it.
 */
export function setPointerCaptured(root: HTMLElement, pointerId: number, captured: boolean): void {
  try {
    if (captured) root.setPointerCapture(pointerId)
    else root.releasePointerCapture(pointerId)
  } catch {
    // The pointer has gone already.
  }
}

export interface FrameTurnNeeds {
  readonly scheduleBeforeFrame: FrameScheduler['scheduleBeforeFrame']
  readonly performanceInstrumentation?: Pick<MeasuringHooks, 'onFrameTurn'>
}

/** Of several events within one frame only the latest is handled, ahead of that frame's drawing. */
export function latestPerFrame<Value>(
  { scheduleBeforeFrame, performanceInstrumentation: measure }: FrameTurnNeeds,
  handle: (value: Value) => void,
) {
  let pending: { value: Value; readonly cancel: () => void } | null = null

  // Empties the slot before anything else runs and cancels the scheduled turn, so a flush by hand
  // is not followed by a second one in the frame. With nothing waiting it reports nothing to the
  // measuring hook.
  function take(step: 'flush' | 'drop') {
    const taken = pending
    pending = null
    taken?.cancel()
    if (taken) measure?.onFrameTurn?.(step)
    return taken
  }

  function flush(): void {
    const due = take('flush')
    // The slot is already free here, so a push from inside `handle` schedules a turn of its own.
    if (due) handle(due.value)
  }

  function push(value: Value): void {
    // Replaces the value but keeps the turn: pushing A, B and C before the frame schedules once
    // and handles C.
    if (pending) pending.value = value
    else {
      pending = { value, cancel: scheduleBeforeFrame(flush) }
      measure?.onFrameTurn?.('request')
    }
  }

  // `flush` handles the waiting value now, for callers that cannot wait for the frame; `drop`
  // discards it unhandled.
  return Object.freeze({ push, flush, drop: () => void take('drop') })
}
