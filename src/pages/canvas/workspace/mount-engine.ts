/*
 * Mounts the canvas engine on a root element, wiring it to the workspace's session, settings,
 * toolbars and slots. The engine is then published on the workspace and its readiness is passed to
 * the host. The returned release undoes the mounting.
 */
import { resyncDependentNodes } from '../../../shared/canvas/connections/removal-delta.ts'
import { removeReferenceEdges } from '../../../shared/canvas/connections/reference-sync.ts'
import type { Release } from '../../../shared/disposal.ts'
import type { RenderFailureRecord } from '../engine/renderer/render-failure-report.ts'
import { mountCanvasRuntime } from '../engine/runtime/mount-canvas-runtime.ts'
import { testMaterialLayer } from '../engine/testing.ts'
import type { Workspace } from './workspace.ts'

/** Everything that the workspace plugs into the engine. */
export function mountEngine(
  workspace: Workspace,
  root: HTMLElement,
  onRendererFailure: (failure: RenderFailureRecord | null) => void,
): Release {
  const { host, session, slots, toolbarRefs } = workspace
  // This is the getter, not a snapshot: grid snap is looked up whenever the engine asks, while
  // acceleration is read once at mounting.
  const settings = host.settings.getSnapshot
  const engine = mountCanvasRuntime({
    root,
    session,
    createMaterialLayer: () => ({
      ...testMaterialLayer(),
      getPresentedFrameRevision: () => 0,
      subscribePresentedFrames: () => () => {},
    }),
    canvasAcceleration: settings().canvasAcceleration,
    getGridSnapEnabled: () => settings().canvasTools.gridSnapEnabled,
    getViewportLocked: workspace.isCanvasLocked,
    domRegistry: workspace.nodeElements,
    // The toolbar refs are read inside functions because their elements can appear, change or go
    // after the engine is mounted.
    getNodeToolbarElement: () => toolbarRefs.node.current,
    getGroupToolbarElement: () => toolbarRefs.group.current,
    getMultiSelectionToolbarElement: () => toolbarRefs.multiSelection.current,
    getMultiSelectionOutlineElement: () => toolbarRefs.selectionOutline.current,
    prepareSelectionDeleteNodeUpserts: (plan) => resyncDependentNodes(plan, session.adapter),
    onRemoveReferenceEdges: (edgeIds) => removeReferenceEdges({ edgeIds, bridge: session }),
    onNodePrimaryAction: slots.onNodePrimaryAction,
    onRendererFailure,
  })
  workspace.engine.set(engine)
  // Mounting may yield no engine; a resolved promise then keeps the host from waiting for one.
  host.onRegisterCanvasSurfaceReadiness(engine?.ready ?? Promise.resolve())
  return () => {
    // Cleared before disposal, so that readers of the workspace do not find an engine that is
    // already disposed.
    workspace.engine.set(null)
    engine?.dispose()
  }
}
