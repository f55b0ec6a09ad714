/*
 * Measures how the tones are spread in what an adjustment receives, for the controls to draw. The
 * hook measures again when the content or the enabled earlier adjustments change, and breaks off
 * the measurement before. A group is merged into one layer first; the layer is then drawn at a
 * reduced size with the earlier adjustments, and its pixels are counted. A failed or aborted
 * measurement leaves the last histogram standing.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { Pixels } from '#shared/extensions/editor/pixels/loop.ts'
import type { ChannelName } from '#shared/extensions/editor/parameters/types.ts'
import { createStore } from '#shared/kit/store.ts'
import { useStore } from '../../../ui/use-store.ts'
import { pixelLayer } from '../../document/layers.ts'
import { emptyRaster } from '../../document/raster.ts'
import type { Layer, LayerAdjustment, PixelLayer } from '../../document/types.ts'
import { inTurnsWhile, reducedLayer } from '../../drawing/looks.ts'
import type { Editor } from '../../editor/types.ts'

/** How often each value from 0 to 255 occurs, from 0 to 1. */
export type Histogram = Readonly<Record<ChannelName, readonly number[]>>

/** More pixels do not change its shape. */
const MOST_PIXELS = 260_000

export function histogramOf({ data }: Pixels): Histogram {
  const counts = [0, 1, 2].map(() => new Float64Array(256)) as [Float64Array, Float64Array, Float64Array]
  for (let at = 0; at < data.length; at += 4) {
    // Counts by opacity: a clear pixel adds nothing, a half clear one about half.
    const weight = data[at + 3]!
    for (let channel = 0; channel < 3; channel++) counts[channel]![data[at + channel]!]! += weight
  }
  const [red, green, blue] = counts
  // The joint curve adds up how often a value occurs in the three channels; it is not the
  // brightness of the pixels.
  return {
    rgb: shares(red.map((count, value) => count + green[value]! + blue[value]!)),
    red: shares(red),
    green: shares(green),
    blue: shares(blue),
  }
}

/** A single colour, like a white ground, must not press everything else to the floor. */
function shares(counts: Float64Array): readonly number[] {
  // The sixth highest of 256 counts sets the scale, so up to five peaks may be cut off at 1. That
  // count itself reaches 1 / 1.15, about 0.87. With five values or fewer in use it is 0, and the
  // highest count serves, or 1 if all are empty, which avoids dividing by zero.
  const high = counts.toSorted()[250]!
  const most = high > 0 ? high * 1.15 : Math.max(1, ...counts)
  return Array.from(counts, (count) => Math.min(1, count / most))
}

/** Of what an adjustment gets to work on: the layer after those that come before it. */
export function useHistogram(editor: Editor, layer: Layer, adjustment: LayerAdjustment): Histogram | null {
  const [histogram] = useState(() => createStore<Histogram | null>(null))
  // The adjustment itself is left out, so moving its own controls does not measure again.
  const earlier = layer.adjustments.slice(0, layer.adjustments.indexOf(adjustment))
  const content = layer.kind === 'pixels' ? layer.raster : layer.layers
  // As text, since the list is a new array on each render and would start the effect every time.
  const settings = JSON.stringify(earlier.filter(({ enabled }) => enabled).map((each) => each.adjustment))

  // Sees the latest layer and adjustments without making them reasons to run again.
  const measure = useEffectEvent(async (signal: AbortSignal): Promise<void> => {
    // Without a histogram the curve can still be drawn.
    const next = await measured(editor, layer, earlier, signal).catch(() => null)
    // A measurement that was overtaken must not replace a newer one.
    if (next && !signal.aborted) histogram.set(next)
  })
  useEffect(() => {
    const controller = new AbortController()
    void measure(controller.signal)
    return () => controller.abort()
  }, [content, settings])

  return useStore(histogram)
}

async function measured(
  editor: Editor,
  layer: Layer,
  adjustments: readonly LayerAdjustment[],
  signal: AbortSignal,
): Promise<Histogram | null> {
  const source = await pixelsOf(editor, layer, signal)
  const { width, height } = source.raster
  // Each level is reckoned as half the width and height. 4000 by 3000 is 46 times the limit, the
  // root is 6.8 and its logarithm 2.8, so level 3: about 500 by 375. Small pictures would give a
  // negative level and stay at 0.
  const level = Math.max(0, Math.ceil(Math.log2(Math.sqrt((width * height) / MOST_PIXELS))))
  const finished = inTurnsWhile(() => !signal.aborted)
  const pixels = await reducedLayer({ ...source, adjustments }, level, finished)
  return pixels && histogramOf(pixels)
}

async function pixelsOf(editor: Editor, layer: Layer, signal: AbortSignal): Promise<PixelLayer> {
  if (layer.kind === 'pixels') return layer
  // An empty result is replaced by a single clear pixel, whose histogram is 0 throughout.
  const merged = await editor.rendering.merged(layer.layers, signal)
  return pixelLayer(layer.name, merged?.raster ?? emptyRaster({ width: 1, height: 1 }), { left: 0, top: 0 })
}
