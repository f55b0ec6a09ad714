// What the application does in processes of its own, done roughly: enough to see how the editor's tools go on with it.

import type { FormatRequest } from '#shared/extensions/editor/formats.ts'
import type { Box, ImageEditorJob } from '#shared/extensions/editor/jobs.ts'
import type { PixelLoop } from '#shared/extensions/editor/pixels/loop.ts'

/** Cuts an ellipse out, fills a spot with the colour beside it, prints without strong colours. */
export function roughly({ operation, width, height, parameters, inputs }: ImageEditorJob): PixelLoop | null {
  // The bytes are changed in place: each operation below writes into this array, and `output`
  // hands the same array on.
  const data = new Uint8Array(inputs.pixels)
  const output = { width, height, data }
  // One pass over all rows, where `from` is included and `to` is not. `paint` gets the number of
  // the pixel, not of the byte, so reading or writing takes `at * 4`.
  const loop = (paint: (x: number, y: number, at: number) => void): PixelLoop => {
    const rows = (from: number, to: number) => {
      for (let y = from; y < to; y++) for (let x = 0; x < width; x++) paint(x, y, y * width + x)
    }
    return { output, passes: [{ height, rows }] }
  }
  if (operation === 'cutout') {
    const { box } = parameters as { readonly box: Box }
    const marks = (inputs as { readonly marks: ArrayBuffer | null }).marks
    const marked = marks ? new Uint8Array(marks) : null
    return loop((x, y, at) => {
      // Measured in widths and heights of the box from its centre, and squared, so the ellipse
      // touches the sides at 0.5 ** 2 = 0.25. With x = 10 and width = 100, column 60 gives 0 and
      // is kept on the middle row, while column 10 gives 0.25 and is already cleared.
      const distance = ((x - box.x) / box.width - 0.5) ** 2 + ((y - box.y) / box.height - 0.5) ** 2
      // Without marks every pixel counts as 0 and the ellipse decides. A mark of 1 keeps the pixel
      // wherever it lies, another mark above 0 clears it.
      const mark = marked?.[at] ?? 0
      data[at * 4 + 3] = mark === 1 || (mark === 0 && distance < 0.25) ? 255 : 0
    })
  }
  if (operation === 'heal') {
    const mask = new Uint8Array((inputs as { readonly mask: ArrayBuffer }).mask)
    return loop((x, _y, at) => {
      // Goes from left to right, so a pixel copies a neighbour that is already filled: with
      // columns 5 to 7 masked, all three take the colour of column 4. Column 0 is left out because
      // the pixel before it in memory ends the row above.
      if (mask[at] && x > 0) data.copyWithin(at * 4, at * 4 - 4, at * 4)
    })
  }
  if (operation !== 'proof') return null
  return loop((_x, _y, at) => {
    const pixel = data.subarray(at * 4, at * 4 + 3)
    // Taken before the loop, which overwrites the channels that it is made of.
    const grey = (pixel[0]! + pixel[1]! + pixel[2]!) / 3
    // Moves each channel 40% towards the grey, then presses 0 to 255 into 20 to 244: black becomes
    // 20, white 20 + 255 * 0.88 = 244.4, stored as 244.
    for (let channel = 0; channel < 3; channel++) pixel[channel] = 20 + (pixel[channel]! * 0.6 + grey * 0.4) * 0.88
  })
}

/**
 * In points, 72 to the inch.
 */
const A4 = { width: 595, height: 842 }

/**
 * All measures are shares of the page, so any size shows the same picture. The ground is not
 * filled and stays transparent.
 */
function page(width: number, height: number): ArrayBuffer {
  const context = new OffscreenCanvas(width, height).getContext('2d')!
  context.font = `${width / 8}px sans-serif`
  context.fillText('页面', width * 0.1, height * 0.2)
  context.fillRect(width * 0.1, height * 0.3, width * 0.8, height * 0.01)
  return context.getImageData(0, 0, width, height).data.buffer
}

/** Every page has the same content, every layered file one layer with an effect. */
export function convertRoughly(request: FormatRequest): unknown {
  switch (request.operation) {
    case 'pdf-inspect':
      return { pages: [A4, A4, { width: 842, height: 595 }] }
    case 'pdf-split':
      return { bytes: request.bytes }
    case 'pdf-render': {
      const { width, height } = request
      return { width, height, bytes: page(width, height) }
    }
    case 'psd-read': {
      const size = { left: 0, top: 0, width: 400, height: 300 }
      const look = { opacity: 1, visible: true, locked: false, clipping: false, blend: 'source-over', mask: null }
      const layer = { name: '标题', ...look, ...size, children: null, pixels: page(400, 300) }
      return { width: 400, height: 300, dpi: 72, layers: [layer], composite: page(400, 300), simplified: ['标题'] }
    }
    default:
      return null
  }
}
