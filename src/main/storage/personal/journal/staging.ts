/*
 * Moves a staged canvas folder to its final path, moves it back when a proven commit fails, and
 * removes staging folders. The device and inode numbers that `captureOwnedStagingDirectory` takes
 * are the thread through it: the commit compares them with what it opened, and the cleanup
 * compares them with what it is about to delete. A failed commit throws the original error with
 * the fields of `CommitFailure` added, so a caller can tell where the folder now stands. Cleanup
 * instead answers with a status.
 */
import { randomUUID } from 'node:crypto'
import { renameSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import { errorCode } from '#shared/kit/errors.ts'
import { asText, isOneOf } from '#shared/kit/values.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { openOrdinaryRenameWitness, type RenameWitness } from '#main/platform/files/owned-files.ts'
import { linkStatus, samePath } from '#main/platform/files/paths.ts'
import { fsyncDirectory } from '#main/platform/files/scoped-directories.ts'
import { type Later, outcomeOf, type Steps } from '../../projects/canvases/steps.ts'
import { demand } from '../answers.ts'
import { isUuidV4 } from '../store.ts'
import { isPresent } from './durable-json.ts'
import type { StagingIdentity, TargetIdentity } from './record-shapes.ts'

// A canvas is built in a hidden folder and becomes a root by one rename. Every rename and removal stands between
// two checks of the folder's identity, so one that somebody else put there is never moved or removed.

export const STAGING_NAME = /^\.([0-9a-f-]{36})\.([0-9a-f-]{36})\.([0-9a-f-]{36})\.staging$/i

/** From a creator whose commit has to be proven. */
export interface CommitEvidence {
  /** Throws when the committed tree is not what was staged. */
  readonly verifyCommitted: (finalRoot: string) => Later<void>
  /**
   * Runs once the folder is known to be at `finalRoot` and the staging name is free. A throw here
   * leaves the folder at `finalRoot`.
   */
  readonly beforeRollback?: () => void
  /**
   * Runs after success and after failure, once any rollback is over.
   */
  readonly close?: () => void
}

export interface StagingCommit {
  readonly stagingRoot: string
  readonly finalRoot: string
  /**
   * Taken before the commit, so that a folder swapped in since then is refused before the rename.
   */
  readonly expectedIdentity: StagingIdentity
  readonly commitEvidence?: CommitEvidence
}

export interface StagingCleanup {
  /**
   * True for 'not-created' and 'removed' alone.
   */
  readonly cleaned: boolean
  readonly status:
    | 'not-created'
    | 'removed'
    | 'identity-changed'
    | 'identity-missing'
    | 'cleanup-incomplete'
    | 'cleanup-unverified'
  /**
   * Set only with 'cleanup-unverified'.
   */
  readonly error?: unknown
}

/** What a failed commit adds to the error that it throws. */
export interface CommitFailure {
  /**
   * The folder had already reached `finalRoot` and passed its identity check when the evidence
   * refused it.
   */
  commitValidationFailed?: true
  /** The folder is back under its staging name, with this identity. */
  rollbackIdentity?: StagingIdentity
  /**
   * The rename back was made, but the check or the folder sync after it failed. `rollbackIdentity`
   * may be set too, when only the sync failed.
   */
  stagingRecoveryUnverified?: true
}

export const sameStaging = (left: StagingIdentity | undefined, right: StagingIdentity): boolean =>
  left?.dev === right.dev && left.ino === right.ino

export const newStagingName = (canvasId: string, transactionId: string): string =>
  `.${canvasId}.${transactionId}.${randomUUID()}.staging`

/**
 * Accepts a recorded name only if its first two ids are this canvas and this transaction. Case is
 * ignored in the comparison, but the name is returned as it was recorded.
 */
export function managedStagingName(canvasId: string, transactionId: string, target: TargetIdentity): string {
  const name = asText(target.stagingName)
  // A name of another shape gives an empty list, so `canvas` is undefined and the demand below
  // fails.
  const [, canvas, transaction, random] = STAGING_NAME.exec(name.toLowerCase()) ?? []
  const isOwn = canvas === canvasId.toLowerCase() && transaction === transactionId.toLowerCase()
  demand(isOwn && isUuidV4(random), '恢复副本临时目录名称无效。')
  return name
}

export function captureOwnedStagingDirectory(stagingRoot: string): StagingIdentity {
  const stat = linkStatus(stagingRoot)
  demand(stat.isDirectory(), '画布临时目录身份无效。')
  return { dev: String(stat.dev), ino: String(stat.ino) }
}

export function cleanupOwnedStagingDirectory(
  stagingRoot: string,
  expected: StagingIdentity | undefined,
  expectedParent: string,
): StagingCleanup {
  if (!expected) return { cleaned: true, status: 'not-created' }
  try {
    const stat = linkStatus(stagingRoot)
    const isOwn = stat.isDirectory() && sameStaging({ dev: String(stat.dev), ino: String(stat.ino) }, expected)
    // Matching numbers are not enough: a folder that sits under another parent is left alone as
    // well.
    if (!isOwn || !samePath(dirname(stagingRoot), expectedParent)) return { cleaned: false, status: 'identity-changed' }
    rmSync(stagingRoot, { recursive: true, force: true })
    // With `force`, `rmSync` says nothing about a missing path, so the result is looked up
    // separately.
    return isPresent(stagingRoot)
      ? { cleaned: false, status: 'cleanup-incomplete' }
      : { cleaned: true, status: 'removed' }
  } catch (error) {
    // A folder that is gone does not count as cleaned, since it may have been moved elsewhere.
    if (isOneOf(errorCode(error), ['ENOENT', 'ENOTDIR'])) return { cleaned: false, status: 'identity-missing' }
    return { cleaned: false, status: 'cleanup-unverified', error }
  }
}

function rollBack(witness: RenameWitness, commit: StagingCommit, failure: CommitFailure): void {
  const { stagingRoot, finalRoot, commitEvidence } = commit
  witness.verifyAt(finalRoot)
  // A rename can replace an empty folder on POSIX systems, so a taken staging name ends the
  // rollback.
  if (isPresent(stagingRoot)) return
  commitEvidence?.beforeRollback?.()
  witness.verifyAt(finalRoot)
  renameSync(finalRoot, stagingRoot)
  // The folder has moved by now, so a failure is noted on the error instead of thrown.
  try {
    const { dev, ino } = witness.verifyAt(stagingRoot)
    failure.rollbackIdentity = { dev, ino }
    fsyncDirectory(dirname(stagingRoot))
  } catch {
    failure.stagingRecoveryUnverified = true
  }
}

/** Only a commit with evidence is rolled back when it fails. */
export function* commitOwnedStagingDirectory(commit: StagingCommit): Steps<StagingIdentity> {
  const { stagingRoot, finalRoot, expectedIdentity, commitEvidence } = commit
  let witness: RenameWitness | undefined
  let isValidating = false
  try {
    witness = openOrdinaryRenameWitness(stagingRoot, { expectDirectory: true })
    demand(sameStaging(witness.identity, expectedIdentity), '画布临时目录身份发生变化。')
    renameSync(stagingRoot, finalRoot)
    fsyncDirectory(dirname(finalRoot))
    witness.verifyAt(finalRoot)
    isValidating = true
    // Other work may run while this waits, so the folder's identity is checked once more
    // afterwards.
    yield* outcomeOf(commitEvidence?.verifyCommitted(finalRoot))
    isValidating = false
    const { dev, ino } = witness.verifyAt(finalRoot)
    return { dev, ino }
  } catch (thrown) {
    // Anything thrown that is not an Error is wrapped, because the failure fields need an object
    // to sit on.
    const error: Error & CommitFailure = thrown instanceof Error ? thrown : new Error(String(thrown))
    if (isValidating) error.commitValidationFailed = true
    // Without evidence the folder stays where the failure left it, which may be `finalRoot`. A
    // failed rollback must not hide the first error.
    if (commitEvidence) ignoringFailure(() => witness && rollBack(witness, commit, error))
    throw error
  } finally {
    // Closed only here because the rollback still needs it.
    witness?.close()
    commitEvidence?.close?.()
  }
}
