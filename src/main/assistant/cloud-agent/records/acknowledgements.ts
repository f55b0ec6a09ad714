/*
 * Builds and checks the proof that the service gave its verdict on a posted tool result. An
 * acknowledgement joins the verdict event, its digests and a digest of the receipt. It is checked
 * in two steps: cleaning shows that its parts agree with each other, and the journal records show
 * that this run accepted the event. A new acknowledgement goes through both steps; folding takes
 * one that is already typed, matches it to the stored receipt and checks the journal again.
 */
import { bindAssistantProviderStreamV1Event } from '#shared/assistant/provider/stream-binding.ts'
import { createProviderStreamV1Event } from '#shared/assistant/provider/stream-events.ts'
import type { ProviderStreamV1Event } from '#shared/assistant/provider/stream-types.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { matches } from '#shared/kit/records.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import { DIGEST, exact, fail, sameCanonical } from '../schema/fields.ts'
import { assertFits } from '../schema/run-records.ts'
import type { FoldedTool } from '../types.ts'
import type { ProviderEventReader } from './accepted-source.ts'
import { hookOf } from './plain-ports.ts'

// The answer to a posted tool result proves nothing. That the service took it, or refused it, is proved by an event of
// the run's stream, once the run has accepted that event.

export const OWNER_ACKNOWLEDGEMENT_SCHEMA = 'assistant-provider-tool-acknowledgement-v2'

const FIELDS = ['schema', 'identity', 'receiptDigest', 'event', 'previousDigest', 'eventDigest'] as const
const VERDICTS = ['result_accepted', 'result_rejected']

/** How a family names its results in an acknowledgement. */
export interface AcknowledgementSchema<Identity extends AcceptedToolIdentity> {
  readonly cleanIdentity: (value: unknown) => Identity
  /** That of a change of the canvas, unless given. */
  readonly ACK_SCHEMA?: string
}

export interface ToolAcknowledgement<Identity extends AcceptedToolIdentity = AcceptedToolIdentity> {
  readonly schema: string
  readonly identity: Identity
  readonly receiptDigest: string
  readonly event: ProviderStreamV1Event
  readonly previousDigest: string
  readonly eventDigest: string
}

/**
 * An acknowledgement holds this digest and not the receipt, so assertReceipt has to be given the
 * receipt itself.
 */
const receiptDigestOf = (receipt: unknown): string =>
  digest('assistant-provider-tool-acknowledgement-receipt-v2', receipt)

/**
 * Serves for new and stored acknowledgements alike. It proves nothing about the journal; that is
 * left to assertAccepted.
 */
export function cleanAcknowledgement<Identity extends AcceptedToolIdentity>(
  value: unknown,
  { cleanIdentity, ACK_SCHEMA = OWNER_ACKNOWLEDGEMENT_SCHEMA }: AcknowledgementSchema<Identity>,
): ToolAcknowledgement<Identity> {
  const given = exact(value, FIELDS, [], 'provider tool acknowledgement')
  if (given.schema !== ACK_SCHEMA || !matches(given.receiptDigest, DIGEST)) {
    fail('INVALID', 'provider tool acknowledgement is invalid')
  }
  const identity = cleanIdentity(given.identity)
  const event = createProviderStreamV1Event(given.event)
  // Both ids are needed: the run id ties the event to the provider run, and the call id picks out
  // one call among those of that run.
  const isVerdict =
    event.runId === identity.providerRunId &&
    event.type === 'tool' &&
    isOneOf(event.payload.phase, VERDICTS) &&
    event.payload.toolCallId === identity.toolCallId
  if (!isVerdict) fail('IDENTITY_CONFLICT', 'provider event is not the verdict on this tool result')
  const { previousDigest } = given
  const { requestId, scope } = identity
  // The digest is derived again from the event, the previous digest, the request and the scope, so
  // a change to any of them shows. Whether previousDigest itself is right can only be told from
  // the journal.
  const { eventDigest } = bindAssistantProviderStreamV1Event({ event, previousDigest, requestId, scope })
  if (eventDigest !== given.eventDigest) fail('IDENTITY_CONFLICT', 'provider tool acknowledgement digest changed')
  // The cleaned identity and event replace the given ones before everything is frozen.
  return deepFreeze({ ...given, identity, event }) as ToolAcknowledgement<Identity>
}

export function assertReceipt({ identity, receiptDigest }: ToolAcknowledgement, receipt: unknown): void {
  // A receipt without an identity is compared as null, because canonical JSON has no undefined,
  // and so it fails as a conflict.
  const isSame =
    sameCanonical(asRecord(receipt).identity ?? null, identity) && receiptDigestOf(receipt) === receiptDigest
  if (!isSame) fail('IDENTITY_CONFLICT', 'provider tool acknowledgement belongs to another receipt')
}

export interface AcceptedToolEvent {
  readonly identity: Pick<AcceptedToolIdentity, 'requestId' | 'providerRunId'>
  readonly sequence: number
  readonly eventDigest: string
  readonly previousDigest: string
}

