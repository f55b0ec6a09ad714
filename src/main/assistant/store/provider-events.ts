/*
 * Takes in the events of a cloud run and keeps its journal and its process record in step. An
 * incoming batch is normalized, compared with a fresh read of the journal, and what is new is
 * appended in one call and read back; `advance` then moves the record's cursor over the events it
 * has not seen. `reconcile` does that last part alone, for a record left behind, while `read`
 * neither appends nor advances. Appends and cursor moves are checked against what the ports
 * answer, and a mismatch throws with the code of its fault.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import {
  assistantProviderStreamGenesisDigest,
  bindAssistantProviderStreamV1Event,
  type BoundProviderStreamEvent,
  type ProviderStreamIdentity,
} from '#shared/assistant/provider/stream-binding.ts'
import { createProviderStreamV1Event, isStreamEnd } from '#shared/assistant/provider/stream-events.ts'
import type { ProviderStreamV1Event } from '#shared/assistant/provider/stream-types.ts'
import { deepFreeze, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError, errorCode, errorMessage } from '#shared/kit/errors.ts'
import { isPlainObject, orNull } from '#shared/kit/records.ts'
import { runScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'

// The events of a cloud run are written to its stream first, and only then taken over by the run's process record. The
// stream is the authority: a record that lags behind it is brought forward, one that runs ahead is an error.

const CODE = 'ASSISTANT_OWNED_PROVIDER_EVENT_STORE'
const MAX_BATCH_EVENTS = 64
const IDENTITY_KEYS = ['scope', 'requestId', 'providerRunId'] as const

export interface DurableEvent {
  readonly event: ProviderStreamV1Event
  readonly eventDigest: string
}

/**
 * The record's cursor is a pair: `eventDigest` belongs to the event numbered `afterSequence`, so
 * it tells not just how far the record got but over which events.
 */
export interface ProcessState {
  readonly identity: Pick<ProviderStreamIdentity, 'scope' | 'requestId'>
  readonly providerRunId: string
  /** 0 for none. */
  readonly afterSequence: number
  readonly eventDigest?: string
}

/**
 * What the process record is told about an event: its place, digest and type, and a reason for an
 * error or a cancel, but not the payload.
 */
interface CursorEntry {
  readonly sequence: number
  readonly eventDigest: string
  readonly eventType: string
  readonly reasonCode?: unknown
}

interface Advance extends ProviderStreamIdentity {
  readonly now: number
}

export interface ProviderEventPorts {
  readonly providerJournal: {
    /** Has the next read of a long stream hold nobody up. */
    readonly prepare?: (identity: ProviderStreamIdentity) => Promise<void>
    readonly read: (identity: ProviderStreamIdentity) => {
      readonly status: string
      readonly records?: readonly BoundProviderStreamEvent[]
      readonly terminal?: boolean
    }
    /** Several at once are flushed once. Answers for the last. */
    readonly append: (
      ...envelopes: readonly BoundProviderStreamEvent[]
    ) => { readonly sequence: number; readonly eventDigest: string; readonly terminal: boolean } | undefined
  }
  readonly processRunStore: {
    readonly read: (input: Pick<ProviderStreamIdentity, 'scope'>) => Promise<{
      readonly status: string
      readonly state?: ProcessState
    }>
    readonly acceptEvent: (input: Advance & CursorEntry) => Promise<ProcessState>
    readonly acceptEventBatch?: (input: Advance & { readonly events: readonly CursorEntry[] }) => Promise<ProcessState>
  }
}

/**
 * With status `missing`, `events` is empty and the state's `afterSequence` is 0; `snapshotOf`
 * refuses a missing journal with a higher cursor.
 */
export interface EventSnapshot {
  readonly events: readonly DurableEvent[]
  readonly state: ProcessState
  readonly status: 'ok' | 'missing'
  readonly terminal: boolean
}

type Fault =
  | 'INVALID'
  | 'IDENTITY_CONFLICT'
  | 'SEQUENCE_CONFLICT'
  | 'SEQUENCE_GAP'
  | 'JOURNAL_INVALID'
  | 'PROCESS_STATE_INVALID'
  | 'CURSOR_INVALID'

function fail(fault: Fault, text: string, cause?: unknown): never {
  throw codedError(`${CODE}_${fault}`, text, cause === undefined ? undefined : { cause })
}

/**
 * Whatever goes wrong while the input is taken apart reaches the caller under the store's
 * `INVALID` code: an error that has it already passes through, another is wrapped with its cause.
 */
function exact<const Key extends string>(input: unknown, keys: readonly Key[], label: string) {
  try {
    return snapshotExact(input, keys, { code: `${CODE}_INVALID`, label })
  } catch (error) {
    if (errorCode(error) === `${CODE}_INVALID`) throw error
    return fail('INVALID', errorMessage(error, `${label} is invalid`), error)
  }
}

