import { dirname, join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import type { WorkflowSummary } from '#shared/bridge/workflow-payload.ts'
import { codedError } from '#shared/kit/errors.ts'
import { createJobThread } from '#main/platform/threads/job-thread.ts'
import { buffersAmong, type CanvasJobs, type JobAnswer, type JobName, performJob } from './canvas-jobs.ts'

/** Below this a job takes a few milliseconds, less than starting the thread. */
const IN_PROCESS_LIMIT = 262_144
/** The thread's heap holds several copies of the largest canvas it saw; ending it gives them back. */
const IDLE_MS = 60_000

export const BUILT_WORKER_PATH = join(dirname(fileURLToPath(import.meta.url)), 'canvas-jobs.worker.js')

/** Bytes among the arguments are given away. */
export type RunJob = <Name extends JobName>(
  name: Name,
  ...args: Parameters<CanvasJobs[Name]>
) => Promise<ReturnType<CanvasJobs[Name]>>

/** A canvas file as it was when its line in a list was read. */
export interface KnownSummary {
  readonly state: string
  readonly summary: WorkflowSummary
}

export interface CanvasWorker {
  /** Where the jobs of a canvas of this size run: in the thread, or in this process for a small one. */
  readonly jobsFor: (size: number) => RunJob
  /** Parses, checks, serialises and hashes the JSON text of a canvas that a page sent. */
  readonly encodeCanvas: (
    pieces: readonly string[],
    replacing?: Parameters<CanvasJobs['encodeCanvas']>[1],
  ) => Promise<ReturnType<CanvasJobs['encodeCanvas']>>
  /** By file, so that a list reads only what has changed since the last one. */
  readonly knownSummaries: Map<string, KnownSummary>
  readonly dispose: () => void
}

/** Posting a large text would copy it in one go. */
async function unitsOf(pieces: readonly string[], length: number): Promise<Uint8Array> {
  const units = Buffer.allocUnsafeSlow(length * 2)
  let offset = 0
  for (const piece of pieces) {
    await nextTurn()
    offset += units.write(piece, offset, 'utf16le')
  }
  return units
}

const endFailure = (cause?: Error): Error =>
  cause ? codedError('CANVAS_WORKER_FAILED', cause.message) : codedError('CANVAS_WORKER_STOPPED')

/** Keeps large canvases off the main thread. Without a `workerPath` every job runs in this process. */
export function createCanvasWorker({ workerPath }: { readonly workerPath?: string } = {}): CanvasWorker {
  const thread = workerPath ? createJobThread<JobAnswer>({ workerPath, idleMs: IDLE_MS, endFailure }) : undefined
  const threadFor = (size: number) => (size > IN_PROCESS_LIMIT ? thread : undefined)

  function jobsFor(size: number): RunJob {
    return (async (name: JobName, ...args: unknown[]) => {
      const distant = threadFor(size)
      if (!distant) return performJob(name, args)
      return distant.run<unknown>({
        request: { name, args },
        transfer: buffersAmong(args),
        receive({ value, failure }, job) {
          if (failure) job.reject(Object.assign(new Error(failure.message), { code: failure.code }))
          else job.resolve(value)
        },
      })
    }) as RunJob
  }

  return Object.freeze<CanvasWorker>({
    jobsFor,
    async encodeCanvas(pieces, replacing) {
      const length = pieces.reduce((sum, piece) => sum + piece.length, 0)
      const json = threadFor(length) ? await unitsOf(pieces, length) : pieces.join('')
      return jobsFor(length)('encodeCanvas', json, replacing)
    },
    knownSummaries: new Map(),
    dispose: () => void thread?.stop(),
  })
}
