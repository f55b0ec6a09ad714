// The drifting lights of a running generation and of a playing audio node.

import type { Point } from '#shared/canvas/types.ts'

export const GLOW_LIGHT_COUNT = 6
/** The side of the picture that a light is scaled from. */
export const GLOW_LIGHT_SIZE = 192

/** `x` and `y` are the light's centre within the card. */
export interface GlowLightTransform {
  x: number
  y: number
  width: number
  height: number
  alpha: number
  color: number
}

const CLOCK_SPEED = 1
const ALPHA_SCALE = 1.2
const COLORS = [0x4a7dff, 0xa56bff, 0x35c4d8, 0xf0a868] as const
/** `offset` is the starting place on the outline (0 to 1), `lap` the clock time of one round. */
const ORBITS = [
  { offset: 0.04, lap: 19, pulse: 0.12, size: 1.16, alpha: 0.46 },
  { offset: 0.3, lap: 23, pulse: 0.15, size: 1.04, alpha: 0.38 },
  { offset: 0.55, lap: 21, pulse: 0.1, size: 0.98, alpha: 0.32 },
  { offset: 0.8, lap: 26, pulse: 0.14, size: 0.86, alpha: 0.28 },
] as const

export const createGlowLightTransform = (): GlowLightTransform => ({
  x: 0,
  y: 0,
  width: 0,
  height: 0,
  alpha: 0,
  color: 0,
})

export const glowLightColor = (index: number): number => COLORS[index < 2 ? index : index - 2] ?? COLORS[0]

/** Clockwise at an even speed; phase 0 is the left end of the top edge. */
function pointOnOutline(phase: number, width: number, height: number, cornerRadius: number): Point {
  const radius = Math.min(cornerRadius, width / 2, height / 2)
  const [across, down, corner] = [width - 2 * radius, height - 2 * radius, (Math.PI / 2) * radius]
  let distance = (phase - Math.floor(phase)) * (2 * across + 2 * down + 4 * corner)
  let [x, y] = [radius, radius]
  for (let side = 0; ; side += 1) {
    const heading = (side * Math.PI) / 2
    const length = side % 2 === 0 ? across : down
    x += Math.cos(heading) * Math.min(distance, length)
    y += Math.sin(heading) * Math.min(distance, length)
    if (distance <= length + corner || side === 3) {
      const turn = heading + (distance > length && radius > 0 ? (distance - length) / radius : 0)
      return { x: x + radius * Math.sin(turn), y: y - radius * Math.cos(turn) }
    }
    distance -= length + corner
  }
}

const stretch = (along: number, across: number) => Math.min(1.45, Math.max(1, 0.9 * Math.sqrt(along / across)))

/** Writes the place, size, alpha and colour of one light. Lights 0 and 1 are ambient; the others circle the card. */
export function layoutAudioGlowLight(
  light: GlowLightTransform,
  index: number,
  clock: number,
  width: number,
  height: number,
  radius: number,
  settle: number,
  energy: number,
): void {
  const time = 6.2 + clock * CLOCK_SPEED
  const level = energy * ALPHA_SCALE
  const orbit = ORBITS[index - 2]
  light.color = glowLightColor(index)
  if (!orbit) {
    const first = index === 0
    light.x = width * (first ? 0.36 + 0.12 * Math.sin(0.19 * time) : 0.64 + 0.12 * Math.cos(0.14 * time))
    light.y = height * (first ? 0.42 + 0.16 * Math.cos(0.17 * time) : 0.64 + 0.16 * Math.sin(0.23 * time))
    light.width = width * (first ? 1.66 : 1.52)
    light.height = height * (first ? 1.72 : 1.66)
    light.alpha = level * (first ? 0.16 : 0.12)
    return
  }
  const { x, y } = pointOnOutline(orbit.offset + time / orbit.lap, width, height, radius)
  const restingAngle = 1.8 * (index - 2)
  const pull = settle * 0.58
  const pulse = 1 + Math.sin(0.6 * time + 2 * Math.PI * orbit.offset) * orbit.pulse * (1 - 0.6 * settle)
  const size = Math.min(width, height) * orbit.size * 1.3 * pulse * (1 - 0.18 * settle)
  light.x = x + (width * (0.5 + 0.16 * Math.cos(restingAngle)) - x) * pull
  light.y = y + (height * (0.5 + 0.15 * Math.sin(restingAngle)) - y) * pull
  light.width = size * stretch(width, height)
  light.height = size * stretch(height, width)
  light.alpha = level * orbit.alpha
}
