/*
 * Checks the two halves of the attention logic without a canvas. The source is driven by replacing
 * the state in a store, and the interruptions by calling visible with changing runs, targets and
 * revisions. The interruption checks build on one another, so their order matters.
 */
import { expect, it } from 'vitest'
import { createStore } from '#shared/kit/store.ts'
import { createAttentionInterruptions, createAttentionSource, type AssistantAttentionState } from './attention.ts'

const target = (activityId: string, userInteractionRevision: number | null = null) =>
  ({ activityId, nodeId: activityId, kind: 'reading', userInteractionRevision }) as const
const attention = {
  workflowScopeKey: 'scope',
  threadId: 'thread',
  runId: 'run',
  targets: [target('a'), target('b', 3)],
}
const state: AssistantAttentionState = {
  assistantCanvasAttention: attention,
  conversationSurfaceState: 'ready',
  conversationSurfaceScopeKey: 'scope',
  activeConversationThreadId: 'thread',
  assistantRuntimeProcess: { runId: 'run' },
}

// An equal copy must yield the original object, while a different thread, run or surface state
// must yield null.
it.each([
  [{ assistantCanvasAttention: structuredClone(attention) }, attention],
  [{ activeConversationThreadId: 'other' }, null],
  [{ assistantRuntimeProcess: { runId: 'other' } }, null],
  [{ conversationSurfaceState: 'loading' }, null],
])('shows only the attention of the run in view (%#)', (change, expected) => {
  const store = createStore(state)
  const source = createAttentionSource(store, 'scope')
  // Makes the source remember the original; without this read the copy would be the first value it
  // sees and would be returned itself.
  source.getSnapshot()
  store.set({ ...state, ...change })
  expect(source.getSnapshot()).toBe(expected)
})

it('keeps interrupted marks away for the rest of their run', () => {
  const { interrupt, visible } = createAttentionInterruptions()
  const shown = (change: object, revision: number | null) =>
    visible({ ...attention, ...change }, 'scope', revision).map(({ activityId }) => activityId)
  // Target b was read at revision 3, so revision 4 interrupts it, and going back to 3 does not
  // revive it.
  expect([shown({}, 3), shown({}, 4), shown({}, 3)]).toEqual([['a', 'b'], ['a'], ['a']])
  interrupt(attention)
  // Target a stays interrupted, while c appeared after the interruption and is shown.
  expect(shown({ targets: [target('a'), target('c')] }, 3)).toEqual(['c'])
  // A new run forgets the old marks. The null revision then interrupts both targets.
  expect([shown({ runId: 'next' }, 3), shown({ runId: 'next' }, null)]).toEqual([['a', 'b'], []])
})
