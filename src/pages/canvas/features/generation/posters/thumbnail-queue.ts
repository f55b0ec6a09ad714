/*
 * Runs poster requests at most two at a time, lets requests for the same source share one job, and
 * keeps the paths found in a bounded cache. A request is answered from the cache or joins a job,
 * and each job that ends makes room for the next. `jobs` holds waiting and started jobs alike;
 * taking a job out of it is what makes a late answer count for nothing. Failures are answered with
 * "" and not cached.
 */
import { clamp, finiteOr } from '#shared/kit/values.ts'

export interface ThumbnailRequest {
  /** The poster's path, or "". */
  readonly promise: Promise<string>
  /** False when the request has been answered already. */
  readonly cancel: () => boolean
}

/** The poster requests of one showing of a canvas: a few at a time, one for each source, the answers remembered. */
export interface ThumbnailQueue {
  readonly request: (sourceKey: string, run: () => Promise<string>) => ThumbnailRequest
  readonly destroy: () => void
}

interface Job {
  readonly run: () => Promise<string>
  readonly subscribers: Set<(path: string) => void>
  started: boolean
}

const CONCURRENCY = 2
const DEFAULT_CACHE_CAPACITY = 256

export function createThumbnailQueue(options: { readonly cacheCapacity?: number } = {}): ThumbnailQueue {
  // The capacity is a whole number from 1 to 2048: 0 becomes 1, and 2.9 becomes 2.
  const capacity = clamp(Math.floor(finiteOr(options.cacheCapacity, DEFAULT_CACHE_CAPACITY)), 1, 2048)
  const jobs = new Map<string, Job>()
  const cache = new Map<string, string>()
  let running = 0
  let destroyed = false

  // A Map keeps insertion order, so deleting and setting again moves the source to the end. The
  // first key is then the one unused for longest, and it goes when the cache is over capacity.
  function remember(sourceKey: string, path: string): void {
    cache.delete(sourceKey)
    cache.set(sourceKey, path)
    if (cache.size > capacity) cache.delete(cache.keys().next().value!)
  }

  function settle({ subscribers }: Job, path: string): void {
    for (const subscriber of subscribers) subscriber(path)
    subscribers.clear()
  }

  async function work(sourceKey: string, job: Job): Promise<void> {
    job.started = true
    running += 1
    const path = (await job.run().catch(() => '')).trim()
    // The place is freed only when the work has really ended, even if nobody waits for it any
    // more, so the limit holds for abandoned jobs too.
    running -= 1
    // The job may have been given up meanwhile, and a new one for the same source may stand in its
    // place; that one must not be removed or answered.
    if (jobs.get(sourceKey) === job) {
      jobs.delete(sourceKey)
      if (path) remember(sourceKey, path)
      settle(job, path)
    }
    startJobs()
  }

  function startJobs(): void {
    // `work` runs synchronously up to its first await, so `running` and `started` are already
    // raised when the loop looks at the next job.
    for (const [sourceKey, job] of jobs) if (running < CONCURRENCY && !job.started) void work(sourceKey, job)
  }

  function request(sourceKey: string, run: Job['run']): ThumbnailRequest {
    const known = destroyed ? '' : cache.get(sourceKey)
    if (known) remember(sourceKey, known)
    if (known !== undefined) return { promise: Promise.resolve(known), cancel: () => false }
    const job = jobs.get(sourceKey) ?? { run, subscribers: new Set(), started: false }
    let subscriber!: (path: string) => void
    // The promise's executor runs at once, so the subscriber is registered before the job can
    // start and is set before `cancel` can use it.
    const promise = new Promise<string>((resolve) => job.subscribers.add((subscriber = resolve)))
    jobs.set(sourceKey, job)
    startJobs()
    return {
      promise,
      cancel() {
        if (!job.subscribers.delete(subscriber)) return false
        subscriber('')
        // When the last subscriber leaves, a waiting job never starts. A started one runs on, but
        // its path is neither delivered nor cached.
        if (job.subscribers.size === 0) jobs.delete(sourceKey)
        return true
      },
    }
  }

  return Object.freeze<ThumbnailQueue>({
    request,
    destroy() {
      destroyed = true
      // Open requests are answered with "" so that their promises do not stay pending.
      for (const job of jobs.values()) settle(job, '')
      jobs.clear()
      cache.clear()
    },
  })
}
