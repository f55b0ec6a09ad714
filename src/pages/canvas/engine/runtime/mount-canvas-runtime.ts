/*
 * Builds a running canvas inside a root element and returns its runtime, or null when the start
 * fails. A disposal store, a frame scheduler and a failure report come first, because the other
 * parts receive them while they are built. Then the stage, material layer, spatial index, drawing,
 * input and toolbars are made in an order in which each finds what it needs at once, and later
 * parts are reached through callbacks. Marks flow from the parts to the scheduler, which delivers
 * receipts to the frame loop. Disposing of the store ends what it owns, after a failed start as
 * well as at the end.
 */
import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { createDisposalStore, type DisposalStore } from '#shared/kit/disposal.ts'
import {
  createFrameScheduler,
  type BeforeFrameCallback,
  type FrameReceipt,
  type MarkDirty,
} from '../frame/frame-scheduler.ts'
import { isEndlessMotionCalm, watchEndlessMotion } from '#pages/ui/endless-motion.ts'
import { listen } from '#pages/ui/listeners.ts'
import { sceneEntries, syncSceneEntries } from '../frame/scene-entries.ts'
import { createSpatialIndex } from '../frame/spatial-index.ts'
import { createCanvasInputController, type CanvasInputController } from '../input/canvas-input-controller.ts'
import type { DispatchIntent } from '../interaction/intents.ts'
import { createInteractionController, type InteractionControllerNeeds } from '../interaction/interaction-controller.ts'
import { createViewportDraftSyncOwner } from '../interaction/viewport-draft-sync.ts'
import { createEdgeLayer } from '../links/edge-layer.ts'
import type { MaterialLayerNeeds, MaterialNodeLayer } from '../ports.ts'
import { createGroupUnderlayLayer } from '../renderer/group-underlay-layer.ts'
import {
  createRenderFailureReport,
  type RenderFailureRecord,
  type RenderFailureReport,
} from '../renderer/render-failure-report.ts'
import { createFloatingToolbars } from '../toolbars/floating-toolbars.ts'
import { createCanvasStage, watchViewportMetrics } from './canvas-stage.ts'
import { createCollapsedMemberActions } from './collapsed-members.ts'
import { startDrawing, surfaceOptionsOf } from './drawing.ts'
import { acceptDroppedFiles } from './file-drop.ts'
import { createFrameLoop, type FrameLoop } from './frame-loop.ts'
import { createQualityRun } from './quality-run.ts'
import type { CanvasRuntime, CanvasRuntimeNeeds } from './runtime-types.ts'
import { followScene, presentedEntryResolver } from './scene-follower.ts'
import { createVisibleItemTracker, type VisibleItems } from './visible-items.ts'

/**
 * Brings a canvas to life inside a root element. Null when not even a Canvas2D surface can be had: that is reported
 * like any failed start, and the caller may mount again.
 */
