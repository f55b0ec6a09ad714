/*
 * Computes the mask that cuts a subject out of a pixel layer. The box and the strokes are
 * converted to the layer's own pixels, and the part around them goes to the 'cutout' job, whose
 * alpha becomes the mask. A large layer is first cut on a small copy, and that mask is enlarged
 * and shown while the exact one is computed. Each cutter keeps one abort controller and one small
 * copy, so its calls depend on each other. Long loops run as generators that yield between
 * portions of work. A separate function paints what a mask hides in red.
 */
import type { Pixels } from '#shared/extensions/editor/pixels/loop.ts'
import { codedError } from '#shared/kit/errors.ts'
import { clamp } from '#shared/kit/values.ts'
import {
  type Box,
  boxAround,
  combined,
  cornersOf,
  IDENTITY,
  intersection,
  inverted,
  moved,
  project,
  scaling,
  union,
} from '../../document/geometry.ts'
import { findLayer } from '../../document/layers.ts'
import { boundsOfMask, maskOf, maskValues } from '../../document/masks.ts'
import { emptyRaster, rasterFrom, readingRaster, TILE, writingRaster } from '../../document/raster.ts'
import { layerToDocument } from '../../document/transforms.ts'
import { inTurns } from '../../document/turns.ts'
import type { Mask, PixelLayer, Raster, Size } from '../../document/types.ts'
import { rasterInTurns } from '../../drawing/exact.ts'
import { reducing } from '../../drawing/reduced.ts'
import { CANCELED } from '../../frame/port.ts'
import type { Editor } from '../../editor/types.ts'
import { selectionAsMask } from '../../layers/commands.ts'
import { coverageValues } from '../../painting/coverage.ts'
import { coverageOf, type Mark } from '../../stage/marks.tsx'
import { partAround, partUnder, valuesOf } from './marked-part.ts'

export type Guide = 'keep' | 'remove'
/** As the job takes them. */
const VALUES: Readonly<Record<Guide, number>> = { keep: 1, remove: 2 }
/** How much of the picture around the subject helps to tell it apart, as a part of its longer side. */
const SURROUNDINGS = 0.3

export interface Subject {
  readonly layerId: string
  /** Around the subject, in the document's pixels. */
  readonly box: Box
  /**
   * Oldest first; the order decides where strokes cross.
   */
  readonly marks: readonly Mark<Guide>[]
}

/** The strokes of the user on the layer's pixels. Where they cross, the later one holds. */
function guidesOn(layer: PixelLayer, marks: readonly Mark<Guide>[]): Mask | null {
  // Each stroke gets a coverage of its own, as a joint one could not tell which came later.
  const strokes = marks.map((mark) => ({ mark, coverage: coverageOf([mark], mark.kind)! }))
  const box = strokes.reduce<Box | null>((sum, { coverage }) => union(sum, coverage.bounds()), null)
  if (!box) return null
  // Zero, where no stroke lies, stands for no guidance.
  const data = new Uint8Array(box.width * box.height)
  for (const { mark, coverage } of strokes) {
    const own = coverage.bounds()!
    const values = coverageValues(coverage, own)
    for (let at = 0; at < values.length; at++) {
      // The soft rim of a stroke, covered less than half, guides nothing.
      if (values[at]! < 128) continue
      // Moves from the stroke's own box into the joint one. With own.width 5, own.x 12 and box.x
      // 10, at 7 is the stroke's second row and third column, so it lands in column 2 + 2 = 4.
      const row = own.y - box.y + Math.floor(at / own.width)
      data[row * box.width + own.x - box.x + (at % own.width)] = VALUES[mark.kind]
    }
  }
  const raster = rasterFrom({ width: box.width, height: box.height, data }, 1)
  return selectionAsMask(layer, maskOf(raster, { left: box.x, top: box.y }))
}

function boxOn(layer: PixelLayer, box: Box): Box | null {
  // Null for a transform that cannot be inverted; the box then counts as missing the layer.
  const back = inverted(layerToDocument(layer))
  const whole = { x: 0, y: 0, width: layer.raster.width, height: layer.raster.height }
  // All four corners are needed: on a rotated layer the box lies at an angle, and the result is
  // the upright box around it, cut to the layer's pixels.
  return back && intersection(whole, boxAround(cornersOf(box).map((corner) => project(back, corner))))
}

