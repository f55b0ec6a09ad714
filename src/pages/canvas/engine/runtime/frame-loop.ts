/*
 * Turns each delivered frame receipt into one ordered pass over the canvas. A plan merges the
 * receipt with work left over from earlier frames and with the group motion; then visibility is
 * settled, the world is drawn, the page elements are placed and the result is confirmed. The dirty
 * kinds and changed ids decide which steps run, while a full frame counts as having every kind.
 * Work is kept until a frame has drawn and placed it, and the full-scene flag until a frame is
 * confirmed, so neither a failure nor a long preparation loses changes.
 */
import type { SceneSnapshot, SceneViewport } from '#shared/canvas/scene/types.ts'
import type { Frame } from '#shared/canvas/types.ts'
import { unique } from '#shared/kit/values.ts'
import type { MeasuringHooks } from '#shared/measuring/hooks.ts'
import type { DirtyKind, FrameReceipt, MarkDirty } from '../frame/frame-scheduler.ts'
import type { IdleScheduler } from '../frame/idle-scheduler.ts'
import type { ConnectionPreview } from '../links/scene-edge-geometry.ts'
import type { AccordionSyncResult, MaterialNodeLayer, NodeElementSync } from '../ports.ts'
import type { FirstFrameGate } from '../renderer/first-frame-gate.ts'
import type { FrameResult } from '../renderer/frame-results.ts'
import type { GroupUnderlayLayer } from '../renderer/group-underlay-layer.ts'
import type { RenderFailureReport } from '../renderer/render-failure-report.ts'
import type { RetainedNodeLayer } from '../renderer/retained-node-layer.ts'
import type { WorldRenderer } from '../renderer/world-renderer.ts'
import type { FloatingToolbars } from '../toolbars/floating-toolbars.ts'
import type { SceneFollowerNeeds } from './scene-follower.ts'
import type { VisibleItems, VisibleItemTracker } from './visible-items.ts'

/** Told after every frame that reached the screen; the frame is null for a node that is not shown, or only as a slice. */
export type PresentedGenerationFrame = (
  viewport: SceneViewport,
  getVisibleNodeIds: () => readonly string[],
  getPresentedFrame: (nodeId: string) => Frame | null,
) => void

export interface FrameLoopNeeds {
  readonly getSnapshot: () => SceneSnapshot
  readonly markDirty: MarkDirty
  readonly materialLayer: MaterialNodeLayer
  readonly nodeLayer: Pick<RetainedNodeLayer, 'showOnly'>
  readonly visibleItems: VisibleItemTracker
  readonly refreshEntries: SceneFollowerNeeds['refreshEntries']
  readonly groupUnderlay: Pick<GroupUnderlayLayer, 'render'>
  readonly renderer: Pick<WorldRenderer, 'renderFrame'>
  readonly isPreparing?: () => boolean
  readonly toolbars: Pick<FloatingToolbars, 'position'>
  readonly qualityRun: Pick<IdleScheduler, 'request' | 'syncInteraction'>
  readonly firstFrameGate: Pick<FirstFrameGate, 'markFirstFrameDone'>
  readonly failures: RenderFailureReport
  readonly getConnectionPreview: () => ConnectionPreview | null
  readonly domRegistry?: NodeElementSync
  readonly onOverlayRefresh?: (snapshot: SceneSnapshot) => void
  readonly onPresentedGenerationFrame?: PresentedGenerationFrame
  readonly performanceInstrumentation?: MeasuringHooks
}

export interface FrameLoop {
  readonly onFrame: (receipt: FrameReceipt) => void
  /** The next frame updates every object. */
  readonly redrawEverything: () => void
}

/**
 * Fixed at the start of a frame and passed to each step, so that all of them judge by the same
 * snapshot and the same kinds.
 */
interface FramePlan {
  readonly snapshot: SceneSnapshot
  /**
   * Holds the carried and the accordion's ids too, not just what the scheduler delivered.
   */
  readonly receipt: FrameReceipt
  readonly accordion: AccordionSyncResult
  readonly full: boolean
  /** Whether the frame is full or has one of the kinds. */
  readonly has: (...kinds: DirtyKind[]) => boolean
}

/**
 * Kinds that redraw the group underlay and the occlusion as well as the world; `edge` and
 * `animation` redraw the world alone.
 */
