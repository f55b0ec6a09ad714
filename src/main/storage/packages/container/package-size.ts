/*
 * Holds the fixed measures of the container and computes from them how large a package is. The
 * reader compares that size with the file; the free-space check takes a required size as decimal
 * text.
 */
import { statfsSync } from 'node:fs'
import { dirname } from 'node:path'
import { fileError } from '#main/platform/files/failures.ts'
import { canonicalJson, isDecimalU64, type PortablePackageManifest } from './manifest.ts'

export const MAGIC = 'TESSARYPORTABLE1'
/**
 * 16 bytes of magic, 2 of version, 1 of kind, 1 zero, 4 of manifest length.
 */
export const HEADER_BYTES = 24
/** The place of the entry and its length. */
export const FRAME_PREFIX_BYTES = 12

/**
 * A manifest of 500 bytes with two entries totalling 3 gives 24 + 500 + 24 + 3 = 551.
 */
export const packageSize = (manifest: PortablePackageManifest, manifestBytes: number): number =>
  HEADER_BYTES + manifestBytes + FRAME_PREFIX_BYTES * manifest.entries.length + Number(manifest.totalBytes)

export const writtenPackageSize = (manifest: PortablePackageManifest): number =>
  packageSize(manifest, Buffer.byteLength(canonicalJson(manifest)))

interface VolumeStatus {
  readonly bavail: bigint
  readonly bsize: bigint
}

/** Answers the free bytes of the volume that holds `targetPath`, which need not exist. */
export function assertFreeSpace(
  targetPath: string,
  requiredBytes: string,
  volumeOf: (folder: string) => VolumeStatus = (folder) => statfsSync(folder, { bigint: true }),
): bigint {
  if (!isDecimalU64(requiredBytes)) throw fileError('PORTABLE_FREE_SPACE_REQUIREMENT_INVALID')
  // Asks about the parent folder, which does have to exist.
  const { bavail, bsize } = volumeOf(dirname(targetPath))
  if (bavail < 0n || bsize < 0n) throw fileError('PORTABLE_FREE_SPACE_UNAVAILABLE')
  if (bavail * bsize < BigInt(requiredBytes)) throw fileError('PORTABLE_FREE_SPACE_INSUFFICIENT')
  return bavail * bsize
}
