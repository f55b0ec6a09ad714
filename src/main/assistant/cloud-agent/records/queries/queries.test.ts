/*
 * Runs the query records against a recorded journal: first unchanged, then with one record
 * altered, then as the evidence for a plan. The recording is read twice over, through the store
 * for its start and states, and as raw records that can be changed before they are folded again.
 * Most refusals are told apart by their message, so a case also shows which check caught it. The
 * last tests leave the journal aside and cover the cutting, joining and parsing of captured bytes.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it, vi } from 'vitest'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { atOnce } from '#shared/kit/steps.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { type JournalRecord, verifyJournalBytes } from '#main/platform/files/journal-records.ts'
import { RUN } from '../../../records/runs/testing.ts'
import { createAssistantProviderQueryCreationSourceV2, type QueryCreationSource } from '../../plans/query-source.ts'
import { fold, foldGivingWay } from '../../schema/fold.ts'
import { openRecorded, REQUEST } from '../../store/testing.ts'
import type { ProviderProcessRunState, ProviderStartDescriptor, RecordFamily } from '../../types.ts'
import { reconstruct } from './captures.ts'
import { assertAssistantProviderQueryPlanEvidenceV2 } from './plan-evidence.ts'
import { queryFamily } from './query-family.ts'
import { allReads, isCaptureSeal } from './read-records.ts'
import { byteDigest, cutIntoSlices, joinSlices, LIMITS, parseCanonicalBytes } from './slices.ts'

// A query, a further page, the details of a node, arguments that were refused and a snapshot that nobody has captured.

const RECORDED = join(import.meta.dirname, '../../store/recorded/queries')
const KIND = 'provider-process-tool-query-'

/**
 * The start comes through the store, the records straight from the file, so that tests can change
 * single records and fold them without writing a journal.
 */
async function readRecorded() {
  const answer = await openRecorded('queries', { families: [queryFamily] }).readStartDescriptor(REQUEST)
  const start = answer.status === 'ok' ? answer.descriptor : expect.unreachable(answer.status)
  const identity = { journal: 'provider-process-run', store: 'run', scopeDigest: scopeDigest(RUN) } as const
  const records = verifyJournalBytes(readFileSync(join(RECORDED, 'run.jsonl')), identity)
  return { records, start }
}

const foldAll = (records: readonly JournalRecord[], startDescriptor: ProviderStartDescriptor) =>
  fold(records, { scope: RUN, generation: 1, families: [queryFamily], startDescriptor }, true)

it('still reads the journals of canvas reads', async () => {
  const answer = await openRecorded('queries', { families: [queryFamily] }).read(REQUEST)
  const state = answer.status === 'ok' ? answer.state : expect.unreachable(answer.status)
  const ends = state.tools.map(({ executionState, owner, submissionState }) => [
    owner.state,
    executionState,
    submissionState,
  ])
  // Owner state, execution state and submission state, in the order in which ends collects them.
  const [sealed, failed] = [
    ['query-sealed', 'succeeded', 'submitted'],
    ['query-failed', 'failed', 'submitted'],
  ]
  // Follows the order of the recording: query, further page and details are sealed, then come
  // refused arguments and the unknown snapshot. Failed reads are submitted too, since the model
  // gets an answer either way.
  expect(ends).toEqual([sealed, sealed, sealed, failed, failed])
  // The private records of a read must not show in the state that the store hands out.
  expect(JSON.stringify(state)).not.toContain('ownerQueryV2')
})

it('reads them beside everything else that the main process does', async () => {
  const { records, start } = await readRecorded()
  // Holds the thread for 10 ms at each sealed query and then yields, which gives the fold a reason
  // and a place to pause. Returning false leaves the record to queryFamily, the next in the list.
  const slow: RecordFamily = {
    *foldRecord(_state, { kind }) {
      for (const end = performance.now() + 10; kind === `${KIND}sealed-v2` && performance.now() < end;);
      yield
      return false
    },
  }
  const somebodyElse = vi.fn()
  // An immediate runs only once the event loop gets control, so a call before the fold has ended
  // shows that the fold gave way.
  setImmediate(somebodyElse)
  const context = { scope: RUN, generation: 1, families: [slow, queryFamily], startDescriptor: start }
  expect(await foldGivingWay(records, context, true)).toEqual(foldAll(records, start))
  expect(somebodyElse).toHaveBeenCalled()
})

