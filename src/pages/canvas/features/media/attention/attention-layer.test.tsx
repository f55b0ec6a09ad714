/*
 * Renders the attention layer over a real editing session and follows its marks through a pan, a
 * key press and a change of run. The workspace is the session's core with a stubbed host and
 * controller, and the run comes from a store that the test replaces. Marks are read back from the
 * document, so hiding counts as well as unmounting.
 */
import { act } from 'react'
import { expect, it } from 'vitest'
import { testNode } from '#shared/canvas/testing.ts'
import { createStore } from '#shared/kit/store.ts'
import { press, render } from '#pages/ui/testing.tsx'
import { testEditing } from '../../editing/testing.ts'
import { testViewport } from '#pages/canvas/testing.ts'
import { WorkspaceContext } from '#pages/canvas/core/workspace-context.ts'
import type { Workspace } from '../../use-workspace.ts'
import { AssistantAttentionLayer } from './attention-layer.tsx'
import type { AssistantAttentionState, AttentionTarget } from './attention.ts'

const KINDS = { near: 'reading', far: 'writing', running: 'generating' } as const
const targets = Object.entries(KINDS).map(([nodeId, kind]): AttentionTarget => ({
  activityId: nodeId,
  nodeId,
  kind,
  userInteractionRevision: null,
}))
const stateOfRun = (runId: string): AssistantAttentionState => ({
  assistantCanvasAttention: { workflowScopeKey: 'scope', threadId: 'thread', runId, targets },
  conversationSurfaceState: 'ready',
  conversationSurfaceScopeKey: 'scope',
  activeConversationThreadId: 'thread',
  assistantRuntimeProcess: { runId },
})
/**
 * An interruption hides the parent of the marks at once, so marks below a hidden parent do not
 * count.
 */
const marked = () =>
  [...document.querySelectorAll<HTMLElement>(':not([hidden]) > [data-attention-node]')].map(
    ({ dataset }) => dataset.attentionNode,
  )

it('marks the nodes in sight until the user touches the canvas, and again in the next run', () => {
  const nodes = [testNode('text', 'near'), testNode('text', 'far', { x: 3000 }), testNode('image', 'running')]
  const { core, session } = testEditing({ nodes })
  // The layer attaches its listeners to this element in an effect, so it must be set before the
  // render.
  const root = (core.rootRef.current = document.createElement('div'))
  const workspace = {
    ...core,
    host: { runtime: { activeWorkflowScopeKey: 'scope' } },
    // The revision stays at 0 and the targets carry none, so here only the key press can
    // interrupt.
    getController: () => ({ getUserInteractionRevision: () => 0 }),
  } as unknown as Workspace
  const state = createStore(stateOfRun('first'))
  session.setViewport(testViewport())
  render(
    <WorkspaceContext value={workspace}>
      <AssistantAttentionLayer state={state} />
    </WorkspaceContext>,
  )
  expect(marked()).toEqual(['near'])
  // The pan takes the node at the origin out of sight and brings in the one at 3000. The
  // generating node gets no mark in either place.
  act(() => void session.setViewport(testViewport({ x: -2800 })))
  expect(marked()).toEqual(['far'])
  press('a', {}, root)
  expect(marked()).toEqual([])
  // The same activity ids count as new under another run id. The camera has not moved back, so
  // just the far node is marked.
  act(() => state.set(stateOfRun('second')))
  expect(marked()).toEqual(['far'])
})
