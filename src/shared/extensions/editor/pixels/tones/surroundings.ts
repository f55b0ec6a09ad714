import { lightOf } from '../colors.ts'
import type { PixelPass, Pixels } from '../loop.ts'
import { blurPasses, cellsOf, emptyPlane, extremePasses, magnifierOf, type Plane, reducedSize } from '../planes.ts'
import { eachRow, oneStep } from '../rows.ts'

/** By channel, the value from 0 to 1 that a byte stands for. */
export type Tables = readonly [Float32Array, Float32Array, Float32Array]

/** The copy has about this many cells along its longer side. */
const CELLS = 400
const REACH = 9
/** Differences in brightness whose square is well above this count as edges. */
const EDGE = 0.006
/** The share of the picture that is taken for bare haze. */
const AIR = 0.005
const LEAST_WEIGHT = 1e-4

const valueAt = ({ data }: Plane, cell: number): number => data[cell]!

/**
 * For every pixel the brightness of its surroundings, as a slope and a base over its own brightness: that way edges of
 * the picture stay edges, however small the copy. The haze is given likewise.
 */
export interface Surroundings {
  readonly passes: readonly PixelPass[]
  readonly brightness: (y: number, slopes: Float32Array, bases: Float32Array) => void
  readonly haze: (y: number, slopes: Float32Array, bases: Float32Array) => void
  /** The colour of the haziest part, known after the passes. */
  readonly air: readonly [number, number, number]
}

export function surroundingsOf(source: Pixels, [reds, greens, blues]: Tables): Surroundings {
  const { data, width, height } = source
  const factor = Math.max(1, Math.round(Math.max(width, height) / CELLS))
  /** Some of a large cell's pixels say enough. */
  const step = Math.max(1, Math.floor(factor / 4))
  const size = reducedSize(source, factor)
  const plane = () => emptyPlane(size)
  const [weights, lights, squares, haze, products] = [plane(), plane(), plane(), plane(), plane()]
  const magnifier = magnifierOf(source, size, factor)
  const air: [number, number, number] = [0, 0, 0]

  const collect = eachRow(size.height, (row) => {
    for (let cell = 0; cell < size.width; cell++) {
      let [weight, light, least, count] = [0, 0, 1, 0]
      for (let y = row * factor; y < Math.min(height, (row + 1) * factor); y += step) {
        const end = Math.min(width, (cell + 1) * factor)
        for (let x = cell * factor; x < end; x += step) {
          const at = (y * width + x) * 4
          const alpha = data[at + 3]!
          const red = reds[data[at]!]!
          const green = greens[data[at + 1]!]!
          const blue = blues[data[at + 2]!]!
          count++
          if (alpha === 0) continue
          weight += alpha
          light += alpha * lightOf(red, green, blue)
          least = Math.min(least, red, green, blue)
        }
      }
      const index = row * size.width + cell
      weights.data[index] = weight / count / 255
      lights.data[index] = light / count / 255
      haze.data[index] = weight === 0 ? 0 : least
    }
  })

  /** Weighted with how much there is in a cell, so that nothing is darkened by transparent surroundings. */
  const prepare = oneStep(() => {
    findAir()
    for (let cell = 0; cell < weights.data.length; cell++) {
      const light = valueAt(lights, cell)
      const mean = light / Math.max(LEAST_WEIGHT, valueAt(weights, cell))
      squares.data[cell] = light * mean
      products.data[cell] = light * valueAt(haze, cell)
      haze.data[cell]! *= valueAt(weights, cell)
    }
  })

  function findAir(): void {
    const counts = new Uint32Array(256)
    for (const value of haze.data) counts[(value * 255) | 0]!++
    let threshold = 255
    for (let above = counts[255]!; above < haze.data.length * AIR && threshold > 0; above += counts[threshold]!)
      threshold--
    let found = 0
    for (let cell = 0; cell < haze.data.length; cell++) {
      if (((valueAt(haze, cell) * 255) | 0) < threshold || valueAt(weights, cell) === 0) continue
      const x = Math.min(width - 1, (cell % size.width) * factor + (factor >> 1))
      const y = Math.min(height - 1, Math.floor(cell / size.width) * factor + (factor >> 1))
      const at = (y * width + x) * 4
      air[0] += reds[data[at]!]!
      air[1] += greens[data[at + 1]!]!
      air[2] += blues[data[at + 2]!]!
      found++
    }
    for (let channel = 0; channel < 3; channel++) air[channel] = found === 0 ? 1 : air[channel]! / found
  }

  /** Leaves the slopes and bases of the brightness in `squares` and `lights`, those of the haze in `products` and `haze`. */
  const fit = oneStep(() => {
    for (let cell = 0; cell < weights.data.length; cell++) {
      const weight = Math.max(LEAST_WEIGHT, valueAt(weights, cell))
      const mean = valueAt(lights, cell) / weight
      const spread = Math.max(0, valueAt(squares, cell) / weight - mean * mean)
      const slope = spread / (spread + EDGE)
      const hazeMean = valueAt(haze, cell) / weight
      const hazeSlope = (valueAt(products, cell) / weight - mean * hazeMean) / (spread + EDGE / 4)
      squares.data[cell] = slope
      lights.data[cell] = mean * (1 - slope)
      products.data[cell] = hazeSlope
      haze.data[cell] = hazeMean - hazeSlope * mean
    }
  })

  const all = [lights, squares, haze, products]
  return {
    passes: [
      collect,
      ...extremePasses(haze, 2, Math.min),
      prepare,
      ...blurPasses([weights, ...all], [REACH], 'same'),
      fit,
      ...blurPasses(all, [REACH], 'same'),
    ],
    brightness(y, slopes, bases) {
      magnifier.row(squares, y, slopes)
      magnifier.row(lights, y, bases)
    },
    haze(y, slopes, bases) {
      magnifier.row(products, y, slopes)
      magnifier.row(haze, y, bases)
    },
    air,
  }
}

/** The brightness without fine drawing. */
export interface Softened {
  readonly passes: readonly PixelPass[]
  readonly row: (y: number, lights: Float32Array) => void
}

/** The longer side in steps of the filter: the same texture is found in a copy of another size. */
const FINE_CELLS = 1024

export function softenedOf(source: Pixels, [reds, greens, blues]: Tables): Softened {
  const { data, width, height } = source
  const factor = Math.max(1, Math.round(Math.max(width, height) / FINE_CELLS))
  const size = reducedSize(source, factor)
  const [lights, weights] = [emptyPlane(size), emptyPlane(size)]
  const magnifier = magnifierOf(source, size, factor)
  const cells = cellsOf(width, factor)
  const counts = new Float32Array(width)

  // A small copy has its texture in fewer pixels.
  const radii = Math.max(width, height) < FINE_CELLS * 0.75 ? [1] : [1, 1]

  const collect = eachRow(size.height, (row) => {
    const start = row * size.width
    for (let y = row * factor; y < Math.min(height, (row + 1) * factor); y++) {
      for (let x = 0, at = y * width * 4; x < width; x++, at += 4) {
        const alpha = data[at + 3]!
        const cell = start + cells[x]!
        lights.data[cell]! += alpha * lightOf(reds[data[at]!]!, greens[data[at + 1]!]!, blues[data[at + 2]!]!)
        weights.data[cell]! += alpha
      }
    }
  })
  return {
    passes: [collect, ...blurPasses([lights, weights], radii, 'same')],
    row(y, into) {
      magnifier.row(lights, y, into)
      magnifier.row(weights, y, counts)
      for (let x = 0; x < width; x++) into[x]! /= Math.max(LEAST_WEIGHT, counts[x]!)
    },
  }
}
