/*
 * Turns the stream of one model call into run items. Each piece is checked and batched; a flush
 * drops pieces already taken, notes once that the request was accepted, and sends thoughts to the
 * reasoning items and the rest to the visible answer. A tool call drains the batch and begins a
 * new generation of thoughts. Finalizing comes last: it drains, reconciles the output, closes the
 * thoughts and ends in either a completed answer or a stored question. What was taken and which
 * boundaries were passed is remembered in memory, per consumer.
 */
import type { ModelStreamEnvelope } from '#shared/assistant/formats/chat-stream.ts'
import type { TokenUsage } from '#shared/assistant/runtime/run-terms.ts'
import { exactRecord, hex64, literal, orNull, refuseBare, safeInteger } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { ClarificationPrompt } from '../../records/clarifications/prompt.ts'
import { runStoreError } from '../../records/runs/fields.ts'
import type { RunItem } from '../../records/runs/types.ts'
import { createAssistantRuntimeDeltaBatcherV1, type DeltaBatcherOptions } from '../../records/streams/delta-batcher.ts'
import {
  assistantProviderProjectionIdentityDigestV1,
  cleanAssistantProviderProjectionIdentityV1,
  projectedFragmentDigest,
  type ProviderProjectionIdentity,
  refuseProjection,
} from '../../records/streams/projection-identity.ts'
import {
  cleanAssistantModelAnswerEnvelopeV1,
  coalesceAssistantModelTaskEnvelopeBatchV1,
  type OnInvalid,
  pieceOf,
  type ProjectedEnvelope,
  runsOfEnvelopes,
} from './answer-envelopes.ts'
import { createClarificationItems } from './clarification-item.ts'
import { assistantProviderItemIdsForModelCallV1 } from './item-identity.ts'
import { createItemWriter, type ItemRunStore } from './item-writer.ts'
import { createReasoningItems } from './reasoning-items.ts'
import { findRunItem, readAllItems, readAllRunEvents } from './run-reads.ts'
import { createVisibleAnswer } from './visible-answer.ts'

/**
 * Thoughts have the smaller limits, 1,200 characters or 12 entries against 8,000 and 24 for the
 * answer.
 */
const LIMITS = {
  analysis: { maximumCharacters: 1_200, maximumEntries: 12 },
  answer: { maximumCharacters: 8_000, maximumEntries: 24 },
} as const

export interface StreamConsumerOptions {
  readonly scope: RunScope
  readonly runtimeStore: { readonly runStore: ItemRunStore }
  readonly clock: () => number
  readonly createId: (kind: 'clarification' | 'clarification-choice') => string
  readonly modelCallRef: string
  readonly finalItemId: string
  readonly appendRunEvent: (
    kind: 'model-request-accepted',
    extras: { readonly modelCallRef: string; readonly modelPurpose: 'task' },
  ) => Promise<unknown>
  readonly notifyProgress: (reason: 'item') => void
  readonly onInvalid: OnInvalid
  /** For what is stored already and does not fit the answer; `onInvalid` unless given. */
  readonly onRecoveryInvalid?: OnInvalid
  /** The model call was cut off, and its stored events are taken again. */
  readonly recoverProviderProjection?: boolean
  readonly observeBatch?: DeltaBatcherOptions<unknown>['observeBatch']
}

/** The stored event with which the model called a tool. */
export interface ContinuationBoundary {
  readonly type: 'tool'
  readonly sequence: number
  readonly eventDigest: string
}

/**
 * Callers tell the two endings apart by kind: an answer has its completed item and text, a
 * clarification the prompt and the item that holds it.
 */
export type ConsumedAnswer =
  | { readonly kind: 'answer'; readonly finalItem: RunItem; readonly output: string }
  | { readonly kind: 'clarification'; readonly prompt: ClarificationPrompt; readonly item: RunItem }

/**
 * The callback may throw an error of its own; if it returns, the error here is thrown instead, so
 * code after a refusal never runs.
 */
