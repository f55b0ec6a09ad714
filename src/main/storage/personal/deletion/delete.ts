/*
 * Runs the deletion of a canvas as a transaction that can be picked up after being cut off: a
 * tombstone is written before the recycle bin is called, and the root on disk then decides how it
 * ends. A new delete takes the root's lease, looks for an open tombstone, saves the page's last
 * draft if one was sent, runs the preflight and hands over to the recycling steps. A delete that
 * was left open is settled by a choice addressed to its transaction id. Both paths keep the lease
 * until their outcome is known, and answer errors thrown on the way with a refusal.
 */
import { randomUUID } from 'node:crypto'
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { orNull } from '#shared/kit/records.ts'
import {
  acquireCanonicalObjects,
  DEFAULT_GATE_WAIT_MS,
  type ProjectFileGateLease,
  tryAcquireCanonicalObjects,
} from '#main/platform/files/file-gate.ts'
import { type Answer, busy, demand, type Refusal, refusal } from '../answers.ts'
import { isPresent } from '../journal/durable-json.ts'
import { type DeleteTombstoneReceipt, readUniqueDeleteTombstones, writeDeleteTombstone } from '../journal/tombstones.ts'
import { assertPriorSaveSettled, saveCanvasUnderLease } from '../lifecycle/mutation.ts'
import { expectedDeleteRoot, type PersonalStore } from '../store.ts'
import {
  blockedDeleteEvidence,
  type DeleteAnswer,
  finishDeletedRoot,
  isRootStillThere,
  type RecycleBin,
  recyclePreparedDelete,
  settleDeleteCancellation,
} from './recycle.ts'
import { captureDeleteSnapshot, isSameDeleteTarget } from './snapshot.ts'

export interface DeleteNeeds {
  readonly recycleBin: RecycleBin
  /** Refuses while work still runs on the canvas. */
  readonly runPreflight: (canvas: ManagedCanvasRecord) => Answer<'terminal'> | Promise<Answer<'terminal'>>
}

export interface DeleteOptions {
  readonly confirmed?: boolean
  /** The page's last draft, so that the recycle bin gets what the user saw. */
  readonly flushPayload?: unknown
}

const DELETE_LABEL = 'managed-canvas-delete'
const CHANGED_SINCE = '画布在那次删除之后又有改动，没有继续删除。请先保留画布，需要时再重新删除。'

/** Null when the root is busy. A save that finished during the wait must not be overwritten by an older draft. */
async function acquireManagedCanvasDeleteAdmission(
  store: PersonalStore,
  rootPath: string,
): Promise<ProjectFileGateLease | null> {
  // A lease that is free at once needs no comparison of snapshots, since there was no wait in
  // which the canvas could change.
  const immediate = tryAcquireCanonicalObjects([rootPath], DELETE_LABEL)
  if (immediate) return immediate
  // Unreadable: another delete may be moving it at this moment.
  const before = orNull(() => captureDeleteSnapshot(store, rootPath))
  // Without a readable first snapshot there would be nothing to compare after the wait, so the
  // answer is null without waiting.
  const lease = before && (await acquireCanonicalObjects([rootPath], DEFAULT_GATE_WAIT_MS, DELETE_LABEL))
  if (!before || !lease) return null
  try {
    captureDeleteSnapshot(store, rootPath, before)
    return lease
  } catch (error) {
    // When the check throws, the caller never receives this lease and could not release it in its
    // own `finally`.
    lease.release()
    throw error
  }
}

/**
 * Does more than choose a text: when the root is gone it finishes the delete, which repairs the
 * index and moves the tombstone on. It throws when the root is there but unreadable, or when its
 * delete was already committed.
 */
function describeOpenDelete(store: PersonalStore, tombstone: DeleteTombstoneReceipt): string {
  if (isRootStillThere(store, tombstone)) {
    return tombstone.phase === 'cancel-pending'
      ? '该画布的取消删除仍在确认，请完成同一取消事务。'
      : '该画布已有待处理删除事务，请继续删除或取消。'
  }
  const finished = finishDeletedRoot(store, tombstone)
  return finished.ok ? '该画布已回收，正在等待同一删除事务的持久确认。' : finished.error
}

/**
 * Null means that no tombstone names the canvas. Otherwise the refusal carries the old
 * transaction's id, so that the page resolves that one and no second transaction starts for the
 * same canvas.
 */
function existingDeleteResult(store: PersonalStore, canvasId: string): Refusal | null {
  const tombstone = readUniqueDeleteTombstones(store.personalParentPath).find((each) => each.canvasId === canvasId)
  if (!tombstone) return null
  try {
    return refusal('recovery-required', describeOpenDelete(store, tombstone), tombstone.transactionId)
  } catch (error) {
    return blockedDeleteEvidence(tombstone.transactionId, error)
  }
}

