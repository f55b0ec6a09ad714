/*
 * Carries one node's generation from the request to a result. `runCloudRuntime` decides whether
 * the request is new or belongs to an earlier task: a new one is prepared and posted by
 * `submitAndFollow`, an earlier one gets a made-up first answer from `pickUp`, and both then go
 * through `follow`. One `steps` object is filled on the way, so the observer at the end learns how
 * far the run came. Failures caught on the way become results whose marks tell whether a task may
 * still be running.
 */
import { isMediaKind } from '#shared/canvas/nodes/node-types.ts'
import type { CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import { isAudioTranscriptionTaskType } from '#shared/generation/capabilities/audio-rules.ts'
import type {
  GeneratedAsset,
  NodeExecutionFailure,
  NodeExecutionResult,
  NodeExecutionSuccess,
} from '#shared/generation/requests/answers.ts'
import { firstText, asRecord, asText, trimmedText, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { cloudRuntimeFailureResult } from './failure-results.ts'
import { materializeCloudAssets } from './results/materialization.ts'
import {
  publicRuntimeAsyncTaskSnapshot,
  publicRuntimeBilling,
  publicRuntimeModel,
  publicRuntimeRouteSnapshot,
} from './results/public-projections.ts'
import { resultFailureOf } from './results/whole-media.ts'
import {
  DEFAULT_RUN_ENDPOINT,
  isBound,
  nodeOf,
  RUN_CONFIGURATION_MISSING,
  RUN_ORIGIN,
  settingsOf,
  SIGN_IN_AT_MODEL_SQUARE,
  type BoundItem,
  type RunHooks,
  type RuntimeItem,
  type RuntimeRequest,
} from './runtime-request.ts'
import { normalizeErrorValue } from '#main/account/cloud/runtime-errors.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import type { RunSteps } from './run-observer.ts'
import type { RuntimeServices } from './runtime-services.ts'
import { cloudRuntimeRecoveryContext, prepareCloudRuntimeSubmission } from './submission/preparation.ts'
import { submitCloudRuntimeOnce } from './submission/single-submission.ts'
import { createCloudRuntimeTaskProgressReporter } from './tasks/progress-reporter.ts'
import {
  assertExpectedRuntimeTaskIdentity,
  isCloudRuntimeTaskCompleted,
  recoverCloudRuntimeTaskId,
  runtimeCloudAsyncTaskId,
} from './tasks/task-answers.ts'
import { RECOVERABLE } from './tasks/task-failures.ts'
import { waitForCloudRuntimeTask } from './tasks/task-watch.ts'

// One node generation: prepare, submit once, report the task, wait, install the files.

interface Run {
  readonly services: RuntimeServices
  readonly cloud: CloudSettings
  readonly item: BoundItem
  readonly request: RuntimeRequest
  readonly hooks: RunHooks
  readonly steps: RunSteps
}

/** A task that exists at the service, or a result that came at once. */
interface StartedTask {
  /**
   * The routed item from the preparation for a new run, the caller's own item for a recovered one.
   */
  readonly item: BoundItem
  readonly taskType: string
  readonly answer: UnknownRecord
}

/** Such an id names a local receipt of a result that came at once; the service does not know it. */
const INLINE_RESULT_PREFIX = 'inline-run:'

const UNKNOWN_TASK: NodeExecutionFailure = Object.freeze({
  ok: false,
  error: '没有找到可接回的原任务编号，未重新提交。',
  errorCode: 'MEDIA_RESULT_RECOVERY_IDENTITY_UNKNOWN',
})

/**
 * The two marks belong together, since `cloudRuntimeFailureResult` passes on a terminal status
 * only beside a terminal disposition. On an error without a public code they lead to
 * `TASK_FAILED`.
 */
const OVER = Object.freeze({ taskDisposition: 'terminal', terminalTaskStatus: 'failed' })

const identityOf = (request: RuntimeRequest) => asRecord(request.executionIdentity)

/** A finished task must bring what was paid for. One whose status does not say that it is over may bring it later. */
function assertHasResult(
  { item, taskType }: StartedTask,
  finished: UnknownRecord,
  assets: readonly GeneratedAsset[],
): void {
  // A transcription runs on an audio node but brings text, so it is judged by its output and not
  // by its files.
  const bringsFiles = isMediaKind(item.capability) && !isAudioTranscriptionTaskType(taskType)
  if (bringsFiles ? assets.length > 0 : trimmedText(finished.output) !== '') return
  const outcome = isCloudRuntimeTaskCompleted(finished) ? OVER : RECOVERABLE
  throw Object.assign(new Error('Nimbrel没有返回可用的生成结果，请稍后重试。'), outcome)
}

function successOf(
  { item, taskType, answer }: StartedTask,
  finished: UnknownRecord,
  taskId: string,
  assets: readonly GeneratedAsset[],
): NodeExecutionSuccess {
  // The finished reply goes first; the first answer fills in only where the reply has null or
  // nothing.
  const model = publicRuntimeModel(finished.model ?? answer.model)
  return withoutAbsent<NodeExecutionSuccess>({
    ok: true,
    ...RUN_ORIGIN,
    model: firstText(model.title, item.title, item.model),
    output: asText(finished.output),
    assets,
    taskId: taskId || undefined,
    completedAt: Date.now(),
    ...publicRuntimeRouteSnapshot(finished, answer),
    diagnostic: withoutAbsent({
      asyncTask: publicRuntimeAsyncTaskSnapshot(finished, answer),
      billing: publicRuntimeBilling(finished.billing ?? answer.billing),
      model,
      runId: firstText(finished.runId, answer.runId) || undefined,
      taskType,
    }),
  })
}

async function follow(
  { services, cloud, request, hooks, steps }: Run,
  task: StartedTask,
): Promise<NodeExecutionResult> {
  const { item, taskType, answer } = task
  const { signal } = hooks
  // Declared outside the `try` so that the `catch` can add it to a failure. It is still empty if
  // the identity check throws, and the result then names no task.
  let taskId = ''
  // Noted before the checks, so the observer also sees an answer that they refuse.
  steps.answer = answer
  try {
    // Must come before the id is read and reported, or the node could be given the id of another
    // task. An answer without an id passes, as a result that came at once may have none.
    assertExpectedRuntimeTaskIdentity(answer, asText(identityOf(request).expectedTaskId), { allowMissing: true })
    taskId = runtimeCloudAsyncTaskId(answer)
    const report = isMediaKind(item.capability)
      ? createCloudRuntimeTaskProgressReporter({
          kind: item.capability,
          nodeId: asText(nodeOf(request).id),
          taskType,
          expectedTaskId: taskId,
          routeSnapshot: publicRuntimeRouteSnapshot(answer),
          onRuntimeTask: hooks.onRuntimeTask,
        })
      : undefined
    // Before any waiting: once the node holds the id, neither a crash nor a failed poll can lose the paid result.
    report?.(answer)
    const watch = { appId: item.cloud.appId, cloud, expectedTaskId: taskId, initialPayload: answer, signal }
    const finished = await waitForCloudRuntimeTask(services, {
      ...watch,
      allowSynchronousResult: true,
      onUpdate: report,
    })
    steps.finished = finished
    const assets = await materializeCloudAssets(services.images, finished, item, request, {
      expectedTaskId: taskId,
      signal,
      staging: hooks.staging,
    })
    // Comes after the files are installed, because it counts the installed assets and not what the
    // reply promised.
    assertHasResult(task, finished, assets)
    return successOf(task, finished, taskId, assets)
  } catch (failure) {
    steps.failure = failure
    // The id stays on the failure, so that a later request can name the task and pick it up
    // without submitting again.
    const result = { ...cloudRuntimeFailureResult(failure), ...(taskId && { taskId }) }
    const resultFailure = resultFailureOf(failure)
    if (resultFailure) return { ...result, error: resultFailure }
    // Reading such a task again brings the same reply, and would keep its node waiting for ever.
    return result.errorCode === 'CLIENT_AMBIGUOUS_RESULT_ENVELOPE' ? { ...result, ...OVER } : result
  }
}

/** The service said no, so there is no task to wait for. After a time-out or a conflict there may be one. */
function wasTurnedAway(failure: unknown): boolean {
  // 402 is a refusal, and so is 429 unless the error says that the upstream was called. 408, 409
  // and 500 are not. An error without a status counts as 0, so a broken connection leaves the
  // outcome open.
  const { statusCode = 0, upstreamCalled } = normalizeErrorValue(failure)
  return statusCode >= 400 && statusCode < 500 && ![408, 409].includes(statusCode) && upstreamCalled !== true
}

async function submitAndFollow(run: Run): Promise<NodeExecutionResult> {
  const { services, cloud, request, hooks } = run
  const { signal, withRuntimeSubmit = (submit) => submit() } = hooks
  // Set inside `post` and not before the submission, because `withRuntimeSubmit` may fail before
  // it calls `post`, and then nothing has left this computer.
  let wasSent = false
  try {
    const prepared = await prepareCloudRuntimeSubmission(services, cloud, run.item, request, { signal })
    run.steps.prepared = prepared
    const { route, businessPayload } = prepared
    const item = route.routedItem
    // Written after the payload, so the attempt id of the request replaces any `clientRunId` in
    // it. A blank id becomes undefined instead of an empty string.
    const body = { ...businessPayload, clientRunId: trimmedText(identityOf(request).generationAttemptId) || undefined }
    const post = () => {
      wasSent = true
      return services.cloudFetch(cloud, item.cloud.endpoint || DEFAULT_RUN_ENDPOINT, { method: 'POST', body, signal })
    }
    const answer = asRecord(await submitCloudRuntimeOnce({ signal, submit: () => withRuntimeSubmit(post) }))
    // `follow` turns its own failures into results, so a 404 met while waiting does not reach the
    // `catch` below and is not taken for a refused submission.
    const result = await follow(run, { item, taskType: businessPayload.taskType, answer })
    // The post was answered by now, and another one could start and charge for a second task.
    return result.ok ? result : { ...result, retryMode: 'none' }
  } catch (failure) {
    run.steps.failure = failure
    const result = cloudRuntimeFailureResult(failure)
    if (!wasSent) return { ...result, upstreamCalled: false }
    return wasTurnedAway(failure) ? { ...result, taskDisposition: 'terminal' } : result
  }
}

function pickUp(run: Run, taskId: string): Promise<NodeExecutionResult> {
  const { item, request } = run
  // Another model stands in for one that is no longer offered, and may not know the kind of task.
  const taskType = trimmedText(settingsOf(request).taskType) || cloudRuntimeRecoveryContext(item, request).taskType
  // Shaped like the answer of a running task, so that `follow` goes on to wait for the real one.
  // The task type matters because it decides whether files or text are expected.
  return follow(run, { item, taskType, answer: { taskId, status: 'processing', idempotentReplay: true } })
}

/** A request that names an earlier task, or only asks to recover, never submits. */
export async function runCloudRuntime(
  services: RuntimeServices,
  currentCloud: CloudSettings,
  item: RuntimeItem,
  request: RuntimeRequest,
  hooks: RunHooks = {},
): Promise<NodeExecutionResult> {
  const cloud = services.normalizeCloudSettings(currentCloud)
  const earlierTaskId = firstText(recoverCloudRuntimeTaskId(request), identityOf(request).expectedTaskId)
  const isRecovery = earlierTaskId !== '' || request.recoverOnly === true
  // Only a new request can say that the service was not called; for a recovery, the earlier run
  // may have reached it.
  const refusal = { ok: false, ...(!isRecovery && { upstreamCalled: false }) } as const
  if (!cloud.accessToken) return { ...refusal, error: SIGN_IN_AT_MODEL_SQUARE }
  if (!isBound(item)) return { ...refusal, error: RUN_CONFIGURATION_MISSING }
  // Covers `recoverOnly` without any id, and an id such as `inline-run:7`, for which waiting would
  // find nothing. Neither falls back to a submission.
  if (isRecovery && (!earlierTaskId || earlierTaskId.startsWith(INLINE_RESULT_PREFIX))) return UNKNOWN_TASK
  const startedAt = Date.now()
  const steps: RunSteps = {}
  const run = { services, cloud, item, request, hooks, steps }
  const result = await (isRecovery ? pickUp(run, earlierTaskId) : submitAndFollow(run))
  // Runs once the result is settled, and an observer that throws cannot change it. The refusals
  // above return earlier and are not reported.
  ignoringFailure(() => services.onRunEnded?.({ ...steps, startedAt, cloud, item, request, result }))
  return result
}
