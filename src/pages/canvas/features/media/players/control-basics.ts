import type { KeyboardEvent } from 'react'
import { IGNORE_CANVAS_GESTURE } from '#pages/ui/class-names.ts'
import { keepInside } from '#pages/ui/events.ts'

const CONTROL_KEYS = /^(?: |Enter|Home|End|Arrow\w+)$/

/** Spread on a control: presses on it, and the keys that work it, are none of the canvas's. */
export const MEDIA_CONTROL = Object.freeze({
  ...IGNORE_CANVAS_GESTURE,
  'data-canvas-v3-media-control': 'true',
  onPointerDown: keepInside,
  onDoubleClick: keepInside,
  onKeyDown(event: KeyboardEvent): void {
    if (CONTROL_KEYS.test(event.key)) event.stopPropagation()
  },
})

/** "1:05", or "1:02:05" from an hour on. */
export function formatPlaybackTime(seconds: number): string {
  const whole = Math.max(0, Math.floor(seconds))
  const [hours, minutes] = [Math.floor(whole / 3600), Math.floor(whole / 60) % 60]
  const padded = (value: number) => String(value).padStart(2, '0')
  return `${hours > 0 ? `${hours}:${padded(minutes)}` : minutes}:${padded(whole % 60)}`
}
