import { contentBounds } from '../../document/bounds.ts'
import { type Box, intersection, moved } from '../../document/geometry.ts'
import { isLocked } from '../../document/layers.ts'
import { maskOf, maskValues } from '../../document/masks.ts'
import { rasterFrom, readingRaster } from '../../document/raster.ts'
import { inTurns } from '../../document/turns.ts'
import type { Mask, PixelLayer } from '../../document/types.ts'
import type { Editor } from '../../editor/types.ts'
import { chosenLayer, selectionAsMask } from '../../layers/commands.ts'
import { type Coverage, coverageValues } from '../../painting/coverage.ts'

/** The chosen layer, when its pixels can be worked on. Otherwise the user hears why not. */
export function markableLayer(editor: Editor): PixelLayer | null {
  const scene = editor.state.getSnapshot()
  const layer = chosenLayer(scene)
  if (layer?.kind !== 'pixels') editor.say('请先选择一个像素图层。')
  else if (isLocked(scene.document, layer.id)) editor.say('图层已锁定，请先解锁。')
  else if (!layer.visible) editor.say('图层已隐藏，请先显示。')
  else return layer
  return null
}

/** What strokes cover, as far as the selection lets them, in the pixels of the layer's raster. */
export function coveredOf(layer: PixelLayer, coverage: Coverage, selection: Mask | null): Mask {
  const box = coverage.bounds()!
  const data = coverageValues(coverage, box)
  if (selection) {
    const values = maskValues(selection, box)
    for (let at = 0; at < data.length; at++) data[at] = Math.round((data[at]! * values[at]!) / 255)
  }
  const mask = maskOf(rasterFrom({ width: box.width, height: box.height, data }, 1), { left: box.x, top: box.y })
  return selectionAsMask(layer, mask)
}

/** The part of the raster that a mask covers, null when it misses the picture. */
export function partUnder({ raster }: PixelLayer, mask: Mask): Box | null {
  const covered = contentBounds(mask.raster)
  const whole = { x: 0, y: 0, width: raster.width, height: raster.height }
  return covered && intersection(whole, { ...covered, x: covered.x + mask.left, y: covered.y + mask.top })
}

/** With some of the picture around it. */
export function partAround({ raster }: PixelLayer, { x, y, width, height }: Box, margin: number): Box {
  const whole = { x: 0, y: 0, width: raster.width, height: raster.height }
  const wide = { x: x - margin, y: y - margin, width: width + margin * 2, height: height + margin * 2 }
  return intersection(whole, wide)!
}

/** A mask as a job takes it. */
export async function valuesOf({ raster, left, top }: Mask, box: Box, signal: AbortSignal): Promise<ArrayBuffer> {
  return (await inTurns(readingRaster(raster, moved(box, -left, -top)), signal)).data.buffer
}
