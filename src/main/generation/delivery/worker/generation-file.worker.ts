/*
 * Performs one posted job per message and posts its result back; for a callback it posts a
 * question and blocks until the shared block is filled.
 */
import { parentPort } from 'node:worker_threads'
import { codedError } from '#shared/kit/errors.ts'
import { awaitAnswer, CALLBACK_BYTES, type GuardCall, type GuardQuestion, valueOf } from './guard-calls.ts'
import { type JobMessage, performJob } from './job-table.ts'

/**
 * Null on the main thread, where this script must not run.
 */
const port = parentPort
if (!port) throw codedError('GENERATION_FILE_WORKER_REQUIRED')

// Every job blocks, so they run strictly one after another.
port.on('message', (job: JobMessage) => {
  const ask = (question: GuardQuestion): unknown => {
    const shared = new SharedArrayBuffer(CALLBACK_BYTES)
    port.postMessage({ type: 'callback', id: job.id, ...question, shared } satisfies GuardCall)
    return valueOf(awaitAnswer(shared))
  }
  port.postMessage(performJob(job, ask))
})
