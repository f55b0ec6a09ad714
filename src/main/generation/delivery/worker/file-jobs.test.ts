/*
 * Exercises the file jobs against a real worker thread, built once with Vite into a temporary
 * folder that is removed at the end. Each test starts its own jobs object over its own project
 * folder, and the jobs are disposed when that test finishes. Most tests go through a staging read
 * with a guard, because that is the shortest way to make the worker stop and ask the main thread.
 * The limits under test are the time an observation lives, the number of waiting jobs and the size
 * of an answer.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'vite'
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { putFile, testCanvas } from '#main/storage/projects/testing.ts'
import { createGenerationFileJobs } from './file-jobs.ts'
import { createResultStaging, stagingCalls } from './file-store.ts'

const UNCONFIRMED = { code: 'GENERATION_FILE_TRANSACTION_UNCONFIRMED' }
const outDir = mkdtempSync(join(tmpdir(), 'tessary-worker-'))

beforeAll(async () => {
  // A thread needs a built script, so the TypeScript worker is bundled first, under the fixed name
  // that `startThread` looks for.
  const ssr = fileURLToPath(new URL('generation-file.worker.ts', import.meta.url))
  const rolldownOptions = { output: { entryFileNames: 'worker.mjs' } }
  await build({ configFile: false, logLevel: 'silent', build: { ssr, outDir, rolldownOptions } })
})
afterAll(() => rmSync(outDir, { recursive: true }))

function startThread() {
  const jobs = createGenerationFileJobs({ workerPath: join(outDir, 'worker.mjs') })
  onTestFinished(jobs.dispose)
  const rootPath = temporaryFolder()
  const filePath = join(rootPath, 'a.kelpflow.json')
  putFile(filePath, testCanvas('a'))
  putFile(join(rootPath, '.tessary', 'project.json'), {})
  const request = { projectFolderPath: rootPath }
  const place = { rootPath, storageKind: 'project', workflowFileName: 'a.kelpflow.json' } as const
  // One such job asks its guard twice, before and after the read, and yields an empty list on a
  // fresh folder.
  const guarded = (guard: () => unknown) => stagingCalls(jobs, request, { guard })('readPendingEntries')
  return { jobs, request, place, filePath, guarded }
}

it('stages bytes and leaves the caller its own', async () => {
  const { jobs, request } = startThread()
  const bytes = Buffer.alloc(9_000_000, 'abc')
  const { stagingPath } = await createResultStaging(jobs).stageGeneratedImage(request, bytes, 'MP4')
  // Had the caller's own buffer been transferred, it would be empty by now and the comparison
  // would fail.
  expect([readFileSync(stagingPath).equals(bytes), stagingPath.slice(-4)]).toEqual([true, '.mp4'])
})

it('lends an observation to one callback, and voids it when the file is replaced meanwhile', async () => {
  const { jobs, place, filePath } = startThread()
  const handle = await jobs.observe(place, () => jobs.scope.openWorkflow(filePath))
  expect(handle?.payload).toEqual(testCanvas('a'))
  // The payload stays readable after the callback, but `verify` throws as soon as the observation
  // has ended.
  expect(handle?.verify).toThrow('GENERATION_FILE_OBSERVATION_EXPIRED')
  const replacing = jobs.observe(place, () => putFile(filePath, testCanvas('a', { changed: true })))
  await expect(replacing).rejects.toMatchObject({ code: 'GENERATION_EXECUTION_STORAGE_CHANGED' })
  await expect(jobs.observe(place, async () => undefined)).rejects.toThrow('GENERATION_FILE_OBSERVATION_ASYNC')
})

it('refuses a guard that waits, a job from inside a guard, and the 65th job', async () => {
  const { guarded } = startThread()
  await expect(guarded(async () => true)).rejects.toThrow('GENERATION_FILE_GUARD_ASYNC')
  let nested: Promise<unknown> | undefined
  // `void` hides the promise, which would otherwise be refused as a waiting guard, and `??=` keeps
  // the second guard call from starting another job.
  await guarded(() => void (nested ??= guarded(() => true).catch((error: unknown) => error)))
  expect(await nested).toMatchObject(UNCONFIRMED)
  // All 65 start in one turn, so indexes 0 to 63 fill the queue and index 64 is refused.
  const outcomes = await Promise.allSettled(Array.from({ length: 65 }, () => guarded(() => true)))
  expect(outcomes.findIndex(({ status }) => status === 'rejected')).toBe(64)
})

it('ends the thread with all its jobs over an answer that does not fit, and starts a new one', async () => {
  const { guarded } = startThread()
  // The JSON around the text takes 22 bytes, so a size of 65,528 means 65,506 letters: exactly the
  // block of 65,536 less its 8-byte header.
  const answerOfSize = (size: number) => () => 'x'.repeat(size - '{"ok":true,"value":""}'.length)
  expect(await guarded(answerOfSize(65_528))).toEqual([])
  const outcomes = await Promise.allSettled([guarded(answerOfSize(65_529)), guarded(() => true)])
  expect(outcomes).toMatchObject([{ reason: UNCONFIRMED }, { reason: UNCONFIRMED }])
  expect(await guarded(() => true)).toEqual([])
})
