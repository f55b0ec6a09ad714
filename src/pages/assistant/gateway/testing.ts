/*
 * Builds a working assistant host around a test session. The gateway, the delivery runner and the
 * host's readers share that one session, so what is committed through the gateway shows up in the
 * next draft, viewport or capture that a test reads.
 */
import { type CanvasPlace, expectedScope } from '#shared/assistant/scopes/canvas-scope.ts'
import { testSession } from '#shared/canvas/testing.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import type { PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import { createCanvasCapture } from './capture/canvas-capture.ts'
import { createCanvasRuntimeGateway } from './gateway.ts'
import { createGenerationDeliveryRunner } from './generation/delivery-runner.ts'
import type { AssistantCanvasHost } from './types.ts'

// Fixtures for tests and benchmarks.

const FILM = { canvasId: 'canvas-1', workflowScopeKey: '/projects/film::canvas-1', projectIdentityKey: 'film' }

/** A shown canvas of a project, as the assistant reaches it. */
export function testCanvasHost(
  draft: Partial<CanvasDraft>,
  imageModelOptions: readonly PageCatalogModel[] = [],
  place: Omit<CanvasPlace, 'storageKind'> = FILM,
) {
  const page = testSession(draft)
  const { session } = page
  const { workflowScopeKey } = place
  const scope = expectedScope({ ...place, storageKind: 'project' })
  // No open editors exist here, so there is nothing to flush.
  const flushCurrentDraft = () => []
  const gateway = createCanvasRuntimeGateway({
    bridge: session,
    flushCurrentDraft,
    runtimeKey: 'runtime',
    workflowScopeKey,
    delivery: createGenerationDeliveryRunner({ bridge: session, flushCurrentDraft, workflowScopeKey }),
  })
  const host: AssistantCanvasHost = {
    getDraft: session.readDraft,
    pendingTargetClarificationRef: { current: null },
    getAssistantCanvasScope: () => scope,
    getAssistantContextSource: gateway.captureContextSource,
    // The key comes after the spread and so replaces one that the request may carry.
    commitAuthorizedSceneDraft: (request) => gateway.commitAuthorizedTransition({ ...request, workflowScopeKey }),
    canvasSize: { width: 1000, height: 800 },
    focusInsets: { top: 0, right: 0, bottom: 0, left: 0 },
    // Read anew at each call, so it follows changes to the session.
    getViewport: () => session.readDraft().viewport,
    audioModelOptions: [],
    imageModelOptions,
    videoModelOptions: [],
  }
  const capture = createCanvasCapture()
  // Without an argument, take captures under the host's own scope key; a test may pass another.
  return { ...page, scope, gateway, host, capture, take: (key = scope.workflowScopeKey) => capture(host, key) }
}
