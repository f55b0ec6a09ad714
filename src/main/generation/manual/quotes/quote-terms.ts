/*
 * Makes and recognises attempt ids, and turns a record into the offer for the page, the approval
 * of its quote, or a value into the digest for a receipt. Offer and approval both refuse a record
 * without a quote or preview.
 */
import { sha256 } from '#primitives'
import {
  cleanOffer,
  inputDigest,
  type ManualQuoteOffer,
  SCHEMA as OFFER_SCHEMA,
} from '#shared/generation/manual/manual-quote.ts'
import { canonical } from '#shared/models/protocols/run-v2/core.ts'
import { APPROVAL_SCHEMA, type ManualRecord } from '../../records/run-v2/manual-record.ts'
import { fail } from '../failure.ts'

/**
 * The 36 characters are those of a UUID with its hyphens, as newAttemptId appends it; upper-case
 * digits do not match.
 */
const ATTEMPT_ID = /^manual-v2-[0-9a-f-]{36}$/

export type ReceiptDomain = 'not-submitted' | 'local-rejection'

/** Also the client run id of the request, the key of its record and the reservation that the page saves. */
export const newAttemptId = (): string => `manual-v2-${crypto.randomUUID()}`

export const isManualAttempt = (value: unknown): value is string => typeof value === 'string' && ATTEMPT_ID.test(value)

/** What the page gets of a quoted record: no account, path, token or price bound. */
export function offerOf({ target, preview, state }: ManualRecord): ManualQuoteOffer {
  if (!preview || !state.quote) return fail('QUOTE_UNAVAILABLE')
  const { quoteDigest, quoteKind, userChargeLimitPoints: chargePoints, expiresAt } = state.quote.quote
  const { executionRequestId, generationAttemptId, nodeId, nodeType: kind, workflowScopeKey } = target
  return cleanOffer({
    schema: OFFER_SCHEMA,
    offerId: preview.offerId,
    executionRequestId,
    generationAttemptId,
    nodeId,
    kind,
    workflowScopeKey,
    inputDigest: inputDigest(target.inputSignature),
    quoteDigest,
    quoteKind,
    chargePoints,
    expiresAt,
  })
}

export function approvalOf({ preview, approval, state }: ManualRecord, sourceFileDigest: string, now: number) {
  const quote = state.quote?.quote
  // A record that already has an approval is refused like an expired one, so a quote is approved
  // once. The expiry instant itself is too late.
  if (!quote || !preview || approval || Date.parse(quote.expiresAt) <= now) return fail('QUOTE_EXPIRED')
  return {
    schema: APPROVAL_SCHEMA,
    source: 'manual-action',
    offerId: preview.offerId,
    actorDigest: preview.actorDigest,
    requestDigest: state.prepared.requestDigest,
    quoteId: quote.id,
    quoteDigest: quote.quoteDigest,
    userChargeLimitPoints: quote.userChargeLimitPoints,
    maxCreateRequests: 1,
    sourceFileDigest,
    at: now,
  }
}

export function receiptDigest(domain: ReceiptDomain, value: unknown): string {
  // The domain is part of the hashed text, so the same value gives different digests for the two
  // kinds of receipt.
  return sha256(`tessary-manual-generation-v1\n${domain}\n${canonical(value)}`)
}
