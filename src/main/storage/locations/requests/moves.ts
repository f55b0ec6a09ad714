/*
 * Carries out requests to move a storage location and the restart that puts a move into effect. A
 * request is sorted by kind: assistant records go to their own runtime, a cache gets a new folder
 * without its content, and personal canvases are copied. After a personal copy the restart owner
 * remembers the transaction and sets the stored root back to the one in use. At the restart the
 * same owner copies once more through the same move function, and only then may the application
 * close.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync, rmdirSync } from 'node:fs'
import { dirname } from 'node:path'
import type { Result } from '#shared/bridge/channel.ts'
import { LOCATION_KINDS, type MoveAnswer } from '#shared/bridge/storage-locations.ts'
import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import { asRecord, asText, isOneOf, isRecord } from '#shared/kit/values.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import { cacheBusinessOf } from '../cache-folder.ts'
import type { StorageSelection } from '../../personal/path-authority.ts'
import { createPersonalStorageMigration, MOVE_FAILED } from '../personal/personal-move.ts'
import { createPersonalStorageRestartOwner } from '../personal/restart-owner.ts'
import { isFirstChoice, pendingReasonFor, rootInForce, type StorageRequestNeeds, storedStorage } from './needs.ts'
import type { Page } from './progress.ts'
import { safeError } from './selection.ts'

const blocked = (error: string) => ({ ok: false, status: 'blocked', error }) as const

async function moveAssistantRecords(needs: StorageRequestNeeds, event: PageEvent, scope: unknown): Promise<MoveAnswer> {
  const refusal = blocked('当前助手记录无法安全迁移，请先结束正在运行的任务后重试。')
  const { startProgress, notify } = needs.locations.notices
  const progress = startProgress(event.sender, 'assistant', randomUUID())
  try {
    // A missing runtime or a scope that is not a record gets the same refusal as a failed
    // migration, and the `finally` still ends the progress.
    if (!needs.assistantRuntime || !isRecord(scope)) return refusal
    const result = await needs.assistantRuntime().migrateLegacyCanvas(event, scope, progress)
    notify(event.sender, 'assistant-migrated')
    return result
  } catch {
    return refusal
  } finally {
    progress.finish()
  }
}

async function moveCache(needs: StorageRequestNeeds, page: Page, targetRoot: string): Promise<MoveAnswer> {
  const { migration, notices, startup } = needs.locations
  // Kept for the rollback below, which must restore all three values as they were before this
  // move.
  const { cacheRoot, cacheRootConfirmed, pendingRestartReason } = storedStorage(needs)
  let transactionId: string | undefined
  // Not recursive and outside the `try`: an existing folder throws before any setting changes, so
  // the cleanup below can only meet a folder that this call made.
  mkdirSync(targetRoot)
  try {
    const businessSnapshot = cacheBusinessOf(targetRoot)
    transactionId = migration.beginCacheCutover({
      sourceRoot: startup.cacheRoot,
      targetRoot,
      businessSnapshot,
    }).transactionId
    // The settings name the new cache before the cutover is confirmed, so a failed confirmation
    // has to undo this write too.
    needs.settings.persistStorage({
      cacheRoot: targetRoot,
      cacheRootConfirmed: true,
      pendingRestartReason: pendingReasonFor(needs, 'cache'),
    })
    await migration.confirmCutoverSwitch(transactionId)
  } catch (error) {
    needs.settings.persistStorage({ cacheRoot, cacheRootConfirmed, pendingRestartReason })
    // Once a transaction exists, the runtime has to abandon it. Before that there is only the new
    // folder, and `rmdirSync` refuses to remove one that has content. A failure here must not hide
    // the first error.
    ignoringFailure(() => (transactionId ? migration.abandonCutover(transactionId) : rmdirSync(targetRoot)))
    throw error
  }
  notices.notify(page, 'cache-restart-required')
  // Both counts are zero because no cache content is copied to the new folder.
  return { ok: true, status: 'restart-required', transactionId, copiedBytes: 0, totalBytes: 0 }
}

/** The checks of a restart speak to the user; faults with a code do not. */
function restartRefusal(error: unknown): string {
  const fallback = '迁移到新位置的副本无法确认，没有重启。请在“存储”中重新选择位置。'
  return errorCode(error) ? fallback : errorMessage(error, fallback)
}

