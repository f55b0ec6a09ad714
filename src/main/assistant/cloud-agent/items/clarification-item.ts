/*
 * Reads a clarification question out of a model's answer and stores it as a result item of the
 * run, in a way that can be repeated after an interruption. First read builds the prompt, reusing
 * the id of a question already stored for this call; then persist starts, fills and completes the
 * item of that id. Wherever a stored question has content, it is compared by meaning with the new
 * one and then takes its place. Contradictions end in refuseRecovery, while a bad new answer goes
 * to refuse.
 */
import type { TokenUsage } from '#shared/assistant/runtime/run-terms.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import {
  type ClarificationPrompt,
  createAssistantRuntimeClarificationPromptV1,
  parseAssistantRuntimeClarificationItemV1,
  serializeAssistantRuntimeClarificationPromptV1,
} from '../../records/clarifications/prompt.ts'
import type { RunItem } from '../../records/runs/types.ts'
import type { ItemWriter } from './item-writer.ts'

export interface ClarificationNeeds {
  readonly scope: RunScope
  readonly modelCallRef: string
  readonly now: () => number
  readonly createId: (kind: 'clarification' | 'clarification-choice') => string
  readonly items: ItemWriter
  readonly findItem: (itemId: string) => Promise<RunItem | undefined>
  /**
   * With null no earlier items are looked up, and read treats the question as a new one.
   */
  readonly readItemsOfCall: (() => Promise<readonly RunItem[]>) | null
  readonly refuse: (message: string) => never
  readonly refuseRecovery: (message: string) => never
}

const isQuestion = ({ kind, source }: RunItem): boolean => kind === 'result' && source === 'harness-understanding'

/** Ids and times are made anew each time; the question is what was asked. */
const meaningOf = ({ choices, goalRevision, modelCallRef, question }: ClarificationPrompt): string =>
  canonicalJson([
    modelCallRef,
    goalRevision,
    question,
    choices.map(({ label, allowsFreeText }) => [label, allowsFreeText]),
  ])

/** The question at the end of an answer, kept with the run. One that was stored before a crash is the one that counts. */
export function createClarificationItems(needs: ClarificationNeeds) {
  const { createId, findItem, items, modelCallRef, now, readItemsOfCall, refuse, refuseRecovery, scope } = needs

  // Returns the stored prompt, not the new one, so the ids and times already written stay valid.
  function readStored({ content }: RunItem, prompt: ClarificationPrompt): ClarificationPrompt {
    const stored = parseAssistantRuntimeClarificationItemV1(content, scope, refuseRecovery)
    return meaningOf(stored) === meaningOf(prompt)
      ? stored
      : refuseRecovery('durable clarification conflicts with the recovered provider answer')
  }

  // Two stored questions for one call are refused, as it would be unclear which of them to
  // continue.
  async function findAsked(): Promise<RunItem | undefined> {
    const [asked, ...others] = ((await readItemsOfCall?.()) ?? []).filter(isQuestion)
    return others.length > 0 ? refuseRecovery('provider recovery has ambiguous clarification items') : asked
  }

  return Object.freeze({
    async read(output: string, goalRevision: number): Promise<ClarificationPrompt> {
      const asked = await findAsked()
      let knownId = asked?.itemId
      const created = createAssistantRuntimeClarificationPromptV1(
        {
          output,
          scope,
          goalRevision,
          modelCallRef,
          createdAt: now(),
          // The stored id is handed out once, for the clarification itself; choices get new ids.
          // This matters when an item was started but is still empty: the new prompt carries that
          // item's id, so persist finds it and fills it instead of starting another.
          createId(kind) {
            const id = (kind === 'clarification' && knownId) || createId(kind)
            if (kind === 'clarification') knownId = undefined
            return id
          },
        },
        refuse,
      )
      const prompt = created ?? refuse('structured clarification is missing')
      return asked?.content ? readStored(asked, prompt) : prompt
    },

    async persist(given: ClarificationPrompt, usage: TokenUsage) {
      const { clarificationId: itemId } = given
      let item = await findItem(itemId)
      if (item && !isQuestion(item)) refuseRecovery('durable clarification item identity conflicts')
      const prompt = item?.content ? readStored(item, given) : given
      // Stored text is kept exactly as it is. Serializing again is only for an item that is
      // missing or still empty.
      const content = item?.content || serializeAssistantRuntimeClarificationPromptV1(prompt)
      // Each step runs only if it is still needed: a missing item is started, an empty one gets
      // the whole text as a single delta, and a filled one goes straight on to the comparison.
      item ??= await items.start({ itemId, kind: 'result', source: 'harness-understanding' })
      if (item.content === '') item = await items.append(item, { delta: content })
      if (item.content !== content) refuseRecovery('durable clarification content conflicts')
      return { prompt, item: await items.complete(item, 'stop', usage) }
    },
  })
}
