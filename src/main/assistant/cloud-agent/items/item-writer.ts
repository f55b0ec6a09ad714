import type { FinishReason, TokenUsage } from '#shared/assistant/runtime/run-terms.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { runStoreError } from '../../records/runs/fields.ts'
import type { AssistantRun, RunItem, RunItemStart } from '../../records/runs/types.ts'
import { atCurrentCursor } from '../../store/current-cursor.ts'
import type { CoreRunStore, ItemPiece } from '../../store/types.ts'

const ATTEMPTS = 3

export type ItemRunStore = Pick<
  CoreRunStore,
  'getRun' | 'startItem' | 'appendItemDelta' | 'completeItem' | 'readItems' | 'readEvents'
>

export interface ItemWriterNeeds {
  readonly runStore: ItemRunStore
  readonly scope: RunScope
  readonly now: () => number
  /** Refuses a run that must not grow any more, before the run store does. */
  readonly assertOpen?: (run: AssistantRun | null, write: 'start' | 'append' | 'complete') => void
}

/**
 * Every write has an id of its own, so one that was overtaken can be repeated. It keeps the goal that it began with: the
 * store refuses it once the user has steered the run elsewhere.
 */
export function createItemWriter({ runStore, scope, now, assertOpen }: ItemWriterNeeds) {
  function write<Result>(
    kind: 'start' | 'append' | 'complete',
    operation: (at: { readonly expected: AssistantRun['cursor']; readonly goalRevision: number }) => Promise<Result>,
  ): Promise<Result> {
    let goalRevision: number | undefined
    return atCurrentCursor(ATTEMPTS, async () => {
      const run = await runStore.getRun({ scope })
      assertOpen?.(run, kind)
      if (!run) throw runStoreError('SCOPE_INVALID', 'run does not exist')
      goalRevision ??= run.goal.revision
      return operation({ expected: run.cursor, goalRevision })
    })
  }

  return Object.freeze({
    start(facts: Omit<RunItemStart, 'schema' | 'scope' | 'startedAt'>): Promise<RunItem> {
      const item: RunItemStart = { schema: 'assistant-realtime-item-start-v1', scope, ...facts, startedAt: now() }
      return write('start', (at) => runStore.startItem({ ...at, item }))
    },
    /** Several pieces are flushed together. */
    append({ itemId, acceptedDeltaCount }: RunItem, piece: ItemPiece, ...followedBy: ItemPiece[]): Promise<RunItem> {
      const place = { scope, itemId, deltaIndex: acceptedDeltaCount + 1, now: now() }
      const more = followedBy.length > 0 && { followedBy }
      return write('append', (at) => runStore.appendItemDelta({ ...at, ...place, ...piece, ...more }))
    },
    /** One that is completed already stays as it is. */
    async complete(item: RunItem, finishReason: FinishReason, usage: TokenUsage): Promise<RunItem> {
      if (item.state === 'completed') return item
      const completion = { finishReason, usage, completedAt: now() }
      const end = { scope, itemId: item.itemId, finalDigest: item.contentDigest, completion }
      return write('complete', (at) => runStore.completeItem({ ...at, ...end }))
    },
  })
}

export type ItemWriter = ReturnType<typeof createItemWriter>
