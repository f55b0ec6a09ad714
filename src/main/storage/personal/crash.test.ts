import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, realpathSync, renameSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { beforeAll, describe, expect, it } from 'vitest'
import { bundleVictim } from '#main/platform/files/crash-bundle.ts'
import { choose, finishCreate, type Operation, OPERATIONS } from './crash-operations.ts'
import type { Order } from './crash-victim.ts'
import { getRootAnchorDirectory } from './journal/ledger.ts'
import { getDeleteTombstoneDirectory } from './journal/tombstone-format.ts'
import { findRelocationObstacle } from './relocation/obstacles.ts'
import {
  createTestStorage,
  draftWith,
  namesIn,
  noteOf,
  stopAfter,
  succeeded,
  type TestStorage,
  withoutFlushes,
} from './testing.ts'

let workFolder: string
let victim: string

beforeAll(withoutFlushes)
beforeAll(async () => {
  workFolder = realpathSync.native(mkdtempSync(join(tmpdir(), 'tessary-test-')))
  victim = await bundleVictim(join(import.meta.dirname, 'crash-victim.ts'), workFolder)
  return () => rmSync(workFolder, { recursive: true })
})

function prepare(operation: Operation) {
  const folder = mkdtempSync(join(workFolder, 'storage-'))
  const storage = createTestStorage(folder)
  const canvas = storage.create()
  operation.before?.(storage, canvas)
  return { folder, storage, canvas }
}

/** Answers the steps that the process had done when it died. */
async function runUntilKilled(order: Order): Promise<string[]> {
  // What an environment tells Node to load would be paid for at each of the many starts.
  const child = spawn(process.execPath, [victim, JSON.stringify(order)], { env: {} })
  const [steps, complaints, [status]] = await Promise.all([text(child.stdout), text(child.stderr), once(child, 'exit')])
  expect({ complaints, survived: status === 0 }).toEqual({ complaints: '', survived: false })
  return steps.split('\n').slice(0, -1)
}

/** The next start, with a user who keeps whatever there is to keep. */
async function startAgain(storage: TestStorage): Promise<void> {
  const { lifecycle } = storage
  await lifecycle.readChangedCanvases()
  const open = (wanted: string) =>
    lifecycle.recoverTransactions().filter(({ kind, status }) => kind === wanted && status !== 'recovered')
  expect(lifecycle.recoverTransactions().filter(({ status }) => status === 'blocked-evidence')).toEqual([])
  for (const { recoveryId, canvasId } of open('personal-create')) {
    finishCreate(storage, recoveryId!, lifecycle.getCanvas(canvasId)!)
  }
  if (open('personal-primary-recovery').length > 0) choose(storage, 'restore-verified-backup')
  for (const { status, recoveryId = '', canvasId } of lifecycle.recoverDeleteTransactions()) {
    if (status === 'user-decision-required')
      succeeded(await lifecycle.resolveDeleteTransaction(recoveryId, 'cancel-delete'))
    else succeeded(lifecycle.acknowledgeTransaction({ transactionId: recoveryId, canvasId }))
  }
}

/** The old canvases or the new ones, with nothing left open, and each free to be moved, opened and saved. */
async function expectWhole(storage: TestStorage, operation: Operation, stepsDone: number): Promise<void> {
  await startAgain(storage)
  const canvases = storage.lifecycle.listCanvases()
  const expected = stepsDone >= operation.decidedAt ? operation.next : operation.old
  const shown = canvases.map((canvas) => `${canvas.title}: ${String(noteOf(canvas))}`)
  expect(shown.toSorted()).toEqual(expected.toSorted())
  const recycled = namesIn(storage.bin).map((name) => namesIn(join(storage.bin, name)))
  expect(recycled).toEqual(expected.length === 0 ? [expect.arrayContaining(['.tessary'])] : [])

  expect(storage.openRecords()).toEqual([])
  expect(namesIn(storage.parent).filter((entry) => entry.endsWith('.staging'))).toEqual([])
  expect(namesIn(getDeleteTombstoneDirectory(storage.parent))).toEqual([])
  expect(await findRelocationObstacle(storage.parent)).toBeNull()
  for (const canvas of canvases) {
    expect(namesIn(getRootAnchorDirectory(canvas.rootPath))).toEqual([])
    succeeded(await storage.open(canvas.canvasId))
    succeeded(await storage.saveAsPage(canvas, draftWith('later')))
  }
}

describe.each(Object.entries(OPERATIONS))('%s', (name, operation) => {
  const steps = operation.steps.split(' ')
  const stops = ['none', ...steps].map((step, count) => [count, step] as const)

  it.concurrent.each(stops)('in a process that is killed after step %i (%s)', async (count) => {
    const { folder, canvas } = prepare(operation)
    expect(await runUntilKilled({ operation: name, folder, canvas, allowed: count })).toEqual(steps.slice(0, count))
    await expectWhole(createTestStorage(folder), operation, count)
  })

  // Here the failure is handled, and the same process has to go on with whatever it holds and remembers.
  it.each(stops.slice(1))('on a disk that fails after step %i (%s)', async (count) => {
    const { storage, canvas } = prepare(operation)
    const allowed = count < steps.length ? count : Infinity
    expect(await stopAfter(allowed, () => operation.run(storage, canvas))).toEqual(steps.slice(0, count))
    await expectWhole(storage, operation, count)
  })

  it.each([operation.decidedAt - 1, operation.decidedAt])('cut off after step %i, and moved', async (count) => {
    const { folder, storage, canvas } = prepare(operation)
    await stopAfter(count, () => operation.run(storage, canvas))
    const personalParentPath = join(folder, 'moved')
    renameSync(storage.parent, personalParentPath)
    await expectWhole(createTestStorage(folder, { personalParentPath }), operation, count)
  })
})
