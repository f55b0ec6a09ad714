/*
 * Decides whether a folder may hold a storage location, and hands out selections that expire and
 * can be used once. `inspect` does all the checking: the form of the path, ordinary parents,
 * blocked places, a free target, a trial write and the free space. `issue` keeps its result under
 * a random id, and `consume` takes that id back and inspects the folder afresh, since the disk may
 * have changed in between. The selections live in memory and belong to one authority.
 */
import { randomUUID } from 'node:crypto'
import { realpathSync, rmSync } from 'node:fs'
import { dirname, isAbsolute, join, resolve } from 'node:path'
import type { LocationKind } from '#shared/bridge/storage-locations.ts'
import { writeFileDurable } from '#main/platform/files/atomic-publish.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { isInsideOrSame, linkStatus, linkStatusIfPresent, pathPrefixes, samePath } from '#main/platform/files/paths.ts'
import { availableBytesOf } from '#main/platform/files/free-space.ts'
import { METADATA_FOLDER, PERSONAL_MARKER_FILE, PROJECT_RECORD_FILE } from '../projects/layout.ts'
import { TARGET_SEGMENTS } from './startup-paths.ts'

// A folder is checked before anything is written there, and checked again when the choice is confirmed.

const SELECTION_TTL_MS = 300_000
/**
 * Must stay free on top of what the location itself requires.
 */
export const SPARE_BYTES = 536_870_912

export interface LocationRequest {
  readonly basePath: string
  readonly kind: LocationKind
  readonly requiredBytes?: number
}

export interface StorageSelection {
  readonly availableBytes: number
  readonly canonicalBase: string
  readonly kind: LocationKind
  readonly requiredBytes: number
  readonly targetPath: string
}

export interface PathAuthorityOptions {
  /** May not be the base itself. */
  readonly blockedExactRoots?: readonly string[]
  /** The base may neither equal, lie in nor contain one of these. */
  readonly blockedRoots?: readonly string[]
  /**
   * Functions, not lists: they are called at each inspection, so roots added after the authority
   * was created count as well.
   */
  readonly readBlockedRoots?: () => readonly string[]
  /** The base may not lie in one of these. It may contain one: personal storage and the cache can share a base. */
  readonly readStorageRoots?: () => readonly string[]
  readonly installRoot?: string
  /** The only place inside the install folder that may be chosen. */
  readonly installedDataRoot?: string
  readonly now?: () => number
  readonly ttlMs?: number
}

export type StoragePathAuthority = ReturnType<typeof createStoragePathAuthority>

/** What is wrong with a place, where the user can be told more than that it cannot be used. */
export type LocationFault = 'LOCATION_FULL' | 'LOCATION_TAKEN' | 'LOCATION_NOT_ORDINARY' | 'LOCATION_OVERLAPS'

function refuseWhen(condition: unknown, sentence: string, code?: LocationFault): void {
  // Without a code, `Object.assign` gets undefined and adds nothing, so the error has no `code`
  // property at all.
  if (condition) throw Object.assign(new Error(sentence), code && { code })
}

/**
 * True in both directions: for "/a" and "/a/b", for "/a/b" and "/a", and for two equal paths.
 */
export const overlaps = (left: string, right: string): boolean =>
  isInsideOrSame(left, right) || isInsideOrSame(right, left)

function assertOrdinaryAncestors(folder: string): void {
  // Looks at every step of the path, not just the last, because a link further up would lead the
  // whole location elsewhere.
  for (const path of pathPrefixes(resolve(folder))) {
    refuseWhen(!linkStatus(path).isDirectory(), '位置上级不是普通目录或包含链接。', 'LOCATION_NOT_ORDINARY')
  }
}

function assertNotBlocked(base: string, options: PathAuthorityOptions): void {
  const { blockedExactRoots = [], blockedRoots = [], installRoot, installedDataRoot } = options
  refuseWhen(
    blockedExactRoots.some((root) => samePath(root, base)),
    '不能直接使用系统用户目录或文档宽泛根位置，请选择其中一个专用子目录。',
  )
  refuseWhen(
    [...blockedRoots, ...(options.readBlockedRoots?.() ?? [])].some((root) => overlaps(root, base)) ||
      options.readStorageRoots?.().some((root) => isInsideOrSame(root, base)),
    '所选位置与程序、项目或现有数据目录重叠。',
    'LOCATION_OVERLAPS',
  )
  // With the program in "/opt/app" and its data root at "/opt/app/data", a base of
  // "/opt/app/data/x" passes here. "/opt/app/x" is refused, and so is "/opt", which contains the
  // program.
  refuseWhen(
    installRoot && overlaps(installRoot, base) && !(installedDataRoot && isInsideOrSame(installedDataRoot, base)),
    '程序目录内只能使用专用用户数据位置，请选择其它文件夹。',
  )
}

/**
 * Climbs from the folder to the disk root, where `dirname` answers the path itself. Any entry
 * under a marker's name refuses the place; the first check only gives a broken marker its own
 * sentence.
 */
