/*
 * Drives the deletion of a canvas in a temporary folder and checks the outcome by the answers, the
 * tombstones, the bin and the canvas file. Each test builds its own storage with one canvas, swaps
 * in a recycle bin or a preflight where it needs a fault, and then deletes, cancels or recovers.
 * The order of calls matters: a delete that stays open hands out the recovery id to which the
 * later choices are addressed.
 */
import { renameSync, rmSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { refusal } from '../answers.ts'
import type { LifecycleNeeds } from '../lifecycle/lifecycle.ts'
import { createTestStorage, draftWith, namesIn, noteOf, primaryOf, proveComplete, succeeded } from '../testing.ts'
import type { RecycleBin } from './recycle.ts'

function withCanvas(needs?: Partial<LifecycleNeeds>) {
  const storage = createTestStorage(temporaryFolder(), needs)
  const canvas = storage.create()
  const remove = (flushPayload?: unknown) =>
    storage.lifecycle.deleteCanvas(canvas.canvasId, { confirmed: true, flushPayload })
  return { ...storage, canvas, remove }
}

const failing = async () => Promise.reject(new Error('回收站不可用。'))

it.each<[string, RecycleBin['trashItem'], object]>([
  ['fails', failing, { status: 'user-decision-required', error: '回收站不可用。' }],
  ['claims success and moves nothing', async () => {}, { error: '回收站返回后原画布根仍在，已保留删除墓碑。' }],
  [
    'fails after it has taken the folder',
    (path) => {
      // The root is gone although the call still rejects, so the error text is dropped and the
      // delete finishes as recycled.
      rmSync(path, { recursive: true })
      return failing()
    },
    { status: 'recycled' },
  ],
])('goes by the disk when the recycle bin %s', async (_name, trashItem, expected) => {
  expect(await withCanvas({ recycleBin: { trashItem } }).remove()).toMatchObject(expected)
})

it('keeps a cancelled delete open while a move may still be under way', async () => {
  const { lifecycle, remove, open, canvas } = withCanvas({ recycleBin: { trashItem: failing } })
  const { recoveryId = '' } = await remove()
  // The second delete finds the first one's tombstone, still in phase "prepared", and answers with
  // the same recovery id instead of starting another transaction.
  expect(await remove()).toMatchObject({ recoveryId, error: '该画布已有待处理删除事务，请继续删除或取消。' })
  // This bin has no `proveComplete`, so the cancel is recorded as "cancel-pending" but cannot be
  // settled. From then on continuing is refused too.
  expect(await lifecycle.resolveDeleteTransaction(recoveryId, 'cancel-delete')).toMatchObject({
    error: '回收站操作没有可验证的完成凭据；取消意图与恢复墓碑已保留。',
  })
  expect(await lifecycle.resolveDeleteTransaction(recoveryId, 'continue-delete')).toMatchObject({
    error: '取消删除仍在确认，不能再次调用回收站。',
  })
  expect(await open(canvas.canvasId)).toMatchObject({ status: 'recovery-required', recoveryId })
})

it('gives back a canvas that was worked on after the recycle bin had failed, and deletes no work of later', async () => {
  const recycleBin = { trashItem: failing, proveComplete }
  const { lifecycle, remove, saveAsPage, open, canvas } = withCanvas({ recycleBin })
  const { recoveryId = '' } = await remove()
  // The save gives the canvas file a new digest, which no longer fits the tombstone. That blocks
  // "continue-delete", while "cancel-delete" takes a fresh snapshot and accepts the later content.
  succeeded(await saveAsPage(canvas, draftWith('later')))
  expect(lifecycle.recoverDeleteTransactions()).toMatchObject([{ status: 'user-decision-required' }])
  expect(await lifecycle.resolveDeleteTransaction(recoveryId, 'continue-delete')).toMatchObject({ status: 'blocked' })
  succeeded(await lifecycle.resolveDeleteTransaction(recoveryId, 'cancel-delete'))
  succeeded(await open(canvas.canvasId))
  expect(noteOf(canvas)).toBe('later')
})

it.each<[string, LifecycleNeeds['runPreflight'], string]>([
  ['work is running', () => refusal('running-task', '仍有任务。'), 'running-task'],
  [
    'the canvas changes during the check',
    (canvas) => {
      // Only the file times change. The digest stays the same, so the second snapshot has to
      // notice this by the file's stat identity.
      utimesSync(primaryOf(canvas), 1, 1)
      return { ok: true, status: 'terminal' }
    },
    'blocked-evidence',
  ],
])('deletes nothing when %s', async (_name, runPreflight, status) => {
  const { remove, lifecycle, bin } = withCanvas({ runPreflight })
  expect(await remove()).toMatchObject({ status })
  // Both refusals come before the tombstone is written, so there is nothing in the bin and nothing
  // to recover.
  expect([namesIn(bin), lifecycle.recoverDeleteTransactions()]).toEqual([[], []])
})

it('never writes an older draft over a save that finished while it waited', async () => {
  const { remove, saveAsPage, canvas } = withCanvas()
  // Left unawaited, so that the delete is asked for while the save is still under way.
  const saving = saveAsPage(canvas, draftWith('newer'))
  expect(await remove({ draft: draftWith('older') })).toMatchObject({ ok: false })
  succeeded(await saving)
  expect(noteOf(canvas)).toBe('newer')
})

it('recycles the last draft, and does not recycle again a folder that came back', async () => {
  const { remove, lifecycle, bin, canvas } = withCanvas()
  const { recoveryId } = succeeded(await remove({ draft: draftWith('last') }))
  // The refused acknowledgement has to leave the tombstone in place, because the recovery below
  // still reports on it.
  const acknowledged = lifecycle.acknowledgeTransaction({ transactionId: recoveryId, canvasId: 'another' })
  expect(acknowledged).toMatchObject({ error: '删除确认身份不匹配。' })
  renameSync(join(bin, canvas.canvasId), canvas.rootPath)
  expect(lifecycle.recoverDeleteTransactions()).toMatchObject([{ error: '已提交删除事务的原画布根重新出现。' }])
  expect(noteOf(canvas)).toBe('last')
})
