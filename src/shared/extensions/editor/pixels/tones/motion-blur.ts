import type { ToneParameters } from '../../parameters/types.ts'
import type { PixelPass, Pixels } from '../loop.ts'
import { cubicWeights, inside, toByte } from '../numbers.ts'
import { blankPixels, eachRow } from '../rows.ts'

export function motionBlur(
  source: Pixels,
  output: Pixels,
  { angle, distance }: ToneParameters['motionBlur'],
): PixelPass[] {
  const turn = (angle * Math.PI) / 180
  const [right, down] = [Math.cos(turn), Math.sin(turn)]
  if (Math.abs(right) >= Math.abs(down)) return blurLines(source, output, down / right, distance * Math.abs(right))
  // Along the rows memory is read several times as fast as down the columns.
  const flipped = blankPixels({ width: source.height, height: source.width })
  return [
    flipPass(source, flipped),
    ...blurLines(flipped, flipped, right / down, distance * Math.abs(down)),
    flipPass(flipped, output),
  ]
}

const BLOCK = 16

/** Exchanges rows and columns. */
function flipPass({ data, width, height }: Pixels, flipped: Pixels): PixelPass {
  return eachRow(Math.ceil(height / BLOCK), (block) => {
    const [top, end] = [block * BLOCK, Math.min(height, (block + 1) * BLOCK)]
    for (let x = 0; x < width; x++) {
      for (
        let y = top, at = (top * width + x) * 4, to = (x * height + top) * 4;
        y < end;
        y++, at += width * 4, to += 4
      ) {
        flipped.data[to] = data[at]!
        flipped.data[to + 1] = data[at + 1]!
        flipped.data[to + 2] = data[at + 2]!
        flipped.data[to + 3] = data[at + 3]!
      }
    }
  })
}

/**
 * Averages along parallel lines that fall by `slope` (at most 1) for each column. The picture is read along each line
 * once, averaged with running sums, and read back across the lines: the length of the blur costs nothing. The output
 * may be the source itself.
 */
function blurLines({ data, width, height }: Pixels, output: Pixels, slope: number, distance: number): PixelPass[] {
  const out = output.data
  const whole = Math.floor(distance / 2)
  const part = distance / 2 - whole

  /** By column, how far the line through the first pixel has fallen. */
  const shifts = Int32Array.from({ length: width }, (_, x) => Math.floor(slope * x + 1e-9))
  const weights = new Float32Array(width * 4)
  const backWeights = new Float32Array(width * 4)
  for (let x = 0; x < width; x++) {
    const rest = Math.max(0, slope * x - shifts[x]!)
    weights.set(cubicWeights(rest), x * 4)
    backWeights.set(cubicWeights(1 - rest), x * 4)
  }
  const fall = shifts[width - 1]!
  const firstLine = Math.min(0, -fall) - 1
  const lines = height + Math.abs(fall) + 1

  /** The lines' averages, colours multiplied with alpha, each below the pixel under which it runs. */
  const averages = new Uint16Array(width * (height + 1) * 4)
  const sums = new Float64Array((width + 1) * 4)
  const isInside = (y: number) => y >= -1 && y < height

  function averageLine(index: number): void {
    const line = firstLine + index
    let from = 0
    while (from < width && !isInside(line + shifts[from]!)) from++
    let end = from
    for (; end < width && isInside(line + shifts[end]!); end++) addPixel(line + shifts[end]!, end)
    for (let x = from; x < end; x++) {
      // Beyond the picture there is nothing to be averaged.
      const start = x - whole > from ? x - whole : from
      const stop = x + whole + 1 < end ? x + whole + 1 : end
      const before = start > from ? part : 0
      const after = stop < end ? part : 0
      const scale = 256 / (stop - start + before + after)
      const [left, right] = [start * 4, stop * 4]
      const [farLeft, farRight] = [before > 0 ? left - 4 : left, after > 0 ? right + 4 : right]
      const to = ((line + shifts[x]! + 1) * width + x) * 4
      for (let channel = 0; channel < 4; channel++) {
        const first = sums[left + channel]!
        const last = sums[right + channel]!
        const sum =
          last - first + (first - sums[farLeft + channel]!) * before + (sums[farRight + channel]! - last) * after
        const value = sum * scale + 0.5
        averages[to + channel] = value < 0 ? 0 : value > 65_535 ? 65_535 : value
      }
    }
  }

  /** Between the rows `y` and `y + 1`. */
  function addPixel(y: number, x: number): void {
    let red = 0
    let green = 0
    let blue = 0
    let alpha = 0
    for (let tap = 0; tap < 4; tap++) {
      const weight = weights[x * 4 + tap]!
      if (weight === 0) continue
      const at = (inside(y - 1 + tap, height) * width + x) * 4
      const own = data[at + 3]! * weight
      const share = own / 255
      red += data[at]! * share
      green += data[at + 1]! * share
      blue += data[at + 2]! * share
      alpha += own
    }
    const to = x * 4
    sums[to + 4] = sums[to]! + red
    sums[to + 5] = sums[to + 1]! + green
    sums[to + 6] = sums[to + 2]! + blue
    sums[to + 7] = sums[to + 3]! + alpha
  }

  function row(y: number): void {
    for (let x = 0, at = y * width * 4; x < width; x++, at += 4) {
      let red = 0
      let green = 0
      let blue = 0
      let alpha = 0
      for (let tap = 0; tap < 4; tap++) {
        const weight = backWeights[x * 4 + tap]!
        if (weight === 0) continue
        const from = (inside(y - 1 + tap, height + 1) * width + x) * 4
        red += averages[from]! * weight
        green += averages[from + 1]! * weight
        blue += averages[from + 2]! * weight
        alpha += averages[from + 3]! * weight
      }
      const scale = alpha < 128 ? 0 : 255 / alpha
      out[at] = toByte(red * scale)
      out[at + 1] = toByte(green * scale)
      out[at + 2] = toByte(blue * scale)
      out[at + 3] = toByte(alpha / 256)
    }
  }
  return [eachRow(lines, averageLine), eachRow(height, row)]
}
