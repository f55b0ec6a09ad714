import type { MaskPixels } from '#shared/extensions/editor/pixels/loop.ts'
import { CERTAIN_BACKGROUND, CERTAIN_SUBJECT } from './marks.ts'

/** A part is a speck when it is smaller than this share of the largest. */
const SPECK = 0.05
/** And a hole when it is smaller than this share of the whole subject. */
const HOLE = 0.002

/** The subject without stray islands and pinholes. What a stroke of the user touches stays as it is. */
export function dropSpecks(subject: MaskPixels, marks: Uint8Array): Uint8Array {
  const cleared = subject.data.slice()
  const islands = partsOf(subject, 1, marks, CERTAIN_SUBJECT)
  const largest = islands.reduce((most, { cells }) => Math.max(most, cells.length), 0)
  for (const { cells, isMarked } of islands) {
    if (!isMarked && cells.length < largest * SPECK) for (const cell of cells) cleared[cell] = 0
  }
  const size = cleared.reduce((sum, value) => sum + value, 0)
  for (const { cells, isMarked } of partsOf({ ...subject, data: cleared }, 0, marks, CERTAIN_BACKGROUND)) {
    if (!isMarked && cells.length < size * HOLE) for (const cell of cells) cleared[cell] = 1
  }
  return cleared
}

interface Part {
  readonly cells: readonly number[]
  readonly isMarked: boolean
}

/** The connected parts whose cells have this value. */
function partsOf({ data, width, height }: MaskPixels, value: number, marks: Uint8Array, mark: number): Part[] {
  const seen = new Uint8Array(data.length)
  const parts: Part[] = []
  for (let start = 0; start < data.length; start++) {
    if (seen[start] || data[start] !== value) continue
    const cells = [start]
    let isMarked = false
    seen[start] = 1
    const visit = (cell: number) => {
      if (seen[cell] || data[cell] !== value) return
      seen[cell] = 1
      cells.push(cell)
    }
    // The list grows while it is read.
    for (const cell of cells) {
      const x = cell % width
      isMarked ||= marks[cell] === mark
      if (x > 0) visit(cell - 1)
      if (x < width - 1) visit(cell + 1)
      if (cell >= width) visit(cell - width)
      if (cell < width * (height - 1)) visit(cell + width)
    }
    parts.push({ cells, isMarked })
  }
  return parts
}
