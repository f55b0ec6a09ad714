/** Red, green, blue and alpha, from 0 to 255. */
export type Rgba = readonly [number, number, number, number]

/** Reads "#rrggbb" and "#rrggbbaa". */
export function rgbaOf(color: string): Rgba {
  const part = (at: number) => Number.parseInt(color.slice(at, at + 2), 16)
  return [part(1), part(3), part(5), color.length === 9 ? part(7) : 255]
}

/** How light a colour looks, from 0 to 255. */
export const lightOf = (red: number, green: number, blue: number): number => 0.299 * red + 0.587 * green + 0.114 * blue

/** From an sRGB value to the amount of light, both from 0 to 1. */
export const toLinear = (value: number): number => (value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4)
export const fromLinear = (light: number): number =>
  light <= 0.0031308 ? light * 12.92 : 1.055 * light ** (1 / 2.4) - 0.055
