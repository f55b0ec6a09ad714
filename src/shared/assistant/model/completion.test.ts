/*
 * Checks that a finished turn is accepted only when identity, digest, message and calls agree with
 * what was expected, and that the next turn's input only adds to the conversation. One valid
 * completion is the base, and a case changes one value or one expectation. The two refusal tables
 * share one error message and differ in what hasRefusedCalls says of the error.
 */
import { expect, it } from 'vitest'
import { orNull } from '#shared/kit/records.ts'
import type { CompletionExpectation } from './codec-types.ts'
import { hasRefusedCalls, v1Completion } from './completion.ts'
import { v1Digests } from './digests.ts'
import { changed, sampleInput, SOON, TOOL } from './testing.ts'
import type { CompletedTurn, TurnInput } from './wire-records.ts'

const { acceptCompletedTurn, assertAppendOnlyHistory } = v1Completion

const calls = [
  { id: 'c1', name: 'look', argumentsText: '{"at":1}' },
  { id: 'c2', name: 'look', argumentsText: '{}' },
]
const completion = {
  message: { role: 'assistant', content: 'Done', reasoning: { mode: 'summary', text: 'Hm' }, toolCalls: calls },
  finishReason: 'tool_calls',
} as const

/**
 * The digest is computed after the change, so a changed completion still carries a matching
 * digest. A refusal then comes from the rule under test and not from the digest check.
 */
function resultWith(path = 'finishReason', value: unknown = 'tool_calls'): CompletedTurn {
  const changedCompletion = changed(completion, path, value) as CompletedTurn['completion']
  const identity = { taskId: 'task-1', turnId: 'turn-1', completion: changedCompletion }
  const completionDigest = v1Digests.completionDigest(identity)
  const state = { state: 'completed', terminalSequence: 4, completionDigest, expiresAt: SOON } as const
  return { ok: true, protocol: 'model-turn-v1', ...identity, ...state }
}

/**
 * The defaults sit right at the limits: two calls against maxToolCalls 2, and {"at":1} is 8 bytes
 * against maxArgumentsBytes 8. Lowering either by one is enough for a refusal.
 */
const accept = (result: CompletedTurn, change: Partial<CompletionExpectation> = {}) =>
  acceptCompletedTurn(result, {
    taskId: 'task-1',
    turnId: 'turn-1',
    terminalSequence: 4,
    expectedDigest: result.completionDigest,
    declarations: [TOOL],
    reasoningMode: 'summary',
    maxResultBytes: 10_000,
    maxToolCalls: 2,
    maxArgumentsBytes: 8,
    validateArguments: () => true,
    ...change,
  })

it('accepts a turn with its calls and their arguments, in their order', () => {
  expect(accept(resultWith()).toolCalls).toEqual([
    { id: 'c1', name: 'look', args: { at: 1 } },
    { id: 'c2', name: 'look', args: {} },
  ])
})

// Faults of the answer as a whole. In the digest case another completion is put under the first
// one's digest, which still equals expectedDigest, so only recomputing it can tell. The size case
// relies on plain ASCII, where string length equals byte length.
it.each<[string, CompletedTurn, Partial<CompletionExpectation>]>([
  ['a stop with calls', resultWith('finishReason', 'stop'), {}],
  ['calls that are not there', resultWith('message.toolCalls', []), {}],
  ['an answer that was cut', resultWith('finishReason', 'length'), {}],
  ['thoughts where the model has none', resultWith(), { reasoningMode: 'none' }],
  ['thoughts of the wrong kind', resultWith(), { reasoningMode: 'native' }],
  [
    'an answer whose digest is of another',
    { ...resultWith(), completion: resultWith('message.content', 'x').completion },
    {},
  ],
  ['another turn', resultWith(), { turnId: 'turn-2' }],
  ['one byte too much', resultWith(), { maxResultBytes: JSON.stringify(resultWith()).length - 1 }],
])('refuses %s', (_, result, change) => {
  // Caught and returned, because two checks need the same error. If nothing is thrown, failure is
  // undefined and the first check fails.
  const failure = (() => {
    try {
      accept(result, change)
    } catch (error) {
      return error
    }
  })()
  expect(failure).toMatchObject({ message: 'MODEL_TURN_COMPLETION_UNCONFIRMED' })
  expect(hasRefusedCalls(failure)).toBe(false)
})

// The message and its finish reason are in order here; the fault lies in a call or in what was
// allowed for calls. The validator that returns 'yes' shows that a truthy value is not enough.
it.each<[string, CompletedTurn, Partial<CompletionExpectation>]>([
  ['an invented tool', resultWith('message.toolCalls.1.name', 'fly'), {}],
  ['a call id that comes twice', resultWith('message.toolCalls.1.id', 'c1'), {}],
  ['arguments that are a list', resultWith('message.toolCalls.1.argumentsText', '[]'), {}],
  ['arguments that are no JSON', resultWith('message.toolCalls.1.argumentsText', '{'), {}],
  ['arguments that are too long', resultWith(), { maxArgumentsBytes: 7 }],
  ['arguments of the wrong shape', resultWith(), { validateArguments: () => 'yes' }],
  ['too many calls', resultWith(), { maxToolCalls: 1 }],
])('says of %s that the answer is the turn’s own and only its calls cannot be used', (_, result, change) => {
  expect(() => accept(result, change)).toThrow(
    expect.toSatisfy(
      (failure: Error) => failure.message === 'MODEL_TURN_COMPLETION_UNCONFIRMED' && hasRefusedCalls(failure),
    ),
  )
})

it('lets a turn only append to the conversation, with the result of every call in its order', () => {
  const previous = sampleInput(1)
  const result = resultWith()
  const answer = (toolCallId: string) => ({
    role: 'tool' as const,
    sourceTurnId: 'turn-1',
    toolCallId,
    outcome: 'succeeded' as const,
    resultText: '',
    mediaAssetIds: [],
    receipt: { id: 'r1', sha256: 'a'.repeat(64) },
  })
  // The sample holds one message, so the answer is at index 1 and the result of c1 at index 2. The
  // paths in the refused list rely on that.
  const earlier = [...previous.input.messages, result.completion.message]
  const user = { role: 'user' as const, content: [{ type: 'text' as const, text: 'And?' }] }
  const next: TurnInput = {
    ...previous,
    clientTurnId: 'client-turn-2',
    turnIndex: 2,
    previousTurnId: 'turn-1',
    input: { ...previous.input, messages: [...earlier, answer('c1'), answer('c2'), user] },
  }
  expect(assertAppendOnlyHistory(previous, result, next)).toBe(true)
  const refused: [string, unknown][] = [
    ['input.messages.0.content.0.text', 'hello'],
    ['input.messages.1.reasoning', null],
    ['input.messages', [...earlier, answer('c2'), answer('c1')]],
    ['input.messages', [...earlier, answer('c1')]],
    ['input.messages.2.receipt', null],
    ['turnIndex', 3],
    ['clientTurnId', 'client-turn-1'],
    ['previousTurnId', 'turn-0'],
  ]
  // A refusal becomes null and is filtered out, so what stays are the changes that wrongly got
  // through, and a failing test prints them.
  const accepted = refused.filter(([path, value]) => {
    const rewritten = changed(next, path, value) as TurnInput
    return orNull(() => assertAppendOnlyHistory(previous, result, rewritten))
  })
  expect(accepted).toEqual([])
})
