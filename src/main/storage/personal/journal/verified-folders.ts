/*
 * Proves that folders and files are real, lie where they should and have not been exchanged, and
 * writes JSON into folders proven that way. `ensureLevels` walks down from the personal parent and
 * underlies both folder functions. Their identities feed `writeJsonDurableInVerifiedDirectory`,
 * which asks for the folder again around each step and fails on the first difference. Reading
 * works alike for a single file, holding it open while its identity is compared.
 */
import {
  type BigIntStats,
  closeSync,
  constants,
  linkSync,
  mkdirSync,
  openSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  unlinkSync,
} from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { errorCode } from '#shared/kit/errors.ts'
import { replaceFileDurable } from '#main/platform/files/atomic-publish.ts'
import {
  descriptorStatus,
  isInsideOrSame,
  linkStatus,
  linkStatusIfPresent,
  samePath,
} from '#main/platform/files/paths.ts'
import { fsyncDirectory } from '#main/platform/files/scoped-directories.ts'
import { prettyJson } from '#main/platform/files/scoped-files.ts'
import { demand } from '../answers.ts'
import { isPresent } from './durable-json.ts'

// The hidden folder of the personal parent decides what may be opened or deleted, so its identity is proven before
// and after every step of a write.

export const LIFECYCLE_FOLDER = '.tessary-lifecycle-v1'
export const TOMBSTONE_FOLDER = 'delete-tombstones'

/** What an interrupted verified write leaves behind. */
export const VERIFIED_TEMPORARY_NAME = /^\..+\.json\.\d+\.\d+\.[0-9a-f]+\.tmp$/

const PARENT_LABEL = '个人画布目录'
const LIFECYCLE_LEVEL = { name: LIFECYCLE_FOLDER, label: '删除生命周期目录' }
const TOMBSTONE_LEVEL = { name: TOMBSTONE_FOLDER, label: '删除墓碑目录' }

export interface DirectoryIdentity {
  readonly canonicalPath: string
  readonly identityKey: string
}

/** A file or folder at one moment, in decimal texts. */
export interface StatIdentity {
  /**
   * Device and inode number, as in "16:42".
   */
  readonly identityKey: string
  /**
   * Nanoseconds since the epoch exceed what a Number holds exactly, so the value stays a text made
   * from a bigint.
   */
  readonly mtimeNs: string
  readonly size: string
}

export type CanonicalStatIdentity = StatIdentity & DirectoryIdentity

export interface VerifiedFolder {
  readonly directoryPath: string
  readonly identity: DirectoryIdentity
}

export function statIdentity({ dev, ino, mtimeNs, size }: BigIntStats): StatIdentity {
  return { identityKey: `${dev}:${ino}`, mtimeNs: String(mtimeNs), size: String(size) }
}

export const sameStatIdentity = (left: StatIdentity, right: StatIdentity): boolean =>
  left.identityKey === right.identityKey && left.size === right.size && left.mtimeNs === right.mtimeNs

/**
 * Leaves out the modification time, since adding or removing an entry changes it for a folder that
 * is still the same. An undefined `left` never matches.
 */
export const sameDirectory = (left: DirectoryIdentity | undefined, right: DirectoryIdentity): boolean =>
  left?.identityKey === right.identityKey && samePath(left.canonicalPath, right.canonicalPath)

export function strictFileIdentity(path: string, label: string): StatIdentity {
  const stat = linkStatus(path)
  demand(stat.isFile(), `${label}不是普通文件。`)
  return statIdentity(stat)
}

/**
 * With `expectedParent` null the check for being inside it is skipped, as for the topmost folder.
 */
export function assertOrdinaryCanonicalDirectory(
  path: string,
  expectedParent: string | null,
  label: string,
): DirectoryIdentity {
  const stat = linkStatusIfPresent(resolve(path))
  demand(stat?.isDirectory(), `${label}不是普通目录。`)
  const canonicalPath = realpathSync.native(path)
  // A link anywhere along the path makes the real path differ, so a plain folder reached through a
  // linked parent is refused too.
  demand(samePath(canonicalPath, path), `${label}包含目录联接、符号链接或重解析跳转。`)
  demand(!expectedParent || isInsideOrSame(expectedParent, canonicalPath), `${label}的真实路径超出个人画布目录。`)
  return { canonicalPath, identityKey: statIdentity(stat!).identityKey }
}

/**
 * Not recursive on purpose of the EEXIST error: a recursive `mkdirSync` would quietly accept a
 * folder that appeared after the caller found none.
 */
function makeFolder(path: string, label: string): void {
  try {
    mkdirSync(path)
  } catch (error) {
    demand(errorCode(error) !== 'EEXIST', `${label}在建立期间发生竞态。`)
    throw error
  }
}

