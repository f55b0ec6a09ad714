/*
 * Runs the provider adapter against a store held in memory: a mixed stream to its end, a table of
 * refusals, and a whole answer sent in pieces. `start` builds a fresh adapter and store for each
 * test. Its `take` numbers and sends stream events, and its `items` shows what the store then
 * holds.
 */
import { describe, expect, it } from 'vitest'
import type { ProviderStreamV1Event } from '#shared/assistant/provider/stream-types.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { RUN } from '../../records/runs/testing.ts'
import type { RunItem } from '../../records/runs/types.ts'
import { createAssistantRuntimeProviderAdapterV1 } from './provider-items.ts'

describe('the items of a cloud run', () => {
  type Payload = Pick<ProviderStreamV1Event, 'type' | 'payload'>

  function start() {
    const stored = new Map<string, RunItem>()
    // The digest is made anew on each write with the same tag as in the adapter, whose readback
    // would otherwise refuse the item.
    const save = (item: Omit<RunItem, 'contentDigest'>): RunItem => {
      const { content } = item
      const saved = { ...item, contentDigest: digest('assistant-realtime-item-content-v1', { content }) }
      stored.set(item.itemId, saved)
      return saved
    }
    let count = 0
    const adapter = createAssistantRuntimeProviderAdapterV1({
      // A clock that stands still is enough, since equal readings are accepted, and it fixes
      // `completedAt` at 1,000.
      clock: () => 1_000,
      createId: (kind) => `${kind}-${++count}`,
      sink: {
        start: async ({ item }) =>
          save({
            ...item,
            schema: 'assistant-realtime-item-v1',
            state: 'started',
            content: '',
            acceptedDeltaCount: 0,
            updatedAt: 1,
          }),
        async append({ itemId, delta, deltaIndex }) {
          const item = stored.get(itemId)!
          return save({ ...item, content: item.content + delta, acceptedDeltaCount: deltaIndex })
        },
        complete: async ({ itemId, completion }) => save({ ...stored.get(itemId)!, state: 'completed', completion }),
      },
      verifyIngress: (witness) => witness === 'journal',
      labelOfTool: () => '查找画布节点',
    })
    const ofRun = { scope: RUN, goalRevision: 1, requestId: 'request' }
    let sequence = 0
    const take = (payload: Payload, changes: object = {}) => {
      // The payload is spread last, so a case can replace the computed `sequence`, as the gap case
      // does with 2 where 1 is due.
      const event = { version: 'provider-stream-v1', runId: 'cloud-run', sequence: sequence + 1, ...payload }
      const input = { ...ofRun, event, witness: 'journal', ...changes }
      // Counts on only after acceptance, in step with the adapter's own counter.
      return adapter.acceptProviderEvent(input).then((answer) => {
        sequence += 1
        return answer
      })
    }
    // Saving under an existing id keeps its place in the map, so items are listed in order of
    // start, not of completion.
    const items = () =>
      [...stored.values()].map(({ kind, content, state, completion }) => [kind, content, state, completion])
    return { ...adapter, ofRun, take, items }
  }

  const answer = (text: string): Payload => ({ type: 'answer_delta', payload: { text } })
  // The cast lets a case leave out fields that a phase would otherwise need.
  const tool = (phase: string, details: object = {}): Payload =>
    ({ type: 'tool', payload: { phase, round: 1, toolCallId: 't', ...details } }) as Payload

  it('grow piece by piece and end with the stream', async () => {
    const { take, items, acceptAtomicResult, ofRun } = start()
    await take({ type: 'reasoning_delta', payload: { mode: 'native', text: 'Hm. ' } })
    await take(answer('A sea'))
    await take(tool('call_start', { name: 'find' }))
    await take(tool('result_accepted'))
    await take(answer(' at dawn.'))
    expect(await take({ type: 'terminal', payload: { finishReason: 'stop', outputTokens: 9 } })).toMatchObject({
      status: 'completed',
    })
    const end = { finishReason: 'stop', usage: { status: 'reported', outputTokens: 9 }, completedAt: 1_000 }
    // The answer is one item although a tool call came between its two pieces. The tool ended
    // before the stream did, so it keeps its own reason and unknown usage.
    expect(items()).toEqual([
      ['reasoning', 'Hm. ', 'completed', end],
      ['final-answer', 'A sea at dawn.', 'completed', end],
      ['tool', '查找画布节点', 'completed', { ...end, finishReason: 'tool-complete', usage: { status: 'unknown' } }],
    ])
    await expect(take(answer('More'))).rejects.toThrow('TERMINAL')
    // The run, goal and request match the bound ones, so this gets past the binding and is refused
    // for the finished stream.
    const atomic = acceptAtomicResult({ ...ofRun, output: 'Again', usage: { status: 'unknown' } })
    await expect(atomic).rejects.toThrow('TERMINAL')
  })

  it.each<[string, Payload, object?]>([
    ['INGRESS_INVALID', answer('A'), { witness: 'journal ' }],
    ['SEQUENCE_GAP', { ...answer('A'), sequence: 2 } as Payload],
    ['SCOPE_MISMATCH', answer('A'), { goalRevision: 2 }],
    ['ITEM_ORDER_INVALID', tool('arguments_delta', { text: '{' })],
    ['INVALID', answer('A'.repeat(4_001))],
    ['UNSAFE_CONTENT', answer('use access_token = abc')],
    ['UNSAFE_CONTENT', answer('Bearer abcdefgh12')],
    ['UNSAFE_CONTENT', answer('see (C:\\Users\\me')],
  ])('refuse with %s', async (code, payload, changes) => {
    const { take, items } = start()
    // A mismatch needs an earlier binding to differ from: this empty delta binds goal revision 1,
    // and the tested event then brings 2.
    if (code === 'SCOPE_MISMATCH') await take(answer(''))
    await expect(take(payload, changes)).rejects.toThrow(`ASSISTANT_PROVIDER_ITEM_ADAPTER_${code}`)
    // The empty delta above does store an item, so only items with text count as a leak.
    expect(items().filter(([, content]) => content)).toEqual([])
  })

  it('take an answer that comes whole, in pieces that the run can hold', async () => {
    const { acceptAtomicResult, ofRun, items } = start()
    // One code point more than a single delta may hold, so a second append is needed. Each wave is
    // two UTF-16 units, 8,002 in all.
    const output = '🌊'.repeat(4_001)
    await acceptAtomicResult({ ...ofRun, output, usage: { status: 'unknown' } })
    expect(items()).toMatchObject([['final-answer', output, 'completed', { finishReason: 'atomic' }]])
  })
})
