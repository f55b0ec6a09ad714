/*
 * Checks the helpers around a cloud run against an opened test run or small fakes: writing a long
 * item and resuming it, proving that a question was answered, stable ids, bounded paging, input
 * checks and the order in which projected events are remembered. Crashes are played by a store
 * that dies after some writes, and order is checked through a log of steps.
 */
import { expect, it, vi } from 'vitest'
import { bindAssistantProviderStreamV1Event } from '#shared/assistant/provider/stream-binding.ts'
import { RUN } from '../../records/runs/testing.ts'
import type { DurableEvent } from '../../store/provider-events.ts'
import { cleanGenerationProof } from '../schema/identity.ts'
import type { ProviderProcessRunState } from '../types.ts'
import type { ProviderItem } from './ensure-item.ts'
import {
  commitAssistantProviderProjectionBatchV1,
  recordAssistantProviderProjectionEntriesV1,
} from './projection-commit.ts'
import { readAllItems } from './run-reads.ts'
import {
  eventFromDurableEntryV1,
  localRuntimeIdV1,
  nowFromRuntimeClockV1,
  plainRuntimeRecordV1,
} from './runtime-checks.ts'
import { createAssistantProviderProcessRuntimeSupportV1 } from './runtime-support.ts'
import { callTool, diesAfter, durable, openRun, say, think } from './testing.ts'

/**
 * The content is 8,001 code points but 8,002 UTF-16 units, because the wave is a surrogate pair.
 * It sits where the first piece ends, so a cut by code units at 4,000 would split it.
 */
const ITEM: ProviderItem = {
  scope: RUN,
  itemId: 'tool-1',
  kind: 'result',
  source: 'tool-owner',
  requestId: 'request-1',
  providerRunId: 'cloud-1',
  content: `${'海'.repeat(3_999)}🌊${'蓝'.repeat(4_001)}`,
  complete: true,
}

it('writes a long result once, and goes on where it was cut off', async () => {
  const { readItems, runStore } = await openRun()
  const clock = () => 2_000
  const dying = createAssistantProviderProcessRuntimeSupportV1({
    clock,
    runtimeStore: { runStore: diesAfter(2, runStore) },
  })
  await expect(dying.ensureItem(ITEM)).rejects.toThrow('the process has ended')
  // One piece was stored before the end: 3,999 characters and the wave, which are 4,000 code
  // points and 4,001 units.
  expect((await readItems())[0]!.content).toBe(ITEM.content.slice(0, 4_001))

  const { ensureItem, findItem } = createAssistantProviderProcessRuntimeSupportV1({ clock, runtimeStore: { runStore } })
  const item = await ensureItem(ITEM)
  // The resumed item has three pieces of 4,000, 4,000 and 1 code points, so the stored first piece
  // was continued and not written again.
  expect(item).toMatchObject({ acceptedDeltaCount: 3, content: ITEM.content, state: 'completed' })
  const { cursor } = (await runStore.getRun({ scope: RUN }))!
  expect(await ensureItem(ITEM)).toEqual(item)
  // An unchanged cursor shows that repeating a finished item writes nothing to the run.
  expect((await runStore.getRun({ scope: RUN }))!.cursor).toEqual(cursor)
  expect(await findItem(RUN, 'tool-2')).toBeUndefined()

  // The last two texts still make three pieces, so the count alone cannot tell them apart: with
  // 3,999 more characters the total is 12,000 code points, exactly three full pieces. They must be
  // refused by comparing the text.
  const refused: readonly [Partial<ProviderItem>, string][] = [
    [{ kind: 'tool' }, 'provider item identity changed'],
    [{ content: '海' }, 'provider item delta count changed'],
    [{ content: `${ITEM.content}。` }, 'not a canonical chunk prefix'],
    [{ content: ITEM.content + '。'.repeat(3_999) }, 'not a canonical chunk prefix'],
    [{ content: 1 as never }, 'provider item content is invalid'],
  ]
  for (const [changed, text] of refused) await expect(ensureItem({ ...ITEM, ...changed })).rejects.toThrow(text)
})

it('proves that a question was answered before the next model call', async () => {
  const { append, prepare, runStore } = await openRun()
  const support = createAssistantProviderProcessRuntimeSupportV1({ clock: () => 2_000, runtimeStore: { runStore } })
  // Holds just the fields that the proof reads from a state: the model call and its terminal
  // event.
  const ended = { identity: { modelCallRef: 'call-a' }, terminal: { type: 'terminal' } } as ProviderProcessRunState
  const prove = (state = ended) => support.generationProofFor(RUN, state, 'call-b')
  const asked = { ...ITEM, itemId: 'question', source: 'harness-understanding', content: '{}' } as const
  await support.ensureItem(asked)
  await append('model-request-completed', { modelCallRef: 'call-a', modelPurpose: 'task' })
  await append('clarification-required', { itemId: 'question' })
  await append('clarification-answered', { itemId: 'question', sourceMessageId: 'm2' })
  // The question is answered, but call-b has not been prepared yet, so there is nothing to prove.
  expect(await prove()).toBeNull()
  await prepare('call-b')
  const proof = (await prove())!
  expect(cleanGenerationProof(proof)).toEqual(proof)
  expect(proof).toMatchObject({ clarificationItemId: 'question', preparedEventId: 'model-request-prepared-call-b' })
  // A previous run that has not ended gives no proof, even with the same events stored.
  expect(await prove({ ...ended, terminal: null })).toBeNull()

  const processRunStore = {
    readStartDescriptor: async () => ({ status: 'ok', descriptor: { modelCallRef: 'call-a' } as never }),
  }
  // A state without a model call in its identity takes it from the start descriptor and must reach
  // the same proof. No clock is given, since proving writes no items.
  const unkeyed = { ...ended, identity: {} } as ProviderProcessRunState
  const older = createAssistantProviderProcessRuntimeSupportV1({ processRunStore, runtimeStore: { runStore } })
  expect(await older.generationProofFor(RUN, unkeyed, 'call-b')).toEqual(proof)
})

