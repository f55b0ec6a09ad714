import type { ModelDriver } from '../driver.ts'
import { play } from './recipe.ts'
import { ABILITIES, recipeFor, requestOf } from './requests.ts'

const INTRODUCTION = '我是本机服务的演练模型，不是真正的语言模型，只按固定规则办事。\n\n'

/** Answers whoever talks to this service without a script. It sees what a real model would see, and nothing more. */
export const rehearsalDriver: ModelDriver = async function* ({ messages }) {
  const recipe = recipeFor(requestOf(messages))
  const next = recipe ? play(recipe, messages) : { answer: ABILITIES }
  if ('answer' in next) {
    const isFirst = !messages.some((message) => message.role === 'assistant' && message.toolCalls.length === 0)
    yield { type: 'answer', text: `${isFirst ? INTRODUCTION : ''}${next.answer}` }
    return
  }
  yield { type: 'thought', text: next.thought }
  for (const [name, args] of next.calls) {
    yield { type: 'call', name }
    yield { type: 'arguments', text: JSON.stringify(args) }
  }
}
