/*
 * Connects a frame capture controller to the workspace of one canvas and schedules a single look
 * for unfinished captures. The controller gets the session and the persist call directly, and
 * reads client, title, gesture state and pointer revision through callbacks at the moment it needs
 * them. The core owns both the controller and the timer, so they end with it. Callers use the
 * returned controller and ask isAvailable whether captures can be made at all.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import { isVideoSource } from '#shared/canvas/derived/media-source.ts'
import type { WorkspaceCore } from '#pages/canvas/core/workspace-core.ts'
import { focusNodesAfterOperation } from '#pages/canvas/core/focus/node-focus.ts'
import { createVideoFrameCaptureController } from './frame-capture-controller.ts'

/** The tool that turns the first or last frame of a video node into a picture node. */
export function createFrameCapture(core: WorkspaceCore, bridge: Partial<Pick<DesktopBridge, 'localVideoFrames'>>) {
  const { runtime } = core.host
  const scopeKey = runtime.activeWorkflowScopeKey
  // Evaluated on each call, so availability follows the runtime; undefined means that nothing
  // could be stored or that the bridge has no frame client.
  const getClient = () => (runtime.persistCanvasArtifactsAvailable ? bridge.localVideoFrames : undefined)
  const isCurrent = () => core.isCurrent() && runtime.getCurrentScopeKey() === runtime.safeDiagnosticsScopeKey

  const controller = createVideoFrameCaptureController({
    session: core.session,
    scopeKey,
    getClient,
    isCurrent,
    canEditNode: core.canEditNode,
    persist: runtime.persistCanvasArtifacts,
    getTitle: () => runtime.activeWorkflowTitle,
    getInteractionRevision: () => core.getController()?.getUserInteractionRevision() ?? null,
    // Checks again once per animation frame. It also ends when the canvas stops being current, so
    // a return does not prove that the canvas is still there.
    async untilGestureEnds() {
      while (isCurrent() && core.getController()?.isCanvasGestureActive()) await new Promise(requestAnimationFrame)
    },
    onSceneChange: () => core.markDirty('selection'),
    onActivity: (isRunning) =>
      runtime.onV2GenerationWorkflowActivity?.({
        scopeKey,
        workflowTitle: runtime.activeWorkflowTitle,
        status: isRunning ? 'running' : 'settled',
      }),
    focus: (nodeIds, interactionRevision) =>
      focusNodesAfterOperation({
        sceneStore: core.sceneStore,
        root: core.rootRef.current,
        controller: core.getController(),
        nodeIds,
        interactionRevision,
        // The video's editor would lie over the new pictures.
        prepareInspection: () => core.setOpenEditor('production', ''),
      }),
  })
  core.owned.own(controller)

  // Asking takes the canvas root, which a canvas without a video is spared. It waits until the opening has ended.
  const recovery = setTimeout(() => {
    const nodes = [...core.sceneStore.getSnapshot().nodesById.values()]
    const hasVideo = nodes.some(({ definitionId: type, content: data }) => isVideoSource({ type, data }))
    if (hasVideo) void controller.recoverPending()
  })
  // If the core is disposed before the timer fires, recovery must not start on a canvas that has
  // gone.
  core.owned.add(() => clearTimeout(recovery))
  return Object.freeze({ controller, isAvailable: () => getClient() !== undefined })
}
