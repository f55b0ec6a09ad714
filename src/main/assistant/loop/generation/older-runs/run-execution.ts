/*
 * Takes one confirmed plan through its run with the generation service: a create or a lookup, then
 * the watch, the result and the staged files. The protocol supplies the calls and codes that
 * differ, while the stored operation tells each step what went before. Answers about the task are
 * written to that operation before later steps build on them, so a second call picks up from the
 * record. A throw inside `run` becomes a refusal worked out from the same record, whereas
 * `recoverIdentity` only looks for the task and lets failures reach its caller.
 */
import type { GeneratedAsset, NodeExecutionResult } from '#shared/generation/requests/answers.ts'
import { isOneOf, withoutAbsent } from '#shared/kit/values.ts'
import { withTimeLimit } from '#shared/kit/waiting.ts'
import { extensionsByMimeType } from '#shared/media/media-types.ts'
import { type RunState, terminal } from '#shared/models/protocols/value-rules.ts'
import type { Retention } from '#shared/models/run-terms.ts'
import type { GenerationFileJobs } from '#main/generation/delivery/worker/file-jobs.ts'
import { createResultStaging, stagingCalls } from '#main/generation/delivery/worker/file-store.ts'
import type { RunRequest } from '#main/generation/records/references/types.ts'
import type { RunClient, RunRecords } from '#main/generation/runs/older/run-client.ts'
import { createQuoteLapse } from '#main/generation/runs/prices/quote-lapse.ts'
import {
  type AssetReaders,
  type DecodedAsset,
  inDecodeTurn,
  type ReaderOptions,
} from '#main/generation/runs/v2/delivery/result-download.ts'
import { isTransferFailure, readWithRetry, type Wait, waitOnTimer } from '#main/generation/runs/v2/run/read-retry.ts'
import type { StagingRequest } from '#main/storage/grants/work/staging-paths.ts'
import type { MainGenerationPlan } from '#main/assistant/records/generation/plan.ts'
import type { GenerationMethods } from '#main/assistant/records/harness/run-methods.ts'
import type { AssistantRun } from '#main/assistant/records/runs/types.ts'
import { type CapturingRuntime, captureAssistantRunStorageV1 } from '#main/assistant/store/router/run-storage.ts'
import { createHarnessStopWork } from '#main/assistant/tasks/stop-work.ts'
import type { RunV2Options } from '../run-v2-execution.ts'
import type { ExecutionOptions, SubmissionHooks } from '../types.ts'
import type { RunOperation } from './run-operation.ts'
import { pollDelay } from './watch-policy.ts'

// What was confirmed becomes one task and its files, in the protocols before the second. What cannot be proven stays
// open and is never sent again.

const LOOKUP_LIMIT_MS = 3_000
const LOOKUP_ATTEMPTS = 3
/**
 * Multiplied by the attempt number: 250 ms after the first lookup, 500 ms after the second, and
 * none after the third, since no further lookup follows.
 */
const LOOKUP_PAUSE_STEP_MS = 250
/**
 * Also the list of what may be staged: a file whose type is not in this map fails with ASSET.
 */
const EXTENSIONS = extensionsByMimeType(['png', 'jpg', 'webp', 'mp3', 'wav', 'mp4'])

export interface OlderExecutionNeeds {
  readonly runtimeStore: CapturingRuntime & {
    readonly runStore: GenerationMethods & {
      readonly getRun: (input: { readonly scope: AssistantRun['scope'] }) => Promise<AssistantRun | null>
    }
  }
  readonly jobs: GenerationFileJobs
  readonly readers: AssetReaders
  readonly apiOriginOf: (accountDigest: string) => string
  readonly allowLoopback: boolean
  /**
   * Wall-clock milliseconds, compared with parsed expiry dates. The deadlines of the loops below
   * run on performance.now() instead, so the two must not be mixed.
   */
  readonly clock: () => number
  readonly wait?: Wait | undefined
}

export interface ResultFile {
  readonly id: string
  readonly expiresAt: string
}

