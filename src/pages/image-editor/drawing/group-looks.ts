// Adjusted groups on the screen: what a group holds is drawn small, then adjusted like a layer, first a coarse copy, then
// one as sharp as the screen.

import { startSlices } from '#shared/kit/slices.ts'
import { clamp } from '#shared/kit/values.ts'
import { eachLayer, withMovedMasks } from '../document/layers.ts'
import { boxOfGroup, withRoomForSpread } from '../document/spread.ts'
import { emptyRaster, writingRaster } from '../document/raster.ts'
import type { Box, LayerGroup, Place, Raster } from '../document/types.ts'
import { activeAdjustments } from './adjustments.ts'
import { createLatest } from './latest.ts'
import { adjustedCopy, inTurnsWhile } from './looks.ts'
import type { Look, Painter, PainterNeeds } from './painter.ts'

/**
 * Levels are rounded up, so a copy stays near or under these counts. A box of 4000 × 3000 has 12
 * million pixels: the coarse limit gives level 3, 500 × 375, and the other gives level 1, 2000 ×
 * 1500.
 */
const COARSE_PIXELS = 600_000
const MOST_PIXELS = 6_000_000
/** Drawn in one task. */
const STRIP_PIXELS = 1_000_000

interface Wanted {
  readonly group: LayerGroup
  readonly box: Box
  readonly level: number
  /** All that the copy depends on. */
  readonly from: readonly unknown[]
}

interface Copy {
  readonly from: readonly unknown[]
  readonly level: number
  readonly raster: Raster
}

interface Copies {
  copy: Copy | null
  wanted: Wanted
  isWorking: boolean
}

export interface GroupLooks {
  /** Placed in the document. Null for a group without adjustments, and until the first copy is there. */
  readonly lookOf: (group: LayerGroup, scale: number) => (Look & Place) | null
  readonly dispose: () => void
}

export interface GroupLooksNeeds extends Pick<PainterNeeds, 'lookOf' | 'shapeOf'> {
  readonly paint: Painter['paint']
  readonly invalidate: () => void
}

/**
 * Compares by identity: an object replaced by an equal one counts as a change, one altered in
 * place does not.
 */
const isSameList = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a.length === b.length && a.every((each, index) => each === b[index])

/**
 * The number of halvings that brings the box down to `pixels`. It is negative for a box that is
 * already small enough, so callers take the maximum with a level that is at least 0.
 */
const levelFor = ({ width, height }: Box, pixels: number): number =>
  Math.ceil(Math.log2(Math.sqrt((width * height) / pixels)))

export function createGroupLooks({ lookOf, shapeOf, paint, invalidate }: GroupLooksNeeds): GroupLooks {
  const copies = createLatest<Copies>()
  let isDisposed = false

  /** The looks of layers inside get better by themselves. */
  function looksInside({ layers }: LayerGroup, scale: number): unknown[] {
    // A raster or shape that is replaced by a better one changes this list, and with it `from`, so
    // the group's copy is made again. `withRoomForSpread` puts the layer in the same form in which
    // the painter asks for it.
    return [...eachLayer(layers)].flatMap((layer) => {
      if (layer.kind === 'group' || !layer.visible) return []
      const drawn = withRoomForSpread(layer)
      return [lookOf(drawn, scale).raster, shapeOf(drawn, scale)]
    })
  }

  // Paints the group into a byte array, strip by strip with pauses in between, and gives null once
  // the result is no longer wanted. A width of 2000 makes strips of 500 rows.
  async function drawn({ group, box }: Wanted, level: number, isWanted: () => boolean) {
    const scale = 1 / 2 ** level
    const [width, height] = [Math.ceil(box.width * scale), Math.ceil(box.height * scale)]
    const data = new Uint8Array(width * height * 4)
    const rows = Math.max(1, Math.min(height, Math.floor(STRIP_PIXELS / width)))
    const context = new OffscreenCanvas(width, rows).getContext('2d', { willReadFrequently: true })!
    const slices = startSlices()
    for (let top = 0; top < height; top += rows) {
      const clip = { x: 0, y: 0, width, height: Math.min(rows, height - top) }
      const origin = { x: -box.x * scale, y: -box.y * scale - top, scale }
      const time = { slices: { isOver: () => false }, missing: [] }
      context.clearRect(0, 0, width, rows)
      // Wet strokes stay out: the painter lays them over the finished copy.
      paint(context, group.layers, { origin, clip, strokes: [], time })
      data.set(context.getImageData(0, 0, width, clip.height).data, top * width * 4)
      await slices.next()
      if (!isWanted()) return null
    }
    return { width, height, data }
  }

  async function make(wanted: Wanted, level: number, isWanted: () => boolean): Promise<Copy | null> {
    const { group, box, from } = wanted
    const finished = inTurnsWhile(isWanted)
    const pixels = await drawn(wanted, level, isWanted)
    // The copy begins at the corner of the box, so the masks must move there too before they are
    // sampled.
    const { adjustments } = withMovedMasks(group, -box.x, -box.y)
    const active = activeAdjustments({ adjustments })
    const result = pixels && (await adjustedCopy(pixels, active, { size: box, level }, finished))
    const raster = result && (await finished(writingRaster(emptyRaster(result), { left: 0, top: 0 }, result)))
    return raster && { from, level, raster }
  }

  async function work(id: string, own: Copies): Promise<void> {
    // One loop per entry is enough, as it reads `own.wanted` anew on each round.
    if (own.isWorking) return
    own.isWorking = true
    const isAlive = () => !isDisposed && copies.get(id) === own
    while (isAlive()) {
      const { wanted, copy } = own
      const sharp = Math.max(wanted.level, levelFor(wanted.box, MOST_PIXELS))
      const isCurrent = copy !== null && isSameList(copy.from, wanted.from)
      if (isCurrent && copy.level <= sharp) break
      // The first copy of changed content is finished even if the content changes again meanwhile,
      // so that something new gets shown. Sharpening is given up as soon as `from` is another
      // array.
      const isWanted = () => isAlive() && (!isCurrent || own.wanted.from === wanted.from)
      const level = isCurrent ? sharp : Math.max(sharp, levelFor(wanted.box, COARSE_PIXELS))
      const next = await make(wanted, level, isWanted)
      if (!next) continue
      own.copy = next
      invalidate()
    }
    own.isWorking = false
  }

  return Object.freeze<GroupLooks>({
    lookOf(group, scale) {
      const { id, layers, adjustments } = group
      const box = activeAdjustments(group).length > 0 ? boxOfGroup(group) : null
      if (!box) {
        // Without its entry, work still under way sees that it is no longer alive and stops.
        copies.delete(id)
        return null
      }
      // Rounded down, so this level is not coarser than the screen: a scale of 0.3 gives 1.74 and
      // thus level 1. The 0.01 keeps a scale a hair above 0.25 at level 2.
      const level = clamp(Math.floor(Math.log2(1 / scale) + 0.01), 0, 8)
      const from = [layers, adjustments, ...looksInside(group, scale)]
      let own = copies.get(id)
      if (!own) copies.set(id, (own = { copy: null, wanted: { group, box, level, from }, isWorking: false }))
      const { wanted } = own
      // An equal list keeps the old array, because `work` tells by identity whether the content is
      // still the same.
      own.wanted = { group, box, level, from: isSameList(wanted.from, from) ? wanted.from : from }
      void work(id, own)
      return own.copy && { raster: own.copy.raster, factor: 2 ** own.copy.level, left: box.x, top: box.y }
    },
    dispose() {
      isDisposed = true
      copies.clear()
    },
  })
}
