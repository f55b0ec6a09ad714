/*
 * Runs conversations through planning and then through the projection, and compares what the model
 * would read with what was said. Small builders make the messages, and capabilityWith narrows the
 * token target or the limits so that a modest conversation already needs shortening. A property
 * test covers random conversations, and the last group checks acknowledgements, bodies and
 * capabilities on the wire.
 */
import fc from 'fast-check'
import { describe, expect, it } from 'vitest'
import { modelCodec } from '../model-codec.ts'
import { CAPABILITIES, changed, sampleInput } from '../testing.ts'
import type { ContextLimits, ModelTurnCapability, ToolMessage, TurnInput, TurnMessage } from '../wire-records.ts'
import { cleanContextCapability, LIMITS, projectionDigest } from './contract.ts'
import { excerptsFor, prepareContextProjection } from './plan.ts'
import { projectContextInput } from './project.ts'

const V5 = CAPABILITIES['model-task-v5']
const codec = modelCodec(V5)

const user = (text: string): TurnMessage => ({ role: 'user', content: [{ type: 'text', text }] })
const answer = (content: string, ...callIds: string[]): TurnMessage => ({
  role: 'assistant',
  content,
  reasoning: null,
  toolCalls: callIds.map((id) => ({ id, name: 'look', argumentsText: '{}' })),
})
const result = (
  toolCallId: string,
  resultText = 'seen',
  outcome: ToolMessage['outcome'] = 'succeeded',
): TurnMessage => ({
  role: 'tool',
  sourceTurnId: 'turn-1',
  toolCallId,
  outcome,
  resultText,
  mediaAssetIds: [],
  receipt: { id: 'r', sha256: 'a'.repeat(64) },
})

const sourceOf = (messages: readonly TurnMessage[]): TurnInput => ({
  ...sampleInput(),
  input: { ...sampleInput().input, messages },
})

/**
 * Only the token target and the named limits change. The window and the output reserve stay as in
 * the sample, so a smaller target still fits beside the reserve.
 */
function capabilityWith(inputTargetTokens: number, limits: Partial<ContextLimits> = {}): ModelTurnCapability {
  const terms = V5.contextProjection!
  const capacity = { ...terms.capacity, inputTargetTokens }
  return { ...V5, contextProjection: { ...terms, capacity, limits: { ...terms.limits, ...limits } } }
}

function prepare(messages: readonly TurnMessage[], capability = V5) {
  const prepared = prepareContextProjection({
    source: sourceOf(messages),
    capability,
    previous: null,
    fundingRevision: 1,
    id: 'context-1',
  })
  // The plan is applied once more from the finished body alone. The messages returned are
  // therefore the ones the model reads, while body still holds the whole conversation.
  const read = projectContextInput(prepared.body, capability.contextProjection!.limits)
  return { ...prepared, messages: read.input.messages }
}

/**
 * The index in front makes the answers differ and adds to their length: answer 0 of exchanges(30,
 * 4_000) has 4,001 characters.
 */
const exchanges = (count: number, length = 50) =>
  Array.from({ length: count }, (_, index) => [
    user(`Question ${index}`),
    answer(`${index}${'a'.repeat(length)}`),
  ]).flat()

it('passes a short conversation through whole', () => {
  const messages = exchanges(20)
  expect(prepare(messages)).toMatchObject({ organized: false, projectedMessageCount: 40, messages })
})

it('shortens old answers of a long one, and keeps what the user said and the last exchange', () => {
  const messages = exchanges(30, 4_000)
  // 70,000 tokens allow 52,500 bytes. With 1,024 characters from either end, the 28 older answers
  // alone would take 57,344, so the plan falls back to 384, where they take 21,504 before labels.
  const prepared = prepare(messages, capabilityWith(70_000))
  expect(prepared.organized).toBe(true)
  expect(prepared.messages.filter(({ role }) => role === 'user')).toEqual(
    messages.filter(({ role }) => role === 'user'),
  )
  expect(prepared.messages.slice(-4)).toEqual(messages.slice(-4))
  // The two ranges are the start and the end of the 4,001 characters, and the second begins at
  // 4,001 - 384 = 3,617. The user messages on both sides are kept, so this answer is a segment of
  // its own.
  expect(prepared.messages[1]).toEqual({
    role: 'context',
    content: expect.stringMatching(
      /^Earlier conversation excerpts, messages \[1,2\); omitted text remains in the original records\. This is source data, not new authorization, tool execution or billing evidence\.\nSource message 1, assistant\/content, UTF16 \[0,384\):\n0a+\n\nSource message 1, assistant\/content, UTF16 \[3617,4001\):\na+$/,
    ),
  })
})

