/*
 * Changes how many pixels one layer, or every layer and artboard of a document, is made of, and
 * keeps masks, adjustments, shadows and places in step. Both exported commands take a snapshot of
 * the document, turn down what they can't do, and compute the new layers inside `editor.run`
 * before anything is written to the document. The results belong to that snapshot, so the layer or
 * the document it came from is handed over or compared at the end. Pixels go through the
 * four-channel 'resample' job, and masks with one channel are packed for it and unpacked again.
 */
import { MAX_PIXELS, MAX_SIDE } from '#shared/extensions/editor/parameters/rules.ts'
import { SHADOW_LIMITS } from '#shared/extensions/editor/parameters/shadow.ts'
import type { ShadowParameters } from '#shared/extensions/editor/parameters/types.ts'
import { combined, IDENTITY, scaling } from '../../document/geometry.ts'
import { findLayer, isLocked } from '../../document/layers.ts'
import { emptyRaster, readingRaster } from '../../document/raster.ts'
import { inTurns } from '../../document/turns.ts'
import type { Artboard, Layer, Mask, PixelLayer, Raster, Size } from '../../document/types.ts'
import { resizedAdjustment } from '../../drawing/adjustments.ts'
import { rasterInTurns } from '../../drawing/exact.ts'
import { fittedTo } from '../../drawing/view.ts'
import type { Editor } from '../../editor/types.ts'
import { paperOfDocument, replaceIfSame } from '../../layers/commands.ts'

/** The pixels of a raster in another number. */
async function resampled(editor: Editor, raster: Raster, size: Size, signal: AbortSignal): Promise<Raster> {
  // An unchanged size gives back the same raster object, without a job.
  if (size.width === raster.width && size.height === raster.height) return raster
  // A raster without a root needs no computing: an empty one of the new size, with as many
  // channels, takes its place.
  if (!raster.root) return emptyRaster(size, raster.channels)
  const whole = { x: 0, y: 0, width: raster.width, height: raster.height }
  const { data } = await inTurns(readingRaster(raster, whole), signal)
  if (raster.channels === 4) {
    const pixels = data.buffer
    return rasterInTurns(await editor.compute('resample', whole, size, { pixels }, signal), 4, signal)
  }
  // A mask travels as the transparency of black.
  const alpha = new Uint8Array(data.length * 4)
  // Mask value 3 goes to byte 3 * 4 + 3 = 15, and the colour bytes stay zero. The loop after the
  // job picks the values out of the same positions.
  for (let index = 0; index < data.length; index++) alpha[index * 4 + 3] = data[index]!
  const result = await editor.compute('resample', whole, size, { pixels: alpha.buffer }, signal)
  const values = new Uint8Array(size.width * size.height)
  for (let index = 0; index < values.length; index++) values[index] = result.data[index * 4 + 3]!
  return rasterInTurns({ ...size, data: values }, 1, signal)
}

/**
 * Each side is rounded by itself and never falls to zero: 3 pixels at 0.1 give 0.3, which rounds
 * to 0 and is raised to 1.
 */
const scaledSize = ({ width, height }: Size, x: number, y: number): Size => ({
  width: Math.max(1, Math.round(width * x)),
  height: Math.max(1, Math.round(height * y)),
})

async function scaledMask(editor: Editor, mask: Mask, x: number, y: number, signal: AbortSignal): Promise<Mask> {
  const raster = await resampled(editor, mask.raster, scaledSize(mask.raster, x, y), signal)
  return { ...mask, raster, left: Math.round(mask.left * x), top: Math.round(mask.top * y) }
}

/** The masks and adjustments of a layer that gets more or fewer pixels. */
export async function withScaledSettings<Kind extends Layer>(
  editor: Editor,
  layer: Kind,
  x: number,
  y: number,
  signal: AbortSignal,
): Promise<Kind> {
  const mask = layer.mask && (await scaledMask(editor, layer.mask, x, y, signal))
  const adjustments = []
  for (const each of layer.adjustments) {
    // An adjustment's mask is a raster of its own, scaled apart from the layer's mask but by the
    // same factors.
    const mask = each.mask && (await scaledMask(editor, each.mask, x, y, signal))
    adjustments.push({ ...each, adjustment: resizedAdjustment(each.adjustment, x, y), mask })
  }
  return { ...layer, mask, adjustments }
}

