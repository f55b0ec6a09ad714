/*
 * Opens files and folders that have been proven ordinary, and keeps proving that path and
 * descriptor mean the same object. An open goes from the path proof to `holdOpen`, which owns the
 * descriptor until the returned frozen object takes over its `close`. Reads check the identity
 * after the bytes are in, so a change during the read turns into an error instead of mixed
 * content. A rename witness uses the same holding but compares less, because its object is
 * expected to move.
 */
import { closeSync, openSync, readSync } from 'node:fs'
import { fileError } from './failures.ts'
import {
  assertOrdinaryAbsolutePath,
  assertOrdinaryOwnedFile,
  type FileIdentity,
  identityFromStat,
  sameIdentity,
  WITHOUT_CONTENT_SHAPE,
} from './owned-paths.ts'
import { descriptorStatus, isSingleLinkFile } from './paths.ts'

/** A proven file held open. Whoever receives it closes it. */
export interface StableFileHandle {
  readonly canonicalPath: string
  /** Its position is never moved here: a holder may stream from the start, and calls `verify` afterwards. */
  readonly descriptor: number
  /**
   * Taken from the descriptor at opening; later checks compare against this and it is never
   * refreshed.
   */
  readonly identity: FileIdentity
  readonly size: bigint
  readonly readBytes: () => Buffer
  /**
   * Throws on any difference and so never answers false.
   */
  readonly verify: () => true
  readonly close: () => void
}

export interface StableOpenOptions {
  /**
   * Inclusive limit in bytes; without it only the largest exact integer bounds the size.
   */
  readonly maxBytes?: number
}

/** Stands for an object across a rename, during which some volumes (exFAT) give it a new file index. */
export interface RenameWitness {
  readonly identity: FileIdentity
  /**
   * Answers the identity found at the new path, whose file index may differ from the one in
   * `identity`.
   */
  readonly verifyAt: (path: string) => FileIdentity
  readonly close: () => void
}

interface HeldDescriptor {
  readonly descriptor: number
  readonly isClosed: () => boolean
  readonly close: () => void
}

/** Opens the path and hands the descriptor to what `adopt` builds; closes it when `adopt` fails. */
function holdOpen<Holder>(path: string, adopt: (held: HeldDescriptor) => Holder): Holder {
  const descriptor = openSync(path, 'r')
  let closed = false
  function close(): void {
    // A second close must do nothing: the system may have given the number to another file by
    // then, and that one would be closed.
    if (closed) return
    closed = true
    closeSync(descriptor)
  }
  try {
    return adopt({ descriptor, isClosed: () => closed, close })
  } catch (error) {
    close()
    throw error
  }
}

/**
 * Repeats the whole path proof, so a link put in place of a parent folder or a second hard link
 * throws here before any comparison.
 */
const identityAt = (path: string) => assertOrdinaryAbsolutePath(path, { expectFile: true }).identity

function readWhole(descriptor: number, size: bigint): Buffer {
  if (size > Number.MAX_SAFE_INTEGER) throw new Error('受控文件过大。')
  const bytes = Buffer.alloc(Number(size))
  // A read may return fewer bytes than asked, so the loop goes on from `offset`. The explicit
  // position leaves the descriptor's own position alone. Zero bytes before the end means that the
  // file has shrunk, and an empty file skips the loop.
  for (let offset = 0; offset < bytes.length;) {
    const count = readSync(descriptor, bytes, offset, bytes.length - offset, offset)
    if (count === 0) throw new Error('受控文件读取不完整。')
    offset += count
  }
  return bytes
}

export function openStableOrdinaryFile(path: string, options: StableOpenOptions = {}): StableFileHandle {
  const { canonicalPath, identity: proven } = assertOrdinaryAbsolutePath(path, { expectFile: true })
  return holdOpen(canonicalPath, ({ descriptor, isClosed, close }) => {
    // The file could be exchanged between the proof and the open, so the descriptor is asked what
    // was really opened, and the path is proven once more below.
    const stat = descriptorStatus(descriptor)
    const identity = identityFromStat(stat)
    if (!isSingleLinkFile(stat) || !sameIdentity(identity, proven)) throw new Error('受控文件打开时身份发生变化。')
    if (stat.size > (options.maxBytes ?? Number.MAX_SAFE_INTEGER)) throw new Error('受控文件超过允许大小。')
    if (!sameIdentity(identityAt(canonicalPath), identity)) throw new Error('受控文件读取前身份发生变化。')

    // The number of a closed descriptor may already belong to another file.
    function openDescriptor(): number {
      if (isClosed()) throw fileError('EBADF', 'EBADF: bad file descriptor')
      return descriptor
    }
    function proveUnchanged(refusal: string): true {
      const held = identityFromStat(descriptorStatus(openDescriptor()))
      const atPath = identityAt(canonicalPath)
      // Both sides are needed: the descriptor shows edits to the held file, the path shows that
      // another file has taken its place.
      if (!sameIdentity(held, identity) || !sameIdentity(atPath, identity)) throw new Error(refusal)
      return true
    }
    function readBytes(): Buffer {
      // Reads the size seen at opening. Bytes appended since are left out here, and the check that
      // follows refuses them.
      const bytes = readWhole(openDescriptor(), stat.size)
      proveUnchanged('受控文件读取期间身份发生变化。')
      return bytes
    }
    const verify = () => proveUnchanged('受控文件身份已经变化。')
    return Object.freeze({ canonicalPath, descriptor, identity, size: stat.size, readBytes, verify, close })
  })
}

export function openStableOwnedFile(root: string, targetPath: string, options?: StableOpenOptions): StableFileHandle {
  return openStableOrdinaryFile(assertOrdinaryOwnedFile(root, targetPath).canonicalPath, options)
}

/** Reads a freshly opened handle whole and closes it, whatever happens. */
export function readAndClose(handle: StableFileHandle): Buffer {
  try {
    return handle.readBytes()
  } finally {
    handle.close()
  }
}

export function openOrdinaryRenameWitness(path: string, { expectDirectory = false } = {}): RenameWitness {
  const expectation = { expectDirectory, expectFile: !expectDirectory }
  const { canonicalPath, identity } = assertOrdinaryAbsolutePath(path, expectation)
  return holdOpen(canonicalPath, ({ descriptor, isClosed, close }) => {
    // Asks the descriptor afresh at each comparison, since the file index may change with the
    // rename. Device, index and link count must agree; size and time are left out.
    const holds = (other: FileIdentity) =>
      sameIdentity(identityFromStat(descriptorStatus(descriptor)), other, WITHOUT_CONTENT_SHAPE)
    if (!holds(identity)) throw new Error('受控改名对象打开时身份发生变化。')

    function verifyAt(newPath: string): FileIdentity {
      // `holds` uses the bare descriptor number, so this test has to come before it.
      if (isClosed()) throw new Error('受控改名句柄已关闭。')
      const found = assertOrdinaryAbsolutePath(newPath, expectation).identity
      if (!holds(found)) throw new Error('受控改名目标不是原对象。')
      return found
    }
    return Object.freeze({ identity, verifyAt, close })
  })
}
