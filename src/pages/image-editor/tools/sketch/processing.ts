// The exact result, from the application's jobs.

import type { SketchParameters } from '#shared/extensions/editor/parameters/types.ts'
import { boundsOfLayer, findLayer, updateLayer } from '../../document/layers.ts'
import { emptyRaster, readingRaster, writingRaster } from '../../document/raster.ts'
import type { Quad } from '../../document/transforms.ts'
import { inTurns } from '../../document/turns.ts'
import type { Box, PixelLayer, Place, Raster, Size } from '../../document/types.ts'
import { isPointwise } from '../../drawing/adjustments.ts'
import { rasterInTurns } from '../../drawing/exact.ts'
import type { Editor } from '../../editor/types.ts'
import { replaceIfSame } from '../../layers/commands.ts'
import { boxAround } from '../../document/geometry.ts'
import { clamp } from '#shared/kit/values.ts'
import { cleaningParameters, type SketchSettings } from './settings.ts'

const wholeOf = ({ width, height }: Size): Box => ({ x: 0, y: 0, width, height })

/**
 * Cleaning and rectifying both pass through here. The new raster takes its size from the job's
 * result, which for a rectified sheet differs from the raster that went in.
 */
async function processed(
  editor: Editor,
  raster: Raster,
  parameters: SketchParameters,
  signal: AbortSignal,
): Promise<Raster> {
  const { data } = await inTurns(readingRaster(raster, wholeOf(raster)), signal)
  const result = await editor.compute('sketch', raster, parameters, { pixels: data.buffer }, signal)
  return rasterInTurns(result, 4, signal)
}

/**
 * The shadow's drawing and `drawnFrom` belong to the old pixels and are cleared; the shadow's
 * parameters stay.
 */
const withRaster = (layer: PixelLayer, raster: Raster): PixelLayer => ({
  ...layer,
  raster,
  shadow: layer.shadow && { ...layer.shadow, drawn: null },
  drawnFrom: null,
})

export async function cleanLayer(editor: Editor, layer: PixelLayer, settings: SketchSettings): Promise<boolean> {
  const label = settings.mode === 'lineart' ? '提取线稿' : '清理纸张'
  // Becomes true only if `replaceIfSame` reports success. The caller leaves its settings alone
  // otherwise.
  let isApplied = false
  await editor.run(label, async (signal) => {
    const raster = await processed(editor, layer.raster, cleaningParameters(settings, layer.raster), signal)
    isApplied = replaceIfSame(editor, label, [layer], () => withRaster(layer, raster))
  })
  return isApplied
}

/** What keeps its meaning when the pixels move to other places. */
const staysRight = ({ projection, mask, adjustments }: PixelLayer): boolean =>
  !projection && !mask && adjustments.every((each) => !each.mask && isPointwise(each.adjustment))

/** The layer as it is seen, as large as it is. */
async function flattened(editor: Editor, layer: PixelLayer, signal: AbortSignal): Promise<PixelLayer> {
  // These bounds are in the document's pixels and set the size and place of the new raster.
  const { x, y, width, height } = boundsOfLayer(layer)!
  const seen = await editor.rendering.layer(layer, signal)
  let raster = emptyRaster({ width, height })
  if (seen) {
    const pixels = await inTurns(readingRaster(seen.raster, wholeOf(seen.raster)), signal)
    // The rendering may begin elsewhere than the bounds: with bounds from x 100 and a rendering
    // from 103, it is written at 3. If nothing was rendered, the raster stays empty.
    raster = await inTurns(writingRaster(raster, { left: seen.left - x, top: seen.top - y }, pixels), signal)
  }
  // Projection, mask and adjustments are now part of the pixels and would count twice if they
  // stayed.
  return { ...withRaster(layer, raster), left: x, top: y, projection: null, mask: null, adjustments: [] }
}

/**
 * Turns corners from the document's pixels into the raster's own and holds them within its edges.
 * For a raster at left 100 and 400 wide, x 90 becomes 0 and x 520 becomes 400.
 */
const inside = ({ left, top, raster }: Place & { readonly raster: Raster }, quad: Quad): Quad =>
  quad.map(({ x, y }) => ({
    x: clamp(x - left, 0, raster.width),
    y: clamp(y - top, 0, raster.height),
  })) as unknown as Quad

/** Straightens the sheet whose corners lie at `quad` in the document, clockwise from its upper left. */
export async function rectifyLayer(
  editor: Editor,
  layer: PixelLayer,
  quad: Quad,
  size: Size,
  crops: boolean,
): Promise<boolean> {
  return editor.run('矫正纸张', async (signal) => {
    // Straightening moves pixels, so a projection, any mask or an adjustment that isn't pointwise
    // has to be drawn into them first.
    const source = staysRight(layer) ? layer : await flattened(editor, layer, signal)
    // The corners are measured from `source`, because flattening may have given it another left
    // and top than the layer.
    const parameters = { kind: 'rectify', ...size, quad: inside(source, quad) } as const
    const raster = await processed(editor, source.raster, parameters, signal)
    const { x, y } = boxAround(quad)
    // Compared with the layer as it was passed in, since a flattened source was never part of the
    // document. Throwing here comes before the change, so the document stays as it is.
    if (findLayer(editor.state.getSnapshot().document.layers, layer.id) !== layer) {
      throw new Error('图层在处理期间有变化，结果未应用。')
    }
    editor.change('矫正纸张', (scene) => {
      // The straightened sheet starts at the upper left of the box around its old corners. A
      // cropped artboard gets the same place and size, so the two coincide.
      const next = { ...withRaster(source, raster), left: x, top: y }
      const document = updateLayer(scene.document, layer.id, () => next)
      const artboards = document.artboards.map((each) =>
        crops && each.id === scene.artboardId ? { ...each, x, y, ...size } : each,
      )
      return { ...scene, document: { ...document, artboards } }
    })
  })
}