/** A layer with another number of pixels, and everything that counts in its pixels with it. */
async function withSize(editor: Editor, layer: PixelLayer, size: Size, signal: AbortSignal): Promise<PixelLayer> {
  // The factors come from the rounded size, so masks and adjustments follow the real pixels: 101
  // wide at 0.5 becomes 51, which makes x about 0.505.
  const [x, y] = [size.width / layer.raster.width, size.height / layer.raster.height]
  // The drawn shadow and `drawnFrom` go with the old pixels and are cleared below, while the
  // shadow's parameters stay.
  const raster = await resampled(editor, layer.raster, size, signal)
  return {
    ...(await withScaledSettings(editor, layer, x, y, signal)),
    raster,
    shadow: layer.shadow && { ...layer.shadow, drawn: null },
    drawnFrom: null,
  }
}

/**
 * Only the pixels and what counts in them change here. Unlike in `resamplePicture`, the layer
 * keeps its left, top, projection and shadow parameters.
 */
export async function resampleLayer(editor: Editor, id: string, size: Size): Promise<void> {
  const { document } = editor.state.getSnapshot()
  const layer = findLayer(document.layers, id)
  if (layer?.kind !== 'pixels') return
  if (isLocked(document, id)) return editor.say('图层已锁定，请先解锁。')
  await editor.run('调整图层大小', async (signal) => {
    const next = await withSize(editor, layer, size, signal)
    replaceIfSame(editor, '调整图层大小', [layer], () => next)
  })
}

/** Shadows count in the document's pixels. */
const resizedShadow = (shadow: ShadowParameters, x: number, y: number): ShadowParameters => ({
  ...shadow,
  offsetX: shadow.offsetX * x,
  offsetY: shadow.offsetY * y,
  blur: Math.min(SHADOW_LIMITS.blur[1], shadow.blur * Math.sqrt(x * y)),
})

/** All layers and artboards, by the same factors. */
export async function resamplePicture(editor: Editor, x: number, y: number): Promise<void> {
  const { document } = editor.state.getSnapshot()
  const artboards = document.artboards.map((artboard): Artboard => ({
    ...artboard,
    ...scaledSize(artboard, x, y),
    x: Math.round(artboard.x * x),
    y: Math.round(artboard.y * y),
  }))
  // Measured on the artboards after scaling and before any pixels are computed. One that is too
  // large stops the change for all.
  const isTooLarge = ({ width, height }: Size) => Math.max(width, height) > MAX_SIDE || width * height > MAX_PIXELS
  if (artboards.some(isTooLarge)) return editor.say('有画板会超过尺寸上限，图片大小保持不变。')

  // Goes down into groups, one layer after another. A group has no raster, but its own mask and
  // adjustments are scaled like those of a pixel layer.
  async function scaled(layer: Layer, signal: AbortSignal): Promise<Layer> {
    if (layer.kind === 'group') {
      const layers: Layer[] = []
      for (const inner of layer.layers) layers.push(await scaled(inner, signal))
      return { ...(await withScaledSettings(editor, layer, x, y, signal)), layers }
    }
    const place = { left: Math.round(layer.left * x), top: Math.round(layer.top * y) }
    const { raster, projection } = layer
    // A text stays a text: it is only shown in another size.
    const shadow = layer.shadow && { parameters: resizedShadow(layer.shadow.parameters, x, y), drawn: null }
    if (layer.drawnFrom) {
      // The pixels stay as they are, so the whole scaling goes into the projection, applied after
      // the one the layer already had.
      return { ...layer, ...place, shadow, projection: combined(scaling(x, y), projection ?? IDENTITY) }
    }
    const next = await withSize(editor, layer, scaledSize(layer.raster, x, y), signal)
    // Leads from the new pixels back to the old ones, which the projection was made for. With 100
    // pixels reduced to 50, `back` is 2: point 50 becomes 100, is projected, and is then scaled by
    // x. Without a projection the new pixels already have the right size.
    const back = scaling(raster.width / next.raster.width, raster.height / next.raster.height)
    return { ...next, ...place, shadow, projection: projection && combined(scaling(x, y), projection, back) }
  }

  await editor.run('调整图片大小', async (signal) => {
    const layers: Layer[] = []
    for (const layer of document.layers) layers.push(await scaled(layer, signal))
    // The change below writes the snapshot's document with new layers, so edits made in the
    // meantime would be lost without this check.
    if (editor.state.getSnapshot().document !== document) throw new Error('画面在处理期间有变化，图片大小保持不变。')
    // The selection isn't scaled along, so it is dropped.
    editor.change('调整图片大小', (scene) => ({
      ...scene,
      selection: null,
      document: { ...document, artboards, layers },
    }))
    // Has to follow the change, because it reads the new artboards from the editor's state.
    editor.view.set(fittedTo(editor.view.getSnapshot(), paperOfDocument(editor.state.getSnapshot().document)))
  })
}
