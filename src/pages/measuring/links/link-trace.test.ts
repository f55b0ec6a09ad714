/*
 * Checks the trace against a real scene session whose draft changes are passed to the hook hub.
 * Commits, drag and hover are bare stubs, so only the two counters for writing can move.
 */
import { expect, it } from 'vitest'
import { V2_INPUT_HANDLE_ID, V2_OUTPUT_HANDLE_ID } from '#shared/canvas/constants.ts'
import { createCanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import { testDraft, testNode } from '#shared/canvas/testing.ts'
import { createStore } from '#shared/kit/store.ts'
import { createHookHub } from '#shared/measuring/hook-hub.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import { traceLinkDrags } from './link-trace.ts'

it('notices what a drag that is given up must never do: write the canvas, or a link', () => {
  const hub = createHookHub()
  // The session reports to the same hub that the trace listens to; without this link draftSyncs
  // would stay at 0.
  const session = createCanvasSceneSession({
    draft: testDraft({ nodes: [testNode('text', 'a'), testNode('text', 'b')] }),
    onDraftChange: hub.hooks.onDraftSync,
  })
  const controller = { connectionDrag: createStore(null), hover: createStore(null) }
  const trace = traceLinkDrags({
    getCommits: () => ({ workspace: 0 }),
    listen: hub.listen,
    root: document.createElement('div'),
    workspace: { sceneStore: session.sceneStore, getController: () => controller },
  } as unknown as MeasuredCanvas)
  const read = () => {
    const { draftSyncs, relationshipWrites } = trace.read()
    return [draftSyncs, relationshipWrites]
  }
  expect(read()).toEqual([0, 0])
  session.patchNodeContent('a', { text: '改过' }, { persistence: 'persistent-system' })
  // A changed text is a draft change but leaves the links alone.
  expect(read()).toEqual([1, 0])
  expect(session.connectPorts('a', V2_OUTPUT_HANDLE_ID, 'b', V2_INPUT_HANDLE_ID)).toBe(true)
  // Connecting raises both: the draft goes from 1 to 2, the links from 0 to 1.
  expect(read()).toEqual([2, 1])
  trace.stop()
})