const WORLD_KINDS: readonly DirtyKind[] = ['viewport', 'drag', 'selection', 'surface']

/** What one frame does, in which order, and for which dirty kinds. */
export function createFrameLoop(needs: FrameLoopNeeds): FrameLoop {
  const { markDirty, materialLayer, visibleItems, domRegistry, failures, performanceInstrumentation: measure } = needs
  // Stays true until a full frame is confirmed, so a full frame that failed is repeated in full.
  let fullScene = true
  let surfaceReported = false
  // The set the material layer was last told of, compared by identity.
  let toldVisible: VisibleItems | null = null
  /** The work of frames that failed or drew nothing yet: the scheduler counts it as delivered, so it waits here. */
  let undelivered: FrameReceipt | null = null

  function plan(delivered: FrameReceipt): FramePlan {
    const snapshot = needs.getSnapshot()
    const dirtyKinds = unique([...(undelivered?.dirtyKinds ?? []), ...delivered.dirtyKinds])
    const markedIds = [...(undelivered?.changedIds ?? []), ...delivered.changedIds]
    // Stored before the calls below, so that a throw in one of them leaves the marks for the next
    // frame.
    undelivered = { ...delivered, dirtyKinds, changedIds: markedIds }
    // A gesture is announced before the world is drawn, its end only after: see the last step of
    // `placeElements`.
    if (snapshot.interaction.kind !== 'idle') domRegistry?.syncInteraction(snapshot.interaction.kind)
    needs.qualityRun.syncInteraction()
    // Runs before the receipt is built because the nodes and groups it moves must be drawn in this
    // same frame.
    const accordion = materialLayer.syncGroupAccordion(snapshot, delivered.timestamp)
    const changedIds = unique([...markedIds, ...accordion.changedNodeIds, ...accordion.changedGroupIds])
    // Edits may have come since the mark, so the receipt takes the revision of the snapshot that
    // is really drawn.
    const receipt = { ...delivered, dirtyKinds, changedIds, sceneRevision: snapshot.sceneRevision }
    undelivered = receipt
    // A copy, since `confirm` may clear the flag while this plan is still in use.
    const full = fullScene
    return {
      snapshot,
      receipt,
      accordion,
      full,
      has: (...kinds) => full || kinds.some((kind) => dirtyKinds.includes(kind)),
    }
  }

  function syncVisibility({ snapshot, receipt, has }: FramePlan): void {
    // The index has to know the new places before the tracker looks for what is in view.
    needs.refreshEntries(snapshot, receipt.changedIds)
    const visible = visibleItems.follow(snapshot.viewport, receipt.changedIds)
    // An `edge` frame with an unchanged visible set skips this; the first frame never does, as
    // nothing has been told yet.
    if (has('viewport', 'drag', 'surface') || visible !== toldVisible) {
      materialLayer.syncViewportVisibility(visible.nodeIds, snapshot.viewport, snapshot.nodesById.size)
      needs.qualityRun.request(snapshot)
    }
    toldVisible = visible
    needs.nodeLayer.showOnly(visible.ids)
  }

  // Null means that the world was not drawn, either because preparation is still going on or
  // because nothing in the receipt concerns it.
  function drawWorld({ snapshot, receipt, accordion, full, has }: FramePlan): FrameResult | null {
    if (needs.isPreparing?.()) return null
    // The accordion can move groups in a frame marked only `animation`, and their underlay has to
    // move along.
    if (has(...WORLD_KINDS) || accordion.changedGroupIds.length > 0) needs.groupUnderlay.render(snapshot)
    // An `interaction` mark without ids ends here; the same mark with one changed id goes on to
    // the renderer.
    if (!has(...WORLD_KINDS, 'edge', 'animation') && receipt.changedIds.length === 0) return null
    const result = needs.renderer.renderFrame({
      frameReceipt: receipt,
      fullScene: full,
      preview: needs.getConnectionPreview(),
    })
    materialLayer.presentAudioWaveformOverlays?.()
    return result
  }

  /** After the world is drawn, since only then do the presented frames belong to this frame. */
  function placeElements({ snapshot, receipt: { changedIds }, accordion, full, has }: FramePlan): void {
    // While a group moves, its frames are marked `animation`, which places no node elements. The
    // last step still reports changed nodes but needs no more frames, and this is where the
    // elements get their final places.
    const motionEnded = !accordion.needsAnimation && accordion.changedNodeIds.length > 0
    if (has('viewport')) domRegistry?.syncWorldTransform(snapshot.viewport)
    if (has('drag', 'selection', 'surface') || motionEnded) {
      // A full frame, or one marked without ids, names no nodes instead of passing an empty list.
      domRegistry?.syncNodeFrames(snapshot, full || changedIds.length === 0 ? undefined : changedIds)
    }
    if (has('viewport', 'surface', 'selection')) needs.onOverlayRefresh?.(snapshot)
    if (has(...WORLD_KINDS) || motionEnded) domRegistry?.syncOcclusion(snapshot)
    if (has(...WORLD_KINDS, 'interaction') || changedIds.length > 0) needs.toolbars.position(snapshot)
    // Last, so that the elements return only when the world shows the final state.
    if (snapshot.interaction.kind === 'idle') domRegistry?.syncInteraction('idle')
  }

  function reportMeasures({ snapshot, receipt: { timestamp, changedIds, dirtyKinds } }: FramePlan): void {
    measure?.onPresentedFrame?.(timestamp, changedIds, dirtyKinds, performance.now())
    if (!measure?.onPresentedNodePosition) return
    for (const id of changedIds) {
      const frame = snapshot.nodesById.get(id)?.frame
      // An id without a node in the snapshot, such as a removed one, has no position to report.
      if (frame) measure.onPresentedNodePosition(timestamp, id, { x: frame.x, y: frame.y })
    }
  }

  // Null for a node that is not presented or is there only as a slice, whose frame would not be
  // that of the whole node.
  function wholeFrameOf(nodeId: string): Frame | null {
    const whole = materialLayer.isNodePresented(nodeId) && materialLayer.getPresentedSlice(nodeId)?.role !== 'slice'
    return whole ? materialLayer.getPresentedFrame(nodeId) : null
  }

  // Settles what may be forgotten after a frame. A frame with a world kind asks the gate; others
  // go by the capability in the renderer's own result, so a toolbar frame with a null result
  // changes nothing here.
  function confirm({ snapshot, full, has }: FramePlan, result: FrameResult | null): void {
    // The gate waits for the GPU to finish the newest frame, which an endless animation would never allow.
    const verified = has(...WORLD_KINDS)
      ? needs.firstFrameGate.markFirstFrameDone(result)
      : result?.backendCapability?.verified === true
    if (verified && !surfaceReported)
      measure?.onSurfaceReady?.({ nodeCount: snapshot.nodesById.size, surface: 'production-v3' })
    // Latches, so the surface is reported ready once in the life of the loop.
    surfaceReported ||= verified
    // The compatibility renderer may have drawn without a verified backend, and that is enough to
    // go on.
    if (!verified && !result?.compatibilityResult?.drawn) return
    // Cleared only by a frame planned as full: a `redrawEverything` that arrives during a partial
    // frame still gets its full one.
    if (full) fullScene = false
    failures.frameSucceeded()
    needs.onPresentedGenerationFrame?.(snapshot.viewport, () => visibleItems.get().nodeIds, wholeFrameOf)
    const approaching = visibleItems.takeApproaching()
    // Comes after the frame has been confirmed, so nodes about to come into view do not delay
    // those already in it.
    if (approaching.length > 0) materialLayer.buildAhead?.(approaching)
  }

  function onFrame(delivered: FrameReceipt): void {
    const frame = plan(delivered)
    try {
      syncVisibility(frame)
      const result = drawWorld(frame)
      placeElements(frame)
      // Reached only if drawing and placing did not throw. During preparation the work stays,
      // since `drawWorld` returned without drawing.
      if (!needs.isPreparing?.()) undelivered = null
      reportMeasures(frame)
      confirm(frame, result)
      const { needsAnimation, changedNodeIds, changedGroupIds } = frame.accordion
      // Each motion frame asks for the next, until the accordion needs no more.
      if (needsAnimation) markDirty('animation', [...changedNodeIds, ...changedGroupIds])
    } catch (error) {
      failures.fail('frame', error)
    }
  }

  function redrawEverything(): void {
    // The flag alone requests no frame, hence the mark.
    fullScene = true
    markDirty('surface')
  }

  return Object.freeze({ onFrame, redrawEverything })
}
