/*
 * Reads a package from front to back through one descriptor: header, manifest, then the frames in
 * manifest order. Sizes are checked before memory is taken for them, and each frame is hashed
 * while its chunks go to the hooks. The file's identity, size and modification time are compared
 * before and after, so hooks run before the final verdict. Entry bytes are returned just for those
 * the caller asked to hold.
 */
import { createHash } from 'node:crypto'
import { closeSync, openSync, readSync } from 'node:fs'
import { fileError } from '#main/platform/files/failures.ts'
import { descriptorStatus, isSingleLinkFile, sameObject } from '#main/platform/files/paths.ts'
import { assertOrdinaryFilePath, STREAM_CHUNK_BYTES } from '#main/platform/files/stable-reads.ts'
import {
  canonicalJson,
  expectedKindForExtension,
  LIMITS,
  type PortableManifestEntry,
  type PortablePackageManifest,
  validateManifest,
} from './manifest.ts'
import { FRAME_PREFIX_BYTES, HEADER_BYTES, MAGIC, packageSize } from './package-size.ts'

/** What a hook receives is unproven until `readPackageFile` has returned: write it only where it can be removed. */
export interface PackageReadOptions {
  /** An open one of the same file, which stays open and keeps its position. */
  readonly descriptor?: number
  readonly materializeEntry?: (entry: PortableManifestEntry) => boolean
  readonly onEntryStart?: (entry: PortableManifestEntry) => void
  /** The chunk is valid only during the call. */
  readonly onEntryChunk?: (entry: PortableManifestEntry, chunk: Uint8Array) => void
  readonly onEntryEnd?: (entry: PortableManifestEntry) => void
}

export interface ReadEntry extends PortableManifestEntry {
  readonly bytes?: Buffer
}

export interface ReadPackage {
  readonly manifest: PortablePackageManifest
  readonly entries: readonly ReadEntry[]
}

/**
 * Byte 18 of the header; another value finds no kind and is refused.
 */
const KIND_OF_CODE: Readonly<Record<number, string>> = { 1: 'canvas', 2: 'project' }

function ensure(condition: unknown, code: string): asserts condition {
  if (!condition) throw fileError(code)
}

/**
 * `readSync` may deliver less than asked, hence the loop; zero bytes means the file ended early.
 * Explicit positions leave the descriptor's own position where it was.
 */
function readExactly(descriptor: number, buffer: Buffer, position: number): Buffer {
  for (let offset = 0; offset < buffer.length;) {
    const count = readSync(descriptor, buffer, offset, buffer.length - offset, position + offset)
    ensure(count > 0, 'PORTABLE_FRAME_TRUNCATED')
    offset += count
  }
  return buffer
}

function readManifest(descriptor: number, filePath: string, size: number) {
  ensure(size >= HEADER_BYTES, 'PORTABLE_MAGIC_INVALID')
  const header = readExactly(descriptor, Buffer.alloc(HEADER_BYTES), 0)
  ensure(header.toString('latin1', 0, MAGIC.length) === MAGIC, 'PORTABLE_MAGIC_INVALID')
  ensure(header.readUInt16LE(16) === 1 && header[19] === 0, 'PORTABLE_FORMAT_VERSION_INVALID')
  const kind = KIND_OF_CODE[header[18]!]
  ensure(kind && expectedKindForExtension(filePath) === kind, 'PORTABLE_KIND_EXTENSION_MISMATCH')
  const length = header.readUInt32LE(20)
  // The length comes from the file, so it is bounded before a buffer of that size is allocated.
  const isPossible = length >= 1 && length <= LIMITS.manifestBytes && HEADER_BYTES + length <= size
  ensure(isPossible, 'PORTABLE_MANIFEST_SIZE_INVALID')

  const bytes = readExactly(descriptor, Buffer.alloc(length), HEADER_BYTES)
  // Without `ignoreBOM` a byte-order mark would be dropped in silence.
  const text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  const manifest = validateManifest(JSON.parse(text))
  // Parsing forgets spaces, key order and repeated keys. Writing the manifest again and comparing
  // brings such differences to light.
  ensure(canonicalJson(manifest) === text, 'PORTABLE_MANIFEST_NONCANONICAL')
  ensure(manifest.kind === kind, 'PORTABLE_KIND_MISMATCH')
  // With the size known in advance, a cut or lengthened file is refused before a hook has run.
  const expectedSize = packageSize(manifest, length)
  ensure(size <= expectedSize, 'PORTABLE_TRAILING_BYTES')
  ensure(size === expectedSize, 'PORTABLE_FRAME_TRUNCATED')
  return { manifest, framesAt: HEADER_BYTES + length }
}

