/*
 * Draws a node's waveform into one Graphics and redraws it only when the source, status, revision
 * or size has changed. Each update is compared with what the overview recorded at its last paint,
 * then hides, stretches, keeps or redraws the shapes. Shapes are white, so a tint alone can
 * recolour them without a redraw.
 */
import type { Graphics } from 'pixi.js'
import type { Size } from '#shared/canvas/types.ts'
import { clamp } from '#shared/kit/values.ts'
import { cardSize, COLORS, createDrawing, polyline, type CardTone } from '../look.ts'
import type { WaveformPreview } from './waveform-preview-store.ts'

const BAR_PITCH = 6
const WHITE = 0xffffff
const TINTS: Readonly<Record<CardTone, number>> = {
  neutral: COLORS.text,
  running: COLORS.running,
  selected: COLORS.gold,
}

/** The sound of an audio node as its card shows it. */
export interface AudioOverview {
  readonly graphics: Graphics
  sourceIdentity: string
  status: 'hidden' | WaveformPreview['status']
  /**
   * Painting without a preview records -1, which no stored preview has, as their revisions start
   * at 0.
   */
  previewRevision: number
  /** At scale 1. */
  painted: Size
}

export interface AudioOverviewInput extends Size {
  readonly sourceIdentity: string
  readonly preview: WaveformPreview | null
  readonly sourceUnavailable: boolean
  readonly tone: CardTone
}

export const createAudioOverview = (): AudioOverview => ({
  graphics: createDrawing(),
  sourceIdentity: '',
  status: 'hidden',
  previewRevision: -1,
  painted: { width: 0, height: 0 },
})

/** Where the waveform lies within a card. */
export function waveformBox(card: Size) {
  // A card of 480 by 156 gives left 24, width 432, middle 78 and height 112. Below a width of 192
  // the margin shrinks to an eighth of the card.
  const left = Math.min(24, card.width / 8)
  return { left, width: card.width - 2 * left, middle: card.height / 2, height: Math.min(112, card.height * 0.72) }
}

/** Each bar shows the loudest peak of its stretch. */
export function resamplePeaks(peaks: readonly number[], width: number): number[] {
  const count = Math.max(1, Math.floor(width / BAR_PITCH))
  const startOf = (bar: number) => Math.floor((bar * peaks.length) / count)
  // With 192 peaks and a width of 432 there are 72 bars, and bar 1 takes peaks 2 to 4. When peaks
  // are fewer than bars, each bar still reads one, so neighbours repeat it; an empty list gives
  // zeros.
  return Array.from({ length: count }, (_, bar) =>
    Math.max(0, ...peaks.slice(startOf(bar), Math.max(startOf(bar) + 1, startOf(bar + 1)))),
  )
}

export function paintWaveformBars(drawing: Graphics, peaks: readonly number[], card: Size, alpha = 0.46): void {
  const box = waveformBox(card)
  const bars = resamplePeaks(peaks, box.width)
  // Dividing by the real number of bars spreads the remainder, so the bars fill the box from edge
  // to edge.
  const pitch = box.width / bars.length
  const width = clamp(0.54 * pitch, 1.5, 3.25)
  for (const [index, peak] of bars.entries()) {
    // In a box 112 high a full peak is 94 tall, and silence keeps a stub of 1.5.
    const height = Math.max(1.5, clamp(peak, 0, 1) * Math.max(4, box.height - 18))
    drawing.roundRect(box.left + (index + 0.5) * pitch - width / 2, box.middle - height / 2, width, height, width / 2)
  }
  drawing.fill({ color: WHITE, alpha })
}

export function paintWaveformUnavailable(drawing: Graphics, card: Size): void {
  const { left, width, middle } = waveformBox(card)
  const centre = left + width / 2
  const gap = Math.min(16, 0.08 * width)
  polyline(drawing, left, middle, centre - gap, middle)
  polyline(drawing, centre + gap, middle, left + width, middle).stroke({ color: WHITE, alpha: 0.24, width: 1 })
  drawing.circle(centre, middle, 6).stroke({ color: WHITE, alpha: 0.42, width: 1 })
  // The slash reaches about 4.6 from the centre and so stays within the ring of radius 6.
  polyline(drawing, centre - 3.25, middle + 3.25, centre + 3.25, middle - 3.25)
  drawing.stroke({ color: WHITE, alpha: 0.52, width: 1.2 })
}

export function updateAudioOverview(overview: AudioOverview, input: AudioOverviewInput): void {
  const { graphics, painted } = overview
  const sourceIdentity = input.sourceIdentity.trim()
  const card = cardSize(input)
  graphics.visible = sourceIdentity !== ''
  // The empty identity differs from the next real one, so a source that returns is drawn anew.
  if (!sourceIdentity) return void Object.assign(overview, { sourceIdentity, status: 'hidden', previewRevision: -1 })
  const preview = input.preview?.sourceIdentity === sourceIdentity ? input.preview : null
  const sameSource = sourceIdentity === overview.sourceIdentity
  graphics.tint = TINTS[preview?.status === 'ready' ? 'neutral' : input.tone]
  // Until a preview arrives, the old drawing of the same source is stretched to the new size. The
  // division holds because a recorded identity implies an earlier paint that also recorded its
  // size.
  if (!preview && !input.sourceUnavailable && sameSource) {
    return void graphics.scale.set(card.width / painted.width, card.height / painted.height)
  }

  const status = input.sourceUnavailable ? 'unavailable' : (preview?.status ?? 'loading')
  const previewRevision = preview?.revision ?? -1
  const sameSize = Math.abs(card.width - painted.width) + Math.abs(card.height - painted.height) <= 0.000001
  // Comes before the early return, because an earlier stretch may have left another scale on
  // shapes that need no redraw.
  graphics.scale.set(1)
  if (sameSource && sameSize && status === overview.status && previewRevision === overview.previewRevision) return
  graphics.clear()
  // Loading, and a ready preview without peaks, end in the faint row: the single peak 0.04 repeats
  // over all bars, 3.76 tall on a card 156 high.
  if (status === 'unavailable') paintWaveformUnavailable(graphics, card)
  else if (status === 'ready' && preview?.peaks.length) paintWaveformBars(graphics, preview.peaks, card)
  else paintWaveformBars(graphics, [0.04], card, 0.24)
  Object.assign(overview, { sourceIdentity, status, previewRevision, painted: card })
}
