import type { ToneParameters } from '../../parameters/types.ts'
import { toByte } from '../colors.ts'
import type { PixelPass, Pixels } from '../loop.ts'
import { eachRow } from '../rows.ts'

/**
 * Averages along parallel lines. The picture is read along each line once, averaged with running sums, and read back
 * across the lines: the length of the blur costs nothing.
 */
export function motionBlur(
  { data, width, height }: Pixels,
  output: Pixels,
  { angle, distance }: ToneParameters['motionBlur'],
): PixelPass[] {
  const turn = (angle * Math.PI) / 180
  const [right, down] = [Math.cos(turn), Math.sin(turn)]
  // Lines take one step along their longer direction, and up to one across it.
  const isFlat = Math.abs(right) >= Math.abs(down)
  const slope = isFlat ? down / right : right / down
  const [length, breadth] = isFlat ? [width, height] : [height, width]
  const [stepAlong, stepAcross] = isFlat ? [4, width * 4] : [width * 4, 4]
  const reach = (distance * Math.max(Math.abs(right), Math.abs(down))) / 2
  const whole = Math.floor(reach)
  const part = reach - whole

  /** By place along a line, how far the line through the first pixel has moved across. */
  const shifts = Int32Array.from({ length }, (_, along) => Math.floor(slope * along + 1e-9))
  const weights = new Float32Array(length * 4)
  const backWeights = new Float32Array(length * 4)
  for (let along = 0; along < length; along++) {
    const rest = Math.max(0, slope * along - shifts[along]!)
    cubicWeights(rest, weights, along * 4)
    cubicWeights(1 - rest, backWeights, along * 4)
  }
  const last = shifts[length - 1]!
  const firstLine = Math.min(0, -last) - 1
  const lines = breadth + Math.abs(last) + 1

  /** The lines' averages, colours multiplied with alpha, each at the pixel below which it runs. */
  const averages = new Uint16Array(length * (breadth + 1) * 4)
  const sums = new Float64Array((length + 1) * 4)

  function averageLine(index: number): void {
    const line = firstLine + index
    let from = 0
    while (from < length && !isInside(line + shifts[from]!)) from++
    let end = from
    for (; end < length && isInside(line + shifts[end]!); end++) addPixel(line + shifts[end]!, end)
    for (let along = from; along < end; along++) {
      const to = (along * (breadth + 1) + line + shifts[along]! + 1) * 4
      const start = Math.max(from, along - whole)
      const stop = Math.min(end, along + whole + 1)
      const before = start > from ? part : 0
      const after = stop < end ? part : 0
      const count = stop - start + before + after
      for (let channel = 0; channel < 4; channel++) {
        let sum = sums[stop * 4 + channel]! - sums[start * 4 + channel]!
        if (before > 0) sum += (sums[start * 4 + channel]! - sums[start * 4 - 4 + channel]!) * before
        if (after > 0) sum += (sums[stop * 4 + 4 + channel]! - sums[stop * 4 + channel]!) * after
        const value = (sum / count) * 256 + 0.5
        averages[to + channel] = value < 0 ? 0 : value > 65_535 ? 65_535 : value
      }
    }
  }

  const isInside = (across: number) => across >= -1 && across < breadth

  function addPixel(across: number, along: number): void {
    const start = along * stepAlong
    let [red, green, blue, alpha] = [0, 0, 0, 0]
    for (let tap = 0; tap < 4; tap++) {
      const weight = weights[along * 4 + tap]!
      if (weight === 0) continue
      const at = start + inside(across - 1 + tap, breadth) * stepAcross
      const share = (data[at + 3]! * weight) / 255
      red += data[at]! * share
      green += data[at + 1]! * share
      blue += data[at + 2]! * share
      alpha += data[at + 3]! * weight
    }
    const to = along * 4
    sums[to + 4] = sums[to]! + red
    sums[to + 5] = sums[to + 1]! + green
    sums[to + 6] = sums[to + 2]! + blue
    sums[to + 7] = sums[to + 3]! + alpha
  }

  function row(y: number): void {
    const out = output.data
    for (let x = 0, at = y * width * 4; x < width; x++, at += 4) {
      const [along, across] = isFlat ? [x, y] : [y, x]
      const start = along * (breadth + 1)
      let [red, green, blue, alpha] = [0, 0, 0, 0]
      for (let tap = 0; tap < 4; tap++) {
        const weight = backWeights[along * 4 + tap]!
        if (weight === 0) continue
        const from = (start + inside(across - 1 + tap, breadth + 1)) * 4
        red += averages[from]! * weight
        green += averages[from + 1]! * weight
        blue += averages[from + 2]! * weight
        alpha += averages[from + 3]! * weight
      }
      if (alpha < 128) continue
      const scale = 255 / alpha
      out[at] = toByte(red * scale)
      out[at + 1] = toByte(green * scale)
      out[at + 2] = toByte(blue * scale)
      out[at + 3] = toByte(alpha / 256)
    }
  }
  return [eachRow(lines, averageLine), eachRow(height, row)]
}

const inside = (place: number, length: number) => (place < 0 ? 0 : place >= length ? length - 1 : place)

/** For a place between the second and the third of four pixels. */
function cubicWeights(part: number, into: Float32Array, at: number): void {
  into[at] = ((2 - part) * part - 1) * part * 0.5
  into[at + 1] = (3 * part - 5) * part * part * 0.5 + 1
  into[at + 2] = ((4 - 3 * part) * part + 1) * part * 0.5
  into[at + 3] = (part - 1) * part * part * 0.5
}
