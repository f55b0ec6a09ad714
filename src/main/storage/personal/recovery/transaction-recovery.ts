/*
 * Brings the transaction records of the central ledger to rest where no user is needed, and
 * reports how each one it handled stands. Leftovers are removed and damaged primaries are looked
 * for first, and only then is the ledger read, so the answer reflects what those two steps leave
 * behind. Each record then goes to the repair that fits its kind, and the phase after that repair
 * decides the status. Failures become items as well, so a caller reads the statuses and needs no
 * catch.
 */
import { errorMessage } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { EVIDENCE_INVALID } from '../answers.ts'
import { readLedgerRecords } from '../journal/ledger.ts'
import {
  type ManagedCanvasLedgerRecord,
  MUTATION_KINDS,
  PACKAGE_KINDS,
  PRIMARY_RECOVERY_KIND,
  targetCanvasId,
} from '../journal/record-shapes.ts'
import { awaitsPage, recoverAcknowledgement } from '../lifecycle/acknowledgement.ts'
import { repairCreateLedger } from '../lifecycle/registration.ts'
import { type PersonalStore, withRootLease } from '../store.ts'
import { removeLeftovers } from './leftovers.ts'
import { mutatedRoot, repairPersonalMutationLedger } from './mutation-repair.ts'
import { isUserPhase } from './primary-record.ts'
import { discoverDamagedPrimaries, recoverPrimaryLedger } from './primary-recovery.ts'

export interface RecoveryItem {
  readonly status:
    | 'recovered'
    | 'busy'
    | 'recovery-required'
    | 'user-decision-required'
    | 'recycled-awaiting-ack'
    | 'blocked-evidence'
  /** All four are missing when the evidence could not even be listed. */
  readonly recoveryId?: string
  readonly canvasId?: string
  readonly kind?: string
  readonly phase?: string
  /**
   * Items made here carry it only together with 'blocked-evidence'.
   */
  readonly error?: string
}

function itemOf(record: ManagedCanvasLedgerRecord, status: RecoveryItem['status']): RecoveryItem {
  const { transactionId, kind, phase } = record
  return { status, recoveryId: transactionId, canvasId: targetCanvasId(record), kind, phase }
}

/**
 * The status follows the phase of the record that the repair returned, not of the one it was
 * given. A user phase counts only for the primary recovery kind; any other unfinished record is
 * 'recovery-required'.
 */
function itemAfterRepair(record: ManagedCanvasLedgerRecord): RecoveryItem {
  if (record.phase === 'recovered') return itemOf(record, 'recovered')
  const waitsForUser = record.kind === PRIMARY_RECOVERY_KIND && isUserPhase(record.phase)
  return itemOf(record, waitsForUser ? 'user-decision-required' : 'recovery-required')
}

function recoverRecord(store: PersonalStore, record: ManagedCanvasLedgerRecord): RecoveryItem {
  if (isOneOf(record.kind, [...MUTATION_KINDS, PRIMARY_RECOVERY_KIND])) {
    const repair = record.kind === PRIMARY_RECOVERY_KIND ? recoverPrimaryLedger : repairPersonalMutationLedger
    // The busy item is built before the repair starts, so it shows the phase that was read from
    // the ledger.
    return withRootLease(mutatedRoot(store, record), 'managed-canvas-recovery', itemOf(record, 'busy'), () =>
      itemAfterRepair(repair(store, record)),
    )
  }
  return itemAfterRepair((awaitsPage(record) ? recoverAcknowledgement : repairCreateLedger)(store, record))
}

/** Settles whatever needs no user, and answers one item for each central record. Never throws. */
export function recoverTransactions(store: PersonalStore): RecoveryItem[] {
  const blocked = (error: unknown) =>
    ({ status: 'blocked-evidence', error: errorMessage(error, EVIDENCE_INVALID) }) as const
  try {
    removeLeftovers(store)
    discoverDamagedPrimaries(store)
    // Despite the name, unfinished records pass too: what is left out are transactions that this
    // store is still running, and the package kinds.
    const isSettled = ({ transactionId, kind }: ManagedCanvasLedgerRecord) =>
      !store.running.has(transactionId) && !isOneOf(kind, PACKAGE_KINDS)
    return readLedgerRecords(store.userDataPath)
      .filter(isSettled)
      .map((record) => {
        // Caught for each record, so that one damaged transaction does not hide the results of the
        // others.
        try {
          return recoverRecord(store, record)
        } catch (error) {
          // The error is spread last and adds to the identity of the record, which the outer catch
          // cannot give.
          return { ...itemOf(record, 'blocked-evidence'), ...blocked(error) }
        }
      })
  } catch (error) {
    return [blocked(error)]
  }
}
