/*
 * Runs the wait for a cloud task against scripted replies on a fake clock and checks how it ends,
 * how many polls it made and how many seconds passed. The helper watch feeds one reply to each
 * poll, with an Error standing for a failed request. The table covers the endings, a separate case
 * covers a stop during a pause, and the last one covers reading progress from an answer.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import { runtimeTaskProgress } from './task-answers.ts'
import { waitForCloudRuntimeTask, type TaskWatch } from './task-watch.ts'

const RUNNING = { status: 'running' }
const DONE = { status: 'succeeded' }
const refusal = (statusCode: number) => Object.assign(new Error(`HTTP ${statusCode}`), { statusCode })
const unavailable = (times: number) => Array<Error>(times).fill(refusal(503))

// The fake clock also drives Date.now, which both the deadline in the wait and the seconds
// measured here depend on.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** The last reply repeats. Answers how the wait ended, and after how many seconds. */
async function watch(replies: readonly object[], options: Partial<TaskWatch> = {}) {
  const startedAt = Date.now()
  let polls = 0
  function cloudFetch() {
    const reply = replies[polls++] ?? replies.at(-1)
    return reply instanceof Error ? Promise.reject(reply) : Promise.resolve(reply)
  }
  // The options come last, so a case can replace the running initial payload with its own.
  const task = { appId: 'app', cloud: {} as CloudSettings, initialPayload: { taskId: 'task', ...RUNNING }, ...options }
  // A rejection becomes the ending value before the timers run, so it is handled in time and can
  // be compared like a result.
  const ending = waitForCloudRuntimeTask({ cloudFetch, environment: {} }, task).catch((failure: unknown) => failure)
  await vi.runAllTimersAsync()
  return { ending: await ending, polls, seconds: (Date.now() - startedAt) / 1000 }
}

// With the default pause of 12 s, the two runs of five failures make 12 polls, hence 144 s; the
// running answer between them resets the count, which would otherwise end the wait at six. With a
// limit of 30 s the polls fall at 12 and 24 s, and the last pause is cut to 6 s.
it.each<[string, object[], Partial<TaskWatch>, object]>([
  ['a result that came at once', [], { initialPayload: {}, allowSynchronousResult: true }, { polls: 0, ending: {} }],
  [
    'a pending answer without id',
    [],
    { initialPayload: RUNNING, allowSynchronousResult: true },
    { ending: { identityReason: 'missing-task-identity' } },
  ],
  [
    'a replay, whatever its status',
    [DONE],
    { initialPayload: { taskId: 'task', status: 'failed', idempotentReplay: true } },
    { ending: DONE, seconds: 0 },
  ],
  [
    'two runs of five transient failures',
    [...unavailable(5), RUNNING, ...unavailable(5), DONE],
    {},
    { ending: DONE, seconds: 144 },
  ],
  [
    'six transient failures',
    unavailable(6),
    {},
    { polls: 6, ending: { code: 'CLIENT_TASK_WATCH_DETACHED', taskDisposition: 'recoverable' } },
  ],
  ['a server error', [refusal(500)], {}, { polls: 1, ending: { statusCode: 500 } }],
  ['an unknown task', [refusal(404)], {}, { ending: { code: 'TASK_NOT_FOUND', taskDisposition: 'recoverable' } }],
  [
    'a cancelled task',
    [{ status: 'Cancelled' }],
    {},
    { ending: { code: 'TASK_CANCELLED', terminalTaskStatus: 'canceled' } },
  ],
  [
    'the answer of another task',
    [{ task_id: 'other' }],
    {},
    { ending: { identityReason: 'unexpected-task-identity' } },
  ],
  [
    'the watch limit',
    [RUNNING],
    { maxWatchMs: 30_000 },
    { polls: 2, seconds: 30, ending: { code: 'CLIENT_TASK_WATCH_DETACHED' } },
  ],
])('ends after %s', async (_name, replies, options, expected) =>
  expect(await watch(replies, options)).toMatchObject(expected),
)

it('stops in the middle of a pause', async () => {
  const stop = new AbortController()
  // The first poll falls at 12 s, so 13 s lies inside the second pause.
  setTimeout(() => stop.abort(), 13_000)
  expect(await watch([RUNNING], { signal: stop.signal })).toMatchObject({
    polls: 1,
    seconds: 13,
    ending: { recoverable: true },
  })
})

it.each([
  [{ progressMode: 'percent', progressPercent: 37 }, 0.37],
  [{ progressMode: 'stage', progress: 0.5 }, undefined],
  [{ progress: 1.2 }, undefined],
  [{ progress: 0.5, asyncTask: { progressStage: 'queued' } }, undefined],
])('reads the progress of %j', (answer, progress) => expect(runtimeTaskProgress(answer)).toBe(progress))
