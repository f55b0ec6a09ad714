/*
 * Proves that an absolute path reaches its object through real folders and no links, and describes
 * that object by an identity that can be compared later. The central proof walks the path from the
 * top, asks the system for the real path, then looks at the last entry again and demands the same
 * identity. Containment in a root is decided by path arithmetic on top of such proofs. Folder
 * creation repeats the proof at each level before going one deeper.
 */
import { type BigIntStats, mkdirSync, realpathSync } from 'node:fs'
import { isAbsolute, join, resolve } from 'node:path'
import { errorCode } from '#shared/kit/errors.ts'
import { isInside, isSingleLinkFile, isSingleName, IS_WINDOWS, linkStatus, pathPrefixes, samePath } from './paths.ts'

// Proofs that a path leads through ordinary folders only. Nothing is cached: each call is fresh evidence.

/** Every field is the decimal text of a 64-bit value. */
export interface FileIdentity {
  readonly dev: string
  readonly ino: string
  /**
   * Together with `size` this is the content shape, which comparisons may leave out.
   */
  readonly mtimeNs: string
  readonly nlink: string
  readonly size: string
}

export interface PathProof {
  readonly canonicalPath: string
  readonly identity: FileIdentity
  readonly stat: BigIntStats
}

export interface PathExpectation {
  readonly expectDirectory?: boolean
  readonly expectFile?: boolean
}

const CONTAINS_LINK = '受控文件路径包含链接或联接点。'
const CHANGED_DURING_PROOF = '受控文件路径核验时身份发生变化。'

/** For folders, whose time changes with their entries, and for objects compared across a rename. */
export const WITHOUT_CONTENT_SHAPE = Object.freeze({ includeContentShape: false })

export function identityFromStat(stat: BigIntStats): FileIdentity {
  return Object.freeze({
    dev: String(stat.dev),
    ino: String(stat.ino),
    mtimeNs: String(stat.mtimeNs ?? 0),
    nlink: String(stat.nlink),
    size: String(stat.size),
  })
}

/**
 * A missing side never matches, not even another missing side. The link count is compared even
 * without the content shape, so a new hard link to a file breaks the match.
 */
export function sameIdentity(
  left: FileIdentity | null | undefined,
  right: FileIdentity | null | undefined,
  { includeContentShape = true }: { readonly includeContentShape?: boolean } = {},
): boolean {
  if (!left || !right || left.dev !== right.dev || left.ino !== right.ino || left.nlink !== right.nlink) return false
  return !includeContentShape || (left.size === right.size && left.mtimeNs === right.mtimeNs)
}

interface Walk {
  readonly components: readonly { readonly path: string; readonly stat: BigIntStats }[]
  readonly leaf: FileIdentity
}

function walkComponents(resolved: string): Walk {
  // For `/a/b/file` this looks at `/a`, `/a/b` and `/a/b/file` in turn. Links are tested first,
  // because a link's own status is no directory either and would get the wrong refusal. The last
  // component may be of any kind here.
  const components = pathPrefixes(resolved).map((path, index, all) => {
    const stat = linkStatus(path)
    if (stat.isSymbolicLink()) throw new Error(CONTAINS_LINK)
    if (index < all.length - 1 && !stat.isDirectory()) throw new Error('受控文件路径不是普通目录。')
    return { path, stat }
  })
  // The file-system root has no prefixes below it, so its status is read directly.
  return { components, leaf: identityFromStat(components.at(-1)?.stat ?? linkStatus(resolved)) }
}

/** On Windows a short name or a namespace prefix is no link, as long as both spellings lead to one object. */
function verifyAlias(requested: Walk, canonicalPath: string): void {
  const canonical = walkComponents(canonicalPath)
  // The real path must be its own real path; otherwise something on the way changed since it was
  // asked for.
  if (!samePath(realpathSync.native(canonicalPath), canonicalPath)) throw new Error('受控文件真实路径不稳定。')
  // Looks at the requested spelling a second time, after the canonical one was walked, so a folder
  // swapped in between is noticed. Times are left out because folders change theirs when entries
  // come and go.
  for (const { path, stat } of requested.components) {
    const now = linkStatus(path)
    if (now.isSymbolicLink()) throw new Error(CONTAINS_LINK)
    if (!sameIdentity(identityFromStat(stat), identityFromStat(now), WITHOUT_CONTENT_SHAPE)) {
      throw new Error(CHANGED_DURING_PROOF)
    }
  }
  // Both spellings must end at one object, here with size and time included.
  if (!sameIdentity(requested.leaf, canonical.leaf)) throw new Error(CHANGED_DURING_PROOF)
}

