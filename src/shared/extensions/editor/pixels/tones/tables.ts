// Adjustments that change each channel, or each brightness, by a table.

import type { LevelsChannel, Point, ToneParameters } from '../../parameters/types.ts'
import { fromLinear, rgbaOf, toLinear } from '../colors.ts'
import type { PixelPass, Pixels } from '../loop.ts'
import { limited, toByte } from '../numbers.ts'
import { eachRow } from '../rows.ts'

/** By channel, what each value becomes. `change` works from 0 to 1. */
function tableOf(change: (value: number) => number): Uint8Array {
  // One entry for each of the 256 byte values, so a byte of the picture can serve as the index
  // without a check.
  return Uint8Array.from({ length: 256 }, (_, value) => toByte(change(value / 255) * 255))
}

/**
 * Each pixel depends on its own bytes alone, so the rows can run in any order. Alpha is copied as
 * it is.
 */
function channelPass(source: Pixels, output: Pixels, tables: readonly [Uint8Array, Uint8Array, Uint8Array]): PixelPass {
  const { data, width, height } = source
  const out = output.data
  const [reds, greens, blues] = tables
  return eachRow(height, (y) => {
    for (let at = y * width * 4, end = at + width * 4; at < end; at += 4) {
      out[at] = reds[data[at]!]!
      out[at + 1] = greens[data[at + 1]!]!
      out[at + 2] = blues[data[at + 2]!]!
      out[at + 3] = data[at + 3]!
    }
  })
}

/** In stops of light, as a camera counts. */
export function exposure(source: Pixels, output: Pixels, parameters: ToneParameters['exposure']): PixelPass[] {
  const { stops, offset, gamma } = parameters
  // Stops and offset work on linear light: one stop more doubles it, and the offset is added after
  // that. Limiting comes before the power, because a negative base with a fractional exponent
  // gives NaN.
  const table = tableOf((value) => fromLinear(limited(toLinear(value) * 2 ** stops + offset) ** (1 / gamma)))
  return [channelPass(source, output, [table, table, table])]
}

/**
 * The settings count from 0 to 255, the value from 0 to 1. With black 50, white 200, gamma 1 and
 * the full output range, byte 125 becomes (125 - 50) / 150 = 0.5. A gamma above 1 lifts the middle
 * and leaves both ends in place.
 */
const levelled =
  ({ black, white, gamma, outputBlack, outputWhite }: LevelsChannel) =>
  (value: number): number =>
    (outputBlack + (outputWhite - outputBlack) * limited((value * 255 - black) / (white - black)) ** (1 / gamma)) / 255

export function levels(source: Pixels, output: Pixels, { rgb, ...own }: ToneParameters['levels']): PixelPass[] {
  const all = levelled(rgb)
  const table = (channel: LevelsChannel) => {
    const one = levelled(channel)
    // The channel's own setting comes first, then the shared one. Both go into one table, so
    // nothing is rounded to a byte in between.
    return tableOf((value) => all(one(value)))
  }
  return [channelPass(source, output, [table(own.red), table(own.green), table(own.blue)])]
}

/**
 * A smooth curve through the points that never swings beyond them: between two points of the same height it is flat.
 * The editor draws the same curve.
 */
export function curveThrough(points: readonly Point[]): (x: number) => number {
  // Entry `index` is the slope from that point to the next, one fewer than there are points. The
  // points have to ascend in x, with no x twice.
  const slopes = points.slice(1).map(({ x, y }, index) => (y - points[index]!.y) / (x - points[index]!.x))
  const tangents = points.map((_, index) => {
    const [before, after] = [slopes[index - 1], slopes[index]]
    if (before === undefined || after === undefined) return before ?? after!
    // At a peak, a valley or beside a flat stretch the tangent lies level, which keeps the curve
    // from overshooting. It also keeps zero slopes out of the divisions below.
    if (before * after <= 0) return 0
    const [left, right] = [points[index]!.x - points[index - 1]!.x, points[index + 1]!.x - points[index]!.x]
    // A weighted harmonic mean, which leans to the flatter side: slopes 0.5 and 1.5 over equal
    // widths give 0.75, not 1.
    return (3 * (left + right)) / ((2 * right + left) / before + (right + 2 * left) / after)
  })
  return (x) => {
    let index = 0
    // Ends at the last stretch at the latest, so an x past the last point still has two points to
    // work with.
    while (index < points.length - 2 && x > points[index + 1]!.x) index++
    const [from, to] = [points[index]!, points[index + 1]!]
    const width = to.x - from.x
    const part = limited((x - from.x) / width)
    const rest = 1 - part
    return limited(
      from.y * (1 + 2 * part) * rest * rest +
        tangents[index]! * width * part * rest * rest +
        to.y * (3 - 2 * part) * part * part -
        tangents[index + 1]! * width * part * part * rest,
    )
  }
}

export function curves(source: Pixels, output: Pixels, { rgb, ...own }: ToneParameters['curves']): PixelPass[] {
  const all = curveThrough(rgb)
  const table = (points: readonly Point[]) => {
    const one = curveThrough(points)
    return tableOf((value) => all(one(value)))
  }
  return [channelPass(source, output, [table(own.red), table(own.green), table(own.blue)])]
}

/** Finer than the 256 values of a channel, so that a soft picture gets no steps. */
const SHADES = 1024

export function gradientMap(source: Pixels, output: Pixels, { stops }: ToneParameters['gradientMap']): PixelPass[] {
  const { data, width, height } = source
  const out = output.data
  const table = new Uint8Array(SHADES * 4)
  const colors = stops.map(({ color }) => rgbaOf(color))
  for (let shade = 0, index = 0; shade < SHADES; shade++) {
    const position = shade / (SHADES - 1)
    // The index only moves on, as the positions rise with the shade; the stops have to be in
    // order. Two inner stops at one place make a hard edge: with 0, 0.5, 0.5 and 1, shade 512
    // skips the empty stretch.
    while (index < stops.length - 2 && position > stops[index + 1]!.position) index++
    const [from, to] = [stops[index]!.position, stops[index + 1]!.position]
    const part = (position - from) / (to - from)
    for (const [channel, value] of colors[index]!.entries()) {
      table[shade * 4 + channel] = toByte(value + (colors[index + 1]![channel]! - value) * part)
    }
  }
  const scale = (SHADES - 1) / 255
  const pass = eachRow(height, (y) => {
    for (let at = y * width * 4, end = at + width * 4; at < end; at += 4) {
      const light = 0.299 * data[at]! + 0.587 * data[at + 1]! + 0.114 * data[at + 2]!
      // Rounded to the nearest shade, then times 4 for its four bytes: light 100 gives shade 401
      // and index 1604. Light 255 gives 1023, the last shade.
      const from = ((light * scale + 0.5) | 0) * 4
      out[at] = table[from]!
      out[at + 1] = table[from + 1]!
      out[at + 2] = table[from + 2]!
      // The gradient's alpha thins the picture's own. A byte array drops the fraction, so the
      // added 0.5 rounds: 200 with 200 gives 156.86 and is stored as 157.
      out[at + 3] = (data[at + 3]! * table[from + 3]!) / 255 + 0.5
    }
  })
  return [pass]
}
