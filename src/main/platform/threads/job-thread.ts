import { Worker, type WorkerOptions } from 'node:worker_threads'

export interface JobThreadTerms {
  readonly workerPath: string
  readonly options?: WorkerOptions
  /** A thread without work ends after so long, which gives back its heap. */
  readonly idleMs?: number
  /** Of the jobs that the end of the thread leaves open; `cause` is what ended it, if anything did. */
  readonly endFailure: (cause?: Error) => Error
}

/** Every message between the threads names its job. */
interface Reply {
  readonly id: number
}

export interface Settling<Value> {
  readonly resolve: (value: Value) => void
  readonly reject: (failure: Error) => void
}

export interface ThreadJob<Message extends Reply, Value> {
  /** Posted together with the job's id. */
  readonly request: object
  /** Given away instead of being copied. */
  readonly transfer?: readonly ArrayBuffer[]
  /** Counted from the hand-off, so it includes the time in the queue. Its end is the thread's end. */
  readonly timeoutMs?: number
  /** Settles the job, or deals with a question that comes before its result. What it throws ends the thread. */
  readonly receive: (message: Message, job: Settling<Value>) => void
}

export interface JobThread<Message extends Reply> {
  readonly run: <Value>(job: ThreadJob<Message, Value>) => Promise<Value>
  readonly pendingCount: () => number
  readonly isStopping: () => boolean
  /** Completes when the thread is gone and its jobs have failed. The next job starts a new one. */
  readonly stop: () => Promise<void>
}

interface PendingJob<Message> {
  readonly worker: Worker
  readonly timer: NodeJS.Timeout | undefined
  readonly receive: (message: Message) => void
  readonly fail: (failure: Error) => void
}

/** One worker thread that starts with its first job, and does not keep the application running without one. */
export function createJobThread<Message extends Reply>(terms: JobThreadTerms): JobThread<Message> {
  const pending = new Map<number, PendingJob<Message>>()
  let current: Worker | undefined
  let stopping: Promise<void> | undefined
  let idleTimer: NodeJS.Timeout | undefined
  let lastId = 0

  function stop(cause?: Error): Promise<void> {
    const ending = current
    if (!ending) return stopping ?? Promise.resolve()
    current = undefined
    clearTimeout(idleTimer)
    // Callers keep others from their files until their job fails: by then the thread must have stopped writing.
    const ended = Promise.allSettled([ending.terminate()]).then(() => {
      for (const [id, { worker }] of pending) if (worker === ending) take(id)?.fail(terms.endFailure(cause))
      if (stopping === ended) stopping = undefined
      restIfIdle()
    })
    stopping = ended
    return ended
  }

  function take(id: number): PendingJob<Message> | undefined {
    const job = pending.get(id)
    clearTimeout(job?.timer)
    pending.delete(id)
    return job
  }

  function restIfIdle(): void {
    if (!current || pending.size > 0) return
    current.unref()
    clearTimeout(idleTimer)
    if (terms.idleMs !== undefined) idleTimer = setTimeout(() => void stop(), terms.idleMs).unref()
  }

  function start(): Worker {
    const worker = new Worker(terms.workerPath, terms.options)
    const stopIfCurrent = (cause?: Error) => void (worker === current && stop(cause))
    worker.on('error', stopIfCurrent).on('exit', () => stopIfCurrent())
    return worker.on('message', (message: Message) => {
      if (worker !== current) return
      try {
        pending.get(message.id)?.receive(message)
      } catch (error) {
        stopIfCurrent(error as Error)
      }
    })
  }

  function run<Value>({ request, transfer = [], timeoutMs, receive }: ThreadJob<Message, Value>): Promise<Value> {
    return new Promise((resolve, reject) => {
      const id = (lastId += 1)
      const worker = (current ??= start())
      function settle(outcome: () => void): void {
        take(id)
        restIfIdle()
        outcome()
      }
      const settling = {
        resolve: (value: Value) => settle(() => resolve(value)),
        reject: (failure: Error) => settle(() => reject(failure)),
      }
      pending.set(id, {
        worker,
        timer: timeoutMs === undefined ? undefined : setTimeout(() => void stop(), timeoutMs),
        receive: (message) => receive(message, settling),
        fail: reject,
      })
      clearTimeout(idleTimer)
      worker.ref()
      try {
        worker.postMessage({ ...request, id }, [...transfer])
      } catch (error) {
        void stop(error as Error)
      }
    })
  }

  return Object.freeze<JobThread<Message>>({
    run,
    pendingCount: () => pending.size,
    isStopping: () => stopping !== undefined,
    stop: () => stop(),
  })
}
