/*
 * Derives the answer to a finished read and describes, for sealed and failed reads alike, how its
 * receipt is recorded. Each description goes to `createReceiptSchema`, which returns the contract
 * and the fold for both record kinds. The two differ in how they make the reference and the
 * result, and in where the outcome is kept.
 */
import { utf8Length } from '#primitives'
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import { fail } from '../../schema/fields.ts'
import type { OutcomeReference } from '../../types.ts'
import { createReceiptSchema } from '../receipt-records.ts'
import type { ToolOutcome } from '../result-items.ts'
import {
  cleanFailureReference,
  failureReferenceFor,
  failureResultFor,
  OUTCOME_FIELDS,
  type ReadFailure,
  RESULT_CONTENT_DOMAIN,
} from './failures.ts'
import { cleanSealedReference, SEALED_FIELDS } from './openings.ts'
import { sealedReferenceOf } from './pages.ts'
import type { ReadSeal, SealedReference } from './read-records.ts'

// The answer to a read, as the model gets it. It follows from the read's outcome alone, and is worked out again whenever
// the run is read: a stored receipt is never believed.

const MAX_RESULT_BYTES = 131_072

/**
 * The text is the canonical JSON of the sealed page, so the same seal gives the same text, ids and
 * digest each time.
 */
function sealedResultFor(seal: ReadSeal): ToolOutcome {
  const resultText = canonicalJson(seal.page)
  // Counts UTF-8 bytes, not characters: 131,072 bytes still pass, one more is refused.
  if (utf8Length(resultText) > MAX_RESULT_BYTES) fail('INVALID', 'provider query result is too large')
  // Taken over the reference to the seal, not over the text, so two reads with equal pages still
  // get different item ids.
  const itemDigest = digest('assistant-provider-query-result-item-v2', sealedReferenceOf(seal))
  return Object.freeze({
    status: 'succeeded',
    receiptId: `query-receipt-${seal.sealedDigest.slice(0, 40)}`,
    resultItemId: `provider-query-result-v2-${itemDigest.slice(0, 36)}`,
    resultText,
    resultDigest: digest(RESULT_CONTENT_DOMAIN, { content: resultText }),
  })
}

/**
 * Both variants share these slots; only the slot of the outcome differs, and the fold looks there
 * to find what a receipt answers.
 */
const ENTRY = { receipt: 'queryReceiptV2', acknowledgement: 'queryAcknowledgementV2' }

export const receiptSchema = createReceiptSchema<SealedReference, ReadSeal>({
  fields: SEALED_FIELDS,
  cleanReference: cleanSealedReference,
  referenceFor: sealedReferenceOf,
  resultFor: sealedResultFor,
  ownerState: 'query-sealed',
  privateOwner: 'ownerQueryV2',
  privateOutcome: 'sealed',
  entry: { ...ENTRY, outcome: 'querySealedV2' },
  // Lower bound for the time of the receipt, which may equal it but not precede it.
  outcomeTime: ({ sealedAt }) => sealedAt,
  receiptKind: 'provider-process-tool-query-receipt-v2',
  ackKind: 'provider-process-tool-query-acknowledged-v2',
  receiptSchema: 'assistant-provider-query-receipt-v2',
  acknowledgementSchema: 'assistant-provider-query-acknowledgement-v2',
  finishReason: 'tool-complete',
})

/**
 * Same flow for a read that ended in failure: the state must be `query-failed`, and the failure
 * stands where the seal would.
 */
export const failureReceiptSchema = createReceiptSchema<OutcomeReference, ReadFailure>({
  fields: OUTCOME_FIELDS,
  cleanReference: cleanFailureReference,
  referenceFor: failureReferenceFor,
  resultFor: failureResultFor,
  ownerState: 'query-failed',
  privateOwner: 'ownerQueryV2',
  privateOutcome: 'failure',
  entry: { ...ENTRY, outcome: 'queryFailureV2' },
  outcomeTime: ({ failedAt }) => failedAt,
  receiptKind: 'provider-process-tool-query-failure-receipt-v2',
  ackKind: 'provider-process-tool-query-failure-acknowledged-v2',
  receiptSchema: 'assistant-provider-query-failure-receipt-v2',
  acknowledgementSchema: 'assistant-provider-query-failure-acknowledgement-v2',
  finishReason: 'failed',
})
