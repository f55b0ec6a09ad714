/*
 * Checks provider recovery against streams that the real binding function has chained and against
 * a journal in a temporary folder. The first test goes through prepare, consume and recoverRun in
 * the order in which a run would call them. The tables then feed altered streams to
 * checkProviderStream and broken journals to readProviderRecoveryState, each with one thing wrong.
 */
import { describe, expect, it } from 'vitest'
import { bindAssistantProviderStreamV1Event } from '#shared/assistant/provider/stream-binding.ts'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { RUN } from '../../records/runs/testing.ts'
import {
  checkProviderStream,
  createAssistantRuntimeProviderRecoveryV1,
  readProviderRecoveryState,
} from './provider-recovery.ts'

const IDENTITY = { scope: RUN, requestId: 'request', providerRunId: 'cloud-run' }

const PAYLOADS = { answer_delta: { text: 'a' }, terminal: { finishReason: 'stop' } }

/**
 * Builds a stored stream of the given types, numbered from 1. Each record is bound with the digest
 * of the one before, so the records must be made in order.
 */
function streamOf(...types: (keyof typeof PAYLOADS)[]) {
  let previousDigest = ''
  const records = types.map((type, index) => {
    const place = { version: 'provider-stream-v1', runId: 'cloud-run', sequence: index + 1 }
    const event = { ...place, type, payload: PAYLOADS[type] }
    const bound = bindAssistantProviderStreamV1Event({ event, previousDigest, requestId: 'request', scope: RUN })
    previousDigest = bound.eventDigest
    return bound
  })
  const terminal = types.at(-1) === 'terminal'
  return { records, readback: { status: 'ok', records, terminal, lastEventDigest: previousDigest } }
}

it('goes on behind the last record that took effect, and not without a stream that holds it', async () => {
  const { records, readback } = streamOf('answer_delta', 'answer_delta', 'terminal')
  const stored: { readback: unknown } = { readback }
  const streams = { read: () => stored.readback }
  const ownedRoot = temporaryFolder()
  // Each call opens a new instance, so whatever it knows of earlier steps can only have come from
  // the journal.
  const open = () => createAssistantRuntimeProviderRecoveryV1({ ownedRoot, streams, clock: () => 1 })
  expect(await open().recoverRun(RUN)).toMatchObject({ status: 'ready', reasonCode: 'provider-not-started' })
  await open().prepare(IDENTITY)
  // Preparing the same identity again must pass without complaint.
  await open().prepare(IDENTITY)
  await open().consume(RUN, records[0]!)
  // Record 3 is offered while the cursor stands at 1, so record 2 would be left out.
  await expect(open().consume(RUN, records[2]!)).rejects.toThrow('not contiguous')
  expect(await open().recoverRun(RUN)).toEqual({ status: 'ready', consumedSequence: 1 })
  // An empty stream without a last digest is whole in itself. The refusal comes only from the
  // cursor, which stands at 1 and finds no record there.
  stored.readback = { ...readback, records: [], terminal: false, lastEventDigest: undefined }
  expect(await open().recoverRun(RUN)).toMatchObject({ reasonCode: 'provider-stream-behind' })
})

describe('a stored stream', () => {
  const { readback, records } = streamOf('answer_delta', 'terminal')
  // The corrupt rows stand for an end that is denied, a broken order, a changed payload and a
  // record after the end.
  it.each<[string, unknown]>([
    ['ok', readback],
    ['missing', { status: 'missing' }],
    ['corrupt', { ...readback, terminal: false }],
    ['corrupt', { ...readback, records: records.toReversed() }],
    ['corrupt', { ...readback, records: [{ ...records[0]!, payload: 'other' }, records[1]] }],
    ['corrupt', { ...readback, records: [...records, records[1]] }],
  ])('is %s', (status, value) => {
    expect(checkProviderStream(value, IDENTITY).status).toBe(status)
  })

  it.each<[string, object[]]>([
    ['must start with preparation', [{ kind: 'provider-record-consumed', payload: {} }]],
    ['not contiguous', [{ kind: 'provider-record-consumed', payload: { sequence: 2, eventDigest: 'a'.repeat(64) } }]],
    ['digest is invalid', [{ kind: 'provider-record-consumed', payload: { sequence: 1, eventDigest: 'A' } }]],
    ['unknown record', [{ kind: 'other', payload: {} }]],
  ])('was not taken over by a journal that %s', (refusal, list) => {
    const first = { kind: 'provider-run-prepared', payload: { identity: IDENTITY } }
    // The case about the start gets its list bare. The others get a valid preparation first, so
    // that the refusal comes from the record after it.
    const journal = (refusal.includes('start') ? list : [first, ...list]) as never
    expect(() => readProviderRecoveryState(journal, scopeDigest(RUN))).toThrow(refusal)
  })
})
