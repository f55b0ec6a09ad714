/*
 * Proves that a file on disk is the one its record describes, and deletes groups that pass. A
 * proof ties a path, an open descriptor and a SHA-256 digest together and carries the stat taken
 * after hashing. The group functions look for each asset in its promoted and staged places before
 * running that proof. Deletion takes the resulting proofs and repeats them, because a proof only
 * describes the moment it was made.
 */
import { createHash } from 'node:crypto'
import { type BigIntStats, closeSync, openSync, readSync, unlinkSync } from 'node:fs'
import { dirname } from 'node:path'
import { HEX64_PATTERN, orNull } from '#shared/kit/records.ts'
import { trimmedText } from '#shared/kit/values.ts'
import {
  descriptorStatus,
  isSingleLinkFile,
  linkStatus,
  linkStatusIfPresent,
  sameObject,
} from '#main/platform/files/paths.ts'
import { fsyncDirectory } from '#main/platform/files/scoped-directories.ts'
import { STREAM_CHUNK_BYTES } from '#main/platform/files/stable-reads.ts'
import type { GenerationPendingAsset, GenerationPendingEntry } from '../../records/results/journal-types.ts'
import { artifactRelativePath, stagingFilePath, type StagingRequest } from '#main/storage/grants/work/staging-paths.ts'

// A generated file is moved or removed only after its size, its digest and its place have been proven.

const NOT_ORDINARY = '生成图片文件身份不合法，拒绝操作。'

export interface FileProof {
  readonly filePath: string
  readonly stat: BigIntStats
}

export interface GroupProof extends FileProof {
  readonly asset: GenerationPendingAsset
}

export const fileExists = (path: string): boolean => linkStatusIfPresent(path) !== null

/**
 * Size and nanosecond modification time are compared as well, so a file rewritten in place between
 * two stats counts as changed.
 */
function sameFileObject(left: BigIntStats, right: BigIntStats): boolean {
  return sameObject(left, right) && left.size === right.size && left.mtimeNs === right.mtimeNs
}

/**
 * An absent or negative `expectedSize` skips the length check, while 0 demands an empty file.
 */
export function assertOrdinaryFileIdentity(path: string, expectedSize?: number): BigIntStats {
  const stat = linkStatus(path)
  if (!isSingleLinkFile(stat)) throw new Error(NOT_ORDINARY)
  if (expectedSize !== undefined && expectedSize >= 0 && Number(stat.size) !== expectedSize) {
    throw new Error('生成图片文件长度与声明身份不一致。')
  }
  return stat
}

/** Streams through one buffer; `afterChunk` is told how many chunks have been read. */
export function hashOpenFile(descriptor: number, size: number, afterChunk?: (count: number) => void): string {
  const hash = createHash('sha256')
  const buffer = Buffer.allocUnsafe(Math.min(size, STREAM_CHUNK_BYTES))
  // Short reads are allowed: if 10 bytes are wanted and 3 arrive, the next read starts at offset 3
  // and asks for at most 7. A size of 0 skips the loop and gives the digest of empty input.
  for (let offset = 0, chunks = 1; offset < size; chunks += 1) {
    const count = readSync(descriptor, buffer, 0, Math.min(buffer.length, size - offset), offset)
    // Without this, a file that ends early would loop forever, because `offset` would stop
    // growing.
    if (count === 0) throw new Error('生成图片文件读取不完整。')
    hash.update(buffer.subarray(0, count))
    offset += count
    afterChunk?.(chunks)
  }
  return hash.digest('hex')
}

export function assertExactFileIdentity(filePath: string, expectedSize: number, expectedSha256: string): FileProof {
  const expected = trimmedText(expectedSha256)
  if (!HEX64_PATTERN.test(expected)) throw new Error('生成图片摘要身份无效，拒绝操作。')
  const descriptor = openSync(filePath, 'r')
  try {
    const before = descriptorStatus(descriptor)
    // The path is compared with the descriptor already open, so the bytes hashed below belong to
    // the object the path names.
    const atPath = assertOrdinaryFileIdentity(filePath, expectedSize)
    if (!isSingleLinkFile(before) || !sameFileObject(before, atPath)) throw new Error(NOT_ORDINARY)
    const digest = hashOpenFile(descriptor, Number(before.size))
    const stat = descriptorStatus(descriptor)
    // The stat after hashing must equal both the first one and a new look at the path, which
    // catches a file changed or replaced during the read.
    const heldStill = [before, assertOrdinaryFileIdentity(filePath, expectedSize)].every((other) =>
      sameFileObject(stat, other),
    )
    if (!heldStill || digest !== expected) throw new Error('生成图片文件内容与 journal 身份不一致。')
    return { filePath, stat }
  } finally {
    closeSync(descriptor)
  }
}

function proveAsset(filePath: string, asset: GenerationPendingAsset): GroupProof {
  return { ...assertExactFileIdentity(filePath, asset.sizeBytes, asset.contentSha256), asset }
}

function placesOf(request: StagingRequest, asset: GenerationPendingAsset) {
  const promoted = artifactRelativePath(request, asset.promotedRelativePath)
  return { promoted, found: [promoted, stagingFilePath(request, asset.stagingFileName)].filter(fileExists) }
}

/** Each file in exactly one of its two places. */
export function proveUnreferencedGroupFiles(request: StagingRequest, entry: GenerationPendingEntry): GroupProof[] {
  return entry.assets.map((asset) => {
    // No match leaves `place` undefined and two matches fill `another`; both are refused. A
    // half-promoted group passes, with some files staged and others promoted.
    const [place, another] = placesOf(request, asset).found
    if (!place || another) throw new Error('生成 pending 组文件位置不唯一，保留恢复证据。')
    return proveAsset(place, asset)
  })
}

export function provePromotedGroupFiles(request: StagingRequest, entry: GenerationPendingEntry): GroupProof[] {
  return entry.assets.map((asset) => {
    const { promoted, found } = placesOf(request, asset)
    if (found.length !== 1 || found[0] !== promoted) throw new Error('生成 pending 组尚未完整晋级，保留恢复证据。')
    return proveAsset(promoted, asset)
  })
}

/**
 * The whole group is proven again before the first unlink, so one changed file stops the call
 * while all of them are still there.
 */
export function removeProvedGroupFiles(proofs: readonly GroupProof[]): void {
  for (const { filePath, stat, asset } of proofs) {
    const again = orNull(() => proveAsset(filePath, asset))
    if (!again || !sameFileObject(again.stat, stat)) throw new Error('生成 pending 文件在回收前发生变化。')
  }
  for (const { filePath } of proofs) {
    unlinkSync(filePath)
    fsyncDirectory(dirname(filePath))
  }
}
