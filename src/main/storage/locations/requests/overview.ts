/*
 * Builds the picture of both storage locations that a page shows, and opens one of them on
 * request. The overview joins three sources: the roots in force with their measured sizes, the
 * stored settings, and the records of moves, cleanup proofs and retained copies. A stored choice
 * that differs from the root in force is what makes a pending change visible.
 */
import type { Result } from '#shared/bridge/channel.ts'
import { LOCATION_KINDS, type LocationKind, type StorageOverview } from '#shared/bridge/storage-locations.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import { samePath } from '#main/platform/files/paths.ts'
import { directorySize, ordinaryDirectoryAvailable } from '../directory-size.ts'
import type { PersonalRestartOwner } from '../personal/restart-owner.ts'
import { isFirstChoice, rootInForce, type StorageRequestNeeds, storedStorage } from './needs.ts'

async function measured(needs: StorageRequestNeeds, kind: LocationKind) {
  const path = rootInForce(needs, kind)
  return { path, chosen: !isFirstChoice(needs, kind), size: await directorySize(path) }
}

export async function readOverview(
  needs: StorageRequestNeeds,
  restartOwner: PersonalRestartOwner,
): Promise<StorageOverview> {
  const { migration, notices } = needs.locations
  // Each folder is walked for its size, so the two run side by side; if either rejects, the whole
  // overview rejects.
  const [personal, cache] = await Promise.all([measured(needs, 'personal'), measured(needs, 'cache')])
  // The assistant runtime is optional, and without it the list holds the migration's proofs alone.
  const proofs = [...migration.listCleanupProofs(), ...(needs.assistantRuntime?.().listLegacyCleanupProofs() ?? [])]
  const pendingMove = restartOwner.readPendingTransaction()
  const { cacheRoot, cacheRootConfirmed } = storedStorage(needs)
  // The cache has no pending transaction to consult. With D:\new stored and confirmed while C:\old
  // is in force, `restartPending` is true and `pendingPath` is D:\new; once a start puts D:\new in
  // force, both fall away.
  const cacheHasMoved = cacheRootConfirmed && !samePath(cacheRoot, cache.path)
  return {
    personal: {
      ...personal,
      restartPending: restartOwner.hasPending(),
      pendingPath: proofs.find(({ transactionId }) => transactionId === pendingMove)?.targetPath,
    },
    cache: { ...cache, restartPending: cacheHasMoved, pendingPath: cacheHasMoved ? cacheRoot : undefined },
    moves: notices.listMoves(),
    proofs,
    retainedCopies: restartOwner.listRetainedCopies(),
  }
}

export async function showLocation(needs: StorageRequestNeeds, request: unknown): Promise<Result> {
  const { kind } = asRecord(request)
  if (!isOneOf(kind, LOCATION_KINDS)) return { ok: false, error: '请选择要打开的存储类别。' }
  const path = rootInForce(needs, kind)
  // Checked before opening, so that a folder that has gone gets its own text instead of the
  // general failure below.
  if (!ordinaryDirectoryAvailable(path)) return { ok: false, error: '这个位置当前不可用。' }
  return needs.host.system.openPath(path).then(
    () => ({ ok: true }),
    () => ({ ok: false, error: '这个位置无法打开。' }),
  )
}
