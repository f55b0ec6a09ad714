import { rmSync } from 'node:fs'
import { basename, dirname, resolve } from 'node:path'
import type { ImportedProjectRecord } from '#shared/bridge/packages.ts'
import { codedError } from '#shared/kit/errors.ts'
import { fileError } from '#main/platform/files/failures.ts'
import { linkStatus, linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { fsyncDirectory } from '#main/platform/files/scoped-directories.ts'
import { isPresent } from '../../personal/journal/durable-json.ts'
import { anchorHolds, getRootAnchorPath, readRootAnchor, writeRootAnchor } from '../../personal/journal/ledger.ts'
import { identityKeyForPath } from '../../projects/roots/folder-identity.ts'
import {
  type PackageRecord,
  readPackageRecords,
  targetPathHash,
  writePackageRecord,
} from '../transactions/package-ledger.ts'
import type { PackageWork } from '../work/package-work.ts'
import type { StagedProject } from '../work/project-staging.ts'

// What is written down of an import: a record of the application's own, and an anchor that travels with the folder.

const KIND = 'project-import'

/** In their order. */
export type ImportPhase =
  | 'prepared'
  | 'committed-awaiting-main-registration'
  | 'committed-awaiting-renderer-ack'
  | 'renderer-ready'
  | 'renderer-acked'

interface ImportTarget extends StagedProject {
  readonly stagingPath: string
  /** Device and inode. */
  readonly stagingIdentity: string
  /** The same, from the moment when the folder has arrived: some volumes (exFAT) number it anew on its way. */
  readonly rootIdentity?: string
  readonly projectId: string
  readonly name: string
}

export type ImportRecord = PackageRecord<ImportTarget> & { readonly phase: ImportPhase }

export const importRecords = (userDataPath: string): ImportRecord[] =>
  readPackageRecords<ImportTarget>(userDataPath, KIND) as ImportRecord[]

export const writeImportRecord = (
  userDataPath: string,
  record: Omit<ImportRecord, 'kind' | 'targetPathHash' | 'updatedAt'>,
): ImportRecord => writePackageRecord<ImportTarget>(userDataPath, { ...record, kind: KIND }) as ImportRecord

const anchorOf = ({ transactionId, targetIdentity }: Pick<ImportRecord, 'transactionId' | 'targetIdentity'>) => {
  const { projectId, projectDigest: primaryDigest } = targetIdentity
  return { transactionId, projectId, primaryDigest }
}

export function writeImportAnchor(
  root: string,
  record: Pick<ImportRecord, 'transactionId' | 'targetIdentity'>,
  phase: ImportPhase | 'main-registered',
): void {
  const title = record.targetIdentity.name
  writeRootAnchor(root, { ...anchorOf(record), kind: KIND, phase, title, updatedAt: Date.now() })
}

/** The anchor's phase is not compared: a crash may fall between the two. */
export function assertImportAnchor(root: string, record: ImportRecord): void {
  const expectedPath = getRootAnchorPath(root, record.transactionId)
  const isSound =
    resolve(record.anchorPath) === resolve(expectedPath) && anchorHolds(readRootAnchor(expectedPath), anchorOf(record))
  if (!isSound) throw codedError('PORTABLE_RECOVERY_ANCHOR_INVALID')
}

export function folderIdentity(path: string): string {
  const stat = linkStatus(path)
  if (!stat.isDirectory()) throw codedError('PORTABLE_TARGET_UNSAFE')
  return `${stat.dev}:${stat.ino}`
}

/** The record as it is once the folder stands at its final place. Only its anchor and files prove that it is the one. */
export const arrived = (record: ImportRecord): ImportRecord => ({
  ...record,
  phase: 'committed-awaiting-main-registration',
  anchorPath: getRootAnchorPath(record.finalPath, record.transactionId),
  targetIdentity: { ...record.targetIdentity, rootIdentity: folderIdentity(record.finalPath) },
})

export function describeProject({ finalPath, targetIdentity }: ImportRecord): ImportedProjectRecord {
  const { projectId, name, projectDigest, canvases } = targetIdentity
  return {
    projectId,
    name,
    rootPath: resolve(finalPath),
    identityKey: identityKeyForPath(finalPath).identityKey,
    workflowFiles: canvases.map(({ workflowFileName }) => workflowFileName),
    workflowDigests: Object.fromEntries(canvases.map((canvas) => [canvas.workflowFileName, canvas.primaryDigest])),
    projectDigest,
    canvases,
  }
}

/** Proves the whole project as it stands: folder, anchor, record, files and canvases. */
export async function validateImportedProjectLedger(
  work: PackageWork,
  record: ImportRecord,
): Promise<ImportedProjectRecord> {
  const { finalPath, targetIdentity } = record
  if (!finalPath || targetPathHash(finalPath) !== record.targetPathHash) {
    throw codedError('PORTABLE_RECOVERY_PATH_INVALID')
  }
  if (!isPresent(finalPath)) throw codedError('PORTABLE_RECOVERY_ROOT_MISSING')
  if (folderIdentity(finalPath) !== targetIdentity.rootIdentity) throw codedError('PORTABLE_RECOVERY_IDENTITY_INVALID')
  assertImportAnchor(finalPath, record)
  await work.run('verifyImportedProject', finalPath, targetIdentity)
  return describeProject(record)
}

/** Removes a folder only when it provably belongs to the transaction. False when nothing stands there. */
export function removeOwnedStaging(
  stagingPath: string,
  identity: string,
  parent: string,
  transactionId: string,
): boolean {
  if (!stagingPath || !linkStatusIfPresent(stagingPath)) return false
  const refuse = (sentence: string) => fileError('PORTABLE_STAGING_OWNERSHIP_INVALID', sentence)
  const isNamed = resolve(dirname(stagingPath)) === resolve(parent) && basename(stagingPath).includes(transactionId)
  if (!isNamed) throw refuse('隔离目录不属于当前事务。')
  if (folderIdentity(stagingPath) !== identity) throw refuse('隔离目录身份发生变化。')
  rmSync(stagingPath, { recursive: true })
  fsyncDirectory(parent)
  return true
}
