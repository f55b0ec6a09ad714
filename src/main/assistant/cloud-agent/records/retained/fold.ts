import { asRecord } from '#shared/kit/values.ts'
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import { fail, sameCanonical } from '../../schema/fields.ts'
import { assertFits, isOpen } from '../../schema/run-records.ts'
import type { FoldedTool, FoldRecord, FoldState, ProviderProcessToolRecord, RecordFamily } from '../../types.ts'
import { queryPayloadValue } from '../../wire/verified-queries.ts'
import { cleanAcknowledgement, foldAcknowledgement, type ToolAcknowledgement } from '../acknowledgements.ts'
import { callEntryOf } from '../call-entry.ts'
import { assertResult, cleanOutcome, KIND, OWNER_SCHEMA, receiptSchema, type RetainedOutcome } from './outcome.ts'
import { assertSource } from './preparation.ts'

interface RetainedFields {
  readonly retainedOutcomeV2?: RetainedOutcome
  readonly retainedReceiptV2?: ReturnType<typeof receiptSchema.receiptFor>
  readonly retainedAcknowledgementV2?: ToolAcknowledgement
}

const fieldsOf = (tool: FoldedTool): RetainedFields => tool as RetainedFields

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

const isUnanswered = (state: FoldState, tool: FoldedTool): boolean =>
  isOpen(state) && tool.executionState === 'executing' && tool.submissionState === 'not-ready'

const valueOf = ({ payload }: JournalRecord, key: string): unknown =>
  queryPayloadValue(payload, key, () => fail('INVALID', 'provider retained record is invalid'))

const foldOutcome: FoldRecord = (state, record, _scope, priorRecords, startDescriptor) => {
  const outcome = cleanOutcome(valueOf(record, 'outcome'))
  const { preparation, result, sealedAt } = outcome
  assertResult(preparation, result, assertSource(state, preparation, priorRecords(), startDescriptor))
  const tool = callEntryOf(state, preparation.identity)
  assertFits(isUnanswered(state, tool) && tool.ownerState === 'none' && !OWNED.some((field) => tool[field]))
  assertFits(sealedAt === record.occurredAt && sealedAt >= state.identity!.createdAt)
  tool.retainedOutcomeV2 = outcome
  tool.ownerState = receiptSchema.ownerState
  return true
}

/** The entry whose outcome the value names. */
function namedEntry(state: FoldState, value: unknown) {
  const { outcomeDigest, ...identity } = receiptSchema.cleanReference(asRecord(value).identity)
  const tool = callEntryOf(state, identity)
  const outcome = fieldsOf(tool).retainedOutcomeV2
  const isNamed = outcome?.outcomeDigest === outcomeDigest && tool.ownerState === receiptSchema.ownerState
  assertFits(isNamed && sameCanonical({ ...identity, outcomeDigest }, receiptSchema.referenceFor(outcome)))
  return { tool, outcome: outcome! }
}

const foldReceipt: FoldRecord = (state, record) => {
  const given = valueOf(record, 'receipt')
  const { outcome, tool } = namedEntry(state, given)
  const receipt = receiptSchema.receiptFor(outcome)
  assertFits(!tool.retainedReceiptV2 && sameCanonical(given, receipt) && isUnanswered(state, tool))
  assertFits(record.occurredAt >= outcome.sealedAt)
  const { receiptId, resultDigest, resultItemId, status } = receiptSchema.resultFor(outcome)
  Object.assign(tool, { receiptId, resultItemId, resultDigest, retainedReceiptV2: receipt })
  tool.executionState = status
  tool.submissionState = 'ready'
  state.phase = 'waiting-tool'
  return true
}

const foldVerdict: FoldRecord = (state, record, _scope, priorRecords) => {
  const given = valueOf(record, 'acknowledgement')
  const { tool } = namedEntry(state, given)
  const acknowledgement = cleanAcknowledgement(given, receiptSchema.ackSchema)
  const { retainedAcknowledgementV2, retainedReceiptV2: receipt } = fieldsOf(tool)
  const stored = { receipt, acknowledgement: retainedAcknowledgementV2 }
  foldAcknowledgement(tool, acknowledgement, stored, priorRecords)
  tool.retainedAcknowledgementV2 = acknowledgement
  return true
}

const FOLDS: Readonly<Record<string, FoldRecord>> = {
  [KIND.outcome]: foldOutcome,
  [KIND.receipt]: foldReceipt,
  [KIND.acknowledgement]: foldVerdict,
}

export const foldRecord: FoldRecord = (state, record, ...rest) => {
  const fold = Object.hasOwn(FOLDS, record.kind) ? FOLDS[record.kind] : undefined
  return fold?.(state, record, ...rest) ?? false
}

/** Before its outcome is sealed, a call looks like any that nobody owns. */
export const projectTool: NonNullable<RecordFamily['projectTool']> = (tool, includePrivate, next) => {
  const {
    retainedAcknowledgementV2: acknowledgement,
    retainedOutcomeV2: outcome,
    retainedReceiptV2: receipt,
  } = fieldsOf(tool)
  if (!outcome) return next()
  const { toolCallId, requestSequence, nameDigest, executionState, submissionState, ownerState } = tool
  const { receiptId, resultDigest, resultItemId } = tool as Partial<ProviderProcessToolRecord>
  return Object.freeze({
    toolCallId,
    requestSequence,
    nameDigest,
    executionState,
    submissionState,
    owner: Object.freeze({ schema: OWNER_SCHEMA, state: ownerState }),
    ...(receipt && { receiptId, resultItemId, resultDigest }),
    ...(includePrivate && {
      ownerRetainedV2: Object.freeze({
        outcome,
        ...(receipt && { receipt }),
        ...(acknowledgement && { acknowledgement }),
      }),
    }),
  }) as ProviderProcessToolRecord
}