/** The run accepted this event of a tool, and the one before it, with these digests. */
export function assertAcceptedToolEvent(
  { eventDigest, identity, previousDigest, sequence }: AcceptedToolEvent,
  records: readonly JournalRecord[],
): void {
  // Finds the accepted events with one sequence. They are returned as a list so that duplicates
  // can be noticed.
  const accepted = (wanted: number) =>
    records
      .filter(
        ({ kind, payload }) => kind === 'provider-process-event-accepted' && asRecord(payload).sequence === wanted,
      )
      .map(({ payload }) => asRecord(payload))
  // For sequence 5 there must be exactly one record with 5 and one with 4. A missing record leaves
  // its name undefined, which fails the comparisons below.
  const [event, ...others] = accepted(sequence)
  const [previous, ...otherPrevious] = accepted(sequence - 1)
  // Only the event itself must be a tool event of this request and provider run. For the one
  // before it, the digest is enough, whatever its type.
  const isAccepted =
    others.length + otherPrevious.length === 0 &&
    event?.eventType === 'tool' &&
    event.requestId === identity.requestId &&
    event.providerRunId === identity.providerRunId &&
    event.eventDigest === eventDigest &&
    previous?.eventDigest === previousDigest
  if (!isAccepted) fail('IDENTITY_CONFLICT', 'provider tool event was not accepted by this run')
}

/**
 * An acknowledgement has no sequence of its own, so it is taken from the event.
 */
export const assertAccepted = (
  { event, ...acknowledgement }: ToolAcknowledgement,
  records: readonly JournalRecord[],
): void => assertAcceptedToolEvent({ ...acknowledgement, sequence: event.sequence }, records)

/** Whether an event proves anything: the call's own events always come before its verdict. */
export function cleanVerdictSequence(value: unknown): number {
  const isLater = Number.isSafeInteger(value) && (value as number) >= 2
  return isLater ? (value as number) : fail('INVALID', 'provider acknowledgement sequence is invalid')
}

export type AcknowledgingEvent = Pick<ToolAcknowledgement, 'event' | 'previousDigest' | 'eventDigest'>

/** Not in the run's turn: the reader takes that turn itself. */
export async function readAcknowledgingEvent(
  hooks: unknown,
  { providerRunId, requestId, scope }: AcceptedToolIdentity,
  sequence: number,
): Promise<AcknowledgingEvent> {
  const reader = hookOf<ProviderEventReader>(hooks, 'providerEvents', ['read'])
  const { events, status } = await reader.read({ scope, requestId, providerRunId })
  // For sequence 5 this is slice(3, 5), which holds events 4 and 5. The sequence must be at least
  // 2, as cleanVerdictSequence demands: 1 would make the start -1, which slice counts from the
  // end.
  const [previous, entry] = events.slice(sequence - 2, sequence)
  // A stream that does not reach the sequence yet leaves entry undefined and fails here as well.
  if (status !== 'ok' || !previous || entry?.event.sequence !== sequence) {
    return fail('IDENTITY_CONFLICT', 'provider acknowledgement event is not durable')
  }
  return { event: entry.event, previousDigest: previous.eventDigest, eventDigest: entry.eventDigest }
}

/** Proved against the events that the run has accepted so far. */
export function createAcknowledgement<Identity extends AcceptedToolIdentity>(
  schema: AcknowledgementSchema<Identity>,
  facts: AcknowledgingEvent & { readonly identity: Identity; readonly receipt: unknown },
  records: readonly JournalRecord[],
): ToolAcknowledgement<Identity> {
  // The receipt is taken out because the cleaning accepts exactly the listed fields; only its
  // digest goes in.
  const { receipt, ...members } = facts
  const { ACK_SCHEMA = OWNER_ACKNOWLEDGEMENT_SCHEMA } = schema
  const given = { schema: ACK_SCHEMA, ...members, receiptDigest: receiptDigestOf(receipt) }
  const acknowledgement = cleanAcknowledgement(given, schema)
  assertAccepted(acknowledgement, records)
  return acknowledgement
}

/**
 * A submission still under way counts, since the verdict can reach the stream before the answer to
 * the post is recorded.
 */
const wasSubmitted = ({ submissionState }: { readonly submissionState: string }): boolean =>
  submissionState === 'submitting' || submissionState === 'submitted'

/** A verdict never stands in for a submission that did not happen. */
export function assertSubmitted(tool: { readonly submissionState: string }): void {
  if (!wasSubmitted(tool)) fail('TRANSITION_INVALID', 'provider tool result was never submitted')
}

/** Completes the submission of an entry. Its family keeps the acknowledgement. */
export function foldAcknowledgement(
  tool: FoldedTool,
  acknowledgement: ToolAcknowledgement,
  stored: { readonly receipt: unknown; readonly acknowledgement: unknown },
  priorRecords: () => readonly JournalRecord[],
): void {
  // An entry takes one acknowledgement only; a second one does not fit, even if it is identical.
  assertFits(!stored.acknowledgement && wasSubmitted(tool))
  assertReceipt(acknowledgement, stored.receipt)
  // The prior records are asked for only after the checks that need no journal have passed.
  assertAccepted(acknowledgement, priorRecords())
  // Changes the entry in place, and only after every check has passed. It is set for a rejected
  // result too: it says that the submission is complete, not that the result was accepted.
  tool.submissionState = 'submitted'
}
