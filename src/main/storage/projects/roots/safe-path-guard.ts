/*
 * Decides which folders and files the main process may work on, in two strengths. The strict
 * checks look up a folder's identity on disk again and compare it with the record in
 * `roots.verified`, while the broad `assertSafePath` compares path prefixes with the own folders,
 * the storage and `roots.approved`. All methods of one guard share the registries that were loaded
 * when it was created. A folder enters the verified records by `addVerifiedProjectRoot`, by an
 * upgrade of an earlier approval, or by a rename that was followed.
 */
import { isAbsolute, relative, resolve, sep } from 'node:path'
import { errorCode } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { comparablePath, isNetworkPath, samePath } from '#main/platform/files/paths.ts'
import { identityKeyForPath, type ProjectFolderIdentity, type VerifiedProjectRoot } from './folder-identity.ts'
import { findRenamedProjectRoot, type FolderLookup, type RelocatedIdentity } from './renamed-root.ts'
import { bothForms, isFilled, loadRootRegistries, realForm } from './root-registries.ts'

/**
 * A longer list is answered with false before a single path in it is compared.
 */
const MAX_COMPARED_ROOTS = 10_000
const IDENTITY_CHANGED = '项目文件夹身份已经变化，请重新选择项目。'
export const IDENTITY_UNCONFIRMED = '项目身份无法安全确认，请重新打开项目后再试。'

export interface SafePathGuardNeeds {
  readonly userDataPath: string
  readonly homePath: string
  /** Where personal canvases and the cache lie, which may be on another disk. */
  readonly listStorageRoots?: () => readonly string[]
  readonly lookupProjectFolderById?: FolderLookup
}

/** The main process alone decides which folders are projects: nothing that a page sends can add a root. */
export interface SafePathGuard {
  readonly addApprovedProjectRoot: (folderPath: string) => string
  readonly addVerifiedProjectRoot: (identity: ProjectFolderIdentity) => VerifiedProjectRoot
  readonly areProjectRootsAlreadyApproved: (folderPaths: unknown) => boolean
  readonly listApprovedProjectRoots: () => string[]
  /** Verifies, once, a root that an earlier run approved before identities were recorded. */
  readonly upgradePersistedApprovedProjectRoot: (identity: ProjectFolderIdentity) => boolean
  /** The only check that follows a renamed folder. */
  readonly ensureVerifiedProjectRoot: (
    folderPath: unknown,
    expectedKey?: string,
  ) => ProjectFolderIdentity & Partial<RelocatedIdentity>
  readonly assertVerifiedApprovedProjectRoot: (folderPath: unknown, expectedKey: unknown) => ProjectFolderIdentity
  /** Answers the canonical path, which is the root from then on. */
  readonly assertVerifiedProjectRoot: (folderPath: unknown) => string
  readonly assertPathWithinVerifiedProjectRoot: (filePath: unknown) => string
  /** The earlier locations of a relocated folder. */
  readonly projectRootAliases: (folderPath: string) => string[]
  /** The broad guard: the home folder, the user data, the approved roots and the storage. Answers the real form. */
  readonly assertSafePath: (path: unknown, label?: string) => string
  readonly assertSafeFolder: (path: unknown, label?: string) => string
}

function filled(value: unknown, refusal: string): string {
  if (!isFilled(value)) throw new Error(refusal)
  return value
}

/**
 * The separator keeps siblings apart: for the root `/a/b`, `/a/b/c` is below it and `/a/bc` is
 * not. This compares text only, so both sides must be resolved beforehand.
 */
const isBelow = (root: string, path: string) => path === root || path.startsWith(root + sep)

/** Reached by its own path, not through a link or an alias. */
const isDirect = (folderPath: string, identity: ProjectFolderIdentity) =>
  !identity.rootIsLink && samePath(folderPath, identity.canonicalPath)

/**
 * A missing record is no match. Key, fingerprint and place must all agree, so neither a known
 * folder at a new place nor a new folder at a known place passes.
 */
function isRecordOf(record: VerifiedProjectRoot | undefined, identity: ProjectFolderIdentity): boolean {
  return (
    record?.identityKey === identity.identityKey &&
    record.identityFingerprint === identity.identityFingerprint &&
    samePath(record.canonicalPath, identity.canonicalPath)
  )
}

