/*
 * Checks a price offer of unknown origin and decides whether it still applies to a node. The offer
 * is first rebuilt field by field into a frozen copy, and any defect throws one error code. The
 * match then compares that copy with the node's identity, a digest of its input signature and the
 * current time. There a malformed offer counts as no match and does not throw.
 */
import { sha256 } from '#primitives'
import { KINDS, type GenerationKind } from '#shared/models/cloud/model-preferences.ts'
import {
  decimal,
  exactRecord,
  hex64,
  id,
  isoTime,
  literal,
  oneOf,
  orNull,
  text,
  type Fail,
} from '#shared/kit/records.ts'

export const SCHEMA = 'manual-generation-quote-v1'

/** The price that the user is asked to agree to, bound to one node and one state of its input. */
export interface ManualQuoteOffer {
  readonly schema: typeof SCHEMA
  readonly offerId: string
  readonly executionRequestId: string
  readonly generationAttemptId: string
  readonly kind: GenerationKind
  readonly nodeId: string
  readonly workflowScopeKey: string
  readonly inputDigest: string
  readonly quoteDigest: string
  readonly quoteKind: 'exact' | 'upper_bound'
  readonly chargePoints: string
  readonly expiresAt: string
}

export interface QuotedNode extends Pick<ManualQuoteOffer, 'nodeId' | 'kind' | 'workflowScopeKey'> {
  readonly inputSignature: string
  readonly now: number
}

/**
 * Must list the same fields as the interface and cleanOffer: the record check takes exactly these
 * keys, so an offer with one extra field is refused.
 */
const KEYS = [
  'schema',
  'offerId',
  'executionRequestId',
  'generationAttemptId',
  'kind',
  'nodeId',
  'workflowScopeKey',
  'inputDigest',
  'quoteDigest',
  'quoteKind',
  'chargePoints',
  'expiresAt',
] as const
const NAME_BOUNDS = { maxLength: 4096, noControls: true }

const fail: Fail = () => {
  throw new Error('MANUAL_GENERATION_QUOTE_INVALID')
}

export function cleanOffer(value: unknown): ManualQuoteOffer {
  const offer = exactRecord(value, KEYS, fail)
  return Object.freeze({
    schema: literal(offer.schema, SCHEMA, fail),
    offerId: id(offer.offerId, fail),
    executionRequestId: id(offer.executionRequestId, fail),
    generationAttemptId: id(offer.generationAttemptId, fail),
    kind: oneOf(offer.kind, KINDS, fail),
    nodeId: text(offer.nodeId, NAME_BOUNDS, fail),
    workflowScopeKey: text(offer.workflowScopeKey, NAME_BOUNDS, fail),
    inputDigest: hex64(offer.inputDigest, fail),
    quoteDigest: hex64(offer.quoteDigest, fail),
    quoteKind: oneOf(offer.quoteKind, ['exact', 'upper_bound'], fail),
    chargePoints: decimal(text(offer.chargePoints, { maxLength: 24 }, fail), fail),
    expiresAt: isoTime(offer.expiresAt, fail),
  })
}

/**
 * The fixed first line is part of the hashed text, so changing it makes the digests of earlier
 * offers stop matching.
 */
export function inputDigest(inputSignature: unknown): string {
  return sha256(`tessary-manual-generation-input-v1\n${text(inputSignature, { maxLength: 524_288 }, fail)}`)
}

export function matchesOffer(candidate: unknown, node: QuotedNode): boolean {
  // Validation errors become null here, which lets callers pass anything and get a plain false.
  const offer = orNull(() => cleanOffer(candidate))
  // If the signature itself is invalid, its digest is null and equals no offer's digest. The
  // expiry is exclusive: an offer that expires at 1000 ms matches at 999 and no longer at 1000.
  return (
    offer !== null &&
    offer.nodeId === node.nodeId &&
    offer.kind === node.kind &&
    offer.workflowScopeKey === node.workflowScopeKey &&
    offer.inputDigest === orNull(() => inputDigest(node.inputSignature)) &&
    Number.isSafeInteger(node.now) &&
    node.now < Date.parse(offer.expiresAt)
  )
}
