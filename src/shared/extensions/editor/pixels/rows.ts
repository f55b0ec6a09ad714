import type { Size } from '../jobs.ts'
import type { PixelPass, Pixels } from './loop.ts'

export const blankPixels = ({ width, height }: Size): Pixels => ({
  width,
  height,
  data: new Uint8Array(width * height * 4),
})

export const eachRow = (height: number, row: (y: number) => void): PixelPass => ({
  height,
  rows(from, to) {
    for (let y = from; y < to; y++) row(y)
  },
})

/** Work on something small, which takes no longer than a band does. */
export const oneStep = (work: () => void): PixelPass => ({ height: 1, rows: work })