async function commitDelete(store: PersonalStore, needs: DeleteNeeds, rootPath: string): Promise<DeleteAnswer> {
  // The id exists before the tombstone does, so a "blocked-evidence" answer can carry an id for
  // which nothing was written. Resolving such an id answers that the transaction does not exist.
  const transactionId = randomUUID()
  try {
    const before = captureDeleteSnapshot(store, rootPath)
    const preflight = await needs.runPreflight(before.record)
    if (!preflight.ok) return preflight
    // No wait from here to the tombstone: nothing can open or save the canvas in between.
    const snapshot = captureDeleteSnapshot(store, rootPath, before)
    // The check in `deleteCanvas` came before the wait for the preflight, so it is repeated in the
    // same synchronous stretch as the write.
    const existing = existingDeleteResult(store, snapshot.canvasId)
    if (existing) return existing
    const time = store.now()
    const record = { ...snapshot, transactionId, phase: 'prepared', createdAt: time, updatedAt: time } as const
    return await recyclePreparedDelete(store, needs.recycleBin, writeDeleteTombstone(store.personalParentPath, record))
  } catch (error) {
    return blockedDeleteEvidence(transactionId, error)
  }
}

export async function deleteCanvas(
  store: PersonalStore,
  needs: DeleteNeeds,
  canvasId: string,
  { confirmed = false, flushPayload }: DeleteOptions = {},
): Promise<DeleteAnswer> {
  if (!confirmed) return refusal('cancelled', '已取消删除画布。')
  const rootPath = expectedDeleteRoot(store, canvasId)
  if (!rootPath) return refusal('unsafe-path', '画布身份无效。')
  let lease: ProjectFileGateLease | null = null
  try {
    lease = await acquireManagedCanvasDeleteAdmission(store, rootPath)
    if (!lease) return busy()
    assertPriorSaveSettled(store, canvasId)
    // Has to come before the presence check: with an open delete the root may already be gone, and
    // that must lead to its recovery, not to "unsafe-path".
    const existing = existingDeleteResult(store, canvasId)
    if (existing) return existing
    if (!orNull(() => isPresent(rootPath))) return refusal('unsafe-path', '画布不存在或身份无法确认。')
    const { record } = captureDeleteSnapshot(store, rootPath)
    // The folder was found by the requested id, but its marker says which canvas it holds. If the
    // two differ, the draft would be saved into another canvas, which would then be recycled.
    demand(record.canvasId === canvasId, '画布删除根身份不匹配。')
    // Saved before `commitDelete` takes its first snapshot, so the digest in the tombstone is that
    // of the saved draft.
    if (flushPayload !== undefined) saveCanvasUnderLease(store, record, flushPayload)
    // The `await` keeps the lease for the whole move. A bare `return` of the promise would run
    // `finally`, and so release the root, while the recycle bin is still at work.
    return await commitDelete(store, needs, rootPath)
  } catch (error) {
    return blockedDeleteEvidence(undefined, error)
  } finally {
    lease?.release()
  }
}

export function findTombstone(store: PersonalStore, transactionId: string): DeleteTombstoneReceipt | undefined {
  return readUniqueDeleteTombstones(store.personalParentPath).find((each) => each.transactionId === transactionId)
}

/**
 * Expects the caller to hold the lease and to have found the root in place. Snapshot and preflight
 * are repeated, because the canvas may have been opened, saved or set to work since the tombstone
 * was written.
 */
async function continueDelete(store: PersonalStore, needs: DeleteNeeds, tombstone: DeleteTombstoneReceipt) {
  const { rootPath, transactionId } = tombstone
  if (tombstone.phase === 'cancel-pending') {
    return refusal('recovery-required', '取消删除仍在确认，不能再次调用回收站。', transactionId)
  }
  const found = captureDeleteSnapshot(store, rootPath)
  if (!isSameDeleteTarget(tombstone, found)) return refusal('blocked', CHANGED_SINCE, transactionId)
  const preflight = await needs.runPreflight(found.record)
  // Rebuilt with the transaction id, so that the page can still address the open delete after the
  // preflight has refused.
  if (!preflight.ok) return refusal(preflight.status, preflight.error, transactionId)
  return recyclePreparedDelete(store, needs.recycleBin, tombstone)
}

/** The user's choice about a delete that was cut off while the root was still there. */
export async function resolveDeleteTransaction(
  store: PersonalStore,
  needs: DeleteNeeds,
  transactionId: string,
  choice: string,
): ReturnType<typeof settleDeleteCancellation> {
  if (choice !== 'continue-delete' && choice !== 'cancel-delete') return refusal('blocked', '删除恢复选择无效。')
  let lease: ProjectFileGateLease | null = null
  try {
    // This first lookup only yields the root to lock. The tombstone that is acted on is the one
    // read again under the lease.
    const found = findTombstone(store, transactionId)
    if (!found) return refusal('blocked', '删除恢复事务不存在。')
    lease = tryAcquireCanonicalObjects([found.rootPath], 'managed-canvas-transaction')
    if (!lease) return busy(transactionId)
    const tombstone = findTombstone(store, transactionId)
    demand(tombstone, '删除恢复墓碑在操作期间消失。')
    // Comes before the choice: once the root is gone there is nothing to give back, so even
    // "cancel-delete" goes on to finish the delete.
    if (!isRootStillThere(store, tombstone)) return finishDeletedRoot(store, tombstone)
    return choice === 'cancel-delete'
      ? await settleDeleteCancellation(store, needs.recycleBin, tombstone)
      : await continueDelete(store, needs, tombstone)
  } catch (error) {
    return blockedDeleteEvidence(transactionId, error)
  } finally {
    lease?.release()
  }
}
