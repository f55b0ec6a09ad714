/*
 * Checks that the paths a project manages stay inside its folder and that no link lies below the
 * root. assertManagedProjectPath walks down to a single target, while assertFreshManagedLayout
 * walks many paths and then compares everything it saw with a second look. Both read entries
 * through entryStatus, which answers null for what is absent. The root itself may be a link, so
 * containment on disk is measured against its real path.
 */
import { type BigIntStats, realpathSync } from 'node:fs'
import { join, relative, resolve, sep } from 'node:path'
import { errorCode } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { isInsideOrSame, isSingleName, linkStatus, sameObject, samePath } from '#main/platform/files/paths.ts'
import { METADATA_FOLDER } from './layout.ts'

// These checks answer only for the moment in which they run: callers repeat them after every wait.

const NOT_A_FOLDER = '项目路径不是可用目录。'
const DEFAULT_LABEL = '项目托管路径'

/**
 * The empty text stands for the metadata folder itself: splitting it gives [''], the filter drops
 * that, and only METADATA_FOLDER remains. 'memory/agents' becomes three segments.
 */
const LIFECYCLE_MANAGED_PATHS = [
  '',
  'project.json',
  'project.json.bak',
  'memory',
  'memory/manifest.json',
  'memory/project.memory.json',
  'memory/agents',
  'memory/skills',
  'memory/workflows',
  'runs',
  'artifacts',
  'cache',
  'backups',
  'backups/workflows',
  'diagnostics',
  'diagnostics/runs',
  'diagnostics/agent-chat',
  'diagnostics/generation-traces',
  'diagnostics/renderer',
  'diagnostics/canvas-snapshots',
  'archive',
  'archive/workflows',
  'archive/workflow-memory',
].map((path) => [METADATA_FOLDER, ...path.split('/').filter(Boolean)])

/** Null when the entry or a parent is absent, or a parent is no folder. */
export function entryStatus(path: string): BigIntStats | null {
  try {
    return linkStatus(path)
  } catch (error) {
    // Other errors, such as denied access, are thrown on, so an entry that cannot be read is not
    // mistaken for an absent one.
    if (isOneOf(errorCode(error), ['ENOENT', 'ENOTDIR'])) return null
    throw error
  }
}

export const pathEntryExists = (path: string): boolean => entryStatus(path) !== null

/** The user may have chosen the project through a link. */
function assertRootEntry(stat: BigIntStats | null): void {
  if (!stat?.isDirectory() && !stat?.isSymbolicLink()) throw new Error(NOT_A_FOLDER)
}

/**
 * The path must exist, because realpathSync throws for an absent one.
 */
function assertStaysInside(path: string, realRoot: string, label: string): void {
  if (!isInsideOrSame(realRoot, realpathSync.native(path))) throw new Error(`${label}的真实路径超出当前项目目录。`)
}

function assertManagedEntry(path: string, stat: BigIntStats, realRoot: string, label: string): void {
  if (stat.isSymbolicLink()) throw new Error(`${label}包含符号链接或目录联接，已拒绝文件操作。`)
  assertStaysInside(path, realRoot, label)
}

/** Answers the resolved target when no link lies on the way to it; it need not exist. */
export function assertManagedProjectPath(folderPath: string, targetPath: string, label = DEFAULT_LABEL): string {
  // Resolving removes '..' parts first, so a target such as root/../x is refused by the comparison
  // below without a look at the disk.
  const root = resolve(folderPath)
  const target = resolve(targetPath)
  if (!isInsideOrSame(root, target)) throw new Error(`${label}超出当前项目目录。`)
  assertRootEntry(linkStatus(root))
  const realRoot = realpathSync.native(root)
  let path = root
  // For root/a/b this checks root/a and then root/a/b. When the target is the root, the relative
  // path is empty and nothing is walked.
  for (const segment of relative(root, target).split(sep).filter(Boolean)) {
    path = join(path, segment)
    const stat = entryStatus(path)
    // Nothing can exist below an absent entry, so the rest of the path needs no check.
    if (!stat) break
    assertManagedEntry(path, stat, realRoot, label)
  }
  return target
}

/**
 * Two absent entries are the same, one absent entry is a change. Link counts are compared for
 * files only, as a folder's count can change when subfolders come and go.
 */
function isSameEntry(before: BigIntStats | null, now: BigIntStats | null): boolean {
  if (!before || !now) return before === now
  const sameKind = (['isDirectory', 'isFile', 'isSymbolicLink'] as const).every((is) => before[is]() === now[is]())
  return sameObject(before, now) && sameKind && (!before.isFile() || before.nlink === now.nlink)
}

/** Walks the paths once, then looks at everything it saw again, children before their parents. */
export function assertFreshManagedLayout(folderPath: string, relativePaths: Iterable<readonly string[]>): string {
  const root = resolve(folderPath)
  const rootStat = entryStatus(root)
  assertRootEntry(rootStat)
  const realRoot = realpathSync.native(root)
  // A Map keeps insertion order and parents are added before their children, which is why
  // reversing it below visits children first.
  const seen = new Map([[root, rootStat]])
  const parents = new Set([root])

  function observe(path: string): BigIntStats | null {
    // Absent entries are stored as null, so has() is what tells them from paths not yet looked at.
    if (seen.has(path)) return seen.get(path) ?? null
    const stat = entryStatus(path)
    seen.set(path, stat)
    if (stat) assertManagedEntry(path, stat, realRoot, DEFAULT_LABEL)
    return stat
  }

  for (const segments of relativePaths) {
    let path = root
    for (const segment of segments) {
      if (typeof segment !== 'string' || !isSingleName(segment)) throw new Error('项目托管路径片段无效。')
      parents.add(path)
      path = join(path, segment)
      if (!observe(path)) break
    }
  }
  for (const [path, before] of [...seen].reverse()) {
    if (!isSameEntry(before, entryStatus(path))) throw new Error('项目托管路径在核验期间发生变化。')
    // Entries that no walked path led through have their real path checked once more.
    if (before && !parents.has(path)) assertStaysInside(path, realRoot, DEFAULT_LABEL)
  }
  // A root that is a link could have been pointed at another folder during the walk; the link's
  // own status would not show where it leads.
  if (!samePath(realpathSync.native(root), realRoot)) throw new Error('项目根身份在核验期间发生变化。')
  return root
}

export function assertLifecycleManagedLayout(folderPath: string): string {
  return assertFreshManagedLayout(folderPath, LIFECYCLE_MANAGED_PATHS)
}
