/*
 * Keeps media bytes in files named by their SHA-256 digest, in one folder for each run scope. A
 * write hashes a copy of the bytes, checks the optional caps, creates the file if it is absent,
 * syncs file and folder, and then reads the result back through open before it reports the facts.
 * Reading compares length and digest with what the caller expects. The root's path and identity
 * are remembered at creation and compared again around file work, so a replaced root makes the
 * operation fail.
 */
import { closeSync, constants, fsyncSync, openSync, readdirSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { sha256 } from '#primitives'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { fsyncDirectory } from '#main/platform/files/scoped-directories.ts'
import { openStableOwnedFile } from '#main/platform/files/owned-files.ts'
import { assertOrdinaryAbsolutePath, ensureOrdinaryOwnedDirectory } from '#main/platform/files/owned-paths.ts'
import { isSingleLinkFile, linkStatus, sameObject } from '#main/platform/files/paths.ts'
import type { BlobFacts, BlobHandle } from '../../records/harness/media-methods.ts'
import { MAX_MEDIA_SOURCE_BYTES as MAX_BYTES } from '../../records/media/types.ts'

export { MAX_BYTES }

const BLOB_NAME = /^[0-9a-f]{64}\.bin$/

export interface MediaBlobStore {
  readonly write: (input: {
    readonly scope: RunScope
    readonly bytes: Uint8Array
    /** Both bounds or neither. */
    readonly maxPinnedBytes?: number
    /**
     * Counts files and not writes, so storing the same bytes again uses up nothing.
     */
    readonly maxSources?: number
  }) => BlobFacts
  readonly open: (input: { readonly scope: RunScope } & BlobFacts) => BlobHandle
}

function fail(): never {
  throw codedError('HARNESS_MEDIA_SOURCE_BYTES_UNCONFIRMED')
}
/**
 * The default minimum of 1 rules out empty media.
 */
const isSize = (value: unknown, min = 1, max: number = MAX_BYTES): value is number =>
  Number.isSafeInteger(value) && (value as number) >= min && (value as number) <= max

/**
 * Closes the handle also when the read fails, so no descriptor stays open.
 */
function readOpened(blob: BlobHandle): Uint8Array {
  try {
    return blob.readBytes()
  } finally {
    blob.close()
  }
}

/**
 * The media of each run, kept beside its journal under their own digest. Nothing here is ever overwritten or removed,
 * and a file counts only after all of it was read and found right.
 */
export function createHarnessMediaBlobStore({ ownedRoot }: { readonly ownedRoot: string }): MediaBlobStore {
  const proveRoot = () => assertOrdinaryAbsolutePath(ownedRoot, { expectDirectory: true })
  const root = proveRoot()

  // The same path is not enough: a folder recreated under the old name is a different object and
  // is refused.
  function checkRoot(): void {
    const { canonicalPath, stat } = proveRoot()
    if (canonicalPath !== root.canonicalPath || !sameObject(stat, root.stat)) fail()
  }

  const segmentsOf = (scope: RunScope) => ['runs', scopeDigest(scope), 'media-input']
  // The hash becomes part of a path, so anything but 64 hex digits is refused before the join.
  const nameOf = (hash: string) => (matches(hash, HEX64_PATTERN) ? `${hash}.bin` : fail())

  function open({ scope, sha256: hash, sizeBytes }: { readonly scope: RunScope } & BlobFacts): BlobHandle {
    checkRoot()
    if (!isSize(sizeBytes)) return fail()
    const path = join(root.canonicalPath, ...segmentsOf(scope), nameOf(hash))
    const file = openStableOwnedFile(root.canonicalPath, path, { maxBytes: MAX_BYTES })
    // The handle is closed here because the caller never receives it on this way out.
    if (file.size !== BigInt(sizeBytes)) {
      file.close()
      return fail()
    }
    let isOpen = true
    return Object.freeze<BlobHandle>({
      sha256: hash,
      sizeBytes,
      // The digest is computed at each read, not at opening, so a successful open does not yet
      // vouch for the content.
      readBytes() {
        if (!isOpen) return fail()
        checkRoot()
        const bytes = file.readBytes()
        return bytes.length === sizeBytes && sha256(bytes) === hash ? bytes : fail()
      },
      close() {
        isOpen = false
        file.close()
      },
    })
  }

  /** What the run keeps already, also what no record names. */
  function assertWithin(
    folder: string,
    name: string,
    size: number,
    maxPinnedBytes: unknown,
    maxSources: unknown,
  ): void {
    // A missing cap fails these checks, which is how one bound without the other is refused. The
    // byte cap must also hold at least the new file alone.
    const isCapped =
      isSize(maxPinnedBytes, size, Number.MAX_SAFE_INTEGER) && isSize(maxSources, 1, Number.MAX_SAFE_INTEGER)
    if (!isCapped) return fail()
    const names = readdirSync(folder)
    const sizes = names.map((entry) => {
      const status = linkStatus(join(folder, entry))
      // An entry with another name, or one that is not a single-link file, fails the whole write,
      // as its size could not be counted reliably.
      return BLOB_NAME.test(entry) && isSingleLinkFile(status) ? Number(status.size) : fail()
    })
    const isNew = !names.includes(name)
    // With 7 bytes stored, 7 new ones give 14. If the same bytes are already there, the sum starts
    // at 0 and stays 7.
    const pinned = sizes.reduce((sum, each) => sum + each, isNew ? size : 0)
    if (pinned > maxPinnedBytes || names.length + (isNew ? 1 : 0) > maxSources) fail()
  }

  function create(path: string, bytes: Uint8Array): void {
    let descriptor: number
    try {
      // O_EXCL makes creation fail if the name exists, so present content is never opened for
      // writing.
      descriptor = openSync(path, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL, 0o600)
    } catch (failure) {
      // An existing file is left as it is; whether it holds the right bytes is decided by the read
      // at the end of write.
      if (errorCode(failure) === 'EEXIST') return
      throw failure
    }
    try {
      // writeSync may take fewer bytes than offered, so the loop goes on from where it stopped.
      for (let written = 0; written < bytes.length;) written += writeSync(descriptor, bytes, written)
      fsyncSync(descriptor)
      checkRoot()
    } finally {
      closeSync(descriptor)
    }
  }

  return Object.freeze<MediaBlobStore>({
    open,
    write({ scope, bytes: given, maxPinnedBytes, maxSources }) {
      if (!(given instanceof Uint8Array) || !isSize(given.length)) return fail()
      // Buffer.from copies the array, so the digest, the size and the file all come from the same
      // private bytes.
      const bytes = Buffer.from(given)
      const facts = { sha256: sha256(bytes), sizeBytes: bytes.length }
      checkRoot()
      const folder = ensureOrdinaryOwnedDirectory(root.canonicalPath, segmentsOf(scope))
      const name = nameOf(facts.sha256)
      if (maxPinnedBytes !== undefined || maxSources !== undefined) {
        // Runs before create, so a write over the caps leaves no file behind.
        assertWithin(folder, name, bytes.length, maxPinnedBytes, maxSources)
      }
      create(join(folder, name), bytes)
      // Syncing the file does not secure its name; the directory entry needs its own sync.
      fsyncDirectory(folder)
      // Covers new and existing files alike: the facts are returned only after the file on disk
      // was read and matched them.
      readOpened(open({ scope, ...facts }))
      return Object.freeze(facts)
    },
  })
}

/** Its root need not exist before the first medium is kept. */
export function openMediaBlobsLater(ownedRoot: string): () => MediaBlobStore {
  // Creating a store proves the root at once, so that waits for the first call. If it throws,
  // nothing is remembered and the next call tries again.
  let store: MediaBlobStore | undefined
  return () => (store ??= createHarnessMediaBlobStore({ ownedRoot }))
}

export const readMediaBlob = (
  store: MediaBlobStore,
  scope: RunScope,
  { sha256: hash, sizeBytes }: BlobFacts,
): Uint8Array => readOpened(store.open({ scope, sha256: hash, sizeBytes }))
