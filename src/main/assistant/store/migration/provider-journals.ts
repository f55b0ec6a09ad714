/*
 * Finds the stream journals of one canvas, copies them and checks that they can still be opened. A
 * journal's owner is read from the scope in its first line, reduced to a canvas digest. Matching
 * bytes are not taken as enough, so the streams' own reader must also answer `ok` for each
 * identity, before and after the copy. The later check takes the identity from the header again,
 * because the stored entries hold only name, size and digest.
 */
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { HEX64_PATTERN, orNull } from '#shared/kit/records.ts'
import { type CanvasScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { asRecord, compareTexts, type UnknownRecord } from '#shared/kit/values.ts'
import { digestFile, type FileDigest, sameDigest } from '#main/platform/files/file-digest.ts'
import { canvasScopeOf } from '../thread-of-run.ts'
import {
  assertOrdinaryDirectory,
  copyFileDurable,
  type CopyOptions,
  failMigration,
  ordinaryFileSize,
  verifyFilePrefix,
} from './migrated-files.ts'

// The streams of cloud runs, one file each. Their own journal reads them back.

export const PROVIDER_FOLDER = 'provider-streams'
const SUFFIX = '.jsonl'

export interface ProviderIdentity {
  /**
   * The three values come straight from parsed JSON, hence `unknown`; the journal's `read` has to
   * judge them.
   */
  readonly providerRunId: unknown
  readonly requestId: unknown
  readonly scope: unknown
}

export interface ProviderFileEntry extends FileDigest {
  readonly fileName: string
}

export interface ProviderInventoryEntry extends ProviderFileEntry {
  readonly identity: ProviderIdentity
}

/** Opens the journal of streams in a folder. */
export type OpenProviderStreams = (root: string) => {
  readonly read: (identity: ProviderIdentity) => { readonly status: string }
}

/**
 * Reads the whole file but parses only its first line. An empty file gives an empty line, which is
 * no JSON and ends as null, while an error from reading the file itself is passed on.
 */
async function readHeader(path: string): Promise<UnknownRecord | null> {
  const [line = ''] = (await readFile(path, 'utf8')).split('\n', 1)
  return orNull(() => asRecord(JSON.parse(line)))
}

/**
 * A scope too damaged to be digested counts as belonging to another canvas and does not raise an
 * error.
 */
const isOfCanvas = (scope: unknown, owner: string): boolean =>
  orNull(() => scopeDigest(canvasScopeOf(scope as CanvasScope)) === owner) === true

const identityOf = ({ providerRunId, requestId, scope }: UnknownRecord): ProviderIdentity => ({
  providerRunId,
  requestId,
  scope,
})

export async function providerInventoryForCanvas(
  providerRoot: string | undefined,
  canvas: CanvasScope,
  openStreams: OpenProviderStreams,
): Promise<readonly ProviderInventoryEntry[]> {
  if (!providerRoot) return []
  // An absent folder passes this check, and the failing `readdir` below then yields an empty list.
  const root = await assertOrdinaryDirectory(providerRoot, { absent: true })
  const children = await readdir(root, { withFileTypes: true }).catch(() => [])
  const owner = scopeDigest(canvas)
  const entries: ProviderInventoryEntry[] = []
  for (const child of children.sort((a, b) => compareTexts(a.name, b.name))) {
    const isStream = child.isFile() && child.name.endsWith(SUFFIX)
    // The suffix is cut off before the test, so a name has to be a 64-digit hex stem followed by
    // `.jsonl`. Other files in the folder are ignored.
    if (!isStream || !HEX64_PATTERN.test(child.name.slice(0, -SUFFIX.length))) continue
    const path = join(root, child.name)
    const header = await readHeader(path)
    // A journal without a usable header cannot be assigned to a canvas and is passed over. Once
    // the header names this canvas, any defect found below fails the migration instead.
    if (!header || !isOfCanvas(header.scope, owner)) continue
    const identity = identityOf(header)
    if (openStreams(root).read(identity).status !== 'ok') {
      failMigration('PROVIDER_VERIFY_FAILED', 'provider journal for Canvas is corrupt')
    }
    if ((await ordinaryFileSize(path)) === null) {
      failMigration('SOURCE_INVALID', 'provider journal is not an ordinary file')
    }
    entries.push({ fileName: child.name, ...(await digestFile(path)), identity })
  }
  return entries
}

export async function copyProviderInventory(
  sourceRoot: string,
  candidateRoot: string,
  entries: readonly ProviderInventoryEntry[],
  { isCancelled, onProgress }: Pick<CopyOptions, 'isCancelled' | 'onProgress'>,
  openStreams: OpenProviderStreams,
): Promise<void> {
  // With nothing to copy, the provider folder is not created in the candidate.
  if (entries.length === 0) return
  const folder = join(candidateRoot, PROVIDER_FOLDER)
  for (const entry of entries) {
    if (isCancelled()) failMigration('CANCELED', 'migration canceled during provider copy')
    const target = join(folder, entry.fileName)
    await copyFileDurable(join(sourceRoot, entry.fileName), target)
    if (!sameDigest(await digestFile(target), entry)) {
      failMigration('PROVIDER_VERIFY_FAILED', 'copied provider journal differs')
    }
    // Reports the size of this one file, not a running sum as `copyInventory` does. Journals of
    // 100 and 250 bytes are reported as 100 and 250, so the receiver has to add them up.
    await onProgress(entry.byteLength)
    await nextTurn()
  }
  // The copies are opened only after the last one is in place, and every identity must be readable
  // from the new folder.
  const streams = openStreams(folder)
  if (!entries.every(({ identity }) => streams.read(identity).status === 'ok')) {
    failMigration('PROVIDER_VERIFY_FAILED', 'copied provider journal cannot be read')
  }
}

export async function verifyProviderPrefixes(
  targetRoot: string,
  entries: readonly ProviderFileEntry[],
  canvas: CanvasScope,
  openStreams: OpenProviderStreams,
): Promise<void> {
  const folder = join(targetRoot, PROVIDER_FOLDER)
  // All prefixes are compared before any header is parsed, so altered bytes are reported as such
  // and not as a damaged header.
  for (const entry of entries) await verifyFilePrefix(join(folder, entry.fileName), entry, 'owned provider journal')
  for (const { fileName } of entries) {
    const header = await readHeader(join(folder, fileName))
    if (!header) return failMigration('REOPEN_VERIFY_FAILED', 'owned provider journal header is damaged')
    const isReadable = openStreams(folder).read(identityOf(header)).status === 'ok'
    if (!isReadable || !isOfCanvas(header.scope, scopeDigest(canvas))) {
      failMigration('REOPEN_VERIFY_FAILED', 'owned provider journal cannot be reopened')
    }
  }
}
