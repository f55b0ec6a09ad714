/*
 * Retires the old files of a migrated canvas once the user has confirmed it and the new data has
 * been verified again. Under a lease, old files that still match their recorded digest are moved
 * into a bundle, which is then handed over for recycling; changed or missing ones are left alone
 * and counted as preserved. Progress is kept in the cleanup proof and in the bundle itself, so a
 * repeated call finds what an earlier one moved. Expected obstacles come back as a status, not as
 * an exception.
 */
import { mkdir, readdir, rename, rmdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { errorCode } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { type CanvasScope, canvasScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { fsyncDirectoryAsync } from '#main/platform/files/atomic-publish.ts'
import type { FileDigest } from '#main/platform/files/file-digest.ts'
import { linkStatusIfPresent } from '#main/platform/files/paths.ts'
import type { ReleaseRequest, ReleaseResult } from '#main/storage/locations/migration/release.ts'
import type { CleanupProof } from './cleanup-proofs.ts'
import { isManifest } from './migrate-canvas.ts'
import { assertOrdinaryDirectory, exactFileMatches, removeEmptyParents } from './migrated-files.ts'
import { type MigrationContext, verifyMigratedData } from './migration-context.ts'
import { pathHash } from './receipts.ts'

// No file is ever deleted here: what is still exactly what was moved is gathered in a bundle, and the bundle is
// recycled.

export interface LegacyRelease extends Pick<ReleaseRequest, 'confirmed' | 'transactionId' | 'trashItem'> {
  readonly storedCanvasScope: CanvasScope
  readonly targetRuntimeRoot: string
}

type Refusal = Extract<ReleaseResult, { readonly ok: false }>['status']

const refused = (status: Refusal): ReleaseResult => Object.freeze({ ok: false, status })
const exists = (path: string): boolean => linkStatusIfPresent(path) !== null

interface OldFile {
  readonly entry: FileDigest
  readonly path: string
  /**
   * Undefined if no provider root is configured. Such a file can then only be found in the bundle,
   * and otherwise counts as preserved.
   */
  readonly sourceRoot: string | undefined
  readonly bundleRoot: string
}

/**
 * Each file keeps its relative path under `runtime` or `provider`. Equal names from the two
 * sources cannot collide, and a repeated run computes the same destinations.
 */
function oldFilesOf(
  { legacyRoot, legacyProviderJournalRoot }: MigrationContext,
  { runtimeFiles, providerFiles }: CleanupProof,
  bundle: string,
): readonly OldFile[] {
  const runtime = { sourceRoot: legacyRoot, bundleRoot: join(bundle, 'runtime') }
  const provider = { sourceRoot: legacyProviderJournalRoot, bundleRoot: join(bundle, 'provider') }
  return [
    ...runtimeFiles.map((entry) => ({ entry, path: entry.relativePath, ...runtime })),
    ...providerFiles.map((entry) => ({ entry, path: entry.fileName, ...provider })),
  ]
}

type PlacedFile = OldFile & { readonly sourceRoot: string }

/** A journal without its manifest, or the reverse, would be data that belongs to nobody. */
async function moveManifests({ path, sourceRoot, bundleRoot }: PlacedFile): Promise<void> {
  const [source, destination] = [dirname(join(sourceRoot, path)), dirname(join(bundleRoot, path))]
  if (!exists(source)) return
  const names = await readdir(source)
  // As long as the folder holds anything besides manifests, they stay with it. An empty folder
  // passes as well: nothing is moved, and the folder is removed below.
  if (!names.every(isManifest)) return
  for (const name of names) await rename(join(source, name), join(destination, name))
  await fsyncDirectoryAsync(source)
  await removeEmptyParents(join(sourceRoot, path), sourceRoot)
}

async function moveToBundle(file: PlacedFile): Promise<void> {
  const [from, to] = [join(file.sourceRoot, file.path), join(file.bundleRoot, file.path)]
  // `rename` does not create folders. It also cannot cross volumes, so the bundle below the ledger
  // root has to share one with the source.
  await mkdir(dirname(to), { recursive: true })
  await rename(from, to)
  await fsyncDirectoryAsync(dirname(from))
  await moveManifests(file)
}

async function disposeOf(bundle: string, hasFiles: boolean, trashItem: LegacyRelease['trashItem']): Promise<boolean> {
  if (hasFiles) {
    await trashItem(bundle)
    // The bundle's disappearance is what counts, not the fact that `trashItem` returned.
    return !exists(bundle)
  }
  // `rmdir` refuses a folder with content, so a bundle that unexpectedly holds something is kept
  // and the result is false. A bundle that is already gone counts as success.
  return rmdir(bundle).then(
    () => true,
    (error) => errorCode(error) === 'ENOENT',
  )
}

async function releaseUnderGate(
  context: MigrationContext,
  proof: CleanupProof,
  bundle: string,
  trashItem: LegacyRelease['trashItem'],
): Promise<ReleaseResult> {
  const { proofs, now } = context
  await mkdir(bundle, { recursive: true })
  await assertOrdinaryDirectory(bundle)
  const pending = { ...proof, state: 'cleanup-pending' } as const
  // Written before the first file moves. After a crash the proof then says `cleanup-pending`, a
  // state that a new release accepts and that reconciling does not reset.
  proofs.write({ ...pending, updatedAt: now() })
  let [releasedBytes, preservedCount] = [0, 0]
  const stopped = () => ({ ...refused('cleanup-pending'), releasedBytes, preservedCount })
  for (const file of oldFilesOf(context, proof, bundle)) {
    const { entry, path, sourceRoot, bundleRoot } = file
    const destination = join(bundleRoot, path)
    // The counters start at zero in every run, so files already in the bundle are counted again.
    // Say an earlier run moved a file of 100 bytes; now it is found here, one of 200 is moved and
    // one of 300 has changed, which gives 300 released bytes and one preserved file.
    if (exists(destination)) {
      // Unexpected content in the bundle ends the run before anything is recycled.
      if (!(await exactFileMatches(destination, entry))) return stopped()
      // An earlier attempt may have ended right behind this file.
      if (sourceRoot) await moveManifests({ ...file, sourceRoot })
    } else if (!sourceRoot || !(await exactFileMatches(join(sourceRoot, path), entry))) {
      preservedCount += 1
      continue
    } else await moveToBundle({ ...file, sourceRoot })
    releasedBytes += entry.byteLength
  }
  const counts = { releasedBytes, preservedCount }
  // The counts are stored before the bundle is disposed of, so they survive a failure there, and
  // the state stays `cleanup-pending` until the bundle is gone.
  proofs.write({ ...pending, ...counts, updatedAt: now() })
  const isGone = await disposeOf(bundle, releasedBytes > 0, trashItem).catch(() => false)
  if (!isGone) return stopped()
  const cleanedAt = now()
  proofs.write({ ...pending, ...counts, state: 'cleaned', cleanedAt, updatedAt: cleanedAt })
  return { ok: true, status: 'cleaned', ...counts }
}

/** A release that stopped can be asked again: it goes on from its bundle. */
export async function releaseLegacyEntries(context: MigrationContext, input: LegacyRelease): Promise<ReleaseResult> {
  const { ledgerRoot, legacyRoot, coordinator, proofs } = context
  const { transactionId, trashItem } = input
  // Only a literal true counts as confirmation. An unreadable proof gets the same answer as a
  // missing confirmation.
  const proof = input.confirmed === true ? orNull(() => proofs.read(transactionId)) : null
  if (!proof) return refused('not-eligible')
  if (proof.state === 'cleaned') return refused('already-cleaned')
  if (proof.state !== 'eligible' && proof.state !== 'cleanup-pending') return refused('not-eligible')
  const canvas = orNull(() => canvasScope(input.storedCanvasScope))
  const targetRoot = await assertOrdinaryDirectory(input.targetRuntimeRoot).catch(() => null)
  const isOfProof =
    canvas &&
    targetRoot &&
    proof.targetPathHash === pathHash(targetRoot) &&
    proof.canvasScopeDigest === scopeDigest(canvas)
  if (!isOfProof) return refused('recovery-required')
  const bundle = join(ledgerRoot, 'cleanup-bundles', transactionId)
  // One lease covers the old root, the target and the bundle, so it spans both the verification
  // and the moves.
  const lease = await coordinator.acquireMany([legacyRoot, targetRoot, bundle])
  if (!lease) return refused('busy')
  try {
    // A failed verification only shapes the answer; the proof keeps its state and no file has been
    // moved yet.
    const isSound = await verifyMigratedData(context, targetRoot, proof, canvas).then(
      () => true,
      () => false,
    )
    // The `await` is needed: without it `finally` would give up the lease while files are still
    // being moved.
    return isSound ? await releaseUnderGate(context, proof, bundle, trashItem) : refused('recovery-required')
  } finally {
    lease.release()
  }
}
