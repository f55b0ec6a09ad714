/*
 * Checks the focus code from measuring the free region to planning camera moves, placing panels,
 * deferring a focus and handling the assistant's focus cues. Geometry cases share a 1000 by 600
 * viewport and one card, and each table row changes only what it is about. Frames and the
 * controller are replaced by plain functions, so the tests decide when a frame runs and when the
 * user acts.
 */
import { describe, expect, it } from 'vitest'
import { frameToScreen } from '#shared/canvas/scene/viewport.ts'
import { testNode, testSession } from '#shared/canvas/testing.ts'
import { boxedElement, testViewport } from '../../testing.ts'
import { createAssistantFocusCueController, type FocusCueNeeds } from './focus-cue-controller.ts'
import {
  fitViewportToNodes,
  planNodeFocusViewport,
  planTargetsFocusViewport,
  type NodeFocusRequest,
} from './focus-plans.ts'
import { scheduleNodeFocusAfterLayout } from './node-focus.ts'
import { placePanelBesideAnchor } from './placement.ts'
import { measureVisibleCanvasRegion } from './visible-region.ts'

const viewport = testViewport()
const insets = { left: 0, top: 0, right: 0, bottom: 0 }
const CARD = { x: 300, y: 200, width: 200, height: 100 }

// The canvas starts 100 pixels from the left of the page. A sidebar ending at 300 therefore covers
// 200 pixels of it, and the margin of 24 makes that 224. The corner panel starts at 524, so 500
// pixels stay free above it. Seventeen panels exceed the limit of 16, which yields an empty
// region.
it.each([
  ['a sidebar over the left edge', [boxedElement('', 0, 0, 300, 600)], { x: 224, y: 0, width: 776, height: 600 }],
  ['a sidebar beside the canvas', [boxedElement('', 0, 0, 100, 600)], { x: 0, y: 0, width: 1000, height: 600 }],
  ['a flat panel in a corner', [boxedElement('', 500, 524, 600, 76)], { x: 0, y: 0, width: 1000, height: 500 }],
  [
    'seventeen panels',
    Array.from({ length: 17 }, () => boxedElement('', 100, 0, 9, 9)),
    { x: 0, y: 0, width: 0, height: 0 },
  ],
])('finds the free region with %s', (_, overlayElements, visibleRect) => {
  const canvasElement = boxedElement('', 100, 0, 1000, 600)
  expect(measureVisibleCanvasRegion({ canvasElement, canvasSize: viewport, overlayElements }).visibleRect).toEqual(
    visibleRect,
  )
})

// The expected values are the card's frame on screen after the move. The card at x 2000 stops with
// its right edge at 984, which is 16 short of the viewport's edge. The card 1936 wide gets a zoom
// of 968 / 1936 = 0.5. An inset of 921 leaves 79 pixels, one below the smallest usable side.
it.each<[string, Partial<NodeFocusRequest>, unknown]>([
  ['stays for a node in view', { placement: 'reveal' }, 'already-visible'],
  [
    'moves only as far as it must',
    { placement: 'reveal', targetFrame: { ...CARD, x: 2000 } },
    { x: 784, y: 200, width: 200 },
  ],
  [
    'makes room for an editor',
    { placement: 'reveal', attachments: { top: 52, bottom: 350, minWidth: 900 } },
    { x: 366, y: 134, width: 200 },
  ],
  ['zooms out for a large node', { placement: 'reveal', targetFrame: { ...CARD, width: 1936 } }, { x: 16, width: 968 }],
  ['centres and zooms in', { attachments: { top: 72, bottom: 0, minWidth: 0 } }, { x: 200, y: 228, width: 600 }],
  ['gives up in a narrow gap', { insets: { ...insets, left: 921 } }, 'viewport-unavailable'],
])('the camera %s', (_, changes, expected) => {
  const request = { viewport, insets, targetFrame: CARD, ...changes }
  const plan = planNodeFocusViewport(request)
  // Wrapping the value in an array lets one matcher take both a status string and a partial frame.
  expect([plan.status === 'target' ? frameToScreen(request.targetFrame, plan.viewport) : plan.status]).toMatchObject([
    expected,
  ])
})

// The two cards span 300 to 500 across and 200 to 420 down, so their centre is (400, 310).
// Bringing it to the viewport's centre at (500, 300) needs the offset (100, -10).
it('centres several nodes in view only when asked, and never zooms in for them', () => {
  const request = { viewport, insets, targetFrames: [CARD, { ...CARD, y: 320 }], behavior: 'fit-affected' } as const
  expect(planTargetsFocusViewport(request).status).toBe('already-visible')
  expect(planTargetsFocusViewport({ ...request, centerTargets: true })).toMatchObject({
    viewport: { x: 100, y: -10, zoom: 1 },
  })
})

// The first anchor leaves 500 pixels on its right, enough for the 360 a panel needs. The second
// leaves only 300 on either side, so the panel goes above it, with its bottom set to 800 - 400.
it('puts a panel on the first side that has room', () => {
  const container = { width: 1200, height: 800 }
  expect(placePanelBesideAnchor({ left: 300, right: 700, top: 300, bottom: 500 }, container)).toEqual({ left: 700 })
  expect(placePanelBesideAnchor({ left: 300, right: 900, top: 400, bottom: 600 }, container)).toEqual({ bottom: 400 })
})

