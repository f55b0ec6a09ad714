/*
 * Connects the storage channels to their handlers and starts the verification of earlier moves
 * once, at registration. Starting a move, restarting and clearing the cache wait until that
 * verification has settled. The overview, the selection, cancelling and deferring do not wait for
 * it.
 */
import { STORAGE_LOCATION_CHANNELS as CHANNELS } from '#shared/bridge/storage-locations.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import { clearCache } from '../cache-folder.ts'
import { createStorageMoves } from './moves.ts'
import type { StorageRequestNeeds } from './needs.ts'
import { releaseOldCopy } from './old-storage.ts'
import { readOverview, showLocation } from './overview.ts'
import { selectLocation } from './selection.ts'
import { verifyAtStart } from './start-verification.ts'

export function registerStorageOverviewIpc(needs: StorageRequestNeeds & { readonly registrar: Registrar }): void {
  const { handle } = needs.registrar
  const { notices, startup } = needs.locations
  const { startMove, restartApp, restartOwner } = createStorageMoves(needs)
  // A failed verification stays failed for this run: every release is refused with its error.
  const verification = verifyAtStart(needs)
  // Turns a rejection into an answer, so whatever waits on `verified` goes ahead even after a
  // failed verification. Releasing an old copy waits on `verification` itself and is stopped by
  // the failure.
  const verified = verification.then(
    (results) => ({ ok: true, results }) as const,
    () => ({ ok: false, error: '存储位置的启动核验没有完成，旧数据仍然保留。下次启动时会再次核验。' }) as const,
  )

  handle(CHANNELS.getStorageOverview, () => readOverview(needs, restartOwner))
  handle(CHANNELS.verifyStorageAfterRestart, () => verified)
  handle(CHANNELS.selectStorageLocation, (event, request) => selectLocation(needs, event, request))
  handle(CHANNELS.startStorageMove, (event, request) => verified.then(() => startMove(event, request)))
  // Does not wait for the verification. An id that is missing or not text reaches `requestCancel`
  // as the result of `asText`, and a false answer is reported as too late to cancel.
  handle(CHANNELS.cancelStorageMove, ({ sender }, request) =>
    notices.requestCancel(sender, asText(asRecord(request).transactionId))
      ? ({ ok: true } as const)
      : ({ ok: false, error: '这次迁移已经不能取消。' } as const),
  )
  handle(CHANNELS.deferStorageRestart, ({ sender }) => restartOwner.defer(sender))
  handle(CHANNELS.restartApp, (event) => verified.then(() => restartApp(event)))
  handle(CHANNELS.releaseOldStorage, ({ sender }, request) =>
    verification.then(() => releaseOldCopy(needs, sender, request)),
  )
  handle(CHANNELS.clearCache, () => verified.then(() => clearCache(startup)))
  handle(CHANNELS.showStorageLocation, (_event, request) => showLocation(needs, request))
}
