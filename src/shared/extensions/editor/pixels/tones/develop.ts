// Develops a photograph. What is "bright" or "dark" is judged by the surroundings, found on a small copy that keeps
// edges: shadows can be lifted without losing their drawing, and no light rims appear around dark things.

import type { ToneParameters } from '../../parameters/types.ts'
import { fromLinear, lightOf, toLinear } from '../colors.ts'
import type { PixelPass, Pixels } from '../loop.ts'
import { limited, smooth, toByte } from '../numbers.ts'
import { eachRow } from '../rows.ts'
import { softenedOf, type Surroundings, surroundingsOf, type Tables } from './surroundings.ts'

type Develop = ToneParameters['photoDevelop']

/** The last places of the tables by brightness. */
const TONES = 4095
const REGIONS = 1023

/** A row of the picture while it is worked on, from 0 to 1. */
interface Line {
  readonly red: Float32Array
  readonly green: Float32Array
  readonly blue: Float32Array
  /** How light each pixel looks. */
  readonly light: Float32Array
  /** How light its surroundings are. */
  readonly base: Float32Array
  /** By how much it stands out from its closest neighbours. */
  readonly detail: Float32Array
}

export function photoDevelop(source: Pixels, output: Pixels, parameters: Develop): PixelPass[] {
  const { width, height } = source
  const { clarity, dehaze, highlights, shadows, texture, vibrance, saturation } = parameters
  const tables = lightTables(parameters)
  const tones = toneTable(parameters)
  const relight = relighting(parameters)
  const isLocal = clarity !== 0 || dehaze !== 0 || highlights !== 0 || shadows !== 0
  const surroundings = isLocal ? surroundingsOf(source, tables) : null
  const softened = texture === 0 ? null : softenedOf(source, tables)

  const values = () => new Float32Array(width)
  const line: Line = {
    red: values(),
    green: values(),
    blue: values(),
    light: values(),
    base: values(),
    detail: values(),
  }
  const [slopes, softs] = [values(), values()]

  function row(y: number): void {
    readLine(source, y, tables, line)
    const { light, base, detail } = line
    if (surroundings) {
      surroundings.brightness(y, slopes, base)
      for (let x = 0; x < width; x++) base[x]! += slopes[x]! * light[x]!
    } else base.set(light)
    if (softened) {
      softened.row(y, softs)
      for (let x = 0; x < width; x++) detail[x] = light[x]! - softs[x]!
    }
    if (surroundings && dehaze !== 0) {
      surroundings.haze(y, slopes, softs)
      for (let x = 0; x < width; x++) softs[x]! += slopes[x]! * light[x]!
      clearHaze(line, softs, surroundings.air, dehaze / 100)
    }
    if (surroundings || softened) relight(line)
    for (const channel of [line.red, line.green, line.blue]) {
      for (let x = 0; x < width; x++) channel[x] = tones[(limited(channel[x]!) * TONES + 0.5) | 0]!
    }
    if (vibrance !== 0 || saturation !== 0) saturate(line, parameters)
    writeLine(line, source, y, output)
  }
  return [...(surroundings?.passes ?? []), ...(softened?.passes ?? []), eachRow(height, row)]
}

function readLine({ data, width }: Pixels, y: number, [reds, greens, blues]: Tables, line: Line): void {
  const { red, green, blue, light } = line
  for (let x = 0, at = y * width * 4; x < width; x++, at += 4) {
    red[x] = reds[data[at]!]!
    green[x] = greens[data[at + 1]!]!
    blue[x] = blues[data[at + 2]!]!
    light[x] = lightOf(red[x]!, green[x]!, blue[x]!)
  }
}

function writeLine({ red, green, blue }: Line, { data, width }: Pixels, y: number, output: Pixels): void {
  const out = output.data
  for (let x = 0, at = y * width * 4; x < width; x++, at += 4) {
    out[at] = toByte(red[x]! * 255)
    out[at + 1] = toByte(green[x]! * 255)
    out[at + 2] = toByte(blue[x]! * 255)
    out[at + 3] = data[at + 3]!
  }
}

/** Through haze comes a part of a thing's light, and the rest is the air's. Below 0 there is more haze than before. */
function clearHaze(
  line: Line,
  haze: Float32Array,
  [airRed, airGreen, airBlue]: Surroundings['air'],
  amount: number,
): void {
  const { red, green, blue, light, base, detail } = line
  const air = lightOf(airRed, airGreen, airBlue)
  for (let x = 0; x < red.length; x++) {
    const depth = limited(haze[x]!)
    const clear = amount > 0 ? 1 / Math.max(0.25, 1 - 0.8 * amount * depth) : 1 + amount * (0.25 + 0.5 * depth)
    red[x] = airRed + (red[x]! - airRed) * clear
    green[x] = airGreen + (green[x]! - airGreen) * clear
    blue[x] = airBlue + (blue[x]! - airBlue) * clear
    light[x] = air + (light[x]! - air) * clear
    base[x] = air + (base[x]! - air) * clear
    detail[x]! *= clear
  }
}

