// The colours, fonts and zoom thresholds that all painters share. The colours follow src/pages/ui/tokens.css.

import { Graphics, type Container, type GraphicsOptions } from 'pixi.js'
import type { Size } from '#shared/canvas/types.ts'
import { clamp, finiteOr } from '#shared/kit/values.ts'

export const COLORS = Object.freeze({
  ground: 0x101214,
  card: 0x1d2126,
  tableBody: 0x181b1f,
  tableHeader: 0x262b32,
  gridLine: 0x444b56,
  text: 0xe4ebf6,
  secondaryText: 0xa3abb8,
  veil: 0x07080b,
  gold: 0xd9b163,
  running: 0x9db8ff,
  danger: 0xf2837b,
})

export type CardTone = 'neutral' | 'running' | 'selected'

export const BORDER_TONES: Readonly<Record<CardTone, { readonly color: number; readonly alpha: number }>> = {
  neutral: { color: 0xffffff, alpha: 0.11 },
  running: { color: COLORS.running, alpha: 0.36 },
  selected: { color: COLORS.gold, alpha: 1 },
}

/** Below this zoom a card is its colour or picture alone: titles, texts and plain outlines are left out. */
export const FAR_ZOOM = 0.22
const NEAR_ZOOM = 0.32

/** 0 in the far view, 1 where there is room for texts. */
export const detailAtZoom = (zoom: number): number => clamp((zoom - FAR_ZOOM) / (NEAR_ZOOM - FAR_ZOOM), 0, 1)

/** The sketch of a text or table gives way to the real one. */
export const showsTextAt = (zoom: number): boolean => detailAtZoom(zoom) >= 0.4

export const usableSide = (length: unknown, fallback = 1): number => Math.max(1, finiteOr(length, fallback))
export const cardSize = ({ width, height }: Size): Size => ({ width: usableSide(width), height: usableSide(height) })

/** Always batched: left to itself the library gives a detailed drawing a draw call and buffers of its own. */
export function createDrawing(options?: GraphicsOptions): Graphics {
  const drawing = new Graphics(options)
  drawing.context.batchMode = 'batch'
  return drawing
}

export interface CardShape extends Size {
  readonly radius: number
  /** Only to be seen from afar, where a corner is a few pixels wide. */
  readonly isCoarse: boolean
}

const COARSE_CORNER = [0, 1, 2, 3].map((step) => (step * Math.PI) / 6)

/** Continues a drawing with a rounded card. A coarse one has a quarter of the points, and looks the same from afar. */
export function cardOutline(drawing: Graphics, { width, height, radius, isCoarse }: CardShape): Graphics {
  if (!isCoarse) return drawing.roundRect(0, 0, width, height, radius)
  const corners = COARSE_CORNER.map(
    (angle) => [radius * (1 - Math.cos(angle)), radius * (1 - Math.sin(angle))] as const,
  )
  const backwards = corners.toReversed()
  return drawing.poly(
    [
      ...corners.map(([x, y]) => ({ x, y })),
      ...backwards.map(([x, y]) => ({ x: width - x, y })),
      ...corners.map(([x, y]) => ({ x: width - x, y: height - y })),
      ...backwards.map(([x, y]) => ({ x, y: height - y })),
    ],
    true,
  )
}

/** Textures and text styles are shared, and stay. */
export function destroyTree(root: Container): void {
  root.destroy({ children: true, context: true })
}

/** Continues a drawing with an open line through x, y pairs. */
export function polyline(drawing: Graphics, ...points: number[]): Graphics {
  return drawing.poly(points, false)
}
