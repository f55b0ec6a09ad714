import type { Box } from '../document/geometry.ts'

export interface Scratch {
  readonly canvas: OffscreenCanvas
  readonly context: OffscreenCanvasRenderingContext2D
}

/** Canvases to put things together on, one inside the other. */
export interface ScratchPool {
  /** An empty canvas that holds the box; `draw` draws nowhere else. Its canvas is free again when `draw` returns. */
  readonly with: <Result>(box: Box, draw: (scratch: Scratch) => Result) => Result
}

export function createScratchPool(): ScratchPool {
  const free: Scratch[] = []

  return Object.freeze<ScratchPool>({
    with(box, draw) {
      const scratch = free.pop() ?? newScratch()
      const { canvas, context } = scratch
      if (canvas.width < box.x + box.width) canvas.width = box.x + box.width
      if (canvas.height < box.y + box.height) canvas.height = box.y + box.height
      context.save()
      context.beginPath()
      context.rect(box.x, box.y, box.width, box.height)
      context.clip()
      context.clearRect(box.x, box.y, box.width, box.height)
      try {
        return draw(scratch)
      } finally {
        context.restore()
        free.push(scratch)
      }
    },
  })
}

function newScratch(): Scratch {
  const canvas = new OffscreenCanvas(1, 1)
  return { canvas, context: canvas.getContext('2d')! }
}