/** Highlights and shadows change the surroundings, clarity what stands out from them, texture the finest drawing. */
function relighting(parameters: Develop): (line: Line) => void {
  const regions = regionTable(parameters)
  const clarity = (parameters.clarity / 100) * (parameters.clarity > 0 ? 1.6 : 0.8)
  const texture = (parameters.texture / 100) * (parameters.texture > 0 ? 1.8 : 0.9)
  return (line) => {
    const { light, base, detail } = line
    for (let x = 0; x < light.length; x++) {
      const place = limited(base[x]!)
      const fine = detail[x]!
      // Middle tones take most of it, so that neither black nor white is torn open.
      const relief = 1 + clarity * (0.35 + 2.6 * place * (1 - place))
      const region = base[x]! + regions[(place * REGIONS + 0.5) | 0]!
      // Not the edges of things, which stand out most: those would get rims.
      setLight(line, x, limited(region + (light[x]! - base[x]!) * relief + (texture * fine) / (1 + 60 * fine * fine)))
    }
  }
}

function setLight({ red, green, blue, light }: Line, x: number, wished: number): void {
  const own = light[x]!
  const more = wished - own
  // Brighter, three quarters by multiplying and the rest as white light: dark colours would become glaring.
  const factor = more > 0 ? Math.min(4, 1 + (0.75 * more) / Math.max(0.004, own)) : own > 0 ? wished / own : 0
  const white = more > 0 ? wished - own * factor : 0
  const newRed = red[x]! * factor + white
  const newGreen = green[x]! * factor + white
  const newBlue = blue[x]! * factor + white
  const most = Math.max(newRed, newGreen, newBlue)
  // A colour that would be too bright fades instead of changing its hue.
  const keep = most <= 1 ? 1 : wished >= 1 ? 0 : (1 - wished) / (most - wished)
  red[x] = wished + (newRed - wished) * keep
  green[x] = wished + (newGreen - wished) * keep
  blue[x] = wished + (newBlue - wished) * keep
}

/** Vibrance changes pale colours most, saturation all alike. */
function saturate({ red, green, blue }: Line, parameters: Develop): void {
  const vibrance = parameters.vibrance / 100
  const saturation = 1 + (parameters.saturation / 100) * (parameters.saturation > 0 ? 0.8 : 1)
  for (let x = 0; x < red.length; x++) {
    const light = lightOf(red[x]!, green[x]!, blue[x]!)
    const most = Math.max(red[x]!, green[x]!, blue[x]!)
    const least = Math.min(red[x]!, green[x]!, blue[x]!)
    const pale = 1 - (most - least) / Math.max(0.01, most)
    const factor = saturation * (1 + vibrance * (vibrance > 0 ? 1.2 * pale : 0.4 + 0.5 * pale))
    red[x] = light + (red[x]! - light) * factor
    green[x] = light + (green[x]! - light) * factor
    blue[x] = light + (blue[x]! - light) * factor
  }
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

/** Contrast, whites and blacks. */
function toneTable({ contrast, whites, blacks }: Develop): Float32Array {
  const amount = contrast / 100
  return Float32Array.from({ length: TONES + 1 }, (_, index) => {
    const value = index / TONES
    const curved = value * value * (3 - 2 * value)
    // Less contrast is the same curve the other way, which would be too steep at the ends: a line towards grey.
    let result = value + (amount > 0 ? (curved - value) * amount : (0.45 - value) * -amount * 0.35)
    result += (whites / 100) * 0.2 * smooth(0.3, 1, value)
    result += (blacks / 100) * 0.12 * smooth(0.6, 0, value)
    return limited(result)
  })
}

/** By the brightness of the surroundings, how much brighter they become. */
function regionTable({ highlights, shadows }: Develop): Float32Array {
  return Float32Array.from({ length: REGIONS + 1 }, (_, index) => {
    const base = index / REGIONS
    // Strongest at a quarter, and nothing at black, which stays black.
    const dark = 9.48 * base * (1 - base) ** 3
    const bright = base ** 3 * (1.6 - base)
    return (
      (shadows / 100) * dark * (shadows > 0 ? 0.15 : 0.11) +
      (highlights / 100) * bright * (highlights > 0 ? 0.16 : 0.25)
    )
  })
}
