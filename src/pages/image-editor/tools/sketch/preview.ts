// What cleaning would make of the chosen layer, on a smaller copy: a coarse one that keeps up with the sliders, then one as
// sharp as the screen.

import { bandsOf } from '#shared/extensions/editor/pixels/loop.ts'
import { sketchLoop } from '#shared/extensions/editor/pixels/sketch.ts'
import type { ReadableStore } from '#shared/kit/store.ts'
import { combined, IDENTITY, scaling } from '../../document/geometry.ts'
import { isLocked, replaceLayer } from '../../document/layers.ts'
import { emptyRaster, writingRaster } from '../../document/raster.ts'
import type { EditorDocument, Layer, PixelLayer } from '../../document/types.ts'
import { activeAdjustments, shrunkAdjustment } from '../../drawing/adjustments.ts'
import { inTurnsWhile } from '../../drawing/looks.ts'
import { reducing } from '../../drawing/reduced.ts'
import type { Editor } from '../../editor/types.ts'
import { chosenLayer } from '../../layers/commands.ts'
import { cleaningParameters, type SketchSettings } from './settings.ts'

/**
 * Upper bounds for the pixels of the two copies; `levelFor` turns them into a number of halvings.
 */
const COARSE_PIXELS = 500_000
const MOST_PIXELS = 4_000_000

interface Wanted {
  readonly document: EditorDocument
  readonly layer: PixelLayer
  readonly settings: SketchSettings
}

/** Answers how to end it. */
export function startPreview(editor: Editor, settings: ReadableStore<SketchSettings>): () => void {
  // The latest wish, shared by all functions here. `update` replaces it, `work` runs until it has
  // served it, and null means that nothing is to be shown.
  let wanted: Wanted | null = null
  let isWorking = false

  function update(): void {
    const scene = editor.state.getSnapshot()
    const { document } = scene
    const layer = chosenLayer(scene)
    const now = settings.getSnapshot()
    const isSeen = now.isShown && now.mode !== 'rectify' && layer?.kind === 'pixels' && !isLocked(document, layer.id)
    if (!isSeen) {
      if (wanted) editor.preview(null)
      wanted = null
    } else if (wanted?.document !== document || wanted.layer !== layer || wanted.settings !== now) {
      // Each change makes a new object, so comparing by identity tells whether a newer wish has
      // arrived.
      wanted = { document, layer, settings: now }
      void work()
    }
  }

  // Only one loop runs at a time. A change during the work just replaces `wanted`, and the loop
  // takes up the latest one next, skipping those in between.
  async function work(): Promise<void> {
    if (isWorking) return
    isWorking = true
    let done: Wanted | null = null
    while (wanted && wanted !== done) {
      const current: Wanted = wanted
      const { raster } = current.layer
      // Halvings needed to get within a number of pixels. 4000 by 3000 has 12 million: for 500,000
      // the root of 24 is about 4.9, so level 3 and 500 by 375; for 4 million it is level 1.
      const levelFor = (pixels: number) =>
        Math.max(0, Math.ceil(Math.log2(Math.sqrt((raster.width * raster.height) / pixels))))
      // Halvings the screen wouldn't show: a scale of 0.25 at one device pixel per pixel gives
      // level 2. Rounding down keeps the copy at least as sharp as the screen, and the 0.01
      // catches logarithms that end just below a whole number.
      const seen = Math.max(0, Math.floor(Math.log2(1 / (editor.view.getSnapshot().scale * devicePixelRatio)) + 0.01))
      const sharp = Math.max(seen, levelFor(MOST_PIXELS))
      // Never finer than the sharp copy. When both levels are equal, one pass is enough.
      const coarse = Math.max(sharp, levelFor(COARSE_PIXELS))
      // Something has to be seen while a slider moves, so the coarse copy is always finished.
      await showCopy(current, coarse, () => wanted !== null)
      // Unlike the coarse copy, this one is given up as soon as anything newer is wanted.
      if (sharp < coarse) await showCopy(current, sharp, () => wanted === current)
      done = current
    }
    isWorking = false
  }

  async function showCopy(current: Wanted, level: number, isWanted: () => boolean): Promise<void> {
    const { layer, document } = current
    const finished = inTurnsWhile(isWanted)
    // A step without a result skips the ones after it, so work that was given up ends at the check
    // below.
    const copy = await finished(reducing(layer.raster, level))
    // The radius has to shrink with the copy: 24 pixels at level 2 become 6.
    const parameters = copy && cleaningParameters(current.settings, copy, 2 ** level)
    const cleaned = parameters && (await finished(bandsOf(sketchLoop(copy, parameters))))
    const raster = cleaned && (await finished(writingRaster(emptyRaster(cleaned), { left: 0, top: 0 }, cleaned)))
    // A late copy must not bring back a document that has changed since.
    if (!raster || wanted?.document !== document) return
    const shown = level === 0 ? { ...layer, raster } : enlarged(layer, { ...layer, raster }, 2 ** level)
    editor.preview(replaceLayer(document, layer.id, () => [shown]))
  }

  const releases = [editor.state.subscribe(update), settings.subscribe(update)]
  // Nothing may have changed yet when the preview starts, so the first look is asked for here.
  update()
  return () => {
    for (const release of releases) release()
    if (wanted) editor.preview(null)
    // Also ends work in progress: both conditions given to `showCopy` fail once this is null.
    wanted = null
  }
}

/** A smaller copy in the place of the layer. The layer's mask stays as large as it is, around the copy. */
function enlarged(layer: PixelLayer, copy: PixelLayer, factor: number): Layer {
  const { id, name, opacity, visible, locked, clipping, blend, mask, left, top, projection } = layer
  // The group carries the opacity, blend, clipping and mask, so the copy inside gets neutral
  // values and none of them counts twice. The scaling acts before the layer's own projection: at
  // factor 4, pixel 10 of the copy stands for pixel 40 of the layer.
  const inner: PixelLayer = {
    ...copy,
    id: `${id}-copy`,
    opacity: 1,
    blend: 'source-over',
    clipping: false,
    mask: null,
    shadow: layer.shadow && { ...layer.shadow, drawn: null },
    projection: combined(projection ?? IDENTITY, scaling(factor, factor)),
    adjustments: activeAdjustments(layer)
      .filter((each) => !each.mask)
      .map((each) => ({ ...each, adjustment: shrunkAdjustment(each.adjustment, factor) })),
  }
  // The mask's place counts from the layer's corner, but on the group from the document's: a mask
  // at 5 in a layer at 100 goes to 105. A projected layer is previewed without its mask.
  const around = mask && !projection ? { ...mask, left: mask.left + left, top: mask.top + top } : null
  const group = { id, name, opacity, visible, locked, clipping, blend, mask: around, adjustments: [] }
  return { kind: 'group', ...group, layers: [inner] }
}