it('gives a request and its tools names that never change', () => {
  const { createStableClientRunId, deterministicItemId } = createAssistantProviderProcessRuntimeSupportV1({
    runtimeStore: { runStore: {} as never },
  })
  // These ids must come out the same after a restart, so a changed snapshot means that resumed
  // requests and stored tool items would no longer be found under their old names.
  const names = [createStableClientRunId(RUN, 'request-1'), deterministicItemId('result', RUN, 'call-1')]
  expect(names).toMatchInlineSnapshot(`
    [
      "ps-021003def4f977a61aa6b4463e34f7e38ab0051b80ba4939",
      "result-ca8136994533b99d3be92c6e34ceb1fe3692",
    ]
  `)
  // The kind is just the prefix and no part of the digest, so both names share the same ending.
  expect(deterministicItemId('tool', RUN, 'call-1')).toBe(names[1]!.replace('result', 'tool'))
})

it('reads no endless list', async () => {
  // The cursor comes back unchanged, which would repeat the same page forever.
  const readItems = vi.fn(async () => ({ items: [], nextCursor: 'same' }))
  await expect(readAllItems({ readItems }, RUN)).rejects.toThrow(
    'RUNTIME_RUN_STORE_INVALID: run item cursor is invalid',
  )
  let page = 0
  // Here the cursor is new with each page, so the repeat check cannot help and the limit of 32
  // pages has to end the reading.
  readItems.mockImplementation(async () => ({ items: [], nextCursor: `${(page += 1)}` }))
  await expect(readAllItems({ readItems }, RUN)).rejects.toThrow('run item page limit exceeded')
  expect(page).toBe(32)
})

it('refuses what is no id, no time and no plain record', () => {
  for (const id of ['', ' a', 'a/b', 'a\\b', 'a\n', 'a'.repeat(181)]) {
    expect(() => localRuntimeIdV1(id, 'request id')).toThrow('RUNTIME_INVALID: request id is invalid')
  }
  // The limit of 180 counts code points: 180 waves pass although they are 360 UTF-16 units long.
  expect(localRuntimeIdV1('🌊'.repeat(180), 'request id')).toHaveLength(360)
  for (const time of [1.5, -1]) expect(() => nowFromRuntimeClockV1(() => time)).toThrow('clock is invalid')
  const record = {}
  expect(plainRuntimeRecordV1(record)).toBe(record)
  // An object without a prototype is refused like an array or a date; a proxy is refused even
  // around an empty record.
  for (const value of [[], Object.create(null), new Date(), new Proxy({}, {})]) {
    expect(plainRuntimeRecordV1(value)).toBeNull()
  }
})

it('reads the same event from a stored entry and from its line', () => {
  // The same event is read in both of its shapes: bound into a journal line with its fields at the
  // top level, and nested under event as the store answers it.
  const [{ event }] = durable(say('海')) as [DurableEvent]
  const line = bindAssistantProviderStreamV1Event({ event, previousDigest: '', requestId: 'request-1', scope: RUN })
  expect(eventFromDurableEntryV1(line)).toEqual(eventFromDurableEntryV1({ event, eventDigest: line.eventDigest }))
})

// In the steps p is a projected event, r a recorded batch, and drain the wait for storage. A
// change between answer and thought drains early but records nothing until the end. A tool call
// first drains and records the text before it, then is recorded alone. In the last row the
// previous batch ended with answer text, so the first thought already drains.
it.each([
  [[say('1'), say('2'), say('3')], '', 'p1 p2 p3 drain r1,2,3', 'answer_delta'],
  [[say('1'), think('2'), say('3')], '', 'p1 drain p2 drain p3 drain r1,2,3', 'answer_delta'],
  [[say('1'), callTool('2')], '', 'p1 drain r1 p2 r2', ''],
  [[think('1')], 'answer_delta', 'drain p1 drain r1', 'reasoning_delta'],
] as const)(
  'remembers events as shown only once they are stored: %j',
  async (events, lastContentType, steps, channel) => {
    const done: string[] = []
    const result = await commitAssistantProviderProjectionBatchV1({
      entries: durable(...events),
      eventFromEntry: eventFromDurableEntryV1,
      project: async (_entry, { sequence }) => void done.push(`p${sequence}`),
      drain: async () => void done.push('drain'),
      async record(entries) {
        // There is no recordProjectedBatch, so entries are recorded one by one. Answering the
        // sequence in place of a state lets the check below see that the last answer is returned.
        const processRunStore = { recordProjected: async ({ sequence }: { sequence: number }) => sequence as never }
        const identity = { scope: RUN, requestId: 'request-1', providerRunId: 'cloud-1' }
        const recording = {
          ...identity,
          processRunStore,
          entries,
          eventFromEntry: eventFromDurableEntryV1,
          now: () => 1,
        }
        const last = await recordAssistantProviderProjectionEntriesV1(recording)
        done.push(`r${entries.map((entry) => eventFromDurableEntryV1(entry).sequence).join()}`)
        expect(last).toBe(eventFromDurableEntryV1(entries.at(-1)!).sequence)
      },
      lastContentType,
    })
    expect([done.join(' '), result]).toEqual([steps, channel])
  },
)
