// Adjustments of a layer, in the order in which they work.

import type { ToneAdjustment, ToneKind } from '#shared/extensions/editor/parameters/types.ts'
import { findLayer, newId } from '../../document/layers.ts'
import { invertedMask } from '../../document/masks.ts'
import { emptyRaster, readingRaster, writingRaster } from '../../document/raster.ts'
import { boxOfGroup, withRoomForSpread } from '../../document/spread.ts'
import { inTurns } from '../../document/turns.ts'
import type { Layer, LayerAdjustment, Mask, PixelLayer, Size } from '../../document/types.ts'
import type { Editor } from '../../editor/types.ts'
import { replaceIfSame, selectionAsMask } from '../../layers/commands.ts'
import { KINDS } from './kinds.ts'

/** What its adjustments work on. */
export const workingSize = (layer: Layer): Size =>
  layer.kind === 'pixels' ? layer.raster : (boxOfGroup(layer) ?? { width: 1, height: 1 })

/**
 * Every change gives a new layer and leaves the old one as it was, so whoever compares by identity
 * notices it.
 */
const withAdjustments = (layer: Layer, adjustments: readonly LayerAdjustment[]): Layer => ({ ...layer, adjustments })

/** The selection limits a new adjustment. Answers its id. */
export function addAdjustment(editor: Editor, layerId: string, kind: ToneKind): string {
  // Made outside the change so that it can be returned to the caller, who opens the adjustment by
  // it.
  const id = newId()
  const { selection } = editor.state.getSnapshot()
  editor.changeLayer(`添加${KINDS[kind].label}`, layerId, (layer) => {
    // Some kinds need the size to begin with, so it is taken from the layer that the change
    // receives. The new adjustment goes to the end and works on what the earlier ones leave.
    const adjustment = { kind, parameters: KINDS[kind].begin(workingSize(layer)) } as ToneAdjustment
    // Without a selection this is null, and the adjustment works on the whole layer.
    const mask = selection && selectionAsMask(layer, selection)
    return withAdjustments(layer, [...layer.adjustments, { id, adjustment, enabled: true, mask }])
  })
  return id
}

/**
 * Takes the id first and the layer later, so the result can be given to `changeLayer` as it is. An
 * unknown id leaves all entries as they were.
 */
export const withChange = (id: string, change: (adjustment: LayerAdjustment) => LayerAdjustment) => (layer: Layer) =>
  withAdjustments(
    layer,
    layer.adjustments.map((each) => (each.id === id ? change(each) : each)),
  )

export const withoutAdjustment = (id: string) => (layer: Layer) =>
  withAdjustments(
    layer,
    layer.adjustments.filter((each) => each.id !== id),
  )

/** To the place of another one. */
export const withMoved = (id: string, to: number) => (layer: Layer) => {
  // `to` counts in the list without the moved one, which is also its final place: in a, b, c,
  // moving a to 1 leaves b, c and gives b, a, c. An id that is no longer there returns the same
  // layer.
  const moved = layer.adjustments.find((each) => each.id === id)
  const others = layer.adjustments.filter((each) => each.id !== id)
  return moved ? withAdjustments(layer, others.toSpliced(to, 0, moved)) : layer
}

/**
 * Hands `change` the layer along with the mask, because a selection can be turned into a mask only
 * for a certain layer.
 */
export const withLimit = (id: string, change: (layer: Layer, mask: Mask | null) => Mask | null) => (layer: Layer) =>
  withChange(id, (each) => ({ ...each, mask: change(layer, each.mask) }))(layer)

/**
 * Null means no limit and stays null.
 */
export const invertedLimit = (_layer: Layer, mask: Mask | null): Mask | null => mask && invertedMask(mask)

/** The part that an adjustment is limited to, as a selection: to be changed with its tools and set again. */
export function selectLimit(editor: Editor, layer: Layer, mask: Mask): void {
  // A mask counts from the corner of its pixel layer, a selection from that of the document: with
  // the layer at 30 and the mask at 5, the selection starts at 35. Masks of groups already count
  // from the document's corner.
  const [left, top] = layer.kind === 'pixels' ? [layer.left, layer.top] : [0, 0]
  const selection = Object.freeze({ ...mask, left: mask.left + left, top: mask.top + top })
  editor.change('选区', (scene) => ({ ...scene, selection }))
}

/** Works all adjustments into the pixels, as the saved picture will have them. */
export async function applyAdjustments(editor: Editor, layerId: string): Promise<void> {
  const layer = findLayer(editor.state.getSnapshot().document.layers, layerId)
  // A group has no pixels of its own to work the adjustments into.
  if (layer?.kind !== 'pixels') return
  await editor.run('应用调整', async (signal) => {
    // The layer with room is both drawn and stored, so the new pixels fit its place and size.
    const drawn = withRoomForSpread(layer)
    const raster = await adjustedRaster(editor, drawn, signal)
    // Pixels and adjustments change in one step; if the list stayed, its adjustments would work a
    // second time on pixels that already have them.
    replaceIfSame(editor, '应用调整', [layer], () => ({ ...drawn, raster, adjustments: [], drawnFrom: null }))
  })
}

async function adjustedRaster(editor: Editor, layer: PixelLayer, signal: AbortSignal) {
  // Place, mask, projection and shadow stay settings of the stored layer. They are taken off for
  // the drawing, or they would be worked into the pixels and then applied again.
  const bare = { ...layer, left: 0, top: 0, mask: null, projection: null, shadow: null }
  const result = await editor.rendering.layer(bare, signal)
  const blank = emptyRaster(layer.raster)
  // Nothing was drawn, so the layer becomes empty at its full size.
  if (!result) return blank
  const whole = { x: 0, y: 0, width: result.raster.width, height: result.raster.height }
  const pixels = await inTurns(readingRaster(result.raster, whole), signal)
  // The result may cover just a part of the layer, so it is written into a blank raster of the
  // whole size.
  return inTurns(writingRaster(blank, result, pixels), signal)
}
