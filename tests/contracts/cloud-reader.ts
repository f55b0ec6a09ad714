/*
 * Opens a cloud run on one shown canvas and plays the model's side of its read tools. The canvas
 * is taken once into a summary, the summary goes into the start of the run, and the run, the
 * capture owner and the query product then work on the same stores with one clock. A call made
 * with ask goes the whole way: it is recorded, executed by the product, received, submitted,
 * accepted and acknowledged, in that order. Calling openStores again gives other stores over the
 * same page storage, as a start of the application would.
 */
import { expect, vi } from 'vitest'
import { createCaptureRecords } from '#main/assistant/cloud-agent/reading/capture-records.ts'
import { createAssistantProviderQueryContinuationV2 } from '#main/assistant/cloud-agent/reading/query-continuation.ts'
import {
  createAssistantProviderCanvasQueryProductV2,
  type ReadingRuntimeStore,
  type ReadResultReference,
} from '#main/assistant/cloud-agent/reading/query-product.ts'
import { queryFamily, type ToolQueryStore } from '#main/assistant/cloud-agent/records/queries/query-family.ts'
import { openToolRun, type RunStores, type ToolRunOptions } from '#main/assistant/cloud-agent/records/testing.ts'
import type { ProviderProcessRunState, RecordFamily } from '#main/assistant/cloud-agent/types.ts'
import type { FolderRuntimeStore } from '#main/assistant/store/types.ts'
import { createAssistantProviderProcessRunStoreV1 } from '#main/assistant/cloud-agent/store/run-store.ts'
import { withProviderStorageStepsV1 } from '#main/assistant/cloud-agent/store/storage-step.ts'
import type { ProviderRunStore } from '#main/assistant/store/router/provider-runs.ts'
import { createAssistantOwnedRuntimeRouterV1 } from '#main/assistant/store/router/router.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { buildAssistantCanvasContext } from '#pages/assistant/gateway/capture/canvas-binding.ts'
import { buildSafeCanvasSummary } from '#pages/assistant/gateway/capture/safe-summary.ts'
import type { QueryPage } from '#shared/assistant/query/types.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import type { PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import { overWire } from './canvas-capture.ts'
import { connectCaptures } from './cloud-canvas.ts'
import { startOf } from './cloud-start.ts'
import { showCanvas } from './shown-canvas.ts'

/** A cloud run whose model reads a shown canvas. */
export async function openReader(
  draft: Partial<CanvasDraft>,
  families: readonly RecordFamily[] = [],
  {
    imageModels,
    ...options
  }: Pick<ToolRunOptions, 'executionOwners'> & { readonly imageModels?: readonly PageCatalogModel[] } = {},
) {
  const page = await showCanvas(draft, imageModels)
  const scope = { ...page.thread, runId: 'run' }
  // Taken before the run is opened, since the start needs the summary; captures made by later
  // calls do not change it.
  const summary = overWire(buildSafeCanvasSummary(buildAssistantCanvasContext(page.take()!)))
  const start = { ...startOf(scope, summary), modelCallRef: 'call-a' }
  // Gives the real time until a test replaces its implementation. Stores, captures and product
  // receive this same function, so moving it moves them together.
  const clock = vi.fn(Date.now)
  /** What a start of the application opens beside the canvas. */
  async function openStores(): Promise<RunStores> {
    const router = createAssistantOwnedRuntimeRouterV1({
      ...options,
      legacyRoot: temporaryFolder(),
      resolveContext: page.storage.resolveAssistantOwnedContext,
      cloudRuns: {
        createStore: (rootDirectory) =>
          createAssistantProviderProcessRunStoreV1({
            rootDirectory,
            families: [queryFamily, ...families],
            clock,
          }) as unknown as ProviderRunStore,
        withStorageSteps: withProviderStorageStepsV1,
      },
    })
    // The stores are taken from the router after it is bound to the page's tab and scope.
    await router.bind(page.tab.event(), page.scope)
    const { providerEvents, providerProcessRuns: store } = router
    return { folder: router, store, providerEvents } as unknown as RunStores
  }
  const run = await openToolRun([], start, { scope, clock, stores: await openStores() })
  const runtimeStore = run.runtimeStore as unknown as ReadingRuntimeStore
  const store: ToolQueryStore = runtimeStore.providerProcessRuns
  const { heard, owner } = connectCaptures(page, { records: createCaptureRecords(runtimeStore), clock })
  const product = createAssistantProviderCanvasQueryProductV2({ runtimeStore, queryCaptureOwner: owner, clock })
  // Puts the protocol name beside a call's identity. The same identity gives an equal request,
  // which lets a test repeat a call.
  const requestOf = (identity: Awaited<ReturnType<typeof run.call>>) =>
    ({ protocol: 'assistant-provider-tool-request-v2', ...identity }) as const
  // Counts the calls made through ask: the first is call-1, the third call-3, and tests find
  // captures by these names. A call made directly through run.call does not advance it.
  const calls = { next: 0 }

  /** A call of the model, up to the service's verdict on its answer. */
  async function ask(name: string, given: object) {
    const toolCallId = `call-${(calls.next += 1)}`
    const request = requestOf(await run.call(name, given, toolCallId))
    const reference = await product.execute(request)
    return { request, reference, ...(await answer(reference, toolCallId)) }
  }

  // Takes a reference to its acknowledgement. A failure has its own receipt and acknowledgement
  // methods but passes through the same steps as a result, so a refused read also ends as a
  // submitted answer. The protocol is split off because it serves here to choose between the two
  // pairs.
  async function answer({ protocol, ...reference }: ReadResultReference, toolCallId: string) {
    const isFailed = protocol === 'assistant-provider-canvas-query-failure-reference-v2'
    const [receive, acknowledge] = isFailed
      ? [store.recordToolQueryFailureReceiptV2, store.recordToolQueryFailureAcknowledgementV2]
      : [store.recordToolQueryReceiptV2, store.recordToolQueryAcknowledgementV2]
    // Comes first because the receipt yields the result whose text the model is shown.
    const { result } = await receive({ ...reference, now: clock() }, { runtimeStore })
    const call = { scope, requestId: 'request-1', providerRunId: 'cloud-1', toolCallId }
    await run.store.recordToolSubmitting({ ...call, now: clock() })
    // The acknowledgement needs the sequence of this event, so the event has to be sent before it.
    const sequence = await run.send({ phase: 'result_accepted', round: 1, toolCallId })
    await acknowledge({ ...reference, sequence, now: clock() }, { providerEvents: run.providerEvents })
    return { result, shown: JSON.parse(result.resultText) as QueryPage & { readonly reasonCode?: string } }
  }
  async function readState(): Promise<ProviderProcessRunState> {
    const answer = await runtimeStore.providerProcessRuns.read({ scope, requestId: 'request-1' })
    // The unreachable branch throws with the status, so callers get a state or a failed test.
    return answer.status === 'ok' ? answer.state : expect.unreachable(answer.status)
  }
  const continuation = createAssistantProviderQueryContinuationV2({
    process: store,
    items: (run.runtimeStore as FolderRuntimeStore).runStore,
    // Throws, so that a refused continuation reaches a test as a rejection with this message.
    fail(message) {
      throw new Error(message)
    },
  })
  // Spread last, these replace fields of the same name in run: store is then the query store of
  // the runtime store, not the one that ask submits through.
  const parts = { runtimeStore, store, scope, start, clock, heard, owner, product, continuation }
  return { ...page, ...run, ...parts, requestOf, ask, readState, openStores }
}
