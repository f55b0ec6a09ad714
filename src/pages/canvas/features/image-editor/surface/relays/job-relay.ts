/*
 * Passes processing jobs from the frame to the page and their results back, and keeps results of
 * outdated revisions from the frame. Every accepted job has a tracker from its start until its
 * outcome has settled. Cancelling or raising the revision only marks trackers and tells the page;
 * a new job then waits until the marked ones have ended. The revision never goes down.
 */
import { cleanJob, isRequestId } from '#shared/extensions/editor/clean-job.ts'
import type { EditorJobResult, ImageEditorJob } from '#shared/extensions/editor/jobs.ts'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import type { EditorSurfaceProps } from '../../ports.ts'
import { codeAmong, hasFields, type Relay, type RelayNeeds } from './relay.ts'

/**
 * Counts waiting and given-up jobs too, until they settle. With ids 0 to 15 in flight, the next is
 * refused as EDITOR_JOB_INVALID.
 */
const MAX_IN_FLIGHT = 16
/**
 * These are told as job-canceled, not as an error.
 */
const CANCELED = ['EDITOR_JOB_CANCELED', 'EDITOR_JOB_STALE'] as const
const ERRORS = [
  'EDITOR_JOB_BUSY',
  'EDITOR_JOB_MEMORY_LIMIT',
  'EDITOR_JOB_TIMEOUT',
  'EDITOR_JOB_OWNER',
  'EDITOR_JOB_RESULT_INVALID',
  'EDITOR_JOB_INVALID',
  'EDITOR_JOB_WORK_LIMIT',
  'EDITOR_JOB_NO_DONOR',
  'EDITOR_JOB_MODEL_MISSING',
  'EDITOR_JOB_MODEL_INVALID',
  'EDITOR_JOB_RUNTIME_UNAVAILABLE',
  'EDITOR_JOB_SEGMENTATION_FAILED',
  'EDITOR_JOB_PROCESSING_FAILED',
] as const

interface Tracker {
  readonly revision: number
  isCanceled: boolean
  outcome: Promise<EditorJobResult | undefined>
}

/**
 * cleanJob adds memoryBytes, which is taken out so that it is not part of the request to the page.
 */
function readJob(value: unknown): ImageEditorJob {
  const { memoryBytes: _estimate, ...job } = cleanJob(value, { copy: false })
  return job as ImageEditorJob
}

/** The main process runs one job at a time, so a new one waits here until those that were given up have ended. */
export function createJobRelay({ isLive, post, onJob }: RelayNeeds & Pick<EditorSurfaceProps, 'onJob'>): Relay {
  const inFlight = new Map<string, Tracker>()
  let latestRevision = -1

  /** Its outcome interests nobody. */
  const tell = (request: Parameters<typeof onJob>[0]) => void onJob(request).catch(() => {})

  async function handOn(job: ImageEditorJob, tracker: Tracker): Promise<EditorJobResult | undefined> {
    // The new job is in the map already but not marked, so it does not wait for itself. It waits
    // only for jobs that came earlier, so no two can wait for each other.
    const canceled = [...inFlight.values()].filter(({ isCanceled }) => isCanceled)
    if (canceled.length > 0) {
      await Promise.allSettled(canceled.map(({ outcome }) => outcome))
      // Much can change during the wait: the surface may have gone, or this job may itself have
      // been cancelled or overtaken by a newer revision.
      if (!isLive()) throw codedError('EDITOR_JOB_OWNER')
      if (tracker.isCanceled || job.revision < latestRevision) throw codedError('EDITOR_JOB_CANCELED')
    }
    return onJob({ action: 'process', job })
  }

  async function run(job: ImageEditorJob): Promise<void> {
    const { requestId, revision } = job
    const tracker: Tracker = { revision, isCanceled: false, outcome: Promise.resolve(undefined) }
    // A job raises the revision without marking older ones, so these run on and the comparison
    // after the await stops their results.
    latestRevision = revision
    // Has to precede handOn, so that a cancellation or a new revision can find the job while it
    // still waits.
    inFlight.set(requestId, tracker)
    tracker.outcome = handOn(job, tracker)
    try {
      const result = await tracker.outcome
      // A job of revision 0 that ends after revision 1 was announced is told as cancelled,
      // although it succeeded.
      if (result && result.revision !== latestRevision) return post({ type: 'job-canceled', requestId })
      // Also catches a missing result. The plain error has no listed code, so the frame gets
      // EDITOR_JOB_PROCESSING_FAILED.
      if (result?.requestId !== requestId || !(result.bytes instanceof ArrayBuffer)) throw new Error('Unusable result')
      post({ type: 'job-result', ...result })
    } catch (failure) {
      if (isOneOf(errorCode(failure), CANCELED)) post({ type: 'job-canceled', requestId })
      else post({ type: 'job-error', requestId, code: codeAmong(ERRORS, failure, 'EDITOR_JOB_PROCESSING_FAILED') })
    } finally {
      inFlight.delete(requestId)
    }
  }

  function process(value: unknown): void {
    const job = orNull(() => readJob(value))
    // Dropped in silence, because the job under way will answer for this id.
    if (job && inFlight.has(job.requestId)) return
    if (job && inFlight.size < MAX_IN_FLIGHT && job.revision >= latestRevision) return void run(job)
    // The id is read from the raw value, as job is null when the cleaning failed.
    const { requestId } = asRecord(value)
    if (isRequestId(requestId)) post({ type: 'job-error', requestId, code: 'EDITOR_JOB_INVALID' })
  }

  function cancel(requestId: unknown): void {
    if (!isRequestId(requestId)) return
    const tracker = inFlight.get(requestId)
    // The tracker stays in the map, so that later jobs can wait for the end of this one.
    if (tracker) tracker.isCanceled = true
    tell({ action: 'cancel-job', requestId })
  }

  function revise(revision: unknown): void {
    // The same revision may be repeated; a smaller, negative or fractional one is dropped.
    if (!Number.isSafeInteger(revision) || (revision as number) < Math.max(0, latestRevision)) return
    latestRevision = revision as number
    // With 5 as the latest, jobs of revision 4 are marked and those of 5 run on. A mark once set
    // stays.
    for (const tracker of inFlight.values()) tracker.isCanceled ||= tracker.revision < latestRevision
    tell({ action: 'revision', revision: latestRevision })
  }

  return (message) => {
    const { type } = message
    if (!isOneOf(type, ['process', 'cancel-job', 'revision'])) return false
    if (!isLive() || !hasFields(message, 2)) return true
    if (type === 'process') process(message.job)
    else if (type === 'cancel-job') cancel(message.requestId)
    else revise(message.revision)
    return true
  }
}
