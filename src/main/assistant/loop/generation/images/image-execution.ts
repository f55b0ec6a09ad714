import type { NodeExecutionResult } from '#shared/generation/requests/answers.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { isOneOf, withoutAbsent } from '#shared/kit/values.ts'
import { withTimeLimit } from '#shared/kit/waiting.ts'
import { extensionsByMimeType } from '#shared/media/media-types.ts'
import { type ImageContract, createImageContract } from '#shared/models/protocols/image-run/contract.ts'
import { fail } from '#shared/models/protocols/image-run/core.ts'
import type { ImageRunAck, ImageRunHandle } from '#shared/models/protocols/image-run/replies.ts'
import type { ImageRunStatus } from '#shared/models/protocols/image-run/status.ts'
import { terminal } from '#shared/models/protocols/value-rules.ts'
import type { GenerationFileJobs } from '#main/generation/delivery/worker/file-jobs.ts'
import { createResultStaging, stagingCalls } from '#main/generation/delivery/worker/file-store.ts'
import type { RunRequest } from '#main/generation/records/references/types.ts'
import type { ImageRunHttp } from '#main/generation/runs/older/image-http.ts'
import { createImageResultContract, type ImageRunResult } from '#main/generation/runs/older/image-results.ts'
import { type AssetReaders, inDecodeTurn } from '#main/generation/runs/v2/delivery/result-download.ts'
import { isTransferFailure, readWithRetry, type Wait, waitOnTimer } from '#main/generation/runs/v2/run/read-retry.ts'
import type { StagingRequest } from '#main/storage/grants/work/staging-paths.ts'
import { cancelIdOf, cleanImageBinding } from '../../../records/generation/images/run-binding.ts'
import type { ImageRunBinding, ImageTransportState } from '../../../records/generation/images/run.ts'
import type { MainGenerationPlan } from '../../../records/generation/plan.ts'
import type { GenerationMethods } from '../../../records/harness/run-methods.ts'
import type { AssistantRun } from '../../../records/runs/types.ts'
import { type CapturingRuntime, captureAssistantRunStorageV1 } from '../../../store/router/run-storage.ts'
import { createHarnessStopWork } from '../../../tasks/stop-work.ts'
import type { RunV2Options } from '../run-v2-execution.ts'
import type { ExecutionOptions, SubmissionHooks } from '../types.ts'
import { createImageOperation, type ImageOperation } from './image-operation.ts'
import type { ImageSelection } from './image-selection.ts'
import { imagePollDelay, imageWatchPolicy } from './watch-policy.ts'

// A confirmed picture becomes one task and its file. What cannot be proven stays open and is never sent again.

const STOP_LIMIT_MS = 750
const LOOKUP_LIMIT_MS = 3_000
const LOOKUP_ATTEMPTS = 3
const LOOKUP_PAUSE_STEP_MS = 250
const EXPIRED = ['IMAGE_RESULT_EXPIRED', 'IMAGE_RUN_EXPIRED', 'IMAGE_RUN_NOT_FOUND'] as const
const EXTENSIONS = extensionsByMimeType(['png', 'jpg', 'webp'])

export interface ImageExecutionNeeds {
  readonly selection: Pick<ImageSelection, 'transport'>
  readonly runtimeStore: CapturingRuntime & {
    readonly runStore: GenerationMethods & {
      readonly getRun: (input: { readonly scope: AssistantRun['scope'] }) => Promise<AssistantRun | null>
    }
  }
  readonly jobs: GenerationFileJobs
  readonly readers: AssetReaders
  readonly apiOriginOf: (accountDigest: string) => string
  readonly allowLoopback: boolean
  readonly clock: () => number
  readonly wait?: Wait | undefined
}

interface OpenImage {
  readonly plan: MainGenerationPlan
  readonly binding: ImageRunBinding
  readonly contract: ImageContract
  readonly operation: ImageOperation
  readonly http: ImageRunHttp
}

