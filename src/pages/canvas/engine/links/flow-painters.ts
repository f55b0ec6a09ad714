/*
 * Paints the moving lights of one link, either as trails with a gradient or as plain capsules.
 * Positions come from the flow policy in screen pixels and are divided by the zoom, because the
 * arc table and the context work in world units. Each light is cut out of the link's curve with
 * `traceArcSlice` and stroked twice, the narrow bright line over the wider one. Both painters save
 * and restore the context, so their settings don't reach later strokes.
 */
import { clamp } from '#shared/kit/values.ts'
import { traceArcSlice, type EdgeArcTable } from './arc-table.ts'
import { drawingZoom } from './edge-geometry.ts'
import { EDGE_PALETTE, type FlowAppearance, type Rgb } from './edge-palette.ts'
import {
  CAPSULE_INNER_WIDTH_PX,
  CAPSULE_WIDTH_PX,
  collectFlowTrails,
  placeFlowCapsules,
  type CapsulePolicy,
  type FlowPosition,
} from './flow-policy.ts'

const GRADIENT_STOPS = [0, 0.15, 0.3, 0.45, 0.6, 0.72, 0.86, 1]
const CORE_WIDTH_PX = 1.8
const BODY_WIDTH_PX = 5
const PLAIN_CORE: Rgb = [230, 239, 242]
const CORE_WHITE: Rgb = [244, 243, 238]
const BODY_GREY: Rgb = [197, 210, 213]

function blend(from: Rgb, to: Rgb, share: number): Rgb {
  const channel = (index: 0 | 1 | 2) => from[index] + (to[index] - from[index]) * share
  return [channel(0), channel(1), channel(2)]
}

/**
 * With three stops, progress 0.75 gives position 1.5, halfway between the second and third. The
 * limit on the index lets progress 1 end exactly on the last stop without reading past it.
 */
function rampColor(colors: readonly Rgb[], progress: number): Rgb {
  const position = clamp(progress, 0, 1) * (colors.length - 1)
  const index = Math.min(Math.floor(position), colors.length - 2)
  return blend(colors[index] ?? PLAIN_CORE, colors[index + 1] ?? PLAIN_CORE, position - index)
}

/**
 * Given colours are used as they are for the body and whitened for the core. Without them the core
 * has one fixed colour and the body a muted form of the palette's ramp.
 */
function trailRgb(progress: number, core: boolean, { colors, coreWhiteMix = 0.35 }: FlowAppearance): Rgb {
  if (colors) return blend(rampColor(colors, progress), CORE_WHITE, core ? coreWhiteMix : 0)
  if (core) return PLAIN_CORE
  const color = rampColor(EDGE_PALETTE.edgeMotionColors, progress)
  const luminance = 0.2126 * color[0] + 0.7152 * color[1] + 0.0722 * color[2]
  // Keeps 48 percent of the colour's distance from a grey of equal luminance, then goes 35 percent
  // of the way to `BODY_GREY`.
  return blend(blend([luminance, luminance, luminance], color, 0.48), BODY_GREY, 0.35)
}

export function flowTrailColor(progress: number, core: boolean, appearance: FlowAppearance = {}): string {
  const { peak = 0.66, softness = 0.2, coreAlpha = 1, bodyAlpha = 0.24 } = appearance
  // Zero at both tips and full from 0.1 to 0.9, so a trail has no hard ends: progress 0.05 gives
  // 0.5.
  const edgeFade = clamp(10 * Math.min(progress, 1 - progress), 0, 1)
  // A bell curve around `peak`. By default it is 1 at progress 0.66 and about 0.61 at 0.86, one
  // `softness` further on; the body takes 0.24 of that, about 0.15.
  const glow = Math.exp(-0.5 * ((progress - peak) / softness) ** 2) * edgeFade
  return `rgba(${[...trailRgb(progress, core, appearance), glow * (core ? coreAlpha : bodyAlpha)].join(', ')})`
}

interface FlowSurface {
  readonly context: CanvasRenderingContext2D
  readonly arcTable: EdgeArcTable
  readonly zoom: number
  readonly opacity?: number
}

/** Strokes every trail as a wide soft body and a narrow bright core; answers the number of strokes. */
export function paintFlowTrails(flow: FlowSurface & FlowPosition & { readonly appearance?: FlowAppearance }): number {
  const { context, arcTable, appearance = {}, opacity = 1 } = flow
  const zoom = drawingZoom(flow.zoom)
  const trails = collectFlowTrails(flow)
  if (trails.length === 0) return 0
  const layers = [
    { core: false, width: appearance.bodyWidth ?? BODY_WIDTH_PX },
    { core: true, width: appearance.coreWidth ?? CORE_WIDTH_PX },
  ]
  let strokes = 0
  context.save()
  // The opacity multiplies the alpha that the gradient's colours already carry.
  Object.assign(context, { lineCap: 'butt', lineJoin: 'round', globalAlpha: opacity })
  for (const { startPx, endPx, startProgress, endProgress } of trails) {
    // The slice stays the context's current path, so both layers stroke it without tracing again.
    const slice = traceArcSlice(context, arcTable, startPx / zoom, endPx / zoom)
    if (!slice) continue
    for (const { core, width } of layers) {
      // The gradient runs straight from one end of the slice to the other, also where the link
      // bends between them.
      const gradient = context.createLinearGradient(slice.start.x, slice.start.y, slice.end.x, slice.end.y)
      // Stops are spread over the visible part only: for a trail cut to progress 0.25 to 0.75,
      // stop 0.6 takes the colour of 0.55.
      for (const stop of GRADIENT_STOPS) {
        gradient.addColorStop(
          stop,
          flowTrailColor(startProgress + (endProgress - startProgress) * stop, core, appearance),
        )
      }
      context.strokeStyle = gradient
      context.lineWidth = width / zoom
      context.stroke()
      strokes += 1
    }
  }
  context.restore()
  return strokes
}

export function paintFlowCapsules(
  flow: FlowSurface & {
    readonly edge: { readonly selected: boolean }
    readonly phase: number
    readonly policy: CapsulePolicy
  },
): number {
  const { context, arcTable, phase, policy, opacity = 1 } = flow
  const { selected } = flow.edge
  const zoom = drawingZoom(flow.zoom)
  // The table's length is in world units and the policy counts screen pixels, hence the zoom.
  const capsules = placeFlowCapsules({ pathLengthPx: arcTable.totalLength * zoom, phase, policy })

  function stroke(startPx: number, endPx: number, widthPx: number, strokeStyle: string, alpha: number): void {
    if (!traceArcSlice(context, arcTable, startPx / zoom, endPx / zoom)) return
    Object.assign(context, { strokeStyle, lineWidth: widthPx / zoom, globalAlpha: alpha * opacity }).stroke()
  }

  context.save()
  Object.assign(context, { lineCap: 'round', lineJoin: 'round' })
  for (const { startPx, innerStartPx, endPx } of capsules) {
    stroke(startPx, endPx, CAPSULE_WIDTH_PX, EDGE_PALETTE.edgeRuntimeHead, selected ? 0.96 : 0.88)
    // Must follow the outer stroke, which would otherwise cover it. Both end at the same point, so
    // the bright part sits at the front.
    stroke(innerStartPx, endPx, CAPSULE_INNER_WIDTH_PX, EDGE_PALETTE.edgeSelectedDetail, selected ? 0.9 : 0.8)
  }
  context.restore()
  return capsules.length * 2
}
