/*
 * Draws the marks in the middle of a media card: a line glyph for its kind, or a round play badge.
 * Both add to a drawing that the caller owns and has to clear beforehand. Glyph shapes are given
 * as shares of a box, which `at` turns into card points, so one set of numbers serves each card
 * size.
 */
import type { Graphics } from 'pixi.js'
import type { MediaKind, Size } from '#shared/canvas/types.ts'
import { clamp } from '#shared/kit/values.ts'
import { COLORS, polyline } from '../look.ts'

interface GlyphBox extends Size {
  readonly color: number
  readonly line: { readonly color: number; readonly width: number; readonly alpha: number }
  /** From shares of the box to points of the card. */
  readonly at: (x: number, y: number) => [number, number]
}

function strokeFrame(drawing: Graphics, { at, width, height, line }: GlyphBox): void {
  drawing.roundRect(...at(0, 0), width, height, Math.max(3, 0.09 * width)).stroke(line)
}

const GLYPHS: Readonly<Record<MediaKind, (drawing: Graphics, box: GlyphBox) => void>> = {
  image(drawing, box) {
    const { at, width, color, line } = box
    strokeFrame(drawing, box)
    drawing.circle(...at(0.29, 0.31), Math.max(2.1, 0.055 * width)).fill({ color, alpha: 0.62 })
    polyline(drawing, ...at(0.13, 0.8), ...at(0.36, 0.54), ...at(0.5, 0.68), ...at(0.68, 0.43), ...at(0.87, 0.72))
    drawing.stroke(line)
  },
  video(drawing, box) {
    const { at, line } = box
    strokeFrame(drawing, box)
    drawing.poly([...at(0.4, 0.3), ...at(0.66, 0.5), ...at(0.4, 0.7)], true).stroke({ ...line, join: 'round' })
  },
  audio(drawing, { at, height, color }) {
    // The index runs from 0 to 6, so the bars span the whole box. Each is centred on its height: a
    // share of 0.56 reaches from 0.22 to 0.78.
    for (const [index, share] of [0.22, 0.56, 1, 0.66, 0.84, 0.44, 0.2].entries()) {
      const [x, y] = at(index / 6, 0.5 - share / 2)
      drawing.roundRect(x - 1.1, y, 2.2, share * height, 1.1)
    }
    // One fill paints all the bars gathered in the path.
    drawing.fill({ color, alpha: 0.68 })
  },
}

/** What stands in the middle of a card that has nothing to show. */
export function drawPlaceholderGlyph(drawing: Graphics, kind: MediaKind, card: Size, color: number): void {
  // A shorter side of 220 gives 37.4; one below 200 stays at 34, even if the glyph then takes up
  // more of the card.
  const width = clamp(0.17 * Math.min(card.width, card.height), 34, 42)
  const height = 0.76 * width
  GLYPHS[kind](drawing, {
    width,
    height,
    color,
    line: { color, width: clamp(0.038 * width, 1.4, 1.65), alpha: 0.68 },
    at: (x, y) => [card.width / 2 + (x - 0.5) * width, card.height / 2 + (y - 0.5) * height],
  })
}

/**
 * The shorter side decides: 100 by 80 gives 16, and from 130 on the radius stays 26.
 */
export const playBadgeRadius = ({ width, height }: Size): number => Math.min(26, width / 5, height / 5)

/** Tells a video's poster from a picture. A press on it plays the video. */
export function drawPlayBadge(drawing: Graphics, card: Size): void {
  const radius = playBadgeRadius(card)
  const [x, y] = [card.width / 2, card.height / 2]
  drawing.circle(x, y, radius).fill({ color: COLORS.veil, alpha: 0.46 })
  // The tip lies farther from the centre than the left edge, which brings the triangle's centre of
  // mass close to the circle's middle.
  drawing
    .poly([x - 0.24 * radius, y - 0.36 * radius, x + 0.38 * radius, y, x - 0.24 * radius, y + 0.36 * radius])
    .fill({ color: 0xffffff, alpha: 0.92 })
}
