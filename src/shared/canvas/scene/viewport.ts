/*
 * Converts points and frames between world and screen space and works out the viewport that shows
 * given bounds. A camera's x and y are the screen position of the world origin, and its zoom
 * scales around that origin. Fitting normalizes the viewport first, then takes off the insets,
 * then picks the zoom, and places the camera last because its offset depends on that zoom.
 */
import { clamp, finiteOr } from '#shared/kit/values.ts'
import { FIT_PADDING, MAX_ZOOM, MIN_ZOOM } from '../constants.ts'
import type { Frame, Point, Size } from '../types.ts'
import type { SceneViewport } from './types.ts'

export interface WorldBounds {
  readonly minX: number
  readonly minY: number
  readonly maxX: number
  readonly maxY: number
}

/** The parts of the canvas that panels cover, in canvas pixels. */
export type ViewportInsets = Readonly<Partial<Record<'left' | 'top' | 'right' | 'bottom', number>>>

export interface ZoomLimits {
  readonly minZoom?: number
  readonly maxZoom?: number
}

export interface FitOptions extends ZoomLimits {
  readonly insets?: ViewportInsets
  readonly padding?: number
}

type Camera = Pick<SceneViewport, 'x' | 'y' | 'zoom'>

/**
 * A zoom that is not finite counts as 1 before clamping. A caller can bring the maximum below
 * MAX_ZOOM but not above it, while a finite minZoom replaces MIN_ZOOM outright.
 */
export function clampZoom(zoom: number, { minZoom, maxZoom }: ZoomLimits = {}): number {
  return clamp(finiteOr(zoom, 1), finiteOr(minZoom, MIN_ZOOM), Math.min(MAX_ZOOM, finiteOr(maxZoom, MAX_ZOOM)))
}

export function normalizeViewport(viewport: Partial<SceneViewport>, limits?: ZoomLimits): SceneViewport {
  const deviceScaleFactor = finiteOr(viewport.deviceScaleFactor, 1)
  return Object.freeze({
    x: finiteOr(viewport.x, 0),
    y: finiteOr(viewport.y, 0),
    zoom: clampZoom(viewport.zoom ?? 1, limits),
    width: Math.max(0, finiteOr(viewport.width, 0)),
    height: Math.max(0, finiteOr(viewport.height, 0)),
    deviceScaleFactor: deviceScaleFactor > 0 ? deviceScaleFactor : 1,
  })
}

export const equalCameras = (a: Camera, b: Camera): boolean => a.x === b.x && a.y === b.y && a.zoom === b.zoom

export const worldToScreen = ({ x, y }: Point, camera: Camera): Point => ({
  x: x * camera.zoom + camera.x,
  y: y * camera.zoom + camera.y,
})

/**
 * Undoes worldToScreen, so the zoom must not be zero. With camera x 100 and zoom 2, world 30 lies
 * at screen 160, and (160 - 100) / 2 gives 30 again.
 */
export const screenToWorld = ({ x, y }: Point, camera: Camera): Point => ({
  x: (x - camera.x) / camera.zoom,
  y: (y - camera.y) / camera.zoom,
})

export const frameToScreen = (frame: Frame, camera: Camera): Frame => ({
  ...worldToScreen(frame, camera),
  width: frame.width * camera.zoom,
  height: frame.height * camera.zoom,
})

export const boundsOfFrame = ({ x, y, width, height }: Frame): WorldBounds => ({
  minX: x,
  minY: y,
  maxX: x + width,
  maxY: y + height,
})

/** The canvas less its insets; a size may come out negative. */
export function availableRectangle({ width, height }: Size, insets: ViewportInsets = {}): Frame {
  const inset = (side: keyof ViewportInsets) => Math.max(0, finiteOr(insets[side], 0))
  return {
    x: inset('left'),
    y: inset('top'),
    width: width - inset('left') - inset('right'),
    height: height - inset('top') - inset('bottom'),
  }
}

export function fitViewportToBounds(
  bounds: WorldBounds,
  viewport: SceneViewport,
  options: FitOptions = {},
): SceneViewport {
  const normalized = normalizeViewport(viewport, options)
  const room = availableRectangle(normalized, options.insets)
  // Insets can cover the whole canvas. There is then nothing to fit into, and the camera stays
  // where it was.
  if (room.width <= 0 || room.height <= 0) return normalized
  // The cap keeps the padding from eating up a small room: a shorter side of 40 allows at most
  // 19.5 per edge, which leaves 1 pixel.
  const padding = Math.min(
    finiteOr(options.padding, FIT_PADDING),
    Math.max(0, Math.min(room.width, room.height) / 2 - 0.5),
  )
  // Bounds narrower than 1 count as 1, so a single point does not divide by zero.
  const fit = (roomSide: number, boundsSide: number) => Math.max(1, roomSide - 2 * padding) / Math.max(1, boundsSide)
  // The smaller ratio wins so that both sides fit. A room of 800 by 600 with padding 50 and bounds
  // of 1400 by 500 gives 0.5 and 1, hence 0.5. A minZoom above that value still prevails, and the
  // bounds then overflow.
  const zoom = clampZoom(
    Math.min(fit(room.width, bounds.maxX - bounds.minX), fit(room.height, bounds.maxY - bounds.minY)),
    options,
  )
  // Brings the centre of the bounds to the centre of the room. With room x 200 and width 800 that
  // centre is 600; a bounds centre of 300 at zoom 0.5 needs x = 600 - 150 = 450.
  return Object.freeze({
    ...normalized,
    zoom,
    x: room.x + room.width / 2 - ((bounds.minX + bounds.maxX) / 2) * zoom,
    y: room.y + room.height / 2 - ((bounds.minY + bounds.maxY) / 2) * zoom,
  })
}
