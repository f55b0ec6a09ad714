// Develops a photograph. What is "bright" or "dark" is judged by the surroundings, found on a small copy that keeps
// edges: shadows can be lifted without losing their drawing, and no light rims appear around dark things.

import type { ToneParameters } from '../../parameters/types.ts'
import { fromLinear, lightOf, toLinear } from '../colors.ts'
import type { PixelPass, Pixels } from '../loop.ts'
import { limited, smooth, toByte } from '../numbers.ts'
import { eachRow } from '../rows.ts'
import { softenedOf, surroundingsOf, type Tables } from './surroundings.ts'

type Develop = ToneParameters['photoDevelop']

export function photoDevelop(source: Pixels, output: Pixels, parameters: Develop): PixelPass[] {
  const { data, width, height } = source
  const out = output.data
  const tables = lightTables(parameters)
  const [reds, greens, blues] = tables
  const tones = toneTable(parameters)
  const regions = regionTable(parameters)
  const clarity = parameters.clarity / 100
  const texture = parameters.texture / 100
  const vibrance = parameters.vibrance / 100
  const saturation = 1 + (parameters.saturation / 100) * (parameters.saturation > 0 ? 0.8 : 1)
  const dehaze = parameters.dehaze / 100

  const isLocal = clarity !== 0 || dehaze !== 0 || parameters.highlights !== 0 || parameters.shadows !== 0
  const surroundings = isLocal ? surroundingsOf(source, tables) : null
  const softened = texture === 0 ? null : softenedOf(source, tables)
  const line = () => new Float32Array(width)
  const [slopes, bases, hazeSlopes, hazeBases, softs] = [line(), line(), line(), line(), line()]

  function row(y: number): void {
    surroundings?.brightness(y, slopes, bases)
    if (dehaze !== 0) surroundings?.haze(y, hazeSlopes, hazeBases)
    softened?.row(y, softs)
    const [airRed, airGreen, airBlue] = (surroundings?.air ?? [1, 1, 1]) as [number, number, number]
    const air = lightOf(airRed, airGreen, airBlue)
    for (let x = 0, at = y * width * 4; x < width; x++, at += 4) {
      out[at + 3] = data[at + 3]!
      if (data[at + 3] === 0) continue
      let red = reds[data[at]!]!
      let green = greens[data[at + 1]!]!
      let blue = blues[data[at + 2]!]!
      let light = 0.299 * red + 0.587 * green + 0.114 * blue

      if (surroundings || softened) {
        let base = surroundings ? slopes[x]! * light + bases[x]! : light
        let detail = softened ? light - softs[x]! : 0
        if (dehaze !== 0) {
          // Through haze comes a part of a thing's light, and the rest is the air's.
          const haze = limited(hazeSlopes[x]! * light + hazeBases[x]!)
          const clear = dehaze > 0 ? 1 / Math.max(0.25, 1 - 0.8 * dehaze * haze) : 1 + dehaze * (0.25 + 0.5 * haze)
          red = airRed + (red - airRed) * clear
          green = airGreen + (green - airGreen) * clear
          blue = airBlue + (blue - airBlue) * clear
          base = air + (base - air) * clear
          light = air + (light - air) * clear
          detail *= clear
        }
        const place = limited(base)
        let wished = base + regions[(place * 1023 + 0.5) | 0]!
        // Middle tones take most of it, so that neither black nor white is torn open.
        wished += (light - base) * (1 + clarity * (clarity > 0 ? 1.6 : 0.8) * (0.35 + 2.6 * place * (1 - place)))
        // Fine drawing, not the edges of things: those would get rims.
        wished += (texture * (texture > 0 ? 1.8 : 0.9) * detail) / (1 + 60 * detail * detail)
        const ratio = limited(wished) / Math.max(0.004, light)
        if (ratio < 4) {
          red *= ratio
          green *= ratio
          blue *= ratio
        } else {
          // Nearly black: there is no colour to be multiplied.
          const more = limited(wished) - light * 4
          red = red * 4 + more
          green = green * 4 + more
          blue = blue * 4 + more
        }
        const most = red > green ? (red > blue ? red : blue) : green > blue ? green : blue
        if (most > 1) {
          // A colour that would be too bright fades instead of changing its hue.
          light = 0.299 * red + 0.587 * green + 0.114 * blue
          const keep = light >= 1 ? 0 : (1 - light) / (most - light)
          red = limited(light + (red - light) * keep)
          green = limited(light + (green - light) * keep)
          blue = limited(light + (blue - light) * keep)
        }
      }

      red = tones[(limited(red) * 4095 + 0.5) | 0]!
      green = tones[(limited(green) * 4095 + 0.5) | 0]!
      blue = tones[(limited(blue) * 4095 + 0.5) | 0]!
      if (vibrance !== 0 || saturation !== 1) {
        light = 0.299 * red + 0.587 * green + 0.114 * blue
        const most = red > green ? (red > blue ? red : blue) : green > blue ? green : blue
        const least = red < green ? (red < blue ? red : blue) : green < blue ? green : blue
        const pale = 1 - (most - least) / Math.max(0.01, most)
        const factor = saturation * (1 + vibrance * (vibrance > 0 ? 1.2 * pale : 0.4 + 0.5 * pale))
        red = light + (red - light) * factor
        green = light + (green - light) * factor
        blue = light + (blue - light) * factor
      }
      out[at] = toByte(red * 255)
      out[at + 1] = toByte(green * 255)
      out[at + 2] = toByte(blue * 255)
    }
  }
  return [...(surroundings?.passes ?? []), ...(softened?.passes ?? []), eachRow(height, row)]
}

