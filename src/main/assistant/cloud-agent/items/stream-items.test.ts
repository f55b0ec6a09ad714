/*
 * Plays recorded provider events through the projector and the stream consumer into a run store,
 * then checks the items left there. `follow` stands for one process: events go to the projector,
 * its envelopes to `consume`, and the completed output to `finalize`. What outlives a process is
 * the store and `memory.projected`, the count of entries recorded as shown, so a second `follow`
 * on the same run acts as a restart. Other cases call the consumer directly to reach refusals,
 * joining and item names.
 */
import { describe, expect, it, vi } from 'vitest'
import { OPEN, CLOSE } from '../../records/clarifications/prompt.ts'
import { RUN } from '../../records/runs/testing.ts'
import type { RunItem } from '../../records/runs/types.ts'
import type { DurableEvent } from '../../store/provider-events.ts'
import { coalesceAssistantModelTaskEnvelopeBatchV1, type ModelAnswerEnvelope } from './answer-envelopes.ts'
import { createAssistantProviderProcessEventProjectorV1 } from './event-projector.ts'
import { assistantProviderItemIdsForModelCallV1, createAssistantProviderReasoningItemIdV1 } from './item-identity.ts'
import { projectAssistantProviderProcessCompletionV1 } from './process-completion.ts'
import {
  commitAssistantProviderProjectionBatchV1,
  replayAssistantProviderProjectedContentV1,
} from './projection-commit.ts'
import { eventFromDurableEntryV1 } from './runtime-checks.ts'
import { createAssistantModelTaskStreamConsumerV1, type StreamConsumerOptions } from './stream-consumer.ts'
import { callTool, diesAfter, durable, END, openRun, say, type TestRun, think } from './testing.ts'

const QUESTION = `${OPEN}{"question":"哪一片海？","choices":["北海","其他想法"]}${CLOSE}`
const USAGE = { status: 'unknown' } as const

/**
 * Shared by all consumers in this module, so a second consumer on the same run is given no id that
 * the first one got.
 */
let ids = 0

/**
 * The store is a parameter of its own so that `follow` can pass one wrapped by `diesAfter`.
 * `options` are spread last and replace the defaults.
 */
function consumerOf(run: TestRun, options: Partial<StreamConsumerOptions> = {}, runStore = run.runStore) {
  const notifyProgress = vi.fn()
  const consumer = createAssistantModelTaskStreamConsumerV1({
    scope: RUN,
    runtimeStore: { runStore },
    clock: () => 2_000,
    createId: (kind) => `${kind}-${(ids += 1)}`,
    modelCallRef: 'call-a',
    finalItemId: 'answer',
    async appendRunEvent(kind, extras) {
      // Read anew for each append, since item writes go through the same store in between and the
      // append must state the cursor it expects.
      const { cursor } = (await runStore.getRun({ scope: RUN }))!
      const event = { eventId: kind, scope: RUN, goalRevision: 1, kind, at: 1_500, ...extras }
      await runStore.appendEvent({ expected: cursor, event })
    },
    notifyProgress,
    onInvalid: (message) => {
      throw new Error(message)
    },
    ...options,
  })
  return { ...consumer, notifyProgress }
}

/** One process: it replays what the run remembers as shown, shows the rest, and takes the answer. */
async function follow(run: TestRun, entries: readonly DurableEvent[], memory: { projected: number }, lives = Infinity) {
  // -1 means that no process has begun, and only then is recovery off. 0 means that one began but
  // recorded nothing, and its successor must still look for what it may have stored.
  const consumer = consumerOf(run, { recoverProviderProjection: memory.projected > -1 }, diesAfter(lives, run.runStore))
  const from = Math.max(0, memory.projected)
  // Set before the first await, so a process that ends at its very first write still leaves 0
  // behind, not -1.
  memory.projected = from
  const { advanceProviderContinuation, consume, drain } = consumer
  const projector = createAssistantProviderProcessEventProjectorV1({
    identity: { requestId: 'request-1' },
    onEnvelope: consume,
    drainEnvelopes: drain,
    advanceProviderContinuation,
  })
  const { project } = projector
  const eventFromEntry = eventFromDurableEntryV1
  // Replay has to come before the commit, so that the consumer knows the recorded text before it
  // meets new entries. With five entries and `projected` at 2, two are replayed and three
  // committed.
  await replayAssistantProviderProjectedContentV1(
    entries,
    from,
    eventFromEntry,
    project,
    projector.drain,
    advanceProviderContinuation,
  )
  await commitAssistantProviderProjectionBatchV1({
    entries: entries.slice(from),
    eventFromEntry,
    project,
    drain: projector.drain,
    // A process that ends after a write but before this step leaves the store ahead of the count,
    // and the next one meets text that is stored already.
    record: async (recorded) => (memory.projected += recorded.length),
  })
  // The output is taken from the whole journal, not from what this process showed. `durable`
  // numbers entries from 1, so the length is also the last sequence.
  const { result } = projectAssistantProviderProcessCompletionV1(
    entries,
    { afterSequence: entries.length },
    { reasoning: 'summary' },
  )
  if (!result.ok) throw new Error(result.code)
  return consumer.finalize(result.output, result.deliveryCapability, USAGE)
}

