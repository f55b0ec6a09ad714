// Axis-aligned geometry that every part of the engine shares.

import type { WorldBounds } from '#shared/canvas/scene/viewport.ts'
import type { Frame, Point } from '#shared/canvas/types.ts'

export type SpatialBounds = WorldBounds

/** A world point p shows at p × zoom + (x, y). */
export interface Camera extends Point {
  readonly zoom: number
}

export interface View extends Camera, Frame {}

export function frameOfBounds({ minX, minY, maxX, maxY }: SpatialBounds): Frame {
  return { x: minX, y: minY, width: maxX - minX, height: maxY - minY }
}

export function boundsBetween(a: Point, b: Point): SpatialBounds {
  return { minX: Math.min(a.x, b.x), minY: Math.min(a.y, b.y), maxX: Math.max(a.x, b.x), maxY: Math.max(a.y, b.y) }
}

export function orderBounds({ minX, minY, maxX, maxY }: SpatialBounds): SpatialBounds {
  return boundsBetween({ x: minX, y: minY }, { x: maxX, y: maxY })
}

export function inflate({ minX, minY, maxX, maxY }: SpatialBounds, margin: number): SpatialBounds {
  return { minX: minX - margin, minY: minY - margin, maxX: maxX + margin, maxY: maxY + margin }
}

export function unite(a: SpatialBounds, b: SpatialBounds): SpatialBounds {
  return {
    minX: Math.min(a.minX, b.minX),
    minY: Math.min(a.minY, b.minY),
    maxX: Math.max(a.maxX, b.maxX),
    maxY: Math.max(a.maxY, b.maxY),
  }
}

/** Touching edges count. */
export function overlaps(a: SpatialBounds, b: SpatialBounds): boolean {
  return a.minX <= b.maxX && a.maxX >= b.minX && a.minY <= b.maxY && a.maxY >= b.minY
}

export function encloses(outer: SpatialBounds, inner: SpatialBounds): boolean {
  return outer.minX <= inner.minX && outer.maxX >= inner.maxX && outer.minY <= inner.minY && outer.maxY >= inner.maxY
}

export function containsPoint(bounds: SpatialBounds, { x, y }: Point): boolean {
  return x >= bounds.minX && x <= bounds.maxX && y >= bounds.minY && y <= bounds.maxY
}

/** The part of the world that a view shows, widened by a margin in screen pixels. */
export function worldBoundsOf({ x, y, zoom, width, height }: View, marginPx = 0): SpatialBounds {
  return {
    minX: (-marginPx - x) / zoom,
    minY: (-marginPx - y) / zoom,
    maxX: (width + marginPx - x) / zoom,
    maxY: (height + marginPx - y) / zoom,
  }
}

/** The camera at another zoom that keeps the world point under a screen point where it is. */
export function zoomAround(camera: Camera, zoom: number, anchor: Point): Camera {
  const ratio = zoom / camera.zoom
  return { x: anchor.x - (anchor.x - camera.x) * ratio, y: anchor.y - (anchor.y - camera.y) * ratio, zoom }
}

export function snapToDevicePixel(length: number, devicePixelRatio: number): number {
  return Math.round(length * devicePixelRatio) / devicePixelRatio
}
