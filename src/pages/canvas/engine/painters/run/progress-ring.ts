import { Container, type Graphics, type Text } from 'pixi.js'
import type { MediaKind, Size } from '#shared/canvas/types.ts'
import { clamp } from '#shared/kit/values.ts'
import { createLabel, fontOf } from '../fonts.ts'
import { COLORS, createDrawing, polyline } from '../look.ts'

/** The ring is drawn 100 units wide and scaled to its card. */
const RADIUS = 42
const START_ANGLE = -Math.PI / 2
const SWEEP = 2 * Math.PI
const TURN_PER_SECOND = 3.4
const ARC = { color: COLORS.text, width: 4.6, cap: 'round' } as const
const VALUE_FONT = { size: 28.5, weight: '500' } as const
const SIGN_FONT = { size: 12.3 } as const

export interface ProgressRing {
  readonly root: Container
  readonly arc: Graphics
  readonly symbol: Graphics
  readonly percentageLabel: Text
  readonly percentSign: Text
  determinate: boolean
  valueKey: string
}

const SYMBOLS: Readonly<Record<MediaKind, (symbol: Graphics) => unknown>> = {
  audio: (symbol) => [3, 7, 11, 7, 3].map((half, bar) => polyline(symbol, bar * 5 - 10, -half, bar * 5 - 10, half)),
  video: (symbol) => polyline(symbol.roundRect(-14, -9, 19, 18, 4), 5, -2.5, 14, -7, 14, 7, 5, 2.5),
  image: (symbol) => polyline(symbol.roundRect(-12, -12, 24, 24, 5), -11.5, 7, -4.5, 0, -0.5, 4, 5, -3, 11.5, 4),
}

export function createProgressRing(): ProgressRing {
  const track = createDrawing()
    .circle(0, 0, RADIUS)
    .stroke({ ...ARC, alpha: 0.2 })
  const parts = {
    arc: createDrawing(),
    symbol: createDrawing(),
    percentageLabel: createLabel(fontOf(VALUE_FONT), { anchor: { x: 1, y: 0.5 } }),
    percentSign: createLabel(fontOf(SIGN_FONT), { text: '%', anchor: { x: 0, y: 0.5 }, y: 5 }),
  }
  const root = new Container({ children: [track, ...Object.values(parts)] })
  return { ...parts, root, determinate: false, valueKey: '' }
}

export function layoutProgressRing({ root, symbol }: ProgressRing, { width, height }: Size, kind: MediaKind): void {
  const side = Math.min(width, height)
  root.position.set(width / 2, height / 2)
  root.scale.set(Math.min(0.58 * side, clamp(0.31 * side, 56, 88)) / 100)
  SYMBOLS[kind](symbol.clear())
  symbol.stroke({ color: COLORS.text, width: 1.8, alpha: 0.75, cap: 'round', join: 'round' })
}

/** Without a percent the ring shows a turning arc around the symbol of its kind. */
export function setProgressRingValue(ring: ProgressRing, percent: number | null): void {
  const { arc, symbol, percentageLabel, percentSign } = ring
  const valueKey = String(percent ?? 'unknown')
  if (valueKey === ring.valueKey) return
  ring.valueKey = valueKey
  ring.determinate = percentageLabel.visible = percentSign.visible = percent !== null
  symbol.visible = percent === null
  const sweep = percent === null ? 0.44 * Math.PI : (SWEEP * percent) / 100
  arc.clear()
  if (sweep > 0)
    arc.arc(0, 0, RADIUS, START_ANGLE, START_ANGLE + sweep).stroke({ ...ARC, alpha: ring.determinate ? 1 : 0.72 })
  if (percent === null) return
  arc.rotation = 0
  percentageLabel.text = valueKey
  percentageLabel.x = (fontOf(VALUE_FONT).widthOf(valueKey) - fontOf(SIGN_FONT).widthOf('%') - 2) / 2
  percentSign.x = percentageLabel.x + 2
}

export function turnProgressRing({ arc, determinate }: ProgressRing, seconds: number): void {
  if (!determinate) arc.rotation = (arc.rotation + seconds * TURN_PER_SECOND) % (2 * Math.PI)
}
