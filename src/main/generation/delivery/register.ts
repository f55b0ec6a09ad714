/*
 * Builds the generation delivery stack for the process and registers the page-facing handlers on
 * top of it. The file jobs come first, because staging, the result runtime and the storage's file
 * observation all use them. The submission owner then wraps the node executor, and the parts are
 * bundled into one execution object that both handler groups and the manual runtime receive. A run
 * request goes to the manual runtime first and falls through to a leased run when that answers
 * nothing. The page settles its result afterwards, by token, over separate channels.
 */
import type { HostPage } from '#desktop/host.ts'
import { GENERATION_CHANNELS as CHANNELS, type MidjourneyActionsAnswer } from '#shared/bridge/generation.ts'
import type { NodeExecutionResult, NodeQuoteResult } from '#shared/generation/requests/answers.ts'
import { asRecord, asText, type UnknownRecord } from '#shared/kit/values.ts'
import { type PageEvent, pushEvent, type Registrar } from '#main/platform/requests/trusted-ipc.ts'
import {
  createMainGenerationResultRuntime,
  type MainGenerationResultRuntime,
  type MainRuntimeNeeds,
} from './result-delivery.ts'
import { createRetainedResourceListing } from './recovery/retained-resources.ts'
import type { Executor } from './runs/run-request.ts'
import { createGenerationSubmissionOwnerV2, type GenerationSubmissionOwner } from './runs/submission-owner.ts'
import { createGenerationFileJobs, type GenerationFileJobs } from './worker/file-jobs.ts'
import { createResultStaging } from './worker/file-store.ts'

/** Asked first about every run and quote. It answers nothing for a request that is not its own. */
export interface ManualRuntime {
  readonly run: (event: PageEvent, request: UnknownRecord) => Promise<NodeExecutionResult | undefined>
  readonly quote: (event: PageEvent, request: UnknownRecord) => Promise<NodeQuoteResult | undefined>
  readonly preview: (event: PageEvent, request: UnknownRecord) => Promise<NodeQuoteResult | undefined>
  readonly readMidjourneyActions: (event: PageEvent, request: unknown) => Promise<MidjourneyActionsAnswer>
}

/** What every other way of starting a run builds on. A second owner would lose the lock on a node. */
export interface GenerationExecution {
  readonly results: MainGenerationResultRuntime
  readonly owner: GenerationSubmissionOwner
  readonly jobs: GenerationFileJobs
  /** For models that have no run protocol. The owner has to admit the run. */
  readonly runNode: Executor
  /**
   * Prices directly, without asking the manual runtime and without the granted-root step that the
   * page's quote channel goes through.
   */
  readonly quoteNode: (request: UnknownRecord) => Promise<NodeQuoteResult>
}

/**
 * The two omitted members are made during registration and added before the result runtime is
 * built, so a caller cannot supply its own.
 */
export interface GenerationDeliveryNeeds extends Omit<MainRuntimeNeeds, 'jobs' | 'notifyResourcesChanged'> {
  readonly registrar: Registrar
  readonly assertTrustedFeedbackFrame: (event: PageEvent) => void
  /**
   * Undefined stands for a page that is not there, and a change notice for it is then dropped.
   */
  readonly pageById: (id: number) => Pick<HostPage, 'isDestroyed' | 'send'> | undefined
  /** Without it the file jobs run in this process. */
  readonly workerPath?: string
  readonly runDesktopNodeExecution: Executor
  readonly quoteDesktopNodeExecution: (request: UnknownRecord) => Promise<NodeQuoteResult>
  readonly previewDesktopNodePrice: (request: UnknownRecord) => Promise<NodeQuoteResult>
  /** Hears of each result that has no file of its own, before the page does. */
  readonly onRemoteResult?: (address: string) => void
  /**
   * Called once, while the run handlers are registered, with the finished bundle. Without it runs
   * and quotes take the desktop path alone, and the channel for Midjourney actions gets no
   * handler.
   */
  readonly createManualRuntime?: (execution: GenerationExecution) => ManualRuntime
}

export type GenerationDelivery = ReturnType<typeof registerGenerationDelivery>