export function mountCanvasRuntime<Layer extends MaterialNodeLayer>(
  needs: CanvasRuntimeNeeds<Layer>,
): CanvasRuntime<Layer> | null {
  const owned = createDisposalStore(reportError)
  // A placeholder: the scheduler must exist before the frame loop, which `assemble` makes last.
  let onFrame = (_receipt: FrameReceipt) => {}
  // False during assembly, so a mark made then waits for an ordinary animation frame.
  let isFirstFrameDue = () => false
  const scheduler = owned.own(
    createFrameScheduler({
      owner: owned,
      // The first frame takes so long that it does not share its task with what the browser makes of it.
      requestFrame: (deliver) =>
        isFirstFrameDue() ? -window.setTimeout(() => deliver(performance.now())) : requestAnimationFrame(deliver),
      // Handles of animation frames are positive, so timers are kept as negative numbers: timer 7
      // becomes -7 and is cleared as 7.
      cancelFrame: (handle) => (handle < 0 ? clearTimeout(-handle) : cancelAnimationFrame(handle)),
      now: () => performance.now(),
      onFrame: (receipt) => onFrame(receipt),
    }),
  )
  // One counter for all who mark: the scheduler drops a mark that is not above the last one of its kind.
  let dirtyRevision = 0
  const markDirty: MarkDirty = (kind, changedIds) => {
    // Late callbacks may still mark after disposal; such marks are dropped without using up a
    // revision.
    if (!owned.isDisposed()) scheduler.markDirty({ kind, changedIds, revision: ++dirtyRevision })
  }
  // After disposal the callback is never run, and the caller gets a release that does nothing.
  const scheduleBeforeFrame = (callback: BeforeFrameCallback) =>
    owned.isDisposed() ? () => {} : scheduler.scheduleBeforeFrame(callback)
  const onChange = (failure: RenderFailureRecord | null) => needs.onRendererFailure?.(failure)
  const failures = createRenderFailureReport({ isDisposed: owned.isDisposed, onChange, markDirty })

  // Withdraws a failure the caller may still show from an earlier mount, before this one can
  // report its own.
  onChange(null)
  try {
    const { runtime, frameLoop, isPreparing } = assemble(needs, { owned, markDirty, scheduleBeforeFrame, failures })
    let isDrawn = false
    // True from the end of preparation until the first frame that can draw arrives; only in that
    // span does the scheduler use a timer.
    isFirstFrameDue = () => !isDrawn && !isPreparing()
    onFrame = (receipt) => {
      // Set before the loop runs, so that a mark made within the first drawing frame already gets
      // an animation frame.
      isDrawn ||= !isPreparing()
      frameLoop.onFrame(receipt)
    }
    // Requests the first frame. While preparation lasts, frames draw no world, and the loop keeps
    // their work.
    frameLoop.redrawEverything()
    return runtime
  } catch (error) {
    // Reported before disposal, because the report is given `isDisposed` and marks are ignored
    // once the store is closed.
    failures.fail('initialize', error)
    // Releases the parts that were made and handed to the store before the one that threw.
    owned.dispose()
    return null
  }
}

/**
 * What exists before any part of the canvas does, and is shared by all that `assemble` builds.
 */
interface Ground extends Pick<MaterialLayerNeeds, 'markDirty' | 'scheduleBeforeFrame'> {
  readonly owned: DisposalStore
  readonly failures: RenderFailureReport
}

function startIntents(
  needs: CanvasRuntimeNeeds<MaterialNodeLayer>,
  { owned, markDirty }: Ground,
  index: Pick<InteractionControllerNeeds, 'spatialIndex' | 'resolveSpatialEntry'>,
): DispatchIntent {
  // Wires the controller that carries out intents to the session, with an owner that times the
  // draft syncs. Both belong to the store, and only the dispatch function leaves here.
  const { session, prepareSelectionDeleteNodeUpserts } = needs
  const viewportDraftSyncOwner = owned.own(
    createViewportDraftSyncOwner({
      syncDraft: () => session.syncDraft(),
      syncViewportDraft: () => session.syncViewportDraft(),
      onProjection: needs.performanceInstrumentation?.onProjection,
    }),
  )
  viewportDraftSyncOwner.bindInputBoundaries(needs.root, window)
  const { sceneStore, nextTransactionId } = session
  const ports = { sceneStore, nextTransactionId, markDirty, viewportDraftSyncOwner, prepareSelectionDeleteNodeUpserts }
  return owned.own(createInteractionController({ ...ports, ...index })).dispatchIntent
}