/** As much of the protocols' records as the steps below look at. */
export interface OlderRecords extends RunRecords {
  readonly prepared: RunRecords['prepared'] & {
    readonly selection: { readonly capability: { readonly retention: Retention } }
  }
  readonly quote: { readonly quote: { readonly id: string; readonly expiresAt: string } }
  readonly ack: { readonly ok: true; readonly taskId: string; readonly createdAt: string }
  readonly stop: { readonly ok: true; readonly stopState: string }
  readonly status: {
    readonly ok: true
    readonly state: RunState
    /**
     * Success alone does not end the watch; a succeeded task is read again until this is true.
     */
    readonly resultReady: boolean
    readonly resultExpiresAt: string | null
  }
  readonly result: { readonly ok: true; readonly taskId: string; readonly assets: readonly ResultFile[] }
  readonly error: {
    readonly ok: false
    readonly code: string
    readonly retryable: boolean
    /**
     * The value not_created closes a request only with a second proof: the matching clientRunId
     * after a create, or the not-found code and a lapsed price in a recovery.
     */
    readonly requestState: string
    readonly clientRunId: string | null
  }
}

export interface OlderTransport {
  /**
   * Once this is true a create may have gone out, so `run` looks the task up where it would
   * otherwise create one.
   */
  readonly dispatched: boolean
  readonly dispatchBlocked: boolean
  readonly createRejection: unknown
  readonly ack: OlderRecords['ack'] | null
  /**
   * Null means no stop was recorded. A stop whose ack is null was recorded but not answered, and
   * its cancel is sent again.
   */
  readonly stop: { readonly ack: OlderRecords['stop'] | null } | null
  readonly recovery: { readonly id: string; readonly active: boolean } | null
}

/** One confirmed plan, with what its protocol has of its own. */
export interface OlderRun {
  readonly plan: MainGenerationPlan
  readonly accountDigest: string
  readonly prepared: OlderRecords['prepared']
  readonly quote: OlderRecords['quote']
  readonly watchFrom: (createdAt: string) => { readonly remainingMs: number; readonly maxReads: number }
  readonly clientCancelId: string
  readonly operation: RunOperation<OlderTransport, { readonly type: string }>
  readonly http: RunClient<OlderRecords>
  readonly taskHandle: (ack: OlderRecords['ack']) => OlderRecords['handle']
  /**
   * The form of a result that goes into the record and is compared there; the steps that download
   * work with the full answer.
   */
  readonly stableResult: (result: OlderRecords['result']) => unknown
  /** Throws unless the account is still the one that pays. */
  readonly assertAccount: () => unknown
}

export interface OlderProtocol {
  readonly open: (plan: MainGenerationPlan) => OlderRun
  readonly codePrefix: 'IMAGE_RUN_' | 'GENERATION_RUN_'
  readonly stopLimitMs: number
  /**
   * A result refused with one of these codes ends the task for good. Other refusals leave it
   * recoverable.
   */
  readonly expiredCodes: readonly string[]
  readonly unconfirmedCode?: string
  /**
   * Typed as never returning, which lets it stand after ?? and narrow the value before it.
   */
  readonly fail: (reason: string) => never
  /** Refuses a result that could not be decoded here, before anything of it is fetched. */
  readonly checkGroup?: (result: OlderRecords['result']) => void
  readonly claimsDownloads?: true
  /** A run whose dispatch was never recorded is looked for all the same. */
  readonly findsUnsent?: true
  /**
   * Runs inside a decode turn, with the delivery rights checked before and after it.
   */
  readonly download: (readers: AssetReaders, asset: ResultFile, options: ReaderOptions) => Promise<DecodedAsset>
  /** What the node keeps of a file, besides what all have. */
  readonly assetFields: (
    plan: MainGenerationPlan,
    asset: ResultFile,
    ordinal: number,
  ) => Pick<GeneratedAsset, 'id' | 'type'> & Partial<GeneratedAsset>
}

/**
 * Name and size are required here because discarding a staged file needs both.
 */
type Staged = GeneratedAsset & Required<Pick<GeneratedAsset, 'stagingFileName' | 'sizeBytes'>>

/** The service has no task for this request, and will never have one. */
const isClosed = ({ createRejection, dispatchBlocked, stop }: OlderTransport): boolean =>
  createRejection !== null || dispatchBlocked || stop?.ack?.stopState === 'no_task'

export type OlderExecution = ReturnType<typeof createOlderExecution>

