/*
 * Renders an artboard to pixels and either encodes them for an exported file or copies them to the
 * clipboard as PNG. PNG is encoded by the editor's own encoder, JPEG and WebP by the browser, and
 * TIFF and PSD by the host. All this runs inside editor.run, whose signal is passed down through
 * the rendering and encoding steps. The user is told of success only after that run is over.
 */
import type { ImageExport } from '#shared/extensions/editor/formats.ts'
import type { Pixels } from '#shared/extensions/editor/pixels/loop.ts'
import { rgbaOf } from '#shared/extensions/editor/pixels/colors.ts'
import { TILE } from '../../document/raster.ts'
import { inTurns } from '../../document/turns.ts'
import type { Artboard } from '../../document/types.ts'
import { bitmapOf } from '../../drawing/bitmaps.ts'
import type { Editor } from '../../editor/types.ts'
import { encodePng } from '../../saving/png.ts'
import { psdLayersOf } from './psd-export.ts'

export interface ExportSettings {
  readonly format: ImageExport['format']
  readonly dpi: number
  /** 0 to 100, of JPEG and WebP. */
  readonly quality: number
  /** Under a JPEG, which knows no transparency. */
  readonly ground: string
}

/** Lays the pixels on an opaque ground, a strip of rows at each step. */
function* grounding({ width, height, data }: Pixels, ground: string): Generator<void, void> {
  const color = rgbaOf(ground)
  // Four bytes to a pixel, so each strip holds TILE rows; the last one is cut off at the end of
  // the data.
  for (let from = 0; from < width * height * 4; from += width * TILE * 4) {
    const to = Math.min(data.length, from + width * TILE * 4)
    for (let at = from; at < to; at += 4) {
      // The colour is weighted by its alpha: with alpha 51, a channel of 100 on a ground of 255
      // becomes 100 * 0.2 + 255 * 0.8 = 224. Opaque pixels are left as they are.
      const alpha = data[at + 3]! / 255
      if (alpha === 1) continue
      for (let channel = 0; channel < 3; channel++) {
        data[at + channel] = Math.round(data[at + channel]! * alpha + color[channel]! * (1 - alpha))
      }
      data[at + 3] = 255
    }
    // Hands control back between strips, so that inTurns can spread the work out.
    yield
  }
}

async function encodeByBrowser(
  pixels: Pixels,
  { format, quality, ground }: ExportSettings,
  signal: AbortSignal,
): Promise<ArrayBuffer> {
  // This writes into the given pixels, so it has to finish before the bitmap is made from them.
  if (format === 'jpeg') await inTurns(grounding(pixels, ground), signal)
  const { width, height } = pixels
  const canvas = new OffscreenCanvas(width, height)
  canvas.getContext('bitmaprenderer')!.transferFromImageBitmap(await bitmapOf(pixels))
  // The settings count quality from 0 to 100, the canvas from 0 to 1.
  const blob = await canvas.convertToBlob({ type: `image/${format}`, quality: quality / 100 })
  return blob.arrayBuffer()
}

async function encode(
  editor: Editor,
  artboard: Artboard,
  settings: ExportSettings,
  signal: AbortSignal,
): Promise<ArrayBuffer> {
  const { host, rendering } = editor
  const { width, height } = artboard
  const { format, dpi } = settings
  const document = await rendering.withShadows(editor.state.getSnapshot().document, signal)
  const pixels = await rendering.picture(document, artboard, signal)
  // The host gets the whole underlying buffer, which relies on the picture filling it from its
  // first byte to its last.
  const flat = pixels.data.buffer as ArrayBuffer
  switch (format) {
    case 'png':
      return encodePng(pixels, signal)
    case 'jpeg':
    case 'webp':
      return encodeByBrowser(pixels, settings, signal)
    case 'tiff':
      return (await host.convert({ operation: 'tiff', width, height, dpi, bytes: flat }, signal)).bytes
    case 'psd': {
      // Layers and composite come from the same snapshot, so an edit made during the export cannot
      // set them apart.
      const layers = await psdLayersOf(document, artboard, { rendering, signal })
      return (await host.convert({ operation: 'psd-write', width, height, dpi, layers, composite: flat }, signal)).bytes
    }
  }
}

export async function exportArtboard(editor: Editor, artboard: Artboard, settings: ExportSettings): Promise<void> {
  let exported = ''
  await editor.run('正在导出', async (signal) => {
    const bytes = await encode(editor, artboard, settings, signal)
    // Stops an export that was canceled during encoding before the host is asked to write a file.
    signal.throwIfAborted()
    const receipt = await editor.host.exportFile({ format: settings.format, name: artboard.name, bytes })
    if (!receipt.canceled) exported = receipt.name
  })
  // The name is still empty if the run did not get to a receipt or the receipt says canceled, and
  // then nothing is announced.
  if (exported) editor.say(`已导出“${exported}”。`)
}

/** What an artboard shows, as a picture for other programs. */
export async function copyArtboard(editor: Editor, artboard: Artboard): Promise<void> {
  const isCopied = await editor.run('正在复制', async (signal) => {
    const pixels = await editor.rendering.picture(editor.state.getSnapshot().document, artboard, signal)
    await editor.host.writeClipboard(await encodePng(pixels, signal))
  })
  if (isCopied) editor.say('已复制图片。')
}
