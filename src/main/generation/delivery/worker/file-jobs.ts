import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { Worker } from 'node:worker_threads'
import { codedError } from '#shared/kit/errors.ts'
import { isPending } from '#main/storage/grants/saved-publication.ts'
import { fileError } from '#main/platform/files/failures.ts'
import {
  answerOf,
  type CallbackName,
  type GuardAnswer,
  type GuardCall,
  type GuardQuestion,
  isGuardBlock,
  rebuildFailure,
  valueOf,
  writeAnswer,
} from './guard-calls.ts'
import { type JobInput, type JobMessage, type JobName, type JobResult, type JobValue, performJob } from './job-table.ts'
import { createObservationScope, locator, type ObservedPlace } from './observation-scope.ts'

const JOB_TIMEOUT_MS = 120_000
const MAX_PENDING_JOBS = 64
const WORKER_HEAP_MB = 512

export const BUILT_FILE_WORKER_PATH = join(dirname(fileURLToPath(import.meta.url)), 'generation-file.worker.js')

/** Run on the main thread while the worker waits: they must answer at once and start no job. */
export type JobCallbacks = Partial<Record<CallbackName, (...args: never[]) => unknown>>

export interface FileJobsOptions {
  /** Without it every job runs in this process. */
  readonly workerPath?: string
  /** Counted from the hand-off, so it includes the time in the queue. */
  readonly timeoutMs?: number
}

export type GenerationFileJobs = ReturnType<typeof createGenerationFileJobs>

interface PendingJob {
  readonly message: JobMessage
  readonly callbacks: JobCallbacks
  readonly timer: NodeJS.Timeout
  readonly resolve: (value: never) => void
  readonly reject: (error: Error) => void
}

/** The job may or may not have reached the disk. It is never replayed: recovery finds out from the files. */
const unconfirmed = () =>
  fileError('GENERATION_FILE_TRANSACTION_UNCONFIRMED', 'Generation file transaction outcome is unconfirmed.')

/** One thread for the blocking file work of generation. Callers hold the root's file gate around a job. */
export function createGenerationFileJobs({ workerPath, timeoutMs = JOB_TIMEOUT_MS }: FileJobsOptions = {}) {
  const scope = createObservationScope()
  const pending = new Map<number, PendingJob>()
  let worker: Worker | undefined
  let stopping: Promise<void> | undefined
  let lastId = 0
  let isInsideCallback = false
  let isDisposed = false

  /** Jobs fail only once the thread is gone: their callers then release the gate. */
  function stop(): Promise<void> {
    const ending = worker
    worker = undefined
    stopping ??= Promise.allSettled([ending?.terminate()]).then(() => {
      for (const id of pending.keys()) take(id)?.reject(unconfirmed())
      stopping = undefined
    })
    return stopping
  }

  function take(id: number): PendingJob | undefined {
    const job = pending.get(id)
    clearTimeout(job?.timer)
    pending.delete(id)
    if (pending.size === 0) worker?.unref()
    return job
  }

  function settle(result: JobResult): void {
    const job = take(result.id)
    if (result.ok) job?.resolve(result.value as never)
    else job?.reject(rebuildFailure(result.error))
  }

  function answer({ callbacks, message }: PendingJob, { name, args, observation }: GuardQuestion): GuardAnswer {
    function call(): unknown {
      const callback = callbacks[name]
      if (!callback || !Array.isArray(args)) throw unconfirmed()
      return Reflect.apply(callback, undefined, args)
    }
    isInsideCallback = true
    const answered = answerOf(() => {
      const value = observation ? scope.withObservation(message.input.observationContext, observation, call) : call()
      if (isPending(value)) throw codedError('GENERATION_FILE_GUARD_ASYNC')
      return value
    })
    isInsideCallback = false
    return answered
  }

  function receive(message: GuardCall | JobResult): void {
    const job = pending.get(message.id)
    if (!job) return
    if (message.type === 'result') return settle(message)
    const isGuardCall = message.type === 'callback' && isGuardBlock(message.shared)
    if (!isGuardCall || !writeAnswer(message.shared, answer(job, message))) void stop()
  }

  function startWorker(path: string): Worker {
    const started = new Worker(path, { env: {}, resourceLimits: { maxOldGenerationSizeMb: WORKER_HEAP_MB } })
    function stopIfCurrent(): void {
      if (started === worker) void stop()
    }
    started.on('message', (message: GuardCall | JobResult) => {
      if (started === worker) receive(message)
    })
    return started.on('error', stopIfCurrent).on('exit', stopIfCurrent)
  }

  function performHere(job: PendingJob): void {
    if (pending.has(job.message.id)) settle(performJob(job.message, (question) => valueOf(answer(job, question))))
  }

  function handOver(job: PendingJob, transfer: readonly ArrayBuffer[]): void {
    if (!workerPath) return void setImmediate(performHere, job)
    try {
      worker ??= startWorker(workerPath)
      worker.ref()
      worker.postMessage(job.message, [...transfer])
    } catch {
      void stop()
    }
  }

  /** The buffers in `transfer` are given away instead of being copied. */
  function run<Name extends JobName>(
    operation: Name,
    input: JobInput<Name>,
    callbacks: JobCallbacks = {},
    transfer: readonly ArrayBuffer[] = [],
  ): Promise<JobValue<Name>> {
    const isRefused = isDisposed || stopping || isInsideCallback || pending.size >= MAX_PENDING_JOBS
    if (isRefused) return Promise.reject(unconfirmed())
    return new Promise((resolve, reject) => {
      const id = (lastId += 1)
      const timer = setTimeout(() => void stop(), timeoutMs)
      const job = { message: { id, operation, input }, callbacks, timer, resolve, reject }
      pending.set(id, job)
      handOver(job, transfer)
    })
  }

  /** Runs `read` on fresh evidence about the canvas. Its answer never leaves this thread, so it may be anything. */
  async function observe<Answer>(place: ObservedPlace, read: () => Answer, { snapshotOnly = false } = {}) {
    let value: Answer | undefined
    await run('observe', { observationContext: locator(place), snapshotOnly }, { observe: () => (value = read()) })
    return value as Answer
  }

  function dispose(): Promise<void> {
    isDisposed = true
    return stop()
  }

  return Object.freeze({ run, observe, scope, dispose })
}