export function createOlderExecution(protocol: OlderProtocol, needs: OlderExecutionNeeds) {
  const { open, codePrefix, fail } = protocol
  const { runtimeStore, jobs, readers, allowLoopback, clock, wait = waitOnTimer } = needs
  // With the prefix IMAGE_RUN_ this is IMAGE_RUN_NOT_FOUND.
  const notFoundCode = `${codePrefix}NOT_FOUND`
  const stopWork = createHarnessStopWork()
  // Shared by `create`, which notes each create, and `hasQuoteLapsed`, which later asks about the
  // same clientRunId.
  const quoteLapse = createQuoteLapse(clock)
  const readRun = async ({ source }: MainGenerationPlan) =>
    (await runtimeStore.runStore.getRun({ scope: source.scope })) ?? fail('JOURNAL_OWNER')

  /** A cancel that fails leaves the stop recorded, for its next owner to send again. */
  async function stop({ prepared, clientCancelId, operation, http, taskHandle }: OlderRun): Promise<OlderTransport> {
    const held = await operation.read()
    const request = { type: 'stop-requested', clientCancelId }
    // The stop is written before the cancel goes out. A stop already held is not written anew.
    const state = held.stop ? held : await operation.write(request)
    if (state.stop?.ack) return state
    // Without an ack the handle is null, and the cancel goes out with only the prepared request
    // and the cancel id to name its target.
    const handle = state.ack && taskHandle(state.ack)
    const cancel = (signal: AbortSignal) => http.stop(prepared, clientCancelId, handle, signal)
    // No outer signal is passed, so the asker's abort cannot cut the cancel short; only the time
    // limit can.
    const ack = await withTimeLimit(protocol.stopLimitMs, undefined, cancel).catch(() => null)
    const answer = { type: 'stop-ack', ack }
    // If this write fails, the returned state still shows a stop without an ack, so a later call
    // sends the cancel again.
    return ack?.ok ? operation.write(answer).catch(() => state) : state
  }

  async function remember(
    { plan, operation, taskHandle }: OlderRun,
    given: OlderRecords['ack'],
    acceptTask: ExecutionOptions['acceptTask'],
  ): Promise<OlderRecords['handle']> {
    const event = { type: 'task-ack', ack: given }
    // The handle is built from the ack as the record gives it back, not from the one passed in.
    const { ack } = await operation.write(event)
    // Checked after the write, so the task id is already in the record when this fails and `run`
    // can still report it.
    if (!acceptTask) return fail('TASK_SAVE_PORT')
    const { nodeId, kind } = plan
    const handle = taskHandle(ack!)
    await acceptTask({ nodeId, kind, taskId: handle.taskId })
    return handle
  }

  /** After a create whose answer was lost. */
  async function findSubmitted({ prepared, http }: OlderRun, signal?: AbortSignal) {
    // One limit of three seconds spans all attempts and the pauses between them. Running out of
    // time, like an abort, gives null: nothing is known.
    return withTimeLimit(LOOKUP_LIMIT_MS, signal, async (limited) => {
      let last: OlderRecords['error'] | null = null
      for (let attempt = 1; attempt <= LOOKUP_ATTEMPTS && !limited.aborted; attempt += 1) {
        try {
          const answer = await http.lookup(prepared, limited)
          if (answer.ok) return answer
          last = answer
          // Not found is asked again even when it is not marked retryable. Any other refusal that
          // is not retryable ends the search.
          if (answer.code !== notFoundCode && !answer.retryable) return last
        } catch (failure) {
          // A lost connection wipes the earlier refusal. After not found, not found and a broken
          // third read the answer is null, so `recoverIdentity` cannot take the older word as
          // final.
          last = null
          if (!isTransferFailure(failure)) return null
        }
        if (attempt < LOOKUP_ATTEMPTS) await wait(LOOKUP_PAUSE_STEP_MS * attempt, limited)
      }
      return last
    }).catch(() => null)
  }

  /** The claim is written first: whoever loses it sends nothing. */
  async function create(opened: OlderRun, { withRuntimeSubmit }: SubmissionHooks, signal?: AbortSignal) {
    const { prepared, quote, operation, http } = opened
    // If this write throws, no create is attempted, and `run` works out its answer from the
    // record.
    await operation.write({ type: 'dispatch-requested' })
    quoteLapse.noteCreate(prepared.body.clientRunId)
    // Tells a create that was never posted from one whose answer was lost. It is set just before
    // the post, so a post that fails halfway counts as sent.
    let wasSent = false
    const submit: SubmissionHooks['withRuntimeSubmit'] = (post) =>
      withRuntimeSubmit(() => {
        wasSent = true
        return post()
      })
    const answer = await http.create(prepared, quote, signal, submit).catch(() => null)
    if (answer?.ok) return answer
    // The post did not run, so the request can be closed without asking the service.
    if (!wasSent) await operation.write({ type: 'dispatch-blocked' })
    else if (answer?.requestState === 'not_created' && answer.clientRunId === prepared.body.clientRunId) {
      // The rejection counts because it says not_created and names this very clientRunId. A
      // refusal lacking either could hide a task and leads to a lookup.
      const event = { type: 'create-rejected', rejection: answer }
      await operation.write(event)
    } else return findSubmitted(opened, signal)
    return 'closed'
  }

  /** Until the task has ended, or its time is up. Null: not ended yet. */
  async function watch(opened: OlderRun, handle: OlderRecords['handle'], createdAt: string, signal?: AbortSignal) {
    const { prepared, quote, operation, http, watchFrom } = opened
    const { remainingMs, maxReads } = watchFrom(createdAt)
    // A monotonic deadline, which a change of the system clock during the watch does not move.
    const deadline = performance.now() + remainingMs
    for (let attempt = 0; attempt < maxReads; attempt += 1) {
      const read = () => http.status(prepared, quote, handle, signal)
      const status = await readWithRetry({ operation: 'status', read, wait, signal, deadline })
      // A refused status says nothing about how the task ended, so it stays open.
      if (!status.ok) return null
      const event = { type: 'status', status }
      await operation.write(event)
      // A failed task ends the watch at once; a succeeded one whose result is not ready goes round
      // again.
      if (terminal(status.state) && (status.state !== 'succeeded' || status.resultReady)) return status
      // A task held for review is left open without further reads. The deadline is tested after a
      // read, so a status that arrives late but is final still counts.
      if (status.state === 'review_required' || performance.now() >= deadline) return null
      // Delays grow from 1,000 ms by 500 ms a read and stay at 5,000 ms from attempt 8 on,
      // counting from 0.
      await wait(pollDelay(attempt), signal)
    }
    return null
  }

  async function fetchResult(
    { prepared, quote, operation, http, stableResult }: OlderRun,
    handle: OlderRecords['handle'],
    status: OlderRecords['status'],
    signal?: AbortSignal,
  ): Promise<OlderRecords['result'] | 'expired' | null> {
    // Turns the expiry date into a monotonic deadline: a result that expires 60 seconds from now
    // gets 60,000 ms, and one already past gets 0.
    const deadline = performance.now() + Math.max(0, Date.parse(status.resultExpiresAt ?? '') - clock())
    const read = () => http.result(prepared, quote, handle, status, signal)
    const result = await readWithRetry({ operation: 'result', read, wait, signal, deadline })
    // The caller reports 'expired' as terminal and null as recoverable, so a code missing from the
    // list keeps the task open.
    if (!result.ok) return isOneOf(result.code, protocol.expiredCodes) ? 'expired' : null
    const event = { type: 'result', result: stableResult(result) }
    await operation.write(event)
    return result
  }

  /** After a stop only a recovery that the user began may still deliver. */
  async function assertDelivery(
    { plan, operation, assertAccount }: OlderRun,
    { recoverOnly, recoveryId, signal }: RunV2Options,
  ): Promise<void> {
    assertAccount()
    // Both records are read afresh on each call, because a stop may have been written while a
    // download was waited for.
    const { stopIntent, terminal: ending } = await readRun(plan)
    const { stop: isStopping, recovery } = await operation.read()
    // The caller must be in recovery and name the id of the recovery that is active now; an older
    // id does not pass.
    const isRecovery = recoverOnly && recoveryId !== undefined && recovery?.active && recovery.id === recoveryId
    // An ending other than recovery-required refuses even a matching recovery.
    const isOver = ending && ending.status !== 'recovery-required'
    // An ending of recovery-required counts as stopped: an ordinary run is refused, while the
    // matching recovery goes through.
    const isStopped = stopIntent || ending || isStopping
    if (signal?.aborted || isOver || (isStopped && !isRecovery)) fail('DELIVERY_OWNER')
  }

  /** A failure leaves no file of this call behind. */
  async function stage(
    opened: OlderRun,
    result: OlderRecords['result'],
    request: StagingRequest,
    options: RunV2Options,
  ): Promise<readonly Staged[]> {
    const { plan, accountDigest, operation } = opened
    const { assets, taskId } = result
    const { signal } = options
    protocol.checkGroup?.(result)
    await assertDelivery(opened, options)
    // Written before the staging directory is asked for and before any download, so a failed claim
    // leaves nothing to clean up.
    if (protocol.claimsDownloads) await operation.write({ type: 'download-claimed' })
    const cacheDirectory = await stagingCalls(jobs, request)('stagingDirectory')
    const terms = { apiOrigin: needs.apiOriginOf(accountDigest), cacheDirectory, signal, allowLoopback, now: clock }
    const staging = createResultStaging(jobs)
    const staged: Staged[] = []

    async function stageAsset(asset: ResultFile): Promise<Staged> {
      await assertDelivery(opened, options)
      // Waiting for the turn and the download both take time, hence the same check on either side:
      // the first avoids a needless fetch, the second keeps a stopped run from staging the file.
      const { buffer, mimeType, sizeBytes } = await inDecodeTurn(signal, () => protocol.download(readers, asset, terms))
      await assertDelivery(opened, options)
      const extension = EXTENSIONS.get(mimeType) ?? fail('ASSET')
      const file = await staging.stageGeneratedImage(request, buffer, extension)
      return {
        title: plan.confirmationSummary.nodeTitle,
        path: file.stagingPath,
        stagingFileName: file.stagingFileName,
        contentSha256: file.contentSha256,
        sizeBytes,
        mimeType,
        generationAttemptId: plan.executionIdentity.generationAttemptId,
        parentTaskId: taskId,
        asyncTaskId: taskId,
        ...protocol.assetFields(plan, asset, staged.length),
      }
    }

    try {
      // One after the other, since the ordinal is the number of files already staged: the first
      // asset gets 0, the second 1. Staging them in parallel would break that numbering.
      for (const asset of assets) staged.push(await stageAsset(asset))
      // Covers a stop that came while the last file was being staged; the files are then discarded
      // below.
      await assertDelivery(opened, options)
      return staged
    } catch (failure) {
      // A discard that fails is passed over, so the remaining files get their turn and the caller
      // sees the first failure.
      for (const { stagingFileName, sizeBytes } of staged) {
        await staging.discardStagedImage(request, stagingFileName, sizeBytes).catch(() => {})
      }
      throw failure
    }
  }

  const refuse = ({ executionIdentity }: MainGenerationPlan, fields: object) =>
    withoutAbsent({ ok: false, executionIdentity, ...fields }) as unknown as NodeExecutionResult
  // States that the service made nothing for this plan, so it may be used only for a closed
  // request or one that was not sent.
  const notSubmitted = (plan: MainGenerationPlan) => refuse(plan, { upstreamCalled: false })
  // With a task id the refusal marks the task as recoverable. Without one it carries neither
  // field.
  const unconfirmed = (plan: MainGenerationPlan, taskId?: string) =>
    refuse(plan, {
      errorCode: protocol.unconfirmedCode,
      ...(taskId && { taskId, taskDisposition: 'recoverable' }),
    })

  async function runOpened(
    opened: OlderRun,
    request: RunRequest & StagingRequest,
    hooks: SubmissionHooks,
    options: RunV2Options,
  ): Promise<NodeExecutionResult> {
    const { plan, operation } = opened
    const { recoverOnly = false, acceptTask, signal } = options
    const held = await operation.read()
    if (isClosed(held)) return notSubmitted(plan)
    // A recovery does not create, even when the record shows no dispatch.
    const isNew = !recoverOnly && !held.dispatched
    // A held task or a lookup releases the canvas here. A fresh create does not, as its post still
    // has to pass through the submit hook.
    if (!isNew || held.ack) hooks.releaseCanvasBeforeNetwork?.()
    // An abort stops only a new create at this point; a request that may already be out is still
    // followed up.
    if (isNew && signal?.aborted) return notSubmitted(plan)
    // A stored ack comes first and spares both the create and the lookup.
    const found = held.ack ?? (await (isNew ? create(opened, hooks, signal) : findSubmitted(opened, signal)))
    if (found === 'closed') return notSubmitted(plan)
    // Either nothing was learned or the lookup was refused; neither proves that no task exists.
    if (!found?.ok) return unconfirmed(plan)

    const handle = await remember(opened, found, acceptTask)
    const { taskId } = handle
    const status = await watch(opened, handle, found.createdAt, signal)
    if (!status) return unconfirmed(plan, taskId)
    if (status.state !== 'succeeded') return refuse(plan, { taskId, taskDisposition: 'terminal' })
    const result = await fetchResult(opened, handle, status, signal)
    if (result === 'expired') {
      const errorCode = 'CLIENT_GENERATION_RESULT_UNAVAILABLE'
      return refuse(plan, { taskId, taskDisposition: 'terminal', errorCode })
    }
    if (!result) return unconfirmed(plan, taskId)
    // A throw from here reaches the catch in `run`, which reports the task as recoverable by the
    // id in the record.
    const assets = await stage(opened, result, request, options)
    const { executionIdentity, confirmationSummary } = plan
    const model = confirmationSummary.modelTitle
    return { ok: true, taskId, assets, output: '', model, completedAt: clock(), executionIdentity }
  }

  function hasQuoteLapsed({ prepared: { body, selection }, quote }: OlderRun): boolean {
    const { quoteSeconds } = selection.capability.retention
    return quoteLapse.hasLapsed({ clientRunId: body.clientRunId, expiresAt: quote.quote.expiresAt, quoteSeconds })
  }

  /** Goes on after the asker has gone: a stop that was asked for reaches the service. */
  function followStop(opened: OlderRun): void {
    const { source, executionIdentity } = opened.plan
    const acquire = () => captureAssistantRunStorageV1(runtimeStore, source.scope)
    // Keyed by the generation attempt and not awaited, so the caller gets its answer without
    // waiting for the cancel.
    void stopWork.ensure(executionIdentity.generationAttemptId, acquire, () => stop(opened)).catch(() => {})
  }

  return Object.freeze({
    async run(
      plan: MainGenerationPlan,
      request: RunRequest & StagingRequest,
      hooks: SubmissionHooks,
      options: RunV2Options,
    ): Promise<NodeExecutionResult> {
      // Declared outside the try so that the catch and the finally can use it. If `open` throws it
      // stays undefined, and the answer is unconfirmed without a task id.
      let opened: OlderRun | undefined
      try {
        opened = open(plan)
        return await runOpened(opened, request, hooks, options)
      } catch {
        // A record that cannot be read gives null. That fails the strict test for dispatched being
        // false, so doubt ends as unconfirmed.
        const state = await opened?.operation.read().catch(() => null)
        // Nothing is sent before the dispatch is written, as when the price lapsed on the way.
        const isUnsent = !options.recoverOnly && state?.dispatched === false && !state.ack
        return isUnsent ? notSubmitted(plan) : unconfirmed(plan, state?.ack?.taskId)
      } finally {
        // Runs on success and failure alike, after the answer has been decided.
        if (opened && options.signal?.aborted) followStop(opened)
      }
    },

    async recoverIdentity(
      plan: MainGenerationPlan,
      acceptTask: ExecutionOptions['acceptTask'],
      signal?: AbortSignal,
    ): Promise<{ readonly closedWithoutTask?: true; readonly handle?: OlderRecords['handle'] }> {
      const opened = open(plan)
      const isStopped = (await readRun(plan)).stopIntent
      const held = await opened.operation.read()
      // The stop goes first because its answer may be no_task, which closes the request and makes
      // the lookup needless.
      const state = isStopped && !isClosed(held) ? await stop(opened) : held
      // Without a recorded dispatch there is normally nothing to look for, except in protocols
      // that set findsUnsent.
      const isUnsent = !state.dispatched && !protocol.findsUnsent
      if (isClosed(state) || isUnsent) return { closedWithoutTask: true }
      const answer = state.ack ?? (await findSubmitted(opened, signal))
      if (answer?.ok) return { handle: await remember(opened, answer, acceptTask) }
      // A create may still arrive until its price has lapsed. Then the service's word is final.
      const isFinal = answer?.code === notFoundCode && answer.requestState === 'not_created'
      // An empty object means still open. Not found while the price holds gives that; the same
      // answer after the lapse closes the request.
      return isFinal && hasQuoteLapsed(opened) ? { closedWithoutTask: true } : {}
    },
  })
}
