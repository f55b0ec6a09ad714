/*
 * Builds, from the description of one kind of outcome, the contract for its receipts and the fold
 * for its two journal records. The fold finds the call named by the record, demands that the
 * outcome be there already, and then takes either a receipt or an acknowledgement. Outcome,
 * receipt and acknowledgement lie on the same folded tool, under the names in `entry`.
 */
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import { fail, sameCanonical } from '../schema/fields.ts'
import { misfit } from '../schema/run-records.ts'
import type { FoldRecord } from '../types.ts'
import { queryPayloadValue } from '../wire/verified-queries.ts'
import { cleanAcknowledgement, foldAcknowledgement } from './acknowledgements.ts'
import { callEntryOf, isUnanswered } from './call-entry.ts'
import type { OutcomeReceiptContract } from './outcome-receipts.ts'

/** A kind of outcome, and where a call's folded entry keeps what belongs to it. */
export interface ReceiptVariant<Reference extends AcceptedToolIdentity, Outcome> extends Omit<
  OutcomeReceiptContract<Reference, Outcome>,
  'receiptFor' | 'ackSchema'
> {
  readonly receiptSchema: string
  readonly acknowledgementSchema: string
  /**
   * Names of members on the folded tool; they must differ from each other, or one record would
   * overwrite another.
   */
  readonly entry: Readonly<Record<'outcome' | 'receipt' | 'acknowledgement', string>>
}

const payloadInvalid = (): never => fail('INVALID', 'provider tool receipt record is invalid')

/** A stored receipt is never believed: it is made again from its outcome whenever the run is read. */
export function createReceiptSchema<Reference extends AcceptedToolIdentity, Outcome>({
  acknowledgementSchema,
  entry,
  receiptSchema,
  ...variant
}: ReceiptVariant<Reference, Outcome>) {
  const { ackKind, cleanReference, outcomeTime, ownerState, receiptKind, referenceFor, resultFor } = variant
  const ackSchema = { cleanIdentity: cleanReference, ACK_SCHEMA: acknowledgementSchema }

  function receiptFor(outcome: Outcome) {
    // The text is left out of the receipt, which keeps `resultDigest` in its place.
    const { resultText: _text, ...result } = resultFor(outcome)
    return deepFreeze({ schema: receiptSchema, identity: referenceFor(outcome), ...result })
  }

  // One function serves both kinds, since both must first find the call and match its outcome.
  const foldRecord: FoldRecord = (state, { kind, occurredAt, payload }, _scope, priorRecords) => {
    const isReceipt = kind === receiptKind
    const given = queryPayloadValue(payload, isReceipt ? 'receipt' : 'acknowledgement', payloadInvalid)
    const reference = cleanReference(asRecord(given).identity)
    const tool = callEntryOf(state, reference)
    const outcome = tool[entry.outcome] as Outcome | undefined
    const { [entry.acknowledgement]: acknowledgement, [entry.receipt]: receipt } = tool
    // A variant without an `ownerState` sets no condition on the owner here.
    const isOwn = ownerState === undefined || tool.ownerState === ownerState
    // The reference is made anew from the outcome and compared whole, so a record naming the right
    // call but another outcome is refused.
    if (!outcome || !isOwn || !sameCanonical(reference, referenceFor(outcome))) {
      return misfit('provider tool receipt has no outcome')
    }
    if (!isReceipt) {
      const verdict = cleanAcknowledgement(given, ackSchema)
      // Runs before the verdict is stored, so it sees the receipt and any earlier acknowledgement
      // as they were.
      foldAcknowledgement(tool, verdict, { receipt, acknowledgement }, priorRecords)
      tool[entry.acknowledgement] = verdict
      return true
    }
    const made = receiptFor(outcome)
    // A receipt is taken once. With an `ownerState` the call must still be `executing`; without
    // one it must already have the status of the result.
    const isDue =
      !receipt &&
      isUnanswered(state, tool, ownerState === undefined ? made.status : 'executing') &&
      occurredAt >= outcomeTime(outcome) &&
      sameCanonical(given, made)
    if (!isDue) misfit('provider tool receipt differs from its outcome')
    const { receiptId, resultDigest, resultItemId, status: executionState } = made
    const facts = { receiptId, resultItemId, resultDigest, executionState, submissionState: 'ready' }
    // Keeps the receipt just made, not the one from the journal, and marks the answer `ready`.
    Object.assign(tool, { [entry.receipt]: made, ...facts })
    state.phase = 'waiting-tool'
    return true
  }

  const contract: OutcomeReceiptContract<Reference, Outcome> = Object.freeze({ ...variant, ackSchema, receiptFor })
  // Both kinds lead to the same fold, which tells them apart by `kind`.
  const records: Readonly<Record<string, FoldRecord>> = { [receiptKind]: foldRecord, [ackKind]: foldRecord }
  return Object.freeze({ contract, records })
}
