// Values that several parts of the canvas read. Zoom limits, grid size and card radius are in src/shared/canvas/constants.ts.

import { clamp, finiteOr } from '#shared/kit/values.ts'

/** World units. */
export const SLICE_RADIUS = 8
export const GROUP_RADIUS = 18
/** The room above a node that its title line takes. */
export const TITLE_CLEARANCE_WORLD = 28

/** Screen pixels around the view within which nodes and links count as visible. */
export const VIEW_MARGIN_PX = 160

/** A screen distance becomes a world distance by dividing by a zoom of at least this. */
export const SMALLEST_REACH_ZOOM = 0.15
export const screenToWorldDistance = (pixels: number, zoom: number) => pixels / Math.max(SMALLEST_REACH_ZOOM, zoom)

export const NAVIGATION_DURATION_MS = 240
/** How long input must be quiet before surfaces are redrawn for the zoom, and before media elements come and go. */
export const VIEWPORT_QUALITY_IDLE_MS = 140
export const MEDIA_RESIDENCY_IDLE_MS = 200

/** Screen pixels. Toolbars are centred in an envelope of this height; the width rule is in toolbars/toolbar-placement.ts. */
export const TOOLBAR = Object.freeze({
  height: 44,
  gap: 8,
  margin: 8,
  hysteresis: 24,
  /** Above this line a toolbar is level with the add bar, and has to begin to the right of it. */
  addBarBottom: 60,
  addBarRight: 202,
  padding: 6,
  buttonWidth: 32,
  buttonGap: 2,
  labelWidth: 32,
  separatorWidth: 9,
})

export const DEFAULT_GROUP_Z_INDEX = -1000
/** Every group lies below every node, whatever `zIndex` it was given. */
export const groupStackingIndex = (zIndex: number = DEFAULT_GROUP_Z_INDEX) => zIndex - 1_000_000

/** What the multi-selection toolbar writes into `data-selection-key`. */
export const multiSelectionKey = (nodeIds: Iterable<string>) => [...nodeIds].sort().join('|')

/** The factor at which texts are rasterised for a view, in half steps so that a small zoom change redraws nothing. */
export function viewportRasterFactor(
  { zoom, deviceScaleFactor }: { readonly zoom: number; readonly deviceScaleFactor: number },
  { minimum = 1, maximum = 6 }: { readonly minimum?: number; readonly maximum?: number } = {},
): number {
  return clamp(Math.ceil(finiteOr(zoom * deviceScaleFactor, 1) * 2) / 2, minimum, maximum)
}

/** The attributes by which page elements over the canvas speak to the gestures. */
export const CANVAS_ATTRIBUTES = Object.freeze({
  nodeId: 'data-canvas-v3-node-id',
  ignoreGesture: 'data-canvas-v3-ignore-canvas-gesture',
  viewportDock: 'data-canvas-v3-viewport-dock',
  /** A port element names its node; port id (default by role), role ("source" by default) and anchor are optional. */
  connectionNodeId: 'data-canvas-v3-connection-node-id',
  connectionPortId: 'data-canvas-v3-connection-port-id',
  connectionRole: 'data-canvas-v3-connection-role',
  connectionAnchorX: 'data-canvas-v3-connection-anchor-world-x',
  connectionAnchorY: 'data-canvas-v3-connection-anchor-world-y',
  /** Written on the root by the engine. */
  spacePan: 'data-canvas-v3-space-pan',
  cursor: 'data-canvas-v3-cursor',
})