const refusing =
  (onInvalid: OnInvalid) =>
  (message: string): never => {
    onInvalid(message)
    throw new Error(message)
  }

/**
 * A stored identity must belong to this very text. The digest is computed again from the event,
 * the fragment and its index, so a valid identity attached to other text is refused.
 */
function cleanProjection(value: unknown, fragment: string): ProviderProjectionIdentity {
  const identity = cleanAssistantProviderProjectionIdentityV1(value)
  const { eventDigest, fragmentDigest, fragmentIndex } = identity
  const isOwn = projectedFragmentDigest({ eventDigest, fragment, fragmentIndex }) === fragmentDigest
  return isOwn ? identity : refuseProjection('fragment digest')()
}

/**
 * Accepts exactly the three fields, with a sequence from 1 up. The digest is part of the key, so
 * two events with the same sequence still count as different boundaries.
 */
function keyOfBoundary(value: unknown): string {
  const fail = refuseBare('boundary')
  const { eventDigest, sequence, type } = exactRecord(value, ['type', 'sequence', 'eventDigest'], fail)
  literal(type, 'tool', fail)
  return `${safeInteger(sequence, { min: 1 }, fail)}:${hex64(eventDigest, fail)}`
}

/**
 * Writes what one model call says into the items of its run. The same pieces can come again after a crash, to this
 * consumer or a new one: what is stored is found, and only the rest is written.
 */
