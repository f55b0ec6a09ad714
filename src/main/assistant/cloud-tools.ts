/*
 * Assembles what the models of cloud runs can call. The captures of canvases come first, because
 * the dispatch of tool calls is built on them; the canvas channel comes last, since it needs both
 * that dispatch and the generation part. One router, seen under different types, serves them all.
 */
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import { registerCloudCanvas } from './cloud-canvas.ts'
import {
  createAssistantProviderProductDispatchV2,
  type ProductDispatchOptions,
} from './cloud-agent/dispatch/product-dispatch.ts'
import { createAssistantGenerationMainV2, type GenerationMainNeeds } from './cloud-agent/generation/generation-main.ts'
import { createCaptureRecords } from './cloud-agent/reading/capture-records.ts'
import type { ReadingRuntimeStore } from './cloud-agent/reading/query-product.ts'
import { registerAssistantCanvasQueryCaptureIpcV2 } from './context/cloud-captures/capture-owner.ts'
import type { OwnedRuntimeRouter } from './store/router-types.ts'

export interface CloudToolsNeeds {
  readonly registrar: Registrar
  readonly router: OwnedRuntimeRouter
  readonly storage: GenerationMainNeeds['storage']
  /** Runs the generations, with the lock on each node that all runs share. */
  readonly delivery: GenerationMainNeeds['delivery']
  readonly executions: ProductDispatchOptions['verifiedReferences']
}

/** What the models of cloud runs can call, and the pages that show the canvases they work on. */
export function registerCloudTools({ delivery, executions, registrar, router, storage }: CloudToolsNeeds) {
  // The same object under two other views; the casts check nothing at run time, so the router must
  // really carry these stores.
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
  const records = router.providerProcessRuns as unknown as GenerationMainNeeds['records']
  const generationMain = createAssistantGenerationMainV2({ delivery, records, storage })
  const stopCanvas = registerCloudCanvas({ generationMain, registrar, router, storage, versionedCanvas })
  return {
    versionedCanvas,
    /** A page now shows the canvas. */
    attachPage: captures.attach,
    dispose(): void {
      // Undone in reverse: the canvas channel leads to the dispatch, which uses the captures, so
      // it stops before they go.
      stopCanvas()
      captures.dispose()
    },
  }
}
