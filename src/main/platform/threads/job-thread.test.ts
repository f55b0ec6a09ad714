/*
 * Runs a job thread against a real worker written to a temporary folder, and checks that it is
 * reused, ended by a job's time limit and then replaced.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { pause } from '#shared/kit/waiting.ts'
import { temporaryFolder } from '../files/testing.ts'
import { createJobThread } from './job-thread.ts'

/** Answers its thread's number, or counts for ever where nobody waits for an answer. */
const PROGRAM = `
import { parentPort, threadId } from 'node:worker_threads'
parentPort.on('message', ({ id, counter }) => {
  if (!counter) return parentPort.postMessage({ id, threadId })
  for (const cells = new Int32Array(counter); ; ) Atomics.add(cells, 0, 1)
})`

it('fails the jobs of a late thread once it has stopped working, and starts another', async () => {
  const workerPath = join(temporaryFolder(), 'worker.mjs')
  writeFileSync(workerPath, PROGRAM)
  const thread = createJobThread<{ id: number; threadId: number }>({ workerPath, endFailure: () => new Error('ended') })
  onTestFinished(thread.stop)
  const send = (request: object, timeoutMs?: number) =>
    thread.run<number>({ request, timeoutMs, receive: ({ threadId }, job) => job.resolve(threadId) })
  const first = await send({})
  expect(await send({})).toBe(first)
  const counter = new SharedArrayBuffer(4)
  // The first job never returns to the worker's event loop, so the second stays unanswered. It has
  // no limit of its own, yet fails too when the 300 ms run out and the thread ends.
  const outcomes = await Promise.allSettled([send({ counter }, 300), send({})])
  const count = new Int32Array(counter)[0]
  expect(outcomes).toMatchObject([{ reason: { message: 'ended' } }, { reason: { message: 'ended' } }])
  expect(count).toBeGreaterThan(0)
  await pause(20)
  // An unchanged count after the pause shows that the thread had already stopped when its jobs
  // failed.
  expect(new Int32Array(counter)[0]).toBe(count)
  expect(await send({})).not.toBe(first)
})
