import { once } from 'node:events'
import type { TurnMessage } from '#shared/assistant/model/wire-records.ts'
import {
  FIXED_CANCELS,
  FIXED_ERRORS,
  type ProviderStreamFailureCode,
} from '#shared/assistant/provider/stream-failures.ts'
import {
  PROVIDER_STREAM_V1_LIMITS as LIMITS,
  type ProviderStreamEventType,
  type ProviderStreamPayloads,
} from '#shared/assistant/provider/stream-types.ts'
import { canonical } from '#shared/kit/plain-json.ts'
import { defer } from '#shared/kit/waiting.ts'
import { tokensIn } from '../media/texts.ts'
import { createAnswer } from '../model-turns/collected-answer.ts'
import type { AnswerPiece, ModelDriver, TurnQuestion } from '../model-turns/driver.ts'
import { pieces } from '../model-turns/scripted-driver.ts'

// A run as the model takes it: turn after turn, for as long as it calls tools. Each turn is told all that went before.

/** An event without its place in the stream. */
export type Told = {
  [Type in ProviderStreamEventType]: { readonly type: Type; readonly payload: ProviderStreamPayloads[Type] }
}[ProviderStreamEventType]

type SpokenPiece = Exclude<AnswerPiece, { readonly type: 'broken' }>

export interface Usage {
  readonly inputTokens: number
  readonly outputTokens: number
}

/** A character has at most four bytes. */
const MAX_DELTA_CHARACTERS = LIMITS.publicDeltaBytes / 4

export const failure = (code: ProviderStreamFailureCode): Told => ({ type: 'error', payload: FIXED_ERRORS.get(code)! })
export const CANCELLED: Told = { type: 'cancel', payload: FIXED_CANCELS.get('CLIENT_CANCELLED')! }
export const FAILED = failure('PROVIDER_STREAM_SERVICE_UNAVAILABLE')
export const completed = (finishReason: 'stop' | 'length', usage: Usage): Told => ({
  type: 'terminal',
  payload: { finishReason, ...usage },
})

export interface Course {
  /** Ends with the event that ends the run. */
  readonly events: () => AsyncIterable<Told>
  readonly usage: () => Usage
  /** Undefined unless the run waits for the result of this call. */
  readonly roundOf: (toolCallId: string) => number | undefined
  /** All that the model would be told next, with this result. */
  readonly questionWith: (toolCallId: string, resultText: string) => TurnQuestion
  readonly takeResult: (toolCallId: string, resultText: string) => void
}

const resultOf = (toolCallId: string, resultText: string): TurnMessage => ({
  role: 'tool',
  sourceTurnId: null,
  toolCallId,
  outcome: 'succeeded',
  resultText,
  mediaAssetIds: [],
  receipt: null,
})

/** The signal's reason is the event that then ends the run. */
export function createCourse(runId: string, start: TurnQuestion, driver: ModelDriver, signal: AbortSignal): Course {
  const { tools } = start
  const messages = [...start.messages]
  const stopped = once(signal, 'abort')
  /** The calls without a result, and their round. */
  const awaited = new Map<string, number>()
  let answered = defer()
  let usage: Usage = { inputTokens: 0, outputTokens: 0 }

  function* eventsOf(piece: SpokenPiece, round: number, toolCallId: string | undefined): Generator<Told> {
    if (piece.type === 'call') {
      yield { type: 'tool', payload: { phase: 'call_start', round, toolCallId: toolCallId!, name: piece.name } }
      return
    }
    for (const text of pieces(MAX_DELTA_CHARACTERS, piece.text)) {
      if (piece.type === 'thought') yield { type: 'reasoning_delta', payload: { mode: 'summary', text } }
      else if (piece.type === 'answer') yield { type: 'answer_delta', payload: { text } }
      else yield { type: 'tool', payload: { phase: 'arguments_delta', round, toolCallId: toolCallId!, text } }
    }
  }

  async function* events(): AsyncGenerator<Told> {
    for (let round = 1; !signal.aborted; round += 1) {
      const answer = createAnswer(`${runId}-${round}`)
      const question = { tools, messages: [...messages] }
      const inputTokens = usage.inputTokens + tokensIn(canonical(question))
      let broken: 'failed' | 'incomplete' | undefined
      for await (const piece of driver(question, signal)) {
        answer.add(piece)
        if (piece.type === 'broken') broken = piece.state
        else yield* eventsOf(piece, round, answer.message().toolCalls.at(-1)?.id)
      }
      const message = answer.message()
      usage = { inputTokens, outputTokens: usage.outputTokens + tokensIn(canonical(message)) }
      if (signal.aborted) break
      if (broken || message.toolCalls.length === 0) {
        yield broken === 'failed' ? FAILED : completed(broken ? 'length' : 'stop', usage)
        return
      }
      messages.push(message)
      answered = defer()
      for (const { id } of message.toolCalls) awaited.set(id, round)
      for (const { id, name, argumentsText } of message.toolCalls) {
        const payload = { phase: 'call_ready', round, toolCallId: id, name, arguments: argumentsText } as const
        yield { type: 'tool', payload }
      }
      await Promise.race([answered.promise, stopped])
    }
    yield signal.reason as Told
  }

  return Object.freeze<Course>({
    events,
    usage: () => usage,
    roundOf: (toolCallId) => awaited.get(toolCallId),
    questionWith: (toolCallId, resultText) => ({ tools, messages: [...messages, resultOf(toolCallId, resultText)] }),
    takeResult(toolCallId, resultText) {
      messages.push(resultOf(toolCallId, resultText))
      awaited.delete(toolCallId)
      if (awaited.size === 0) answered.resolve()
    },
  })
}

/** For the results of a last round of calls, and for the end. */
const KEPT_EVENTS = 100

/** Whether one more event of the answer may follow. */
export function createStreamRoom() {
  const used = { reasoning_delta: 0, answer_delta: 0, tool: 0 }
  return function hasRoomFor({ type }: Told, sequence: number, bytes: number): boolean {
    if (type in used) used[type as keyof typeof used] += bytes
    return (
      sequence <= LIMITS.eventsPerRun - KEPT_EVENTS &&
      used.reasoning_delta <= LIMITS.reasoningBytesPerTurn &&
      used.answer_delta <= LIMITS.answerBytesPerTurn &&
      used.reasoning_delta + used.answer_delta + used.tool <= LIMITS.publicReplayBytes - LIMITS.publicSseEventBytes
    )
  }
}