/** Proves every byte of the file, from the first check to the last the same one. */
export function readPackageFile(filePath: string, options: PackageReadOptions = {}): ReadPackage {
  const { resolved, stat: proven } = assertOrdinaryFilePath(filePath)
  const descriptor = options.descriptor ?? openSync(resolved, 'r')
  try {
    const opened = descriptorStatus(descriptor)
    // The path was examined before the file was opened. This comparison ties the descriptor to
    // that same file and refuses one with a second hard link.
    ensure(isSingleLinkFile(opened) && sameObject(opened, proven), 'PORTABLE_SOURCE_NOT_ORDINARY')
    const { manifest, framesAt } = readManifest(descriptor, resolved, Number(opened.size))
    const entries = readFrames(descriptor, manifest, framesAt, Number(opened.size), options)
    const held = descriptorStatus(descriptor)
    const isUnchanged = sameObject(held, opened) && held.size === opened.size && held.mtimeNs === opened.mtimeNs
    // The path is examined again because another file may have taken its name while the descriptor
    // still held the first.
    ensure(isUnchanged && sameObject(assertOrdinaryFilePath(filePath).stat, opened), 'PORTABLE_SOURCE_CHANGED')
    return { manifest, entries }
  } finally {
    // A descriptor that the caller supplied remains the caller's to close.
    if (options.descriptor === undefined) closeSync(descriptor)
  }
}

function readFrames(
  descriptor: number,
  manifest: PortablePackageManifest,
  framesAt: number,
  size: number,
  options: PackageReadOptions,
): ReadEntry[] {
  const prefix = Buffer.alloc(FRAME_PREFIX_BYTES)
  // One buffer serves all chunks of all frames, so a hook that keeps a chunk would see it
  // overwritten; it has to copy.
  const buffer = Buffer.allocUnsafe(STREAM_CHUNK_BYTES)
  let position = framesAt
  let materialized = 0

  function readFrame(entry: PortableManifestEntry, index: number): ReadEntry {
    readExactly(descriptor, prefix, position)
    position += FRAME_PREFIX_BYTES
    const length = Number(entry.byteLength)
    // The prefix repeats the entry's place and length, which have to agree with the manifest.
    const isExpected = prefix.readUInt32LE(0) === index && prefix.readBigUInt64LE(4) === BigInt(length)
    ensure(isExpected && length <= size - position, 'PORTABLE_FRAME_INVALID')
    const isHeld = options.materializeEntry?.(entry) === true
    if (isHeld) {
      // Counted across all frames and tested before allocation, so many small entries cannot pass
      // the total limit either.
      materialized += length
      const fits = length <= LIMITS.materializedEntryBytes && materialized <= LIMITS.materializedTotalBytes
      ensure(fits, 'PORTABLE_MATERIALIZE_LIMIT_EXCEEDED')
    }
    const bytes = isHeld ? Buffer.alloc(length) : undefined
    const hash = createHash('sha256')
    options.onEntryStart?.(entry)
    // An empty entry skips the loop, and its digest is that of no bytes.
    for (let offset = 0; offset < length;) {
      const chunk = buffer.subarray(0, Math.min(buffer.length, length - offset))
      readExactly(descriptor, chunk, position)
      hash.update(chunk)
      bytes?.set(chunk, offset)
      options.onEntryChunk?.(entry, chunk)
      offset += chunk.length
      position += chunk.length
    }
    // The chunks have been handed out by now, so `onEntryEnd` is the first sign that this entry's
    // content matched.
    ensure(hash.digest('hex') === entry.sha256, 'PORTABLE_DIGEST_MISMATCH')
    options.onEntryEnd?.(entry)
    return { ...entry, ...(bytes && { bytes }) }
  }

  // Frames have no index to jump by: each call starts where the last one left `position`, so they
  // must run in order.
  const entries = manifest.entries.map(readFrame)
  ensure(position === size, 'PORTABLE_TRAILING_BYTES')
  return entries
}
