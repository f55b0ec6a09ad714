/*
 * Folds the stored events of one provider run into its final result. Entries become checked
 * events, the readable text of the answer deltas is joined in the order given, and the terminal
 * event supplies the token usage. Without a terminal event or without readable text the result is
 * an empty answer with a public error text. Nothing is stored here, and what is returned is deeply
 * frozen.
 */
import { providerProcessPublicErrorV1 } from '#shared/assistant/provider/stream-failures.ts'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import type { CloudProcessStreamCapability } from '#shared/models/cloud/assistant-context.ts'
import type { ProviderProcessRunState } from '../types.ts'
import { readableText } from './event-projector.ts'
import { type DurableEntry, eventFromDurableEntryV1 } from './runtime-checks.ts'

export interface ProcessCompletion {
  readonly ok: true
  readonly output: string
  readonly deliveryCapability: 'streaming'
  readonly usage: { readonly inputTokens?: number; readonly outputTokens?: number }
  readonly diagnostic: {
    readonly protocol: 'provider-stream-v1'
    readonly reasoning: CloudProcessStreamCapability['reasoning']
    readonly eventCount: number
    readonly finalSequence: number
  }
}

export interface EmptyAnswer {
  readonly ok: false
  readonly code: 'PROVIDER_STREAM_EMPTY_ANSWER'
  readonly error: string
}

/** What a run has answered, read from all of its stored events. */
export function projectAssistantProviderProcessCompletionV1(
  records: readonly DurableEntry[],
  { afterSequence: finalSequence }: Pick<ProviderProcessRunState, 'afterSequence'>,
  { reasoning }: Pick<CloudProcessStreamCapability, 'reasoning'>,
): { readonly handled: true; readonly result: ProcessCompletion | EmptyAnswer } {
  const events = records.map(eventFromDurableEntryV1)
  // The first terminal event counts: it gates the result and carries the token counts read below.
  const end = events.find((event) => event.type === 'terminal')
  const output = events.map((event) => (event.type === 'answer_delta' ? readableText(event.payload.text) : '')).join('')
  if (!end || output === '') {
    const code = 'PROVIDER_STREAM_EMPTY_ANSWER'
    return deepFreeze({ handled: true, result: { ok: false, code, error: providerProcessPublicErrorV1(code) } })
  }
  const { inputTokens, outputTokens } = end.payload
  // A count that is undefined gets no key at all, while a reported 0 is kept.
  const usage = {
    ...(inputTokens !== undefined && { inputTokens }),
    ...(outputTokens !== undefined && { outputTokens }),
  }
  // The count covers records of all types, thoughts and tools included, whereas finalSequence
  // comes from the run's state and not from the records.
  const diagnostic = { protocol: 'provider-stream-v1', reasoning, eventCount: records.length, finalSequence } as const
  return deepFreeze({ handled: true, result: { ok: true, output, deliveryCapability: 'streaming', usage, diagnostic } })
}
