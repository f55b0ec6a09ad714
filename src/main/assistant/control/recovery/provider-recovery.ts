/*
 * Keeps a journal for each run that names the provider run and the last stream record that was
 * taken over. Each call replays that journal into an identity and a cursor, so nothing is held in
 * memory between calls. The caller must prepare first and then consume records one by one, each
 * after it took effect. On recovery the stored stream is bound anew from its start, and the cursor
 * must point at a record that the stream still holds.
 */
import {
  assistantProviderStreamGenesisDigest,
  bindAssistantProviderStreamV1Event,
  type BoundProviderStreamEvent,
  type ProviderStreamIdentity,
} from '#shared/assistant/provider/stream-binding.ts'
import { isStreamEnd } from '#shared/assistant/provider/stream-events.ts'
import { canonicalJson, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, matches, orNull } from '#shared/kit/records.ts'
import { type RunScope, runScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { asRecord } from '#shared/kit/values.ts'
import { createJournal } from '#main/platform/files/journal.ts'
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import type { ProviderRecoveryAnswer } from './recovery-preflight.ts'

// How much of a cloud run's stream has been taken over, so that nothing is taken twice and nothing is left out.

const CODE = 'ASSISTANT_RUNTIME_PROVIDER_RECOVERY'

export interface ProviderStreams {
  /**
   * The outcome is typed as unknown because it is believed only after checkProviderStream has
   * bound it again.
   */
  readonly read: (identity: ProviderStreamIdentity) => unknown
}

export interface ConsumedRecord {
  readonly sequence: number
  readonly eventDigest: string
}

/**
 * A null identity means that nothing was prepared; the cursor then stands at 0.
 */
export interface ProviderRecoveryState {
  readonly identity: ProviderStreamIdentity | null
  readonly consumed: ConsumedRecord
}

type Fault = 'INVALID' | 'SCOPE_INVALID' | 'TAIL_INVALID'

function fail(fault: Fault, text: string, cause?: unknown): never {
  throw codedError(`${CODE}_${fault}`, text, cause === undefined ? undefined : { cause })
}

/**
 * Gives each refusal a code of this module, whatever snapshotExact throws. An error that already
 * bears such a code goes through as it is, the rest are wrapped with their cause.
 */
function exact<const Key extends string>(value: unknown, keys: readonly Key[], label: string) {
  try {
    return snapshotExact(value, keys, { code: `${CODE}_INVALID`, label })
  } catch (error) {
    if (errorCode(error)?.startsWith(CODE)) throw error
    return fail('INVALID', `${label} is invalid`, error)
  }
}

function cleanIdentity(value: unknown, owner: string): ProviderStreamIdentity {
  const given = exact(value, ['scope', 'requestId', 'providerRunId'], 'provider identity')
  const identity = { ...given, scope: runScope(given.scope) } as ProviderStreamIdentity
  // The journal belongs to one run, so an identity of another run must not be read from it or
  // written to it.
  if (scopeDigest(identity.scope) !== owner) {
    fail('SCOPE_INVALID', 'provider identity scope differs from the run owner')
  }
  // The digest itself is not used. Working it out serves as the check of the identity's fields,
  // and a failure there becomes a refusal.
  return orNull(() => assistantProviderStreamGenesisDigest(identity))
    ? identity
    : fail('INVALID', 'provider identity is invalid')
}

/**
 * The cursor before the first record; the first one consumed must therefore have sequence 1.
 */
const NOTHING: ConsumedRecord = Object.freeze({ sequence: 0, eventDigest: '' })

/**
 * Replays the journal from its start: one preparation, then only consumption records. It throws at
 * the first record that doesn't fit instead of stopping at the last good one, since a shortened
 * cursor would let a record be taken twice.
 */
export function readProviderRecoveryState(
  records: readonly Pick<JournalRecord, 'kind' | 'payload'>[],
  owner: string,
): ProviderRecoveryState {
  const [first, ...rest] = records
  if (!first) return { identity: null, consumed: NOTHING }
  if (first.kind !== 'provider-run-prepared') {
    fail('TAIL_INVALID', 'provider recovery journal must start with preparation')
  }
  const identity = cleanIdentity(asRecord(first.payload).identity, owner)
  let consumed = NOTHING
  for (const { kind, payload } of rest) {
    if (kind !== 'provider-record-consumed') {
      fail('TAIL_INVALID', 'provider recovery journal contains an unknown record')
    }
    const { sequence, eventDigest } = exact(payload, ['sequence', 'eventDigest'], 'provider consumption cursor')
    // With the cursor at 1 only 2 fits: another 1 would be a repeat, and 3 would leave a gap.
    if (sequence !== consumed.sequence + 1) {
      return fail('TAIL_INVALID', 'provider consumption sequence is not contiguous')
    }
    if (!matches(eventDigest, HEX64_PATTERN)) return fail('TAIL_INVALID', 'provider consumption digest is invalid')
    consumed = { sequence, eventDigest }
  }
  return { identity, consumed }
}

export interface CheckedStream {
  readonly status: 'ok' | 'missing' | 'corrupt'
  readonly records: readonly BoundProviderStreamEvent[]
  readonly terminal: boolean
}

/**
 * A stream that isn't whole hands out no records, not even those that were bound before the fault.
 */
const without = (status: 'missing' | 'corrupt'): CheckedStream => ({ status, records: [], terminal: false })

/** Binds every line anew: what is stored must come to the same. */
export function checkProviderStream(readback: unknown, identity: ProviderStreamIdentity): CheckedStream {
  const { status, records: given, terminal: hasEnded, lastEventDigest } = asRecord(readback)
  if (status !== 'ok' || !Array.isArray(given)) return without(status === 'missing' ? 'missing' : 'corrupt')
  const { scope, requestId, providerRunId } = identity
  const records: BoundProviderStreamEvent[] = []
  // Both are carried from record to record: the digest chains them, and the flag tells whether the
  // end has been passed.
  let [previousDigest, terminal] = ['', false]
  for (const value of given as readonly BoundProviderStreamEvent[]) {
    // A stored record names its version and run differently from the input of the binding
    // function, so the two are renamed here.
    const { protocol: version, providerRunId: runId, sequence, type, payload } = asRecord(value)
    const event = { version, runId, sequence, type, payload }
    // Nothing may follow the end of a stream, so a further record isn't bound at all and makes the
    // whole stream corrupt.
    const bound = terminal
      ? null
      : orNull(() => bindAssistantProviderStreamV1Event({ event, previousDigest, requestId, scope }))
    // The ids must be those of the expected run, and the canonical texts must be equal. That
    // comparison takes in every field of the record, so a changed payload or digest shows up.
    const isStored =
      bound?.requestId === requestId &&
      bound.providerRunId === providerRunId &&
      orNull(() => canonicalJson(bound) === canonicalJson(value))
    if (!isStored) return without('corrupt')
    records.push(bound)
    previousDigest = bound.eventDigest
    terminal = isStreamEnd(bound.type)
  }
  // The readback's own claims must agree with what was found: whether the stream has ended and, if
  // given, its last digest. A stream that is still open passes as long as it says so.
  const isWhole = hasEnded === terminal && (lastEventDigest === undefined || lastEventDigest === previousDigest)
  return isWhole ? { status: 'ok', records, terminal } : without('corrupt')
}

export interface ProviderRecoveryOptions {
  readonly ownedRoot: string
  readonly streams: ProviderStreams
  readonly clock: () => number
}

export function createAssistantRuntimeProviderRecoveryV1({ ownedRoot, streams, clock }: ProviderRecoveryOptions) {
  // The scope digest names the directory and is also given to the journal as its owner, so each
  // run has a journal of its own.
  function journalOf(scope: RunScope) {
    const owner = scopeDigest(runScope(scope))
    const place = { ownedRoot, relativeDirectory: `provider-recoveries/${owner}`, journal: 'provider-recovery' }
    return { owner, journal: createJournal({ ...place, store: 'run', scopeDigest: owner }) }
  }

  async function load(scope: RunScope) {
    const { owner, journal } = journalOf(scope)
    const records = await journal.readAllRecovered()
    const { cursor } = await journal.open()
    // The cursor goes along with the state because the writers below hand it back as the place
    // they expect to append to.
    return { journal, cursor, ...readProviderRecoveryState(records, owner) }
  }

  return Object.freeze({
    /** Before the service is asked for the run. */
    async prepare(given: ProviderStreamIdentity): Promise<void> {
      const identity = cleanIdentity(given, scopeDigest(runScope(given.scope)))
      const { journal, cursor: expected, identity: known } = await load(identity.scope)
      // A repeated call with the same identity writes nothing, because a second preparation record
      // would make the journal unreadable. A different identity is refused, since the cursor
      // counts the records of the first.
      if (known && canonicalJson(known) === canonicalJson(identity)) return
      if (known) fail('INVALID', 'another provider run was prepared before')
      const record = { kind: 'provider-run-prepared', payload: { identity }, occurredAt: clock() }
      await journal.append({ expected, ...record })
    },
    /** After the record has taken effect. */
    async consume(scope: RunScope, { sequence, eventDigest }: ConsumedRecord): Promise<void> {
      const { journal, cursor: expected, identity, consumed } = await load(scope)
      // Consuming the last record again is accepted, as when the caller never learned that its
      // write went through. This must stand before the next check, which would refuse the repeat:
      // with the cursor at 2, record 2 isn't 3.
      if (consumed.sequence === sequence && consumed.eventDigest === eventDigest) return
      // The same sequence with another digest ends up here too, as does a consumption without
      // preparation.
      if (!identity || sequence !== consumed.sequence + 1) {
        fail('TAIL_INVALID', 'provider consumption sequence is not contiguous')
      }
      const record = { kind: 'provider-record-consumed', payload: { sequence, eventDigest }, occurredAt: clock() }
      await journal.append({ expected, ...record })
    },
    // Doubts about the stream come back as an answer, while a journal that can't be replayed makes
    // load throw.
    async recoverRun(scope: RunScope): Promise<ProviderRecoveryAnswer> {
      const { identity, consumed } = await load(scope)
      const { sequence: consumedSequence, eventDigest } = consumed
      if (!identity) return Object.freeze({ status: 'ready', consumedSequence, reasonCode: 'provider-not-started' })
      const { status, records } = checkProviderStream(streams.read(identity), identity)
      const refusal = (reasonCode: string) =>
        Object.freeze({ status: 'recovery-required', consumedSequence, reasonCode })
      if (status !== 'ok') return refusal(`provider-stream-${status}`)
      // Sequences start at 1, so cursor 2 is looked up at index 1. A stream that is too short
      // yields undefined there and counts as behind. With cursor 0 there is nothing to find, so
      // the look is skipped.
      const isHeld = consumedSequence === 0 || records[consumedSequence - 1]?.eventDigest === eventDigest
      return isHeld ? Object.freeze({ status: 'ready', consumedSequence }) : refusal('provider-stream-behind')
    },
  })
}
