/*
 * Places a page of a PDF as a pixel layer and can later draw that layer anew at another size.
 * placePage splits the chosen page off, draws it, and stores the split file in the design under a
 * new key that the layer remembers. redrawPage looks the bytes up by that key and replaces the
 * raster. Both draw through renderPage and change the design only once the new raster is ready.
 */
import type { PageRegion } from '#shared/extensions/editor/formats.ts'
import { codedError } from '#shared/kit/errors.ts'
import { newId, pixelLayer } from '../../document/layers.ts'
import type { PageSettings, PixelLayer, Size } from '../../document/types.ts'
import { rasterInTurns } from '../../drawing/exact.ts'
import type { Editor } from '../../editor/types.ts'
import { replaceIfSame, withLayers } from '../../layers/commands.ts'
import { settled, sharperBy, withDensity } from '../sharpness.ts'
import { withScaledSettings } from '../size/resampling.ts'
import { placeOnArtboard } from './placing.ts'

export interface PageFile {
  readonly name: string
  readonly bytes: ArrayBuffer
  /** In points. */
  readonly pages: readonly Size[]
}

export interface ChosenPage extends Size {
  /** From 1. */
  readonly page: number
  /**
   * Fractions of the page from 0 to 1, or null for the whole page.
   */
  readonly region: PageRegion | null
}

/** What is sent moves away, so the file itself stays here. */
export async function renderPage(
  { host }: Editor,
  bytes: ArrayBuffer | Uint8Array,
  { width, height, page, region }: ChosenPage,
  signal?: AbortSignal,
) {
  const request = { operation: 'pdf-render', width, height, page, region } as const
  // A byte array may be a view into a larger buffer; slice copies just its own bytes into a new
  // one, which can then be given away.
  return host.convert({ ...request, bytes: new Uint8Array(bytes).slice().buffer }, signal)
}

export async function placePage(editor: Editor, file: PageFile, chosen: ChosenPage): Promise<boolean> {
  return editor.run('正在放入页面', async (signal) => {
    const { bytes } = await editor.host.convert(
      { operation: 'pdf-split', bytes: file.bytes.slice(0), page: chosen.page },
      signal,
    )
    // The split file holds just the chosen page, so there it is number 1, whatever its number in
    // the original.
    const drawn = await renderPage(editor, bytes, { ...chosen, page: 1 }, signal)
    const raster = await rasterInTurns({ ...drawn, data: new Uint8Array(drawn.bytes) }, 4, signal)
    signal.throwIfAborted()
    const name = file.pages.length > 1 ? `${file.name.slice(0, 140)} 第${chosen.page}页` : file.name
    const key = `${newId()}.pdf`
    editor.change('放入页面', (scene) => {
      const layer = pixelLayer(name, raster, placeOnArtboard(scene, raster))
      const drawnFrom: PageSettings = { kind: 'page', file: key, region: chosen.region }
      // The file and the layer that names it enter the design in one change, so the key has its
      // bytes from the start.
      const document = { ...scene.document, files: { ...scene.document.files, [key]: new Uint8Array(bytes) } }
      return withLayers({ ...scene, document }, [Object.freeze({ ...layer, drawnFrom })])
    })
  })
}

/** Draws a page anew from the file that the design keeps, with as many pixels as it now shows. */
export async function redrawPage(editor: Editor, layer: PixelLayer): Promise<void> {
  const factor = sharperBy(layer)
  const { drawnFrom, raster: old } = layer
  if (!factor || drawnFrom?.kind !== 'page') return
  await editor.run('正在重新绘制', async (signal) => {
    const bytes = editor.state.getSnapshot().document.files[drawnFrom.file]
    if (!bytes) throw codedError('EDITOR_PDF_UNREADABLE')
    const width = Math.max(1, Math.round(old.width * factor))
    const height = Math.max(1, Math.round(old.height * factor))
    const drawn = await renderPage(editor, bytes, { width, height, page: 1, region: drawnFrom.region }, signal)
    const raster = await rasterInTurns({ width, height, data: new Uint8Array(drawn.bytes) }, 4, signal)
    // Taken from the rounded sides and not from the factor: 333 pixels at 1.5 become 500, a
    // density of 1.5015.
    const density = { width: width / old.width, height: height / old.height }
    const masked = await withScaledSettings(editor, layer, density.width, density.height, signal)
    // The raster is set last, so that the newly drawn pixels replace those carried over from the
    // old layer.
    const next = settled({ ...withDensity(masked, density), raster })
    // The drawn shadow belongs to the old raster, so it is cleared while the shadow's settings
    // stay.
    replaceIfSame(editor, '重新绘制', [layer], () => ({
      ...next,
      shadow: next.shadow && { ...next.shadow, drawn: null },
    }))
  })
}
