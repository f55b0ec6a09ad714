/*
 * Rasterizes a text layer once more at a size multiplied by its sharpness factor. Scaled settings,
 * density and fresh pixels are built up one upon another, and the finished layer goes to
 * replaceIfSame in a single step.
 */
import { finish } from '../../document/raster.ts'
import type { Editor } from '../../editor/types.ts'
import { replaceIfSame } from '../../layers/commands.ts'
import { settled, sharperBy, withDensity } from '../sharpness.ts'
import { withScaledSettings } from '../size/resampling.ts'
import { drawingText } from './draw-text.ts'
import { type TextLayer, withText } from './text-layer.ts'

/** Turns the scale of a text into its size, so that its letters are sharp again. */
export async function redrawText(editor: Editor, layer: TextLayer): Promise<void> {
  const factor = sharperBy(layer)
  if (!factor) return
  await editor.run('正在重新绘制', async (signal) => {
    const settings = { ...layer.drawnFrom, size: Math.max(1, Math.round(layer.drawnFrom.size * factor * 100) / 100) }
    // Taken from the rounded size, not from the factor, so that it fits the letters really drawn:
    // size 7.5 with factor 1.333 becomes 10, a density of 1.3333.
    const density = settings.size / layer.drawnFrom.size
    const masked = await withScaledSettings(editor, layer, density, density, signal)
    const dense = withDensity(masked, { width: density, height: density })
    const next = settled(withText(dense, settings, finish(drawingText(settings)), density))
    replaceIfSame(editor, '重新绘制', [layer], () => ({
      ...next,
      shadow: next.shadow && { ...next.shadow, drawn: null },
    }))
  })
}
