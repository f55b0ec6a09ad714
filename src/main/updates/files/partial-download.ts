import { lstat } from 'node:fs/promises'
import { literal, refuseBare, safeInteger } from '#shared/kit/records.ts'
import { asRecord } from '#shared/kit/values.ts'
import { assertStrongEtag, normalizeExpectedBytes } from '#shared/updates/installer-checks.ts'
import { atomicWriteJson, readJsonFile } from './file-kit.ts'
import {
  assertWindowsPortableExecutable,
  computeFileSha256,
  partialPaths,
  removeFileIfPresent,
} from './installer-files.ts'

const MAX_MANIFEST_BYTES = 65_536

/** What an unfinished download belongs to. */
export interface DownloadIdentity {
  readonly downloadUrl: string
  /** As in file names. */
  readonly version: string
  readonly sha256: string
  readonly etag?: string
  readonly expectedBytes?: number
  readonly maxBytes?: number
}

export interface PartialDownloadManifest {
  readonly confirmedBytes: number
  readonly downloadUrl: string
  readonly etag: string
  readonly expectedBytes: number | undefined
  readonly schemaVersion: 1
  readonly sha256: string
  readonly updatedAt: string
  readonly version: string
}

export interface InstallerDownloadResult {
  /** Completed from what an earlier download had left. */
  readonly resumed: boolean
  /** It was there already, and nothing was requested. */
  readonly reused: boolean
  readonly sha256: string
  readonly sha256Verified: true
  readonly size: number
}

const fail = refuseBare('UPDATE_PARTIAL_UNUSABLE')

function validatePartialManifest(value: unknown, partialBytes: number, identity: DownloadIdentity) {
  const record = asRecord(value)
  const etag = assertStrongEtag(record.etag)
  const expectedBytes = normalizeExpectedBytes(record.expectedBytes, identity.maxBytes)
  literal(record.schemaVersion, 1, fail)
  for (const key of ['downloadUrl', 'version', 'sha256'] as const) literal(record[key], identity[key], fail)
  literal(expectedBytes, identity.expectedBytes ?? expectedBytes, fail)
  literal(etag, identity.etag ?? etag, fail)
  safeInteger(record.confirmedBytes, { min: 1, max: expectedBytes }, fail)
  literal(record.confirmedBytes, partialBytes, fail)
  return Object.freeze({ ...(record as unknown as PartialDownloadManifest), etag, expectedBytes })
}

/** Null unless the unfinished file on the disk is provably a part of this very download. */
export async function loadReusablePartial(targetPath: string, identity: DownloadIdentity) {
  const { manifestPath, partialPath } = partialPaths(targetPath)
  try {
    const [manifest, entry] = await Promise.all([
      readJsonFile(manifestPath, { maxBytes: MAX_MANIFEST_BYTES }),
      lstat(partialPath),
    ])
    return entry.isFile() ? validatePartialManifest(manifest, entry.size, identity) : null
  } catch {
    return null
  }
}

/** False without a record: one is written only of an unfinished file whose entity and total size are known. */
export async function persistPartialManifest(
  targetPath: string,
  identity: DownloadIdentity,
  confirmedBytes: number,
): Promise<boolean> {
  const { downloadUrl, etag, expectedBytes, sha256, version } = identity
  if (!etag || !expectedBytes || confirmedBytes <= 0 || confirmedBytes >= expectedBytes) return false
  await atomicWriteJson(partialPaths(targetPath).manifestPath, {
    confirmedBytes,
    downloadUrl,
    etag,
    expectedBytes,
    schemaVersion: 1,
    sha256,
    updatedAt: new Date().toISOString(),
    version,
  } satisfies PartialDownloadManifest)
  return true
}

export async function clearPartial(targetPath: string): Promise<void> {
  const { manifestPath, partialPath } = partialPaths(targetPath)
  await removeFileIfPresent(manifestPath)
  await removeFileIfPresent(partialPath)
}

/** Null unless the very installer that is wanted lies there already. `sha256` is in lower case. */
export async function tryReuseVerifiedInstaller(
  targetPath: string,
  sha256: string,
  expectedBytes: number | undefined,
  minBytes: number,
): Promise<InstallerDownloadResult | null> {
  try {
    const entry = await lstat(targetPath)
    const { size } = entry
    if (!entry.isFile() || size < minBytes || size !== (expectedBytes ?? size)) return null
    await assertWindowsPortableExecutable(targetPath, size)
    if ((await computeFileSha256(targetPath)) !== sha256) return null
    return Object.freeze({ resumed: false, reused: true, sha256, sha256Verified: true, size })
  } catch {
    return null
  }
}
