import type { ToneParameters } from '../../parameters/types.ts'
import type { PixelPass, Pixels } from '../loop.ts'
import { toByte } from '../numbers.ts'
import { eachRow } from '../rows.ts'

/** Turns the hue, and stretches a colour's distance from the grey of its lightness. */
export function hueSaturation(
  { data, width, height }: Pixels,
  output: Pixels,
  { hue, saturation, lightness }: ToneParameters['hueSaturation'],
): PixelPass[] {
  const out = output.data
  const turn = (((hue / 60) % 6) + 6) % 6
  const amount = saturation / 100
  // At the upper end even a faint colour becomes pure, at the lower end everything is grey.
  const stretch = amount < 0 ? 1 + amount : 1 / Math.max(0.004, 1 - amount)
  const keep = 1 - Math.abs(lightness) / 100
  const light = lightness > 0 ? 255 * (1 - keep) : 0

  function row(y: number): void {
    for (let at = y * width * 4, end = at + width * 4; at < end; at += 4) {
      let red = data[at]!
      let green = data[at + 1]!
      let blue = data[at + 2]!
      out[at + 3] = data[at + 3]!
      const most = red > green ? (red > blue ? red : blue) : green > blue ? green : blue
      const least = red < green ? (red < blue ? red : blue) : green < blue ? green : blue
      const spread = most - least
      if (spread > 0) {
        const middle = (most + least) / 2
        if (turn !== 0) {
          // The six corners of the colour wheel, from red over yellow, green, cyan and blue to magenta.
          let place =
            most === red
              ? (green - blue) / spread
              : most === green
                ? 2 + (blue - red) / spread
                : 4 + (red - green) / spread
          place += turn
          if (place < 0) place += 6
          else if (place >= 6) place -= 6
          red = least + spread * share(place)
          green = least + spread * share(place < 2 ? place + 4 : place - 2)
          blue = least + spread * share(place < 4 ? place + 2 : place - 4)
        }
        // No further than to the pure colour of the same lightness.
        const room = (middle < 127.5 ? middle : 255 - middle) * 2
        const factor = spread * stretch > room ? room / spread : stretch
        red = middle + (red - middle) * factor
        green = middle + (green - middle) * factor
        blue = middle + (blue - middle) * factor
      }
      out[at] = toByte(red * keep + light)
      out[at + 1] = toByte(green * keep + light)
      out[at + 2] = toByte(blue * keep + light)
    }
  }
  return [eachRow(height, row)]
}

/** How much of red there is at a place of the wheel; the other channels are two corners further. */
const share = (place: number): number =>
  place <= 1 || place >= 5 ? 1 : place < 2 ? 2 - place : place <= 4 ? 0 : place - 4
