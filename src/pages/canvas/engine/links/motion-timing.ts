import { clamp, finiteOr } from '#shared/kit/values.ts'
import type { MotionFade } from './edge-palette.ts'

export const PAINT_INTERVAL_MS = 1000 / 60
const PACING_TOLERANCE_MS = 2
const STALL_INTERVALS = 4

/** Paints keep a fixed cadence whatever the display's rate, skip missed slots and start afresh after a stall. */
export function pacePaint(timestamp: number, nextSlot: number): { readonly paint: boolean; readonly nextSlot: number } {
  const time = Math.max(0, finiteOr(timestamp, 0))
  const slot = Math.max(0, finiteOr(nextSlot, 0))
  if (slot > 0 && time + PACING_TOLERANCE_MS < slot) return { paint: false, nextSlot: slot }
  if (slot === 0 || time - slot > STALL_INTERVALS * PAINT_INTERVAL_MS) {
    return { paint: true, nextSlot: time + PAINT_INTERVAL_MS }
  }
  const passed = Math.floor((time + PACING_TOLERANCE_MS - slot) / PAINT_INTERVAL_MS) + 1
  return { paint: true, nextSlot: slot + passed * PAINT_INTERVAL_MS }
}

export interface MotionFader {
  readonly activity: (time: number) => void
  /** True when the opacity changed. */
  readonly update: (time: number, userInteracting: boolean, fade?: MotionFade) => boolean
  readonly getOpacity: () => number
}

/** Flow motion fades out while the view or nodes move, which also keeps those frames cheap. */
export function createMotionFader(): MotionFader {
  let opacity = 1
  let lastActivity = -Infinity
  let lastUpdate: number | null = null

  return Object.freeze<MotionFader>({
    activity: (time) => void (lastActivity = time),
    update(time, userInteracting, { fadeOutMs = 90, fadeInMs = 260, resumeDelayMs = 140 } = {}) {
      const elapsed = Math.max(0, time - (lastUpdate ?? time))
      const busy = userInteracting || time - lastActivity < resumeDelayMs
      const previous = opacity
      lastUpdate = time
      opacity = clamp(opacity + (busy ? -elapsed / Math.max(1, fadeOutMs) : elapsed / Math.max(1, fadeInMs)), 0, 1)
      return opacity !== previous
    },
    getOpacity: () => opacity,
  })
}
