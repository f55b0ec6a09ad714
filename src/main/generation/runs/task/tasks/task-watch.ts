/*
 * Waits for a submitted cloud task by polling it until it has a final answer.
 * waitForCloudRuntimeTask checks the first answer and returns it if it is already finished;
 * otherwise pollUntilFinished alternates pauses with reads through readCloudTask. The wait can end
 * early by the caller's signal, the deadline or too many failed polls in a row, each giving a
 * recoverable error that keeps the task id usable.
 */
import type { CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import { asRecord, finiteOr, type UnknownRecord } from '#shared/kit/values.ts'
import { pause, untilAborted } from '#shared/kit/waiting.ts'
import { withQuery } from '#main/account/cloud/cloud-request.ts'
import type { Cancellable } from '../runtime-request.ts'
import type { RuntimeServices } from '../runtime-services.ts'
import { assertExpectedRuntimeTaskIdentity, isCloudRuntimeTaskPending } from './task-answers.ts'
import { assertTaskNotFailed, assertTransientPollFailure, taskWatchDetachedError } from './task-failures.ts'

// Ending a wait never cancels the task in the cloud.

const POLL_TIMEOUT_MS = 45_000
const DEFAULT_POLL_INTERVAL_MS = 12_000
const DEFAULT_WATCH_MAX_MS = 1_800_000
const DEFAULT_MAX_TRANSIENT_ERRORS = 6

type WatchServices = Pick<RuntimeServices, 'cloudFetch' | 'environment'>

interface TaskReader extends Cancellable {
  readonly appId: string
  readonly cloud: CloudSettings
}

export interface TaskWatch extends TaskReader {
  readonly expectedTaskId?: string
  /** The answer to the submission. With `idempotentReplay` its status is not trusted and the task is read at once. */
  readonly initialPayload: unknown
  /** A finished answer without a task id counts as the result. */
  readonly allowSynchronousResult?: boolean
  readonly maxWatchMs?: number
  readonly maxTransientErrors?: number
  readonly onUpdate?: (answer: UnknownRecord) => void
}

/**
 * Unset, non-numeric and smaller values than 1 give the fallback, so 0 does not switch a limit
 * off; "2.5" becomes 3.
 */
function wholeNumberOr(value: unknown, fallback: number): number {
  const number = finiteOr(Number(value), 0)
  return number >= 1 ? Math.round(number) : fallback
}

/**
 * A value given with the watch wins over the environment, even a 0, which then becomes the
 * default. The interval is read from the environment alone.
 */
function limitsOf(environment: NodeJS.ProcessEnv, { maxWatchMs, maxTransientErrors }: TaskWatch) {
  return {
    intervalMs: wholeNumberOr(environment.TESSARY_CLOUD_TASK_POLL_INTERVAL_MS, DEFAULT_POLL_INTERVAL_MS),
    watchMs: wholeNumberOr(maxWatchMs ?? environment.TESSARY_CLOUD_TASK_WATCH_MAX_MS, DEFAULT_WATCH_MAX_MS),
    transientErrors: wholeNumberOr(
      maxTransientErrors ?? environment.TESSARY_CLOUD_TASK_MAX_TRANSIENT_ERRORS,
      DEFAULT_MAX_TRANSIENT_ERRORS,
    ),
  }
}

const stopped = () => taskWatchDetachedError('caller-stop')

function assertNotStopped(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw stopped()
}

/** An answer that names another task is refused. */
export async function readCloudTask(
  { cloudFetch }: Pick<WatchServices, 'cloudFetch'>,
  { appId, cloud, signal }: TaskReader,
  taskId: string,
): Promise<UnknownRecord> {
  // Encoding keeps a slash or question mark in the id from changing the path.
  const path = withQuery(`/runtime/tasks/${encodeURIComponent(taskId)}`, { appId, poll: 'true' })
  const answer = await cloudFetch(cloud, path, { timeoutMs: POLL_TIMEOUT_MS, signal })
  assertExpectedRuntimeTaskIdentity(answer, taskId, { allowMissing: true })
  return asRecord(answer)
}

async function pollUntilFinished(
  services: WatchServices,
  watch: TaskWatch,
  taskId: string,
  startsAtOnce: boolean,
): Promise<UnknownRecord> {
  const { signal } = watch
  const limits = limitsOf(services.environment, watch)
  // Fixed once, so failed polls do not extend the wait.
  const deadline = Date.now() + limits.watchMs
  let transientErrors = 0
  for (let pauses = !startsAtOnce; ; pauses = true) {
    assertNotStopped(signal)
    if (pauses) {
      // The last pause is cut to end at the deadline: 30 s with a 12 s interval gives 12, 12 and
      // 6.
      const waitMs = Math.min(limits.intervalMs, Math.max(0, deadline - Date.now()))
      await pause(waitMs, signal).catch(() => assertNotStopped(signal))
    }
    // Checked before a poll starts; one already under way may finish after the deadline and its
    // answer still counts.
    if (Date.now() >= deadline) throw taskWatchDetachedError('watch-timeout')
    const answer = await untilAborted(signal, readCloudTask(services, watch, taskId), stopped).catch(
      (failure: unknown) => {
        // Must come first, or the error of the aborted request would be judged as a poll failure.
        assertNotStopped(signal)
        assertTransientPollFailure(failure)
      },
    )
    assertNotStopped(signal)
    // A transient failure leaves the answer undefined, and any answer resets the count, so the
    // limit applies to failures in a row.
    transientErrors = answer ? 0 : transientErrors + 1
    if (transientErrors >= limits.transientErrors) throw taskWatchDetachedError('transient-errors')
    if (!answer) continue
    // Runs before onUpdate, so a failed answer ends the wait without being reported as progress.
    assertTaskNotFailed(answer)
    watch.onUpdate?.(answer)
    if (!isCloudRuntimeTaskPending(answer)) return answer
  }
}

/** Answers the task's last answer, which is neither pending nor failed. */
export async function waitForCloudRuntimeTask(services: WatchServices, watch: TaskWatch): Promise<UnknownRecord> {
  const initial = asRecord(watch.initialPayload)
  const isReplay = initial.idempotentReplay === true
  const needsPolling = isReplay || isCloudRuntimeTaskPending(initial)
  // A pending answer or a replay needs an id, because without one there is nothing to poll.
  const allowMissing = watch.allowSynchronousResult === true && !needsPolling
  const taskId = assertExpectedRuntimeTaskIdentity(initial, watch.expectedTaskId, { allowMissing })
  assertNotStopped(watch.signal)
  if (needsPolling) return pollUntilFinished(services, watch, taskId, isReplay)
  assertTaskNotFailed(initial)
  return initial
}
