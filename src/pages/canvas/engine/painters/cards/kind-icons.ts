/*
 * Draws the small icon of a content kind or group into a drawing that is reused between kinds.
 * `drawKindIcon` empties it and looks the kind up in a table of painters, which share one line
 * style. Icons are centred on y 0 but start at x 0, so a caller centring one shifts it sideways
 * only.
 */
import type { Graphics } from 'pixi.js'
import type { ContentKind } from '#shared/canvas/types.ts'
import { COLORS, polyline } from '../look.ts'

export type IconKind = ContentKind | 'group'
export const ICON_WIDTH = 16

const LINE = { color: COLORS.text, width: 1.15, cap: 'round', join: 'round' } as const

/**
 * The closing stroke also covers shapes already in the path, such as the page outline of
 * `document` or `text`.
 */
function strokeSegments(icon: Graphics, segments: readonly number[][], style?: object): void {
  for (const segment of segments) polyline(icon, ...segment)
  icon.stroke({ ...LINE, ...style })
}

/** Each in a box from x 0 to 16 and y −7 to 7. */
const ICONS: Readonly<Record<IconKind, (icon: Graphics) => void>> = {
  image(icon) {
    icon.circle(5.2, -2, 1.2).fill(LINE.color).roundRect(1, -6, 14, 12, 2.5)
    strokeSegments(icon, [[2, 4.6, 5.6, 1.4, 7.6, 3, 11, -0.6, 14.8, 3]])
  },
  video(icon) {
    icon.poly([6.3, -2.8, 10.9, 0, 6.3, 2.8]).fill(LINE.color).roundRect(1, -6, 14, 12, 2.5).stroke(LINE)
  },
  document(icon) {
    icon.poly([2.8, -6.5, 9.5, -6.5, 13.2, -2.8, 13.2, 6.5, 2.8, 6.5], true)
    strokeSegments(icon, [
      [9.3, -6.3, 9.3, -2.6, 13, -2.6],
      [5.5, 0.6, 10.5, 0.6],
      [5.5, 3.4, 10.5, 3.4],
    ])
  },
  text(icon) {
    icon.roundRect(2, -6.5, 12, 13, 2.5)
    strokeSegments(icon, [
      [5, -3, 11, -3],
      [5, 0, 11, 0],
      [5, 3, 8.5, 3],
    ])
  },
  audio(icon) {
    // Bars stand 3.4 apart from x 2.9 and mirror around y 0: the second, at 6.3, runs from -6 to
    // 6.
    const bars = [2, 6, 4, 1.5].map((half, index) => [2.9 + index * 3.4, -half, 2.9 + index * 3.4, half])
    strokeSegments(icon, bars, { width: 1.25 })
  },
  table(icon) {
    // The outline has its own stroke because the grid is thinner and fainter.
    icon.roundRect(1.5, -6.5, 13, 13, 2.5).stroke(LINE)
    const lines = [-2.2, 2.2].flatMap((at) => [
      [8 + at, -6.2, 8 + at, 6.2],
      [1.8, at, 14.2, at],
    ])
    strokeSegments(icon, lines, { width: 0.9, alpha: 0.65 })
  },
  group(icon) {
    for (const x of [2, 9.2]) for (const y of [-6, 1.2]) icon.roundRect(x, y, 4.8, 4.8, 1.2)
    icon.stroke(LINE)
  },
}

export function drawKindIcon(icon: Graphics, kind: IconKind | null): void {
  // Clearing comes first, so null leaves an empty drawing.
  icon.clear()
  if (kind) ICONS[kind](icon)
}
