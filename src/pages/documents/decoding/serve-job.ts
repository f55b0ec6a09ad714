import type { ViewBridge } from '#shared/media/decoding/jobs.ts'

/** Answers the page's one job. Why it failed stays here: the main process learns only that it did. */
export function serveJob<Job>(bridge: ViewBridge<Job>, work: (job: Job) => Promise<object>): void {
  bridge.receive((job) => {
    work(job).then(
      (fields) => bridge.result({ id: job.id, ok: true, ...fields }),
      () => bridge.result({ id: job.id, ok: false }),
    )
  })
}
