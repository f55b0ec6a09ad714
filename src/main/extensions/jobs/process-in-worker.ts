/*
 * Runs a job in a worker thread made for it and turns whatever happens there into a result or a
 * coded failure. The answer, an error, an early exit, the time limit and a cancellation all race
 * to settle one promise, and the first wins. Then the waiting is cleaned up and the thread ended,
 * and only after that is the outcome returned or thrown. Cutouts take none of this path and go to
 * `processCutout`.
 */
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { Worker } from 'node:worker_threads'
import { outputSizeOf } from '#shared/extensions/editor/clean-job.ts'
import type { CleanedEditorJob, EditorJobResult, Size } from '#shared/extensions/editor/jobs.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { createCutoutProcess } from './cutout/process-cutout.ts'
import type { ProcessJob } from './editor-jobs.ts'
import { jobFailure } from './failures.ts'
import { readAnswer } from './outcomes.ts'

export const BUILT_PIXEL_WORKER = join(dirname(fileURLToPath(import.meta.url)), 'pixel-worker.worker.js')

const TIME_LIMIT_MS = 60_000
/**
 * This bounds the engine's heap only; the memory of array buffers, and so the pixels, lies outside
 * it.
 */
const MAX_HEAP_MB = 128
/** What a worker may report as its own reason. */
const REPORTED = [
  'EDITOR_JOB_WORK_LIMIT',
  'EDITOR_JOB_NO_DONOR',
  'EDITOR_JOB_MODEL_MISSING',
  'EDITOR_JOB_MODEL_INVALID',
  'EDITOR_JOB_RUNTIME_UNAVAILABLE',
  'EDITOR_JOB_SEGMENTATION_FAILED',
]

const unfinished = (code: string) => jobFailure(code, '图片处理未完成。')

/** The worker's answer as the job's result, or the failure that it stands for. */
function judge(answer: unknown, job: CleanedEditorJob, expected: Size): EditorJobResult | Error {
  // The order matters: an answer with another revision is invalid even if it reports a code. One
  // for this job that claims success with a wrong size is invalid too, while an unlisted code such
  // as `E` becomes a processing failure.
  const { isOfJob, reported, result } = readAnswer(answer, job, expected)
  if (result) return result
  if (!isOfJob || reported === undefined) return unfinished('EDITOR_JOB_RESULT_INVALID')
  return unfinished(isOneOf(reported, REPORTED) ? reported : 'EDITOR_JOB_PROCESSING_FAILED')
}

export interface WorkerTerms {
  /** The folder of the libraries that jobs load. */
  readonly runtimeRoot: string
  readonly workerPath?: string
  readonly timeoutMs?: number
  /** Whom a cutout is handed to: by default a process of its own. */
  readonly processCutout?: ProcessJob
}

/** A fresh thread for the job, gone before its outcome is told. */
export const createWorkerProcess =
  ({
    runtimeRoot,
    workerPath = BUILT_PIXEL_WORKER,
    timeoutMs = TIME_LIMIT_MS,
    processCutout = createCutoutProcess({ runtimeRoot, timeoutMs }),
  }: WorkerTerms): ProcessJob =>
  async (job, { signal }) => {
    if (job.operation === 'cutout') return processCutout(job, { signal })
    const canceled = () => jobFailure('EDITOR_JOB_CANCELED', '图片处理已取消。')
    if (signal.aborted) throw canceled()
    // Worked out before the thread starts, so that an exception here leaves no worker behind.
    const expected = outputSizeOf(job)
    const worker = new Worker(workerPath, {
      env: {},
      workerData: { runtimeRoot },
      resourceLimits: { maxOldGenerationSizeMb: MAX_HEAP_MB },
    })
    // The promise's callback runs at once and replaces this, so the real clean-up is in place
    // before anything is awaited.
    let stopWaiting = () => {}
    // Failures are resolved, not rejected, so that the steps after the wait run for every outcome.
    const outcome = await new Promise<EditorJobResult | Error>((resolve) => {
      const onAbort = () => resolve(canceled())
      const timer = setTimeout(() => resolve(unfinished('EDITOR_JOB_TIMEOUT')), timeoutMs)
      signal.addEventListener('abort', onAbort)
      stopWaiting = () => {
        clearTimeout(timer)
        signal.removeEventListener('abort', onAbort)
      }
      worker.once('error', () => resolve(unfinished('EDITOR_JOB_PROCESSING_FAILED')))
      // A worker that ends without an answer would otherwise be noticed only at the time limit.
      // After an answer this changes nothing, as the promise is already settled.
      worker.once('exit', () => resolve(unfinished('EDITOR_JOB_PROCESSING_FAILED')))
      worker.once('message', (answer) => resolve(judge(answer, job, expected)))
      // An absent mask is null and cannot be transferred. The buffers move to the worker, so the
      // caller's job holds empty ones from here on.
      const buffers = Object.values<ArrayBuffer | null>(job.inputs).filter((input) => input !== null)
      try {
        worker.postMessage(job, buffers)
      } catch {
        resolve(unfinished('EDITOR_JOB_PROCESSING_FAILED'))
      }
    })
    stopWaiting()
    const isGone = await worker.terminate().then(
      () => true,
      () => false,
    )
    // The job's own failure comes first; a thread that could not be ended is reported only in
    // place of a good result.
    if (outcome instanceof Error) throw outcome
    if (!isGone) throw jobFailure('EDITOR_JOB_TERMINATION_FAILED', '图片处理未能结束。')
    return outcome
  }
