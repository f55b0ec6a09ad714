/*
 * Replaces or creates a text file inside a scope root by writing the text to a temporary file
 * beside the target and renaming it into place. The token that callers hold is only a key: the
 * facts gathered at preparation live in a module-wide map, with a phase that advances from
 * preparing to committed and decides which calls are accepted. Folders, file identities and the
 * digest are compared with those facts again around the steps, and a mismatch throws.
 * `replaceTextResponsive` runs the whole course for callers who need no step of their own in
 * between.
 */
import { closeSync, openSync, readFileSync, renameSync, unlinkSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { dirname, isAbsolute, resolve } from 'node:path'
import { sha256 } from '#primitives'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { withOpenFile } from './atomic-publish.ts'
import { assertStagedDirectory, syncDirectory } from './directory-sync.ts'
import { fileError, ignoringFailure } from './failures.ts'
import { assertOrdinaryAbsolutePath, type FileIdentity, identityFromStat, sameIdentity } from './owned-paths.ts'
import { descriptorStatus, isInside, isSingleLinkFile, linkStatusIfPresent } from './paths.ts'
import { type DirectoryEvidence, ensureOrdinaryScopeRoot, ensureScopedDirectory } from './scoped-directories.ts'
import { temporaryPathBeside } from './scoped-files.ts'

// The order of calls is prepare, (validate), commit, sync, verify or read back, and in every case discard.

/** Only the very object that preparation handed out is accepted. */
export interface StagedReplacementToken {
  readonly targetPath: string
  readonly tempPath: string
}

export interface StagedReplacementOptions {
  /** The identity that the target must have now; null when it must not exist. */
  readonly expectedTarget?: FileIdentity | null
  readonly createOnly?: boolean
  /** What the target's bytes must hash to at validation. */
  readonly expectedTargetDigest?: string
}

export interface ReplacementReceipt {
  readonly filePath: string
  /**
   * Taken after the rename, so it can differ from the identity that the temporary file had.
   */
  readonly identity: FileIdentity
  readonly digest: string
}

export interface CommittedText {
  readonly raw: string
  readonly digest: string
  readonly identity: FileIdentity
  readonly canonicalPath: string
}

type Phase = 'preparing' | 'prepared' | 'commit-started' | 'committed'

interface Replacement extends StagedReplacementToken {
  readonly root: DirectoryEvidence
  readonly parent: DirectoryEvidence
  /**
   * What stood at the target when preparation began; null when nothing did. Validation demands the
   * same again, even if the caller stated no expectation.
   */
  readonly incumbent: FileIdentity | null
  readonly digest: string
  readonly expectedTargetDigest: string | undefined
  phase: Phase
  /** Of the temporary file and, after the commit, of the committed one. */
  identity: FileIdentity | null
  /** Bytes that somebody else put into the temporary file are not ours to remove. */
  keepTemporary: boolean
}

/**
 * Keyed by the token object itself, so a copy with equal fields finds nothing. An entry does not
 * keep its token alive.
 */
const replacements = new WeakMap<StagedReplacementToken, Replacement>()

const targetChanged = () => fileError('STAGED_TARGET_CHANGED')
const fileChanged = () => fileError('STAGED_FILE_CHANGED')
const heldIdentity = (descriptor: number) => identityFromStat(descriptorStatus(descriptor))

/**
 * Without `phase` any state that is still registered will do. A discarded token fails like a
 * foreign one.
 */
function stateOf(token: StagedReplacementToken, phase?: Phase): Replacement {
  const state = replacements.get(token)
  if (!state || (phase && state.phase !== phase)) throw fileError('STAGED_REPLACEMENT_INVALID')
  return state
}

/**
 * Null means that the name is free. An entry that is no single-link file throws, so it is never
 * mistaken for a free name.
 */
function identityAt(path: string): FileIdentity | null {
  const stat = linkStatusIfPresent(path)
  if (stat && !isSingleLinkFile(stat)) throw fileError('STAGED_FILE_UNSAFE')
  return stat && identityFromStat(stat)
}

function assertTarget(found: FileIdentity | null, expected: FileIdentity | null): void {
  // Two nulls pass by the first comparison: absent, as expected.
  if (found !== expected && !sameIdentity(found, expected)) throw targetChanged()
}

function checkDirectories({ root, parent }: Replacement): void {
  assertStagedDirectory(root)
  assertStagedDirectory(parent)
}

function checkTemporary(state: Replacement): void {
  checkDirectories(state)
  if (!sameIdentity(identityAt(state.tempPath), state.identity)) throw fileChanged()
}

/**
 * The digest is judged first, so that foreign bytes set `keepTemporary` before anything throws and
 * the later discard leaves them in place.
 */
function checkTemporaryBytes(state: Replacement, bytes: Buffer): void {
  checkDirectories(state)
  if (sha256(bytes) !== state.digest) {
    state.keepTemporary = true
    throw fileChanged()
  }
  checkTemporary(state)
}

/**
 * `work` must be synchronous: the descriptor is closed as soon as it returns, even if it returns a
 * promise.
 */
function withDescriptor<Result>(path: string, work: (descriptor: number) => Result): Result {
  const descriptor = openSync(path, 'r')
  try {
    return work(descriptor)
  } finally {
    closeSync(descriptor)
  }
}

function beginReplacement(scopeRoot: string, target: string, text: string, options: StagedReplacementOptions) {
  const { expectedTarget, createOnly, expectedTargetDigest } = options
  const isAbsolutePath = (path: unknown) => typeof path === 'string' && isAbsolute(path)
  if (typeof text !== 'string' || !isAbsolutePath(scopeRoot) || !isAbsolutePath(target)) {
    throw fileError('STAGED_REPLACEMENT_INPUT_INVALID')
  }
  const root = ensureOrdinaryScopeRoot(scopeRoot)
  const targetPath = resolve(target)
  if (!isInside(root.resolved, targetPath)) throw fileError('STAGED_TARGET_OUTSIDE_SCOPE')
  const parent = ensureScopedDirectory(root.resolved, dirname(targetPath))
  const incumbent = identityAt(targetPath)
  // Undefined states no expectation, while null demands that the target be absent.
  if (expectedTarget !== undefined) assertTarget(incumbent, expectedTarget)
  if (createOnly && incumbent) throw fileError('STAGED_TARGET_EXISTS')
  if (expectedTargetDigest !== undefined && !matches(expectedTargetDigest, HEX64_PATTERN)) {
    throw fileError('STAGED_REPLACEMENT_INPUT_INVALID')
  }
  // Frozen, because callers hold this object while the checks rely on the paths recorded with it.
  const token = Object.freeze({ targetPath, tempPath: temporaryPathBeside(targetPath) })
  const facts = { ...token, root, parent, incumbent, digest: sha256(text), expectedTargetDigest }
  // The identity stays null until the temporary file has been opened and its status read.
  replacements.set(token, { ...facts, phase: 'preparing', identity: null, keepTemporary: false })
  return token
}

async function writeTemporary(state: Replacement, text: string): Promise<void> {
  checkDirectories(state)
  // The `x` flag makes the open fail if the name is taken, so an existing file is never
  // overwritten.
  await withOpenFile(state.tempPath, 'wx+', async (file) => {
    state.identity = heldIdentity(file.fd)
    // Proves that the path leads to the file just opened before any text goes into it.
    checkTemporary(state)
    try {
      await file.writeFile(text)
      checkDirectories(state)
      await file.sync()
    } finally {
      // Also after a failed write, so that the discard still recognises the partial file.
      state.identity = heldIdentity(file.fd)
    }
  })
  // The handle is closed by now, so the path is checked anew, and checked once more after the
  // bytes have been read back through it.
  checkTemporary(state)
  checkTemporaryBytes(state, await readFile(state.tempPath))
}

/** Writes, flushes and re-reads the new text beside the target, which stays untouched. */
export async function prepareTextReplacement(
  scopeRoot: string,
  targetPath: string,
  text: string,
  options: StagedReplacementOptions = {},
): Promise<StagedReplacementToken> {
  const token = beginReplacement(scopeRoot, targetPath, text, options)
  const state = stateOf(token)
  try {
    await writeTemporary(state, text)
  } catch (error) {
    // The caller never receives this token, so cleaning up falls to this place. A failure of the
    // cleanup is swallowed to let the original error through.
    ignoringFailure(() => discardStagedReplacement(token))
    throw error
  }
  state.phase = 'prepared'
  return token
}

/**
 * Leaves the phase as it is and may be repeated. The commit runs it anyway; calling it earlier
 * only reports a conflict sooner.
 */
export function validateStagedReplacement(token: StagedReplacementToken): true {
  const state = stateOf(token, 'prepared')
  checkDirectories(state)
  assertTarget(identityAt(state.targetPath), state.incumbent)
  // The identity is compared before and after the read, which ties the hashed bytes to the
  // incumbent.
  if (state.expectedTargetDigest) {
    const bytes = readFileSync(state.targetPath)
    checkDirectories(state)
    if (sha256(bytes) !== state.expectedTargetDigest) throw targetChanged()
    assertTarget(identityAt(state.targetPath), state.incumbent)
  }
  checkTemporary(state)
  checkTemporaryBytes(state, readFileSync(state.tempPath))
  return true
}

/** Renames once, without retry. After a failure here the target may already hold the new bytes. */
export function commitStagedReplacement(token: StagedReplacementToken): ReplacementReceipt {
  // An earlier validation does not count, since files may have changed since then.
  validateStagedReplacement(token)
  const state = stateOf(token, 'prepared')
  // Opened before the rename, so the descriptor follows the file to its new name and can show what
  // really arrived there.
  return withDescriptor(state.tempPath, (descriptor) => {
    const prepared = heldIdentity(descriptor)
    if (!sameIdentity(prepared, state.identity)) throw fileChanged()
    checkDirectories(state)
    // Set before the rename: if that throws, a second commit with this token is refused.
    state.phase = 'commit-started'
    renameSync(state.tempPath, state.targetPath)
    checkDirectories(state)

    // A file system may report a new identity after a rename.
    const identity = heldIdentity(descriptor)
    const isInPlace = () =>
      sameIdentity(heldIdentity(descriptor), identity) && sameIdentity(identityAt(state.targetPath), identity)
    // Reads from the descriptor's current position, which is the start only the first time, so
    // this can be called once.
    const isWhole = () =>
      identity.nlink === '1' && identity.size === prepared.size && sha256(readFileSync(descriptor)) === state.digest
    // Place is checked on both sides of the hashing, so that a swap during the read is noticed
    // too.
    if (!isInPlace() || !isWhole() || !isInPlace()) throw fileChanged()
    state.identity = identity
    state.phase = 'committed'
    return Object.freeze({ filePath: state.targetPath, identity, digest: state.digest })
  })
}

export function verifyCommittedReplacement(token: StagedReplacementToken): true {
  const state = stateOf(token, 'committed')
  checkDirectories(state)
  assertTarget(identityAt(state.targetPath), state.identity)
  return true
}

export async function syncStagedReplacement(token: StagedReplacementToken): Promise<void> {
  const state = stateOf(token, 'committed')
  checkDirectories(state)
  // Flushes the folder, since the rename is an entry there. Others can act during the wait, hence
  // the verification after it.
  await syncDirectory(state.parent)
  verifyCommittedReplacement(token)
}

export function readCommittedReplacement(token: StagedReplacementToken): CommittedText {
  verifyCommittedReplacement(token)
  // No phase is needed here, as the verification above has already demanded a committed one.
  const state = stateOf(token)
  return withDescriptor(state.targetPath, (descriptor) => {
    // Descriptor before the read, descriptor after it and path must all show the committed
    // identity before the text is handed out.
    assertTarget(heldIdentity(descriptor), state.identity)
    const bytes = readFileSync(descriptor)
    const held = heldIdentity(descriptor)
    const { identity, canonicalPath } = assertOrdinaryAbsolutePath(state.targetPath, { expectFile: true })
    checkDirectories(state)
    assertTarget(held, state.identity)
    assertTarget(identity, state.identity)
    if (sha256(bytes) !== state.digest) throw targetChanged()
    return Object.freeze({ raw: bytes.toString('utf8'), digest: state.digest, identity, canonicalPath })
  })
}

/** Forgets the token, and removes the temporary file only while it is provably the one written here. */
export function discardStagedReplacement(token: StagedReplacementToken): void {
  const state = stateOf(token)
  // Forgotten first, so the token is spent even if a check below throws, and a second discard
  // fails as invalid.
  replacements.delete(token)
  // After a commit the temporary name is no longer ours, so nothing there may be removed.
  if (state.phase === 'committed' || state.keepTemporary) return
  checkDirectories(state)
  const stat = linkStatusIfPresent(state.tempPath)
  if (stat && isSingleLinkFile(stat) && sameIdentity(identityFromStat(stat), state.identity)) unlinkSync(state.tempPath)
}

export async function replaceTextResponsive(
  scopeRoot: string,
  targetPath: string,
  text: string,
  options?: StagedReplacementOptions,
): Promise<ReplacementReceipt> {
  const token = await prepareTextReplacement(scopeRoot, targetPath, text, options)
  try {
    const receipt = commitStagedReplacement(token)
    await syncStagedReplacement(token)
    // Reached only after the folder is flushed and the target verified. The discard then merely
    // forgets the token.
    return receipt
  } finally {
    ignoringFailure(() => discardStagedReplacement(token))
  }
}
