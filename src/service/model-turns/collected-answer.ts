import type { AssistantMessage, ModelToolCall, TurnEvent } from '#shared/assistant/model/wire-records.ts'
import type { AnswerPiece } from './driver.ts'

/** Puts the pieces of an answer together, as the client will get them in the result. */
export function createAnswer(turnId: string) {
  let content = ''
  let thoughts = ''
  const calls: { id: string; name: string; argumentsText: string }[] = []
  const payloads: Readonly<Record<AnswerPiece['type'], (text: string) => Pick<TurnEvent, 'type' | 'payload'>[]>> = {
    thought(text) {
      thoughts += text
      return [{ type: 'reasoning_delta', payload: { mode: 'summary', text } }]
    },
    answer(text) {
      content += text
      return [{ type: 'answer_delta', payload: { text } }]
    },
    call(name) {
      const index = calls.length
      const id = `${turnId}-call-${index + 1}`
      calls.push({ id, name, argumentsText: '' })
      return [
        { type: 'tool_delta', payload: { index, field: 'id', text: id } },
        { type: 'tool_delta', payload: { index, field: 'name', text: name } },
      ]
    },
    arguments(text) {
      calls.at(-1)!.argumentsText += text
      return [{ type: 'tool_delta', payload: { index: calls.length - 1, field: 'arguments', text } }]
    },
    broken: () => [],
  }
  return {
    add: (piece: AnswerPiece) => payloads[piece.type]('name' in piece ? piece.name : 'text' in piece ? piece.text : ''),
    message: (): AssistantMessage => ({
      role: 'assistant',
      content,
      reasoning: thoughts === '' ? null : { mode: 'summary', text: thoughts },
      toolCalls: calls as readonly ModelToolCall[],
    }),
  }
}