/** White balance and exposure, in light. More exposure brightens without burning out what was white already. */
function lightTables({ temperature, tint, exposure }: Develop): Tables {
  const warm = temperature / 100
  const magenta = tint / 100
  const gains = [2 ** (0.6 * warm + 0.12 * magenta), 2 ** (-0.3 * magenta), 2 ** (-0.75 * warm + 0.12 * magenta)]
  // As bright as before.
  const light = lightOf(gains[0]!, gains[1]!, gains[2]!)
  const factor = 2 ** exposure
  const table = (gain: number) =>
    Float32Array.from({ length: 256 }, (_, value) => {
      const given = toLinear(value / 255) * (gain / light)
      const exposed = factor > 1 ? 1 - (1 - Math.min(1, given)) ** factor : given * factor
      return fromLinear(limited(exposed))
    })
  return [table(gains[0]!), table(gains[1]!), table(gains[2]!)]
}

/** Contrast, whites and blacks, in 4,096 steps. */
function toneTable({ contrast, whites, blacks }: Develop): Float32Array {
  const amount = contrast / 100
  return Float32Array.from({ length: 4096 }, (_, index) => {
    const value = index / 4095
    const curved = value * value * (3 - 2 * value)
    // Less contrast is the same curve the other way, which would be too steep at the ends: a line towards grey.
    let result = value + (amount > 0 ? (curved - value) * amount : (0.45 - value) * -amount * 0.35)
    result += (whites / 100) * 0.2 * smooth(0.3, 1, value)
    result += (blacks / 100) * 0.12 * smooth(0.6, 0, value)
    return limited(result)
  })
}

/** By the brightness of the surroundings, in 1,024 steps, how much brighter they become. */
function regionTable({ highlights, shadows }: Develop): Float32Array {
  return Float32Array.from({ length: 1024 }, (_, index) => {
    const base = index / 1023
    // Strongest at a quarter, and nothing at black, which stays black.
    const dark = 9.48 * base * (1 - base) ** 3
    const bright = base ** 3 * (1.6 - base)
    return (
      (shadows / 100) * dark * (shadows > 0 ? 0.17 : 0.11) +
      (highlights / 100) * bright * (highlights > 0 ? 0.16 : 0.25)
    )
  })
}