/** The service has no task for this request, and will never have one. */
const isClosed = ({ createRejection, dispatchBlocked, stop }: ImageTransportState): boolean =>
  createRejection !== null || dispatchBlocked || stop?.ack?.stopState === 'no_task'

export type ImageExecution = ReturnType<typeof createHarnessImageExecution>

export function createHarnessImageExecution(needs: ImageExecutionNeeds) {
  const { selection, runtimeStore, jobs, readers, allowLoopback, clock, wait = waitOnTimer } = needs
  const { runStore } = runtimeStore
  const stopWork = createHarnessStopWork()
  const readRun = async ({ source }: MainGenerationPlan) =>
    (await runStore.getRun({ scope: source.scope })) ?? fail('JOURNAL_OWNER')

  function open(plan: MainGenerationPlan): OpenImage {
    const binding = cleanImageBinding(plan)
    const contract = createImageContract(binding.prepared.body.protocol)
    const operation = createImageOperation({ runStore, plan, clock })
    return { plan, binding, contract, operation, http: selection.transport(binding) }
  }

  /** A cancel that fails leaves the stop recorded, for its next owner to send again. */
  async function stop({ plan, binding, contract, operation, http }: OpenImage): Promise<ImageTransportState> {
    const clientCancelId = cancelIdOf(plan)
    const held = await operation.read()
    const state = held.stop ? held : await operation.write({ type: 'stop-requested', clientCancelId })
    if (state.stop?.ack) return state
    const handle = state.ack && contract.taskHandle(state.ack)
    const cancel = (signal: AbortSignal) => http.stop(binding.prepared, clientCancelId, handle, signal)
    const answer = await withTimeLimit(STOP_LIMIT_MS, undefined, cancel).catch(() => null)
    return answer?.ok ? operation.write({ type: 'stop-ack', ack: answer }) : state
  }

  async function remember(
    { plan, contract, operation }: OpenImage,
    ack: ImageRunAck,
    acceptTask: ExecutionOptions['acceptTask'],
  ): Promise<ImageRunHandle> {
    const { ack: held } = await operation.write({ type: 'task-ack', ack })
    if (!acceptTask) return fail('TASK_SAVE_PORT')
    const { nodeId, kind } = plan
    const handle = contract.taskHandle(held!)
    await acceptTask({ nodeId, kind, taskId: handle.taskId })
    return handle
  }

  /** After a create whose answer was lost. */
  async function findSubmitted({ binding, http }: OpenImage, signal?: AbortSignal): Promise<ImageRunAck | null> {
    return withTimeLimit(LOOKUP_LIMIT_MS, signal, async (limited) => {
      for (let attempt = 1; attempt <= LOOKUP_ATTEMPTS && !limited.aborted; attempt += 1) {
        try {
          const answer = await http.lookup(binding.prepared, limited)
          if (answer.ok) return answer
          if (answer.code !== 'IMAGE_RUN_NOT_FOUND' && !answer.retryable) return null
        } catch (failure) {
          if (!isTransferFailure(failure)) return null
        }
        if (attempt < LOOKUP_ATTEMPTS) await wait(LOOKUP_PAUSE_STEP_MS * attempt, limited)
      }
      return null
    }).catch(() => null)
  }

  /** The claim is written first: whoever loses it sends nothing. */
  async function create(opened: OpenImage, { withRuntimeSubmit }: SubmissionHooks, signal?: AbortSignal) {
    const { binding, operation, http } = opened
    const { prepared, quote } = binding
    await operation.write({ type: 'dispatch-requested' })
    let wasSent = false
    const submit: SubmissionHooks['withRuntimeSubmit'] = (post) =>
      withRuntimeSubmit(() => {
        wasSent = true
        return post()
      })
    const answer = await http.create(prepared, quote, signal, submit).catch(() => null)
    if (answer?.ok) return answer
    if (!wasSent) await operation.write({ type: 'dispatch-blocked' })
    else if (answer?.requestState === 'not_created' && answer.clientRunId === prepared.body.clientRunId) {
      await operation.write({ type: 'create-rejected', rejection: answer })
    } else return findSubmitted(opened, signal)
    return 'closed'
  }

  /** Until the task has ended, or its time is up. Null: not ended yet. */
  async function watch(opened: OpenImage, handle: ImageRunHandle, createdAt: string, signal?: AbortSignal) {
    const { binding, operation, http } = opened
    const { prepared, quote } = binding
    const { remainingMs, maxReads } = imageWatchPolicy(prepared.selection.capability, createdAt, clock())
    const deadline = performance.now() + remainingMs
    for (let attempt = 0; attempt < maxReads; attempt += 1) {
      const read = () => http.status(prepared, quote, handle, signal)
      const status = await readWithRetry({ operation: 'status', read, wait, signal, deadline })
      if (!status.ok) return null
      await operation.write({ type: 'status', status })
      if (terminal(status.state) && (status.state !== 'succeeded' || status.resultReady)) return status
      if (status.state === 'review_required' || performance.now() >= deadline) return null
      await wait(imagePollDelay(attempt), signal)
    }
    return null
  }

  async function fetchResult(
    { binding, contract, operation, http }: OpenImage,
    handle: ImageRunHandle,
    status: ImageRunStatus,
    signal?: AbortSignal,
  ): Promise<ImageRunResult | 'expired' | null> {
    const { prepared, quote } = binding
    const deadline = performance.now() + Math.max(0, contract.utc(status.resultExpiresAt) - clock())
    const read = () => http.result(prepared, quote, handle, status, signal)
    const result = await readWithRetry({ operation: 'result', read, wait, signal, deadline })
    if (!result.ok) return isOneOf(result.code, EXPIRED) ? 'expired' : null
    const { stableResult } = createImageResultContract(contract)
    await operation.write({ type: 'result', result: stableResult(result) })
    return result
  }

  async function stage(
    { plan, binding, operation }: OpenImage,
    { assets, taskId }: ImageRunResult,
    request: StagingRequest,
    { recoverOnly, recoveryId, signal }: RunV2Options,
  ) {
    const { accountDigest } = binding
    const [asset] = assets

    /** After a stop only a recovery that the user began may still deliver. */
    async function assertDelivery(): Promise<void> {
      selection.transport(binding)
      const { stopIntent, terminal: ending } = await readRun(plan)
      const { stop: isStopping, recovery } = await operation.read()
      const isRecovery = recoverOnly && recoveryId !== undefined && recovery?.active && recovery.id === recoveryId
      const isOver = ending && ending.status !== 'recovery-required'
      const isStopped = stopIntent || ending || isStopping
      if (signal?.aborted || isOver || (isStopped && !isRecovery)) fail('DELIVERY_OWNER')
    }

    await assertDelivery()
    const cacheDirectory = await stagingCalls(jobs, request)('stagingDirectory')
    const terms = { apiOrigin: needs.apiOriginOf(accountDigest), cacheDirectory, signal, allowLoopback, now: clock }
    const { buffer, mimeType, sizeBytes } = await inDecodeTurn(signal, () =>
      readers.downloadImageAsset(asset as never, terms),
    )
    await assertDelivery()
    const staging = createResultStaging(jobs)
    const extension = EXTENSIONS.get(mimeType) ?? fail('ASSET')
    const file = await staging.stageGeneratedImage(request, buffer, extension)
    const { generationAttemptId } = plan.executionIdentity
    return {
      id: `media-${digest('main-image-run-asset-v1', { generationAttemptId, assetId: asset!.id })}`,
      type: 'image',
      title: plan.confirmationSummary.nodeTitle,
      path: file.stagingPath,
      stagingFileName: file.stagingFileName,
      contentSha256: file.contentSha256,
      sizeBytes,
      mimeType,
      width: asset!.width,
      height: asset!.height,
      generationAttemptId,
      parentTaskId: taskId,
      asyncTaskId: taskId,
    } as const
  }

  const refuse = ({ executionIdentity }: MainGenerationPlan, fields: object) =>
    withoutAbsent({ ok: false, executionIdentity, ...fields }) as unknown as NodeExecutionResult
  const unconfirmed = (plan: MainGenerationPlan, taskId?: string) =>
    refuse(plan, {
      errorCode: 'CLIENT_IMAGE_RESULT_UNCONFIRMED',
      ...(taskId && { taskId, taskDisposition: 'recoverable' }),
    })

  async function runOpened(
    opened: OpenImage,
    request: RunRequest & StagingRequest,
    hooks: SubmissionHooks,
    options: RunV2Options,
  ): Promise<NodeExecutionResult> {
    const { plan, operation } = opened
    const { recoverOnly = false, acceptTask, signal } = options
    const held = await operation.read()
    const notSubmitted = () => refuse(plan, { upstreamCalled: false })
    if (isClosed(held)) return notSubmitted()
    const isNew = !recoverOnly && !held.dispatched
    if (!isNew || held.ack) hooks.releaseCanvasBeforeNetwork?.()
    if (isNew && signal?.aborted) return notSubmitted()
    const found = held.ack ?? (await (isNew ? create(opened, hooks, signal) : findSubmitted(opened, signal)))
    if (found === 'closed') return notSubmitted()
    if (!found) return unconfirmed(plan)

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
    const assets = [await stage(opened, result, request, options)]
    const { executionIdentity, confirmationSummary } = plan
    const model = confirmationSummary.modelTitle
    return { ok: true, taskId, assets, output: '', model, completedAt: clock(), executionIdentity }
  }

  /** Goes on after the asker has gone: a stop that was asked for reaches the service. */
  function followStop(opened: OpenImage): void {
    const { source, executionIdentity } = opened.plan
    const acquire = () => captureAssistantRunStorageV1(runtimeStore, source.scope)
    void stopWork.ensure(executionIdentity.generationAttemptId, acquire, () => stop(opened)).catch(() => {})
  }

  return Object.freeze({
    async run(
      plan: MainGenerationPlan,
      request: RunRequest & StagingRequest,
      hooks: SubmissionHooks,
      options: RunV2Options,
    ): Promise<NodeExecutionResult> {
      let opened: OpenImage | undefined
      try {
        opened = open(plan)
        return await runOpened(opened, request, hooks, options)
      } catch {
        const state = await opened?.operation.read().catch(() => null)
        return unconfirmed(plan, state?.ack?.taskId)
      } finally {
        if (opened && options.signal?.aborted) followStop(opened)
      }
    },

    async recoverIdentity(
      plan: MainGenerationPlan,
      acceptTask: ExecutionOptions['acceptTask'],
      signal?: AbortSignal,
    ): Promise<{ readonly closedWithoutTask?: true; readonly handle?: ImageRunHandle }> {
      const opened = open(plan)
      const isStopped = (await readRun(plan)).stopIntent
      const held = await opened.operation.read()
      const state = isStopped && !isClosed(held) ? await stop(opened) : held
      if (isClosed(state)) return { closedWithoutTask: true }
      const { prepared, quote } = opened.binding
      const answer = state.ack ?? (await opened.http.lookup(prepared, signal))
      if (answer.ok) return { handle: await remember(opened, answer, acceptTask) }
      // A create may still arrive until its price has lapsed. Then the service's word is final.
      const isFinal = answer.code === 'IMAGE_RUN_NOT_FOUND' && answer.requestState === 'not_created'
      return isFinal && clock() >= Date.parse(quote.quote.expiresAt) ? { closedWithoutTask: true } : {}
    },
  })
}
