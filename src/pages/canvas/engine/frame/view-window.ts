import type { Point } from '#shared/canvas/types.ts'
import { VIEW_MARGIN_PX } from '../constants.ts'
import { encloses, worldBoundsOf, type SpatialBounds, type View } from './boxes.ts'

/** Titles and outlines reach this far beyond a box, so its owner must be drawn before the box itself shows. */
const OVERHANG_PX = 40
/** After zooming in this far, most of the window lies outside the view. */
const LARGEST_ZOOM_GROWTH = 1.4

/** A world rectangle somewhat larger than the view. What lies in it is looked up once, not on every frame of a pan. */
export interface ViewWindow {
  readonly bounds: SpatialBounds
  readonly zoom: number
}

/** What shows of the world, with what reaches into the view. */
export const shownBoundsOf = (view: View): SpatialBounds => worldBoundsOf(view, OVERHANG_PX)

/** Where the next window will lie when a pan that has come this far goes on. */
export function boundsAhead(from: View, { x, y }: Point): SpatialBounds {
  const way = { x: x - from.x, y: y - from.y }
  const reach = (VIEW_MARGIN_PX - OVERHANG_PX) / Math.max(Math.abs(way.x), Math.abs(way.y))
  return worldBoundsOf({ ...from, x: from.x + way.x * reach, y: from.y + way.y * reach }, VIEW_MARGIN_PX)
}

/** The same window while it still serves the view, else a new one around it. */
export function followView(window: ViewWindow | null, view: View): ViewWindow {
  const serves =
    window !== null && view.zoom <= window.zoom * LARGEST_ZOOM_GROWTH && encloses(window.bounds, shownBoundsOf(view))
  return serves ? window : { bounds: worldBoundsOf(view, VIEW_MARGIN_PX), zoom: view.zoom }
}
