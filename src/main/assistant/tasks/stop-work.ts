import type { RunStorageOwner } from '../store/router-types.ts'

export type OwnerHandle = Pick<RunStorageOwner, 'run' | 'release'>

/** Follow-up work that may outlive whoever asked for it: at most one job for a key. */
export interface HarnessStopWork {
  readonly ensure: <Result>(
    key: string,
    acquire: () => OwnerHandle,
    work: () => Result | Promise<Result>,
  ) => Promise<Result>
  readonly has: (key: string) => boolean
  readonly wait: (key: string) => Promise<unknown>
}

/** The handle is taken at once, so that the storage stays owned when the asker lets go of his. */
async function runOwned<Result>(acquire: () => OwnerHandle, work: () => Result | Promise<Result>): Promise<Result> {
  const owner = acquire()
  try {
    await new Promise(setImmediate)
    return await owner.run(async () => work())
  } finally {
    owner.release()
  }
}

export function createHarnessStopWork(): HarnessStopWork {
  const jobs = new Map<string, Promise<unknown>>()
  return Object.freeze<HarnessStopWork>({
    ensure<Result>(key: string, acquire: () => OwnerHandle, work: () => Result | Promise<Result>) {
      const known = jobs.get(key) as Promise<Result> | undefined
      if (known) return known
      const job = runOwned(acquire, work).finally(() => {
        if (jobs.get(key) === job) jobs.delete(key)
      })
      jobs.set(key, job)
      // Nobody has to wait for it.
      job.catch(() => {})
      return job
    },
    has: (key) => jobs.has(key),
    wait: (key) => jobs.get(key) ?? Promise.resolve(),
  })
}
