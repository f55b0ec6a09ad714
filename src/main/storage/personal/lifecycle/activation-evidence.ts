/*
 * Decides from the central ledgers and the delete tombstones whether a canvas may be opened.
 * Ledgers that point to the canvas by id, path hash or final path are collected and held to their
 * exact stored form, and then tombstones for the same root are looked up. Without evidence the
 * answer is null. One open transaction may pass if the caller names it and its kind permits that.
 * Contradictory evidence throws, so a caller has to turn the exception into a refusal.
 */
import { readdirSync } from 'node:fs'
import { isOneOf, isRecord, unique } from '#shared/kit/values.ts'
import { openStableOrdinaryFile, readAndClose } from '#main/platform/files/owned-files.ts'
import { samePath } from '#main/platform/files/paths.ts'
import { demand, type Refusal, refusal } from '../answers.ts'
import { isPresent } from '../journal/durable-json.ts'
import {
  getCentralLedgerDirectory,
  getCentralLedgerPath,
  type ListedLedger,
  namesPath,
  readLedgerRecords,
  rootPathHash,
} from '../journal/ledger.ts'
import {
  CREATE_KIND,
  persistedCentralLedgerRecord,
  PRIMARY_RECOVERY_KIND,
  targetCanvasId,
} from '../journal/record-shapes.ts'
import { type DeleteTombstoneReceipt, readDeleteTombstones } from '../journal/tombstones.ts'
import { isUuidV4, type PersonalStore } from '../store.ts'

// Whether a canvas has an unfinished transaction. Evidence that cannot be confirmed throws: the canvas stays closed.

const MAX_LEDGER_BYTES = 262_144
/**
 * Taken from the record builder itself, so that the comparison of field names keeps step with what
 * the builder produces.
 */
const LEDGER_KEYS = Object.keys(persistedCentralLedgerRecord({}, '')).sort().join()
const RECOVERY_KINDS = [CREATE_KIND, PRIMARY_RECOVERY_KIND]
const FINISH_RECOVERY_FIRST = '该画布仍有未完成的恢复事务，请先完成恢复。'
const IRREGULAR_INVENTORY = '画布中央事务清单身份不唯一或不规范。'

export interface ActivationIdentity {
  readonly canvasId: string
  readonly rootPath: string
  /** Empty, or the digest that the caller expects. */
  readonly primaryDigest: string
  /** Empty, or the one open transaction through which the canvas may be opened. */
  readonly allowedRecoveryId: string
}

/**
 * Each `.json` entry must be an ordinary file and be matched in number by the listing. With three
 * entries and two listed records, one was left out by the reader, and the check throws. A missing
 * folder counts as empty.
 */
function assertInventoryComplete(store: PersonalStore, inventory: readonly ListedLedger[]): void {
  const folder = getCentralLedgerDirectory(store.userDataPath)
  const entries = isPresent(folder) ? readdirSync(folder, { withFileTypes: true }) : []
  const records = entries.filter(({ name }) => name.endsWith('.json'))
  const isComplete = records.length === inventory.length && records.every((entry) => entry.isFile())
  demand(isComplete, '画布中央事务目录包含无法严格确认的证据。')
}

function assertRegular(store: PersonalStore, identity: ActivationIdentity, listed: ListedLedger): void {
  const { ledgerPath, ...record } = listed
  const bytes = readAndClose(openStableOrdinaryFile(ledgerPath, { maxBytes: MAX_LEDGER_BYTES }))
  const stored: unknown = JSON.parse(bytes.toString())
  demand(isRecord(stored) && Object.keys(stored).sort().join() === LEDGER_KEYS, '画布中央事务字段集合无效。')
  // The comparison as text also covers the order of the keys. The path hash may be empty, but
  // otherwise has to be that of this root. The last condition ties the file to the path that its
  // own transaction id leads to, so a copy under another name is refused.
  demand(
    JSON.stringify(stored) === JSON.stringify(record) &&
      record.version === 1 &&
      isUuidV4(record.transactionId) &&
      targetCanvasId(record) === identity.canvasId &&
      isOneOf(record.targetPathHash, ['', rootPathHash(identity.rootPath)]) &&
      samePath(ledgerPath, getCentralLedgerPath(store.userDataPath, record.transactionId)),
    IRREGULAR_INVENTORY,
  )
}

function targetLedgers(store: PersonalStore, identity: ActivationIdentity): ListedLedger[] {
  const inventory = readLedgerRecords(store.userDataPath)
  assertInventoryComplete(store, inventory)
  // One match out of three is enough. A ledger that matches by path but names another canvas is
  // therefore selected, and `assertRegular` throws on it instead of the conflict going unnoticed.
  const ledgers = inventory.filter(
    (record) =>
      targetCanvasId(record) === identity.canvasId ||
      record.targetPathHash === rootPathHash(identity.rootPath) ||
      namesPath(record.finalPath, identity.rootPath),
  )
  for (const ledger of ledgers) assertRegular(store, identity, ledger)
  demand(unique(ledgers.map(({ transactionId }) => transactionId)).length === ledgers.length, IRREGULAR_INVENTORY)
  return ledgers
}

function targetDeleteTombstone(store: PersonalStore, identity: ActivationIdentity): DeleteTombstoneReceipt | undefined {
  // An unreadable tombstone throws before its path is compared, so it blocks the opening whichever
  // canvas it concerns.
  const [tombstone, another] = readDeleteTombstones(store.personalParentPath).flatMap((entry) => {
    demand(!('readError' in entry), '个人画布删除恢复证据无法严格复读。')
    return samePath(entry.rootPath, identity.rootPath) ? [entry] : []
  })
  const isConsistent = !another && (!tombstone || tombstone.canvasId === identity.canvasId)
  demand(isConsistent, '个人画布删除恢复证据不唯一或身份矛盾。')
  return tombstone
}

/** The refusal that the evidence calls for, or null when the canvas may be opened. */
export function inspectEvidence(store: PersonalStore, identity: ActivationIdentity): Refusal | null {
  const [ledger, another] = targetLedgers(store, identity)
  const tombstone = targetDeleteTombstone(store, identity)
  const { allowedRecoveryId } = identity
  // Checked before the allowed transaction, so an unfinished delete cannot be bypassed by naming a
  // recovery id.
  if (tombstone) return refusal('recovery-required', FINISH_RECOVERY_FIRST, tombstone.transactionId)
  if (allowedRecoveryId) {
    // The named transaction must be the only one. If no ledger is left at all,
    // `ledger?.transactionId` is undefined and the request is refused as well.
    const isAllowed = !another && ledger?.transactionId === allowedRecoveryId && isOneOf(ledger.kind, RECOVERY_KINDS)
    return isAllowed ? null : refusal('blocked-evidence', '受控恢复事务与画布身份不匹配。', allowedRecoveryId)
  }
  if (another) return refusal('blocked-evidence', '该画布存在多个未完成事务，已安全阻断。')
  return ledger ? refusal('recovery-required', FINISH_RECOVERY_FIRST, ledger.transactionId) : null
}