/** Starting a move, and the restart that makes it take effect. */
export function createStorageMoves(needs: StorageRequestNeeds) {
  const { closeSave, locations, personal, settings } = needs
  const { migration, notices } = locations
  // A function and not a value, so each move and each restart check sees the root in force at that
  // moment.
  const readBoundRoot = () => rootInForce(needs, 'personal')
  const personalRootAt = (personalCanvasRoot: string) => ({ personalCanvasRoot, personalCanvasRootConfirmed: true })
  const persistSource = (root: string) => void settings.persistStorage(personalRootAt(root))

  const movePersonal = createPersonalStorageMigration({
    ...notices,
    readSourceRoot: readBoundRoot,
    lifecycle: personal.managedCanvasLifecycle,
    migrationRuntime: migration,
    assistantData: needs.assistantData,
    persistSource,
    persistTarget: (root) =>
      settings.persistStorage({ ...personalRootAt(root), pendingRestartReason: pendingReasonFor(needs, 'personal') }),
  })
  const restartOwner = createPersonalStorageRestartOwner({
    markerPath: locations.restartMarkerPath,
    describeProof: migration.describePersonalCutover,
    retireProof: migration.retainPersonalCutover,
    isAdopted: migration.isPersonalCutoverAdopted,
    readBoundRoot,
    persistSource,
    copyLatest: movePersonal,
    notify: notices.notify,
  })

  async function moveTo(event: PageEvent, selection: StorageSelection): Promise<MoveAnswer> {
    const { kind, targetPath } = selection
    if (isFirstChoice(needs, kind)) return personal.initializeSelected(selection, event.sender)
    // False for a cache and null without an active window. In both cases there is no canvas to
    // save first.
    const window = kind === 'personal' && needs.activeWindowForEvent(event)
    // Open edits must reach the source before it is copied, or the copy would lack them.
    if (window && !(await closeSave.requestRendererSaveBeforeClose(window)).ok) {
      return blocked('当前画布尚未保存，请保存后再更改位置。')
    }
    // Makes only the parents. The last folder is left to the move, and `moveCache` relies on it
    // being absent.
    mkdirSync(dirname(targetPath), { recursive: true })
    if (kind === 'cache') return moveCache(needs, event.sender, targetPath)
    // No `keepLease` is passed, so the source is free again afterwards and work can go on there
    // until the restart.
    const result = await movePersonal(event.sender, targetPath)
    if (result.ok) restartOwner.remember(result.transactionId)
    return result
  }

  async function startMove(event: PageEvent, request: unknown): Promise<MoveAnswer> {
    const { kind, selectionId, canvasScope } = asRecord(request)
    // Handled before the check of location kinds, because assistant records are named by a canvas
    // scope and need no selection.
    if (kind === 'assistant') return moveAssistantRecords(needs, event, canvasScope)
    if (!isOneOf(kind, LOCATION_KINDS)) return { ok: false, status: 'invalid', error: '迁移类别无效。' }
    let selection: StorageSelection
    try {
      // A selection that is refused here ends as blocked, before any folder is made or setting
      // written.
      selection = locations.pathAuthority.consume(asText(selectionId), kind)
    } catch (error) {
      return blocked(safeError(error, '位置选择已经失效，请重新选择。'))
    }
    return moveTo(event, selection).catch(() => ({ ok: false, status: 'rolled-back', error: MOVE_FAILED }) as const)
  }

  async function restartApp(event: PageEvent): Promise<Result> {
    // Stands unless the preparation runs and fails, so it is the answer when the save stops the
    // restart before the callback is reached.
    let error = '当前画布尚未保存，请保存后再重启。'
    let isPrepared = false
    const isRestarting = await closeSave.restartAppAfterRendererSave(needs.activeWindowForEvent(event), async () => {
      try {
        isPrepared = await restartOwner.prepareRestart(event.sender)
      } catch (failure) {
        error = restartRefusal(failure)
      }
      // A failed preparation is passed on as false and not thrown, with its message already kept
      // in `error`.
      return isPrepared
    })
    if (isRestarting) return { ok: true }
    if (!isPrepared) return { ok: false, error }
    // The work goes on in the old place, so the copy that was just made must not be opened by the next start.
    restartOwner.defer(event.sender)
    return { ok: false, error: '应用没有重新启动，请重试。' }
  }

  return Object.freeze({ startMove, restartApp, restartOwner })
}