function checkPorts(ports: ProviderEventPorts): void {
  if (!isPlainObject(ports)) fail('INVALID', 'owned provider event store options must be a plain object')
  const { providerJournal, processRunStore } = ports
  // Sorted, so the order of the two keys does not matter, but a third key is refused.
  if (Object.keys(ports).sort().join() !== 'processRunStore,providerJournal') {
    fail('INVALID', 'owned provider event store options have unknown or missing ports')
  }
  // `prepare` and `acceptEventBatch` are optional and therefore not asked for here; their callers
  // test for them.
  const operations = [
    providerJournal?.append,
    providerJournal?.read,
    processRunStore?.acceptEvent,
    processRunStore?.read,
  ]
  if (!operations.every((operation) => typeof operation === 'function')) {
    fail('INVALID', 'owned provider event store ports are incomplete')
  }
}

function readTime(now: unknown): number {
  return Number.isSafeInteger(now) && (now as number) >= 0 ? (now as number) : fail('INVALID', 'event time is invalid')
}

interface Stream {
  readonly status: 'ok' | 'missing'
  readonly events: readonly DurableEvent[]
  readonly terminal: boolean
}

/** It holds no lock: two operations on one run take turns outside. */
export function createAssistantOwnedProviderEventStoreV1(ports: ProviderEventPorts) {
  checkPorts(ports)
  const { providerJournal, processRunStore } = ports
  /** A stream is read again for every batch, and its journal gives the same records for the same bytes. */
  const taken = new WeakMap<BoundProviderStreamEvent, DurableEvent>()

  function cleanIdentity(given: Record<(typeof IDENTITY_KEYS)[number], unknown>): ProviderStreamIdentity {
    const { requestId, providerRunId } = given
    const identity = { scope: runScope(given.scope), requestId, providerRunId } as ProviderStreamIdentity
    // The digest is computed as a test of the identity, and its value is not kept.
    if (!orNull(() => assistantProviderStreamGenesisDigest(identity)))
      fail('INVALID', 'provider event identity is invalid')
    return identity
  }

  function readStream(identity: ProviderStreamIdentity): Stream {
    const { status, records, terminal } = providerJournal.read(identity)
    if (status === 'missing') return { status, events: [], terminal: false }
    if (status !== 'ok' || !Array.isArray(records)) {
      return fail('JOURNAL_INVALID', 'provider event journal is unavailable')
    }
    const owner = scopeDigest(identity.scope)
    const all: readonly BoundProviderStreamEvent[] = records
    const events = all.map((record, index): DurableEvent => {
      const { protocol: version, providerRunId: runId, requestId, scope, sequence, type, payload, eventDigest } = record
      // Event n must lie at index n - 1, and nothing may follow a stream end. The lookups by
      // `sequence - 1` further down rest on this.
      const isNext =
        requestId === identity.requestId &&
        runId === identity.providerRunId &&
        orNull(() => scopeDigest(scope)) === owner &&
        sequence === index + 1 &&
        !isStreamEnd(all[index - 1]?.type ?? '')
      if (!isNext) fail('JOURNAL_INVALID', 'provider event journal identity or sequence changed')
      // Keyed by the record object, so it saves work when the journal hands out the same objects
      // again. The check above comes first and runs on each read, because a known record could
      // turn up under another identity or at another place.
      const known = taken.get(record)
      if (known) return known
      // Stored events go through the same constructor as incoming ones; without that, `isSame`
      // could find a difference in form where there is none in content.
      const event = createProviderStreamV1Event({ version, runId, sequence, type, payload })
      const durable = Object.freeze({ event, eventDigest })
      taken.set(record, durable)
      return durable
    })
    // The journal's own flag has to agree with the type of the last event, since later steps rely
    // on both.
    if (terminal !== isStreamEnd(events.at(-1)?.event.type ?? '')) {
      fail('JOURNAL_INVALID', 'provider event journal terminal readback changed')
    }
    return { status, events, terminal }
  }

  // The record is looked up by scope alone, so it may belong to another request or provider run of
  // that scope. It is compared here before its cursor is used.
  async function readState({ scope, requestId, providerRunId }: ProviderStreamIdentity): Promise<ProcessState> {
    const { status, state } = await processRunStore.read({ scope })
    if (status !== 'ok' || !state?.identity) {
      return fail('PROCESS_STATE_INVALID', 'provider process state is unavailable')
    }
    const isOwn =
      scopeDigest(state.identity.scope) === scopeDigest(scope) &&
      state.identity.requestId === requestId &&
      state.providerRunId === providerRunId
    return isOwn ? state : fail('PROCESS_STATE_INVALID', 'provider process state belongs to another identity')
  }

  const entryOf = ({ event, eventDigest }: DurableEvent): CursorEntry => {
    const { sequence, type: eventType, payload } = event
    const hasReason = isOneOf(eventType, ['error', 'cancel'])
    return { sequence, eventDigest, eventType, ...(hasReason && { reasonCode: asRecord(payload).code }) }
  }

  // The number alone would not do: the same position with another digest means another history.
  const standsAt = ({ afterSequence, eventDigest }: ProcessState, { event, eventDigest: wanted }: DurableEvent) =>
    afterSequence === event.sequence && eventDigest === wanted

  async function advance(
    identity: ProviderStreamIdentity,
    now: number,
    { events }: Stream,
    from: ProcessState,
  ): Promise<ProcessState> {
    const { afterSequence } = from
    const taken = events[afterSequence - 1]
    // A cursor at 3 over a journal of 2 finds no event, and one with a different digest finds the
    // wrong one; both are refused. At 0 there is nothing to compare, and the whole stream is
    // pending.
    if (afterSequence > 0 && !(taken && standsAt(from, taken))) {
      fail('CURSOR_INVALID', 'provider process cursor is ahead of or differs from its event journal')
    }
    // Begins with the event after the cursor: at 2 of 4, events 3 and 4 are left.
    const pending = events.slice(afterSequence)
    const last = pending.at(-1)
    if (!last) return from
    // One call moves the record over everything pending, so it is enough that the answer stands at
    // the last event.
    if (processRunStore.acceptEventBatch) {
      const next = await processRunStore.acceptEventBatch({ ...identity, events: pending.map(entryOf), now })
      const isThere = standsAt(next, last)
      return isThere ? next : fail('CURSOR_INVALID', 'provider process cursor batch failed durable readback')
    }
    let state = from
    // In order, each answer checked before the next event goes out. A throw midway leaves the
    // earlier events handed over, and a later call starts from the cursor the record then reports.
    for (const each of pending) {
      state = await processRunStore.acceptEvent({ ...identity, ...entryOf(each), now })
      if (!standsAt(state, each)) fail('CURSOR_INVALID', 'provider process cursor failed durable readback')
    }
    return state
  }

  function snapshotOf({ events, status, terminal }: Stream, state: ProcessState): EventSnapshot {
    if (status === 'missing' && state.afterSequence > 0) {
      fail('CURSOR_INVALID', 'provider process cursor exists without its event journal')
    }
    return Object.freeze({ events: Object.freeze(events), state: deepFreeze(state), status, terminal })
  }

  function cleanBatch(given: unknown, { providerRunId }: ProviderStreamIdentity): readonly ProviderStreamV1Event[] {
    if (!Array.isArray(given) || given.length < 1 || given.length > MAX_BATCH_EVENTS) {
      return fail('INVALID', 'provider event batch is empty or unbounded')
    }
    // The whole batch is normalized and its run ids are checked before anything is compared or
    // written, so one bad event refuses all of them.
    const events = given.map(createProviderStreamV1Event)
    const areOwn = events.every(({ runId }) => runId === providerRunId)
    return areOwn ? events : fail('IDENTITY_CONFLICT', 'provider event belongs to another run or event contract')
  }

  /** Both are normalized: the same event has the same text. */
  const isSame = (a: ProviderStreamV1Event, b: ProviderStreamV1Event) => JSON.stringify(a) === JSON.stringify(b)

  /** What is stored already is only compared. Answers what was added. */
  async function append(
    { scope, requestId }: ProviderStreamIdentity,
    stored: readonly DurableEvent[],
    batch: readonly ProviderStreamV1Event[],
  ): Promise<readonly DurableEvent[]> {
    // Grows with each new event, so later ones in the batch are checked against earlier ones too.
    // With 1 and 2 stored and a batch of 2 and 3, event 2 is compared and skipped, 3 is bound to
    // the digest of 2, and the answer is 3 alone.
    const all = [...stored]
    const envelopes: BoundProviderStreamEvent[] = []
    for (const event of batch) {
      const known = all[event.sequence - 1]
      if (known) {
        if (isSame(known.event, event)) continue
        fail('SEQUENCE_CONFLICT', 'provider replay changed at an accepted sequence')
      }
      const last = all.at(-1)
      if (event.sequence !== all.length + 1 || isStreamEnd(last?.event.type ?? '')) {
        fail('SEQUENCE_GAP', 'provider event sequence skipped or followed a terminal')
      }
      // Each envelope takes in the digest of the one before it, which is why the batch has to be
      // bound in order.
      const previousDigest = last?.eventDigest ?? ''
      const envelope = bindAssistantProviderStreamV1Event({ event, previousDigest, requestId, scope })
      envelopes.push(envelope)
      all.push({ event, eventDigest: envelope.eventDigest })
    }
    const last = envelopes.at(-1)
    if (!last) return []
    // Called after the loop has passed the whole batch: a conflict or gap at its last event leaves
    // the journal untouched.
    const receipt = providerJournal.append(...envelopes)
    const isWritten =
      receipt?.sequence === last.sequence &&
      receipt.eventDigest === last.eventDigest &&
      receipt.terminal === isStreamEnd(last.type)
    if (!isWritten) fail('JOURNAL_INVALID', 'provider event append receipt changed')
    // The append has waited for the disk, and has held everything else meanwhile.
    await nextTurn()
    return all.slice(stored.length)
  }

  // Reads the journal again and expects the old events plus the added ones: 2 before and 1 added
  // must give 3. `added` must not be empty, which `accept` sees to.
  function readAppended(identity: ProviderStreamIdentity, before: Stream, added: readonly DurableEvent[]): Stream {
    const after = readStream(identity)
    const isWhole =
      after.events.length === before.events.length + added.length &&
      after.terminal === isStreamEnd(added.at(-1)!.event.type)
    if (!isWhole) fail('JOURNAL_INVALID', 'provider event batch durable tail changed')
    const areThere = added.every(({ event, eventDigest }) => {
      const found = after.events[event.sequence - 1]
      return found?.eventDigest === eventDigest && isSame(found.event, event)
    })
    return areThere ? after : fail('JOURNAL_INVALID', 'provider event batch failed durable journal readback')
  }

  async function accept(identity: ProviderStreamIdentity, given: unknown, time: unknown) {
    const batch = cleanBatch(given, identity)
    const now = readTime(time)
    // Comes before `readStream`, because that read is synchronous and cannot wait for a
    // preparation.
    await providerJournal.prepare?.(identity)
    // The sequence checks in `append` rest on this read, so another write to the same run before
    // the append would make them stale.
    const before = readStream(identity)
    const added = await append(identity, before.events, batch)
    // A pure replay has written nothing and keeps the first read. `advance` runs all the same, so
    // sending a batch again also brings a lagging record forward.
    const stream = added.length > 0 ? readAppended(identity, before, added) : before
    const state = await advance(identity, now, stream, await readState(identity))
    // Picks the stored form of each event in the batch, replayed ones included; by now each of
    // them is in the stream.
    const accepted = batch.map(({ sequence }) => stream.events[sequence - 1]!)
    const status = added.length > 0 ? ('accepted' as const) : ('replayed' as const)
    // `status` stands after the spread because it replaces the snapshot's `ok` with what became of
    // the batch.
    return Object.freeze({ ...snapshotOf(stream, state), accepted: Object.freeze(accepted), status })
  }

  return Object.freeze({
    // The state is given as it stands and may lag behind the events; `reconcile` is the call that
    // closes the gap.
    async read(input: ProviderStreamIdentity): Promise<EventSnapshot> {
      const identity = cleanIdentity(exact(input, IDENTITY_KEYS, 'provider event identity'))
      await providerJournal.prepare?.(identity)
      return snapshotOf(readStream(identity), await readState(identity))
    },
    async reconcile(input: Advance): Promise<EventSnapshot> {
      const { now, ...given } = exact(input, [...IDENTITY_KEYS, 'now'], 'provider event reconciliation')
      const identity = cleanIdentity(given)
      const time = readTime(now)
      await providerJournal.prepare?.(identity)
      const stream = readStream(identity)
      const state = await readState(identity)
      // Without a journal there is nothing to advance over. A record at 0 is answered as
      // `missing`, a higher one is refused by `snapshotOf`.
      if (stream.status === 'missing') return snapshotOf(stream, state)
      return snapshotOf(stream, await advance(identity, time, stream, state))
    },
    async acceptBatch(input: Advance & { readonly events: readonly unknown[] }) {
      const { events, now, ...given } = exact(input, [...IDENTITY_KEYS, 'events', 'now'], 'provider event batch')
      return accept(cleanIdentity(given), events, now)
    },
    async accept(input: Advance & { readonly event: unknown }) {
      const { event, now, ...given } = exact(input, [...IDENTITY_KEYS, 'event', 'now'], 'provider event acceptance')
      // A batch of one, with the single event and its digest lifted to the top of the answer; the
      // list of all events is left out.
      const { accepted, state, status } = await accept(cleanIdentity(given), [event], now)
      return Object.freeze({ ...accepted[0]!, state, status })
    },
  })
}
