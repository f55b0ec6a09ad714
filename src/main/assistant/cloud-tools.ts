import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import { registerCloudCanvas } from './cloud-canvas.ts'
import {
  createAssistantProviderProductDispatchV2,
  type ProductDispatchOptions,
} from './cloud-agent/dispatch/product-dispatch.ts'
import { createCaptureRecords } from './cloud-agent/reading/capture-records.ts'
import type { ReadingRuntimeStore } from './cloud-agent/reading/query-product.ts'
import { registerAssistantCanvasQueryCaptureIpcV2 } from './context/cloud-captures/capture-owner.ts'
import type { CanvasFileStorage } from './context/saved-canvas/read-canvas.ts'
import type { OwnedRuntimeRouter } from './store/router-types.ts'

export interface CloudToolsNeeds {
  readonly registrar: Registrar
  readonly router: OwnedRuntimeRouter
  readonly storage: CanvasFileStorage
  readonly executions: ProductDispatchOptions['verifiedReferences']
}

/** What the models of cloud runs can call, and the pages that show the canvases they work on. */
export function registerCloudTools({ executions, registrar, router, storage }: CloudToolsNeeds) {
  const runtimeStore = router as unknown as ReadingRuntimeStore & ProductDispatchOptions['runtimeStore']
  const captures = registerAssistantCanvasQueryCaptureIpcV2({
    registrar,
    router,
    storage,
    records: createCaptureRecords(runtimeStore),
  })
  const versionedCanvas = createAssistantProviderProductDispatchV2({
    runtimeStore,
    verifiedReferences: executions,
    queryCaptureOwner: captures,
  })
  const stopCanvas = registerCloudCanvas({ registrar, router, storage, versionedCanvas })
  return {
    versionedCanvas,
    /** A page now shows the canvas. */
    attachPage: captures.attach,
    dispose(): void {
      stopCanvas()
      captures.dispose()
    },
  }
}