async function subjectMask(editor: Editor, layer: PixelLayer, { box, marks }: Subject, signal: AbortSignal) {
  const inside = boxOn(layer, box)
  if (!inside) throw new Error('方框里没有这个图层的内容。')
  const guides = guidesOn(layer, marks)
  // Strokes outside the box widen the part that is looked at.
  const wanted = union(inside, guides && partUnder(layer, guides))!
  // A wanted part of 1000 by 600 gets a margin of 300, taken from the longer side.
  const margin = Math.ceil(Math.max(wanted.width, wanted.height) * SURROUNDINGS)
  const area = partAround(layer, wanted, margin)
  const pixels = (await inTurns(readingRaster(layer.raster, area), signal)).data.buffer
  const given = guides && (await valuesOf(guides, area, signal))
  // The job counts from the corner of the area: a box at 400 in an area that starts at 100 is
  // passed as 300.
  const parameters = { box: moved(inside, -area.x, -area.y) }
  const result = await editor.compute('cutout', area, parameters, { pixels, marks: given }, signal)
  // Puts the result back at the area's corner, in the layer's pixels.
  return maskOf(await inTurns(alphaAsRaster(result), signal), { left: area.x, top: area.y })
}

/**
 * Copies the fourth byte of each pixel into a raster of one channel, one strip of tile height at a
 * time; the last strip may be lower.
 */
function* alphaAsRaster({ width, height, data }: Pixels): Generator<void, Raster> {
  let raster = emptyRaster({ width, height }, 1)
  for (let top = 0; top < height; top += TILE) {
    const rows = Math.min(TILE, height - top)
    const strip = new Uint8Array(width * rows)
    const from = top * width
    for (let at = 0; at < strip.length; at++) strip[at] = data[(from + at) * 4 + 3]!
    yield
    raster = yield* writingRaster(raster, { left: 0, top }, { width, height: rows, data: strip })
  }
  return raster
}

/** Above this a small copy is cut first: the user sees within a second or two whether the guides are right. */
const LARGE_SIDE = 2048
const QUICK_SIDE = 1024

const longestSide = ({ width, height }: Size): number => Math.max(width, height)

/** The layer with fewer pixels, in the same place. */
async function smallCopy(layer: PixelLayer, level: number, signal: AbortSignal): Promise<PixelLayer> {
  const raster = await rasterInTurns(await inTurns(reducing(layer.raster, level), signal), 4, signal)
  // The scaling makes up for the lost pixels: after two halvings each pixel of the copy counts for
  // 4 by 4, and the copy covers the same place in the document.
  return { ...layer, raster, projection: combined(layer.projection ?? IDENTITY, scaling(2 ** level, 2 ** level)) }
}

/** A mask with so many times the pixels, without steps. */
function* enlarging(mask: Mask, factor: number): Generator<void, Mask> {
  const box = boundsOfMask(mask)
  const values = maskValues(mask, box)
  const [width, height] = [box.width * factor, box.height * factor]
  let raster = emptyRaster({ width, height }, 1)
  for (let top = 0; top < height; top += TILE) {
    const rows = Math.min(TILE, height - top)
    const strip = new Uint8Array(width * rows)
    for (let y = 0, at = 0; y < rows; y++) {
      // Compares pixel centers. With factor 4, row 5 lies at 5.5 / 4 - 0.5 = 0.875, so the lower
      // row counts for seven eighths. Row 0 would lie at -0.375 and is held at the edge.
      const down = clamp((top + y + 0.5) / factor - 0.5, 0, box.height - 1)
      const upper = Math.floor(down) * box.width
      const lower = Math.ceil(down) * box.width
      for (let x = 0; x < width; x++, at++) {
        const across = clamp((x + 0.5) / factor - 0.5, 0, box.width - 1)
        const [left, right] = [Math.floor(across), Math.ceil(across)]
        const above = values[upper + left]! + (values[upper + right]! - values[upper + left]!) * (across - left)
        const below = values[lower + left]! + (values[lower + right]! - values[lower + left]!) * (across - left)
        strip[at] = above + (below - above) * (down - Math.floor(down))
      }
      // Gives way within a strip too, since this loop does much more work per pixel than a plain
      // copy.
      if (y % 32 === 31) yield
    }
    raster = yield* writingRaster(raster, { left: 0, top }, { width, height: rows, data: strip })
  }
  // The corner grows with the pixels: a mask at 10 on the copy belongs at 40 for factor 4.
  return maskOf(raster, { left: mask.left * factor, top: mask.top * factor })
}

