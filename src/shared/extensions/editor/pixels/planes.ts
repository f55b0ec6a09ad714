// Planes hold one number a pixel, of a picture or of a small copy of it, and can be blurred without steps.

import type { Size } from '../jobs.ts'
import type { PixelPass } from './loop.ts'
import { eachRow } from './rows.ts'

export interface Plane extends Size {
  readonly data: Float32Array
}

export const emptyPlane = ({ width, height }: Size): Plane => ({
  width,
  height,
  data: new Float32Array(width * height),
})

/** The size of a copy with one cell for each square of `factor` by `factor` pixels. */
export const reducedSize = ({ width, height }: Size, factor: number): Size => ({
  width: Math.ceil(width / factor),
  height: Math.ceil(height / factor),
})

/** By column of the picture, the cell that it falls into. */
export const cellsOf = (width: number, factor: number): Int32Array =>
  Int32Array.from({ length: width }, (_, x) => Math.floor(x / factor))

/** What is taken to lie outside a plane: nothing, or the same as at its edge. */
export type Surroundings = 'empty' | 'same'

/** Box blurs one after another, in place. */
export function blurPasses(
  planes: readonly Plane[],
  radii: readonly number[],
  surroundings: Surroundings,
): PixelPass[] {
  return radii
    .filter((radius) => radius > 0)
    .flatMap((radius) =>
      planes.flatMap((plane) => [blurAcross(plane, radius, surroundings), blurDown(plane, radius, surroundings)]),
    )
}

function blurAcross({ data, width, height }: Plane, radius: number, surroundings: Surroundings): PixelPass {
  const line = new Float64Array(width + radius * 2 + 1)
  const scale = 1 / (radius * 2 + 1)
  return eachRow(height, (y) => {
    const start = y * width
    for (let x = 0; x < width; x++) line[x + radius + 1] = data[start + x]!
    if (surroundings === 'same') {
      line.fill(data[start]!, 0, radius + 1)
      line.fill(data[start + width - 1]!, width + radius + 1)
    }
    let sum = 0
    for (let x = 0; x <= radius * 2; x++) sum += line[x]!
    for (let x = 0; x < width; x++) {
      sum += line[x + radius * 2 + 1]! - line[x]!
      data[start + x] = sum * scale
    }
  })
}

function blurDown({ data, width, height }: Plane, radius: number, surroundings: Surroundings): PixelPass {
  const isSame = surroundings === 'same'
  /** The rows that were overwritten but still have to leave the sums. */
  const kept = new Float32Array((radius + 1) * width)
  const sums = new Float64Array(width)
  const scale = 1 / (radius * 2 + 1)
  return eachRow(height, (y) => {
    if (y === 0) {
      if (isSame) for (let row = 0; row <= radius; row++) kept.set(data.subarray(0, width), row * width)
      for (let x = 0; x < width; x++) sums[x] = isSame ? data[x]! * (radius + 1) : 0
      for (let row = 0; row < radius; row++) {
        if (row >= height && !isSame) break
        const start = Math.min(row, height - 1) * width
        for (let x = 0; x < width; x++) sums[x]! += data[start + x]!
      }
    }
    const start = y * width
    // Its place still holds the row that lies just outside now.
    const own = (y % (radius + 1)) * width
    const isNextEmpty = y + radius >= height && !isSame
    const next = Math.min(height - 1, y + radius) * width
    for (let x = 0; x < width; x++) {
      const sum = sums[x]! - kept[own + x]! + (isNextEmpty ? 0 : data[next + x]!)
      kept[own + x] = data[start + x]!
      sums[x] = sum
      data[start + x] = sum * scale
    }
  })
}

/** The greatest or the least value within the radius, in place. */
export const extremePasses = (
  plane: Plane,
  radius: number,
  pick: (a: number, b: number) => number,
): readonly PixelPass[] => [extremeAcross(plane, radius, pick), extremeDown(plane, radius, pick)]

function extremeAcross({ data, width, height }: Plane, radius: number, pick: typeof Math.max): PixelPass {
  const line = new Float32Array(width)
  return eachRow(height, (y) => {
    line.set(data.subarray(y * width, (y + 1) * width))
    for (let x = 0; x < width; x++) {
      let value = line[x]!
      const end = Math.min(width - 1, x + radius)
      for (let near = Math.max(0, x - radius); near <= end; near++) value = pick(value, line[near]!)
      data[y * width + x] = value
    }
  })
}

function extremeDown({ data, width, height }: Plane, radius: number, pick: typeof Math.max): PixelPass {
  const kept = new Float32Array((radius + 1) * width)
  return eachRow(height, (y) => {
    const own = data.subarray(y * width, (y + 1) * width)
    kept.set(own, (y % (radius + 1)) * width)
    for (let row = Math.max(0, y - radius); row < y; row++) {
      const start = (row % (radius + 1)) * width
      for (let x = 0; x < width; x++) own[x] = pick(own[x]!, kept[start + x]!)
    }
    for (let row = y + 1; row <= Math.min(height - 1, y + radius); row++) {
      for (let x = 0; x < width; x++) own[x] = pick(own[x]!, data[row * width + x]!)
    }
  })
}

/** Reads small copies at the size of the picture, a row at a time, without visible cells. */
export interface Magnifier {
  readonly row: (plane: Plane, y: number, into: Float32Array) => void
}

export function magnifierOf({ width }: Size, small: Size, factor: number): Magnifier {
  const cells = new Int32Array(width)
  const parts = new Float32Array(width)
  for (let x = 0; x < width; x++) {
    const place = Math.max(0, Math.min(small.width - 1, (x + 0.5) / factor - 0.5))
    cells[x] = Math.min(Math.max(0, small.width - 2), Math.floor(place))
    parts[x] = place - cells[x]!
  }
  /** One cell more, so that the last has a neighbour. */
  const line = new Float32Array(small.width + 1)
  return {
    row({ data }, y, into) {
      const place = Math.max(0, Math.min(small.height - 1, (y + 0.5) / factor - 0.5))
      const upper = Math.floor(place)
      const lower = Math.min(small.height - 1, upper + 1)
      const part = place - upper
      for (let cell = 0; cell < small.width; cell++) {
        const from = data[upper * small.width + cell]!
        line[cell] = from + (data[lower * small.width + cell]! - from) * part
      }
      for (let x = 0; x < width; x++) {
        const from = line[cells[x]!]!
        into[x] = from + (line[cells[x]! + 1]! - from) * parts[x]!
      }
    },
  }
}
