/*
 * Runs an approved attempt, or recovers an earlier one, and turns the outcome into the node's
 * answer. `executeAttempt` supplies the hooks for lease, submission and recovery, and inside them
 * `runTask` drives the runner, whose callbacks report progress and stage the result. The dividing
 * line is the moment the access starts executing: a failure before it is thrown, while a later one
 * becomes an unresolved answer that keeps the task id if one is known.
 */
import { errorCode } from '#shared/kit/errors.ts'
import type { NodeExecutionResult } from '#shared/generation/requests/answers.ts'
import { category, interruptionMessage } from '#shared/models/protocols/run-v2/failure-texts.ts'
import type { GenerationRunV2Result } from '#shared/models/protocols/run-v2/replies.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { type FileOperation, stageResult } from '../../runs/v2/delivery/result-staging.ts'
import { runtimeStatus } from '../../records/run-v2/status.ts'
import type { Delivery } from '../../runs/v2/run/runner.ts'
import { type ExecutionHooks, usableIdentityOf } from '../../delivery/runs/run-request.ts'
import { createResultStaging, stagingCalls } from '../../delivery/worker/file-store.ts'
import type { ManualContext } from '../context.ts'
import { fail } from '../failure.ts'
import { isReservedFor, storeRequestOf } from '../records/record-access.ts'
import type { Attempt } from './attempt.ts'
import { NOT_SUBMITTED, unresolvedAnswer } from './run-answers.ts'

export interface Execution {
  readonly answer: NodeExecutionResult
  /** Why the last check before the paid request refused it. */
  readonly dispatchRefusal?: unknown
}

const modelTitleOf = ({ record }: Attempt) => record.preview?.display.modelTitle || '原生成模型'

/**
 * Titles come from the quote's preview, with fixed texts in their place when they are missing or
 * empty. `assertDelivery` goes along so that staging can check the stored record again as it
 * proceeds.
 */
function stage(context: ManualContext, attempt: Attempt, result: GenerationRunV2Result, delivery: Delivery) {
  const { view, access, record } = attempt
  const { accountDigest } = record.state
  const binding = {
    kind: record.target.nodeType,
    generationAttemptId: record.target.generationAttemptId,
    accountDigest,
    nodeTitle: record.preview?.display.nodeTitle || '生成素材',
    modelTitle: modelTitleOf(attempt),
  }
  const request = storeRequestOf(view)
  // Needs no gate, and no permission of its own: staging asks for that around every file.
  const fileOperation: FileOperation = (method, args) =>
    method === 'stagingDirectory'
      ? stagingCalls(context.jobs, request)(method)
      : Reflect.apply(createResultStaging(context.jobs)[method], undefined, args)
  return stageResult({
    ...delivery,
    binding,
    result,
    request,
    fileOperation,
    readers: context.decoding,
    apiOrigin: new URL(context.account.connectionOf(accountDigest).baseUrl).origin,
    allowLoopback: context.cloud.allowLoopback,
    now: context.clock,
    assertDelivery: access.assertDelivery,
  })
}

