/*
 * Decides whether a finished model call ended with a question, and if so finalizes it as a
 * clarification. The run's events and items are read in full, and the question counts only if one
 * completion, one later event and one stored item all point to each other. The proof is then
 * written to the process journal with the item's id and digest. If a link is missing the result is
 * null, while broken input or pages throw.
 */
import { codedError } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf, isRecord } from '#shared/kit/values.ts'
import { parseAssistantRuntimeClarificationItemV1 } from '../../records/clarifications/prompt.ts'
import type { RunItem, RuntimeEvent } from '../../records/runs/types.ts'
import { type PageFault, readAllPages } from '../../store/page-cursors.ts'
import type { CoreRunStore } from '../../store/types.ts'
import type { ProviderProcessRunStore } from '../store/run-store.ts'
import type { ProviderProcessRunState } from '../types.ts'
import { areOperations, exactOptions } from './exact-options.ts'

// A model call that ends with a question leaves no answer. That the question really stands in the run has to be proven
// before the call counts as done: the next one is opened from it.

const FAMILY = 'ASSISTANT_PROVIDER_PROCESS_GENERATION_DISPOSITION_'
/**
 * Typed by PageFault, so a new kind of fault does not compile until it has a text.
 */
const PAGE_FAULTS: Readonly<Record<PageFault, string>> = {
  items: 'disposition page is invalid',
  cursor: 'disposition page cursor repeated',
  limit: 'disposition page limit exceeded',
}

function fail(fault: 'INVALID' | 'READBACK_INVALID', text: string): never {
  throw codedError(`${FAMILY}${fault}`, text)
}

export interface DispositionOptions {
  readonly clock: () => number
  readonly processRunStore: Pick<ProviderProcessRunStore, 'recordFinalization'>
  readonly runtimeStore: { readonly runStore: Pick<CoreRunStore, 'readEvents' | 'readItems'> }
}

export interface ClarifiedGeneration {
  readonly scope: RunScope
  readonly state: ProviderProcessRunState
}

/**
 * Checks the keys and hands back the same object, with a label that tells options and input apart
 * in the message.
 */
function exact<Given extends object>(value: Given, keys: readonly (keyof Given & string)[], label: string): Given {
  const texts = { plain: `${label} must be a plain object`, exact: `${label} is incomplete or contains unknown keys` }
  return exactOptions(value, keys, texts, (text) => fail('INVALID', text))
}

/** The question that a model call ended with, if all of it is stored. */
function questionOf(
  { scope, state }: ClarifiedGeneration,
  events: readonly RuntimeEvent[],
  items: readonly RunItem[],
): { readonly itemId: string; readonly evidenceDigest: string } | null {
  const { modelCallRef } = state.identity
  const completions = events.filter(
    (event) =>
      event.kind === 'model-request-completed' && event.modelPurpose === 'task' && event.modelCallRef === modelCallRef,
  )
  // Exactly one completion may belong to this call. With none or two it would be unclear where its
  // question has to follow.
  const [completed, ...others] = completions
  if (!completed || others.length > 0) return null
  // Only events after the completion count. In the order question, completion, question, the
  // completion has index 1 and the search starts at 2, so the first question is left out. One of
  // another goal revision is left out too.
  const [asked, ...repeated] = events
    .slice(events.indexOf(completed) + 1)
    .filter(
      ({ evidenceDigest, goalRevision, itemId, kind }) =>
        kind === 'clarification-required' && goalRevision === completed.goalRevision && itemId && evidenceDigest,
    )
  // Two matching questions are refused like none, since neither could be named as the end of the
  // call.
  const { itemId, evidenceDigest } = asked ?? {}
  if (!itemId || !evidenceDigest || repeated.length > 0) return null
  // The id has to be unique among the items as well, or the digest could belong to either of them.
  const [item, ...namesakes] = items.filter((each) => each.itemId === itemId)
  const isQuestion =
    item?.kind === 'result' &&
    item.source === 'harness-understanding' &&
    item.state === 'completed' &&
    !namesakes.length
  // An item that cannot be parsed counts as no question and does not break off the finalization.
  const prompt = isQuestion
    ? orNull(() => parseAssistantRuntimeClarificationItemV1(item.content, scope, () => {}))
    : null
  // Ties the item to the call, its goal revision and the digest in the event. Without a prompt the
  // first test already fails, because the caller has turned away an empty modelCallRef.
  const isOfCall =
    prompt?.modelCallRef === modelCallRef &&
    prompt?.goalRevision === completed.goalRevision &&
    prompt.bindingDigest === evidenceDigest
  return isOfCall ? { itemId, evidenceDigest } : null
}

export function createAssistantProviderProcessGenerationDispositionV1(options: DispositionOptions) {
  const keys = ['clock', 'processRunStore', 'runtimeStore'] as const
  const { clock, processRunStore, runtimeStore } = exact(options, keys, 'generation disposition options')
  const { runStore } = runtimeStore ?? {}
  if (!areOperations(clock, processRunStore?.recordFinalization, runStore?.readEvents, runStore?.readItems)) {
    fail('INVALID', 'generation disposition ports are incomplete')
  }
  // A faulty page throws. Null would wrongly say that the records were read and hold no question.
  const refusePage = (fault: PageFault) => fail('READBACK_INVALID', PAGE_FAULTS[fault])

  return Object.freeze({
    /** Null for an end that no stored question explains. */
    async finalizeClarification(input: ClarifiedGeneration): Promise<ProviderProcessRunState | null> {
      const { state } = exact(input, ['scope', 'state'], 'clarification disposition input')
      const scope = runScope(input.scope)
      if (!isRecord(state)) return fail('INVALID', 'provider generation state is invalid')
      const { finalization, identity, terminal } = state
      // A repeated call ends here with the state it was given, before anything is read or written.
      if (finalization.phase === 'finalized' && finalization.disposition === 'clarification') return state
      const { modelCallRef, requestId } = identity
      // A call with a committed message, or finalized in another way, is not turned into a
      // question afterwards.
      const isOver = isOneOf(finalization.phase, ['message-committed', 'finalized'])
      if (terminal?.type !== 'terminal' || !modelCallRef || isOver) return null
      // All pages are needed, because the tests for a single match hold only over the whole list.
      const events = await readAllPages((place) => runStore.readEvents({ scope, ...place }), refusePage)
      const items = await readAllPages((place) => runStore.readItems({ scope, ...place }), refusePage)
      const question = questionOf({ scope, state }, events, items)
      if (!question) return null
      const now = clock()
      if (!Number.isSafeInteger(now) || now < 0) fail('INVALID', 'disposition clock is invalid')
      // Phase, disposition and proof go into one write, so a finalized clarification is recorded
      // together with the question it rests on.
      return processRunStore.recordFinalization({
        scope,
        requestId,
        phase: 'finalized',
        disposition: 'clarification',
        modelCallRef,
        ...question,
        now,
      })
    },
  })
}