/**
 * Turns one record into those that take its place: none, the same one twice, or an altered copy.
 */
type Change = (record: JournalRecord) => readonly JournalRecord[]
const drop: Change = () => []
const twice: Change = (record) => [record, record]
const later =
  (milliseconds: number): Change =>
  (record) => [{ ...record, occurredAt: record.occurredAt + milliseconds }]
/**
 * Overwrites some members inside one payload member. The new payload holds that member alone;
 * anything beside it is dropped.
 */
const withMember =
  (member: string, changes: UnknownRecord): Change =>
  (record) => {
    const payload = { [member]: { ...asRecord(asRecord(record.payload)[member]), ...changes } }
    return [{ ...record, payload } as unknown as JournalRecord]
  }

describe('a journal whose reads do not fit together', () => {
  // Each row gives the label, the kind of record to change, the change and the end of the expected
  // error code.
  it.each<[string, string, Change, string]>([
    ['a read that was never begun', 'provider-process-tool-executing', drop, 'TAIL_INVALID'],
    ['another time of opening', `${KIND}opened-v2`, withMember('opened', { openedAt: 1 }), 'IDENTITY_CONFLICT'],
    ['a capture without its bytes', `${KIND}chunk-v2`, drop, 'TAIL_INVALID'],
    ['the same bytes again', `${KIND}chunk-v2`, twice, 'TAIL_INVALID'],
    ['other bytes', `${KIND}chunk-v2`, withMember('chunk', { contentBase64: 'AAAA' }), 'INVALID'],
    ['a capture sealed too late', `${KIND}sealed-v2`, later(300_000), 'TAIL_INVALID'],
    ['a page of something else', `${KIND}page-sealed-v2`, withMember('sealed', { page: {} }), 'TAIL_INVALID'],
    ['details without their facts', `${KIND}detail-chunk-v2`, drop, 'TAIL_INVALID'],
    ['details of something else', `${KIND}detail-sealed-v2`, withMember('sealed', { cursors: [] }), 'TAIL_INVALID'],
    ['a failure at another time', `${KIND}failed-v2`, later(1), 'TAIL_INVALID'],
    ['another answer', `${KIND}receipt-v2`, withMember('receipt', { resultDigest: 'a'.repeat(64) }), 'TAIL_INVALID'],
    ['a second answer', `${KIND}failure-receipt-v2`, twice, 'TAIL_INVALID'],
    ['a verdict on what was not posted', 'provider-process-tool-submitting', drop, 'TAIL_INVALID'],
  ])('%s is refused', async (_label, kind, change, fault) => {
    const { records, start } = await readRecorded()
    // Only the first record of the kind is changed, and in a copy of the list. The kind has to
    // occur in the recording, or the index would be -1.
    const index = records.findIndex((record) => record.kind === kind)
    const changed = records.toSpliced(index, 1, ...change(records[index]!))
    expect(() => foldAll(changed, start)).toThrow(`ASSISTANT_PROVIDER_PROCESS_RUN_STORE_${fault}`)
  })

  it('is refused with another start', async () => {
    const { records, start } = await readRecorded()
    // The preparations hold a digest of the start, so a start with another prompt no longer fits
    // them.
    expect(() => foldAll(records, { ...start, prompt: '画山' })).toThrow('IDENTITY_CONFLICT')
  })
})

