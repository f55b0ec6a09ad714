/*
 * Releases the old place of a finished storage move by handing its proven files to the caller's
 * recycle function. A request is checked against the stored cleanup record, then both the old root
 * and a bundle folder beside it are locked while files are compared by digest and renamed into the
 * bundle. The record on disk carries the progress: it turns to cleanup-pending before anything
 * moves and to cleaned once the bundle is gone, so a repeated request resumes from what it finds.
 * Files that changed since the proof stay where they are and are counted.
 */
import { mkdirSync, rmdirSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { orNull } from '#shared/kit/records.ts'
import { renameAtomicSync } from '#main/platform/files/atomic-publish.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { digestFile, sameDigest } from '#main/platform/files/file-digest.ts'
import { samePath } from '#main/platform/files/paths.ts'
import { assertOrdinaryFilePath } from '#main/platform/files/stable-reads.ts'
import { tryAcquireCanonicalObjects } from '#main/platform/files/file-gate.ts'
import { bytesOf, filesOf, type Inventory, inventory, type InventoryFile } from './inventory.ts'
import { readCleanupRecord, writeCleanupRecord } from './proof-files.ts'
import type { CleanupProof, MoveFacts } from './proof-format.ts'
import { exists, type MigrationContext, ordinaryDirectory, pathHash, rootIdentity } from './roots.ts'

// No file is ever deleted here: what the proof shows is gathered in a bundle, and the bundle is recycled.

export interface ReleaseContext extends MigrationContext {
  /**
   * Roots that must not be released; a match by path hash with the proof's source gives blocked
   * before any lock is taken.
   */
  readonly protectedRoots: readonly string[]
}

/**
 * The confirmed value is unknown because it is compared strictly with true, so the string 'true'
 * gives not-eligible.
 */
export interface ReleaseRequest {
  readonly confirmed: unknown
  readonly transactionId: string
  readonly currentTargetRoot: string
  readonly trashItem: (path: string) => Promise<void>
}

type Refusal = 'not-eligible' | 'already-cleaned' | 'blocked' | 'recovery-required' | 'busy' | 'cleanup-pending'

/**
 * The counts are returned once the bundle has been gathered and measured; refusals before that
 * point carry none.
 */
export type ReleaseResult = Pick<MoveFacts, 'releasedBytes' | 'preservedCount'> &
  ({ readonly ok: true; readonly status: 'cleaned' } | { readonly ok: false; readonly status: Refusal })

const refused = (status: Refusal) => ({ ok: false, status }) as const

/** Null when the bundle holds a file that the proof does not show. */
async function provenBundle(bundleRoot: string, proof: CleanupProof): Promise<Inventory | null> {
  const proven = new Map(filesOf(proof.sourceInventory).map((file) => [file.relativePath, file]))
  const bundled = await inventory(ordinaryDirectory(bundleRoot))
  return filesOf(bundled).every((file) => sameDigest(file, proven.get(file.relativePath))) ? bundled : null
}

/**
 * The path check comes first and its throw counts as no, so a missing file or one that is not
 * ordinary is never digested.
 */
async function isStillAsProven(path: string, file: InventoryFile): Promise<boolean> {
  return orNull(() => assertOrdinaryFilePath(path)) !== null && sameDigest(await digestFile(path), file)
}

function removeEmptyFolders(root: string, entries: Inventory): void {
  const folders = entries.filter(({ type }) => type === 'directory').map(({ relativePath }) => relativePath)
  // Longer paths go first, so 'a/b' is removed before 'a'. A folder that still holds something
  // makes rmdirSync fail, which is ignored, and so preserved files keep their folders.
  for (const folder of folders.sort((a, b) => b.length - a.length)) ignoringFailure(() => rmdirSync(join(root, folder)))
}

async function gatherProvenFiles({ sourceRoot, sourceInventory }: CleanupProof, bundleRoot: string): Promise<void> {
  for (const file of filesOf(sourceInventory)) {
    const [from, to] = [join(sourceRoot, file.relativePath), join(bundleRoot, file.relativePath)]
    // A file already in the bundle was moved by an earlier attempt and is not overwritten. One
    // that is missing or changed stays out of the bundle.
    if (exists(to) || !(await isStillAsProven(from, file))) continue
    mkdirSync(dirname(to), { recursive: true })
    renameAtomicSync(from, to)
  }
  removeEmptyFolders(sourceRoot, sourceInventory)
}

/**
 * Whatever is not a directory counts as one, links included, and an absent root gives 0.
 */
async function countFiles(root: string): Promise<number> {
  let count = 0
  for (const entry of exists(root) ? await readdir(root, { withFileTypes: true }) : []) {
    count += entry.isDirectory() ? await countFiles(join(root, entry.name)) : 1
  }
  return count
}

async function disposeOfBundle(bundleRoot: string, bundled: Inventory, { trashItem }: ReleaseRequest) {
  // A bundle without files is not recycled but removed folder by folder. If something unexpected
  // is left, the last rmdirSync throws and the caller reports cleanup-pending.
  if (filesOf(bundled).length > 0) return trashItem(bundleRoot)
  removeEmptyFolders(bundleRoot, bundled)
  rmdirSync(bundleRoot)
}

async function releaseUnderGate(
  { cleanupRoot, now }: ReleaseContext,
  proof: CleanupProof,
  bundleRoot: string,
  request: ReleaseRequest,
): Promise<ReleaseResult> {
  const { sourceRoot } = proof
  const pending = { ...proof, state: 'cleanup-pending', cleanupBundlePathHash: pathHash(bundleRoot) } as const
  const record = (facts?: Partial<MoveFacts>) =>
    writeCleanupRecord(cleanupRoot, { ...pending, ...facts, updatedAt: now() })
  ordinaryDirectory(proof.targetRoot)
  // An absent old root passes, since the user may have deleted it. A different folder under the
  // same name does not, and the record is still untouched here.
  if (exists(sourceRoot) && rootIdentity(sourceRoot) !== proof.sourceRootIdentity) return refused('blocked')
  // Written before the bundle exists, so a stop from here on leaves a state that the next request
  // accepts.
  record()
  if (!exists(bundleRoot)) mkdirSync(bundleRoot)
  if (!(await provenBundle(bundleRoot, proof))) return refused('cleanup-pending')
  await gatherProvenFiles(proof, bundleRoot)
  // Taken again after the renames, because the counts and the recycling must rest on what the
  // bundle holds now.
  const bundled = await provenBundle(bundleRoot, proof)
  if (!bundled) return refused('cleanup-pending')

  const counts = { releasedBytes: bytesOf(bundled), preservedCount: await countFiles(sourceRoot) }
  record(counts)
  // The bundle's absence decides, not the promise: a recycle call that resolves but leaves the
  // folder still counts as pending.
  const isGone = await disposeOfBundle(bundleRoot, bundled, request).then(
    () => !exists(bundleRoot),
    () => false,
  )
  if (!isGone) return { ...refused('cleanup-pending'), ...counts }
  record({ ...counts, state: 'cleaned', cleanedAt: now() })
  return { ok: true, status: 'cleaned', ...counts }
}

/** A release that stopped can be asked again: it goes on from its bundle. */
export async function releaseOldStorage(context: ReleaseContext, request: ReleaseRequest): Promise<ReleaseResult> {
  const proof =
    request.confirmed === true && orNull(() => readCleanupRecord(context.cleanupRoot, request.transactionId))
  if (!proof) return refused('not-eligible')
  if (proof.state === 'cleaned') return refused('already-cleaned')
  if (proof.state !== 'eligible' && proof.state !== 'cleanup-pending') return refused('not-eligible')
  if (context.protectedRoots.some((root) => pathHash(root) === proof.sourcePathHash)) return refused('blocked')
  if (!samePath(request.currentTargetRoot, proof.targetRoot)) return refused('recovery-required')
  const bundleRoot = join(dirname(proof.sourceRoot), `.tessary-storage-cleanup-${proof.transactionId}`)
  // Both paths are locked together, and the lease is given back whether the release succeeds,
  // refuses or throws.
  const lease = tryAcquireCanonicalObjects([proof.sourceRoot, bundleRoot], 'storage-release')
  return lease ? releaseUnderGate(context, proof, bundleRoot, request).finally(lease.release) : refused('busy')
}
