/*
 * Splits the envelopes of one model call into stored reasoning items and an answer kept in memory.
 * consume checks an envelope and pushes it to the batcher, whose flush coalesces the batch and
 * gives the parts to persist one after another. When the stream has ended, finish drains the
 * batcher, completes the items still open and returns the answer.
 */
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { codePointLength, isOneOf } from '#shared/kit/values.ts'
import type { RunItem } from '../../records/runs/types.ts'
import { createAssistantRuntimeDeltaBatcherV1 } from '../../records/streams/delta-batcher.ts'
import {
  cleanAssistantModelAnswerEnvelopeV1,
  coalesceAssistantModelTaskEnvelopeBatchV1,
  type ModelAnswerEnvelope,
} from '../items/answer-envelopes.ts'
import { createItemWriter, type ItemRunStore } from '../items/item-writer.ts'
import { failLayout } from './layout-failures.ts'

const MAX_ANSWER = 100_000
const LIMITS = {
  analysis: { maximumCharacters: 1_200, maximumEntries: 12 },
  answer: { maximumCharacters: 8_000, maximumEntries: 24 },
} as const

export interface RecorderNeeds {
  readonly scope: RunScope
  readonly runStore: ItemRunStore
  readonly now: () => number
  readonly newId: (kind: string) => string
  /** The model has begun to answer. */
  readonly onAccepted: () => Promise<unknown>
  readonly onItem: () => void
}

/** Keeps the thoughts of one model call in its run, an item for each source, and its answer in memory. */
export function createReasoningRecorder({ newId, now, onAccepted, onItem, runStore, scope }: RecorderNeeds) {
  const writer = createItemWriter({ runStore, scope, now })
  const items = new Map<string, RunItem>()
  let isAccepted = false
  let answer = ''

  async function complete(source: string, item: RunItem): Promise<void> {
    // finish goes over every item, including those that a final envelope has already closed, so a
    // second completion must do nothing.
    if (item.state === 'completed') return
    items.set(source, await writer.complete(item, 'stop', { status: 'unknown' }))
    onItem()
  }

  async function persist({ channel, delta, final, source }: ModelAnswerEnvelope): Promise<void> {
    // The flag is set after the await, so if onAccepted throws, the call does not count as
    // accepted.
    if (!isAccepted) await onAccepted()
    isAccepted = true
    if (channel === 'answer') {
      answer += delta
      // The cheap length comes first, since a text never has more code points than UTF-16 units.
      // An answer of 60,000 emoji of two units each has length 120,000 but 60,000 code points, and
      // passes.
      if (answer.length > MAX_ANSWER && codePointLength(answer) > MAX_ANSWER)
        failLayout('STREAM_INVALID', 'provider answer is too large')
      return
    }
    // Envelopes of another source are dropped without an error, though they have already counted
    // as acceptance.
    if (!isOneOf(source, ['provider-reasoning-content', 'provider-reasoning-summary'])) return
    let item = items.get(source)
    if (!item) {
      item = await writer.start({ itemId: newId('reasoning-item'), kind: 'reasoning', source })
      onItem()
    }
    // An empty delta can still open an item, or close one when it is final; only the append is
    // skipped.
    if (delta !== '') {
      item = await writer.append(item, { delta })
      onItem()
    }
    // The writer hands back a new item on each write, and the next append has to start from the
    // latest one.
    items.set(source, item)
    if (final) await complete(source, item)
  }

  const batcher = createAssistantRuntimeDeltaBatcherV1<ModelAnswerEnvelope>({
    ...LIMITS.answer,
    windowMs: 24,
    async flush(batch) {
      for (const envelope of coalesceAssistantModelTaskEnvelopeBatchV1(batch)) await persist(envelope)
    },
  })

  return Object.freeze({
    consume(given: unknown): Promise<void> {
      const refuse = () => failLayout('STREAM_INVALID', 'provider emitted an invalid envelope')
      const envelope = cleanAssistantModelAnswerEnvelopeV1(given, refuse)
      const { channel, delta, final: semanticBoundary, source } = envelope
      // Channel and source together form the key, so text of different sources is told apart. A
      // final envelope is passed on as a semantic boundary.
      const metadata = { key: `${channel}:${source}`, characters: delta.length, ...LIMITS[channel], semanticBoundary }
      return batcher.push(envelope, metadata)
    },
    drain: () => batcher.drain(),
    /** Answers what the model has said. */
    async finish(): Promise<string> {
      await batcher.drain()
      for (const [source, item] of items) await complete(source, item)
      return answer
    },
  })
}
