import { describe, expect, it } from 'vitest'
import { digest } from '#shared/kit/canonical-json.ts'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { RUN } from '../../records/runs/testing.ts'
import type { BoundStreamEvent } from '../../records/streams/types.ts'
import {
  checkProviderStream,
  createAssistantRuntimeProviderRecoveryV1,
  type ProviderStreams,
  readProviderRecoveryState,
} from './provider-recovery.ts'

const IDENTITY = { scope: RUN, requestId: 'request', providerRunId: 'cloud-run' }

/** Chains its events as the stream's own journal does. */
function createStreams(stored: { readback: unknown }): ProviderStreams {
  return {
    genesisDigest: (identity) => digest('genesis', identity),
    bind({ event, previousDigest, requestId, scope }) {
      const { version, runId, sequence, type, payload } = event
      const content = {
        protocol: version,
        scope,
        requestId,
        providerRunId: runId,
        sequence,
        previousDigest,
        type,
        payload,
      }
      return { ...content, eventDigest: digest('event', content) } as BoundStreamEvent
    },
    read: () => stored.readback,
  }
}

function streamOf(...types: string[]) {
  const stored = { readback: undefined as unknown }
  const streams = createStreams(stored)
  let previousDigest = ''
  const records = types.map((type, index) => {
    const event = { version: 1, runId: 'cloud-run', sequence: index + 1, type, payload: { text: type } }
    const bound = streams.bind({ event, previousDigest, requestId: 'request', scope: RUN })
    previousDigest = bound.eventDigest
    return bound
  })
  const terminal = types.at(-1) === 'terminal'
  const readback = { status: 'ok', records, terminal, lastEventDigest: previousDigest }
  stored.readback = readback
  return { streams, records, readback, stored }
}

it('goes on behind the last record that took effect, and not without a stream that holds it', async () => {
  const { streams, records, readback, stored } = streamOf('answer_delta', 'answer_delta', 'terminal')
  const ownedRoot = temporaryFolder()
  const open = () => createAssistantRuntimeProviderRecoveryV1({ ownedRoot, streams, clock: () => 1 })
  expect(await open().recoverRun(RUN)).toMatchObject({ status: 'ready', reasonCode: 'provider-not-started' })
  await open().prepare(IDENTITY)
  await open().prepare(IDENTITY)
  await open().consume(RUN, records[0]!)
  await expect(open().consume(RUN, records[2]!)).rejects.toThrow('not contiguous')
  expect(await open().recoverRun(RUN)).toEqual({ status: 'ready', consumedSequence: 1 })
  stored.readback = { ...readback, records: [], terminal: false, lastEventDigest: undefined }
  expect(await open().recoverRun(RUN)).toMatchObject({ reasonCode: 'provider-stream-behind' })
})

describe('a stored stream', () => {
  const { streams, readback, records } = streamOf('answer_delta', 'terminal')
  it.each<[string, unknown]>([
    ['ok', readback],
    ['missing', { status: 'missing' }],
    ['corrupt', { ...readback, terminal: false }],
    ['corrupt', { ...readback, records: records.toReversed() }],
    ['corrupt', { ...readback, records: [{ ...records[0]!, payload: 'other' }, records[1]] }],
    ['corrupt', { ...readback, records: [...records, records[1]] }],
  ])('is %s', (status, value) => {
    expect(checkProviderStream(value, IDENTITY, streams).status).toBe(status)
  })

  it.each<[string, object[]]>([
    ['must start with preparation', [{ kind: 'provider-record-consumed', payload: {} }]],
    ['not contiguous', [{ kind: 'provider-record-consumed', payload: { sequence: 2, eventDigest: 'a'.repeat(64) } }]],
    ['digest is invalid', [{ kind: 'provider-record-consumed', payload: { sequence: 1, eventDigest: 'A' } }]],
    ['unknown record', [{ kind: 'other', payload: {} }]],
  ])('was not taken over by a journal that %s', (refusal, list) => {
    const first = { kind: 'provider-run-prepared', payload: { identity: IDENTITY } }
    const journal = (refusal.includes('start') ? list : [first, ...list]) as never
    expect(() => readProviderRecoveryState(journal, scopeDigest(RUN), streams)).toThrow(refusal)
  })
})
