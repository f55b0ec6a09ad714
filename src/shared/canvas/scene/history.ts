/*
 * Keeps the edits that can be undone as a list of frozen entries with a cursor: the entries before
 * the cursor are done, those from it on wait for redo. A receipt enters through `record`, which
 * drops the redo tail, and `findBegunStep` names the entry that a further edit of the same step
 * may replace. A step back or forward takes two calls, a peek and then a commit with the peeked
 * entry's transaction id, so a step that fails between them leaves the cursor where it was.
 * Nothing here applies a command.
 */
import { finiteOr } from '#shared/kit/values.ts'
import type { HistorySnapshot, SceneCommand, SceneSnapshot, TransactionReceipt, TransactionSource } from './types.ts'

export const HISTORY_LIMIT = 100

export type HistoryDirection = 'undo' | 'redo'

/** What a history step needs beyond its commands: the order of restored items and their draft records. */
export interface HistoryProjection {
  readonly prepare: (
    direction: HistoryDirection,
    source: SceneSnapshot,
    target: SceneSnapshot,
  ) => { readonly snapshot: SceneSnapshot; readonly commit: () => void; readonly rollback: () => void }
}

export interface HistoryEntry {
  readonly baseRevision: number
  readonly projection?: HistoryProjection
  readonly changedIds: readonly string[]
  readonly executionKey?: string
  readonly forwardCommands: readonly SceneCommand[]
  readonly inverseCommands: readonly SceneCommand[]
  readonly nextRevision: number
  readonly source: TransactionSource
  readonly step?: string
  readonly transactionId: string
}

/** Only a list with a cursor: its owner applies the peeked entry and then commits the move. */
export interface SceneHistory {
  /** The new entry takes the place of the one that it `continues`. */
  readonly record: (
    receipt: TransactionReceipt,
    projection?: HistoryProjection | null,
    continues?: HistoryEntry | null,
  ) => boolean
  /** The entry that the edit goes on with: of the same step, and nothing later has changed the same items. */
  readonly findBegunStep: (receipt: TransactionReceipt) => HistoryEntry | null
  readonly canUndo: () => boolean
  readonly canRedo: () => boolean
  readonly peekUndo: () => HistoryEntry | null
  readonly peekRedo: () => HistoryEntry | null
  readonly commitUndo: (transactionId: string) => boolean
  readonly commitRedo: (transactionId: string) => boolean
  readonly getSnapshot: () => HistorySnapshot
  readonly clear: () => void
}

/**
 * The ids are copied and frozen, while the command lists are held as the receipt has them.
 * Optional fields are left out rather than set to undefined.
 */
function createHistoryEntry(receipt: TransactionReceipt, projection?: HistoryProjection | null): HistoryEntry {
  return Object.freeze({
    baseRevision: receipt.baseRevision,
    ...(projection && { projection }),
    changedIds: Object.freeze([...receipt.changedIds]),
    ...(receipt.executionKey !== undefined && { executionKey: receipt.executionKey }),
    forwardCommands: receipt.commands,
    inverseCommands: receipt.inverseCommands,
    nextRevision: receipt.nextRevision,
    source: receipt.source,
    ...(receipt.step !== undefined && { step: receipt.step }),
    transactionId: receipt.transactionId,
  })
}

export function createSceneHistory({ limit }: { readonly limit?: number } = {}): SceneHistory {
  // At least 1, because `slice(-0)` would keep the whole list instead of trimming it. A limit of
  // 2.7 becomes 2, and 0 becomes 1.
  const capacity = Math.max(1, Math.trunc(finiteOr(limit, HISTORY_LIMIT)))
  let entries: readonly HistoryEntry[] = []
  // Runs from 0 to `entries.length`. With three entries and a cursor of 2, undo peeks at index 1
  // and redo at index 2.
  let cursor = 0

  const canUndo = () => cursor > 0
  const canRedo = () => cursor < entries.length
  const peekUndo = () => entries[cursor - 1] ?? null
  const peekRedo = () => entries[cursor] ?? null

  function move(entry: HistoryEntry | null, transactionId: string, by: number): boolean {
    // The id must still be that of the entry next in line; a late or repeated commit moves
    // nothing.
    if (!entry || entry.transactionId !== transactionId) return false
    cursor += by
    return true
  }

  return Object.freeze<SceneHistory>({
    record(receipt, projection, continues) {
      const hasEntry = receipt.historyEntryRequired && receipt.inverseCommands.length > 0
      // An edit without an entry leaves even the redo tail alone, unless it continues a step: then
      // the begun entry must go, as there is nothing left of it to undo.
      if (!hasEntry && !continues) return false
      // Compared by identity, so `continues` has to be the very object that `findBegunStep`
      // answered.
      const earlier = entries.slice(0, cursor).filter((entry) => entry !== continues)
      entries = hasEntry ? [...earlier, createHistoryEntry(receipt, projection)].slice(-capacity) : earlier
      cursor = entries.length
      return hasEntry
    },
    findBegunStep({ step, changedIds }) {
      const index = step === undefined ? -1 : entries.slice(0, cursor).findLastIndex((entry) => entry.step === step)
      if (index < 0) return null
      // A joined entry is recorded at the end of the list, past the later ones. If one of those
      // shares an id with either edit, undo would run out of order, so the step is not continued.
      const ids = new Set([...entries[index]!.changedIds, ...changedIds])
      const later = entries.slice(index + 1, cursor)
      return later.some((entry) => entry.changedIds.some((id) => ids.has(id))) ? null : entries[index]!
    },
    canUndo,
    canRedo,
    peekUndo,
    peekRedo,
    commitUndo: (transactionId) => move(peekUndo(), transactionId, -1),
    commitRedo: (transactionId) => move(peekRedo(), transactionId, 1),
    getSnapshot: () =>
      Object.freeze({
        canRedo: canRedo(),
        canUndo: canUndo(),
        cursor,
        size: entries.length,
        transactionIds: Object.freeze(entries.map((entry) => entry.transactionId)),
      }),
    clear() {
      entries = []
      cursor = 0
    },
  })
}