/**
 * Leaves ids and times out, so that items from different runs can be compared.
 */
const shown = (items: readonly RunItem[]) =>
  items.map(({ completion, content, kind, state }) => [kind, state, completion?.finishReason, content])

describe('what a cloud run says', () => {
  // The tool call parts the thoughts: the first two join into one reasoning item, and the last
  // gets an item of its own.
  const THOUGHTS = [think('先看'), think('画布'), callTool('call-1'), think('再回答')]
  // 4,001 code points but 8,001 string units, as each wave is a surrogate pair. Cutting by string
  // units could split a pair.
  const LONG = `海${'🌊'.repeat(4_000)}`
  const ASKED = /^\{.*哪一片海？.*\}$/

  it.each([
    {
      name: 'an answer whose last character could begin a question',
      events: [...THOUGHTS, say('海是<'), say('<蓝>的，'), say(LONG), say('a <'), END],
      expected: [
        ['reasoning', 'completed', 'stop', '先看画布'],
        ['reasoning', 'completed', 'stop', '再回答'],
        ['final-answer', 'completed', 'stop', `海是<<蓝>的，${LONG}a <`],
      ],
    },
    {
      name: 'a question after some words',
      events: [say('好。<<assis'), say(`tant-question>>${QUESTION.slice(OPEN.length)}`), END],
      expected: [
        ['final-answer', 'completed', 'canceled', '好。'],
        ['result', 'completed', 'stop', expect.stringMatching(ASKED)],
      ],
    },
  ])('becomes the same items wherever the process ends: $name', async ({ events, expected }) => {
    const entries = durable(...events)
    let writes = 0
    // Each round opens a new run and allows one write more than the last, so the process ends
    // before each write in turn until a pass gets through.
    for (let isWhole = false; !isWhole; writes += 1) {
      const run = await openRun()
      const memory = { projected: -1 }
      isWhole = await follow(run, entries, memory, writes).then(
        () => true,
        (error: Error) => {
          // Only the planned end may stop the first pass; another error fails here and takes the
          // test with it.
          expect(error.message).toBe('the process has ended')
          return false
        },
      )
      // This also runs after a first pass that got through, where the finished items must come
      // back unchanged.
      const found = await follow(run, entries, memory)
      const items = await run.readItems()
      expect(shown(items), `after ${writes} writes`).toEqual(expected)
      expect('item' in found ? found.item : found.finalItem).toEqual(items.at(-1))
    }
    // Guards against a loop that stops too early. If a pass needs N writes, the count ends at N +
    // 1, so three expected items demand at least nine writes: a start, a delta and a completion
    // for each.
    expect(writes).toBeGreaterThan(expected.length * 3)
  })

  it('is flushed together as far as it came together, each piece under its own name', async () => {
    const run = await openRun()
    const appendItemDelta = vi.fn(run.runStore.appendItemDelta)
    const many = Array.from('画好了一片很蓝的海')
    const entries = durable(...many.map(think), ...many.map(say), END)
    await follow({ ...run, runStore: { ...run.runStore, appendItemDelta } }, entries, { projected: 0 })
    // All nine pieces of each item count as accepted, though each item took two calls: one for its
    // first piece and one for the other eight.
    expect((await run.readItems()).map(({ acceptedDeltaCount, content }) => [content, acceptedDeltaCount])).toEqual([
      [many.join(''), many.length],
      [many.join(''), many.length],
    ])
    // The first piece of a stream is shown at once.
    expect(appendItemDelta).toHaveBeenCalledTimes(4)
  })

  it('is written in few pieces when nothing has to be found again', async () => {
    const run = await openRun()
    const { consume, finalize, notifyProgress } = consumerOf(run)
    const envelope = { capability: 'streaming', channel: 'answer', final: false, source: 'provider-answer' } as const
    // Not awaited, so `finalize` must wait for the pieces still under way before it adds the rest.
    for (const delta of Array.from('画好了一片很蓝的海')) void consume({ ...envelope, delta })
    void consume({ ...envelope, channel: 'analysis', source: 'provider-preamble', delta: '嗯' })
    const whole = `画好了一片很蓝的海${'。'.repeat(9_000)}`
    const result = await finalize(whole, 'atomic-only', { status: 'reported', inputTokens: 3 })
    // Two pieces hold the nine streamed characters, and the 9,000 that came only with the output
    // need three more.
    expect(result).toMatchObject({
      finalItem: { content: whole, acceptedDeltaCount: 5, completion: { finishReason: 'atomic' } },
    })
    expect(await run.readItems()).toHaveLength(1)
    expect(notifyProgress).toHaveBeenCalledWith('item')
  })

  it.each([
    ['别的', ['海'], 'streamed answer and completed answer do not match'],
    ['海<<', ['海'], 'clarification wrapper is incomplete'],
    ['', [], 'provider did not produce a canonical final answer'],
    [`${OPEN}{`, [], 'clarification wrapper is incomplete'],
  ])('is refused when it ends as %j', async (output, said, message) => {
    const { consume, finalize } = consumerOf(await openRun())
    for (const delta of said) {
      await consume({ capability: 'streaming', channel: 'answer', delta, final: false, source: 'provider-answer' })
    }
    // In the second row two held characters, `<<`, could still begin the marker, so the answer is
    // refused; a single one, as in `a <` above, passes as text. In the first row the output does
    // not start with what was streamed.
    await expect(finalize(output, 'streaming', USAGE)).rejects.toThrow(message)
  })

  it('never takes a piece under the name of another, nor an unknown one', async () => {
    const { consume, advanceProviderContinuation } = consumerOf(await openRun())
    const projected: Parameters<typeof consume>[] = []
    const projector = createAssistantProviderProcessEventProjectorV1({
      identity: { requestId: 'request-1' },
      onEnvelope: async (...given) => void projected.push(given),
      drainEnvelopes: async () => {},
    })
    const [entry] = durable(say(`${'海'.repeat(3_900)}\0蓝`))
    await projector.project(entry!, entry!.event)
    // Projects the same entry again, as a replay does, and must give equal pieces with equal
    // identities.
    await projector.project(entry!, entry!.event)
    expect(projected.map(([{ delta }]) => delta.length)).toEqual([3_900, 1, 3_900, 1])
    expect(projected.slice(2)).toEqual(projected.slice(0, 2))
    const [[first], [second, identity]] = projected as [(typeof projected)[0], (typeof projected)[0]]
    // The first piece is offered with the identity of the second. Both this and the next refusal
    // are thrown at once, not as a rejected promise.
    expect(() => consume(first, identity)).toThrow('fragment digest')
    expect(() => consume({ ...second, source: 'harness-answer' })).toThrow('invalid answer envelope')
    const boundary = { type: 'tool', sequence: 0, eventDigest: entry!.eventDigest } as const
    await expect(advanceProviderContinuation(boundary)).rejects.toThrow('boundary is invalid')
  })

  it('joins pieces only within one stream and the size of a stored piece', () => {
    const piece = (delta: string, more: Partial<ModelAnswerEnvelope> = {}): ModelAnswerEnvelope => ({
      capability: 'streaming',
      channel: 'answer',
      source: 'provider-answer',
      delta,
      final: false,
      ...more,
    })
    const thought = piece('d', { channel: 'analysis', source: 'provider-commentary' })
    // `b` joins `a` but is final, so `c` starts anew. `d` is on another channel, and `fg` would
    // bring the 3,999 characters before it to 4,001.
    const batch = [piece('a'), piece('b', { final: true }), piece('c'), thought, piece('e'.repeat(3_999)), piece('fg')]
    const joined = coalesceAssistantModelTaskEnvelopeBatchV1(batch)
    expect(joined.map(({ delta }) => delta.slice(0, 3))).toEqual(['ab', 'c', 'd', 'eee', 'fg'])
  })
})

