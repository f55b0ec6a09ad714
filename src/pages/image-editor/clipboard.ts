/*
 * Copies the chosen layer to the clipboard as a PNG and pastes a clipboard picture as a new layer.
 * Both run inside `editor.run`, whose signal lets the work be cancelled, and reach the clipboard
 * through `editor.host`. Copying leaves the document as it is; pasting alters it in one named
 * change.
 */
import { boundsOfMask, maskValues } from './document/masks.ts'
import { findLayer, pixelLayer } from './document/layers.ts'
import { type Box, intersection, moved } from './document/geometry.ts'
import { readRaster } from './document/raster.ts'
import type { Editor } from './editor/types.ts'
import { withLayers } from './layers/commands.ts'
import { decodePicture } from './saving/decode-picture.ts'
import { encodePng } from './saving/png.ts'

/** The selected part of the chosen layer; without a selection, the whole layer. */
export async function copyPicture(editor: Editor): Promise<void> {
  const { document, layerId, selection } = editor.state.getSnapshot()
  const layer = findLayer(document.layers, layerId)
  if (!layer) return editor.say('请先选择一个图层。')
  const isCopied = await editor.run('正在复制', async (signal) => {
    const drawn = await editor.rendering.layer(layer, signal)
    if (!drawn) throw new Error('这个图层是空的，没有可以复制的内容。')
    const whole: Box = { x: drawn.left, y: drawn.top, width: drawn.raster.width, height: drawn.raster.height }
    // Such a selection also covers points outside its mask, so the mask's bounds would cut off
    // selected content; the whole layer is read instead.
    const isOpen = selection !== null && (selection.inverted || selection.outside > 0)
    const box = selection && !isOpen ? intersection(whole, boundsOfMask(selection)) : whole
    if (!box) throw new Error('选区里没有这个图层的内容。')
    // The box is in document coordinates and the raster starts at its own zero: for a layer at
    // left 30, a box at x 50 starts at column 20.
    const pixels = readRaster(drawn.raster, moved(box, -drawn.left, -drawn.top))
    if (selection) {
      const values = maskValues(selection, box)
      for (let index = 0; index < values.length; index++) {
        // Scales the layer's own alpha by the selection, which keeps soft edges: alpha 200 under a
        // mask value of 128 becomes 100.
        pixels.data[index * 4 + 3] = Math.round((pixels.data[index * 4 + 3]! * values[index]!) / 255)
      }
    }
    await editor.host.writeClipboard(await encodePng(pixels, signal))
  })
  if (isCopied) editor.say('已复制图片。')
}

export async function pastePicture(editor: Editor): Promise<void> {
  await editor.run('正在粘贴', async (signal) => {
    const answer = await editor.host.readClipboard()
    if (answer.kind !== 'image') return editor.say('剪贴板里没有图片。')
    const raster = await decodePicture(answer.bytes, answer.mimeType)
    // Decoding gets no signal, so a cancellation during it is noticed here, before the document
    // changes.
    signal.throwIfAborted()
    editor.change('粘贴图片', (scene) => {
      const { x, y, width, height } = scene.document.artboards.find(({ id }) => id === scene.artboardId)!
      // Centres the picture on the artboard in whole pixels: width 301 on an artboard of 800 at x
      // 0 gives 249.5, rounded to 250. A larger picture is not scaled and overhangs on both sides.
      const left = Math.round(x + (width - raster.width) / 2)
      const top = Math.round(y + (height - raster.height) / 2)
      return withLayers(scene, [pixelLayer('粘贴的图片', raster, { left, top })])
    })
  })
}
