/*
 * Confirms a finished model turn against what the caller expected of it, and confirms that the
 * next turn's input continues the same conversation. acceptCompletedTurn freezes the value, bounds
 * its size, matches its fields, recomputes its digest and then parses the tool calls. A fault in
 * the calls alone adds a cause to the usual refusal, which hasRefusedCalls reads.
 * assertAppendOnlyHistory takes a completed result together with the inputs before and after it.
 */
import { utf8Length } from '#primitives'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { argumentsObject, canonical, freeze } from '#shared/kit/plain-json.ts'
import type { CompletionExpectation } from './codec-types.ts'
import { v1Digests } from './digests.ts'
import { createShape } from './shape.ts'
import type {
  AcceptedCall,
  AcceptedTurn,
  AssistantMessage,
  CompletedTurn,
  ModelToolCall,
  ToolDeclaration,
  ToolMessage,
  TurnInput,
  TurnProtocol,
} from './wire-records.ts'

// A turn's answer is accepted as a whole or not at all: its identity, its digest, its message and all its tool calls.
// Streamed pieces never come here, and nothing runs here.

const UNCONFIRMED = 'MODEL_TURN_COMPLETION_UNCONFIRMED'
const CALLS_REFUSED = 'MODEL_TURN_CALLS_REFUSED'

export interface CompletionCodecOptions {
  readonly protocol: TurnProtocol
  readonly inputProtocol: string
  readonly completionDigest: (result: Pick<CompletedTurn, 'taskId' | 'turnId' | 'completion'>) => string
}

const { assert, each, fail, hex, id, integer, is, object, orNull, positive, record, text } = createShape(UNCONFIRMED)

/** The answer is the turn's own, and only the tool calls in it cannot be used. */
export const hasRefusedCalls = (failure: unknown): boolean =>
  failure instanceof Error && errorCode(failure.cause) === CALLS_REFUSED

/** Runs a check of the calls; each refusal of its own says that only they are at fault. */
function refusingCalls<Value>(check: () => Value): Value {
  try {
    return check()
  } catch (failure) {
    // An error with another code, such as one that validateArguments throws itself, passes through
    // unchanged.
    if (errorCode(failure) !== UNCONFIRMED) throw failure
    // Message and code stay those of the other refusals, so a caller that matches on them sees no
    // difference; the cause alone sets this case apart.
    throw Object.assign(new Error(UNCONFIRMED, { cause: codedError(CALLS_REFUSED) }), { code: UNCONFIRMED })
  }
}

/**
 * Turns whatever the work throws into this module's own refusal, so the code of a parser's error
 * does not reach the caller.
 */
function attempt<Value>(work: () => Value): Value {
  try {
    return work()
  } catch {
    return fail()
  }
}

/**
 * Distinct names mean that the first declaration acceptCalls finds for a name is also the only
 * one.
 */
const declarations = each(record<ToolDeclaration>({ name: id, description: text, inputSchema: object }), {
  distinct: 'name',
})

const expectationFields = record<CompletionExpectation>({
  taskId: id,
  turnId: id,
  terminalSequence: positive,
  expectedDigest: hex,
  // Left open here; acceptCompletedTurn checks the list itself, outside refusingCalls, so that a
  // bad declaration is not blamed on the calls.
  declarations: () => undefined,
  reasoningMode: is('native', 'summary', 'none'),
  maxResultBytes: positive,
  maxToolCalls: positive,
  maxArgumentsBytes: positive,
  validateArguments: (value) => assert(typeof value === 'function'),
})

const toolCall = record<ModelToolCall>({ id, name: id, argumentsText: text })

/**
 * The elements of toolCalls are not looked at here. acceptCalls does that inside refusingCalls, so
 * a bad call is reported as a fault of the calls and not of the message.
 */
const messageFields = record<AssistantMessage>({
  role: is('assistant'),
  content: text,
  reasoning: orNull(record({ mode: is('native', 'summary'), text })),
  toolCalls: each(() => undefined),
})

const toolMessageFields = record<ToolMessage>({
  role: is('tool'),
  sourceTurnId: id,
  toolCallId: id,
  outcome: is('succeeded', 'rejected_no_effect', 'unknown'),
  resultText: text,
  mediaAssetIds: each(() => undefined),
  receipt: record({ id, sha256: hex }),
})