// The node lies at x 5000, out of view, so an undisturbed focus has to move the camera.
it.each([
  [0, 1],
  [1, 0],
])('a deferred focus after %i actions of the user moves %i times', (actions, expectedMoves) => {
  const { session } = testSession({ nodes: [testNode('text', 'n', { x: 5000 })] })
  session.setViewportMetrics(viewport)
  // Queued callbacks run only when the test takes them out, which leaves a gap between the two
  // frames for the user to act.
  const frames: (() => void)[] = []
  let [revision, moves] = [0, 0]
  const controller = {
    getUserInteractionRevision: () => revision,
    isCanvasGestureActive: () => false,
    navigateViewportTo: () => ++moves > 0,
  }
  scheduleNodeFocusAfterLayout({
    ...session,
    root: document.body,
    controller,
    nodeId: 'n',
    isCurrent: () => true,
    scheduleFrame: (run) => frames.push(run),
  })
  frames.shift()?.()
  // The first frame has passed its check by now, so only the check in the second can notice this
  // action.
  revision += actions
  frames.shift()?.()
  expect(moves).toBe(expectedMoves)
})

describe('a focus cue of the assistant', () => {
  const scope = { workspaceId: 'w', projectId: 'p', canvasId: 'c', threadId: 't', workflowScopeKey: 'here' }
  const cue = {
    cueId: 'cue',
    scope,
    actionKind: 'create-one',
    behavior: 'center-single',
    targetNodeIds: ['n'],
    userInteractionRevision: 3,
  }
  const willing: FocusCueNeeds = {
    workflowScopeKey: 'here',
    getCanvasRoot: () => document.body,
    getViewport: () => viewport,
    getNodeFrame: (id) => (id === 'gone' ? null : CARD),
    getOverlayElements: () => [],
    getUserInteractionRevision: () => 3,
    isUserInteractionActive: () => false,
    navigateViewportTo: () => true,
  }

  // The last two columns are the outcomes of the changed cue and of an unchanged cue with the same
  // id. "duplicate" in the second shows that the first attempt used up the id, which an active or
  // superseding user does too. After an invalid cue, a foreign scope, a pending presentation or a
  // missing target, the id can still be used.
  it.each<[object, Partial<FocusCueNeeds>, string, string]>([
    [{}, {}, 'started', 'duplicate'],
    [{ actionKind: 'arrange-selection', behavior: 'fit-affected' }, {}, 'already-visible', 'duplicate'],
    [{ targetNodeIds: ['n', 'm'] }, {}, 'invalid-cue', 'started'],
    [{ actionKind: 'focus-request', behavior: 'fit-affected' }, {}, 'invalid-cue', 'started'],
    [{ scope: { ...scope, workflowScopeKey: 'elsewhere' } }, {}, 'scope-mismatch', 'started'],
    [{ userInteractionRevision: 2 }, {}, 'user-interaction-superseded', 'duplicate'],
    [{}, { isUserInteractionActive: () => true }, 'user-interaction-active', 'duplicate'],
    [
      { presentation: 'edit-prompt' },
      { prepareTargetPresentation: (_, wanted) => wanted === 'inspect' },
      'presentation-pending',
      'started',
    ],
    [{ targetNodeIds: ['gone'] }, {}, 'target-missing', 'started'],
    [{}, { navigateViewportTo: () => false }, 'navigation-rejected', 'duplicate'],
  ])('%j with %o is %s, and a sound cue of that id then %s', (changes, needs, first, second) => {
    // Both cues go to the same controller, since the memory of used ids is what the second outcome
    // tests.
    const { focusVerifiedTargets } = createAssistantFocusCueController({ ...willing, ...needs })
    const outcomes = [focusVerifiedTargets({ ...cue, ...changes }), focusVerifiedTargets(cue)]
    expect(outcomes.map((outcome) => (outcome.status === 'rejected' ? outcome.reason : outcome.status))).toEqual([
      first,
      second,
    ])
  })
})

it('shows several nodes together, never enlarged, and keeps the view when there is no room', () => {
  const nodes = [testNode('text', 'a'), testNode('text', 'b', { x: 3000 })]
  const shown = fitViewportToNodes(nodes, viewport, insets)
  expect(shown.zoom).toBe(0.42)
  // The same node twice counts as several nodes, so this takes the group path, where the zoom
  // stops at 1.
  expect(fitViewportToNodes([nodes[0]!, nodes[0]!], viewport, insets).zoom).toBe(1)
  // An inset of 700 leaves 300 pixels, less than the 320 a group needs. The identity check shows
  // that the viewport is handed back and not copied.
  expect(fitViewportToNodes(nodes, viewport, { ...insets, left: 700 })).toBe(viewport)
  expect(fitViewportToNodes([], viewport, insets)).toBe(viewport)
})