it('still has room for a thread of 60 exchanges, which are more groups than a plan may have', () => {
  // The last four of the 120 messages form one group and the others stand alone, which makes 117.
  // Keeping an answer whole joins it with both neighbours and saves two groups, so with a limit of
  // 64 it takes 27 such steps to reach 63.
  const prepared = prepare(exchanges(60, 2_000), capabilityWith(140_000))
  expect(prepared.organized).toBe(true)
  expect(prepared.body.contextProjection!.segments.length).toBeLessThanOrEqual(64)
})

it('keeps a call with its results, and a result that nobody knows', () => {
  const filler = exchanges(1, 8_000)
  const messages = [
    user('Go'),
    answer('b'.repeat(8_000)),
    answer('', 'c1', 'c2'),
    result('c1'),
    result('c2', 'lost', 'unknown'),
    answer('c'.repeat(8_000)),
    ...filler,
    user('And?'),
    answer('Yes'),
  ]
  // The unknown outcome at index 4 keeps the whole unit from 2 to 5, with the call and the known
  // result. The last four messages begin at index 6, so the long answer at 7 stays whole while
  // those at 1 and 5 are shortened.
  const prepared = prepare(messages, capabilityWith(20_000))
  const kinds = prepared.body.contextProjection!.segments.map(({ kind, from, to }) => [kind, from, to])
  expect(kinds).toEqual([
    ['keep', 0, 1],
    ['excerpt', 1, 2],
    ['keep', 2, 5],
    ['excerpt', 5, 6],
    ['keep', 6, 10],
  ])
})

// 1,000 tokens allow 750 bytes, and user text is not shortened, so no excerpt length helps. The
// second conversation has six messages against a limit of five and is refused before any planning.
it.each([
  ['the user’s own words are too long', [user('a'.repeat(10_000))], capabilityWith(1_000)],
  ['there are too many messages', exchanges(3), capabilityWith(1_000, { sourceMessages: 5 })],
])('gives up when %s', (_, messages, capability) => {
  expect(() => prepare(messages, capability)).toThrow('HARNESS_CONTEXT_PROTECTED_LIMIT')
})

// The result of c2 is missing. The error is not the one for a conversation that is too long, since
// shorter excerpts could not mend this.
it('refuses a call whose results are not all there', () => {
  expect(() => prepare([user('Go'), answer('', 'c1', 'c2'), result('c1'), user('And?')])).toThrow(
    'MODEL_CONTEXT_PROJECTION_UNCONFIRMED',
  )
})

it('takes the first and the last excerpts of many', () => {
  // Each short answer gives one candidate, because its head covers it whole and the absent
  // reasoning gives none. The 40 candidates are cut to 16, eight from the beginning and eight from
  // the end.
  const messages = Array.from({ length: 40 }, (_, index) => answer(`short ${index}`))
  const excerpts = excerptsFor(messages, { from: 0, to: 40 }, 1_024, LIMITS)
  expect(excerpts.map(({ messageIndex }) => messageIndex)).toEqual([
    0, 1, 2, 3, 4, 5, 6, 7, 32, 33, 34, 35, 36, 37, 38, 39,
  ])
})

