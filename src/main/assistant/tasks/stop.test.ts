/*
 * Exercises the keyed stop jobs, the stop with a deadline and the supervisor of legacy runs.
 * Promises that the tests settle by hand decide when work ends, and a counter of open storage
 * handles shows whether each handle was given back.
 */
import { expect, test } from 'vitest'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { defer } from '#shared/kit/waiting.ts'
import { SCOPE } from '../loop/run-methods/testing.ts'
import { createLegacyStopSupervisor, type ForegroundOutcome, type ForegroundRun } from './legacy-stop-supervisor.ts'
import { withHarnessStopReadback } from './stop-readback.ts'
import type { RunStorageOwner } from '../store/router-types.ts'
import { createHarnessStopWork } from './stop-work.ts'

function anOwner() {
  // Taking or retaining adds one and releasing subtracts one, so zero at the end means that as
  // many handles were released as taken.
  const handles = { open: 0 }
  const take = (): RunStorageOwner => {
    handles.open += 1
    return { run: async (operation) => operation(), retain: take, release: () => void (handles.open -= 1) }
  }
  return { handles, take }
}

test('a key has one job, which owns its storage until it ends', async () => {
  const { handles, take } = anOwner()
  const work = createHarnessStopWork()
  const end = defer()
  const job = work.ensure('run', take, () => end.promise)
  // No await has happened yet: the handle must be taken within the call to ensure itself.
  expect(handles.open).toBe(1)
  expect(work.ensure('run', take, () => end.promise)).toBe(job)
  end.resolve()
  await job
  // By the time the job settles, its handle is released and its key is free, so the next ensure
  // starts new work.
  expect([handles.open, work.has('run')]).toEqual([0, false])
  await expect(work.ensure('run', take, () => Promise.reject(new Error('broken')))).rejects.toThrow('broken')
  expect(handles.open).toBe(0)
})

test('a stop that nobody confirms in time stays open for a recovery', async () => {
  const uncertain = { handled: true, result: { ok: false, recoveryRequired: true } }
  const untilAborted = (signal: AbortSignal) =>
    new Promise((_, reject) => signal.addEventListener('abort', () => reject(new Error('late'))))
  // The deadline of 1 ms fires the signal, the operation rejects with 'late', and the caller gets
  // an answer instead of that error.
  expect(await withHarnessStopReadback(untilAborted, 1)).toMatchObject(uncertain)
  expect(await withHarnessStopReadback(() => 'stopped')).toBe('stopped')
  // One above the largest deadline allowed, and refused although the operation would return at
  // once.
  await expect(withHarnessStopReadback(() => 1, 30_001)).rejects.toThrow('HARNESS_STOP_DEADLINE_INVALID')
})

test.each([
  [true, 1],
  [false, 0],
])('a cloud run whose stop is asked for (%s) is followed up %d times', async (isStopped, times) => {
  const { handles, take } = anOwner()
  const recovered: string[] = []
  const active = new Map<string, ForegroundRun>()
  const followed = defer()
  const supervisor = createLegacyStopSupervisor({
    active,
    recoveries: new Map(),
    runtimeStore: { captureRunStorageOwner: take, runStore: { getRun: async () => ({ stopIntent: {} }) as never } },
    readState: async () => ({ cancelIntent: { state: 'requested' } }),
    recover: async ({ trigger }) => recovered.push(trigger),
    settleUnconfirmed: async () => undefined,
  })
  const end = defer<ForegroundOutcome>()
  const run = supervisor.run(SCOPE, { onProgress: () => followed.resolve() }, () => end.promise)
  expect(supervisor.run(SCOPE, {}, () => end.promise)).toBe(run)
  if (isStopped) supervisor.markStop(SCOPE)
  end.resolve({})
  await run
  expect(active.has(scopeDigest(SCOPE))).toBe(false)
  // Only a stopped run reports progress; waiting for it in the other case would hang.
  if (isStopped) await followed.promise
  // One more turn of the event loop lets the handle be released and an unwanted follow-up show
  // itself before the counts are compared.
  await new Promise(setImmediate)
  expect([recovered.length, handles.open]).toEqual([times, 0])
})
