/*
 * Turns a scene snapshot into what the minimap draws and into conversions between world and panel.
 * The builder collects and caches the geometry, a window of the world is chosen around scene and
 * view, and one scale with centring offsets maps it to the panel. Passing the last worldBounds
 * back as previousWorldBounds keeps the window steady. The returned functions stay bound to the
 * window and scale of their own model, so a new model needs its own.
 */
import { unionFrames } from '#shared/canvas/layout/frames.ts'
import type { SceneSnapshot, SceneViewport } from '#shared/canvas/scene/types.ts'
import { boundsOfFrame, type WorldBounds } from '#shared/canvas/scene/viewport.ts'
import type { Frame, Point, Size } from '#shared/canvas/types.ts'
import { clamp, compareCodeUnits, finiteOr } from '#shared/kit/values.ts'
import { encloses, frameOfBounds, inflate, unite, worldBoundsOf } from '../../engine/frame/boxes.ts'
import type { PresentedFrameSource } from '../../core/presented-frames.ts'

/** In panel pixels. */
export interface MinimapRect extends Frame {
  readonly id: string
  readonly kind: 'node' | 'group' | 'viewport'
  readonly selected: boolean
}

export interface MinimapModel {
  /** Bottom first. */
  readonly nodeRects: readonly MinimapRect[]
  readonly groupRects: readonly MinimapRect[]
  readonly viewportRect: MinimapRect
  readonly sceneBounds: WorldBounds | null
  /** The part of the world that the panel shows. It stays while it holds scene and view, so the map does not jump. */
  readonly worldBounds: WorldBounds
  readonly worldToMapScale: number
  readonly projectViewport: (viewport: SceneViewport) => MinimapRect
  readonly containsViewport: (viewport: SceneViewport) => boolean
  readonly mapToWorldPoint: (point: Point) => Point
  /** The window has become much larger than scene and view need. */
  readonly shouldRebaseViewport: (viewport: SceneViewport) => boolean
}

export interface MinimapOptions extends Size {
  readonly padding?: number
  readonly previousWorldBounds?: WorldBounds | null
  readonly presentedGeometry?: Omit<PresentedFrameSource, 'subscribe'>
}

interface Placed {
  readonly id: string
  readonly frame: Frame
}

interface SceneGeometry {
  readonly nodes: readonly Placed[]
  readonly groups: readonly Placed[]
  readonly bounds: WorldBounds | null
}

const DEFAULT_PADDING = 8
/**
 * In panel pixels: even a tiny node or group is drawn at least this wide and high.
 */
const SMALLEST_RECT = 1.5
/** The window grows by this share of the view's shorter side, on every side. */
const WINDOW_GROWTH = 0.25
const REBASE_RATIO = 1.6
/** A view that the minimap has put on the window's edge is inside, whatever the rounding. */
const EDGE_TOLERANCE = 0.01

/**
 * Sorts nodes and groups by zIndex, with ties settled by id so that the order does not depend on
 * the maps. A presented frame wins over the stored one, which serves when there is none; the
 * bounds cover the frames chosen.
 */
function collectGeometry(
  { nodesById, groupsById }: SceneSnapshot,
  presented: MinimapOptions['presentedGeometry'],
): SceneGeometry {
  const stacked = (
    items: Iterable<Placed & { readonly zIndex: number }>,
    defaultZ: number,
    frameOf?: (id: string) => Frame | null,
  ) =>
    [...items]
      .sort((a, b) => finiteOr(a.zIndex, defaultZ) - finiteOr(b.zIndex, defaultZ) || compareCodeUnits(a.id, b.id))
      .map(({ id, frame }) => ({ id, frame: frameOf?.(id) ?? frame }))
  // The getters are passed without their object, so they must not depend on `this`.
  const nodes = stacked(nodesById.values(), 0, presented?.getNodeFrame)
  const groups = stacked(groupsById.values(), -1, presented?.getGroupFrame)
  const union = unionFrames([...nodes, ...groups].map(({ frame }) => frame))
  return { nodes, groups, bounds: union && boundsOfFrame(union) }
}

const holds = (window: WorldBounds, content: WorldBounds) => encloses(inflate(window, EDGE_TOLERANCE), content)

function windowFor(
  sceneBounds: WorldBounds | null,
  viewport: SceneViewport,
  previous?: WorldBounds | null,
): WorldBounds {
  const view = worldBoundsOf(viewport)
  const content = unite(view, sceneBounds ?? view)
  // Returning the same window keeps the map still as long as scene and view fit in it.
  if (previous && holds(previous, content)) return previous
  // With a previous window the result can only grow; without one it is the smallest that serves.
  // An 800 x 600 view at zoom 2 adds 0.25 * 600 / 2 = 75 world units of room.
  return inflate(
    unite(content, previous ?? content),
    (WINDOW_GROWTH * Math.min(viewport.width, viewport.height)) / viewport.zoom,
  )
}