/** Creates the task, or finds it again, follows it and stages its result. */
async function runTask(context: ManualContext, attempt: Attempt, hooks: ExecutionHooks): Promise<NodeExecutionResult> {
  const { access, record, request } = attempt
  const { target } = record
  // Both variables are set by the callbacks below and read in the `catch`, where they tell how far
  // the run had come.
  let taskId: string | undefined
  let operation: string | undefined
  try {
    const outcome = await access.runner.run({
      recoverOnly: request.recoverOnly === true,
      withRuntimeSubmit: hooks.withRuntimeSubmit,
      // The task id is read when the event arrives, so events before the acknowledgement carry
      // none.
      onObservation: (event) => access.observe(event, taskId),
      onTask(handle) {
        taskId = handle.taskId
        access.observe({ operation: 'task-ack', phase: 'succeeded' }, taskId)
        hooks.onRuntimeTask?.({ nodeId: target.nodeId, kind: target.nodeType, taskId, stage: 'dispatching' })
      },
      onStatus(status) {
        const progress = runtimeStatus(status, target)
        if (progress) hooks.onRuntimeTask?.(progress)
      },
      async deliver(result, delivery) {
        // Set before staging starts, so that a failure in it is treated as a failed download and
        // not as an unknown run.
        operation = 'download'
        const staged = await stage(context, attempt, result, delivery)
        // A staged value with `output` is not a list of files and has no count to report. For a
        // list of three files, `assetCount` is 3.
        if (!('output' in staged)) access.observe({ operation, phase: 'succeeded', assetCount: staged.length }, taskId)
        return staged
      },
    })
    if (outcome.status === 'not-submitted')
      return { ...NOT_SUBMITTED, error: outcome.failureMessage ?? NOT_SUBMITTED.error }
    if (outcome.status !== 'materialized') return unresolvedAnswer(outcome)
    // Brings both shapes to one, so that a plain list of files can be spread into the answer like
    // a value that has its own output.
    const staged = 'output' in outcome.value ? outcome.value : { assets: outcome.value, output: '' }
    const run = {
      model: modelTitleOf(attempt),
      completedAt: context.clock(),
      executionIdentity: usableIdentityOf(request),
    }
    return { ok: true, taskId: outcome.taskId, ...staged, ...run }
  } catch (failure) {
    // Until then no request has gone out, so the caller may see the plain error. Afterwards a task
    // may exist, and an ordinary failure would hide that.
    if (!access.isExecuting()) throw failure
    const failureMessage = interruptionMessage({
      operation,
      category: category(failure),
      localCode: errorCode(failure),
    })
    // If staging fails for task `t1`, `operation` is `download` and the answer is
    // `result-pending`, so the finished result can still be fetched. If polling fails for the same
    // task, `operation` is still undefined and the answer is `unconfirmed`, with `t1` attached.
    return unresolvedAnswer(
      operation && taskId
        ? { status: 'result-pending', state: 'succeeded', taskId, failureMessage }
        : { status: 'unconfirmed', taskId, failureMessage },
    )
  }
}

/** Takes the attempt down the road of every run: a lease, the node's lock, then promotion and seal. */
export async function executeAttempt(
  context: ManualContext,
  attempt: Attempt,
  originalTaskId?: string,
): Promise<Execution> {
  const { results, owner } = context
  const { event, request, record, access } = attempt
  let dispatchRefusal: unknown
  // Only the value `true` itself means recovery, the same test that `runTask` uses for
  // `recoverOnly`.
  const intent = request.recoverOnly === true ? 'recover-original' : 'new-generation'
  access.observe({ operation: 'submission', phase: 'started', intent })

  const withRuntimeSubmit: ExecutionHooks['withRuntimeSubmit'] = (post) =>
    access.submit(post).catch((failure: unknown) => {
      // Kept aside and thrown on: the runner still sees the failure, and the caller gets the
      // original error even when the answer holds only a message.
      dispatchRefusal = failure
      throw failure
    })

  // By the saved reservation, not by the node's present input: an edited node must still be able to fetch its result.
  const assertOriginalRecovery = (_request: unknown, data: UnknownRecord) =>
    isReservedFor(data, record.target) ? originalTaskId : fail('RECOVERY_CHANGED')

  // With an `originalTaskId` the executor also receives the recovery check, and `prepare` gets the
  // same id. Without one the attempt is treated as new.
  const answer = await results.executeWithLease(
    event,
    request,
    (owned, hooks) =>
      owner.runWithExecutor(
        owned,
        { ...hooks, withRuntimeSubmit },
        (_request, guarded) => runTask(context, attempt, guarded),
        originalTaskId ? { assertOriginalRecovery } : undefined,
      ),
    { prepare: (sender, storage, owned) => results.prepareGenerationRun(sender, storage, owned, originalTaskId) },
  )
  // If the lease call rejects, that error goes straight to the caller and no `Execution` is
  // returned.
  return { answer, dispatchRefusal }
}
