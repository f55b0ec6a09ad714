/*
 * Keeps the list of running moves in memory and tells a page whenever it changes. A mover calls
 * `startProgress`, reports through the handle it gets, polls `isCancelled` and ends with `finish`;
 * each notice carries the complete list, so a page needs no earlier notice to make sense of it.
 * Cancelling merely sets a flag, and the mover has to act on it.
 */
import type { HostPage } from '#desktop/host.ts'
import {
  type MoveKind,
  STORAGE_LOCATION_CHANNELS,
  type StorageChangeReason,
  type StorageMigrationProgress,
} from '#shared/bridge/storage-locations.ts'
import { pushEvent } from '#main/platform/requests/trusted-ipc.ts'

/** A copy reports every piece; the page hears of mere byte counts only this often. */
const BYTE_REPORT_INTERVAL_MS = 100

export type Page = Pick<HostPage, 'isDestroyed' | 'send'>

type ProgressReport = Partial<Pick<StorageMigrationProgress, 'phase' | 'copiedBytes' | 'totalBytes' | 'canCancel'>>

export interface MoveProgress {
  readonly transactionId: string
  readonly isCancelled: () => boolean
  readonly onProgress: (report: ProgressReport) => void
  readonly finish: () => void
}

export type StorageNotices = ReturnType<typeof createStorageNotices>

/** The running moves, and the notice that tells a page to look again. */
export function createStorageNotices(now = Date.now) {
  // Entries are replaced rather than altered, so a list handed out earlier keeps the values it
  // had.
  const activeMigrations = new Map<string, StorageMigrationProgress>()
  const listMoves = () => [...activeMigrations.values()]

  function notify(page: Page, reason: StorageChangeReason): void {
    pushEvent(page, STORAGE_LOCATION_CHANNELS.onStorageChanged, { reason, moves: listMoves() })
  }

  function change(transactionId: string, fields: Partial<StorageMigrationProgress>): void {
    const move = activeMigrations.get(transactionId)
    // A report that arrives after `finish` finds no entry and must not bring the move back.
    if (move) activeMigrations.set(transactionId, { ...move, ...fields })
  }

  function startProgress(page: Page, kind: MoveKind, transactionId: string): MoveProgress {
    // Starts at the time of the first notice, so byte counts in the first 100 ms are held back as
    // well.
    let reportedAt = now()
    activeMigrations.set(transactionId, {
      transactionId,
      kind,
      phase: 'preparing',
      copiedBytes: 0,
      totalBytes: 0,
      canCancel: true,
      cancelRequested: false,
      startedAt: reportedAt,
    })
    notify(page, 'migration-progress')
    return {
      transactionId,
      isCancelled: () => activeMigrations.get(transactionId)?.cancelRequested === true,
      onProgress(report) {
        change(transactionId, report)
        // The count is already stored when this returns early, so the next notice of any kind
        // carries it. With a notice at 1000, byte reports at 1040 and 1099 stay silent and one at
        // 1100 goes out; a report with a phase goes out at once and restarts the interval.
        if (!report.phase && now() - reportedAt < BYTE_REPORT_INTERVAL_MS) return
        reportedAt = now()
        notify(page, 'migration-progress')
      },
      finish() {
        // Deleting first keeps the ended move out of the list sent along, and a second `finish`
        // deletes nothing and stays silent.
        if (activeMigrations.delete(transactionId)) notify(page, 'migration-finished')
      },
    }
  }

  /** False when the move has ended, or is past the point where it could stop. */
  function requestCancel(page: Page, transactionId: string): boolean {
    if (!activeMigrations.get(transactionId)?.canCancel) return false
    // `canCancel` is left as it was, so asking twice answers true twice.
    change(transactionId, { cancelRequested: true })
    notify(page, 'migration-progress')
    return true
  }

  return Object.freeze({ notify, startProgress, requestCancel, listMoves })
}
