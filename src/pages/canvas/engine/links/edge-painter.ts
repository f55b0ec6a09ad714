/*
 * Draws one edge frame onto the canvas, from the resting lines at the bottom to the preview line
 * on top. Links of equal style are gathered into one path, and these paths are kept for as long as
 * the frame brings the same list object, so a frame that only pans costs a few strokes and no
 * tracing. The hovered link, the moving lights and the preview are drawn afresh over them. The
 * painter also remembers whether the surface is blank, to skip frames with nothing to draw or
 * clear.
 */
import { clearSurface, fitSurface } from '../renderer/canvas-surface.ts'
import { traceBezier } from './bezier.ts'
import type { EdgeFrame, EdgeView } from './edge-frame-builder.ts'
import { drawingZoom, EdgeGeometry } from './edge-geometry.ts'
import { EDGE_PALETTE, type FlowAppearance } from './edge-palette.ts'
import { paintFlowCapsules, paintFlowTrails } from './flow-painters.ts'
import { CAPSULE_POLICY, MIN_ANIMATED_LENGTH_PX } from './flow-policy.ts'

interface LineStyle {
  readonly alpha: number
  /** CSS pixels. */
  readonly width: number
  readonly color: string
}

/** In paint order. However many links there are, each bucket costs at most two strokes. */
const BUCKET_STYLES = {
  unrelated: { alpha: 0.62, width: 0.72, color: EDGE_PALETTE.edgeUnrelated },
  idle: { alpha: 0.62, width: 0.72, color: EDGE_PALETTE.edgeIdle },
  related: { alpha: EDGE_PALETTE.relatedAlpha, width: 1, color: EDGE_PALETTE.edgeSelected },
  selected: { alpha: EDGE_PALETTE.selectedAlpha, width: 1.2, color: EDGE_PALETTE.edgeSelected },
} satisfies Record<string, LineStyle>
const HOVER_STYLE: LineStyle = { alpha: 0.66, width: 1.2, color: EDGE_PALETTE.edgeSelected }
const PREVIEW_STYLE: LineStyle = { alpha: 0.72, width: 1.08, color: EDGE_PALETTE.edgeRuntime }

/**
 * A selected link stays in its bucket even when it is related too. The answer is one of the shared
 * style objects, which serve as map keys, so a copy would never be found when painting.
 */
function styleOf({ selected, related, relationshipState }: EdgeView): LineStyle {
  if (selected) return BUCKET_STYLES.selected
  if (related) return BUCKET_STYLES.related
  return relationshipState === 'unrelated' ? BUCKET_STYLES.unrelated : BUCKET_STYLES.idle
}

function pathOf({ bezier }: EdgeGeometry): Path2D {
  const path = new Path2D()
  traceBezier(path, bezier)
  return path
}

/** The paths of a list of links, traced again only for another list. */
function createBuckets() {
  let last: readonly EdgeView[] = []
  let paths: ReadonlyMap<LineStyle, Path2D> = new Map()
  return (edges: readonly EdgeView[]): ReadonlyMap<LineStyle, Path2D> => {
    // Lists are compared by identity: one that was changed in place would go on showing its old
    // paths.
    if (edges === last) return paths
    last = edges
    const traced = new Map<LineStyle, Path2D>()
    for (const view of edges) {
      const style = styleOf(view)
      // Three idle links and a selected one make two paths here, the first holding three curves.
      const path = traced.get(style) ?? new Path2D()
      traceBezier(path, view.geometry.bezier)
      traced.set(style, path)
    }
    paths = traced
    return paths
  }
}

function paintFlows(
  context: CanvasRenderingContext2D,
  frame: EdgeFrame,
  opacity: number,
  appearance: FlowAppearance,
): void {
  const { zoom } = frame.viewport
  for (const {
    view,
    flowArcTable: arcTable,
    v3FlowPolicy: policy,
    v3FlowVisibleRanges: visibleRanges,
  } of frame.flows) {
    // At 110 pixels per second, 2 seconds bring a head to 220 pixels.
    const distancePx = frame.flowSeconds * policy.speedPxPerSecond
    if (policy.shouldAnimate) {
      paintFlowTrails({ context, arcTable, distancePx, policy, zoom, visibleRanges, appearance, opacity })
    } else if (policy.pathLengthPx >= MIN_ANIMATED_LENGTH_PX) {
      // The capsule starts over at each path length: 440 pixels travelled on a path of 300 give a
      // phase of about 0.47. The length is at least `MIN_ANIMATED_LENGTH_PX` here, so the division
      // is sound.
      const phase = (distancePx / policy.pathLengthPx) % 1
      paintFlowCapsules({ context, arcTable, edge: view, phase, policy: CAPSULE_POLICY, zoom, opacity })
    }
  }
}

/** False when nothing was to be drawn, and nothing to be cleared away. */
export type EdgePainter = (frame: EdgeFrame, motionOpacity: number, appearance: FlowAppearance) => boolean

/** Paths are in world units, so a pan or zoom strokes the same ones under another transform. */
export function createEdgePainter(canvas: HTMLCanvasElement, context: CanvasRenderingContext2D): EdgePainter {
  // Separate caches, so a new list of moving links doesn't force the still ones to be traced
  // again.
  const [stillBuckets, movingBuckets] = [createBuckets(), createBuckets()]
  let isBlank = true

  return (frame, motionOpacity, appearance) => {
    const { still, moving, hovered, preview, viewport } = frame
    const zoom = drawingZoom(viewport.zoom)
    const { deviceScaleFactor: scale } = fitSurface(canvas, viewport)
    const wasBlank = isBlank
    isBlank = still.length + moving.length === 0 && !hovered && !preview
    // The first blank frame after a drawn one must go on, as it has to clear the old strokes. Only
    // the blank frames after it stop here.
    if (isBlank && wasBlank) return false
    const buckets = [stillBuckets(still), movingBuckets(moving)]

    function stroke(path: Path2D, { alpha, width, color }: LineStyle): void {
      context.globalAlpha = alpha
      // The transform multiplies by the zoom, so the division keeps the width constant on screen:
      // 0.72 pixels at zoom 2 are 0.36 world units.
      context.lineWidth = width / zoom
      context.strokeStyle = color
      context.stroke(path)
    }

    clearSurface(context, canvas)
    // With zoom 2, a device scale of 2 and `viewport.x` 100, a world unit covers 4 device pixels
    // and the world's origin lies at device x 200.
    context.setTransform(zoom * scale, 0, 0, zoom * scale, viewport.x * scale, viewport.y * scale)
    context.lineJoin = 'round'
    context.lineCap = 'round'
    for (const style of Object.values(BUCKET_STYLES)) {
      // Still and moving links of one style are stroked together before the next style, so a
      // selected link lies above an idle one whichever list holds it.
      for (const path of buckets.flatMap((paths) => paths.get(style) ?? [])) stroke(path, style)
    }
    context.lineCap = 'butt'
    // A selected link is already drawn stronger than the hover style and keeps its look.
    if (hovered && !hovered.selected) stroke(pathOf(hovered.geometry), HOVER_STYLE)
    if (motionOpacity > 0) paintFlows(context, frame, motionOpacity, appearance)
    if (preview) stroke(pathOf(preview), PREVIEW_STYLE)
    context.globalAlpha = 1
    return true
  }
}
