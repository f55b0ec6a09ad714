import type { Box } from '#shared/extensions/editor/jobs.ts'
import type { MaskPixels } from '#shared/extensions/editor/pixels/loop.ts'

/** Marks that lie closer together are one area. */
const CELL = 32

/** The separate areas that a mask covers. */
export interface Areas {
  readonly boxes: readonly Box[]
  /** The number of the area that a pixel would belong to. */
  readonly numberAt: (x: number, y: number) => number
}

export function areasOf({ data, width, height }: MaskPixels): Areas {
  const [columns, rows] = [Math.ceil(width / CELL), Math.ceil(height / CELL)]
  /** By cell, the number of its area; 0 without a mark, and -1 as long as it has none. */
  const numbers = new Int32Array(columns * rows)
  for (let y = 0; y < height; y++) {
    const first = Math.floor(y / CELL) * columns
    for (let x = 0, pixel = y * width; x < width; x++, pixel++) {
      if (data[pixel]) numbers[first + Math.floor(x / CELL)] = -1
    }
  }
  const boxes: Box[] = []
  for (let start = 0; start < numbers.length; start++) {
    if (numbers[start] !== -1) continue
    numbers[start] = boxes.length + 1
    const cells = [start]
    let [left, top, right, bottom] = [columns, rows, 0, 0]
    // The list grows while it is read.
    for (const cell of cells) {
      const column = cell % columns
      const row = Math.floor(cell / columns)
      left = Math.min(left, column)
      top = Math.min(top, row)
      right = Math.max(right, column + 1)
      bottom = Math.max(bottom, row + 1)
      for (let y = Math.max(0, row - 1); y <= Math.min(rows - 1, row + 1); y++) {
        for (let x = Math.max(0, column - 1); x <= Math.min(columns - 1, column + 1); x++) {
          if (numbers[y * columns + x] !== -1) continue
          numbers[y * columns + x] = boxes.length + 1
          cells.push(y * columns + x)
        }
      }
    }
    const [x, y] = [left * CELL, top * CELL]
    boxes.push({ x, y, width: Math.min(width, right * CELL) - x, height: Math.min(height, bottom * CELL) - y })
  }
  return { boxes, numberAt: (x, y) => numbers[Math.floor(y / CELL) * columns + Math.floor(x / CELL)]! - 1 }
}
