/*
 * Starts the canvas engine on a root element and joins it to the workspace's features. The engine
 * calls back for gestures, drops, toolbars and presented frames, and many of these callbacks read
 * the workspace at the time of the call. Once mounted, the engine is published in workspace.engine
 * and its readiness is reported to the host. The returned release undoes this and has to be called
 * when the canvas goes.
 */
import { resyncDependentNodes } from '#shared/canvas/connections/removal-delta.ts'
import { removeReferenceEdges } from '#shared/canvas/connections/reference-sync.ts'
import type { SceneStore } from '#shared/canvas/scene/types.ts'
import type { Release } from '#shared/kit/disposal.ts'
import type { MeasuringHooks } from '#shared/measuring/hooks.ts'
import { createMaterialNodeLayer } from './engine/painters/material-node-layer.ts'
import { createSizedTextureLoader } from './engine/painters/pictures/picture-sizes.ts'
import type { RenderFailureRecord } from './engine/renderer/render-failure-report.ts'
import { mountCanvasRuntime } from './engine/runtime/mount-canvas-runtime.ts'
import type { Workspace } from './features/use-workspace.ts'

/** The engine tells of every committed gesture, also of a pan, which leaves the history as it was. */
function followHistory({ getHistorySnapshot }: SceneStore, { onHistoryChange }: MeasuringHooks): () => void {
  // Cursor and newest id together identify the state. The id alone would miss a cursor that moves
  // within the same list, and the cursor alone would miss a new transaction at the same position.
  // An empty list simply gives "undefined" as the id.
  const newest = () => {
    const { cursor, transactionIds } = getHistorySnapshot()
    return `${cursor} ${transactionIds.at(-1)}`
  }
  let last = newest()
  return () => {
    const now = newest()
    if (now !== last) onHistoryChange?.()
    last = now
  }
}

export interface EngineMount {
  readonly withoutWebgl: boolean
  readonly onRendererFailure: (failure: RenderFailureRecord | null) => void
  readonly onFirstFrame: () => void
}

/** Everything that the workspace plugs into the engine. */
export function mountEngine(
  workspace: Workspace,
  root: HTMLElement,
  { withoutWebgl, onRendererFailure, onFirstFrame }: EngineMount,
): Release {
  const { host, session, slots, toolbarRefs, presentationReports } = workspace
  // Lets onFirstFrame run once per mount, although presented frames keep arriving.
  let isDrawn = false
  const { measuring } = host
  // Kept as a function: grid snapping is read anew on each call, while the acceleration setting
  // below is read once, at mounting.
  const settings = host.settings.getSnapshot
  const engine = mountCanvasRuntime({
    root,
    session,
    createMaterialLayer: (needs) =>
      createMaterialNodeLayer({
        ...needs,
        loadTexture: createSizedTextureLoader({ smallPictures: workspace.smallPictures }),
        workflowScopeKey: host.runtime.activeWorkflowScopeKey,
        audioWaveformPreviewStore: workspace.media.audioWaveformPreviewStore,
        onProductionTextureStatus: presentationReports.onProductionTextureStatus,
        onMediaVisualStatus: measuring?.onMediaVisualStatus,
        performanceInstrumentation: measuring,
      }),
    canvasAcceleration: withoutWebgl ? 'compatibility' : settings().canvasAcceleration,
    rendererAhead: host.rendererAhead,
    getGridSnapEnabled: () => settings().canvasTools.gridSnapEnabled,
    getViewportLocked: workspace.isCanvasLocked,
    videoPosterCoordinator: workspace.generation.posters,
    mediaResidencyIdleLease: workspace.media.idleLease,
    domRegistry: workspace.nodeElements,
    connections: { ...workspace.connections, onReleaseOnBlank: workspace.creation.onConnectionRelease },
    pointerMenuPress: workspace.contextPress,
    onDropFiles: workspace.upload.onDropFiles,
    // Getters, because React fills and clears these refs as toolbars come and go.
    getNodeToolbarElement: () => toolbarRefs.node.current,
    getGroupToolbarElement: () => toolbarRefs.group.current,
    getMultiSelectionToolbarElement: () => toolbarRefs.multiSelection.current,
    getMultiSelectionOutlineElement: () => toolbarRefs.selectionOutline.current,
    prepareSelectionDeleteNodeUpserts: (plan) => resyncDependentNodes(plan, session.adapter),
    onRemoveReferenceEdges: (edgeIds) => removeReferenceEdges({ edgeIds, bridge: session }),
    // The engine constant is assigned only when mountCanvasRuntime returns, so this must not be
    // called during mounting. The texture retry comes first and needs no pointer; the play mark is
    // pressed only if the pointer's world position is known.
    onNodePrimaryAction(nodeId) {
      engine?.materialNodeLayer.retryNodeTexture(nodeId)
      const point = workspace.getController()?.getCurrentPointerWorld()
      if (point) workspace.media.pressPlayMark(nodeId, point)
      slots.onNodePrimaryAction(nodeId)
    },
    onPresentedGenerationFrame(...frame) {
      if (!isDrawn) onFirstFrame()
      isDrawn = true
      presentationReports.onPresentedGenerationFrame(...frame)
    },
    onRendererFailure,
    onHistoryAvailabilityChange: measuring && followHistory(session.sceneStore, measuring),
    performanceInstrumentation: measuring,
  })
  // What an editor lies over is not drawn.
  const stopFollowingEditors = workspace.openEditors.subscribe(() => {
    // The rename id goes to the node setter and the group setter alike, since nothing here tells
    // which of the two it names.
    const { table, rename } = workspace.openEditors.getSnapshot()
    engine?.materialNodeLayer.setActiveEditorNodeId(table)
    engine?.materialNodeLayer.setTitleEditingNodeId(rename)
    engine?.materialNodeLayer.setTitleEditingGroupId(rename)
  })
  workspace.engine.set(engine)
  // Mounting may yield no engine; the host then gets a promise that is already resolved and does
  // not wait for a surface.
  host.onRegisterCanvasSurfaceReadiness(engine?.ready ?? Promise.resolve())
  // Seen in recordings of the page's work.
  void engine?.ready.then(
    () => performance.mark('canvas-complete'),
    () => {},
  )
  // The engine is withdrawn from the workspace before it is disposed, so that readers of
  // workspace.engine do not pick up a disposed one.
  return () => {
    stopFollowingEditors()
    workspace.engine.set(null)
    engine?.dispose()
  }
}
