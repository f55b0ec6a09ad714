/*
 * Turns a file the user selects into new layers, by a route that depends on its kind. Plain
 * pictures are decoded and added at once, TIFF after the host has converted it. Layered files are
 * added too, unless the host reports simplified layers; those and page files come back as a
 * question for the caller. The caller answers the former with importLayers or importFlat, each of
 * which starts a run of its own.
 */
import type { Conversions, SelectedFile } from '#shared/extensions/editor/formats.ts'
import { MAX_PIXELS, MAX_SIDE } from '#shared/extensions/editor/parameters/rules.ts'
import { depthOf, layerGroup, MOST_DEPTH, pixelLayer } from '../../document/layers.ts'
import type { Layer, Size } from '../../document/types.ts'
import { rasterInTurns } from '../../drawing/exact.ts'
import type { Editor } from '../../editor/types.ts'
import { withLayers } from '../../layers/commands.ts'
import { decodePicture } from '../../saving/decode-picture.ts'
import type { PageFile } from './pages.ts'
import { placeOnArtboard } from './placing.ts'
import { layersOfPsd } from './psd-layers.ts'

type ReadPsd = Conversions['psd-read']['result']

/** What the user has still to decide. */
export type ImportQuestion =
  | { readonly kind: 'pages'; readonly file: PageFile }
  | { readonly kind: 'simplified'; readonly name: string; readonly psd: ReadPsd }

const MIME_TYPES = { png: 'image/png', jpeg: 'image/jpeg', webp: 'image/webp' } as const
const MAX_NAME_LENGTH = 160

/**
 * Drops only the last ending, so "a.b.psd" becomes "a.b". The trim comes after the cut, which may
 * leave a space at the end; a name like ".png" ends up empty and gets the default.
 */
const nameOf = (fileName: string): string =>
  fileName
    .replace(/\.[^.]+$/, '')
    .slice(0, MAX_NAME_LENGTH)
    .trim() || '导入的图片'

function checkSize({ width, height }: Size): void {
  // Both limits are inclusive, and both are needed: a long thin picture can pass the area and
  // still fail on its side.
  if (Math.max(width, height) > MAX_SIDE || width * height > MAX_PIXELS) {
    throw new Error(`图片太大：画面最多约2500万像素，边长最多${MAX_SIDE}。`)
  }
}

/** Leads from the file dialog to new layers; null, or the question that stands in between. */
export async function importFile(editor: Editor): Promise<ImportQuestion | null> {
  // Stays null when the dialog is cancelled, when the layers were added directly, or when the run
  // ends before read returns.
  let question: ImportQuestion | null = null
  await editor.run('正在导入', async (signal) => {
    const file = await editor.host.selectFile('image')
    if (!file.canceled) question = await read(editor, file, signal)
  })
  return question
}

async function read(
  editor: Editor,
  { name: fileName, kind, bytes }: Extract<SelectedFile, { readonly canceled: false }>,
  signal: AbortSignal,
): Promise<ImportQuestion | null> {
  signal.throwIfAborted()
  const name = nameOf(fileName)
  switch (kind) {
    case 'png':
    case 'jpeg':
    case 'webp':
      return addPicture(editor, name, bytes, MIME_TYPES[kind], signal)
    case 'tiff': {
      const upright = await editor.host.convert({ operation: 'decode', bytes }, signal)
      return addPicture(editor, name, upright.bytes, MIME_TYPES.png, signal)
    }
    case 'psd':
    case 'psb': {
      const psd = await editor.host.convert({ operation: 'psd-read', bytes }, signal)
      if (psd.simplified.length > 0) return { kind: 'simplified', name, psd }
      await addPsdLayers(editor, name, psd, signal)
      return null
    }
    case 'pdf':
    case 'ai': {
      // The host gets a copy, because bytes that are sent move away and the question still carries
      // the originals for preview and placing.
      const { pages } = await editor.host.convert({ operation: 'pdf-inspect', bytes: bytes.slice(0) }, signal)
      return { kind: 'pages', file: { name, bytes, pages } }
    }
    case 'icc':
      throw new Error('这个文件不是图片。')
  }
}

async function addPicture(
  editor: Editor,
  name: string,
  bytes: ArrayBuffer,
  mimeType: string,
  signal: AbortSignal,
): Promise<null> {
  const raster = await decodePicture(bytes, mimeType, checkSize)
  // Decoding takes no signal, so a cancel in the meantime is noticed here, before the design
  // changes.
  signal.throwIfAborted()
  editor.change('导入图片', (scene) => withLayers(scene, [pixelLayer(name, raster, placeOnArtboard(scene, raster))]))
  return null
}

/**
 * Starts no run itself: importFile calls it inside a run that is already going, and importLayers
 * wraps it in one.
 */
async function addPsdLayers(editor: Editor, name: string, psd: ReadPsd, signal: AbortSignal): Promise<void> {
  const origin = placeOnArtboard(editor.state.getSnapshot(), psd)
  const layers = await layersOfPsd(psd.layers, origin, signal)
  signal.throwIfAborted()
  editor.change('导入图层', (scene) => {
    // The group adds a level of nesting, so the depth is measured on the finished result. Exactly
    // MOST_DEPTH still passes; beyond it the group is dropped, and the file's name with it.
    const group: Layer = layerGroup(name, layers)
    const beside = withLayers(scene, [group])
    if (depthOf(beside.document.layers) <= MOST_DEPTH) return beside
    // Too deep for one more group: the layers come on top of everything, as they are.
    return withLayers({ ...scene, layerId: null }, layers)
  })
}

export const importLayers = (editor: Editor, name: string, psd: ReadPsd): Promise<boolean> =>
  editor.run('正在导入', (signal) => addPsdLayers(editor, name, psd, signal))

/** The whole design as one picture, exactly as it looked. */
export const importFlat = (editor: Editor, name: string, psd: ReadPsd): Promise<boolean> =>
  editor.run('正在导入', async (signal) => {
    // Uses only the file's composite picture, so simplified layers have no effect on the result.
    const { width, height, composite } = psd
    const raster = await rasterInTurns({ width, height, data: new Uint8Array(composite) }, 4, signal)
    editor.change('导入图片', (scene) => withLayers(scene, [pixelLayer(name, raster, placeOnArtboard(scene, raster))]))
  })
