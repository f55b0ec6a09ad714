/*
 * Turns one wheel event into the next scale and offset of a view, without keeping state of its
 * own. The event is consumed even when the scale is already at its limit.
 */
import { clamp } from '#shared/kit/values.ts'

/** `x` and `y` are the content's offset from the centre of its surface. */
export interface ViewTransform {
  readonly scale: number
  readonly x: number
  readonly y: number
}

export const PREVIEW_SCALE = Object.freeze({ min: 0.25, max: 8 })

type Wheel = Pick<WheelEvent, 'clientX' | 'clientY' | 'deltaY' | 'currentTarget' | 'preventDefault' | 'stopPropagation'>

/** The content point under the pointer stays under it. */
export function zoomViewAtPointer(event: Wheel, view: ViewTransform): ViewTransform {
  event.preventDefault()
  event.stopPropagation()
  // One event is one step, whatever the size of deltaY.
  const scale = clamp(view.scale * (event.deltaY > 0 ? 0.88 : 1.14), PREVIEW_SCALE.min, PREVIEW_SCALE.max)
  // At a limit the same object comes back, so a caller can tell by identity that nothing changed.
  if (scale === view.scale) return view
  const box = event.currentTarget instanceof Element ? event.currentTarget.getBoundingClientRect() : undefined
  const isLaidOut = box !== undefined && box.width > 0 && box.height > 0
  const pointerX = isLaidOut ? event.clientX - box.left - box.width / 2 : 0
  const pointerY = isLaidOut ? event.clientY - box.top - box.height / 2 : 0
  const ratio = scale / view.scale
  // With the pointer at 100, an offset of 20 and a scale going from 1 to 1.14, x becomes 100 - 80
  // * 1.14 = 8.8. The content point 80 is under the pointer before and after.
  return { scale, x: pointerX - (pointerX - view.x) * ratio, y: pointerY - (pointerY - view.y) * ratio }
}