function acceptCalls(calls: readonly ModelToolCall[], expectation: CompletionExpectation): readonly AcceptedCall[] {
  const { declarations: declared, maxToolCalls, maxArgumentsBytes, validateArguments } = expectation
  // Ids must be distinct because the results in the next turn's history are matched to calls by
  // id.
  each(toolCall, { max: maxToolCalls, distinct: 'id' })(calls)
  return calls.map(({ id: callId, name, argumentsText }) => {
    const declaration = declared.find((tool) => tool.name === name) ?? fail()
    // Only the parsing is wrapped. The validator runs outside attempt, so an error of its own is
    // not masked as a refusal.
    const args = attempt(() => argumentsObject(argumentsText, maxArgumentsBytes))
    assert(validateArguments(declaration, args) === true)
    return { id: callId, name, args }
  })
}

export function createCompletionCodec({ protocol, inputProtocol, completionDigest }: CompletionCodecOptions) {
  function acceptCompletedTurn(value: unknown, given: CompletionExpectation): AcceptedTurn {
    const expectation = expectationFields(given)
    const frozen = attempt(() => freeze(value))
    // The limit counts UTF-8 bytes of the canonical text, not characters, and applies before the
    // fields are matched.
    integer(0, expectation.maxResultBytes)(utf8Length(canonical(frozen)))
    const result = record<CompletedTurn>({
      ok: is(true),
      protocol: is(protocol),
      taskId: is(expectation.taskId),
      turnId: is(expectation.turnId),
      state: is('completed'),
      terminalSequence: is(expectation.terminalSequence),
      completionDigest: is(expectation.expectedDigest),
      completion: record({ message: messageFields, finishReason: is('stop', 'tool_calls') }),
      expiresAt: (time) => assert(typeof time === 'string' && Number.isFinite(Date.parse(time))),
    })(frozen)
    const { message, finishReason } = result.completion
    // The > binds tighter than ===, so two booleans must agree: 'stop' with two calls compares
    // false with true and is refused, and so is 'tool_calls' with an empty list.
    assert((finishReason === 'tool_calls') === message.toolCalls.length > 0)
    // A message can only say native or summary, so an expected mode of none leaves null as the one
    // accepted value.
    assert(message.reasoning === null || message.reasoning.mode === expectation.reasoningMode)
    // The digest field was already compared as a string; this computes it anew from the content,
    // so the right digest over another completion is refused.
    assert(completionDigest(result) === expectation.expectedDigest)
    declarations(expectation.declarations)
    // Comes last, so that a refusal marked as one of the calls also means that identity, digest
    // and message have passed.
    const toolCalls = refusingCalls(() => acceptCalls(message.toolCalls, expectation))
    return freeze({ result, toolCalls })
  }

  function assertAppendOnlyHistory(previous: TurnInput, result: CompletedTurn, next: TurnInput): true {
    const { message } = result.completion
    assert(previous.protocol === inputProtocol && next.protocol === inputProtocol)
    assert(next.appId === previous.appId && next.taskId === previous.taskId && next.modelId === previous.modelId)
    assert(next.clientTurnId !== previous.clientTurnId && next.turnIndex === previous.turnIndex + 1)
    assert(next.previousTurnId === result.turnId && result.taskId === previous.taskId && result.state === 'completed')

    // The next input must begin with everything the last turn was given, followed by the answer it
    // produced.
    const kept = [...previous.input.messages, message]
    const messages = next.input.messages
    assert(messages.length >= kept.length)
    for (const [index, earlier] of kept.entries()) assert(canonical(messages[index]) === canonical(earlier))

    // Messages of other roles may follow the answer too, such as the user's next question; only
    // tool messages are counted and paired.
    const answers = messages.slice(kept.length).filter((item) => item.role === 'tool')
    // Equal counts let the loop pair by index without running past the calls: c1, c2 must be
    // answered as c1, c2, and the order c2, c1 is refused.
    assert(answers.length === message.toolCalls.length)
    for (const [index, answer] of answers.entries()) {
      const { sourceTurnId, toolCallId } = toolMessageFields(answer)
      assert(sourceTurnId === result.turnId && toolCallId === message.toolCalls[index]!.id)
    }
    return true
  }

  return Object.freeze({ acceptCompletedTurn, assertAppendOnlyHistory })
}

export const v1Completion = createCompletionCodec({
  protocol: 'model-turn-v1',
  inputProtocol: 'model-turn-input-v1',
  completionDigest: v1Digests.completionDigest,
})