function registerRuns(needs: GenerationDeliveryNeeds, execution: GenerationExecution): void {
  const { registrar, storage } = needs
  const manual = needs.createManualRuntime?.(execution)

  // The order is the reverse of quote: the desktop price is asked first and the manual runtime
  // only when that price is not ok. If the manual runtime has nothing either, the failed desktop
  // answer is returned, so the page still gets a result.
  async function preview(event: PageEvent, request: UnknownRecord): Promise<NodeQuoteResult> {
    const listed = await needs.previewDesktopNodePrice(request)
    return listed.ok ? listed : ((await manual?.preview(event, request)) ?? listed)
  }

  async function quote(event: PageEvent, request: UnknownRecord): Promise<NodeQuoteResult> {
    const quoteOwned = (owned: UnknownRecord) => needs.quoteDesktopNodeExecution(owned)
    // The manual runtime gets the request as assembled from the message. Only the fallback passes
    // through withGrantedExecutionRoot, which hands quoteOwned the request that is finally priced.
    return (await manual?.quote(event, request)) ?? storage.withGrantedExecutionRoot(event, request, quoteOwned)
  }

  registrar.handle(CHANNELS.quoteNodeExecution, async (event, given) => {
    const { execution: request, rootGrantId, previewOnly, requestId } = asRecord(given)
    // Only a literal true selects the preview. The grant id travels beside the execution in the
    // message and is merged in last, so it overrides a rootGrantId inside the execution, even when
    // the outer one is undefined.
    const answer = await (previewOnly === true ? preview : quote)(event, { ...asRecord(request), rootGrantId })
    return { ...answer, requestId: asText(requestId) }
  })
  if (manual) registrar.handle(CHANNELS.readMidjourneyActions, manual.readMidjourneyActions)
  // Only a missing answer falls through to the leased run. A failed answer from the manual runtime
  // is final, so one request does not start twice.
  registrar.handle(CHANNELS.runNodeExecution, async (event, given) => {
    const request = asRecord(given)
    const answer =
      (await manual?.run(event, request)) ??
      (await execution.results.executeWithLease(event, request, execution.owner.run))
    // Failed answers and answers without assets both give an empty list. Of two assets where one
    // has a cloudUrl, one address is reported, and the answer is returned only after that.
    const assets = (answer.ok && answer.assets) || []
    for (const { cloudUrl } of assets) if (cloudUrl) needs.onRemoteResult?.(cloudUrl)
    return answer
  })
}

function registerResults(needs: GenerationDeliveryNeeds, { results, jobs }: GenerationExecution): void {
  const { registrar, diagnostics = {} } = needs
  // The page names its result by token alone. The sender comes from the event and not from the
  // message, so nothing a page writes changes whom it speaks as.
  registrar.handle(CHANNELS.commitGenerationResult, ({ sender }, token) => results.commit(sender, token))
  registrar.handle(CHANNELS.releaseGenerationResult, ({ sender }, token) => results.release(sender, token))
  registrar.handle(CHANNELS.reportGenerationPresentation, ({ sender }, token, report) =>
    results.reportPresentation(sender, token, report),
  )
  registrar.handle(CHANNELS.listRetainedResources, createRetainedResourceListing({ ...needs, jobs, diagnostics }))
}

export function registerGenerationDelivery(needs: GenerationDeliveryNeeds) {
  const { storage } = needs
  const jobs = createGenerationFileJobs({ workerPath: needs.workerPath })
  const staging = createResultStaging(jobs)
  // The storage is handed in already built while the jobs are made here, so it gets its means of
  // observing files by this later call.
  storage.bindFileObservation({
    observe: (place, callback) => jobs.observe(place, callback, { snapshotOnly: true }),
    verified: jobs.scope.verified,
    snapshot: jobs.scope.snapshot,
  })

  function notifyResourcesChanged(ownerId: number): void {
    const page = needs.pageById(ownerId)
    if (page) pushEvent(page, CHANNELS.onRetainedResourcesChanged, undefined)
  }
  const results = createMainGenerationResultRuntime({ ...needs, jobs, notifyResourcesChanged })
  // Staging is spread after the hooks, so each run through this executor uses the one staging made
  // above, whatever the caller's hooks contain.
  const runNode: Executor = (request, hooks) => needs.runDesktopNodeExecution(request, { ...hooks, staging })
  const owner = createGenerationSubmissionOwnerV2({
    authority: storage.authority,
    runDesktopNodeExecution: runNode,
  })
  const execution = { results, owner, jobs, runNode, quoteNode: needs.quoteDesktopNodeExecution }
  registerRuns(needs, execution)
  registerResults(needs, execution)

  // The owner and the results go first and the jobs last, because the other parts reach files
  // through them. Only the jobs' disposal is awaited.
  async function dispose(): Promise<void> {
    owner.dispose()
    results.dispose()
    await jobs.dispose()
  }
  return Object.freeze({ ...execution, staging, dispose })
}