/** Each new wish ends the work on the one before. */
export function createCutter() {
  let controller: AbortController | null = null
  let small: { readonly of: PixelLayer; readonly copy: PixelLayer } | null = null

  async function quickMask(editor: Editor, layer: PixelLayer, subject: Subject, signal: AbortSignal): Promise<Mask> {
    // A side of 3000 is 2.93 times the quick one, which takes two halvings and leaves 750.
    // Rounding up keeps the copy from exceeding QUICK_SIDE.
    const level = Math.ceil(Math.log2(longestSide(layer.raster) / QUICK_SIDE))
    // Another stroke on the same pixels uses the copy again, which saves reducing them each time.
    const isKnown = small?.of.raster === layer.raster && small.of.projection === layer.projection
    // The layer may have been moved since the copy was made, which changes its place but not its
    // pixels.
    const copy = isKnown ? { ...small!.copy, left: layer.left, top: layer.top } : await smallCopy(layer, level, signal)
    small = { of: layer, copy }
    return inTurns(enlarging(await subjectMask(editor, copy, subject, signal), 2 ** level), signal)
  }

  /**
   * Resolves with the layer's new mask; null when it keeps the old one. On a large layer `show` is called with a rough one
   * before, and with null once that is of no more use.
   */
  return async function cutOut(
    editor: Editor,
    subject: Subject,
    show: (rough: Mask | null) => void,
  ): Promise<Mask | null> {
    controller?.abort(codedError(CANCELED))
    const own = (controller = new AbortController())
    let made: Mask | null = null
    await editor.run('正在抠图', async (canceled) => {
      // Ends on cancellation of the run as well as on the next call of this cutter.
      const signal = AbortSignal.any([canceled, own.signal])
      const layer = findLayer(editor.state.getSnapshot().document.layers, subject.layerId)
      // The layer may be gone by now, or may not hold pixels; the old mask then stays.
      if (layer?.kind !== 'pixels') return
      if (longestSide(layer.raster) > LARGE_SIDE) show(await quickMask(editor, layer, subject, signal))
      const mask = await subjectMask(editor, layer, subject, signal)
      const now = findLayer(editor.state.getSnapshot().document.layers, subject.layerId)
      // The mask counts in the layer's pixels, so a new raster or projection makes it unfit. A
      // layer that was just moved still takes it.
      const isSame = now?.kind === 'pixels' && now.raster === layer.raster && now.projection === layer.projection
      if (!isSame) return editor.say('图层在处理期间有变化，结果未应用。')
      // Built on the layer as it is at this moment, so other changes made during the work are
      // kept.
      editor.changeLayer('抠图', subject.layerId, (before) => ({ ...before, mask }))
      // Set last, so the caller gets null whenever the layer was not changed.
      made = mask
    })
    // A later wish still shows the rough mask until it has its own.
    if (controller === own) show(null)
    return made
  }
}

const SHADE = [229, 72, 77] as const
const MAX_SHADE_SIDE = 640

/** What the mask hides, in red, on a small copy. `density` is how many of its pixels stand for one of the layer's. */
export function shadeOf({ raster }: PixelLayer, mask: Mask): { picture: ImageData; density: number } {
  // At most 1: a raster of 2560 by 1280 gets 0.25 and a picture of 640 by 320, while a small one
  // keeps its size.
  const density = Math.min(1, MAX_SHADE_SIDE / Math.max(raster.width, raster.height))
  const width = clamp(Math.round(raster.width * density), 1, MAX_SHADE_SIDE)
  const height = clamp(Math.round(raster.height * density), 1, MAX_SHADE_SIDE)
  const picture = new ImageData(width, height)
  const { data } = picture
  const bounds = boundsOfMask(mask)
  // Reads one pixel diagonally off the corner of the bounds, which gives the value that holds
  // everywhere outside them.
  const outside = maskValues(mask, { x: bounds.x - 1, y: bounds.y - 1, width: 1, height: 1 })[0]!
  for (let y = 0, at = 0; y < height; y++) {
    // The middle of the small row in the layer's pixels: row 10 at density 0.25 reads row 42.
    const row = Math.floor((y + 0.5) / density)
    // Rows above or below the mask's bounds have that one value throughout and need no reading.
    const isBeside = row < bounds.y || row >= bounds.y + bounds.height
    const values = isBeside ? null : maskValues(mask, { x: 0, y: row, width: raster.width, height: 1 })
    for (let x = 0; x < width; x++, at += 4) {
      const value = values ? values[Math.floor((x + 0.5) / density)]! : outside
      data[at] = SHADE[0]
      data[at + 1] = SHADE[1]
      data[at + 2] = SHADE[2]
      // Hidden pixels, with value 0, get half-opaque red; fully visible ones, with 255, get none.
      data[at + 3] = (255 - value) * 0.5
    }
  }
  return { picture, density }
}