function buildModel(
  { selection, viewport }: SceneSnapshot,
  geometry: SceneGeometry,
  options: MinimapOptions,
): MinimapModel {
  const [width, height] = [Math.max(1, finiteOr(options.width, 1)), Math.max(1, finiteOr(options.height, 1))]
  // At least 1 px must remain between the paddings: a 10 px side allows no more than 4.5.
  const padding = clamp(finiteOr(options.padding, DEFAULT_PADDING), 0, Math.min(width, height) / 2 - 0.5)
  const worldBounds = windowFor(geometry.bounds, viewport, options.previousWorldBounds)
  const window = frameOfBounds(worldBounds)
  // The tighter side decides: a 200 x 120 panel with padding 8 and a window of 1840 x 520 gives
  // min(0.1, 0.2) = 0.1. The offsets are then 8 and 34, which centres the window.
  const fitting = Math.min((width - 2 * padding) / window.width, (height - 2 * padding) / window.height)
  // Kept above zero because mapToWorldPoint divides by it.
  const scale = Math.max(Number.MIN_VALUE, finiteOr(fitting, 1))
  const offset = { x: (width - window.width * scale) / 2, y: (height - window.height * scale) / 2 }

  const project = (frame: Frame, smallest: number): Frame => ({
    x: offset.x + (frame.x - window.x) * scale,
    y: offset.y + (frame.y - window.y) * scale,
    width: Math.max(smallest, frame.width * scale),
    height: Math.max(smallest, frame.height * scale),
  })
  const rectsOf = (items: readonly Placed[], kind: 'node' | 'group') =>
    items.map(({ id, frame }) => ({
      id,
      kind,
      selected: selection[`${kind}Ids`].has(id),
      ...project(frame, SMALLEST_RECT),
    }))
  const projectViewport: MinimapModel['projectViewport'] = (view) => ({
    id: 'viewport',
    kind: 'viewport',
    selected: false,
    ...project(frameOfBounds(worldBoundsOf(view)), 0),
  })
  const containsViewport = (view: SceneViewport) => holds(worldBounds, worldBoundsOf(view))

  return Object.freeze<MinimapModel>({
    nodeRects: rectsOf(geometry.nodes, 'node'),
    groupRects: rectsOf(geometry.groups, 'group'),
    viewportRect: projectViewport(viewport),
    sceneBounds: geometry.bounds,
    worldBounds,
    worldToMapScale: scale,
    projectViewport,
    containsViewport,
    // Reverses project, then holds the result inside the window, so a point beyond the map lands
    // on its edge.
    mapToWorldPoint: ({ x, y }) => ({
      x: clamp(window.x + (finiteOr(x, 0) - offset.x) / scale, worldBounds.minX, worldBounds.maxX),
      y: clamp(window.y + (finiteOr(y, 0) - offset.y) / scale, worldBounds.minY, worldBounds.maxY),
    }),
    shouldRebaseViewport(view) {
      // Measured against a window built without the previous one: 3400 wide where 2000 is needed
      // gives 1.7, which is over the ratio.
      const needed = frameOfBounds(windowFor(geometry.bounds, view))
      return (
        containsViewport(view) && Math.max(window.width / needed.width, window.height / needed.height) > REBASE_RATIO
      )
    },
  })
}

/** The builder collects the scene's geometry again only when it may have changed. */
export function createMinimapModelBuilder(): (snapshot: SceneSnapshot, options: MinimapOptions) => MinimapModel {
  let cached: { readonly keys: readonly unknown[]; readonly geometry: SceneGeometry } | undefined
  return (snapshot, options) => {
    const { presentedGeometry: presented } = options
    // Compared by identity, so a scene changed in place shows only through a revision. Size,
    // viewport and selection are left out because buildModel reads them afresh on each call.
    const keys = [
      snapshot.nodesById,
      snapshot.groupsById,
      snapshot.geometryRevision,
      presented,
      presented?.getRevision() ?? 0,
    ]
    if (!cached?.keys.every((key, index) => key === keys[index]))
      cached = { keys, geometry: collectGeometry(snapshot, presented) }
    return buildModel(snapshot, cached.geometry, options)
  }
}

/**
 * Gives the world centre that a moved view may take; subtracting grabOffset keeps the view's
 * distance from the pointer. In bounds from 0 to 1000 a 400 px side at zoom 2 spans 200, so the
 * centre stays within 100 to 900. Where the bounds are no longer than the view, it sits in their
 * middle.
 */
export function clampMinimapViewportCenter(
  point: Point,
  grabOffset: Point,
  viewport: SceneViewport,
  bounds: WorldBounds,
): Point {
  const along = (wanted: number, min: number, max: number, viewSide: number) => {
    const half = viewSide / viewport.zoom / 2
    return max - min <= 2 * half ? (min + max) / 2 : clamp(wanted, min + half, max - half)
  }
  return {
    x: along(point.x - grabOffset.x, bounds.minX, bounds.maxX, viewport.width),
    y: along(point.y - grabOffset.y, bounds.minY, bounds.maxY, viewport.height),
  }
}
