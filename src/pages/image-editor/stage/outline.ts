import { maskValues } from '../document/masks.ts'
import type { Box } from '../document/geometry.ts'
import type { Mask } from '../document/types.ts'

const MOST_SAMPLES = 1_500_000

/** The edge of a selection as closed lines, for an SVG path in the document's pixels. */
export function selectionOutline(selection: Mask, box: Box): string {
  const step = Math.max(1, Math.ceil(Math.sqrt((box.width * box.height) / MOST_SAMPLES)))
  const [columns, rows] = [Math.ceil(box.width / step), Math.ceil(box.height / step)]
  const side = columns + 2
  // One empty sample all around, so that every line closes.
  const inside = new Uint8Array(side * (rows + 2))
  for (let row = 0; row < rows; row++) {
    const line = maskValues(selection, { x: box.x, y: box.y + row * step, width: box.width, height: 1 })
    for (let column = 0; column < columns; column++) inside[(row + 1) * side + column + 1] = line[column * step]! >> 7
  }
  return linesAround(inside, side)
    .map((line) => {
      const corners = line.map((corner) => {
        const x = box.x + Math.min(box.width, ((corner % side) - 1) * step)
        const y = box.y + Math.min(box.height, (Math.floor(corner / side) - 1) * step)
        return `${x} ${y}`
      })
      return `M${corners.join('L')}Z`
    })
    .join('')
}

/** Follows the edges with the inside at the right. A corner is the upper left one of the sample with its number. */
function linesAround(inside: Uint8Array, side: number): number[][] {
  const [right, down, left, up] = [1, side, -1, -side] as const
  /** From which corner in which direction; two edges may start where samples touch at a corner. */
  const edges = new Map<number, number[]>()
  const add = (corner: number, direction: number) => {
    const there = edges.get(corner)
    if (there) there.push(direction)
    else edges.set(corner, [direction])
  }
  for (let at = side; at < inside.length; at++) {
    if (inside[at] !== inside[at - side]) add(inside[at] ? at : at + 1, inside[at] ? right : left)
    if (inside[at] !== inside[at - 1]) add(inside[at] ? at + side : at, inside[at] ? up : down)
  }
  const lines: number[][] = []
  for (const [start, directions] of edges) {
    while (directions.length > 0) {
      const line: number[] = []
      let corner = start
      let heading = 0
      do {
        const choices = edges.get(corner)!
        const next = choices.pop()!
        if (next !== heading) line.push(corner)
        heading = next
        corner += next
      } while (corner !== start)
      lines.push(line)
    }
  }
  return lines
}
