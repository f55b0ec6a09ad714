/*
 * Converts colors between hex text and hue, saturation and value, and brings typed text into the
 * hex form. Both conversions meet in plain channel values from 0 to 255, and hexColor rounds and
 * clamps them on the way out. Grey has no hue of its own, so a trip through toHsv gives it hue 0.
 */
import { rgbaOf } from '#shared/extensions/editor/pixels/colors.ts'
import { clamp } from '#shared/kit/values.ts'

/** Hue from 0 to 360, the others from 0 to 1. */
export interface Hsv {
  readonly hue: number
  readonly saturation: number
  readonly value: number
}

const hexOf = (byte: number): string =>
  Math.round(clamp(byte, 0, 255))
    .toString(16)
    .padStart(2, '0')

export const hexColor = (red: number, green: number, blue: number): string =>
  `#${hexOf(red)}${hexOf(green)}${hexOf(blue)}`

export function toHsv(color: string): Hsv {
  const [red, green, blue] = rgbaOf(color)
  const most = Math.max(red, green, blue)
  const span = most - Math.min(red, green, blue)
  // Counted in sixths of the circle. Adding 6 before the remainder keeps reds that lean to blue
  // positive: 255, 0, 128 gives about 5.5, a hue near 330.
  const turn =
    span === 0
      ? 0
      : most === red
        ? ((green - blue) / span + 6) % 6
        : most === green
          ? (blue - red) / span + 2
          : (red - green) / span + 4
  return { hue: turn * 60, saturation: most === 0 ? 0 : span / most, value: most / 255 }
}

export function fromHsv({ hue, saturation, value }: Hsv): string {
  // At hue 120 with full saturation, offsets 5, 3 and 1 give places 1, 5 and 3, so only green
  // keeps its full value.
  const channel = (offset: number) => {
    const place = (offset + hue / 60) % 6
    return 255 * value * (1 - saturation * clamp(Math.min(place, 4 - place), 0, 1))
  }
  return hexColor(channel(5), channel(3), channel(1))
}

/** What a user may type: with or without the sign, three digits or six. Null for anything else. */
export function typedColor(text: string): string | null {
  const digits = text.trim().replace(/^#/, '').toLowerCase()
  if (/^[0-9a-f]{6}$/.test(digits)) return `#${digits}`
  return /^[0-9a-f]{3}$/.test(digits) ? `#${[...digits].map((digit) => digit + digit).join('')}` : null
}
