import { asText, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type { TurnMessage } from '#shared/assistant/model/wire-records.ts'
import type { JsonObject } from '#shared/kit/canonical-json.ts'

// The rehearsal model remembers nothing between its turns. A recipe is written as if it waited for its tools; at each
// turn it is played again over all that was answered since the user spoke, up to its first open question.

export type Call = readonly [tool: string, args: JsonObject]

export interface Step {
  readonly thought: string
  readonly calls: readonly Call[]
}

export interface ToolAnswer {
  readonly isDone: boolean
  /** For an answer in words it is empty. */
  readonly value: UnknownRecord
  readonly text: string
}

/** Ends with what the user is told. */
export type Recipe = Generator<Step, string, readonly ToolAnswer[]>

/** Thrown to end a recipe early, in the user's words. */
export class Stuck extends Error {}

/** Calls tools that must all succeed. */
export function* ask(
  thought: string,
  ...calls: readonly Call[]
): Generator<Step, UnknownRecord[], readonly ToolAnswer[]> {
  const answers = yield { thought, calls }
  const refusal = answers.find(({ isDone }) => !isDone)
  if (refusal) throw new Stuck(`没能完成：${refusal.text}`)
  return answers.map(({ value }) => value)
}

function parsed(text: string): UnknownRecord {
  try {
    const value: unknown = JSON.parse(text)
    return isRecord(value) ? value : {}
  } catch {
    return {}
  }
}

/** The answers of each finished round of tools, since the user's last message. */
function roundsOf(messages: readonly TurnMessage[]): readonly (readonly ToolAnswer[])[] {
  const said = messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1)
  return said.flatMap((message) => {
    if (message.role !== 'assistant' || message.toolCalls.length === 0) return []
    const answers = message.toolCalls.map(({ id }): ToolAnswer => {
      const answer = said.find((candidate) => candidate.role === 'tool' && candidate.toolCallId === id)
      const text = answer?.role === 'tool' ? asText(answer.resultText) : ''
      return { isDone: answer?.role === 'tool' && answer.outcome === 'succeeded', value: parsed(text), text }
    })
    return [answers]
  })
}

/** The next calls, or the end. */
export function play(recipe: Recipe, messages: readonly TurnMessage[]): Step | { readonly answer: string } {
  try {
    let next = recipe.next([])
    for (const answers of roundsOf(messages)) {
      if (next.done) break
      next = recipe.next(answers)
    }
    return next.done ? { answer: next.value } : next.value
  } catch (failure) {
    if (failure instanceof Stuck) return { answer: failure.message }
    throw failure
  }
}
