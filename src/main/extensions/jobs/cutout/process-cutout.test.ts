/*
 * Checks how createCutoutProcess ends a job, against real child processes instead of mocks.
 * childThat writes a tiny script and forks it, and the tests hand that child over through spawn,
 * so messages, kills and exits are genuine. The table covers answers, early exit and timeout; the
 * two tests after it cover cancelling and a process that cannot start.
 */
import { fork } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { cleanJob } from '#shared/extensions/editor/clean-job.ts'
import { createCutoutProcess } from './process-cutout.ts'

const job = cleanJob({
  protocol: 'tessary-image-editor-job-v1',
  requestId: 'a',
  revision: 1,
  operation: 'cutout',
  width: 1,
  height: 1,
  parameters: { box: { x: 0, y: 0, width: 1, height: 1 } },
  inputs: { pixels: new ArrayBuffer(4), marks: null },
})
/**
 * Source text that is pasted into the child's script. It agrees with the job in id, revision and
 * size, so a row can spoil one field alone, such as the height.
 */
const answer = "{ ok: true, requestId: 'a', revision: 1, width: 1, height: 1, bytes: new ArrayBuffer(4) }"

function childThat(work: string) {
  const script = join(temporaryFolder(), 'child.cjs')
  writeFileSync(script, `process.once('message', ({ job, runtimeRoot }) => { ${work} })`)
  // Advanced serialization carries the ArrayBuffer across the channel; JSON would turn it into an
  // empty object.
  return fork(script, [], { serialization: 'advanced', stdio: ['ignore', 'ignore', 'ignore', 'ipc'], execArgv: [] })
}

it.each([
  [`process.send(${answer})`, { width: 1, height: 1 }],
  [`process.send({ ...${answer}, height: 2 })`, { code: 'EDITOR_JOB_RESULT_INVALID' }],
  ["process.send({ ok: false, requestId: 'b', revision: 1 })", { code: 'EDITOR_JOB_RESULT_INVALID' }],
  [
    "process.send({ ok: false, requestId: 'a', revision: 1, code: 'EDITOR_JOB_RUNTIME_UNAVAILABLE' })",
    { code: 'EDITOR_JOB_RUNTIME_UNAVAILABLE' },
  ],
  ["process.send({ ok: false, requestId: 'a', revision: 1 })", { code: 'EDITOR_JOB_SEGMENTATION_FAILED' }],
  ['process.exit(0)', { code: 'EDITOR_JOB_PROCESSING_FAILED' }],
  ['setInterval(() => {}, 1000)', { code: 'EDITOR_JOB_TIMEOUT', message: '本地抠图未完成。' }],
])('judges a child that does this: %s', async (work, outcome) => {
  const child = childThat(work)
  // Only the child that hangs gets the short limit, since the others need time to start and
  // answer.
  const timeoutMs = work.startsWith('setInterval') ? 2000 : 30_000
  const run = createCutoutProcess({ runtimeRoot: '', timeoutMs, spawn: () => child })
  // A rejection becomes a plain value here, so one matcher serves results and failures alike.
  const result = await run(job, { signal: new AbortController().signal }).catch((failure: unknown) => failure)
  expect(result).toMatchObject(outcome)
  // The child may have ended by itself or by the kill, so either an exit code or a signal counts.
  expect(child.exitCode ?? child.signalCode).not.toBeNull()
})

it('is cancelled when its process is gone', async () => {
  const child = childThat('')
  const controller = new AbortController()
  // The controller serves as the options because it has a `signal`. The call runs up to its
  // promise without waiting, so the abort below finds its listener in place.
  const running = createCutoutProcess({ runtimeRoot: '', spawn: () => child })(job, controller)
  controller.abort()
  await expect(running).rejects.toMatchObject({ code: 'EDITOR_JOB_CANCELED' })
  expect(child.signalCode).toBe('SIGKILL')
})

it('tells when its process cannot start', async () => {
  // A missing executable raises 'error' without a pid and without an 'exit', so the run has to
  // settle without one.
  const spawn = () => fork('x', [], { execPath: join(temporaryFolder(), 'missing') })
  const running = createCutoutProcess({ runtimeRoot: '', spawn })(job, new AbortController())
  await expect(running).rejects.toMatchObject({ code: 'EDITOR_JOB_RUNTIME_UNAVAILABLE' })
})
