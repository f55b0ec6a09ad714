/*
 * Answers questions about the proof of a personal move around the restart, and writes nothing
 * itself. Before the move is accepted, both roots must still be the folders that were proven and
 * the target's contents must match. Later, the two inventories show whether a changed canvas file
 * is explained by the move.
 */
import { join, relative } from 'node:path'
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { isSingleName } from '#main/platform/files/paths.ts'
import { isTargetAsProven } from './cutover.ts'
import { filesOf, type Inventory } from './inventory.ts'
import type { ListedProof } from './proof-files.ts'
import type { CleanupReceipt } from './proof-format.ts'
import { ordinaryDirectory, rootIdentity } from './roots.ts'

// What the restart, and the first run after it, ask of the proof of a personal move.

export type MoveRoots = Pick<CleanupReceipt, 'sourceRoot' | 'targetRoot'>

const awaitsRestart = ({ kind, state }: CleanupReceipt) => kind === 'personal' && state === 'awaiting-restart'

export async function inspectPersonalRestartProof(proof: CleanupReceipt): Promise<MoveRoots> {
  const { sourceRoot, targetRoot } = proof
  if (!awaitsRestart(proof)) throw new Error('个人位置迁移尚未验证。')
  if (rootIdentity(ordinaryDirectory(sourceRoot)) !== proof.sourceRootIdentity) throw new Error('原位置身份发生变化。')
  // The identity is compared first, because isTargetAsProven reads the whole target again.
  if (rootIdentity(ordinaryDirectory(targetRoot)) !== proof.targetRootIdentity || !(await isTargetAsProven(proof))) {
    throw new Error('新位置已有变化，已保留全部文件。请重新选择位置。')
  }
  return { sourceRoot, targetRoot }
}

/**
 * The new state exists in the returned value alone; storing it is left to the caller.
 */
export function retainedPersonalSummary(receipt: CleanupReceipt): CleanupReceipt {
  if (!awaitsRestart(receipt)) throw new Error('只能保留本次已验证的个人位置副本。')
  return { ...receipt, state: 'retained-before-restart' }
}

/** Whether this move turned the canvas file with `expectedDigest` into the one that the canvas has now. */
export function provedMigrationRehydrate(
  { canvasId, rootPath, workflowFileName, primaryDigest }: ManagedCanvasRecord,
  expectedDigest: string,
  proof: ListedProof,
  processId: number,
): boolean {
  // Inventory paths start at the storage root, so canvas `c1` with file `flow.json` is looked up
  // as `c1/flow.json`, with the platform's separator.
  const primaryPath = join(canvasId, workflowFileName)
  const holds = (entries: Inventory | undefined, digest: string) =>
    filesOf(entries ?? []).some((file) => file.relativePath === primaryPath && file.digest === digest)
  // Every condition must hold. A proof listed as invalid carries no inventories, so `holds`
  // answers false for it.
  return (
    proof.kind === 'personal' &&
    proof.state === 'eligible' &&
    proof.verifiedProcessId === processId &&
    relative(proof.targetRoot, rootPath) === canvasId &&
    isSingleName(workflowFileName) &&
    holds(proof.sourceInventory, expectedDigest) &&
    holds(proof.targetInventory, primaryDigest)
  )
}
