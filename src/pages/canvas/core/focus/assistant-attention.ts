/*
 * Connects a focus cue controller to one workspace. The camera, the frames, the open editors and
 * the user's interaction are read from the core at the moment the controller asks, so nothing goes
 * stale between cues. The workspace owns both the controller and what the host returns for the
 * registration.
 */
import type { WorkspaceCore } from '../workspace-core.ts'
import type { FocusAttachments } from './attachments.ts'
import { type AssistantFocusCueController, createAssistantFocusCueController } from './focus-cue-controller.ts'
import { prefersReducedMotion, restingFrameOf } from './node-focus.ts'
import { collectShellOverlayElements } from '#pages/ui/shell-panels.ts'

/** Gives the assistant this canvas's camera for as long as the canvas is shown. Answers what holds the camera. */
export function registerAssistantAttention(
  core: WorkspaceCore,
  readFocusAttachments: (nodeId: string) => FocusAttachments,
): AssistantFocusCueController | null {
  const { host, rootRef, getController, owned } = core
  // A host that does not offer the hook gets no controller, and the caller gets null.
  if (!host.registerAssistantAttention) return null
  const scene = core.sceneStore.getSnapshot
  const controller = createAssistantFocusCueController({
    workflowScopeKey: host.runtime.activeWorkflowScopeKey,
    getCanvasRoot: () => rootRef.current,
    getViewport: () => scene().viewport,
    // The presented frame wins; the resting frame from the scene serves when the node has none.
    getNodeFrame: (nodeId) => core.presentedFrames.getNodeFrame(nodeId) ?? restingFrameOf(scene(), nodeId),
    getNodeFocusAttachments: readFocusAttachments,
    prepareTargetPresentation: core.slots.prepareTargetPresentation,
    getOverlayElements: () => collectShellOverlayElements(rootRef.current),
    getReducedMotion: prefersReducedMotion,
    // Without a viewport controller the revision reads 0, so a cue planned at 0 still passes this
    // comparison and is refused later, when navigateViewportTo answers false.
    getUserInteractionRevision: () => getController()?.getUserInteractionRevision() ?? 0,
    // An open editor counts as interaction too, so a cue does not move the canvas under it.
    isUserInteractionActive: () =>
      getController()?.isUserGestureActive() || Object.values(core.openEditors.getSnapshot()).some(Boolean),
    navigateViewportTo: (viewport, durationMs, onInterrupted) =>
      getController()?.navigateViewportTo(viewport, durationMs, { owner: 'assistant', onInterrupted }) ?? false,
    interruptViewportNavigation: (commit) => getController()?.interruptExternalViewportNavigation(commit),
    onFocusCue: host.measuring?.onFocusCue,
    settleAssistantViewportNavigation: () => getController()?.settleAssistantViewportNavigation(),
  })
  owned.add(host.registerAssistantAttention(owned.own(controller)))
  return controller
}
