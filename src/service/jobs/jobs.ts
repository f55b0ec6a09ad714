/*
 * Charges for jobs, stores them and carries them through timed progress steps to one final status.
 * A job made through `forProtocol` is written to the store, then `start` runs `work` in the
 * background, and each later change goes through `advance`, which ignores jobs that have ended.
 * The stored rows are the truth; the `running` map only holds the promises of this process, for
 * `whenEnded` to wait on. After a stop the rows stay as they were, and `resume` picks them up.
 */
import { setTimeout as delay } from 'node:timers/promises'
import type { Billing, Charge, ChargeOutcome } from '../accounts/billing.ts'
import type { Assets } from '../assets/assets.ts'
import type { TaskFault } from '../http/route.ts'
import type { NextId } from '../ids.ts'
import type { MediaFile, WorkOrder } from '../media/work-orders.ts'
import type { Store } from '../store.ts'

/**
 * A duration of 8000 ms makes four waits of 2000 ms. The value 100 is missing because only `end`
 * writes it, on success.
 */
const PROGRESS_STEPS = [10, 35, 60, 85]

export interface Job<Details = unknown> {
  readonly id: string
  readonly accountId: string
  /** The protocol that made the job; only its routes find it. */
  readonly protocol: string
  /** The client's own name for the run, by which a lost answer is made good. */
  readonly clientId?: string
  /** What only that protocol needs to remember. */
  readonly details: Details
  readonly order: WorkOrder
  readonly fault?: TaskFault
  readonly billingRowId: string
  readonly status: 'queued' | 'running' | ChargeOutcome
  /** Rises with every change. */
  readonly revision: number
  readonly progressPercent: number
  readonly assetIds: readonly string[]
  readonly createdAt: number
  readonly updatedAt: number
}

export type NewJob<Details> = Pick<Job<Details>, 'accountId' | 'clientId' | 'details' | 'order' | 'fault'> & {
  readonly charge: Charge
}

export interface Jobs<Details> {
  /** Charges and stores the job in one write, then starts it. */
  readonly create: (job: NewJob<Details>) => Job<Details>
  readonly find: (accountId: string, id: string) => Job<Details> | undefined
  readonly findByClientId: (accountId: string, clientId: string) => Job<Details> | undefined
  /** A job that has ended stays as it is. */
  readonly cancel: (job: Job<Details>) => Job<Details>
  readonly whenEnded: (job: Job<Details>) => Promise<Job<Details>>
}

export interface JobRunner {
  readonly forProtocol: <Details>(protocol: string) => Jobs<Details>
  /** Takes up the jobs that the last stop interrupted. */
  readonly resume: () => void
}

export interface JobRunnerNeeds {
  readonly store: Store
  readonly nextId: NextId
  readonly now: () => number
  readonly billing: Pick<Billing, 'charge' | 'settle'>
  readonly assets: Pick<Assets, 'add'>
  readonly makeFiles: (order: WorkOrder) => Promise<MediaFile[]>
  readonly taskDurationMs: number
  /**
   * Called only for a job created with the fault `hold-task`.
   */
  readonly released: () => Promise<void>
  readonly stopped: AbortSignal
}

export const isUnderWay = (job: Job): boolean => job.status === 'queued' || job.status === 'running'

export function createJobRunner(needs: JobRunnerNeeds): JobRunner {
  const { store, nextId, now, billing, assets, stopped } = needs
  const jobs = store.table<Job>('jobs')
  const running = new Map<string, Promise<void>>()

  /** A job that was cancelled meanwhile, or whose service has stopped, no longer changes. */
  function advance(id: string, changesOf: (job: Job) => Partial<Job>): void {
    const job = jobs.get(id)
    // Whichever of cancelling and finishing comes first wins, so a job's charge is not settled a
    // second time by the other.
    if (!job || !isUnderWay(job) || stopped.aborted) return
    // `changesOf` runs inside the transaction, so what `end` does to billing and assets belongs to
    // the same write as the new status.
    store.transaction(() => jobs.put(id, { ...job, ...changesOf(job), revision: job.revision + 1, updatedAt: now() }))
  }

  function end(id: string, status: ChargeOutcome, files: readonly MediaFile[] = []): void {
    advance(id, (job) => {
      billing.settle(job.billingRowId, status)
      const assetIds = files.map((file) => assets.add(job.accountId, 'result', file).id)
      return { status, assetIds, progressPercent: status === 'succeeded' ? 100 : job.progressPercent }
    })
  }

  async function work({ id, order, fault, progressPercent: reached }: Job, released?: Promise<void>): Promise<void> {
    const stepMs = order.kind === 'text' ? 0 : needs.taskDurationMs / PROGRESS_STEPS.length
    // A resumed job skips the steps it has passed: one stored at 35 goes on with 60 and 85.
    for (const progressPercent of PROGRESS_STEPS.filter((step) => step > reached)) {
      // A stop rejects this wait, which leaves the loop at once.
      await delay(stepMs, undefined, { signal: stopped })
      advance(id, () => ({ status: 'running', progressPercent }))
    }
    // A held job waits here at 85 percent; for others this is undefined and passes.
    await released
    if (fault === 'fail-task') end(id, 'failed')
    else end(id, 'succeeded', await needs.makeFiles(order))
  }

  function start(job: Job, released?: Promise<void>): void {
    const ended = work(job, released)
      .catch((error: unknown) => {
        // After a stop the rejection is expected, so it is not logged, and `end` changes nothing,
        // which leaves the job for `resume`.
        if (!stopped.aborted) console.error(error)
        end(job.id, 'failed')
      })
      .finally(() => running.delete(job.id))
    // `finally` runs later than this line, so the entry cannot be deleted before it is set.
    running.set(job.id, ended)
  }

  function create(protocol: string, { charge, ...fields }: NewJob<unknown>): Job {
    const job = store.transaction(() => {
      const id = nextId('task')
      const billingRowId = billing.charge(fields.accountId, charge).id
      const fresh = { status: 'queued', revision: 1, progressPercent: 0, assetIds: [] } as const
      return jobs.put(id, { ...fields, ...fresh, id, protocol, billingRowId, createdAt: now(), updatedAt: now() })
    })
    // Starts only after the transaction, so `work` finds the row, and a charge that throws starts
    // nothing.
    start(job, job.fault === 'hold-task' ? needs.released() : undefined)
    return job
  }

  function forProtocol<Details>(protocol: string): Jobs<Details> {
    const table = store.table<Job<Details>>('jobs')
    const latest = (job: Job) => table.get(job.id)!
    // An id of another account or protocol looks the same as an unknown one.
    const ownedBy = (accountId: string) =>
      table.rows().filter((job) => job.protocol === protocol && job.accountId === accountId)
    return Object.freeze<Jobs<Details>>({
      create: (job) => latest(create(protocol, job)),
      find: (accountId, id) => ownedBy(accountId).find((job) => job.id === id),
      findByClientId: (accountId, clientId) => ownedBy(accountId).find((job) => job.clientId === clientId),
      cancel(job) {
        // The background work is not interrupted; its later changes are ignored by `advance`.
        end(job.id, 'canceled')
        return latest(job)
      },
      async whenEnded(job) {
        // A job without an entry returns at once. After a stop the returned job may still be under
        // way.
        await running.get(job.id)
        return latest(job)
      },
    })
  }

  function resume(): void {
    // Call this before creating jobs, as it would start a running one a second time.
    for (const job of jobs.rows().filter(isUnderWay)) start(job)
  }

  return Object.freeze({ forProtocol, resume })
}
