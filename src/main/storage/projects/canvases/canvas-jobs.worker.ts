/*
 * Performs each posted storage job and answers under the request's id with its value or its
 * failure, moving the byte arrays among the value's direct members instead of copying them.
 */
import { parentPort } from 'node:worker_threads'
import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import { asRecord } from '#shared/kit/values.ts'
import { buffersAmong, type JobAnswer, type JobRequest, performJob } from './canvas-jobs.ts'

function answer({ id, name, args }: JobRequest): JobAnswer {
  try {
    return { id, value: performJob(name, args) }
  } catch (error) {
    // Only the message and code cross back; the receiver builds a new error from them.
    return { id, failure: { message: errorMessage(error), code: errorCode(error) } }
  }
}

parentPort?.on('message', (request: JobRequest) => {
  const result = answer(request)
  parentPort?.postMessage(result, buffersAmong(Object.values(asRecord(result.value))))
})
