/*
 * Turns what the editor is given into a first scene plus the base picture that later saves are
 * compared with. The base is settled first, because unpacking a stored design looks up tiles in
 * it. A stored design is restored on top of it; otherwise a new one is built, and either way the
 * scene starts without a selection.
 */
import type { ExtensionInput } from '#shared/extensions/messages.ts'
import { emptyLayer, newId, pixelLayer } from '../document/layers.ts'
import { emptyRaster } from '../document/raster.ts'
import type { Artboard, EditorDocument, Raster } from '../document/types.ts'
import type { Scene } from '../editor/types.ts'
import { decodePicture } from './decode-picture.ts'
import { restoreDesign } from './design-state.ts'
import { unpackDesign } from './packed-pixels.ts'

export interface OpenedDesign {
  readonly scene: Scene
  /** The picture that the design began with; its tiles need not be saved. */
  readonly base: Raster
}

/** An earlier edit with its layers, a picture as one layer, or an empty design. */
export async function openDesign({ image, bounds, state, document }: ExtensionInput): Promise<OpenedDesign> {
  // A stored document wins over bounds: its tiles may refer to the picture, so that is decoded.
  // Bounds alone need just a 1 × 1 empty raster.
  const base =
    bounds && !document ? emptyRaster({ width: 1, height: 1 }) : await decodePicture(image.bytes, image.mimeType)
  const opened = document
    ? restoreDesign(state, await unpackDesign(document, base))
    : newDesign(bounds ?? { x: 0, y: 0, width: base.width, height: base.height }, bounds ? null : base)
  return { base, scene: sceneOf(opened) }
}

function newDesign(box: Omit<Artboard, 'id' | 'name'>, picture: Raster | null): EditorDocument {
  const artboard = { id: newId(), name: '画板 1', ...box }
  const layer = picture ? pixelLayer('图片', picture, { left: 0, top: 0 }) : emptyLayer('图层 1', box)
  return Object.freeze({ artboards: [artboard], layers: [layer], files: {} })
}

function sceneOf(document: EditorDocument): Scene {
  // The last layer starts as the current one, or null when there are no layers; an artboard,
  // however, must exist.
  const layerId = document.layers.at(-1)?.id ?? null
  return { document, layerId, onMask: false, artboardId: document.artboards[0]!.id, selection: null }
}
