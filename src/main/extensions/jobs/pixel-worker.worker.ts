/*
 * Computes a single job in a thread of its own and posts the result or an error code, with the
 * request id and revision that tell the receiver which job it belongs to.
 */
import { parentPort, workerData } from 'node:worker_threads'
import type { CleanedEditorJob } from '#shared/extensions/editor/jobs.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { arrayBufferOf } from '#shared/extensions/byte-buffers.ts'
import { computeJob } from './pixel-operations.ts'

async function answer(job: CleanedEditorJob): Promise<void> {
  const { requestId, revision } = job
  try {
    const { width, height, data } = await computeJob(job, workerData.runtimeRoot)
    const bytes = arrayBufferOf(data)
    // The buffer is moved, not copied, and is detached here afterwards.
    parentPort!.postMessage({ ok: true, requestId, revision, width, height, bytes }, [bytes])
  } catch (failure) {
    parentPort!.postMessage({ ok: false, requestId, revision, code: errorCode(failure) })
  }
}

// One job for each worker: it is ended after its answer.
parentPort!.once('message', (job: CleanedEditorJob) => void answer(job))
