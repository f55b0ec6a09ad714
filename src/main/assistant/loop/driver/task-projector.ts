/*
 * Stores a finished answer as one item of the run, in pieces of limited size, so that a repeated
 * call goes on where an earlier one stopped. The item id is derived from the run scope, so calls
 * for the same scope meet the same item. `finalize` finds or starts that item, appends what is
 * still lacking and then completes it. Each of these writes goes through `write`, which reads the
 * run anew to get its cursor.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { AssistantRun, RunItem } from '../../records/runs/types.ts'
import type { RuntimeStore } from '../../store/types.ts'
import { findRunItem } from '../../tasks/final-answer.ts'
import { withRunCursor } from '../kernel/journal-port.ts'

/**
 * Counted in code points, not in UTF-16 units: 4,000 emoji of two units each fill one delta with
 * 8,000 units, which is why `firstPiece` cuts at twice this number first.
 */
const MAX_DELTA_CODE_POINTS = 4_000

export interface ProjectorStore {
  readonly runStore: Pick<
    RuntimeStore['runStore'],
    'getRun' | 'readItems' | 'startItem' | 'appendItemDelta' | 'completeItem'
  >
}

export interface HarnessTaskProjector {
  /** Writes the answer as the run's item; an interrupted one is continued. */
  readonly finalize: (
    output: string,
    expected: { readonly itemId: string },
  ) => Promise<{ readonly kind: 'final'; readonly item: RunItem }>
}

export const finalItemIdOf = (scope: RunScope): string =>
  `main-final-${digest('assistant-main-final-item-v1', scope).slice(0, 32)}`

function failIdentity(): never {
  throw codedError('HARNESS_FINAL_ITEM_IDENTITY')
}

/** No more code points than one delta takes, and no half character at the end. */
const firstPiece = (text: string): string =>
  Array.from(text.slice(0, 2 * MAX_DELTA_CODE_POINTS))
    .slice(0, MAX_DELTA_CODE_POINTS)
    .join('')

export function createHarnessTaskProjector({
  runtimeStore,
  scope,
  clock,
}: {
  readonly runtimeStore: ProjectorStore
  readonly scope: RunScope
  readonly clock: () => number
}): HarnessTaskProjector {
  const { runStore } = runtimeStore
  const itemId = finalItemIdOf(scope)

  // The run is read right before each operation, because the write before it may have moved the
  // cursor. A run that cannot be found fails like a wrong item id.
  const write = <Result>(operation: (run: AssistantRun) => Promise<Result>): Promise<Result> =>
    withRunCursor(async () => operation((await runStore.getRun({ scope })) ?? failIdentity()))

  const start = () =>
    write(({ cursor, goal }) =>
      runStore.startItem({
        expected: cursor,
        goalRevision: goal.revision,
        item: {
          schema: 'assistant-realtime-item-start-v1',
          scope,
          itemId,
          kind: 'final-answer',
          source: 'provider-answer',
          startedAt: clock(),
        },
      }),
    )

  return Object.freeze<HarnessTaskProjector>({
    async finalize(output, expected) {
      if (typeof output !== 'string' || output === '' || expected.itemId !== itemId) return failIdentity()
      let item = (await findRunItem(runStore, scope, itemId)) ?? (await start())
      // The stored text must be the beginning of this answer: after "Hel", "Hello" goes on with
      // "lo", while "Hi" is refused before anything is appended.
      if (!output.startsWith(item.content)) return failIdentity()
      // A plain answer of 9,000 characters takes three rounds, of 4,000, 4,000 and 1,000. If the
      // text is already whole, no round runs.
      while (item.content.length < output.length) {
        const { content, acceptedDeltaCount } = item
        const delta = firstPiece(output.slice(content.length))
        const deltaIndex = acceptedDeltaCount + 1
        item = await write(({ cursor, goal }) =>
          runStore.appendItemDelta({
            expected: cursor,
            scope,
            goalRevision: goal.revision,
            itemId,
            deltaIndex,
            delta,
            now: clock(),
          }),
        )
      }
      const { contentDigest } = item
      // An item that an earlier call completed is returned as it is, without a second completion.
      if (item.state !== 'completed') {
        item = await write(({ cursor, goal }) =>
          runStore.completeItem({
            expected: cursor,
            scope,
            goalRevision: goal.revision,
            itemId,
            finalDigest: contentDigest,
            completion: { finishReason: 'stop', usage: { status: 'unknown' }, completedAt: clock() },
          }),
        )
      }
      return Object.freeze({ kind: 'final', item })
    },
  })
}