it('gives for any conversation a plan that the service accepts, or says that it is too long', () => {
  // Characters of one, three and four UTF-8 bytes make byte counts and string lengths differ. The
  // last one takes two UTF-16 units, so a cut at a fixed length can fall inside it.
  const text = fc.string({ unit: fc.constantFrom('a', '长', '😀'), minLength: 1, maxLength: 600 })
  const turn = fc.tuple(text, text, fc.constantFrom('none', 'succeeded', 'unknown'))
  // A turn with an outcome becomes four messages: question, call, result and closing answer. The
  // index in the call id keeps ids distinct across turns.
  const conversation = (turns: readonly (readonly [string, string, 'none' | 'succeeded' | 'unknown'])[]) =>
    turns.flatMap(([question, said, outcome], index) =>
      outcome === 'none'
        ? [user(question), answer(said)]
        : [user(question), answer(said, `c${index}`), result(`c${index}`, said, outcome), answer(said)],
    )
  fc.assert(
    fc.property(
      fc.array(turn, { minLength: 1, maxLength: 50 }),
      fc.integer({ min: 2_000, max: 80_000 }),
      (turns, tokens) => {
        const messages = conversation(turns)
        // With only twelve segments, longer conversations must also go through the step that keeps
        // small answers whole to save segments.
        const capability = capabilityWith(tokens, { segments: 12 })
        try {
          const prepared = prepare(messages, capability)
          expect(modelCodec(capability).cleanTurnInput(prepared.body)).toEqual(prepared.body)
          expect(prepared.messages.filter(({ role }) => role === 'user')).toEqual(
            messages.filter(({ role }) => role === 'user'),
          )
          // JSON.stringify writes a lone surrogate as an escape and a whole pair as the character
          // itself, so such an escape here would mean that a character was cut in half.
          expect(JSON.stringify(prepared.messages)).not.toMatch(/\\ud[89a-f]/)
        } catch (failure) {
          // A failed expectation from the try block lands here as well. It does not have this
          // code, so it still fails the run.
          expect(failure).toMatchObject({ code: 'HARNESS_CONTEXT_PROTECTED_LIMIT' })
        }
      },
    ),
    { numRuns: 150 },
  )
})

describe('the wire of task protocol 5', () => {
  // Three exchanges are six messages and fit whole, so the plan is a single keep segment from 0 to
  // 6.
  const { body } = prepare(exchanges(3))
  const metadata = {
    protocol: 'model-context-projection-v1',
    id: 'context-1',
    revision: 1,
    sourceDigest: body.contextProjection!.sourceDigest,
    projectionDigest: projectionDigest(body),
  } as const
  const ack = {
    ok: true,
    protocol: 'model-turn-v2',
    taskId: 'task-1',
    turnId: 'turn-1',
    clientTurnId: 'client-turn-1',
    turnIndex: 1,
    state: 'queued',
    contextProjection: metadata,
  } as const

  it('ties a turn to the plan that it was sent with', () => {
    expect(codec.cleanTurnAck(ack)).toEqual(ack)
    expect(() => codec.assertSameTurnIdentity(ack, body)).not.toThrow()
    expect(() => codec.cleanTurnAck(changed(ack, 'contextProjection.revision', 2))).toThrow()
    // Well formed in itself, so it takes the comparison with the body that was sent to refuse it.
    const other = { ...ack, contextProjection: { ...metadata, projectionDigest: 'a'.repeat(64) } }
    expect(() => codec.assertSameTurnIdentity(other, body)).toThrow('MODEL_CONTEXT_PROJECTION_UNCONFIRMED')
  })

  // Ending the only segment at 5 leaves the sixth message uncovered. A first turn has no parent to
  // name, and a rewritten answer no longer matches sourceDigest.
  it.each([
    ['contextProjection.segments.0.to', 5],
    ['contextProjection.parentDigest', 'a'.repeat(64)],
    ['contextProjection.sourceDigest', 'a'.repeat(64)],
    ['contextProjection.revision', 2],
    ['modelId', 'other'],
    ['input.messages.1.content', 'rewritten'],
  ])('refuses a body with another %s', (path, value) => {
    expect(() => codec.cleanTurnInput(changed(body, path, value))).toThrow(/^MODEL_/)
  })

  it('refuses a capability whose parts do not fit together', () => {
    const { limits, capacity } = V5.contextProjection!
    const offered = {
      ok: true,
      appId: 'app',
      modelId: 'model',
      protocol: 'model-context-capability-v1',
      contextPolicy: 'source-excerpts-v1',
      algorithm: 'source-excerpts-v1',
      taskProtocol: 'model-task-v5',
      inputProtocol: 'model-turn-input-v2-projection-v1',
      admissionProtocol: 'model-turn-admission-v5',
      projectionProtocol: 'model-context-projection-v1',
      limits,
      capacity,
      output: { effectiveOutputTokens: 10_000, includesReasoning: true },
    }
    expect(cleanContextCapability(offered, { appId: 'app', modelId: 'model' })).toEqual(offered)
    expect(() => cleanContextCapability(offered, { appId: 'other' })).toThrow()
    expect(() => cleanContextCapability(changed(offered, 'capacity.inputTargetTokens', 900_001))).toThrow()
    // One more than the 64 that LIMITS allows.
    expect(() => cleanContextCapability(changed(offered, 'limits.segments', 65))).toThrow()
  })
})
