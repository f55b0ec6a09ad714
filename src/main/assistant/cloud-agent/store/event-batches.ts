/*
 * Turns a batch of stream events into the journal entries that advance one cursor of a run; it
 * writes nothing itself. Both creators expect input from their matching clean function, check the
 * owner and the provider run, and then require the batch to begin right after the cursor and go on
 * without a gap. They return the entries together with the position the cursor must reach.
 * Projection trails acceptance and cannot pass it.
 */
import { isOneOf } from '#shared/kit/values.ts'
import { type JournalEntry, MAX_APPEND_BATCH } from '#main/platform/files/journal.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import {
  DIGEST,
  exact,
  fail,
  isTerminalEvent,
  LOCAL_ID,
  PROVIDER_RUN_ID,
  REASON_CODE,
  safeId,
  safeTime,
  STREAM_EVENT_TYPES,
} from '../schema/fields.ts'
import { assertIdentity } from '../schema/run-state.ts'
import type { ProviderProcessRunState } from '../types.ts'

// A stream delivers thousands of events. Each moves two cursors of its run: accepted, once it lies in the event journal,
// and projected, once the user can read it. Here many of them move in one write.

export const MAX_EVENT_BATCH = MAX_APPEND_BATCH

const RUN = ['scope', 'requestId', 'providerRunId'] as const

export const cleanAcceptEventBatchInputV1 = (input: unknown) =>
  exact(input, [...RUN, 'events', 'now'], [], 'accept provider process event batch')

export const cleanProjectedEventBatchInputV1 = (input: unknown) =>
  exact(input, [...RUN, 'entries', 'now'], [], 'record provider projection batch')

export interface EventBatch {
  readonly entries: readonly JournalEntry[]
  /** Where the cursor has to stand afterwards. */
  readonly last: { readonly sequence: number; readonly eventDigest: string }
}

/**
 * Batches that do not fit the cursor get a code of their own, apart from the failures of malformed
 * ids and keys.
 */
const refuse = (text: string): never => fail('SEQUENCE_INVALID', text)

function boundedList(value: unknown, refusal: string): readonly unknown[] {
  // An empty list is refused as well; taking the last payload further down relies on there being
  // at least one.
  const isBounded = Array.isArray(value) && value.length >= 1 && value.length <= MAX_EVENT_BATCH
  return isBounded ? (value as readonly unknown[]) : refuse(refusal)
}

function cleanRun(
  input: Readonly<Record<(typeof RUN)[number], unknown>>,
  state: ProviderProcessRunState | null,
  scope: RunScope,
) {
  const requestId = safeId(input.requestId, LOCAL_ID, 'request id')
  const providerRunId = safeId(input.providerRunId, PROVIDER_RUN_ID, 'provider run id')
  assertIdentity(state, scope, requestId)
  // The state goes back to the caller because assertIdentity has narrowed it here: from now on it
  // is known not to be null.
  return { state, run: { requestId, providerRunId } }
}

export function createAcceptedEventBatchRecordsV1(
  input: ReturnType<typeof cleanAcceptEventBatchInputV1>,
  current: ProviderProcessRunState | null,
  scope: RunScope,
): EventBatch {
  const { state, run } = cleanRun(input, current, scope)
  const immovable = 'provider process event batch cannot advance the durable cursor'
  const events = boundedList(input.events, immovable)
  // Once the run has a terminal, no further event is accepted, not even one with the next
  // sequence.
  if (state.providerRunId !== run.providerRunId || state.terminal) refuse(immovable)
  const occurredAt = safeTime(input.now)
  const payloads = events.map((each, index) => {
    const label = 'provider process event batch entry'
    const event = exact(each, ['sequence', 'eventDigest', 'eventType'], ['reasonCode'], label)
    // With afterSequence at 7, a batch of three must carry 8, 9 and 10. A repeated 7 or a start at
    // 9 is refused, so a batch cannot be applied twice or leave a hole.
    const follows = event.sequence === state.afterSequence + index + 1 && isOneOf(event.eventType, STREAM_EVENT_TYPES)
    // A terminal event may only stand last, since anything behind it would come after the end of
    // the run.
    if (!follows || (isTerminalEvent(event.eventType) && index < events.length - 1)) {
      refuse('provider process event batch is not contiguous or terminal-safe')
    }
    const eventDigest = safeId(event.eventDigest, DIGEST, 'event digest')
    const reason =
      event.reasonCode === undefined ? {} : { reasonCode: safeId(event.reasonCode, REASON_CODE, 'terminal reason') }
    return { ...run, sequence: event.sequence as number, eventDigest, eventType: event.eventType, ...reason }
  })
  const entries = payloads.map((payload) => ({ kind: 'provider-process-event-accepted', payload, occurredAt }))
  return { entries, last: payloads.at(-1)! }
}

/** The end of a run does not stop it: the last events still have to reach the user. */
export function createProjectedEventBatchRecordsV1(
  input: ReturnType<typeof cleanProjectedEventBatchInputV1>,
  current: ProviderProcessRunState | null,
  scope: RunScope,
): EventBatch {
  const { state, run } = cleanRun(input, current, scope)
  const immovable = 'provider event batch cannot advance the projection cursor'
  const given = boundedList(input.entries, immovable)
  if (state.providerRunId !== run.providerRunId) refuse(immovable)
  const occurredAt = safeTime(input.now)
  const payloads = given.map((each, index) => {
    const entry = exact(each, ['sequence', 'eventDigest'], [], 'provider projection batch entry')
    const sequence = state.projectedSequence + index + 1
    // With projectedSequence at 5 and afterSequence at 7, a batch may hold 6, or 6 and 7. An 8 is
    // refused because that event has not been accepted yet.
    if (entry.sequence !== sequence || sequence > state.afterSequence) {
      refuse('provider projection batch is not contiguous')
    }
    return { ...run, sequence, eventDigest: safeId(entry.eventDigest, DIGEST, 'event digest') }
  })
  const last = payloads.at(-1)!
  // The state holds the digest of its latest accepted event, so the comparison is made when the
  // batch ends exactly there.
  if (last.sequence === state.afterSequence && last.eventDigest !== state.eventDigest) {
    refuse('provider projection batch digest differs from the durable event')
  }
  const entries = payloads.map((payload) => ({ kind: 'provider-process-event-projected', payload, occurredAt }))
  return { entries, last }
}
