/*
 * Puts together the canvas tools for cloud runs from one router: a bridge to the page, a tool
 * owner above it, and a canvas owner that uses both. The result is the canvas owner.
 */
import { randomUUID } from 'node:crypto'
import type { VerifiedReferences } from './cloud-agent/actions/execution-truth.ts'
import { createAssistantProviderCanvasMainOwnerV1 } from './cloud-agent/first-version/canvas-owner.ts'
import { createAssistantProviderToolRendererBridgeV1 } from './cloud-agent/first-version/page-bridge.ts'
import { createAssistantProviderToolOwnerV1, type ToolOwnerStoreV1 } from './cloud-agent/first-version/tool-owner.ts'
import type { ProviderProcessRunStore } from './cloud-agent/store/run-store.ts'
import { createActionContext } from './control/actions/action-context.ts'
import type { ProviderCanvasOwner } from './control/actions/provider-canvas.ts'
import type { OwnedRuntimeRouter } from './store/router-types.ts'

/** What the models of cloud runs can call whose page has described no capabilities of its nodes. */
export function createFirstCloudTools(
  router: OwnedRuntimeRouter,
  verifiedReferences: VerifiedReferences,
): ProviderCanvasOwner {
  // The same router under another type. The double cast switches off the compiler's comparison, so
  // a change to either type will not show up here.
  const runtimeStore = router as unknown as ToolOwnerStoreV1
  const processRunStore = router.providerProcessRuns as unknown as ProviderProcessRunStore
  // One instance goes to both owners below, so that their page calls run through the same bridge.
  const bridge = createAssistantProviderToolRendererBridgeV1({ processRunStore })
  // The kind stays readable in front of a random UUID, and ids need no counter that would have to
  // outlive a restart.
  const createId = (kind: string) => `${kind}-${randomUUID()}`
  return createAssistantProviderCanvasMainOwnerV1({
    runtimeStore: router,
    providerCanvasToolBridge: bridge,
    providerToolOwner: createAssistantProviderToolOwnerV1({ runtimeStore, rendererCanvasToolBridge: bridge }),
    appendEvent: createActionContext({ runtimeStore: router, clock: Date.now, createId }).appendEvent,
    verifiedReferences,
  })
}
