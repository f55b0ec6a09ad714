/*
 * Runs the event store against an in-memory journal and an in-memory process record. `start`
 * builds both: the journal keeps its envelopes in `records`, and the record moves `state` to the
 * last entry it is given. Tests send events through the store or put them into the journal
 * directly, then look at the answers and at the calls made to the two ports.
 */
import { describe, expect, it, vi } from 'vitest'
import {
  bindAssistantProviderStreamV1Event,
  type BoundProviderStreamEvent,
} from '#shared/assistant/provider/stream-binding.ts'
import { isStreamEnd } from '#shared/assistant/provider/stream-events.ts'
import { FIXED_ERRORS } from '#shared/assistant/provider/stream-failures.ts'
import { RUN } from '../records/runs/testing.ts'
import {
  createAssistantOwnedProviderEventStoreV1,
  type ProcessState,
  type ProviderEventPorts,
} from './provider-events.ts'

const OWNER = { scope: RUN, requestId: 'request' }
const IDENTITY = { ...OWNER, providerRunId: 'cloud-run' }
const FULL = FIXED_ERRORS.get('PROVIDER_STREAM_LIMIT_EXCEEDED')!
const eventOf = (sequence: number, type = 'answer_delta', payload: object = { text: `${sequence}` }) => ({
  version: 'provider-stream-v1',
  runId: 'cloud-run',
  sequence,
  type,
  payload,
})

function start({ batches = true } = {}) {
  const records: BoundProviderStreamEvent[] = []
  let state: ProcessState = { identity: IDENTITY, providerRunId: 'cloud-run', afterSequence: 0 }
  // Plays the process record. It answers with the state after the move, which the store compares
  // with the event it sent.
  const take = ({ sequence, eventDigest }: { readonly sequence: number; readonly eventDigest: string }) =>
    (state = { ...state, afterSequence: sequence, eventDigest })
  // The receipt speaks for the last envelope, as the store expects. Being a mock, it also counts
  // writes: one call per batch, however many events are in it.
  const append = vi.fn((...envelopes: BoundProviderStreamEvent[]) => {
    records.push(...envelopes)
    const { sequence, eventDigest, type } = envelopes.at(-1)!
    return { sequence, eventDigest, terminal: isStreamEnd(type) }
  })
  const acceptEvent = vi.fn<ProviderEventPorts['processRunStore']['acceptEvent']>(async (entry) => take(entry))
  const store = createAssistantOwnedProviderEventStoreV1({
    providerJournal: {
      read: () =>
        records.length > 0
          ? { status: 'ok', records: [...records], terminal: isStreamEnd(records.at(-1)!.type) }
          : { status: 'missing' },
      append,
    },
    processRunStore: {
      // Without the batch operation the store falls back to `acceptEvent`, one call per event.
      read: async () => ({ status: 'ok', state }),
      acceptEvent,
      ...(batches && { acceptEventBatch: async ({ events }) => take(events.at(-1)!) }),
    },
  })
  const send = (...events: object[]) => store.acceptBatch({ ...IDENTITY, events, now: 1 })
  return { ...store, send, append, acceptEvent, take, records }
}

describe('the events of a cloud run', () => {
  it('are kept once and in order, whatever is sent again', async () => {
    const { send, append, read, accept } = start()
    expect(await read(IDENTITY)).toMatchObject({ status: 'missing', events: [] })
    expect(await send(eventOf(1), eventOf(2))).toMatchObject({ status: 'accepted', state: { afterSequence: 2 } })
    expect(await send(eventOf(1), eventOf(2))).toMatchObject({ status: 'replayed', accepted: [{}, {}] })
    // Event 2 is stored already and is only compared, event 3 is new. `accepted` still lists both,
    // because it answers for the whole batch.
    expect(await send(eventOf(2), eventOf(3))).toMatchObject({ status: 'accepted', accepted: [{}, {}] })
    expect(
      await accept({ ...IDENTITY, event: eventOf(4, 'terminal', { finishReason: 'stop' }), now: 1 }),
    ).toMatchObject({ status: 'accepted' })
    // The writes were 1 with 2, then 3, then 4. The full replay wrote nothing.
    expect(append).toHaveBeenCalledTimes(3)
    expect(await read(IDENTITY)).toMatchObject({ status: 'ok', terminal: true, state: { afterSequence: 4 } })
    // 5 would be the next number, but the stream has ended with 4.
    await expect(send(eventOf(5))).rejects.toThrow('SEQUENCE_GAP')
  })

  // Each case begins with event 1 stored. 65 events are one too many, 3 skips 2, a changed text
  // for 1 contradicts what is stored, and one foreign `runId` refuses the batch although event 2
  // would fit.
  it.each<[string, object[]]>([
    ['INVALID', []],
    ['INVALID', Array.from({ length: 65 }, (_, index) => eventOf(index + 1))],
    ['SEQUENCE_GAP', [eventOf(3)]],
    ['SEQUENCE_CONFLICT', [eventOf(1, 'answer_delta', { text: 'other' }), eventOf(2)]],
    ['IDENTITY_CONFLICT', [eventOf(2), { ...eventOf(3), runId: 'another' }]],
  ])('are refused with %s before anything is written', async (code, events) => {
    const { send, append } = start()
    await send(eventOf(1))
    await expect(send(...events)).rejects.toThrow(`ASSISTANT_OWNED_PROVIDER_EVENT_STORE_${code}`)
    expect(append).toHaveBeenCalledTimes(1)
  })

  it('are taken over after a crash, with the reason of their end', async () => {
    const { reconcile, acceptEvent, append, take, read, records } = start({ batches: false })
    // Written past the store, so the journal gets ahead while the record stays at 0, as after a
    // stop between the two writes.
    const first = append(bindAssistantProviderStreamV1Event({ event: eventOf(1), previousDigest: '', ...OWNER }))
    const event = eventOf(2, 'error', FULL)
    append(bindAssistantProviderStreamV1Event({ event, previousDigest: first.eventDigest, ...OWNER }))
    expect(await reconcile({ ...IDENTITY, now: 1 })).toMatchObject({ state: { afterSequence: 2 }, terminal: true })
    // Of the two single calls the last carries the error event, and its payload code arrives as
    // the reason.
    expect(acceptEvent).toHaveBeenLastCalledWith(expect.objectContaining({ eventType: 'error', reasonCode: FULL.code }))
    // An emptied journal contradicts a record at 2. Once the record is back at 0, the same journal
    // counts as not yet begun.
    records.length = 0
    await expect(read(IDENTITY)).rejects.toThrow('CURSOR_INVALID')
    take({ sequence: 0, eventDigest: '' })
    expect(await read(IDENTITY)).toMatchObject({ status: 'missing' })
  })
})
