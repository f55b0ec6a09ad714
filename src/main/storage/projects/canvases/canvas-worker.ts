import { dirname, join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { Worker } from 'node:worker_threads'
import { codedError } from '#shared/kit/errors.ts'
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

export interface CanvasWorker {
  /** Where the jobs of a canvas of this size run: in the thread, or in this process for a small one. */
  readonly jobsFor: (size: number) => RunJob
  /** Parses, checks, serialises and hashes the JSON text of a canvas that a page sent. */
  readonly encodeCanvas: (
    pieces: readonly string[],
    replacing?: Parameters<CanvasJobs['encodeCanvas']>[1],
  ) => Promise<ReturnType<CanvasJobs['encodeCanvas']>>
  readonly dispose: () => void
}

interface Thread {
  readonly run: (name: JobName, args: readonly unknown[]) => Promise<unknown>
  readonly stop: () => void
}

function startThread(workerPath: string, onStopped: () => void): Thread {
  const worker = new Worker(workerPath)
  const pending = new Map<number, (answer: Omit<JobAnswer, 'id'>) => void>()
  let lastId = 0
  let idleTimer: NodeJS.Timeout | undefined
  let stopped = false

  function stop(failure: JobAnswer['failure'] = codedError('CANVAS_WORKER_STOPPED')): void {
    if (stopped) return
    stopped = true
    onStopped()
    clearTimeout(idleTimer)
    // Callers release the file gate when they fail: by then the thread must have stopped writing.
    void worker.terminate().finally(() => pending.forEach((settle) => settle({ failure })))
  }

  worker.on('error', (cause) => stop(codedError('CANVAS_WORKER_FAILED', cause.message)))
  worker.on('exit', () => stop())
  worker.on('message', (answer: JobAnswer) => {
    pending.get(answer.id)?.(answer)
    pending.delete(answer.id)
    if (pending.size > 0) return
    worker.unref()
    idleTimer = setTimeout(stop, IDLE_MS).unref()
  })

  function run(name: JobName, args: readonly unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const id = (lastId += 1)
      worker.postMessage({ id, name, args }, buffersAmong(args))
      worker.ref()
      clearTimeout(idleTimer)
      pending.set(id, ({ value, failure }) =>
        failure ? reject(Object.assign(new Error(failure.message), { code: failure.code })) : resolve(value),
      )
    })
  }
  return { run, stop }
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

/** Keeps large canvases off the main thread. Without a `workerPath` every job runs in this process. */
export function createCanvasWorker({ workerPath }: { readonly workerPath?: string } = {}): CanvasWorker {
  let thread: Thread | undefined
  const usesThread = (size: number) => workerPath !== undefined && size > IN_PROCESS_LIMIT

  function jobsFor(size: number): RunJob {
    return (async (name: JobName, ...args: unknown[]) => {
      if (!workerPath || !usesThread(size)) return performJob(name, args)
      thread ??= startThread(workerPath, () => (thread = undefined))
      return thread.run(name, args)
    }) as RunJob
  }

  return Object.freeze<CanvasWorker>({
    jobsFor,
    async encodeCanvas(pieces, replacing) {
      const length = pieces.reduce((sum, piece) => sum + piece.length, 0)
      const json = usesThread(length) ? await unitsOf(pieces, length) : pieces.join('')
      return jobsFor(length)('encodeCanvas', json, replacing)
    },
    dispose: () => thread?.stop(),
  })
}
