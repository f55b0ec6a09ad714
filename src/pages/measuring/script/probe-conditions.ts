import { resolveNodeKind } from '#shared/canvas/nodes/node-types.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { CANVAS_PERFORMANCE_LOW_ZOOM_PROBES, CANVAS_PERFORMANCE_TRUE_OVERVIEW_PROBES } from '#shared/measuring/ids.ts'
import { POSTER_PREDECODE_RECEIPT, type WholeWorldFit } from '#shared/measuring/spatial-evidence.ts'
import { isCanvasPerformancePlaybackRequired } from '#shared/measuring/spatial-options.ts'
import { zoomAround } from '#pages/canvas/engine/frame/boxes.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import { showWholeWorld } from './layout.ts'
import { playOneClip } from './playback.ts'
import { canvasPoint, centreOf, findNodePoints, freeArea, rest, showView } from './stage.ts'

const LOW_ZOOM = 0.15
const FITTED_PROBES = ['overview', 'overview-minimap-off', 'video-overview-poster-predecode'] as const

export interface Stage {
  readonly wholeWorldFit: WholeWorldFit | null
  readonly posterReceipt: typeof POSTER_PREDECODE_RECEIPT | null
  /** The canvas is again as it was. */
  readonly clear: () => Promise<void>
}

/** Answers how the whole canvas is shown, if that is what the probe is about. */
function chooseView(canvas: MeasuredCanvas): WholeWorldFit | null {
  const { workspace, context } = canvas
  const { probe } = context.request
  if (isOneOf(probe, CANVAS_PERFORMANCE_TRUE_OVERVIEW_PROBES)) return showWholeWorld(canvas)
  if (isOneOf(probe, FITTED_PROBES)) showWholeWorld(canvas)
  if (isOneOf(probe, CANVAS_PERFORMANCE_LOW_ZOOM_PROBES)) {
    const { viewport } = workspace.sceneStore.getSnapshot()
    // Around a node, so that one stays in view whichever way the zoom changes.
    const [middle = centreOf(freeArea(canvas))] = findNodePoints(canvas, 1)
    showView(canvas, zoomAround(viewport, LOW_ZOOM, canvasPoint(canvas, middle)))
  }
  return null
}

/** Whether every video in view shows its picture. */
function hasDecodedPosters({ workspace }: MeasuredCanvas): boolean {
  const { sceneStore } = workspace
  const engine = workspace.engine.getSnapshot()
  const layer = engine?.materialNodeLayer
  if (!layer || layer.getPendingTextureCount() > 0) return false
  const { nodesById } = sceneStore.getSnapshot()
  const isVideo = (nodeId: string) => resolveNodeKind(nodesById.get(nodeId)) === 'video'
  return !engine.getVisibleNodeIds().some((nodeId) => isVideo(nodeId) && layer.hasFailedTexture(nodeId))
}

/** What the probe asks for, before the script begins. The minimap is a setting of the whole measurement. */
export async function setTheStage(canvas: MeasuredCanvas): Promise<Stage> {
  const { request } = canvas.context
  const saved = canvas.workspace.sceneStore.getSnapshot().viewport
  await rest(canvas)
  // A canvas can be saved while it shows none of its nodes.
  if (findNodePoints(canvas, 1).length === 0) {
    showWholeWorld(canvas)
    await rest(canvas)
  }
  const wholeWorldFit = chooseView(canvas)
  await rest(canvas)
  const isAboutPosters = request.probe === 'video-overview-poster-predecode'
  const posterReceipt = isAboutPosters && hasDecodedPosters(canvas) ? POSTER_PREDECODE_RECEIPT : null
  const isPlaying = isCanvasPerformancePlaybackRequired({ probe: request.probe ?? undefined })
  const stopPlaying = isPlaying ? await playOneClip(canvas) : () => {}
  return {
    wholeWorldFit,
    posterReceipt,
    async clear() {
      stopPlaying()
      showView(canvas, saved)
      await rest(canvas)
    },
  }
}
