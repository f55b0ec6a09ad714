/*
 * Exchanges a path for a random id, and the id later for the path, provided that the same file or
 * folder still stands there. Issuing validates the path, records its identity and, for a package,
 * opens the file; consuming checks all of it again and marks the record as used; `verifyConsumed`
 * repeats the check during long work, and `complete` closes the file and drops the record. The
 * records live in one map per store, and unused ones are dropped by a timer. The path and identity
 * helpers are exported and work without a store.
 */
import { randomUUID } from 'node:crypto'
import { type BigIntStats, closeSync, openSync, realpathSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import {
  descriptorStatus,
  IS_WINDOWS,
  linkStatus,
  linkStatusIfPresent,
  pathPrefixes,
} from '#main/platform/files/paths.ts'

// A page never names a path. What the user chose is kept here under an id that is good for one use, and for the very
// file or folder that was chosen.

export const DEFAULT_TTL_MS = 300_000
export const DEFAULT_MAX_RECORDS = 64
export const DEFAULT_MAX_PER_OWNER = 8
export const VALID_KINDS = ['package-source', 'export-target', 'project-source', 'project-target-parent'] as const
export type CapabilityKind = (typeof VALID_KINDS)[number]

/** Numbers as decimal texts. */
export type PortablePathIdentity =
  | { readonly exists: false }
  | {
      readonly exists: true
      readonly dev: string
      readonly ino: string
      readonly nlink: string
      readonly size: string
      readonly isFile: boolean
      readonly isDirectory: boolean
      readonly mtimeNs: string
    }

interface CapabilityTarget {
  readonly canonicalPath: string
  readonly identity: PortablePathIdentity
  /** Of an export target. */
  readonly parentPath?: string
  readonly parentIdentity?: PortablePathIdentity
}

export interface PortableCapability extends CapabilityTarget {
  readonly capabilityId: string
  readonly kind: CapabilityKind
  readonly ownerKey: string
  readonly issuedAt: number
  readonly expiresAt: number
  readonly consumed: boolean
  readonly consumedAt?: number
  /** Of a package: an import reads the file that was chosen, never one that took its place. */
  readonly descriptor?: number
  readonly openedIdentity?: PortablePathIdentity
}

const CONTAINS_LINK = '路径包含链接或联接点。'

function ensure(condition: unknown, sentence: string): asserts condition {
  if (!condition) throw new Error(sentence)
}

const identityOf = (stat: BigIntStats): PortablePathIdentity => ({
  exists: true,
  dev: String(stat.dev),
  ino: String(stat.ino),
  nlink: String(stat.nlink),
  size: String(stat.size),
  isFile: stat.isFile(),
  isDirectory: stat.isDirectory(),
  mtimeNs: String(stat.mtimeNs ?? 0),
})

/**
 * `mayBeMissing` excuses only absence: a link at the path is refused either way.
 */
export function statIdentity(path: string, mayBeMissing = false): PortablePathIdentity {
  const stat = mayBeMissing ? linkStatusIfPresent(path) : linkStatus(path)
  if (!stat) return { exists: false }
  ensure(!stat.isSymbolicLink(), CONTAINS_LINK)
  return identityOf(stat)
}

/** A folder's count of links is left out: on some systems it follows the number of its subfolders. */
export function sameIdentity(left?: PortablePathIdentity, right?: PortablePathIdentity): boolean {
  if (!left || !right || left.exists !== right.exists) return false
  // Two absent paths count as the same, which is how an export target that did not exist is found
  // to be still free.
  if (!left.exists || !right.exists) return true
  const isSameObject = left.dev === right.dev && left.ino === right.ino
  return isSameObject && (left.nlink === right.nlink || (left.isDirectory && right.isDirectory))
}

/**
 * Being the same object is not enough for a package: size and modification time must agree too, so
 * that writing into the file is noticed. Two absent files do not pass here, unlike in
 * `sameIdentity`.
 */
function sameStableFileIdentity(left?: PortablePathIdentity, right?: PortablePathIdentity): boolean {
  if (!sameIdentity(left, right) || !left?.exists || !right?.exists) return false
  return left.isFile && right.isFile && left.size === right.size && left.mtimeNs === right.mtimeNs
}

/**
 * With a second hard link, the same contents could be changed through another name.
 */
const isSingleFile = (identity: PortablePathIdentity) => identity.exists && identity.isFile && identity.nlink === '1'
const isFolder = (identity: PortablePathIdentity) => identity.exists && identity.isDirectory

/**
 * Checks each step from the root down to the path, since a link in any folder on the way would
 * lead elsewhere. Comparing with the real path also catches redirections that are not reported as
 * symbolic links. On Windows the case of letters is ignored, because the real path may be spelled
 * differently from the given one.
 */
export function assertOrdinaryPathChain(path: string, mayBeMissing = false): void {
  const comparable = (text: string) => (IS_WINDOWS ? text.toLocaleLowerCase('en-US') : text)
  const prefixes = pathPrefixes(resolve(path))
  for (const [index, prefix] of prefixes.entries()) {
    // Only the last part may be absent, as with a file still to be exported; the folders above it
    // are not excused.
    if (mayBeMissing && index === prefixes.length - 1 && !linkStatusIfPresent(prefix)) return
    ensure(!linkStatus(prefix).isSymbolicLink(), CONTAINS_LINK)
    ensure(comparable(realpathSync.native(prefix)) === comparable(prefix), CONTAINS_LINK)
  }
}

export function canonicalPath(path: string, mayBeMissing = false): string {
  const resolved = resolve(path)
  assertOrdinaryPathChain(resolved, mayBeMissing)
  if (!mayBeMissing || linkStatusIfPresent(resolved)) return realpathSync.native(resolved)
  // An absent path has no real path, so the folder is resolved and the name is joined to it
  // unchanged.
  return join(realpathSync.native(dirname(resolved)), basename(resolved))
}

function validateFolder(path: string, sentence = '目标父目录无效。'): CapabilityTarget {
  const folder = canonicalPath(path)
  const identity = statIdentity(folder)
  ensure(isFolder(identity), sentence)
  return { canonicalPath: folder, identity }
}

/**
 * Gives the canonical path and identity that a record keeps, and is run again on consuming, so
 * both moments apply the same rules.
 */
export function validateCapabilityTarget(kind: CapabilityKind, path: string): CapabilityTarget {
  if (kind === 'package-source') {
    const source = canonicalPath(path)
    const identity = statIdentity(source)
    ensure(isSingleFile(identity), '包源必须是单链接普通文件。')
    return { canonicalPath: source, identity }
  }
  // Both project kinds name an existing folder.
  if (kind !== 'export-target') return validateFolder(path)
  const resolved = resolve(path)
  assertOrdinaryPathChain(resolved, true)
  // The folder is recorded along with the target: for `/a/b/new.kelpflow` that is `/a/b`. A target
  // that does not exist yet has no identity of its own to hold on to.
  const parent = validateFolder(dirname(resolved), '导出目标父目录无效。')
  const target = join(parent.canonicalPath, basename(resolved))
  const identity = statIdentity(target, true)
  // An existing file may be chosen as the target, but not a folder or a file with several hard
  // links.
  ensure(!identity.exists || isSingleFile(identity), '导出目标必须是单链接普通文件。')
  return {
    canonicalPath: target,
    identity,
    parentPath: parent.canonicalPath,
    parentIdentity: parent.identity,
  }
}

function openSource(target: CapabilityTarget): Pick<PortableCapability, 'descriptor' | 'openedIdentity'> {
  const descriptor = openSync(target.canonicalPath, 'r')
  try {
    // The path was checked before it was opened, and another file could have taken its place in
    // between. Comparing the opened file with the checked one settles which file the descriptor
    // belongs to.
    const openedIdentity = identityOf(descriptorStatus(descriptor))
    const isChosen = sameStableFileIdentity(openedIdentity, target.identity) && isSingleFile(openedIdentity)
    ensure(isChosen, '包源在授权期间发生变化。')
    return { descriptor, openedIdentity }
  } catch (error) {
    // No record holds the descriptor yet, so nothing else would close it.
    closeSync(descriptor)
    throw error
  }
}

export interface CapabilityStoreSettings {
  readonly now?: () => number
  readonly ttlMs?: number
  readonly maxRecords?: number
  readonly maxPerOwner?: number
}

export interface CapabilityStore {
  readonly issue: (request: {
    readonly kind: CapabilityKind
    readonly canonicalPath: string
    readonly ownerKey?: string
  }) => string
  readonly consume: (capabilityId: unknown, kind: CapabilityKind) => PortableCapability
  /** For the steps of a long operation; `committedTarget` after the export stands in its place. */
  readonly verifyConsumed: (record: PortableCapability, state?: { readonly committedTarget?: boolean }) => true
  /** Whoever consumed a package ends its work first: its number would be another file's. */
  readonly complete: (record: PortableCapability) => boolean
  readonly release: (capabilityId: unknown, owner?: string | readonly CapabilityKind[]) => boolean
  readonly releaseOwner: (ownerKey: string) => number
  readonly records: ReadonlyMap<string, PortableCapability>
}

interface StoredCapability extends PortableCapability {
  consumed: boolean
  consumedAt?: number
  isClosed?: boolean
  readonly expiryTimer?: NodeJS.Timeout
}

export function createCapabilityStore({
  now = Date.now,
  ttlMs = DEFAULT_TTL_MS,
  maxRecords = DEFAULT_MAX_RECORDS,
  maxPerOwner = DEFAULT_MAX_PER_OWNER,
}: CapabilityStoreSettings = {}): CapabilityStore {
  const records = new Map<string, StoredCapability>()

  function close(record: StoredCapability): void {
    const { descriptor, isClosed } = record
    // Marked before closing, so a second call does nothing. The system reuses descriptor numbers,
    // and closing one twice could hit a file opened since.
    record.isClosed = true
    if (descriptor !== undefined && !isClosed) ignoringFailure(() => closeSync(descriptor))
  }

  function withdraw(record: PortableCapability): boolean {
    const stored = records.get(record.capabilityId)
    // The very object must be stored, not merely one with the same id. Only the call that removes
    // it gets true, which is why completing twice answers true and then false.
    if (!stored || stored !== record) return false
    clearTimeout(stored.expiryTimer)
    return records.delete(record.capabilityId)
  }

  function complete(record: PortableCapability): boolean {
    // Closing does not depend on the map: a consumed package whose owner was released has no
    // record there any more, but its file is still open.
    close(record as StoredCapability)
    return withdraw(record)
  }

  /** An operation may still read a consumed package: it finds the record gone, and closes the file itself. */
  const release = (record: PortableCapability) => (record.consumed ? withdraw(record) : complete(record))

  const ownedBy = (ownerKey: string) => [...records.values()].filter((record) => record.ownerKey === ownerKey)
  const isSourceUnchanged = ({ descriptor, openedIdentity }: PortableCapability) =>
    descriptor !== undefined && sameStableFileIdentity(identityOf(descriptorStatus(descriptor)), openedIdentity)

  function assertUnchanged(record: StoredCapability): void {
    const found = validateCapabilityTarget(record.kind, record.canonicalPath)
    const isSource = record.kind === 'package-source'
    // Folders and export targets are compared as objects only, because a folder's modification
    // time changes whenever something is added to it.
    const isSame = isSource ? sameStableFileIdentity : sameIdentity
    ensure(isSame(found.identity, record.identity), '路径身份已经变化。')
    const hasSameParent = !record.parentIdentity || sameIdentity(found.parentIdentity, record.parentIdentity)
    ensure(hasSameParent, '目标父目录身份已经变化。')
    // The path and the open descriptor are checked separately: the first shows that the chosen
    // name still leads to the file, the second that the file held open is as it was.
    ensure(!isSource || isSourceUnchanged(record), '已打开的包源身份已经变化。')
  }

  return Object.freeze<CapabilityStore>({
    records,
    complete,
    issue({ kind, canonicalPath: path, ownerKey = 'unscoped' }) {
      ensure(VALID_KINDS.includes(kind), '能力类型无效。')
      // Both limits count consumed records too, until they are completed or released. They are
      // checked before a package is opened, so a refusal leaves no descriptor behind.
      ensure(records.size < maxRecords, '路径能力数量已达安全上限。')
      ensure(ownedBy(ownerKey).length < maxPerOwner, '当前窗口的路径能力数量已达安全上限。')
      const target = validateCapabilityTarget(kind, path)
      const opened = kind === 'package-source' ? openSource(target) : {}
      const capabilityId = randomUUID()
      const issuedAt = now()
      // Fires a millisecond after the last valid moment, since `consume` still accepts an id at
      // exactly `expiresAt`. `unref` keeps a waiting timer from holding the process open.
      const expiryTimer = setTimeout(
        () => {
          const record = records.get(capabilityId)
          // Looked up by id because the stored object is only built below. A consumed record is
          // left to whoever is using it.
          if (record && !record.consumed) complete(record)
        },
        Math.max(1, ttlMs + 1),
      ).unref()
      const expiresAt = issuedAt + ttlMs
      const record = { capabilityId, kind, ownerKey, issuedAt, expiresAt, consumed: false, expiryTimer }
      records.set(capabilityId, { ...record, ...target, ...opened })
      return capabilityId
    },
    consume(capabilityId, kind) {
      const record = records.get(String(capabilityId))
      // An unknown id and a wrong kind get the same answer, and neither touches the record.
      ensure(record?.kind === kind, '路径能力无效。')
      ensure(!record.consumed, '路径能力已经使用。')
      try {
        ensure(now() <= record.expiresAt, '路径能力已经过期。')
        assertUnchanged(record)
      } catch (error) {
        // An expired or changed target is not given a second try: the record goes and a package's
        // file is closed.
        complete(record)
        throw error
      }
      // Nothing is awaited between the checks and this line, so two callers cannot both consume
      // one id.
      record.consumed = true
      record.consumedAt = now()
      clearTimeout(record.expiryTimer)
      return record
    },
    verifyConsumed(record, { committedTarget = false } = {}) {
      // Fails as well once the owner was released, which stops long work at its next check.
      ensure(record.consumed && records.get(record.capabilityId) === record, '路径能力尚未使用。')
      if (record.kind === 'package-source') {
        // A package is judged by its descriptor alone. Renaming or replacing the file at its path
        // does not disturb an import that is already reading.
        ensure(isSourceUnchanged(record), '长流操作期间包源身份已经变化。')
        return true
      }
      // An export target is judged by its parent folder, the project kinds by the folder itself.
      const folder = validateFolder(record.parentPath ?? record.canonicalPath)
      const isSameFolder = sameIdentity(folder.identity, record.parentIdentity ?? record.identity)
      ensure(isSameFolder, '长流操作期间父目录身份已经变化。')
      if (record.kind !== 'export-target') return true
      const target = statIdentity(record.canonicalPath, true)
      // A finished export may have put a new file in place, whose identity differs from the
      // recorded one, so only its form is checked.
      if (committedTarget) ensure(isSingleFile(target), '导出提交结果不是单链接普通文件。')
      else ensure(sameIdentity(target, record.identity), '导出前目标身份已经变化。')
      return true
    },
    release(capabilityId, owner) {
      const record = records.get(String(capabilityId))
      if (!record) return false
      // A text must be the record's owner. A list of kinds releases only an unused record of one
      // of them, and without `owner` any record may go.
      const isReleasable =
        typeof owner === 'string'
          ? record.ownerKey === owner
          : !owner || (!record.consumed && owner.includes(record.kind))
      return isReleasable && release(record)
    },
    // `ownedBy` returns a fresh array, so records can leave the map while it is walked. The length
    // counts those that were in fact removed.
    releaseOwner: (ownerKey) => ownedBy(ownerKey).filter(release).length,
  })
}
