import { dirname, join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { codedError } from '#shared/kit/errors.ts'
import { isPending } from '#main/storage/grants/saved-publication.ts'
import { fileError } from '#main/platform/files/failures.ts'
import { createJobThread, type Settling } from '#main/platform/threads/job-thread.ts'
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

interface FileJob {
  readonly operation: JobName
  readonly input: JobMessage['input']
  readonly callbacks: JobCallbacks
}

/** The job may or may not have reached the disk. It is never replayed: recovery finds out from the files. */
const unconfirmed = () =>
  fileError('GENERATION_FILE_TRANSACTION_UNCONFIRMED', 'Generation file transaction outcome is unconfirmed.')

/** One thread for the blocking file work of generation. Callers hold the root's file gate around a job. */
export function createGenerationFileJobs({ workerPath, timeoutMs = JOB_TIMEOUT_MS }: FileJobsOptions = {}) {
  const scope = createObservationScope()
  const options = { env: {}, resourceLimits: { maxOldGenerationSizeMb: WORKER_HEAP_MB } }
  const thread = workerPath
    ? createJobThread<GuardCall | JobResult>({ workerPath, options, endFailure: unconfirmed })
    : undefined
  let isInsideCallback = false
  let isDisposed = false

  function answer({ callbacks, input }: FileJob, { name, args, observation }: GuardQuestion): GuardAnswer {
    function call(): unknown {
      const callback = callbacks[name]
      if (!callback || !Array.isArray(args)) throw unconfirmed()
      return Reflect.apply(callback, undefined, args)
    }
    isInsideCallback = true
    const answered = answerOf(() => {
      const value = observation ? scope.withObservation(input.observationContext, observation, call) : call()
      if (isPending(value)) throw codedError('GENERATION_FILE_GUARD_ASYNC')
      return value
    })
    isInsideCallback = false
    return answered
  }

  function receive(job: FileJob, message: GuardCall | JobResult, { resolve, reject }: Settling<unknown>): void {
    if (message.type === 'result') {
      if (message.ok) resolve(message.value)
      else reject(rebuildFailure(message.error))
      return
    }
    const isGuardCall = message.type === 'callback' && isGuardBlock(message.shared)
    if (!isGuardCall || !writeAnswer(message.shared, answer(job, message))) throw unconfirmed()
  }

  async function runHere(job: FileJob): Promise<unknown> {
    await nextTurn()
    if (isDisposed) throw unconfirmed()
    const result = performJob({ id: 1, ...job }, (question) => valueOf(answer(job, question)))
    if (result.ok) return result.value
    throw rebuildFailure(result.error)
  }

  /** The buffers in `transfer` are given away instead of being copied. */
  function run<Name extends JobName>(
    operation: Name,
    input: JobInput<Name>,
    callbacks: JobCallbacks = {},
    transfer: readonly ArrayBuffer[] = [],
  ): Promise<JobValue<Name>> {
    const isFull = thread && (thread.isStopping() || thread.pendingCount() >= MAX_PENDING_JOBS)
    if (isDisposed || isInsideCallback || isFull) return Promise.reject(unconfirmed())
    const job: FileJob = { operation, input, callbacks }
    const outcome = thread
      ? thread.run<unknown>({
          request: { operation, input },
          transfer,
          timeoutMs,
          receive: (message, settling) => receive(job, message, settling),
        })
      : runHere(job)
    return outcome as Promise<JobValue<Name>>
  }

  /** Runs `read` on fresh evidence about the canvas. Its answer never leaves this thread, so it may be anything. */
  async function observe<Answer>(place: ObservedPlace, read: () => Answer, { snapshotOnly = false } = {}) {
    let value: Answer | undefined
    await run('observe', { observationContext: locator(place), snapshotOnly }, { observe: () => (value = read()) })
    return value as Answer
  }

  async function dispose(): Promise<void> {
    isDisposed = true
    await thread?.stop()
  }

  return Object.freeze({ run, observe, scope, dispose })
}