function assertOutsideCanvasRoots(folder: string): void {
  for (const name of [PROJECT_RECORD_FILE, PERSONAL_MARKER_FILE]) {
    const marker = linkStatusIfPresent(join(folder, METADATA_FOLDER, name))
    refuseWhen(marker && !marker.isFile(), '项目或画布归属标记无效，不能使用其内部位置。')
    refuseWhen(marker, '不能把存储位置放在现有项目或画布归属目录内部。')
  }
  if (dirname(folder) !== folder) assertOutsideCanvasRoots(dirname(folder))
}

/** A location is never merged into existing content. */
function freeTarget(base: string, kind: LocationKind): string {
  const [outer, inner] = TARGET_SEGMENTS[kind]
  const notOrdinary = '目标位置的上级路径不是普通目录或包含链接。'
  // Compared with false on purpose: a missing outer folder gives undefined and is allowed, while a
  // file or a link in its place is refused.
  refuseWhen(linkStatusIfPresent(join(base, outer))?.isDirectory() === false, notOrdinary, 'LOCATION_NOT_ORDINARY')
  const targetPath = join(base, outer, inner)
  const existing = linkStatusIfPresent(targetPath)
  // A link is told apart from other content, so that the user hears of the link and not of a taken
  // name.
  refuseWhen(existing?.isSymbolicLink(), notOrdinary, 'LOCATION_NOT_ORDINARY')
  refuseWhen(existing, '目标位置已有同名内容，不能自动覆盖或合并。', 'LOCATION_TAKEN')
  return targetPath
}

/**
 * Proves by a real write that the folder can be written to. The random name and the "wx" flag keep
 * it from overwriting a file.
 */
function probeWrite(base: string): void {
  const probePath = join(base, `.tessary-storage-probe-${randomUUID()}`)
  try {
    writeFileDurable(probePath, 'tessary-storage-probe', 'wx')
  } finally {
    // Also runs after a failed write, which may have left a part of the file. A probe that cannot
    // be removed does not make the location unfit.
    ignoringFailure(() => rmSync(probePath))
  }
}

export function createStoragePathAuthority(options: PathAuthorityOptions = {}) {
  const { now = Date.now, ttlMs = SELECTION_TTL_MS } = options
  const issued = new Map<string, StorageSelection & { readonly expiresAt: number }>()

  function inspect({ basePath, kind, requiredBytes = 0 }: LocationRequest): StorageSelection {
    const isPath = typeof basePath === 'string' && isAbsolute(basePath)
    refuseWhen(!Object.hasOwn(TARGET_SEGMENTS, kind) || !isPath, '所选存储位置无效。')
    const base = resolve(basePath)
    // `dirname` of a disk root is that root itself, which is how it is recognised.
    refuseWhen(dirname(base) === base, '磁盘根目录不能直接作为存储位置。', 'LOCATION_OVERLAPS')
    assertOrdinaryAncestors(base)
    refuseWhen(!linkStatus(base).isDirectory(), '所选位置不是普通文件夹。', 'LOCATION_NOT_ORDINARY')
    // The checks from here on compare real paths, so another spelling of a blocked folder does not
    // pass as a different one.
    const canonicalBase = realpathSync.native(base)
    assertNotBlocked(canonicalBase, options)
    assertOutsideCanvasRoots(canonicalBase)
    const targetPath = freeTarget(canonicalBase, kind)
    // Comes after the checks of the place, so nothing is written into a folder that they refuse.
    probeWrite(canonicalBase)
    const availableBytes = availableBytesOf(canonicalBase)
    // Zero required bytes skip this check. For 1,000,000,000 required bytes, at least
    // 1,536,870,912 must be available.
    refuseWhen(
      requiredBytes > 0 && availableBytes < requiredBytes + SPARE_BYTES,
      '目标位置剩余空间不足。',
      'LOCATION_FULL',
    )
    return Object.freeze({ availableBytes, canonicalBase, kind, requiredBytes, targetPath })
  }

  function issue(request: LocationRequest): StorageSelection & { readonly selectionId: string } {
    // Expired selections that nobody confirmed are dropped here, so they do not pile up.
    for (const [id, { expiresAt }] of issued) if (expiresAt < now()) issued.delete(id)
    // A refusal throws before an id exists, so a folder that failed is not issued.
    const selection = inspect(request)
    const selectionId = randomUUID()
    issued.set(selectionId, { ...selection, expiresAt: now() + ttlMs })
    return Object.freeze({ ...selection, selectionId })
  }

  /** A selection is used up whether or not this succeeds. */
  function consume(selectionId: string, kind: LocationKind): StorageSelection {
    const chosen = issued.get(selectionId)
    issued.delete(selectionId)
    // An unknown id has no kind and fails here too. A selection issued at 1,000 with the default
    // lifetime still holds at 301,000 and has expired at 301,001.
    if (chosen?.kind !== kind || chosen.expiresAt < now()) throw new Error('存储位置选择已失效，请重新选择。')
    // Inspects the real path found the first time, with the same required bytes. The caller gets
    // this fresh result, so the free space is that of now.
    const fresh = inspect({ ...chosen, basePath: chosen.canonicalBase })
    // If the base now resolves to another place, the target moves with it, and that is not the one
    // the user chose.
    refuseWhen(!samePath(fresh.targetPath, chosen.targetPath), '存储位置在确认期间发生变化。')
    return fresh
  }

  return Object.freeze({ inspect, issue, consume, assertOrdinaryAncestors })
}
