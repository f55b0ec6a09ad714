/*
 * Keeps one JSON receipt per transaction id and reads it back under strict conditions. A write
 * replaces the whole file, so callers pass the previous record along with their changes. A read
 * first makes sure that the file stayed the same while it was read, then that its fields fit the
 * requested transaction. The hash and id helpers define the form in which paths and transactions
 * are compared elsewhere.
 */
import { mkdirSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { sha256 } from '#primitives'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { asRecord, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { replaceFileDurable } from '#main/platform/files/atomic-publish.ts'
import { isSingleLinkFile, linkStatus, sameObject } from '#main/platform/files/paths.ts'
import { TRANSACTION_ID_PATTERN } from '#main/storage/locations/migration/proof-format.ts'
import { failMigration } from './migrated-files.ts'

// What is known of a move outside every canvas. A receipt is rewritten whole, with all that it said before.

const LEDGER_SCHEMA = 'assistant-owned-storage-migration-v1'
/**
 * A receipt whose phase is not in this list is refused on reading, so removing or renaming a phase
 * invalidates receipts already on disk.
 */
const PHASES = ['frozen', 'verified', 'switched', 'reopen-verified', 'recovery-required'] as const

export interface MigrationLedger {
  readonly schema: typeof LEDGER_SCHEMA
  readonly transactionId: string
  readonly canvasScopeDigest: string
  readonly targetPathHash: string
  readonly phase: (typeof PHASES)[number]
  /**
   * Compared with the current process to tell a real restart from a second call in the same run.
   */
  readonly createdProcessId: number
  readonly updatedAt: number
  readonly switchedAt?: number
  /** The switch was completed by a later start. */
  readonly recoveredPublishedTarget?: boolean
  readonly reopenProcessId?: number
  readonly reopenVerifiedAt?: number
}

/**
 * Makes the path absolute and tidies it as text, without following links: `/data/a/../b` and
 * `/data/b` hash alike. Callers that need the real path must resolve it beforehand.
 */
export const pathHash = (path: string): string => sha256(resolve(path))
export const isTransactionId = (value: unknown): value is string => matches(value, TRANSACTION_ID_PATTERN)

/** The content stays private to the user. */
export function writeReceipt(folder: string, transactionId: string, text: string): void {
  mkdirSync(folder, { recursive: true })
  replaceFileDurable(join(folder, `${transactionId}.json`), text, { mode: 0o600 })
}

/**
 * The file's status is taken on both sides of the read. Another file under the same name, a new
 * size or a new modification time gives RECEIPT_CHANGED, which keeps an interrupted read apart
 * from content that is simply invalid.
 */
export function readJsonFileStrict(path: string, label: string): UnknownRecord {
  const before = linkStatus(path)
  if (!isSingleLinkFile(before)) failMigration('RECEIPT_INVALID', `${label} is not an ordinary file`)
  const text = readFileSync(path, 'utf8')
  const after = linkStatus(path)
  const isUnchanged = sameObject(before, after) && before.size === after.size && before.mtimeNs === after.mtimeNs
  if (!isUnchanged) failMigration('RECEIPT_CHANGED', `${label} changed while being read`)
  try {
    return asRecord(JSON.parse(text))
  } catch {
    return failMigration('RECEIPT_INVALID', `${label} is not valid JSON`)
  }
}

export function writeLedger(
  ledgerRoot: string,
  record: Omit<MigrationLedger, 'schema'> & Partial<MigrationLedger>,
): MigrationLedger {
  // The schema comes last so that it wins over one carried in `record`. The returned object is the
  // one written, ready to serve as the base of the next change.
  const ledger = { ...record, schema: LEDGER_SCHEMA } as const
  writeReceipt(ledgerRoot, ledger.transactionId, `${canonicalJson(ledger)}\n`)
  return ledger
}

export function readMigrationLedger(ledgerRoot: string, transactionId: string): MigrationLedger {
  // Has to come before the read, since the id becomes part of the file name.
  if (!isTransactionId(transactionId)) failMigration('RECEIPT_INVALID', 'migration transaction identity is invalid')
  const value = readJsonFileStrict(join(ledgerRoot, `${transactionId}.json`), 'migration receipt')
  // The id inside must equal the one asked for, so a receipt copied under another transaction's
  // name is refused.
  const isLedger =
    value.schema === LEDGER_SCHEMA &&
    value.transactionId === transactionId &&
    matches(value.canvasScopeDigest, HEX64_PATTERN) &&
    matches(value.targetPathHash, HEX64_PATTERN) &&
    isOneOf(value.phase, PHASES)
  return isLedger
    ? (value as unknown as MigrationLedger)
    : failMigration('RECEIPT_INVALID', 'migration receipt fields are invalid')
}
