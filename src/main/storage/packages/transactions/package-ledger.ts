/*
 * Keeps the records of package transactions in the central ledger. A write completes the caller's
 * record with a hash of its final path and the current time, hands it to the shared ledger and
 * returns the completed record. A read filters the whole ledger down to one kind, and a removal
 * goes by the transaction id alone.
 */
import { sha256 } from '#primitives'
import {
  getCentralLedgerPath,
  type ListedLedger,
  readLedgerRecords,
  writeCentralLedger,
} from '../../personal/journal/ledger.ts'
import { removeExactFile } from '../../personal/journal/durable-json.ts'
import type { PACKAGE_KINDS, TargetIdentity } from '../../personal/journal/record-shapes.ts'
import { resolve } from 'node:path'

export type PackageLedgerKind = (typeof PACKAGE_KINDS)[number]

/**
 * The path is made absolute and normalized first, so `/a/b/../c` and `/a/c` give the same hash.
 * Letter case and links are not evened out.
 */
export const targetPathHash = (path: string): string => sha256(resolve(path))

/** The central ledger's record with what a package transaction keeps in it. Never a canvas id: that would be work on it. */
export interface PackageRecord<Target extends object> {
  readonly transactionId: string
  readonly kind: string
  readonly phase: string
  readonly finalPath: string
  readonly targetPathHash: string
  readonly anchorPath: string
  readonly targetIdentity: Target
  readonly createdAt: number
  readonly updatedAt: number
}

export function writePackageRecord<Target extends object>(
  userDataPath: string,
  record: Omit<PackageRecord<Target>, 'targetPathHash' | 'updatedAt'>,
): PackageRecord<Target> {
  // Hash and time stand after the spread, so they win over fields of the same names that a wider
  // object brings along at run time.
  const complete = { ...record, targetPathHash: targetPathHash(record.finalPath), updatedAt: Date.now() }
  writeCentralLedger(userDataPath, { ...complete, targetIdentity: record.targetIdentity as TargetIdentity })
  return complete
}

export function readPackageRecords<Target extends object>(
  userDataPath: string,
  kind: PackageLedgerKind,
): PackageRecord<Target>[] {
  const isOfKind = (record: ListedLedger) => record.kind === kind
  // The cast checks nothing: `Target` is the caller's claim and has to be the shape that was
  // written under this kind.
  return readLedgerRecords(userDataPath).filter(isOfKind) as unknown as PackageRecord<Target>[]
}

export const removePackageRecord = (userDataPath: string, transactionId: string): boolean =>
  removeExactFile(getCentralLedgerPath(userDataPath, transactionId))