describe('a plan that rests on a query', () => {
  // Takes the first sealed capture of the recording and derives from it the source that a plan
  // would carry. The returned check overrides single members of that source, the time of the plan
  // or the whole state.
  async function readSource() {
    const { records, start } = await readRecorded()
    const state = foldAll(records, start)
    const { chunks, opened, sealed } = allReads(state).find((read) => isCaptureSeal(read.sealed))!
    const bundle = reconstruct(chunks, opened!, start)
    const querySource = createAssistantProviderQueryCreationSourceV2({ bundle, sealed: sealed! })
    // Request 99 puts the plan after the recorded reads. The schema is deliberately a plain
    // 'plan', so the checks for focus plans do not run.
    const check = (changes: Partial<QueryCreationSource> = {}, occurredAt?: number, changed = state) =>
      assertAssistantProviderQueryPlanEvidenceV2({
        plan: { schema: 'plan', requestSequence: 99, querySource: { ...querySource, ...changes } },
        state: changed,
        start,
        ...(occurredAt !== undefined && { occurredAt }),
      })
    return { check, querySource, state }
  }

  it('holds as long as the capture, and for nothing but its bytes', async () => {
    const { check, querySource } = await readSource()
    // Without a time, the lifetime of the capture is not looked at.
    check()
    // The last millisecond that still holds; the capture lasts 300000 ms, and its end no longer
    // counts.
    check({}, querySource.readAt + 299_999)
    expect(() => check({}, querySource.readAt + 300_000)).toThrow('not bound to an acknowledged')
    expect(() => check({ sealedDigest: 'a'.repeat(64) })).toThrow('not bound to an acknowledged')
    // This digest is not compared with the stored records, so the wrong value gets as far as the
    // rebuild from the captured bytes.
    expect(() => check({ canvasFactsDigest: 'a'.repeat(64) })).toThrow('differs from original captured bytes')
    // The recording has a call-2, so a read is found, but it does not match the other members of
    // the source.
    const identity = { ...querySource.identity, toolCallId: 'call-2' }
    expect(() => check({ identity })).toThrow('not bound to an acknowledged')
  })

  // Only a verified change with at least one mutation makes the read stale; an empty refusal means
  // that the plan is accepted.
  it.each([
    ['verified', 1, 'predates a completed mutation'],
    ['verified', 0, ''],
    ['failed', 1, ''],
  ])('after a change that was %s with %i mutations', async (status, mutationCount, refusal) => {
    const { check, state } = await readSource()
    const report = { report: { status, mutationCount } }
    // Request 98 lies between the read and the plan at 99. The copy needs its own toolCallId, or
    // the read would be found twice and refused for that instead.
    const change = { ...state.tools[0]!, toolCallId: 'change', requestSequence: 98, ownerExecutionV2: { report } }
    const changed: ProviderProcessRunState = { ...state, tools: [...state.tools, change] }
    if (refusal) expect(() => check({}, undefined, changed)).toThrow(refusal)
    else check({}, undefined, changed)
  })
})

// A full piece stays whole, and one byte more starts a second piece of length 1.
it.each([
  [LIMITS.chunkBytes, [LIMITS.chunkBytes]],
  [LIMITS.chunkBytes + 1, [LIMITS.chunkBytes, 1]],
])('%i captured bytes are cut into pieces and put together again', (length, sizes) => {
  const bytes = Buffer.alloc(length, 7)
  const pieces = atOnce(cutIntoSlices('schema', {}, bytes, byteDigest('domain', bytes)))
  expect(pieces.map(({ byteLength }) => byteLength)).toEqual(sizes)
  expect(joinSlices('domain', pieces, []).equals(bytes)).toBe(true)
  // Leaves out the final piece: nothing remains of a single one, and only the first of two.
  expect(() => joinSlices('domain', pieces.toReversed().slice(1), [])).toThrow('TAIL_INVALID')
  // The domain is part of the digest, so the same bytes do not pass under another one.
  expect(() => joinSlices('other', pieces, [])).toThrow('TAIL_INVALID')
})

it('reads captured bytes in their one canonical form only', () => {
  const read = (text: string) => atOnce(parseCanonicalBytes(Buffer.from(text)))
  // The keys are already in sorted order here, which makes the output of JSON.stringify the
  // canonical form.
  for (const value of [1, [], {}, { a: [], b: { c: [{ e: '海', f: [1, { g: null }] }], d: '"' } }]) {
    expect(read(JSON.stringify(value))).toEqual(value)
  }
  // JSON.parse would take the first six, which break the form by key order, nested key order,
  // inner space, trailing space, a repeated key and a needless escape. The last two are not JSON
  // at all.
  const others = [
    '{"b":1,"a":2}',
    '{"a":[{"d":1,"c":2}]}',
    '{"a": 1}',
    '[1,2] ',
    '{"a":1,"a":1}',
    '["\\u0061"]',
    '[1',
    '',
  ]
  for (const text of others) expect(() => read(text)).toThrow('TAIL_INVALID')
})
