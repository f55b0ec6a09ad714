// The shape that a brush presses onto the picture.

import { decodeTip } from '#shared/extensions/editor/parameters/brushes.ts'
import type { BrushSettings, BrushTip } from '#shared/extensions/editor/parameters/types.ts'
import { clamp } from '#shared/kit/values.ts'

/** One byte a pixel, in a square. */
export interface Stamp {
  readonly side: number
  readonly alpha: Uint8Array
}

const STAR_POINTS = 5
const STAR_WAIST = 0.42

/** How far a point lies from the tip's middle; 1 is its edge. */
const DISTANCES: Record<Exclude<BrushTip['kind'], 'image'>, (x: number, y: number) => number> = {
  round: (x, y) => Math.hypot(x, y),
  square: (x, y) => Math.max(Math.abs(x), Math.abs(y)),
  diamond: (x, y) => Math.abs(x) + Math.abs(y),
  star(x, y) {
    const sector = Math.PI / STAR_POINTS
    // One half of a ray, its tip pointing up: everything else is its mirror image.
    const turned = Math.abs(((Math.atan2(x, -y) + sector * (2 * STAR_POINTS + 1)) % (2 * sector)) - sector)
    const radius = Math.hypot(x, y)
    const [tipX, tipY] = [1, 0]
    const [waistX, waistY] = [STAR_WAIST * Math.cos(sector), STAR_WAIST * Math.sin(sector)]
    const [edgeX, edgeY] = [waistX - tipX, waistY - tipY]
    const across = Math.cos(turned) * edgeY - Math.sin(turned) * edgeX
    return (radius * across) / (tipX * edgeY - tipY * edgeX)
  },
}

export function encodeAlpha(alpha: Uint8Array): string {
  let text = ''
  for (let from = 0; from < alpha.length; from += 4096)
    text += String.fromCharCode(...alpha.subarray(from, from + 4096))
  return btoa(text)
}

function sampled(
  { width, height }: { width: number; height: number },
  alpha: Uint8Array,
  x: number,
  y: number,
): number {
  const value = (column: number, row: number) =>
    column < 0 || row < 0 || column >= width || row >= height ? 0 : alpha[row * width + column]!
  const [left, top] = [Math.floor(x), Math.floor(y)]
  const [right, down] = [x - left, y - top]
  const upper = value(left, top) * (1 - right) + value(left + 1, top) * right
  const lower = value(left, top + 1) * (1 - right) + value(left + 1, top + 1) * right
  return upper * (1 - down) + lower * down
}

/** `size` is the tip's diameter in pixels; `x` and `y` shift its middle by a part of a pixel. */
export function stampOf({ tip, hardness, angle }: BrushSettings, size: number, x = 0, y = 0): Stamp {
  const radius = Math.max(0.5, size / 2)
  const reach = Math.ceil(tip.kind === 'round' ? radius + 1 : radius * Math.SQRT2 + 1)
  const side = reach * 2 + 1
  const alpha = new Uint8Array(side * side)
  const turn = (-angle * Math.PI) / 180
  const [cos, sin] = [Math.cos(turn), Math.sin(turn)]
  const image = tip.kind === 'image' ? decodeTip(tip.alpha) : null
  const distanceOf = tip.kind === 'image' ? null : DISTANCES[tip.kind]
  // The edge is at least a pixel wide, so that it has no steps.
  const soft = Math.max(1 / radius, 1 - hardness)
  const strength = Math.min(1, size)
  for (let row = 0; row < side; row++) {
    for (let column = 0; column < side; column++) {
      const [dx, dy] = [column - reach - x, row - reach - y]
      const [u, v] = [(dx * cos - dy * sin) / radius, (dx * sin + dy * cos) / radius]
      let value: number
      if (tip.kind === 'image') {
        const longest = Math.max(tip.width, tip.height) / 2
        value = sampled(tip, image!, u * longest + tip.width / 2 - 0.5, v * longest + tip.height / 2 - 0.5)
      } else {
        const inside = clamp((1 + 0.5 / radius - distanceOf!(u, v)) / soft, 0, 1)
        // A soft edge fades like a cloud, not like a cone.
        value = 255 * (hardness < 1 ? inside * inside * (3 - 2 * inside) : inside)
      }
      alpha[row * side + column] = Math.round(value * strength)
    }
  }
  return { side, alpha }
}
