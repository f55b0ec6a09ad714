/*
 * Runs package jobs in a worker thread. A message from the parent starts one job, which is
 * answered under its id with byte totals and then a value or a failure.
 */
import { parentPort } from 'node:worker_threads'
import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import { type PackageJobMessage, type PackageJobRequest, performPackageJob } from './package-jobs.ts'

/** Often enough for a bar that moves, seldom enough to cost nothing. */
const REPORT_MS = 100

const post = (message: PackageJobMessage) => parentPort?.postMessage(message)

parentPort?.on('message', ({ id, name, args }: PackageJobRequest) => {
  let bytes = 0
  let reportedAt = 0
  function onBytes(count: number): void {
    bytes += count
    // `reportedAt` starts at 0, so the first count goes out at once.
    if (Date.now() - reportedAt < REPORT_MS) return
    reportedAt = Date.now()
    post({ id, bytes })
  }
  try {
    const value = performPackageJob(name, onBytes, args)
    // Sends the final total, because the limit above may have held back the last counts.
    post({ id, bytes })
    post({ id, value })
  } catch (error) {
    const { jsonPath, canvasPath } = asRecord(error)
    const place = { jsonPath: asText(jsonPath) || undefined, canvasPath: asText(canvasPath) || undefined }
    post({ id, failure: { message: errorMessage(error), code: errorCode(error), ...place } })
  }
})
