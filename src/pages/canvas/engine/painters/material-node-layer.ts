/*
 * Joins the painters of nodes, groups, pictures, audio, runs, tables and texts into one layer with
 * a shared view. A visibility sync replaces that view first and then lets the parts follow it; a
 * quality sync does the same and also answers the nodes that need another update. Changes from
 * outside the frame loop, such as an arrived picture or an opened editor, mark nodes as stale or
 * paint them, and ask for a frame through markDirty. The node displays decide when a card is
 * painted, and call back here to release what the other parts hold for it.
 */
import { MIN_ZOOM } from '#shared/canvas/constants.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { createDisposalStore, type Release } from '#shared/kit/disposal.ts'
import { finiteOr, unique } from '#shared/kit/values.ts'
import type { MeasuringHooks } from '#shared/measuring/hooks.ts'
import { createTimer } from '../frame/timer.ts'
import type { AccordionSyncResult, MaterialLayerNeeds, MaterialNodeLayer } from '../ports.ts'
import { createAudioCards } from './audio/audio-cards.ts'
import { createAudioWaveformPreviewStore, type AudioWaveformPreviewStore } from './audio/waveform-preview-store.ts'
import type { NodeDisplayState } from './cards/node-display-state.ts'
import { holdBackDetails } from './detail-steps.ts'
import { createCollapsedGroupAccordion } from './groups/collapsed-group-accordion.ts'
import { createBasicGroupPresentation } from './groups/group-presentation.ts'
import { createStatusLabelQuality } from './label-quality.ts'
import { createNodeDisplays, type NodeDisplays } from './node-displays.ts'
import { createNodePainter } from './node-painter.ts'
import { createDisplayTextureManager, type DisplayTextureNeeds, type MediaStatus } from './pictures/display-textures.ts'
import { createSizedTextureLoader, pictureSideFor } from './pictures/picture-sizes.ts'
import { createUploadTurns } from './pictures/upload-turns.ts'
import { createPresentedFrameNews } from './presented-frame-news.ts'
import { createRunAnimator } from './run/run-animator.ts'
import { EMPTY_VIEW } from './surfaces/surface-layer.ts'
import type { TableLevel } from './surfaces/table-presentation.ts'
import { createTableSurfaceLayer } from './surfaces/table-surface.ts'
import { createTextSurfaceLayer } from './surfaces/text-surface.ts'

const DENSE_NODE_COUNT = 18
const TEXTURE_ATTEMPTS = 3
/** While more pictures are on their way, those that have come share a frame this often. */
const PICTURE_FRAME_INTERVAL_MS = 400

export interface MaterialNodeLayerNeeds
  extends MaterialLayerNeeds, Partial<Pick<DisplayTextureNeeds, 'onProductionTextureStatus' | 'loadTexture'>> {
  /** The key under which the presentations of this canvas form their source identities. */
  readonly workflowScopeKey?: string
  /** The store that the players use too; without one the layer has its own. */
  readonly audioWaveformPreviewStore?: AudioWaveformPreviewStore
  /**
   * The poster of a video is reported as video, other pictures as image, and the waveform of an
   * audio node as audio.
   */
  readonly onMediaVisualStatus?: (nodeId: string, kind: MediaKind, status: MediaStatus) => void
  readonly performanceInstrumentation?: Pick<MeasuringHooks, 'onNodeDisplay' | 'onViewportVisualWork'>
}

/** What the workspace uses beyond the frame loop. Each operation asks for the redraw that it needs; '' means none. */
export interface PaintedNodeLayer extends MaterialNodeLayer {
  readonly settleGroupAccordion: (groupId: string) => AccordionSyncResult
  readonly getPresentedFrameRevision: () => number
  /** The listener hears of changed frames once, after they are drawn. */
  readonly subscribePresentedFrames: (listener: () => void) => Release
  /** The element stands in for the drawn waveform; see `WAVEFORM_PRESENTED_ATTRIBUTE`. */
  readonly attachAudioWaveformOverlay: (nodeId: string, sourceIdentity: string, element: Element) => Release
  /** Hides the node's drawn title under its editor. */
  readonly setTitleEditingNodeId: (nodeId: string) => readonly string[]
  readonly setTitleEditingGroupId: (groupId: string) => readonly string[]
  /** Leaves only the title of the table under the table editor. */
  readonly setActiveEditorNodeId: (nodeId: string) => readonly string[]
  /** False unless the node's picture had failed. */
  readonly retryNodeTexture: (nodeId: string) => boolean
  /** The node's picture could not be drawn. */
  readonly hasFailedTexture: (nodeId: string) => boolean
  /** The node shows its picture, or would if it were in view. */
  readonly hasPicture: (nodeId: string) => boolean
  /** Whether a table is drawn with its texts or as a sketch; null for a node that draws none. */
  readonly getTableLevel: (nodeId: string) => TableLevel | null
}

