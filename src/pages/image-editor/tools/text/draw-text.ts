// Texts as pixels. The field in which they are typed is laid out by the same rules, so nothing moves when it closes.

import { MAX_PIXELS, MAX_SIDE } from '#shared/extensions/editor/parameters/rules.ts'
import { clamp } from '#shared/kit/values.ts'
import { rgbaOf } from '#shared/extensions/editor/pixels/colors.ts'
import { emptyRaster, TILE, writingRaster } from '../../document/raster.ts'
import type { Raster, Size, TextSettings } from '../../document/types.ts'

const GENERIC = ['sans-serif', 'serif', 'monospace']
/** Room around the lines, in multiples of the size: letters reach beyond their own boxes. */
const MARGIN = 0.5
/** A letter that differs more from the chosen colour has colours of its own. */
const COLOR_TOLERANCE = 3

export interface TextLayout extends Size {
  readonly lines: readonly string[]
  readonly lineHeight: number
  readonly margin: number
}

export const marginOf = (size: number): number => Math.ceil(size * MARGIN) + 2

export const fontFamily = (font: string): string =>
  GENERIC.includes(font) ? font : `"${font.replaceAll(/["\\]/g, String.raw`\$&`)}", sans-serif`

function prepare(context: OffscreenCanvasRenderingContext2D, { bold, italic, size, font, align }: TextSettings): void {
  context.font = `${italic ? 'italic ' : ''}${bold ? 'bold ' : ''}${size}px ${fontFamily(font)}`
  context.textAlign = align
  context.textRendering = 'geometricPrecision'
}

/** What is larger than a picture may be is cut off; the text itself stays whole. */
export function layoutText(settings: TextSettings): TextLayout {
  const context = new OffscreenCanvas(1, 1).getContext('2d')!
  prepare(context, settings)
  const lines = settings.text.split('\n')
  const lineHeight = settings.size * settings.lineSpacing
  const margin = marginOf(settings.size)
  const widest = Math.max(...lines.map((line) => context.measureText(line).width))
  // An even width has its middle on a whole pixel.
  const width = clamp(Math.ceil(widest / 2 + margin) * 2, 2, MAX_SIDE)
  const most = Math.min(MAX_SIDE, Math.floor(MAX_PIXELS / width))
  const height = clamp(Math.ceil(lines.length * lineHeight) + margin * 2, 1, most)
  return { width, height, lines, lineHeight, margin }
}

/** A canvas knows the colour of a faint pixel only roughly. */
function settleColors(data: Uint8ClampedArray, color: ReturnType<typeof rgbaOf>): void {
  const [red, green, blue] = color
  for (let at = 0; at < data.length; at += 4) {
    if (data[at + 3] !== 255) continue
    const distance = Math.abs(data[at]! - red) + Math.abs(data[at + 1]! - green) + Math.abs(data[at + 2]! - blue)
    if (distance > COLOR_TOLERANCE) return
  }
  for (let at = 0; at < data.length; at += 4) {
    if (data[at + 3] === 0) continue
    data[at] = red
    data[at + 1] = green
    data[at + 2] = blue
  }
}

/** One step for each row of tiles and for each tile. */
export function* drawingText(settings: TextSettings, layout = layoutText(settings)): Generator<void, Raster> {
  const { width, height, lines, lineHeight, margin } = layout
  const context = new OffscreenCanvas(width, TILE).getContext('2d', { willReadFrequently: true })!
  prepare(context, settings)
  context.fillStyle = settings.color
  const { fontBoundingBoxAscent: ascent, fontBoundingBoxDescent: descent } = context.measureText('')
  const x = { left: margin, center: width / 2, right: width - margin }[settings.align]
  const color = rgbaOf(settings.color)
  let raster = emptyRaster({ width, height })
  for (let top = 0; top < height; top += TILE) {
    const rows = Math.min(TILE, height - top)
    context.clearRect(0, 0, width, TILE)
    for (const [index, line] of lines.entries()) {
      const middle = margin + (index + 0.5) * lineHeight - top
      const reach = settings.size * 2
      if (middle > -reach && middle < rows + reach) context.fillText(line, x, middle + (ascent - descent) / 2)
    }
    const { data } = context.getImageData(0, 0, width, rows)
    settleColors(data, color)
    yield
    const strip = { width, height: rows, data: new Uint8Array(data.buffer) }
    raster = yield* writingRaster(raster, { left: 0, top }, strip)
  }
  return raster
}
