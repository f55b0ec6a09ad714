/*
 * When the idle scheduler fires, the current snapshot and visible ids go to the material layer,
 * the DOM registry and the video posters in that order, so that all three work from one zoom.
 * State is read at the run, not at creation, because the view may have moved in between. Redrawing
 * is requested only for what the material layer reports as changed.
 */
import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { VIEWPORT_QUALITY_IDLE_MS } from '../constants.ts'
import type { MarkDirty } from '../frame/frame-scheduler.ts'
import { createIdleScheduler, type IdleScheduler } from '../frame/idle-scheduler.ts'
import type { MaterialNodeLayer } from '../ports.ts'
import type { CanvasRuntimeNeeds } from './runtime-types.ts'

export interface QualityRunNeeds extends Pick<
  CanvasRuntimeNeeds<MaterialNodeLayer>,
  'domRegistry' | 'videoPosterCoordinator' | 'performanceInstrumentation'
> {
  readonly getSnapshot: () => SceneSnapshot
  readonly materialLayer: Pick<MaterialNodeLayer, 'syncViewportQuality'>
  readonly getVisibleNodeIds: () => readonly string[]
  readonly isSpacePanActive: () => boolean
  readonly markDirty: MarkDirty
}

/** Once input is quiet, brings the visible surfaces to the sharpness of the zoom. */
export function createQualityRun(needs: QualityRunNeeds): IdleScheduler {
  const { getSnapshot, materialLayer } = needs

  function onIdle(): boolean {
    const busy = needs.isSpacePanActive()
    needs.performanceInstrumentation?.onRepeatedSpaceWork?.('viewport-quality-run', busy)
    // During a space pan the hook above is still told, with true, but no layer is touched.
    if (busy) return false
    const { viewport, nodesById } = getSnapshot()
    const visibleNodeIds = needs.getVisibleNodeIds()
    const changedIds = materialLayer.syncViewportQuality(
      viewport.zoom,
      viewport.deviceScaleFactor,
      visibleNodeIds,
      nodesById.size,
    )
    needs.domRegistry?.syncViewportQuality(viewport)
    needs.videoPosterCoordinator?.sync(visibleNodeIds)
    // An empty list means that no surface changed, so no frame is asked for.
    if (changedIds.length > 0) needs.markDirty('surface', changedIds)
    return true
  }

  const isInteractionActive = () => getSnapshot().interaction.kind !== 'idle'
  return createIdleScheduler({ delayMs: VIEWPORT_QUALITY_IDLE_MS, isInteractionActive, onIdle })
}