function ensureLevels(parent: string, levels: readonly (typeof LIFECYCLE_LEVEL)[], create: boolean) {
  const base = assertOrdinaryCanonicalDirectory(parent, null, PARENT_LABEL)
  const proven = [{ directoryPath: resolve(parent), identity: base, label: PARENT_LABEL }]
  // Goes over every level found so far, not just the newest, because exchanging an upper folder
  // changes what the lower paths lead to.
  function proveAgain(): void {
    for (const { directoryPath, identity, label } of proven) {
      const found = assertOrdinaryCanonicalDirectory(directoryPath, base.canonicalPath, label)
      demand(sameDirectory(found, identity), `${label}身份已变化。`)
    }
  }
  for (const { name, label } of levels) {
    const above = proven.at(-1)!.directoryPath
    const directoryPath = join(above, name)
    if (!isPresent(directoryPath)) {
      // Stops at the first missing level, so nothing below it is looked at.
      if (!create) return null
      makeFolder(directoryPath, label)
    }
    const identity = assertOrdinaryCanonicalDirectory(directoryPath, base.canonicalPath, label)
    proven.push({ directoryPath, identity, label })
    proveAgain()
    if (!create) continue
    // Also when it was there already: an earlier creation may not have reached the disk.
    fsyncDirectory(above)
    // The sync takes time, so the levels are proven again before going deeper.
    proveAgain()
  }
  return proven.at(-1)!
}

/** Null when the folder is missing and not to be created. */
export function ensureSafePersonalLifecycleDirectory(parent: string, { create = false } = {}): VerifiedFolder | null {
  return ensureLevels(parent, [LIFECYCLE_LEVEL], create)
}

export function ensureSafeDeleteTombstoneDirectory(parent: string, { create = false } = {}): VerifiedFolder | null {
  return ensureLevels(parent, [LIFECYCLE_LEVEL, TOMBSTONE_LEVEL], create)
}

export interface VerifiedWriteOptions {
  /**
   * A target that already exists makes the write fail instead of being replaced.
   */
  readonly createOnly?: boolean
  /** Runs just before the target is replaced. */
  readonly verifyTarget?: () => void
}

/**
 * `verifyDirectory` has to look at the disk on every call; its first answer is the measure for the
 * later ones. If that answer is undefined, the write fails before the target is touched.
 */
export function writeJsonDurableInVerifiedDirectory(
  target: string,
  value: unknown,
  verifyDirectory: () => DirectoryIdentity | undefined,
  { createOnly = false, verifyTarget }: VerifiedWriteOptions = {},
): string {
  const first = verifyDirectory()
  const verifyFolder = () => demand(first && sameDirectory(verifyDirectory(), first), '删除生命周期目录身份已变化。')
  // Process id, time and random hex digits, in the shape that `VERIFIED_TEMPORARY_NAME`
  // recognises: `.x.json.4711.1234.8f3a.tmp`.
  const unique = `${process.pid}.${Date.now()}.${Math.random().toString(16).slice(2)}`
  // In the target's own folder, because a hard link or a rename cannot cross file systems.
  const tempPath = join(dirname(target), `.${basename(target)}.${unique}.tmp`)
  replaceFileDurable(target, prettyJson(value), {
    tempPath,
    beforeRename() {
      verifyFolder()
      strictFileIdentity(tempPath, '删除墓碑临时文件')
      // Last of the three checks, to leave as little as possible between it and the publishing
      // step.
      verifyTarget?.()
    },
    publish() {
      if (createOnly) {
        // A hard link fails when the target exists, while a rename could replace it. Removing the
        // temporary name then leaves the file under its final name.
        linkSync(tempPath, target)
        unlinkSync(tempPath)
      } else renameSync(tempPath, target)
      verifyFolder()
      strictFileIdentity(target, '删除墓碑')
    },
    discard: () => rmSync(tempPath, { force: true }),
  })
  verifyFolder()
  return target
}

export function writePersonalLifecycleJsonDurable(parent: string, fileName: string, value: unknown): string {
  // The pattern allows no separators, so the file stays directly in the lifecycle folder:
  // `index.json` passes, `a/b.json` does not.
  demand(/^[A-Za-z0-9._-]+\.json$/.test(fileName), '个人画布索引文件名无效。')
  // Has to come first, as the callback below only looks and never creates.
  ensureSafePersonalLifecycleDirectory(parent, { create: true })
  const folderIdentity = () => ensureSafePersonalLifecycleDirectory(parent)?.identity
  return writeJsonDurableInVerifiedDirectory(resolve(parent, LIFECYCLE_FOLDER, fileName), value, folderIdentity)
}

export function readOrdinaryFileStrict(path: string, label: string): { raw: string; identity: StatIdentity } {
  const identity = strictFileIdentity(path, label)
  // Where the platform has no `O_NOFOLLOW` the flag adds nothing, and the identity comparison
  // after opening has to notice an exchanged file.
  const descriptor = openSync(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0))
  const isHeld = () => sameStatIdentity(statIdentity(descriptorStatus(descriptor)), identity)
  try {
    demand(isHeld(), `${label}打开身份不匹配。`)
    const raw = readFileSync(descriptor, 'utf8')
    // Two different changes are covered. Writing into the file shows on the descriptor; replacing
    // it by a rename leaves the descriptor's file as it was, but the path then names another.
    demand(isHeld() && sameStatIdentity(strictFileIdentity(path, label), identity), `${label}在严格复读期间发生变化。`)
    return { raw, identity }
  } finally {
    closeSync(descriptor)
  }
}
