import { setTimeout as delay } from 'node:timers/promises'
import { exactRecord, list, oneOf, optional, plainRecord, safeInteger, text } from '#shared/kit/records.ts'
import { asText, isRecord } from '#shared/kit/values.ts'
import type { TurnMessage } from '#shared/assistant/model/wire-records.ts'
import { invalidRequest as fail } from '../http/route.ts'
import type { AnswerPiece, ModelDriver } from './driver.ts'

// Answers that a test has prepared, one for each turn. Where none is left, another driver answers.

export interface ScriptedCall {
  readonly name: string
  /** A text is sent as it is, also when it is no JSON. `{ $result: TOOL, path: "a.0.b" }` is that tool's last answer. */
  readonly arguments: unknown
}

export interface ScriptedTurn {
  readonly thought?: string
  readonly answer?: string
  readonly calls?: readonly ScriptedCall[]
  /** Everything comes in one piece when absent. */
  readonly pieceLength?: number
  readonly pauseMs?: number
  /** Breaks off after what was said. */
  readonly broken?: 'failed' | 'incomplete'
  /** Goes on that long after it was told to stop. */
  readonly stopDelayMs?: number
}

export interface Script {
  readonly add: (turns: readonly ScriptedTurn[]) => void
  readonly clear: () => void
  /** `otherwise` answers the turns for which nothing is prepared. */
  readonly or: (otherwise: ModelDriver) => ModelDriver
}

const anyText = (value: unknown) => text(value, { allowEmpty: true }, fail)
const milliseconds = (value: unknown) => safeInteger(value, { min: 0, max: 600_000 }, fail)

export function readScriptedTurn(value: unknown): ScriptedTurn {
  const keys = ['thought', 'answer', 'calls', 'pieceLength', 'pauseMs', 'broken', 'stopDelayMs'] as const
  const record = exactRecord(value, [], fail, keys)
  return {
    thought: optional(record.thought, anyText),
    answer: optional(record.answer, anyText),
    calls: optional(record.calls, (calls) =>
      list(
        calls,
        { max: 64 },
        (call) => exactRecord(call, ['name', 'arguments'], fail) as unknown as ScriptedCall,
        fail,
      ),
    ),
    pieceLength: optional(record.pieceLength, (length) => safeInteger(length, { min: 1 }, fail)),
    pauseMs: optional(record.pauseMs, milliseconds),
    broken: optional(record.broken, (state) => oneOf(state, ['failed', 'incomplete'], fail)),
    stopDelayMs: optional(record.stopDelayMs, milliseconds),
  }
}

/** What the last call of a tool answered. */
function resultOf(messages: readonly TurnMessage[], tool: string): unknown {
  const names = new Map(
    messages.flatMap((message) =>
      message.role === 'assistant' ? message.toolCalls.map((call) => [call.id, call.name] as const) : [],
    ),
  )
  const answer = messages.findLast((message) => message.role === 'tool' && names.get(message.toolCallId) === tool)
  if (answer?.role !== 'tool') throw new Error(`no result of ${tool}`)
  return JSON.parse(answer.resultText)
}

function resolved(value: unknown, messages: readonly TurnMessage[]): unknown {
  if (Array.isArray(value)) return value.map((item) => resolved(item, messages))
  if (!isRecord(value)) return value
  if (typeof value.$result !== 'string') {
    return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, resolved(member, messages)]))
  }
  const steps = asText(value.path).split('.').filter(Boolean)
  return steps.reduce(
    (found, step) => (found as Readonly<Record<string, unknown>>)[step],
    resultOf(messages, value.$result),
  )
}

/** Counted in characters: half of one could not be sent. */
export function* pieces(length: number, content: string): Generator<string> {
  const characters = Array.from(content)
  for (let start = 0; start < characters.length; start += length) yield characters.slice(start, start + length).join('')
}

function* answerPieces(turn: ScriptedTurn, messages: readonly TurnMessage[]): Generator<AnswerPiece> {
  const { thought = '', answer = '', calls = [], pieceLength = Infinity, broken } = turn
  const cut = (content: string) => (pieceLength === Infinity ? [content].filter(Boolean) : pieces(pieceLength, content))
  for (const text of cut(thought)) yield { type: 'thought', text }
  for (const text of cut(answer)) yield { type: 'answer', text }
  for (const { name, arguments: args } of calls) {
    yield { type: 'call', name }
    const content = typeof args === 'string' ? args : JSON.stringify(resolved(args, messages))
    for (const text of cut(content)) yield { type: 'arguments', text }
  }
  if (broken) yield { type: 'broken', state: broken }
}

export function createScript(): Script {
  const turns: ScriptedTurn[] = []

  async function* answer(turn: ScriptedTurn, messages: readonly TurnMessage[], signal: AbortSignal) {
    for (const piece of answerPieces(turn, messages)) {
      // A pause that is cut short by a stop is no failure.
      if (turn.pauseMs) await delay(turn.pauseMs, undefined, { signal }).catch(() => undefined)
      if (signal.aborted) break
      yield piece
    }
    if (signal.aborted && turn.stopDelayMs) await delay(turn.stopDelayMs)
  }

  return Object.freeze<Script>({
    add: (added) => void turns.push(...added),
    clear: () => void turns.splice(0),
    or: (otherwise) => (question, signal) => {
      const turn = turns.shift()
      return turn ? answer(turn, question.messages, signal) : otherwise(question, signal)
    },
  })
}

export const readScriptedTurns = (value: unknown): readonly ScriptedTurn[] =>
  list(plainRecord(value, fail).turns, {}, readScriptedTurn, fail)
