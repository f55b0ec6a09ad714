import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { PresentedSource } from '#shared/canvas/presentation/media-presentations.ts'
import { presentedSourceIdentity, projectNodePresentation } from '#shared/canvas/presentation/node-presentation.ts'
import { pause } from '#shared/kit/waiting.ts'
import { createPresentationConfirmationTracker } from '../../document/presentation-confirmation.ts'
import { createPresentationFrameObserver } from '../../document/presentation-frame-observer.ts'
import type { ProductionTextureStatus } from '../../engine/painters/pictures/display-textures.ts'
import type { RunFeedbackStore } from '../generation/feedback/feedback-store.ts'
import type { WorkspaceCore } from '../../core/workspace-core.ts'

/** Passes on what the engine says about generated pictures: to the main process, and to the node's banner. */
export function createPresentationReports(
  { host, sceneStore, engine, owned }: WorkspaceCore,
  feedback: Pick<RunFeedbackStore, 'setPreviewFailed'>,
  bridge: Pick<DesktopBridge, 'reportGenerationPresentation'>,
) {
  const scopeKey = host.runtime.activeWorkflowScopeKey

  function isCurrentPresentation({ nodeId, sourceIdentity }: PresentedSource): boolean {
    const node = sceneStore.getSnapshot().nodesById.get(nodeId)
    const presentation = node && projectNodePresentation(node, scopeKey)
    return presentation ? presentedSourceIdentity(presentation) === sourceIdentity : false
  }

  const tracker = owned.own(
    createPresentationConfirmationTracker({
      reportPresentation: (token, report) => bridge.reportGenerationPresentation(token, report),
      isCurrentPresentation,
    }),
  )
  const observer = owned.own(
    createPresentationFrameObserver({
      scopeKey,
      snapshot: sceneStore.getSnapshot,
      // Nothing records these observations yet; a refusal would have each of them sent three times.
      report: () => Promise.resolve({ ok: true }),
      wait: pause,
      requestFrame: (nodeId) => engine.getSnapshot()?.markDirty('surface', [nodeId]),
    }),
  )

  function onProductionTextureStatus(event: ProductionTextureStatus): void {
    if (event.kind === 'image-texture' && event.status !== 'retrying') observer.status(event)
    if (tracker.isNodeAwaitingRuntime(event.nodeId)) return
    tracker.handleTextureStatus(event)
    if (isCurrentPresentation(event)) feedback.setPreviewFailed(event.nodeId, event.status === 'failed')
  }

  return Object.freeze({ onProductionTextureStatus, onPresentedGenerationFrame: observer.frame })
}
