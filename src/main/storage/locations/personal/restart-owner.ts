import { randomUUID } from 'node:crypto'
import { dirname, join, resolve } from 'node:path'
import type { Release } from '#shared/kit/disposal.ts'
import { orNull } from '#shared/kit/records.ts'
import { renameAtomicSync } from '#main/platform/files/atomic-publish.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { fsyncDirectory } from '#main/platform/files/scoped-directories.ts'
import { removeExactFile } from '../../personal/journal/durable-json.ts'
import type { MoveRoots } from '../migration/personal-cutover.ts'
import { exists } from '../migration/roots.ts'
import type { Page, StorageNotices } from '../requests/progress.ts'
import type { MovePersonalStorage } from './personal-move.ts'
import { listRetainedCopies, readRestartRecord, writeRestartRecord, writeRetainedRecord } from './restart-record.ts'

export interface RestartOwnerNeeds extends Pick<StorageNotices, 'notify'> {
  readonly markerPath: string
  readonly describeProof: (transactionId: string) => Promise<MoveRoots>
  readonly retireProof: (transactionId: string) => Pick<MoveRoots, 'targetRoot'>
  readonly isAdopted: (transactionId: string, root: string) => boolean
  /** The personal root that this process works in. */
  readonly readBoundRoot: () => string
  readonly persistSource: (root: string) => void
  readonly copyLatest: MovePersonalStorage
}

export type PersonalRestartOwner = ReturnType<typeof createPersonalStorageRestartOwner>

/**
 * The user goes on working in the old place after a move, so the canvases are copied once more at the restart. Only
 * that preparation leaves the settings naming the target: any other end of the application would open a stale copy.
 */
export function createPersonalStorageRestartOwner(needs: RestartOwnerNeeds) {
  const { markerPath, readBoundRoot } = needs
  let preparation: Promise<true> | undefined
  /** Held from the last copy to the end of the process: a save that waited for the copy would stay behind. */
  let releaseSource: Release | undefined

  function pendingTransaction(): string | null {
    const transactionId = readRestartRecord(markerPath)
    if (!transactionId || !needs.isAdopted(transactionId, readBoundRoot())) return transactionId
    removeExactFile(markerPath)
    return null
  }

  /** A record that cannot be read counts as pending. */
  const hasPending = (): boolean => orNull(() => pendingTransaction() !== null) ?? true

  function stayInBoundRoot(): void {
    needs.persistSource(readBoundRoot())
    releaseSource?.()
  }

  /** A copy that waited for the restart until now stays in its place, and the user is told where. */
  function remember(transactionId: string): void {
    const superseded = orNull(pendingTransaction)
    stayInBoundRoot()
    writeRestartRecord(markerPath, transactionId)
    if (!superseded) return
    ignoringFailure(() => writeRetainedRecord(markerPath, superseded, needs.retireProof(superseded).targetRoot))
  }

  function defer(page: Page) {
    if (hasPending()) {
      stayInBoundRoot()
      needs.notify(page, 'personal-restart-deferred')
    }
    return { ok: true, status: 'deferred' } as const
  }

  async function copyAgain(page: Page, superseded: string, targetRoot: string, setAside: string): Promise<void> {
    const result = await needs.copyLatest(page, targetRoot, (release) => (releaseSource = release))
    if (!result.ok) throw new Error(result.error || '最新画布尚未完成迁移。')
    writeRetainedRecord(markerPath, superseded, setAside)
    needs.retireProof(superseded)
    writeRestartRecord(markerPath, result.transactionId)
    needs.notify(page, 'personal-ready-to-restart')
  }

  async function prepare(page: Page): Promise<true> {
    const transactionId = pendingTransaction()
    if (!transactionId) return true
    const { sourceRoot, targetRoot } = await needs.describeProof(transactionId)
    if (resolve(sourceRoot) !== resolve(readBoundRoot())) throw new Error('当前画布位置与迁移记录不一致。')
    const setAside = join(dirname(targetRoot), `.tessary-before-restart-${randomUUID()}`)
    if (exists(setAside)) throw new Error('位置备份已存在。')
    stayInBoundRoot()
    renameAtomicSync(targetRoot, setAside)
    fsyncDirectory(dirname(targetRoot))
    try {
      await copyAgain(page, transactionId, targetRoot, setAside)
      return true
    } catch (error) {
      ignoringFailure(() => !exists(targetRoot) && renameAtomicSync(setAside, targetRoot))
      stayInBoundRoot()
      throw error
    }
  }

  return Object.freeze({
    remember,
    defer,
    hasPending,
    /** Callers during a preparation share its answer. */
    prepareRestart: (page: Page) => (preparation ??= prepare(page).finally(() => (preparation = undefined))),
    readPendingTransaction: () => orNull(pendingTransaction),
    listRetainedCopies: () => listRetainedCopies(markerPath),
  })
}
