/*
 * Rebuilds a call's retained answer from journal records and shows it when the run is read.
 * foldRecord picks a handler by record kind: foldOutcome for the sealed answer, the receipt
 * schema's handlers for their own kinds, and false for a kind that has none. foldOutcome checks
 * everything before it sets retainedOutcomeV2 and ownerState on the call entry, and projectTool
 * reads those fields later.
 */
import { fail } from '../../schema/fields.ts'
import { assertFits } from '../../schema/run-records.ts'
import type { FoldRecord, ProviderProcessToolRecord, RecordFamily } from '../../types.ts'
import { queryPayloadValue } from '../../wire/verified-queries.ts'
import { callEntryOf, isUnanswered } from '../call-entry.ts'
import { assertResult, cleanOutcome, OUTCOME_KIND, OWNER_SCHEMA, OWNER_STATE, receiptSchema } from './outcome.ts'
import { assertSource } from './preparation.ts'

/** Any of these says that another family has the call. */
const OWNED = [
  'ownerVersion',
  'ownerPreparation',
  'ownerPreparationV2',
  'preclaimOutcomeV2',
  'queryOpenedV2',
  'queryFailureV2',
  'retainedOutcomeV2',
]

const payloadInvalid = (): never => fail('INVALID', 'provider retained record is invalid')

const foldOutcome: FoldRecord = (state, record, _scope, priorRecords, startDescriptor) => {
  const outcome = cleanOutcome(queryPayloadValue(record.payload, 'outcome', payloadInvalid))
  const { preparation, result, sealedAt } = outcome
  // assertSource returns the checked start descriptor, and the answer is worked out from that one.
  // A body that was altered and sealed anew is therefore still refused.
  assertResult(preparation, result, assertSource(state, preparation, priorRecords(), startDescriptor))
  const tool = callEntryOf(state, preparation.identity)
  // A call has one owner. A second outcome fails here, because the first has already set
  // retainedOutcomeV2 and moved ownerState away from 'none'.
  assertFits(isUnanswered(state, tool) && tool.ownerState === 'none' && !OWNED.some((field) => tool[field]))
  // Record and outcome must name the same time, and not one before the run: for a run created at
  // 1000, an outcome sealed at 999 is refused.
  assertFits(sealedAt === record.occurredAt && sealedAt >= state.identity!.createdAt)
  tool.retainedOutcomeV2 = outcome
  tool.ownerState = OWNER_STATE
  return true
}

const FOLDS: Readonly<Record<string, FoldRecord>> = {
  [OUTCOME_KIND]: foldOutcome,
  ...receiptSchema.records,
}

export const foldRecord: FoldRecord = (state, record, ...rest) => {
  // The own-property test keeps a kind such as 'toString' from finding a method on the prototype.
  const fold = Object.hasOwn(FOLDS, record.kind) ? FOLDS[record.kind] : undefined
  return fold?.(state, record, ...rest) ?? false
}

/** Before its outcome is sealed, a call looks like any that nobody owns. */
export const projectTool: NonNullable<RecordFamily['projectTool']> = (tool, includePrivate, next) => {
  const { retainedAcknowledgementV2: acknowledgement, retainedOutcomeV2: outcome, retainedReceiptV2: receipt } = tool
  if (!outcome) return next()
  const { toolCallId, requestSequence, nameDigest, executionState, submissionState, ownerState } = tool
  // These three are shown only once there is a receipt, since the outcome alone does not mean that
  // a result item was written.
  const { receiptId, resultDigest, resultItemId } = tool as Partial<ProviderProcessToolRecord>
  return Object.freeze({
    toolCallId,
    requestSequence,
    nameDigest,
    executionState,
    submissionState,
    owner: Object.freeze({ schema: OWNER_SCHEMA, state: ownerState }),
    ...(receipt !== undefined && { receiptId, resultItemId, resultDigest }),
    ...(includePrivate && {
      ownerRetainedV2: Object.freeze({
        outcome,
        ...(receipt !== undefined && { receipt }),
        ...(acknowledgement !== undefined && { acknowledgement }),
      }),
    }),
  }) as ProviderProcessToolRecord
}