describe('the items of one model call', () => {
  it('are those between its preparation and the next', async () => {
    const run = await openRun()
    const idOf = async (modelCallRef: string) => {
      const answer = { modelCallRef, finalItemId: `answer-${modelCallRef}`, appendRunEvent: async () => {} }
      await consumerOf(run, answer).finalize('好', 'streaming', USAGE)
    }
    await idOf('call-a')
    // This event ends the span of `call-a`, so it has to stand between the two answers; without it
    // both would fall to the first call.
    await run.prepare('call-b')
    await idOf('call-b')
    const { items: events } = await run.runStore.readEvents({ scope: RUN, limit: 2_000 })
    expect([...assistantProviderItemIdsForModelCallV1(events, 'call-a')]).toEqual(['answer-call-a'])
    expect([...assistantProviderItemIdsForModelCallV1(events, 'call-b')]).toEqual(['answer-call-b'])
  })

  it('are found again under ids of earlier versions, unless they leave a choice', async () => {
    const run = await openRun()
    // Leaves an open reasoning item under an id of the test's choosing, which the consumer can
    // find only by its other facts.
    const start = async (itemId: string) => {
      const { cursor: expected } = (await run.runStore.getRun({ scope: RUN }))!
      const facts = { itemId, kind: 'reasoning', source: 'provider-reasoning-summary', startedAt: 1_600 } as const
      const item = { schema: 'assistant-realtime-item-start-v1', scope: RUN, ...facts } as const
      await run.runStore.startItem({ expected, goalRevision: 1, item })
    }
    const entries = durable(think('先看'), say('好'), END)
    await start('earlier')
    await follow(run, entries, { projected: 0 })
    expect((await run.readItems()).map(({ itemId, content }) => [itemId, content])).toEqual([
      ['earlier', '先看'],
      ['answer', '好'],
    ])
    // Overwrites the fields of the same object. `start` reads `run` when it is called, so it now
    // writes to the new store.
    Object.assign(run, await openRun())
    await start('one')
    await start('two')
    await expect(follow(run, entries, { projected: 0 })).rejects.toThrow('ambiguous legacy reasoning items')
  })

  it('hold a stored question against another answer', async () => {
    const run = await openRun()
    const asked = await consumerOf(run).finalize(QUESTION, 'streaming', USAGE)
    const onRecoveryInvalid = (message: string) => {
      throw new Error(`recovery: ${message}`)
    }
    // A new consumer on the same run, as after a restart. The prefix in its message shows that the
    // refusal came through the recovery callback and not through `onInvalid`.
    const recover = (output: string) =>
      consumerOf(run, { recoverProviderProjection: true, onRecoveryInvalid }).finalize(output, 'streaming', USAGE)
    expect(await recover(QUESTION)).toEqual(asked)
    await expect(recover(QUESTION.replace('北海', '南海'))).rejects.toThrow('recovery: durable clarification conflicts')
  })

  it('have names that stored runs are found by', () => {
    const identity = { scope: RUN, modelCallRef: 'call-a', source: 'provider-reasoning-summary' } as const
    const id = createAssistantProviderReasoningItemIdV1(identity)
    expect(id).toMatchInlineSnapshot(`"reasoning-item-f243e661b83d0cd216c67c3ae6fbed3c"`)
    // Leaving the generation out means 1, so ids made without one stay valid.
    expect(createAssistantProviderReasoningItemIdV1({ ...identity, generation: 1 })).toBe(id)
    for (const generation of [0, 1.5, 10_001]) {
      const wrong = () => createAssistantProviderReasoningItemIdV1({ ...identity, generation })
      expect(wrong).toThrow('ASSISTANT_PROVIDER_ITEM_IDENTITY_INVALID: generation is invalid')
    }
  })
})
