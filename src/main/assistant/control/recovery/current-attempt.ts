import { isOneOf } from '#shared/kit/values.ts'
import type { RunItem, RuntimeEvent } from '../../records/runs/types.ts'

// A run that was steered begins anew: only what came after its last routing counts for where it goes on.

const FINISHED = ['stop', 'length', 'atomic'] as const
const REQUESTED = ['model-request-prepared', 'model-request-accepted'] as const

const listOf = <Item>(value: readonly Item[]): readonly Item[] => (Array.isArray(value) ? value : [])

function currentAttempt(events: readonly RuntimeEvent[]): readonly RuntimeEvent[] {
  const all = listOf(events)
  return all.slice(
    Math.max(
      0,
      all.findLastIndex(({ kind }) => kind === 'route-frozen'),
    ),
  )
}

export function completedFinalItemsForCurrentAttemptV1(
  items: readonly RunItem[],
  events: readonly RuntimeEvent[],
): readonly RunItem[] {
  const started = currentAttempt(events).flatMap(({ kind, itemId }) => (kind === 'item-started' ? [itemId] : []))
  return listOf(items).filter(
    ({ itemId, kind, state, completion }) =>
      kind === 'final-answer' &&
      state === 'completed' &&
      isOneOf(completion?.finishReason, FINISHED) &&
      started.includes(itemId),
  )
}

export type ResumePoint = 'before-model-request' | 'resume-runtime' | 'after-execution'

/** A request that may have gone out is never sent again. */
export const modelRequestResumePointForCurrentAttemptV1 = (
  events: readonly RuntimeEvent[],
): Extract<ResumePoint, 'before-model-request' | 'resume-runtime'> =>
  currentAttempt(events).some(({ kind, modelPurpose }) => modelPurpose === 'task' && isOneOf(kind, REQUESTED))
    ? 'resume-runtime'
    : 'before-model-request'
