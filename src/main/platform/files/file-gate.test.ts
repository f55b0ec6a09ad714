/*
 * Exercises the file gate on real temporary folders, since the gate tells objects apart by
 * resolved path and by device and inode. The cases cover conflicts between nested paths, hand-over
 * on release, a swapped folder, the limits on waiting, and the courtesy shown to brief store
 * calls. Holdings and waiters are shared by the whole module, so a lease left behind by one case
 * would show up in the next.
 */
import { mkdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { temporaryFolder } from './testing.ts'
import {
  acquireCanonicalObjects,
  behindStoreCalls,
  heldCanonicalOperations,
  runExclusiveProjectFileOperation,
  tryAcquireCanonicalObjects,
} from './file-gate.ts'

/**
 * The release is registered at once, so a failed expectation cannot leave the folder held. Cases
 * may also release the lease themselves, because a second release does nothing.
 */
function heldProject(label?: string) {
  const base = temporaryFolder()
  const root = join(base, 'Film')
  mkdirSync(root)
  const lease = tryAcquireCanonicalObjects([root], label)!
  onTestFinished(lease.release)
  return { base, root, lease }
}

it('refuses the held folder, what lies in it and what holds it, but not its neighbour', () => {
  const { base, root } = heldProject('managed-canvas-save')
  for (const path of [root, join(root, '.tessary/backups'), base]) expect(tryAcquireCanonicalObjects([path])).toBeNull()
  expect(tryAcquireCanonicalObjects([`${root}-2`, root])).toBeNull()
  // The refused pair above left nothing held, so the neighbour is still free. Its label contains a
  // space, fails the label pattern and is recorded as 'unlabeled'.
  const neighbour = tryAcquireCanonicalObjects([`${root}-2`], 'no blanks')
  expect(heldCanonicalOperations().map(({ label }) => label)).toEqual(['managed-canvas-save', 'unlabeled'])
  neighbour?.release()
})

it('hands over on release, also after a failure, and a second release frees nothing', async () => {
  const { root, lease } = heldProject()
  const failing = runExclusiveProjectFileOperation(root, () => Promise.reject(new Error('disk')), { wait: true })
  const waiting = acquireCanonicalObjects([root])
  lease.release()
  await expect(failing).rejects.toThrow('disk')
  const next = await waiting
  lease.release()
  expect(tryAcquireCanonicalObjects([root])).toBeNull()
  next?.release()
})

it('never starts a waiter on a folder that took the place of its own', async () => {
  const { root, lease } = heldProject()
  const waiting = acquireCanonicalObjects([root])
  // Renaming keeps the old folder's inode in use, so the new folder at the same path must get
  // another identity.
  renameSync(root, `${root}-aside`)
  mkdirSync(root)
  lease.release()
  await expect(waiting).rejects.toMatchObject({ code: 'STORAGE_OWNER_CHANGED' })
})

it('lets 1,024 requests wait until their time is up; the lease itself never expires', async () => {
  vi.useFakeTimers()
  const { root } = heldProject()
  const waiting = Array.from({ length: 1_024 }, () => acquireCanonicalObjects([root]))
  // Request 1,025 is answered null at once and sets no timer, hence the count of 1,024 below.
  expect(await acquireCanonicalObjects([root])).toBeNull()
  expect(vi.getTimerCount()).toBe(1_024)
  vi.advanceTimersByTime(2_000)
  expect(new Set(await Promise.all(waiting))).toEqual(new Set([null]))
  expect(tryAcquireCanonicalObjects([root])).toBeNull()
})

it('makes those who only try wait for the assistant’s store calls, and for nobody else', async () => {
  const { root, lease } = heldProject('assistant.runStore.getRun')
  const isDone = vi.fn<() => string>(() => 'done')
  const trying = runExclusiveProjectFileOperation(root, isDone)
  // Release wakes waiters in the order they were added. `trying` only gets its promise resolved,
  // while this one takes its lease within the wake, so `trying` looks again, finds another
  // assistant label and keeps waiting.
  const next = acquireCanonicalObjects([join(root, '.tessary')], 2_000, 'assistant.threadStore.getThread')
  expect(isDone).not.toHaveBeenCalled()
  lease.release()
  const second = (await next)!
  expect(isDone).not.toHaveBeenCalled()
  second.release()
  expect(await trying).toEqual({ acquired: true, value: 'done' })
  const third = tryAcquireCanonicalObjects([root], 'owned-runtime-bind')!
  const blocking = behindStoreCalls([root], () => tryAcquireCanonicalObjects([root]))
  third.release()
  const taken = await blocking
  expect(taken).not.toBeNull()
  taken?.release()

  // A label outside the brief ones gets no patience: the attempt is refused without waiting.
  const saving = heldProject('managed-canvas-save')
  expect(await runExclusiveProjectFileOperation(saving.root, isDone)).toEqual({ acquired: false })
})
