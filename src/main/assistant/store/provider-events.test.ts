import { describe, expect, it, vi } from 'vitest'
import { digest } from '#shared/kit/canonical-json.ts'
import { RUN } from '../records/runs/testing.ts'
import { type BoundStreamEvent, STREAM_ENDS } from '../records/streams/types.ts'
import {
  createAssistantOwnedProviderEventStoreV1,
  type EventCodec,
  type ProcessState,
  type ProviderEventPorts,
  type StreamEvent,
} from './provider-events.ts'

const IDENTITY = { scope: RUN, requestId: 'request', providerRunId: 'cloud-run' }
const eventOf = (sequence: number, type = 'answer_delta', payload: object = { text: `${sequence}` }): StreamEvent => ({
  version: 1,
  runId: 'cloud-run',
  sequence,
  type,
  payload,
})

const CODEC: EventCodec = {
  clean: (event) => event as StreamEvent,
  genesisDigest: (identity) => digest('genesis', identity),
  bind({ event, previousDigest, requestId, scope }) {
    const { version: protocol, runId: providerRunId, sequence, type, payload } = event
    const content = { protocol, scope, requestId, providerRunId, sequence, previousDigest, type, payload }
    return { ...content, eventDigest: digest('event', content) } as BoundStreamEvent
  },
}

const isEnd = (type = '') => STREAM_ENDS.some((end) => end === type)

function start({ batches = true } = {}) {
  const records: BoundStreamEvent[] = []
  let state: ProcessState = { identity: IDENTITY, providerRunId: 'cloud-run', afterSequence: 0 }
  const take = ({ sequence, eventDigest }: { readonly sequence: number; readonly eventDigest: string }) =>
    (state = { ...state, afterSequence: sequence, eventDigest })
  const append = vi.fn((envelope: BoundStreamEvent) => {
    records.push(envelope)
    return { sequence: envelope.sequence, eventDigest: envelope.eventDigest, terminal: isEnd(envelope.type) }
  })
  const acceptEvent = vi.fn<ProviderEventPorts['processRunStore']['acceptEvent']>(async (entry) => take(entry))
  const store = createAssistantOwnedProviderEventStoreV1(
    {
      providerJournal: {
        read: () =>
          records.length > 0
            ? { status: 'ok', records: [...records], terminal: isEnd(records.at(-1)!.type) }
            : { status: 'missing' },
        append,
      },
      processRunStore: {
        read: async () => ({ status: 'ok', state }),
        acceptEvent,
        ...(batches && { acceptEventBatch: async ({ events }) => take(events.at(-1)!) }),
      },
    },
    CODEC,
  )
  const send = (...events: StreamEvent[]) => store.acceptBatch({ ...IDENTITY, events, now: 1 })
  return { ...store, send, append, acceptEvent, take, records }
}

describe('the events of a cloud run', () => {
  it('are kept once and in order, whatever is sent again', async () => {
    const { send, append, read, accept } = start()
    expect(await read(IDENTITY)).toMatchObject({ status: 'missing', events: [] })
    expect(await send(eventOf(1), eventOf(2))).toMatchObject({ status: 'accepted', state: { afterSequence: 2 } })
    expect(await send(eventOf(1), eventOf(2))).toMatchObject({ status: 'replayed', accepted: [{}, {}] })
    expect(await send(eventOf(2), eventOf(3))).toMatchObject({ status: 'accepted', accepted: [{}, {}] })
    expect(await accept({ ...IDENTITY, event: eventOf(4, 'terminal'), now: 1 })).toMatchObject({ status: 'accepted' })
    expect(append).toHaveBeenCalledTimes(4)
    expect(await read(IDENTITY)).toMatchObject({ status: 'ok', terminal: true, state: { afterSequence: 4 } })
    await expect(send(eventOf(5))).rejects.toThrow('SEQUENCE_GAP')
  })

  it.each<[string, StreamEvent[]]>([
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
    const first = append(CODEC.bind({ event: eventOf(1), previousDigest: '', ...IDENTITY }))
    const event = eventOf(2, 'error', { code: 'FULL' })
    append(CODEC.bind({ event, previousDigest: first.eventDigest, ...IDENTITY }))
    expect(await reconcile({ ...IDENTITY, now: 1 })).toMatchObject({ state: { afterSequence: 2 }, terminal: true })
    expect(acceptEvent).toHaveBeenLastCalledWith(expect.objectContaining({ eventType: 'error', reasonCode: 'FULL' }))
    records.length = 0
    await expect(read(IDENTITY)).rejects.toThrow('CURSOR_INVALID')
    take({ sequence: 0, eventDigest: '' })
    expect(await read(IDENTITY)).toMatchObject({ status: 'missing' })
  })
})
