import { matches, UUID_V4_PATTERN } from '#shared/kit/records.ts'
import { codedError } from '#shared/kit/errors.ts'
import { directoryEvidence } from '#main/platform/files/scoped-directories.ts'
import { isPresent, removeExactFile } from '../../personal/journal/durable-json.ts'
import { anchorHolds, getRootAnchorPath, readRootAnchor, writeRootAnchor } from '../../personal/journal/ledger.ts'
import {
  type PackageRecord,
  readPackageRecords,
  removePackageRecord,
  targetPathHash,
  writePackageRecord,
} from '../transactions/package-ledger.ts'
import type { CopiedCanvas } from '../work/copy-staging.ts'
import type { PackageWork } from '../work/package-work.ts'

// What is written down of a copy into a project: a record of the application's own, and an anchor in the project once
// the new canvas file stands there.

export const COPY_KIND = 'personal-to-project-copy'

/** In their order. */
export type CopyPhase =
  | 'prepared'
  /** Every file is in place, and the record says which. */
  | 'assets-committed'
  | 'workflow-committed'
  /** The project's own record names the canvas: it only waits for the page that shows it. */
  | 'main-registered'
  | 'renderer-acked'

interface CopyTarget {
  /** The path of the project's verified root. */
  readonly projectId: string
  /** Device and inode. */
  readonly projectRootIdentity: string
  readonly workflowFileName: string
  readonly workflowId: string
  readonly closureDigest: string
  readonly primaryDigest: string
}

export type CopyRecord = PackageRecord<CopyTarget> & { readonly phase: CopyPhase }

export const copyRecords = (userDataPath: string): CopyRecord[] =>
  readPackageRecords<CopyTarget>(userDataPath, COPY_KIND) as CopyRecord[]

export function rootIdentityOf(rootPath: string): string {
  const { stat } = directoryEvidence(rootPath)
  return `${stat.dev}:${stat.ino}`
}

export function writeCopyRecord(
  userDataPath: string,
  record: Omit<CopyRecord, 'targetPathHash' | 'updatedAt'>,
  changed: Partial<CopyTarget> = {},
): CopyRecord {
  const targetIdentity = { ...record.targetIdentity, ...changed }
  return writePackageRecord<CopyTarget>(userDataPath, { ...record, targetIdentity }) as CopyRecord
}

const anchorOf = ({ transactionId, targetIdentity }: CopyRecord) => {
  const { projectId, workflowFileName, primaryDigest } = targetIdentity
  return { transactionId, kind: COPY_KIND, projectId, workflowFileName, primaryDigest }
}

export const writeCopyAnchor = (record: CopyRecord): void =>
  writeRootAnchor(record.finalPath, { ...anchorOf(record), phase: 'prepared', updatedAt: Date.now() })

function assertAnchor(record: CopyRecord): void {
  const anchor = readRootAnchor(getRootAnchorPath(record.finalPath, record.transactionId))
  if (!anchorHolds(anchor, { version: 1, ...anchorOf(record) })) throw codedError('PORTABLE_COPY_ANCHOR_MISMATCH')
}

/** The anchor first: the record alone proves that work remains. */
export function endCopy(userDataPath: string, { finalPath, transactionId }: CopyRecord): void {
  removeExactFile(getRootAnchorPath(finalPath, transactionId))
  removePackageRecord(userDataPath, transactionId)
}

/**
 * Proves that the project still holds the very canvas and files of the record. The anchor is written before the record
 * names the canvas, and removed before the record is: then it may be missing, or say more.
 */
export async function verifyCopy(
  work: PackageWork,
  record: CopyRecord,
  anchor: 'required' | 'if-present' | 'ignored' = 'required',
): Promise<CopiedCanvas> {
  const { transactionId, kind, finalPath, targetIdentity } = record
  const { projectRootIdentity, workflowFileName, primaryDigest, closureDigest } = targetIdentity
  if (kind !== COPY_KIND || !matches(transactionId, UUID_V4_PATTERN)) throw codedError('PORTABLE_COPY_LEDGER_INVALID')
  if (targetPathHash(finalPath) !== record.targetPathHash) throw codedError('PORTABLE_COPY_LEDGER_TARGET_MISMATCH')
  if (rootIdentityOf(finalPath) !== projectRootIdentity) throw codedError('PORTABLE_COPY_PROJECT_IDENTITY_CHANGED')
  const canvas = await work.run('readCopiedCanvas', finalPath, workflowFileName, primaryDigest)
  if (canvas.closureDigest !== closureDigest) throw codedError('PORTABLE_COPY_RECOVERY_CLOSURE_MISMATCH')
  const isPartOfIt =
    anchor === 'if-present' ? isPresent(getRootAnchorPath(finalPath, transactionId)) : anchor !== 'ignored'
  if (isPartOfIt) assertAnchor(record)
  return canvas
}