/** Everything that paints nodes and groups, behind the hooks of the retained node layer. */
export function createMaterialNodeLayer(needs: MaterialNodeLayerNeeds): PaintedNodeLayer {
  const { markDirty, onMediaVisualStatus, workflowScopeKey = '' } = needs
  const owned = createDisposalStore((error) => reportError(error))
  const edited = { title: '', table: '' }
  let visibleList: readonly string[] = []
  let view = EMPTY_VIEW

  // The node displays are created further down, because they need most of the other parts. This
  // function looks them up when it is called, so it can be handed out earlier, but must not be
  // called before they exist.
  const resolveState = (nodeId: string) => nodes.resolveState(nodeId)
  // Nodes in view that are not built yet have no state and are left out.
  const visibleStates = () => visibleList.flatMap((nodeId) => resolveState(nodeId) ?? [])
  // At zoom 0.5 on a screen with a device scale of 2, one canvas unit covers one pixel.
  const getPixelsPerUnit = () => view.zoom * view.deviceScaleFactor

  // Marking comes first: an update with unchanged input would otherwise be taken for a mere move
  // and paint nothing. The ids are passed on so that setters can answer them.
  function repaint(ids: readonly string[]): readonly string[] {
    nodes.invalidate(ids)
    if (ids.length > 0) markDirty('surface', ids)
    return ids
  }

  const news = owned.own(createPresentedFrameNews())
  const accordion = owned.own(createCollapsedGroupAccordion())
  const groups = createBasicGroupPresentation({ ...needs, getFrameOverride: accordion.getPresentedGroupFrame })
  const [texts, tables, labels] = [createTextSurfaceLayer(), createTableSurfaceLayer(), createStatusLabelQuality()]
  const isVisible = (nodeId: string) => view.visibleNodeIds.has(nodeId)
  const runs = owned.own(createRunAnimator({ ...needs, workflowScopeKey, isVisible }))
  const awaitUploadTurn = createUploadTurns(needs)
  const { loadTexture = createSizedTextureLoader() } = needs
  const textures = createDisplayTextureManager({
    ...needs,
    // The texture is handed on only after its turn to be uploaded, so a picture does not count as
    // ready before that. A loader that answers no texture takes no turn.
    async loadTexture(request) {
      const texture = await loadTexture(request)
      if (texture) await awaitUploadTurn(texture)
      return texture
    },
    retryLimit: TEXTURE_ATTEMPTS,
    onVisualReady: showPicture,
    onMaterialTextureStatus: (nodeId, kind, status) =>
      onMediaVisualStatus?.(nodeId, kind === 'video-poster' ? 'video' : 'image', status),
  })
  owned.add(() => void textures.dispose())
  const pictureTimer = createTimer()
  owned.add(pictureTimer.stop)

  // Paints the node at once but saves on frames. If pictures come at 0, 100 and 200 ms while more
  // are pending, they share the frame at 400 ms; if the last pending one comes at 250 ms, the
  // timer stops and the frame is requested right then.
  function showPicture(nodeId: string): void {
    const draw = () => markDirty('surface', [nodeId])
    nodes.paintNow(nodeId)
    // A card built ahead is out of view and needs no frame of its own. With the timer running it
    // goes on, since it may be the last one pending and the pictures before it should not wait any
    // longer.
    if (nodes.isAhead(nodeId) && !pictureTimer.isRunning()) return
    if (textures.textureRegistry.getPendingCount() === 0) {
      pictureTimer.stop()
      draw()
    } else if (!pictureTimer.isRunning()) pictureTimer.start(draw, PICTURE_FRAME_INTERVAL_MS)
  }

  // A store that was passed in is shared, so only one made here is disposed of with the layer.
  const previews = needs.audioWaveformPreviewStore ?? owned.own(createAudioWaveformPreviewStore())
  const audio = owned.own(
    createAudioCards({
      previews,
      resolveState,
      requestFrame: (nodeId) => markDirty('surface', [nodeId]),
      onStatus: (nodeId, status) => onMediaVisualStatus?.(nodeId, 'audio', status),
    }),
  )
  // Several nodes can show the same audio source, so all in view with that identity are repainted.
  owned.add(
    previews.subscribe(({ sourceIdentity }) =>
      repaint(visibleList.filter((nodeId) => resolveState(nodeId)?.audioPreviewSourceIdentity === sourceIdentity)),
    ),
  )

  const nodes: NodeDisplays = createNodeDisplays({
    ...needs,
    getView: () => view,
    getEditedIds: () => edited,
    getPresentedSlice: accordion.getPresentedSlice,
    paintNode: createNodePainter({ workflowScopeKey, textures, audio, runs, texts, tables, getPixelsPerUnit }),
    onFramesChanged: news.noteChange,
    // Runs while the state is still whole, just before the node displays destroy it.
    releaseState(state) {
      textures.releaseDisplayState(state)
      runs.removeChrome(state)
      texts.destroy(state.nodeId)
      tables.destroy(state.nodeId)
    },
  })

  // Both syncs pass through here. The new view has to be in place before any part is told, because
  // the parts read it through getters; the last one is kept for comparison.
  function takeView(visibleNodeIds: readonly string[], zoom: number, deviceScaleFactor: number, nodeCount: number) {
    const last = view
    // A zoom or scale that is not finite counts as 1. The same list object keeps the same set, by
    // which the node displays see at once that nothing came or went. A caller must therefore pass
    // a new list when the nodes in view change, as a list changed in place would go unnoticed.
    const next = {
      zoom: Math.max(MIN_ZOOM, finiteOr(zoom, 1)),
      deviceScaleFactor: Math.max(1, finiteOr(deviceScaleFactor, 1)),
      visibleNodeIds: visibleNodeIds === visibleList ? last.visibleNodeIds : new Set(visibleNodeIds),
      dense: nodeCount >= DENSE_NODE_COUNT,
    }
    view = { ...next, heldBack: holdBackDetails(last, next, needs.getSnapshot()) }
    visibleList = visibleNodeIds
    // Details held back now are drawn in later frames, so another one is requested until none are
    // left.
    if (view.heldBack.size > 0) markDirty('surface')
    // Tables and texts learn of the view before the nodes follow it, because following it paints
    // cards that draw with them.
    tables.syncViewportVisibility(view)
    texts.syncViewportVisibility(view)
    nodes.followView(last)
    if (view.zoom !== last.zoom) groups.syncViewportLod(view.zoom)
    // A run out of view requests no frames, so one that has just come into view has to be started
    // again.
    runs.wake()
  }

  /** Answers whether the picture is to be loaded in another size. */
  function resizePicture(state: NodeDisplayState): boolean {
    // A side of 0 means that there is no picture to resize, and a node that was never painted has
    // no frame to measure by.
    const { pictureSide: held, productionPaintedFrame: frame } = state
    if (held === 0 || !frame) return false
    state.pictureSide = pictureSideFor(frame, getPixelsPerUnit(), held)
    return state.pictureSide !== held
  }

  // Takes the view like a visibility sync and then brings pictures, labels and surfaces to the
  // sharpness it needs. The caller has to update the nodes answered here.
  const syncViewportQuality: MaterialNodeLayer['syncViewportQuality'] = (zoom, deviceScaleFactor, ids, nodeCount) => {
    const startedAt = performance.now()
    const { heldBack } = view
    takeView(ids, zoom, deviceScaleFactor, nodeCount)
    nodes.forgetAhead()
    // This is no frame, so what came to show just now needs one.
    if (heldBack !== view.heldBack) markDirty('surface')
    // Read after the view was taken, so that cards built by it are included.
    const states = visibleStates()
    // Both checks also act: one sees to the audio preview, the other stores the new picture side.
    // A node for which the first answers true skips the second.
    const outdated = states
      .filter((state) => audio.ensurePreview(state) || resizePicture(state))
      .map(({ nodeId }) => nodeId)
    nodes.invalidate(outdated)
    // One node can be named by several parts, for instance for its picture and its label, but
    // should be updated once.
    const changedIds = unique([
      ...outdated,
      ...tables.syncViewportQuality(view),
      ...texts.syncViewportQuality(view),
      ...labels.syncViewportQuality(states, view.zoom, view.deviceScaleFactor),
      ...groups.syncViewportQuality(view.deviceScaleFactor),
    ])
    needs.performanceInstrumentation?.onViewportVisualWork?.('quality', performance.now() - startedAt)
    return Object.freeze(changedIds)
  }

  // Listeners hear of the accordion only when it changed a node or group, not on each sync.
  function noted(result: AccordionSyncResult): AccordionSyncResult {
    if (result.changedNodeIds.length + result.changedGroupIds.length > 0) news.noteChange()
    return result
  }

  // The node edited before is repainted along with the new one, so that it gets back what was
  // hidden under its editor. Ids that belong to no node drop out.
  function setEdited(what: keyof typeof edited, nodeId: string): readonly string[] {
    const [before, after] = [edited[what], nodeId.trim()]
    edited[what] = after
    return before === after ? [] : repaint([before, after].filter(nodes.has))
  }

  return Object.freeze<PaintedNodeLayer>({
    createDisplayObject: (item) => (item.kind === 'node' ? nodes.create(item) : groups.createDisplayObject(item)),
    updateDisplayObject: (container, item) =>
      item.kind === 'node' ? nodes.update(item) : groups.updateDisplayObject(container, item),
    // The groups are asked first, and their answer tells whether the container was one of theirs.
    // Otherwise it belongs to a node, which the audio cards and runs forget before its display is
    // destroyed.
    destroyDisplayObject(container, { id }) {
      if (groups.destroyDisplayObject(container)) return
      audio.forgetNode(id)
      runs.forgetNode(id)
      nodes.destroy(id)
    },

    syncViewportVisibility: (ids, { zoom, deviceScaleFactor }, count) => takeView(ids, zoom, deviceScaleFactor, count),
    syncViewportQuality,
    syncGroupAccordion: (snapshot, now) =>
      noted(accordion.sync({ snapshot, now, reducedMotion: needs.getReducedMotion() })),
    // Settling happens outside the frame loop, so the repaint is requested here. Group ids can go
    // along, since marking skips those that are no nodes.
    settleGroupAccordion(groupId) {
      const result = noted(accordion.settleGroup(groupId))
      repaint([...result.changedNodeIds, ...result.changedGroupIds])
      return result
    },
    inspectCollapsedGroup: accordion.inspectCollapsedGroup,

    // The accordion's frame wins while it presents the node. Otherwise it is the frame last
    // painted, or that of the input for a node not built yet.
    getPresentedFrame: (nodeId) => accordion.getPresentedFrame(nodeId) ?? nodes.getPaintedFrame(nodeId),
    getPresentedGroupFrame: accordion.getPresentedGroupFrame,
    getPresentedSlice: accordion.getPresentedSlice,
    isNodePresented: nodes.has,
    getPresentedFrameRevision: news.getRevision,
    subscribePresentedFrames: news.subscribe,

    attachAudioWaveformOverlay: audio.attachOverlay,
    presentAudioWaveformOverlays: audio.presentOverlays,
    setTitleEditingNodeId: (nodeId) => setEdited('title', nodeId),
    setTitleEditingGroupId: (groupId) => repaint(groups.setActiveTitleEditorId(groupId)),
    setActiveEditorNodeId: (nodeId) => setEdited('table', nodeId),
    retryNodeTexture(nodeId) {
      const state = resolveState(nodeId)
      return state !== null && textures.retryNodeTexture(state)
    },
    hasFailedTexture: (nodeId) => resolveState(nodeId)?.textureLoadFailed ?? false,
    hasPicture: (nodeId) => Boolean(resolveState(nodeId)?.sprite.getTexture()),
    getTableLevel: tables.getLevel,
    buildWaiting: nodes.buildWaiting,
    buildAhead: (nodeIds) => void nodes.buildAhead(nodeIds),
    // Adds up pictures on their way, cards waiting to be built and nodes with details held back.
    // Only at 0 is the view complete.
    getPendingTextureCount: () =>
      textures.textureRegistry.getPendingCount() + nodes.getWaitingCount() + view.heldBack.size,
    dispose: owned.dispose,
  })
}
