/*
 * Runs `createWorkerProcess` against real threads whose scripts are written for each case, and
 * checks the result or the failure code that comes out. The cases cover good and wrong answers,
 * reported codes, an early exit, a thrown error and silence. One more test makes sure that a
 * cancelled job ends before any thread begins.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { cleanJob } from '#shared/extensions/editor/clean-job.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { createWorkerProcess } from './process-in-worker.ts'

/**
 * Built anew for each test, because a run detaches the buffers of the job it is given.
 */
const job = () =>
  cleanJob({
    protocol: 'tessary-image-editor-job-v1',
    requestId: 'a',
    revision: 1,
    operation: 'mask',
    width: 1,
    height: 1,
    parameters: { inverted: false },
    inputs: { pixels: new ArrayBuffer(4), mask: new ArrayBuffer(1) },
  })
/**
 * Source text, not a value: it is pasted into the worker's script. Four bytes are what one pixel
 * needs.
 */
const answer = "{ ok: true, requestId: 'a', revision: 1, width: 1, height: 1, bytes: new ArrayBuffer(4) }"

/** What a worker does with its job, and the outcome. */
it.each([
  [`port.postMessage(${answer})`, { width: 1, height: 1 }],
  [`port.postMessage({ ...${answer}, width: 2 })`, { code: 'EDITOR_JOB_RESULT_INVALID' }],
  [`port.postMessage({ ...${answer}, revision: 2 })`, { code: 'EDITOR_JOB_RESULT_INVALID' }],
  [
    "port.postMessage({ ok: false, requestId: 'a', revision: 1, code: 'EDITOR_JOB_NO_DONOR' })",
    { code: 'EDITOR_JOB_NO_DONOR' },
  ],
  ["port.postMessage({ ok: false, requestId: 'a', revision: 1, code: 'E' })", { code: 'EDITOR_JOB_PROCESSING_FAILED' }],
  ['process.exit(0)', { code: 'EDITOR_JOB_PROCESSING_FAILED' }],
  ["throw new Error('x')", { code: 'EDITOR_JOB_PROCESSING_FAILED' }],
  ['setInterval(() => {}, 1000)', { code: 'EDITOR_JOB_TIMEOUT' }],
])('judges a worker that does this: %s', async (work, outcome) => {
  const workerPath = join(temporaryFolder(), 'worker.cjs')
  const prelude = "const port = require('node:worker_threads').parentPort"
  writeFileSync(workerPath, `${prelude}\nport.once('message', () => { ${work} })`)
  // Only the worker that stays silent gets the short limit; the others have time enough that a
  // slow start is not taken for a timeout.
  const run = createWorkerProcess({
    runtimeRoot: '',
    workerPath,
    timeoutMs: work.startsWith('setInterval') ? 300 : 20_000,
  })
  const given = job()
  // A failure becomes an ordinary value here, so one comparison serves both outcomes.
  const result = await run(given, { signal: new AbortController().signal }).catch((failure: unknown) => failure)
  expect(result).toMatchObject(outcome)
  // The buffers were given away, not copied.
  expect(given.inputs.pixels.byteLength).toBe(0)
})

it('starts no worker for a job that is cancelled already', async () => {
  // The script does not exist, so trying to run it would end in a code other than the expected
  // one.
  const run = createWorkerProcess({ runtimeRoot: '', workerPath: '/nowhere.js' })
  await expect(run(job(), { signal: AbortSignal.abort() })).rejects.toMatchObject({ code: 'EDITOR_JOB_CANCELED' })
})
