/*
 * Resizes a picture with one filter applied in two directions, across the columns and then down
 * the rows. The weights for both are worked out once, before the pass runs. Each source row is
 * narrowed to the output width when an output row first needs it and stays in a ring buffer, from
 * which the output rows are summed. This relies on the output rows being computed in ascending
 * order, since older source rows are overwritten and not narrowed again. A picture that already
 * has the wanted size is copied.
 */
import type { Size } from '../jobs.ts'
import type { PixelLoop, Pixels } from './loop.ts'
import { cubic, toByte } from './numbers.ts'
import { blankPixels, eachRow } from './rows.ts'

/** For each place along the output, the first source place that it sees, and the weights of that one and the next. */
interface Taps {
  readonly count: number
  readonly first: Int32Array
  readonly weights: Float64Array
}

/** Keeps fine detail without a false pattern: for making smaller. */
function lanczos(distance: number): number {
  const x = Math.abs(distance) * Math.PI
  // At the centre the formula would be 0 / 0; its limit there is 1.
  if (x < 1e-6) return 1
  return x < 3 * Math.PI ? (3 * Math.sin(x) * Math.sin(x / 3)) / (x * x) : 0
}

function tapsOf(from: number, to: number): Taps {
  const scale = from / to
  const spread = Math.max(1, scale)
  const kernel = scale > 1 ? lanczos : cubic
  // When shrinking, the kernel is stretched by the scale so that it covers the source pixels being
  // merged. From 100 to 50, the scale and spread are 2, the reach is 6 and the count 13.
  const reach = (scale > 1 ? 3 : 2) * spread
  const count = Math.min(from, Math.ceil(reach * 2) + 1)
  const first = new Int32Array(to)
  const weights = new Float64Array(to * count)
  for (let place = 0; place < to; place++) {
    const center = (place + 0.5) * scale - 0.5
    // Near an edge the window is pushed inwards instead of being cut, so each tap stays inside the
    // source and the loops need no bounds checks.
    const start = Math.max(0, Math.min(from - count, Math.ceil(center - reach)))
    first[place] = start
    let total = 0
    for (let tap = 0; tap < count; tap++) {
      const weight = kernel((start + tap - center) / spread)
      weights[place * count + tap] = weight
      total += weight
    }
    // Dividing by the total makes the weights add up to 1, so a flat area keeps its value, even
    // where the edge takes away part of the kernel.
    for (let tap = 0; tap < count; tap++) weights[place * count + tap]! /= total
  }
  return { count, first, weights }
}

export function resampleLoop({ data, width, height }: Pixels, size: Size): PixelLoop {
  const output = blankPixels(size)
  const out = output.data
  // Copying also keeps the colour of fully transparent pixels, which the filter below would leave
  // at zero.
  if (size.width === width && size.height === height) {
    const copy = (y: number) => out.set(data.subarray(y * width * 4, (y + 1) * width * 4), y * width * 4)
    return { output, passes: [eachRow(height, copy)] }
  }
  const across = tapsOf(width, size.width)
  const down = tapsOf(height, size.height)
  const length = size.width * 4
  /** The source rows in sight, already as wide as the output, the colours multiplied with their alpha. */
  const narrowed = new Float32Array(down.count * length)
  const source = new Float32Array(width * 4)
  const sum = new Float64Array(length)
  // The first source row that has not been narrowed yet; it only grows.
  let known = 0

  function narrow(y: number): void {
    for (let at = y * width * 4, to = 0; to < source.length; at += 4, to += 4) {
      const alpha = data[at + 3]!
      // Weighted by alpha, a transparent pixel's hidden colour does not count. Red 200 at alpha
      // 255 and red 0 at alpha 0, half each, give 25500 / 127.5 = 200, not 100.
      source[to] = data[at]! * alpha
      source[to + 1] = data[at + 1]! * alpha
      source[to + 2] = data[at + 2]! * alpha
      source[to + 3] = alpha
    }
    const { count, first, weights } = across
    // Any `down.count` rows in succession land in different slots, so a new row replaces only one
    // that has left the window.
    const start = (y % down.count) * length
    for (let x = 0, weightAt = 0; x < size.width; x++) {
      let [red, green, blue, alpha] = [0, 0, 0, 0]
      for (let at = first[x]! * 4, end = at + count * 4; at < end; at += 4) {
        const weight = weights[weightAt++]!
        red += source[at]! * weight
        green += source[at + 1]! * weight
        blue += source[at + 2]! * weight
        alpha += source[at + 3]! * weight
      }
      const to = start + x * 4
      narrowed[to] = red
      narrowed[to + 1] = green
      narrowed[to + 2] = blue
      narrowed[to + 3] = alpha
    }
  }

  function row(y: number): void {
    const start = down.first[y]!
    for (known = Math.max(known, start); known < start + down.count; known++) narrow(known)
    sum.fill(0)
    for (let tap = 0; tap < down.count; tap++) {
      const weight = down.weights[y * down.count + tap]!
      if (weight === 0) continue
      const line = ((start + tap) % down.count) * length
      for (let index = 0; index < length; index++) sum[index]! += narrowed[line + index]! * weight
    }
    for (let index = 0, to = y * length; index < length; index += 4, to += 4) {
      const alpha = sum[index + 3]!
      // Such an alpha would round to 0, and the kernels' negative weights can even push it below.
      // The pixel stays blank, and the divisions below never meet a zero.
      if (alpha < 0.5) continue
      out[to] = toByte(sum[index]! / alpha)
      out[to + 1] = toByte(sum[index + 1]! / alpha)
      out[to + 2] = toByte(sum[index + 2]! / alpha)
      out[to + 3] = toByte(alpha)
    }
  }
  return { output, passes: [eachRow(size.height, row)] }
}
