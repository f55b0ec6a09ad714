/*
 * Moves the personal canvases to another root and reports the steps to the given page. The
 * returned function takes a lease on the source, looks for obstacles, and then gives the copy to
 * the migration runtime along with callbacks that compare business digests and switch the stored
 * root. That lease spans the whole run, and after a success it passes to the caller if one asked
 * to keep it. A busy source or an obstacle comes back as a failed answer, while a missing source
 * or a throwing helper rejects the promise.
 */
import { randomUUID } from 'node:crypto'
import type { Result } from '#shared/bridge/channel.ts'
import type { Release } from '#shared/kit/disposal.ts'
import { behindStoreCalls } from '#main/platform/files/file-gate.ts'
import type { ManagedCanvasLifecycle } from '../../personal/lifecycle/lifecycle.ts'
import type { AssistantDataPort } from '../../personal/relocation/assistant-business.ts'
import { findRelocationObstacle, type RelocationObstacle } from '../../personal/relocation/obstacles.ts'
import { preparePersonalRootForTarget } from '../../personal/relocation/rebind-root.ts'
import { snapshotPersonalRootBusiness } from '../../personal/relocation/root-snapshot.ts'
import type { CopyResult } from '../migration/personal-copy.ts'
import { exists } from '../migration/roots.ts'
import type { StorageMigrationRuntime } from '../migration/runtime.ts'
import type { MoveProgress, Page, StorageNotices } from '../requests/progress.ts'

export const MOVE_FAILED = '迁移没有完成，原位置仍然保留且可以继续使用。'

export interface PersonalMoveNeeds extends Pick<StorageNotices, 'startProgress' | 'notify'> {
  readonly readSourceRoot: () => string
  readonly lifecycle: Pick<ManagedCanvasLifecycle, 'acquireMany'>
  readonly migrationRuntime: Pick<StorageMigrationRuntime, 'copyOwnedRoot'>
  readonly persistTarget: (root: string) => void
  readonly persistSource: (root: string) => void
  readonly assistantData?: AssistantDataPort
}

export type PersonalMoveAnswer = Result<Extract<CopyResult, { ok: true }>, { readonly status: string }>
/** `keepLease` takes the source's lease over from a move that has succeeded. */
export type MovePersonalStorage = (
  page: Page,
  targetRoot: string,
  keepLease?: (release: Release) => void,
) => Promise<PersonalMoveAnswer>

/**
 * Pending work concerns the whole root, so its advice names no canvas. The other kinds name the
 * canvas by title, or speak of "a canvas" when the title is empty.
 */
function adviceFor(obstacle: RelocationObstacle): string {
  if (obstacle.kind === 'pending-work') return '“我的画布”还有没有完成的保存、删除、恢复或生成，请完成后重试。'
  const canvas = obstacle.title ? `画布“${obstacle.title}”` : '有一张画布'
  return obstacle.kind === 'damaged-canvas'
    ? `${canvas}的文件已损坏，请先恢复它，或把文件夹“${obstacle.folderName}”移出原位置。`
    : `${canvas}有素材文件丢失或不在画布文件夹内，请先放回文件，或删除用到它的节点。`
}

/** No personal canvas is saved, renamed or deleted from the first look at the source to the end of the move. */
export function createPersonalStorageMigration(needs: PersonalMoveNeeds): MovePersonalStorage {
  const { assistantData } = needs
  // Source and target are read with the same options, otherwise their digests could not be
  // compared.
  const snapshotOf = (root: string) => snapshotPersonalRootBusiness(root, { requireTerminal: true, assistantData })

  async function copy(sourceRoot: string, targetRoot: string, progress: MoveProgress): Promise<CopyResult> {
    // Taken before anything is copied, because its digest is the reference for both later checks
    // of the target.
    const source = await snapshotOf(sourceRoot)
    return needs.migrationRuntime.copyOwnedRoot({
      ...progress,
      sourceRoot,
      targetRoot,
      cleanupBusinessSnapshot: source,
      preparePublishedTarget: (roots) =>
        preparePersonalRootForTarget({ ...roots, expectedBusinessDigest: source.businessDigest, assistantData }),
      // Reads the target again from its own folder instead of relying on the copy. A digest that
      // differs throws, so such a target is never returned as verified.
      async verifyPublishedBusiness(published) {
        const target = await snapshotOf(published.targetRoot)
        if (target.businessDigest !== source.businessDigest) throw new Error('我的画布复读结果不一致。')
        return target
      },
      commitSwitch: () => needs.persistTarget(targetRoot),
      revertSwitch: () => needs.persistSource(sourceRoot),
    })
  }

  // Without `keepLease` the default releases the lease at once, so a successful move then ends
  // like a failed one.
  return async (page, targetRoot, keepLease = (release) => release()) => {
    const sourceRoot = needs.readSourceRoot()
    // Thrown before the lease and the progress exist, so there is nothing to give back.
    if (!exists(sourceRoot)) throw new Error('原画布位置不可用，请恢复原位置后再迁移。')
    const lease = await behindStoreCalls([sourceRoot], () => needs.lifecycle.acquireMany([sourceRoot]))
    if (!lease) return { ok: false, status: 'busy', error: '“我的画布”正在保存或处理文件，请稍后重试。' }
    const progress = needs.startProgress(page, 'personal', randomUUID())
    let hasMoved = false
    try {
      const obstacle = await findRelocationObstacle(sourceRoot)
      if (obstacle) return { ok: false, status: 'rolled-back', error: MOVE_FAILED + adviceFor(obstacle) }
      const result = await copy(sourceRoot, targetRoot, progress)
      if (!result.ok) return { ...result, error: MOVE_FAILED }
      needs.notify(page, 'personal-restart-required')
      // Set after the notice has gone out: if `notify` throws, the lease is still released here
      // and not handed over.
      hasMoved = true
      return result
    } finally {
      if (hasMoved) keepLease(lease.release)
      else lease.release()
      progress.finish()
    }
  }
}