export function assertOrdinaryAbsolutePath(path: unknown, expectation: PathExpectation = {}): PathProof {
  if (typeof path !== 'string' || path.trim() === '' || !isAbsolute(path)) throw new Error('受控文件路径无效。')
  const resolved = resolve(path)
  // The walk has to look at each entry itself, since the real path below follows links silently.
  const walk = walkComponents(resolved)
  const canonicalPath = realpathSync.native(resolved)
  if (!samePath(canonicalPath, resolved)) {
    // Elsewhere than on Windows, a real path that differs from the resolved one is refused as a
    // link without further inquiry.
    if (!IS_WINDOWS) throw new Error(CONTAINS_LINK)
    verifyAlias(walk, canonicalPath)
  }
  // A second look at the last entry, compared with the walk's, covers the time that the real path
  // lookup took.
  const stat = linkStatus(resolved)
  const identity = identityFromStat(stat)
  if (!sameIdentity(identity, walk.leaf)) throw new Error(CHANGED_DURING_PROOF)
  if (stat.isSymbolicLink()) throw new Error(CONTAINS_LINK)
  // Without an expectation the kind of object is not judged, only that it is no link.
  if (expectation.expectDirectory && !stat.isDirectory()) throw new Error('受控目录不是普通目录。')
  if (expectation.expectFile && !isSingleLinkFile(stat)) throw new Error('受控文件不是单链接普通文件。')
  return Object.freeze({ canonicalPath, identity, stat })
}

/** Path arithmetic only; a relative target is taken from the root. Answers the resolved target. */
export function assertPathInsideRoot(rootPath: string, targetPath: string): string {
  // With root `/r`, `a/x` gives `/r/a/x`, while `../x` gives `/x` and is refused. An absolute
  // target replaces the root in `resolve`, and the root itself is refused as well.
  const target = resolve(rootPath, targetPath)
  if (!isInside(rootPath, target)) throw new Error('受控文件不属于当前画布根。')
  return target
}

export function assertOrdinaryOwnedFile(root: string, targetPath: string): PathProof & { readonly rootPath: string } {
  const rootPath = assertOrdinaryAbsolutePath(root, { expectDirectory: true }).canonicalPath
  const file = assertOrdinaryAbsolutePath(assertPathInsideRoot(rootPath, targetPath), { expectFile: true })
  // The real path may be spelled differently from the requested one, so containment is decided
  // again for it.
  assertPathInsideRoot(rootPath, file.canonicalPath)
  return Object.freeze({ ...file, rootPath })
}

/** Creates the chain of folders one level at a time, proving each, and answers the last one's path. */
export function ensureOrdinaryOwnedDirectory(root: string, segments: readonly string[]): string {
  const rootPath = assertOrdinaryAbsolutePath(root, { expectDirectory: true }).canonicalPath
  let cursor = rootPath
  for (const segment of segments) {
    // An undefined segment becomes the empty name and is refused. Names such as `..` or `a/b`
    // would let one step climb or skip a level.
    if (!isSingleName(segment ?? '')) throw new Error('受控目录片段无效。')
    cursor = assertPathInsideRoot(rootPath, join(cursor, segment))
    try {
      mkdirSync(cursor)
    } catch (error) {
      // An existing entry is accepted for now, whatever it is; the proof below decides whether it
      // is a folder.
      if (errorCode(error) !== 'EEXIST') throw error
    }
    const { canonicalPath } = assertOrdinaryAbsolutePath(cursor, { expectDirectory: true })
    // Stricter than the proof alone: a Windows alias passes there but is refused here, so the next
    // level is joined to the real spelling.
    if (!samePath(canonicalPath, cursor)) throw new Error('受控目录真实路径发生变化。')
  }
  // With no segments this is the canonical root. Levels made before a failure stay on the disk.
  return cursor
}
