import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { sha256 } from '#primitives'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, asText, isOneOf } from '#shared/kit/values.ts'
import { openStableOrdinaryFile, readAndClose } from '#main/platform/files/owned-files.ts'
import { isSingleName, samePath } from '#main/platform/files/paths.ts'
import { type ContentFileIdentity, stableFileIdentity, stableReadFile } from '#main/platform/files/stable-reads.ts'
import { METADATA_FOLDER } from '../../projects/layout.ts'
import { demand } from '../answers.ts'
import { isPresent, removeExactFile, writeJsonDurable } from './durable-json.ts'
import {
  type ManagedCanvasLedgerRecord,
  persistedCentralLedgerRecord,
  persistedRootAnchorRecord,
  type RootAnchorRecord,
  targetCanvasId,
} from './record-shapes.ts'

// A transaction has two sides: a central record in the user-data folder, and an anchor that travels with the root.
// The central record is removed last, so it alone proves that work remains.

const MAX_ANCHOR_BYTES = 65_536

export type ListedLedger = ManagedCanvasLedgerRecord & { readonly ledgerPath: string }
type Written<Shape> = Partial<Shape> & { readonly transactionId: string }

export interface LedgerReceipt {
  readonly ledgerPath: string
  readonly transactionId: string
  readonly identity: ContentFileIdentity
}

function recordFileName(transactionId: string): string {
  demand(isSingleName(asText(transactionId)), '画布事务身份无效。')
  return `${transactionId}.json`
}

export const getCentralLedgerDirectory = (userDataPath: string): string =>
  join(userDataPath, 'managed-canvas-transactions-v1')
export const getCentralLedgerPath = (userDataPath: string, transactionId: string): string =>
  join(getCentralLedgerDirectory(userDataPath), recordFileName(transactionId))
export const getRootAnchorDirectory = (rootPath: string): string => join(rootPath, METADATA_FOLDER, 'transactions')
export const getRootAnchorPath = (rootPath: string, transactionId: string): string =>
  join(getRootAnchorDirectory(rootPath), recordFileName(transactionId))

/** No case folding: another spelling of the same folder has another hash. */
export const rootPathHash = (rootPath: string): string => sha256(rootPath)

/** Whether a path that a record stores is the expected one. */
export const namesPath = (stored: unknown, expected: string): boolean =>
  typeof stored === 'string' && stored !== '' && samePath(stored, expected)

export function writeCentralLedger(
  userDataPath: string,
  record: Written<ManagedCanvasLedgerRecord>,
): ManagedCanvasLedgerRecord {
  const persisted = persistedCentralLedgerRecord(record, record.transactionId)
  writeJsonDurable(getCentralLedgerPath(userDataPath, record.transactionId), persisted)
  return persisted
}

export function writeRootAnchor(rootPath: string, record: Written<RootAnchorRecord>): void {
  const { transactionId } = record
  writeJsonDurable(getRootAnchorPath(rootPath, transactionId), persistedRootAnchorRecord(record, transactionId))
}

/** Unchecked: the reader compares every member that it relies on. */
export function readRootAnchor(anchorPath: string): Partial<RootAnchorRecord> {
  const bytes = readAndClose(openStableOrdinaryFile(anchorPath, { maxBytes: MAX_ANCHOR_BYTES }))
  return asRecord(JSON.parse(bytes.toString()))
}

/** Whether the anchor holds every one of these members; `undefined` asks for its absence. */
export function anchorHolds(anchor: Partial<RootAnchorRecord>, expected: Partial<RootAnchorRecord>): boolean {
  return Object.entries(expected).every(([key, value]) => asRecord(anchor)[key] === value)
}

/** Fails as a whole when one record cannot be read. Each kind is validated by its owner. */
export function readLedgerRecords(userDataPath: string): ListedLedger[] {
  const folder = getCentralLedgerDirectory(userDataPath)
  if (!isPresent(folder)) return []
  return readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isFile() && entry.name.endsWith('.json'))
    .map(({ name }) => {
      const ledgerPath = join(folder, name)
      return { ...(JSON.parse(stableReadFile(ledgerPath).bytes.toString()) as ManagedCanvasLedgerRecord), ledgerPath }
    })
}

export function ledgersOfCanvas(userDataPath: string, canvasId: string, kinds: readonly string[]): ListedLedger[] {
  return readLedgerRecords(userDataPath).filter(
    (record) => isOneOf(record.kind, kinds) && targetCanvasId(record) === canvasId,
  )
}

export function readUniqueCanonicalLedger(userDataPath: string, transactionId: string): ListedLedger | null {
  const [record, another] = readLedgerRecords(userDataPath).filter((each) => each.transactionId === transactionId)
  if (!record) return null
  demand(!another, '画布中央事务证据不唯一。')
  demand(
    samePath(record.ledgerPath, getCentralLedgerPath(userDataPath, transactionId)),
    '画布中央事务路径不是规范路径。',
  )
  return record
}

/** Ends a transaction: the anchor first, and either may be gone already. */
export function removeTransactionRecords(userDataPath: string, rootPath: string, transactionId: string): void {
  removeExactFile(getRootAnchorPath(rootPath, transactionId))
  removeExactFile(getCentralLedgerPath(userDataPath, transactionId))
}

export function captureOwnedCanonicalLedger(userDataPath: string, transactionId: string): LedgerReceipt {
  const record = readUniqueCanonicalLedger(userDataPath, transactionId)
  demand(record, '本次建立事务中央证据缺失。')
  return { ledgerPath: record.ledgerPath, transactionId, identity: stableFileIdentity(record.ledgerPath) }
}

/** Removes the record only while it is the very file of the receipt. Never throws. */
export function removeOwnedCanonicalLedger(userDataPath: string, receipt: LedgerReceipt): boolean {
  const removed = orNull(() => {
    const { ledgerPath, identity } = captureOwnedCanonicalLedger(userDataPath, receipt.transactionId)
    const isSame = (['dev', 'ino', 'size', 'sha256'] as const).every((key) => identity[key] === receipt.identity[key])
    return isSame && samePath(ledgerPath, receipt.ledgerPath) && removeExactFile(ledgerPath)
  })
  return removed === true
}
