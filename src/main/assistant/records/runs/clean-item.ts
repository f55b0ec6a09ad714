/*
 * Checks what enters a run's item: its start, its text deltas, its token usage and its completion.
 * The cleaners return frozen copies built member by member, or the checked string for a delta, and
 * throw otherwise. newItem then turns a cleaned start into the stored item, with empty content
 * whose digest already matches it.
 */
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { runScope } from '#shared/kit/runtime-scopes.ts'
import { codePointLength } from '#shared/kit/values.ts'
import {
  FINISH_REASONS,
  ITEM_KINDS,
  ITEM_SOURCES,
  type ItemCompletion,
  type TokenUsage,
} from '#shared/assistant/runtime/run-terms.ts'
import { rulesFor, type RunStoreReason, whenGiven } from './fields.ts'
import type { RunItem, RunItemStart } from './types.ts'

export const MAX_DELTA_CODE_POINTS = 4_000
export const MAX_CONTENT_CODE_POINTS = 2_000_000

const START_SCHEMA = 'assistant-realtime-item-start-v1'
const { exact, text, integer, oneOf, fail } = rulesFor('ITEM_ORDER_INVALID')

/**
 * The optional parent and provider reference are spread in at the end, so an item without them
 * does not get those members.
 */
export function cleanItemStart(value: unknown): RunItemStart {
  const keys = ['schema', 'scope', 'itemId', 'kind', 'source', 'startedAt'] as const
  const item = exact(value, keys, 'item start', ['parentItemId', 'providerRef'])
  if (item.schema !== START_SCHEMA) fail('item start schema is invalid')
  return deepFreeze({
    schema: START_SCHEMA,
    scope: runScope(item.scope),
    itemId: text(item.itemId, 128, 'item id'),
    kind: oneOf(item.kind, ITEM_KINDS, 'item kind'),
    source: oneOf(item.source, ITEM_SOURCES, 'item source'),
    startedAt: integer(item.startedAt, 'item startedAt'),
    ...whenGiven(item, 'parentItemId', (id) => text(id, 128, 'parent item id')),
    ...whenGiven(item, 'providerRef', (reference) => {
      // A provider reference is whole or absent: one of the two ids alone is refused.
      const { requestId, providerRunId } = exact(reference, ['requestId', 'providerRunId'], 'provider item reference')
      return {
        requestId: text(requestId, 256, 'provider request id'),
        providerRunId: text(providerRunId, 256, 'provider run id'),
      }
    }),
  })
}

/**
 * The reason sets the error code, so that a bad usage inside a completion fails as an item error
 * and elsewhere as a transition error. Counts are checked one by one and not against each other: a
 * total of 5 beside an input of 10 passes here.
 */
export function cleanUsage(value: unknown, reason: RunStoreReason = 'TRANSITION_INVALID'): TokenUsage {
  const rules = rulesFor(reason)
  const counts = ['inputTokens', 'outputTokens', 'cachedInputTokens', 'totalTokens'] as const
  const usage = rules.exact(value, ['status'], 'token usage', counts)
  const status = rules.oneOf(usage.status, ['reported', 'unknown'], 'token usage status')
  // Tests for the key and not its value, so even a count that is present but undefined is refused
  // with status unknown. A reported usage may leave out some or all counts.
  if (status === 'unknown' && counts.some((key) => key in usage)) {
    return rules.fail('unknown token usage cannot carry invented counts')
  }
  const count = (key: (typeof counts)[number]) => whenGiven(usage, key, (member) => rules.integer(member, key))
  return deepFreeze({
    status,
    ...count('inputTokens'),
    ...count('outputTokens'),
    ...count('cachedInputTokens'),
    ...count('totalTokens'),
  })
}

export function cleanCompletion(value: unknown): ItemCompletion {
  const completion = exact(value, ['finishReason', 'usage', 'completedAt'], 'item completion')
  return deepFreeze({
    finishReason: oneOf(completion.finishReason, FINISH_REASONS, 'item finish reason'),
    usage: cleanUsage(completion.usage, 'ITEM_ORDER_INVALID'),
    completedAt: integer(completion.completedAt, 'item completedAt'),
  })
}

/** Unlike other texts a delta may be blank or empty. */
export function cleanDelta(value: unknown): string {
  const isText = typeof value === 'string' && !value.includes('\0')
  // length counts UTF-16 units and is never below the number of code points, so a short text
  // passes without the slower count. 3,000 emoji of two units each have a length of 6,000 and
  // still fit.
  const fits = isText && (value.length <= MAX_DELTA_CODE_POINTS || codePointLength(value) <= MAX_DELTA_CODE_POINTS)
  return fits ? value : fail('item delta is invalid or too long')
}

/**
 * Every digest of item content must be made here, since another label or wrapping would give a
 * different hash for the same text.
 */
export const contentDigestOf = (content: string): string => digest('assistant-realtime-item-content-v1', { content })

/**
 * Drops the schema of the start and sets that of the item. The item begins with no deltas accepted
 * and with updatedAt equal to startedAt.
 */
export function newItem({ schema: _schema, ...start }: RunItemStart): RunItem {
  return deepFreeze({
    ...start,
    schema: 'assistant-realtime-item-v1',
    state: 'started',
    content: '',
    acceptedDeltaCount: 0,
    contentDigest: contentDigestOf(''),
    updatedAt: start.startedAt,
  })
}
