import { utf8Length } from '#primitives'
import { canonicalJson, deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { AcceptedToolIdentity } from '../../../records/tools/accepted-identity.ts'
import { fail, sameCanonical } from '../../schema/fields.ts'
import { misfit } from '../../schema/run-records.ts'
import type { FoldRecord, OutcomeReference } from '../../types.ts'
import { queryPayloadValue } from '../../wire/verified-queries.ts'
import { cleanAcknowledgement, foldAcknowledgement } from '../acknowledgements.ts'
import { callEntryOf } from '../call-entry.ts'
import type { OutcomeReceiptContract } from '../outcome-receipts.ts'
import type { ToolOutcome } from '../result-items.ts'
import {
  cleanFailureReference,
  failureReferenceFor,
  failureResultFor,
  OUTCOME_FIELDS,
  type ReadFailure,
  RESULT_CONTENT_DOMAIN,
} from './failures.ts'
import { cleanSealedReference, payloadInvalid, SEALED_FIELDS } from './openings.ts'
import { sealedReferenceOf } from './pages.ts'
import { isReading, readRecordsOf, type ReadSeal, type SealedReference } from './read-records.ts'

// The answer to a read, as the model gets it. It follows from the read's outcome alone, and is worked out again whenever
// the run is read: a stored receipt is never believed.

const MAX_RESULT_BYTES = 131_072

function sealedResultFor(seal: ReadSeal): ToolOutcome {
  const resultText = canonicalJson(seal.page)
  if (utf8Length(resultText) > MAX_RESULT_BYTES) fail('INVALID', 'provider query result is too large')
  const itemDigest = digest('assistant-provider-query-result-item-v2', sealedReferenceOf(seal))
  return Object.freeze({
    status: 'succeeded',
    receiptId: `query-receipt-${seal.sealedDigest.slice(0, 40)}`,
    resultItemId: `provider-query-result-v2-${itemDigest.slice(0, 36)}`,
    resultText,
    resultDigest: digest(RESULT_CONTENT_DOMAIN, { content: resultText }),
  })
}

interface Variant<Reference extends AcceptedToolIdentity, Outcome> extends Omit<
  OutcomeReceiptContract<Reference, Outcome>,
  'receiptFor' | 'ackSchema' | 'privateOwner' | 'privateOutcome'
> {
  readonly privateOutcome: 'sealed' | 'failure'
  readonly receiptSchema: string
  readonly acknowledgementSchema: string
  readonly outcomeTime: (outcome: Outcome) => number
}

function createReceiptSchema<Reference extends AcceptedToolIdentity, Outcome>({
  acknowledgementSchema,
  outcomeTime,
  receiptSchema,
  ...variant
}: Variant<Reference, Outcome>) {
  const { ackKind, cleanReference, ownerState, privateOutcome, receiptKind, referenceFor, resultFor } = variant
  const ackSchema = { cleanIdentity: cleanReference, ACK_SCHEMA: acknowledgementSchema }

  function receiptFor(outcome: Outcome) {
    const { resultText: _text, ...result } = resultFor(outcome)
    return deepFreeze({ schema: receiptSchema, identity: referenceFor(outcome), ...result })
  }

  const foldRecord: FoldRecord = (state, { kind, occurredAt, payload }, _scope, priorRecords) => {
    const isReceipt = kind === receiptKind
    const given = queryPayloadValue(payload, isReceipt ? 'receipt' : 'acknowledgement', payloadInvalid)
    const reference = cleanReference(asRecord(given).identity)
    const tool = callEntryOf(state, reference)
    const { [privateOutcome]: stored, acknowledgement, receipt } = readRecordsOf(tool)
    const outcome = stored as Outcome | undefined
    if (!outcome || tool.ownerState !== ownerState || !sameCanonical(reference, referenceFor(outcome))) {
      return misfit('provider query receipt has no outcome')
    }
    if (!isReceipt) {
      const verdict = cleanAcknowledgement(given, ackSchema)
      foldAcknowledgement(tool, verdict, { receipt, acknowledgement }, priorRecords)
      tool.queryAcknowledgementV2 = verdict
      return true
    }
    const made = receiptFor(outcome)
    const isDue = !receipt && isReading(state, tool) && occurredAt >= outcomeTime(outcome) && sameCanonical(given, made)
    if (!isDue) misfit('provider query receipt differs from its outcome')
    const { receiptId, resultDigest, resultItemId, status: executionState } = made
    const facts = { receiptId, resultItemId, resultDigest, executionState, submissionState: 'ready' }
    Object.assign(tool, { queryReceiptV2: made, ...facts })
    state.phase = 'waiting-tool'
    return true
  }

  const contract: OutcomeReceiptContract<Reference, Outcome> = {
    ...variant,
    privateOwner: 'ownerQueryV2',
    ackSchema,
    receiptFor,
  }
  return Object.freeze({ contract, records: { [receiptKind]: foldRecord, [ackKind]: foldRecord } })
}

export const receiptSchema = createReceiptSchema<SealedReference, ReadSeal>({
  fields: SEALED_FIELDS,
  cleanReference: cleanSealedReference,
  referenceFor: sealedReferenceOf,
  resultFor: sealedResultFor,
  ownerState: 'query-sealed',
  privateOutcome: 'sealed',
  outcomeTime: ({ sealedAt }) => sealedAt,
  receiptKind: 'provider-process-tool-query-receipt-v2',
  ackKind: 'provider-process-tool-query-acknowledged-v2',
  receiptSchema: 'assistant-provider-query-receipt-v2',
  acknowledgementSchema: 'assistant-provider-query-acknowledgement-v2',
  finishReason: 'tool-complete',
})

export const failureReceiptSchema = createReceiptSchema<OutcomeReference, ReadFailure>({
  fields: OUTCOME_FIELDS,
  cleanReference: cleanFailureReference,
  referenceFor: failureReferenceFor,
  resultFor: failureResultFor,
  ownerState: 'query-failed',
  privateOutcome: 'failure',
  outcomeTime: ({ failedAt }) => failedAt,
  receiptKind: 'provider-process-tool-query-failure-receipt-v2',
  ackKind: 'provider-process-tool-query-failure-acknowledged-v2',
  receiptSchema: 'assistant-provider-query-failure-receipt-v2',
  acknowledgementSchema: 'assistant-provider-query-failure-acknowledgement-v2',
  finishReason: 'failed',
})