export function createAssistantModelTaskStreamConsumerV1(options: StreamConsumerOptions) {
  const { appendRunEvent, clock: now, createId, finalItemId, modelCallRef, notifyProgress, onInvalid, scope } = options
  const { runStore } = options.runtimeStore
  const isRecovery = options.recoverProviderProjection === true
  const refuse = refusing(onInvalid)
  // Stored data that does not fit can be reported apart from bad input of the stream.
  const refuseRecovery = refusing(options.onRecoveryInvalid ?? onInvalid)
  const onText = () => notifyProgress('item')
  /** The text of a recovery is news; that an item begins and ends was told before. */
  const onMark = isRecovery ? () => {} : onText
  const items = createItemWriter({ runStore, scope, now })
  const findItem = (itemId: string) => findRunItem(runStore, scope, itemId)

  // The events tell which item ids belong to this model call; the run's items are then narrowed to
  // those, in the order of the list.
  async function readOfCall(): Promise<readonly RunItem[]> {
    const ids = assistantProviderItemIdsForModelCallV1(await readAllRunEvents(runStore, scope), modelCallRef)
    return (await readAllItems(runStore, scope)).filter(({ itemId }) => ids.has(itemId))
  }
  // Null outside a recovery, which switches off the search for reasoning items with unknown ids.
  const readItemsOfCall = isRecovery ? readOfCall : null

  const shared = { scope, modelCallRef, items, findItem, readItemsOfCall, onText, onMark, refuse, refuseRecovery }
  const answer = createVisibleAnswer({ ...shared, finalItemId })
  const reasoning = createReasoningItems(shared)
  const clarifications = createClarificationItems({ ...shared, now, createId })
  const boundaries = new Set<string>()
  const processed = new Set<string>()
  let isAccepted = false

  // The flag is set after the event is stored, so a failed append is tried again with the next
  // piece.
  async function markAccepted(): Promise<void> {
    if (isAccepted) return
    await appendRunEvent('model-request-accepted', { modelCallRef, modelPurpose: 'task' })
    isAccepted = true
  }

  // Testing a piece also marks it, so the second of two equal pieces within one batch is dropped
  // as well. Pieces without a stored identity cannot be recognised and always count as new.
  function isNew({ providerProjection }: ProjectedEnvelope): boolean {
    const key = providerProjection && assistantProviderProjectionIdentityDigestV1(providerProjection)
    if (key && processed.has(key)) return false
    if (key) processed.add(key)
    return true
  }

  /** What came together of one stream is written together. */
  async function take(envelopes: readonly ProjectedEnvelope[]): Promise<void> {
    const news = envelopes.filter(isNew)
    const [first] = news
    // A batch of nothing but repeats ends here and does not even note the acceptance.
    if (!first) return
    await markAccepted()
    // The first piece decides for the whole run, so runs must not mix channels.
    await (first.channel === 'analysis' ? reasoning.record(news) : answer.accept(news.map(pieceOf)))
  }

  const batcher = createAssistantRuntimeDeltaBatcherV1<ProjectedEnvelope>({
    ...LIMITS.answer,
    windowMs: 24,
    observeBatch: options.observeBatch,
    // Runs are awaited one after another, which keeps the writes in the order of the stream when
    // thoughts and answer alternate.
    async flush(batch) {
      for (const run of runsOfEnvelopes(coalesceAssistantModelTaskEnvelopeBatchV1(batch))) await take(run)
    },
  })

  /** Answers once the batch is written that this envelope has filled, and at once when it has filled none. */
  function consume(given: ModelStreamEnvelope, projection?: ProviderProjectionIdentity): Promise<void> {
    const envelope = cleanAssistantModelAnswerEnvelopeV1(given, onInvalid)
    const { channel, delta, final: semanticBoundary, source } = envelope
    const providerProjection = projection && cleanProjection(projection, delta)
    // A thought from provider-reasoning-content gets the key analysis:provider-reasoning-content
    // and the limits for analysis. Length is counted in UTF-16 units, and a final piece is passed
    // on as a semantic boundary.
    const metadata = { key: `${channel}:${source}`, characters: delta.length, ...LIMITS[channel], semanticBoundary }
    return batcher.push(providerProjection ? { ...envelope, providerProjection } : envelope, metadata)
  }

  async function ask(output: string, usage: TokenUsage): Promise<ConsumedAnswer> {
    const run = await runStore.getRun({ scope })
    if (!run) throw runStoreError('SCOPE_INVALID', 'run does not exist')
    // The question is read before the visible answer is cancelled, so output that fails to parse
    // leaves the answer untouched.
    const prompt = await clarifications.read(output, run.goal.revision)
    await answer.cancel()
    const persisted = await clarifications.persist(prompt, usage)
    onMark()
    return Object.freeze({ kind: 'clarification', ...persisted })
  }

  return Object.freeze({
    /** The mark says that it takes a stored piece's identity, and the same piece again. */
    consume: Object.assign(consume, { replayProviderProjection: true as const }),
    drain: () => batcher.drain(),

    async advanceProviderContinuation(boundary: ContinuationBoundary): Promise<void> {
      // Thoughts still in the batch came before the tool call and must be written under the old
      // generation.
      await batcher.drain()
      const key = orNull(() => keyOfBoundary(boundary)) ?? refuse('provider continuation boundary is invalid')
      // A replay can bring the same boundary again. Counting it twice would raise the generation,
      // and with it change the ids of the thoughts that follow.
      if (boundaries.has(key)) return
      await reasoning.beginGeneration()
      // Remembered after the generation has begun, so a boundary whose items could not be
      // completed can be sent again.
      boundaries.add(key)
    },

    async finalize(
      output: string,
      deliveryCapability: ModelStreamEnvelope['capability'],
      usage: TokenUsage,
    ): Promise<ConsumedAnswer> {
      await batcher.drain()
      // Needed here too: an answer that came without any pieces has not been marked by a flush.
      await markAccepted()
      await answer.reconcile(output)
      // Thoughts are closed before the answer or question ends, so neither ending leaves a known
      // one open.
      await reasoning.completeAll()
      if (answer.asks()) return ask(output, usage)
      // An atomic-only delivery finishes as atomic; any other capability finishes as stop.
      const finalItem = await answer.complete(output, deliveryCapability === 'atomic-only' ? 'atomic' : 'stop', usage)
      if (!finalItem) return refuse('provider did not produce a canonical final answer')
      onMark()
      return Object.freeze({ kind: 'answer', finalItem, output })
    },
  })
}

export type StreamConsumer = ReturnType<typeof createAssistantModelTaskStreamConsumerV1>
