import type { ToneParameters } from '../../parameters/types.ts'
import { shadowRadii } from '../../parameters/shadow.ts'
import { lightOf } from '../colors.ts'
import type { PixelPass, Pixels } from '../loop.ts'
import { blurPasses, cellsOf, emptyPlane, magnifierOf, reducedSize } from '../planes.ts'
import { eachRow } from '../rows.ts'
import { scatter } from './chance.ts'

/** How far above the threshold, from 0 to 1, light glows fully. */
const KNEE = 0.2

/** What is bright shines over its surroundings, also where the layer was transparent. */
export function glow(source: Pixels, output: Pixels, parameters: ToneParameters['glow']): PixelPass[] {
  const { threshold, radius, strength } = parameters
  const { data, width, height } = source
  const out = output.data
  // The copy is blurred so much that its cells cannot be seen. Without a radius it is the picture itself.
  const factor = radius === 0 ? 1 : Math.max(2, Math.floor(radius / 8))
  const size = reducedSize(source, factor)
  const planes = [emptyPlane(size), emptyPlane(size), emptyPlane(size)] as const
  const [reds, greens, blues] = planes
  const magnifier = magnifierOf(source, size, factor)
  const cells = cellsOf(width, factor)
  const line = () => new Float32Array(width)
  const [redLine, greenLine, blueLine] = [line(), line(), line()]

  const collect = eachRow(size.height, (row) => {
    for (let y = row * factor; y < Math.min(height, (row + 1) * factor); y++) {
      for (let x = 0, at = y * width * 4; x < width; x++, at += 4) {
        const [red, green, blue] = [data[at]!, data[at + 1]!, data[at + 2]!]
        const above = (lightOf(red, green, blue) / 255 - threshold) / KNEE
        if (above <= 0) continue
        const share = ((above >= 1 ? 1 : above * above * (3 - 2 * above)) * data[at + 3]!) / (factor * factor * 65_025)
        const cell = row * size.width + cells[x]!
        reds.data[cell]! += red * share
        greens.data[cell]! += green * share
        blues.data[cell]! += blue * share
      }
    }
  })

  const shine = eachRow(height, (y) => {
    magnifier.row(reds, y, redLine)
    magnifier.row(greens, y, greenLine)
    magnifier.row(blues, y, blueLine)
    for (let x = 0, at = y * width * 4; x < width; x++, at += 4) {
      // Never quite full, however strong: the glow keeps its shape and its colour.
      const red = 1 - Math.exp(-strength * redLine[x]!)
      const green = 1 - Math.exp(-strength * greenLine[x]!)
      const blue = 1 - Math.exp(-strength * blueLine[x]!)
      const most = red > green ? (red > blue ? red : blue) : green > blue ? green : blue
      if (most < 0.0005) {
        for (let channel = 0; channel < 4; channel++) out[at + channel] = data[at + channel]!
        continue
      }
      const alpha = data[at + 3]! / 255
      const alphaOut = alpha + most * (1 - alpha)
      // Rounded up or down by chance, a soft slope shows no steps.
      const rounding = scatter(x, y)
      const scale = alpha / alphaOut
      out[at] = Math.min(255, data[at]! * scale * (1 - red) + (red * 255) / alphaOut + rounding)
      out[at + 1] = Math.min(255, data[at + 1]! * scale * (1 - green) + (green * 255) / alphaOut + rounding)
      out[at + 2] = Math.min(255, data[at + 2]! * scale * (1 - blue) + (blue * 255) / alphaOut + rounding)
      out[at + 3] = Math.min(255, alphaOut * 255 + (alpha === 1 ? 0.5 : rounding))
    }
  })
  const radii = shadowRadii(radius / factor)
  return [collect, ...(radius === 0 ? [] : blurPasses(planes, radii, 'same')), shine]
}