function contains({ canonicalPath }: VerifiedProjectRoot, path: string): boolean {
  // `relative` gives an empty step for the root itself, which counts as contained, `../x` for a
  // path outside, and an absolute path when the two lie on different Windows drives.
  const step = relative(canonicalPath, path)
  return !step.startsWith('..') && !isAbsolute(step)
}

export function createSafePathGuard(needs: SafePathGuardNeeds): SafePathGuard {
  const roots = loadRootRegistries(needs.userDataPath)
  // A home folder may itself be a link, and whatever was found in it is named by its real path.
  const ownFolders = [needs.homePath, needs.userDataPath].flatMap(bothForms)
  // Asked again on each call, so a storage folder that moves is seen. When the callback is absent
  // or fails, the list is empty and grants nothing.
  const storageRoots = () => orNull(() => needs.listStorageRoots?.()) ?? []
  const records = () => [...roots.verified.values()]
  // Searches by place, where the map searches by key. That finds the record of a folder whose path
  // is now taken by another one.
  const recordsAt = (folderPath: string) => records().filter(({ canonicalPath }) => samePath(canonicalPath, folderPath))

  function addVerifiedProjectRoot(identity: ProjectFolderIdentity): VerifiedProjectRoot {
    // A null identity gives three undefined texts and is refused here, before `rootIsLink` is read
    // from it.
    const texts = [identity?.canonicalPath, identity?.identityFingerprint, identity?.identityKey]
    if (texts.some((text) => typeof text !== 'string') || identity.rootIsLink)
      throw new Error('项目根身份无法安全批准。')
    // The identity handed in may be out of date by now. The folder is looked up again, and this
    // fresh result is what gets stored.
    const current = identityKeyForPath(identity.canonicalPath)
    if (current.rootIsLink || !isRecordOf(identity, current)) throw new Error('项目根身份在批准前发生变化。')
    return roots.verify(current)
  }

  function upgradePersistedApprovedProjectRoot(identity: ProjectFolderIdentity): boolean {
    // False means that there is nothing to upgrade, not that the folder was refused.
    if (!identity || !roots.wasApprovedEarlier(identity.canonicalPath)) return false
    // A record at this path under another key shows that the folder was replaced. The old approval
    // was for the earlier folder and must not pass to its successor.
    if (recordsAt(identity.canonicalPath).some(({ identityKey }) => identityKey !== identity.identityKey)) {
      throw new Error(IDENTITY_CHANGED)
    }
    addVerifiedProjectRoot(identity)
    return true
  }

  function followRename(folderPath: string, expectedKey: string, failure: unknown): RelocatedIdentity {
    // Only a missing folder can have been renamed. Other failures, such as a denied permission, go
    // to the caller as they are.
    if (errorCode(failure) !== 'ENOENT') throw failure
    // An expected key picks the grant by itself; without one, the first record at the old path has
    // to do.
    const grant = expectedKey ? roots.verified.get(expectedKey) : recordsAt(folderPath)[0]
    const found = findRenamedProjectRoot(folderPath, grant, expectedKey, needs.lookupProjectFolderById)
    if (!found) throw failure
    // Recorded before the answer goes out, so the registries know the new place by the time the
    // caller uses it.
    roots.recordRelocation(found)
    return found
  }

  function ensureVerifiedProjectRoot(requested: unknown, expectedKey = '') {
    const folderPath = filled(requested, '项目路径无效。')
    let identity: ProjectFolderIdentity
    try {
      identity = identityKeyForPath(folderPath)
    } catch (error) {
      // A relocated folder leaves here and skips the comparisons below: `findRenamedProjectRoot`
      // alone has decided that it is the same one.
      return followRename(folderPath, expectedKey, error)
    }
    // A blank key expects nothing in particular and lets any identity through to the record check.
    const isExpected = expectedKey.trim() === '' || expectedKey.trim() === identity.identityKey
    if (!isDirect(folderPath, identity) || !isExpected) throw new Error(IDENTITY_CHANGED)
    const record = roots.verified.get(identity.identityKey)
    if (isRecordOf(record, identity)) return identity
    // Must come before the upgrade: a record that contradicts the folder outweighs an approval
    // from an earlier run.
    if (record || recordsAt(identity.canonicalPath).length > 0) throw new Error(IDENTITY_CHANGED)
    if (upgradePersistedApprovedProjectRoot(identity)) return identity
    throw new Error('项目根尚未完成主进程身份登记，请重新添加项目后再试。')
  }

  function assertVerifiedApprovedProjectRoot(requested: unknown, expectedKey: unknown): ProjectFolderIdentity {
    const folderPath = filled(requested, '项目路径无效。')
    // The caller's key chooses the record, and the path then has to fit it. Nothing is upgraded or
    // followed here, so a renamed folder fails.
    const record = roots.verified.get(filled(expectedKey, IDENTITY_UNCONFIRMED))
    if (!record) throw new Error('项目根尚未完成安全批准，请重新添加项目后再试。')
    const identity = identityKeyForPath(folderPath)
    if (!isDirect(folderPath, identity) || !isRecordOf(record, identity)) throw new Error(IDENTITY_CHANGED)
    return identity
  }

  function verifiedIdentity(requested: unknown): ProjectFolderIdentity {
    const folderPath = filled(requested, '项目路径无效。')
    const identity = identityKeyForPath(folderPath)
    if (isDirect(folderPath, identity) && isRecordOf(roots.verified.get(identity.identityKey), identity))
      return identity
    throw new Error('项目根尚未完成主进程身份登记。')
  }

  function assertPathWithinVerifiedProjectRoot(filePath: unknown): string {
    // Resolved first, so that a link inside a project is judged by where it leads.
    const realPath = realForm(filled(filePath, '项目文件路径无效。'))
    const owner = records().find((record) => contains(record, realPath))
    if (!owner) throw new Error('文件不属于主进程已登记的项目根。')
    // The match above compared only text. This confirms on disk that the owner is still the folder
    // that was registered.
    verifiedIdentity(owner.canonicalPath)
    return realPath
  }

  function projectRootAliases(folderPath: string): string[] {
    const root = verifiedIdentity(folderPath)
    // Records that share the fingerprint name the places where this folder has been; the present
    // one is dropped below. A folder with a single record has no aliases.
    return records()
      .filter(({ identityFingerprint }) => identityFingerprint === root.identityFingerprint)
      .map(({ canonicalPath }) => canonicalPath)
      .filter((path) => !samePath(path, root.canonicalPath))
  }

  function assertSafePath(path: unknown, label = 'path'): string {
    // Collapses `..` before prefixes are compared: `/home/u/../x` becomes `/home/x` and is no
    // longer below `/home/u`.
    const resolved = resolve(filled(path, `${label} 无效`))
    const holds = (folder: string) => isBelow(folder, resolved)
    const isOwn = ownFolders.some(holds) || storageRoots().some(holds)
    // Resolving a network path can mean contacting its server, so that is done only below an own
    // folder, the storage or an approved root. Any other network path keeps its plain form and is
    // refused further down.
    const isReachable = !isNetworkPath(resolved) || [...roots.approved].some((root) => isBelow(root, resolved))
    const realPath = isOwn || isReachable ? realForm(resolved) : resolved
    // Either form may match, since a root may be approved by its real path and reached through a
    // link: with `/data/p` approved, `/link/x` passes when it really is `/data/p/x`.
    if (isOwn || [...roots.approved].some((root) => isBelow(root, resolved) || isBelow(root, realPath))) return realPath
    throw new Error(`${label} 超出允许范围`)
  }

  function areProjectRootsAlreadyApproved(folderPaths: unknown): boolean {
    if (!Array.isArray(folderPaths) || folderPaths.length > MAX_COMPARED_ROOTS) return false
    const approved = new Set([...roots.approved].map(comparablePath))
    // Only the roots themselves count, not folders inside them. One entry that is no absolute path
    // makes the answer false, while an empty list gives true.
    return folderPaths.every((path) => isFilled(path) && isAbsolute(path) && approved.has(comparablePath(path)))
  }

  // Frozen, so that no holder of the guard can swap one of its checks.
  return Object.freeze<SafePathGuard>({
    addApprovedProjectRoot: roots.approve,
    addVerifiedProjectRoot,
    areProjectRootsAlreadyApproved,
    // A copy, so a caller that changes the list does not change the approvals.
    listApprovedProjectRoots: () => [...roots.approved],
    upgradePersistedApprovedProjectRoot,
    ensureVerifiedProjectRoot,
    assertVerifiedApprovedProjectRoot,
    assertVerifiedProjectRoot: (folderPath) => verifiedIdentity(folderPath).canonicalPath,
    assertPathWithinVerifiedProjectRoot,
    projectRootAliases,
    assertSafePath,
    assertSafeFolder: assertSafePath,
  })
}
