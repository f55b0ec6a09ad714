/*
 * Connects the engine's news about displayed media to those who wait for it. A confirmation
 * tracker follows generation runs and reports to the bridge, while a frame observer records what
 * was observed for a node's content. Texture statuses pass through one handler that feeds both and
 * sets the node's preview-failed flag; media statuses and generation frames go straight to the
 * observer. The tracker has to be created first, as the second function takes it as an argument.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { PresentedSource } from '#shared/canvas/presentation/media-presentations.ts'
import { presentedSourceIdentity, projectNodePresentation } from '#shared/canvas/presentation/node-presentation.ts'
import { pause } from '#shared/kit/waiting.ts'
import {
  createPresentationConfirmationTracker,
  type PresentationConfirmationTracker,
} from '../../document/presentation-confirmation.ts'
import { createPresentationFrameObserver } from '../../document/presentation-frame-observer.ts'
import type { ProductionTextureStatus } from '../../engine/painters/pictures/display-textures.ts'
import type { RunFeedbackStore } from '../generation/feedback/feedback-store.ts'
import type { WorkspaceCore } from '../../core/workspace-core.ts'

/**
 * Compares with what the node presents at the time of the call, so a late event about a replaced
 * source gives false, as does a node that is gone or has no presentation.
 */
function showsSource({ host, sceneStore }: WorkspaceCore, { nodeId, sourceIdentity }: PresentedSource): boolean {
  const node = sceneStore.getSnapshot().nodesById.get(nodeId)
  const presentation = node && projectNodePresentation(node, host.runtime.activeWorkflowScopeKey)
  return presentation ? presentedSourceIdentity(presentation) === sourceIdentity : false
}

/** Hears of the image runs of the user and of the assistant on this canvas. */
export function createImageReports(
  core: WorkspaceCore,
  bridge: Pick<DesktopBridge, 'reportGenerationPresentation'>,
): PresentationConfirmationTracker {
  const { host, owned } = core
  const tracker = owned.own(
    createPresentationConfirmationTracker({
      reportPresentation: (token, report) => bridge.reportGenerationPresentation(token, report),
      isCurrentPresentation: (attempt) => showsSource(core, attempt),
    }),
  )
  const leaveAssistant = host.registerImageReports?.(tracker)
  // Registration is optional and may return nothing; a release that does come back is handed to
  // the core's owned resources.
  if (leaveAssistant) owned.add(leaveAssistant)
  return tracker
}

/** Passes on what the engine says about generated pictures: to the main process, and to the node's banner. */
export function createPresentationReports(
  core: WorkspaceCore,
  tracker: PresentationConfirmationTracker,
  feedback: Pick<RunFeedbackStore, 'setPreviewFailed'>,
  bridge: Pick<DesktopBridge, 'recordPresentationObservation'>,
) {
  const { host, sceneStore, engine, owned } = core
  const observer = owned.own(
    createPresentationFrameObserver({
      scopeKey: host.runtime.activeWorkflowScopeKey,
      snapshot: sceneStore.getSnapshot,
      report: (nodeId, contentSha256, stage) => bridge.recordPresentationObservation({ nodeId, contentSha256, stage }),
      wait: pause,
      // Marks just this node's surface dirty; without an engine snapshot the request does nothing.
      requestFrame: (nodeId) => engine.getSnapshot()?.markDirty('surface', [nodeId]),
    }),
  )

  // A retry is no outcome, so the observer does not hear of it. The tracker is passed over while
  // it awaits the runtime for this node. For the source still shown, any status but a failure
  // clears the flag, a retry included.
  function onProductionTextureStatus(event: ProductionTextureStatus): void {
    if (event.kind === 'image-texture' && event.status !== 'retrying') observer.status(event)
    if (!tracker.isNodeAwaitingRuntime(event.nodeId)) tracker.handleTextureStatus(event)
    // Also while a run is awaited: it may fail, and the node goes on showing the picture that it has.
    if (showsSource(core, event)) feedback.setPreviewFailed(event.nodeId, event.status === 'failed')
  }

  return Object.freeze({
    onProductionTextureStatus,
    onMediaStatus: observer.status,
    onPresentedGenerationFrame: observer.frame,
  })
}