/** Parts that are made early reach those made later (`input`, `renderer`, `frameLoop`) only from inside callbacks. */
function assemble<Layer extends MaterialNodeLayer>(needs: CanvasRuntimeNeeds<Layer>, ground: Ground) {
  // The order of the statements matters: a `const` made further down throws when it is read before
  // its line has run.
  const { root, session, onDropFiles } = needs
  const { sceneStore, nextTransactionId } = session
  const { getSnapshot } = sceneStore
  const { owned, markDirty, scheduleBeforeFrame, failures } = ground
  const motionPreference = matchMedia('(prefers-reduced-motion: reduce)')
  const readMotion = () => ({ isReduced: motionPreference.matches, isCalm: isEndlessMotionCalm() })
  /** Every frame asks several times, and each reading would first bring the page's styles up to date. */
  let motion: ReturnType<typeof readMotion> | null = null
  const getReducedMotion = () => (motion ??= readMotion()).isReduced
  const isMotionCalm = () => (motion ??= readMotion()).isCalm
  const compatibilityChosen = needs.canvasAcceleration === 'compatibility'
  // Starts as the caller's choice and is replaced by the renderer's own answer below, since a
  // renderer can also fall back later.
  let isCompatibility = () => compatibilityChosen

  // Taken before the stage is made, because a renderer that has already started brings the canvas
  // the stage must contain. In compatibility mode none is taken and the stage makes its own.
  const startedRenderer = compatibilityChosen ? null : (needs.rendererAhead?.take(surfaceOptionsOf(root)) ?? null)
  const stage = owned.own(createCanvasStage(root, startedRenderer?.canvas))
  const materialLayer = owned.own(
    needs.createMaterialLayer({
      getSnapshot,
      markDirty,
      scheduleBeforeFrame,
      getReducedMotion,
      isEndlessMotionCalm: isMotionCalm,
      // The wrapper reads the variable at each call; passing the function itself would freeze the
      // first answer.
      isCompatibility: () => isCompatibility(),
    }),
  )
  // The later keys win over equally named ones in `needs`.
  const common = { ...needs, getSnapshot, materialLayer, markDirty }
  // Asks for a node's presented frame first, then a group's, so one function serves links between
  // either kind.
  const resolveFrameOverride = (id: string) =>
    materialLayer.getPresentedFrame(id) ?? materialLayer.getPresentedGroupFrame(id)

  // Filled from the scene's own entries; the resolver for presented places takes part only from
  // the first refresh on.
  const spatialIndex = createSpatialIndex(sceneEntries(getSnapshot()))
  // Goes to the index refresh and to the interaction controller alike, so both resolve an entry in
  // the same way.
  const resolveSpatialEntry = presentedEntryResolver(spatialIndex, materialLayer)
  const refreshEntries = (snapshot: SceneSnapshot, ids: readonly string[]) =>
    syncSceneEntries(spatialIndex, snapshot, ids, resolveSpatialEntry)
  const visibleItems = createVisibleItemTracker(spatialIndex)
  const getVisibleNodeIds = () => visibleItems.get().nodeIds
  // Used by the preparation, which needs to know what is in view before a frame has worked it out.
  // It does the same steps as a frame: accordion, index, tracker, material layer.
  function showView(): VisibleItems {
    const snapshot = getSnapshot()
    const { viewport, nodesById } = snapshot
    // Ahead of the first frame nobody else has said yet where the members of collapsed groups lie.
    const { changedNodeIds, changedGroupIds } = materialLayer.syncGroupAccordion(snapshot, performance.now())
    const stackedIds = [...changedNodeIds, ...changedGroupIds]
    // Before the tracker is asked, or it would search the index with the old places of stacked
    // members.
    refreshEntries(snapshot, stackedIds)
    const visible = visibleItems.follow(viewport, stackedIds)
    materialLayer.syncViewportVisibility(visible.nodeIds, viewport, nodesById.size)
    return visible
  }
  // Subscribed before the parts below are made, so scene changes during the rest of the assembly
  // are marked too.
  owned.add(followScene({ sceneStore, refreshEntries, markDirty }))

  const groupUnderlay = owned.own(
    createGroupUnderlayLayer({
      canvas: stage.groupUnderlayCanvas,
      getFrameOverride: materialLayer.getPresentedGroupFrame,
      // Read at each render, so the underlay considers the groups that the current frame found in
      // view.
      getCandidateIds: () => visibleItems.get().groupIds,
    }),
  )
  const edgeLayer = createEdgeLayer({
    canvas: stage.edgeCanvas,
    isEndlessMotionCalm: isMotionCalm,
    // `input` is made further down; this must not be called before then.
    getHoveredEdgeId: () => input.hover.getHoveredEdgeId(),
    getFrameOverride: resolveFrameOverride,
    getPortAnchorOverride: needs.connections?.getPortAnchorOverride,
    isUserInteracting: () => getSnapshot().interaction.kind !== 'idle',
    getAppearance: needs.getEdgeAppearance,
    performanceInstrumentation: needs.performanceInstrumentation,
  })
  // Handed to the drawing as a callback because the loop is made after it. A call before the loop
  // exists would throw.
  const redrawEverything = () => frameLoop.redrawEverything()
  const drawing = startDrawing(
    { ...common, stage, startedRenderer, showView, edgeLayer, compatibilityChosen, failures, redrawEverything },
    owned,
  )
  // From now on the material layer hears what the renderer really uses, not just what was chosen.
  isCompatibility = drawing.renderer.isCompatibility

  const input: CanvasInputController = owned.own(
    createCanvasInputController({
      ...common,
      ...createCollapsedMemberActions(common),
      sceneStore,
      nextTransactionId,
      spatialIndex,
      scheduleBeforeFrame,
      getReducedMotion,
      resolveFrameOverride,
      presented: materialLayer,
      dispatchIntent: startIntents(needs, ground, { spatialIndex, resolveSpatialEntry }),
      marqueeElement: stage.marqueeElement,
      alignmentGuideElement: stage.alignmentGuideElement,
      edgeHitTest: edgeLayer.hitTest,
      edgeBoxHitTest: edgeLayer.findIntersecting,
    }),
  )
  const { isSpacePanActive, getConnectionPreview, markUserInteractionStarted } = input
  // Needs the input's space-pan state, so it cannot be made earlier.
  const qualityRun = owned.own(createQualityRun({ ...common, getVisibleNodeIds, isSpacePanActive }))
  const toolbars = owned.own(createFloatingToolbars({ ...needs, presented: materialLayer }))
  const frameParts = {
    visibleItems,
    refreshEntries,
    groupUnderlay,
    toolbars,
    qualityRun,
    failures,
    getConnectionPreview,
  }
  // `drawing` supplies the node layer, the renderer, the first-frame gate and `isPreparing`; the
  // spreads come in this order so that later parts win.
  const frameLoop: FrameLoop = createFrameLoop({ ...common, ...drawing, ...frameParts })

  qualityRun.bindInputBoundaries(root, window)
  needs.mediaResidencyIdleLease?.bindInputBoundaries(root, window)
  // Without a drop handler no listeners are added, and files dropped on the root are not taken
  // here.
  if (onDropFiles) owned.add(acceptDroppedFiles({ root, getSnapshot, markUserInteractionStarted, onDropFiles }))
  // Reports the size at once, while the assembly is still running, so it stands after the frame
  // loop that a report might reach.
  owned.add(watchViewportMetrics(root, session.setViewportMetrics))
  // A graphics process that ended took the drawings along. The event reaches only its canvas, and what looks for it there.
  owned.add(listen(root, { contextrestored: redrawEverything }, { capture: true }))
  // The lights on the links stop in a hidden document and when motion is calm; a frame starts or clears them.
  const redrawLinks = () => markDirty('edge')
  document.addEventListener('visibilitychange', redrawLinks)
  // The document outlives the root, so this listener has to be removed by hand.
  owned.add(() => document.removeEventListener('visibilitychange', redrawLinks))
  owned.add(
    watchEndlessMotion(() => {
      // Forgotten before the links are marked, so the frame that follows reads the new preference.
      motion = null
      redrawLinks()
    }),
  )

  // What the caller gets. `ready` is the promise of the first-frame gate, and `dispose` closes the
  // whole store.
  const runtime = Object.freeze<CanvasRuntime<Layer>>({
    interactionController: input,
    materialNodeLayer: materialLayer,
    spatialIndex,
    renderer: drawing.renderer,
    edgeLayer,
    markDirty,
    scheduleBeforeFrame,
    getVisibleNodeIds,
    ready: drawing.firstFrameGate.promise,
    dispose: owned.dispose,
  })
  // The caller also needs the loop and the preparation state to route frames, but neither becomes
  // part of the public runtime.
  return { runtime, frameLoop, isPreparing: drawing.isPreparing }
}
