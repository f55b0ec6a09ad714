/*
 * Runs one prepared move of node b through the facade and checks the outcome, the position and the
 * reason given. The cases cover a repeat after a reload, an undo through the recovery record, the
 * user's own undo, and the states in which the canvas must stay as it is.
 */
import { expect, it } from 'vitest'
import { normalizeCanvasDraft } from '#shared/canvas/draft/canvas-draft.ts'
import { testGroup, testNode } from '#shared/canvas/testing.ts'
import { testFacade } from '../../facade/testing.ts'
import type { PreparedCanvasAction } from './prepared-action.ts'

/**
 * Carries no sceneRevision, so the revision is compared only in the runs that add one.
 */
const request: PreparedCanvasAction = {
  actionId: 'action-1',
  executionKey: 'execution-1',
  action: { type: 'v2_move_node', node: 'b', deltaX: 40, deltaY: 0 },
}

function openCanvas(stored?: object) {
  // Quarters are exact in binary, so 740.25 - 40 leads back to exactly 700.25. A move that cannot
  // be reversed exactly gets no recovery record.
  const nodes = [testNode('text', 'a'), testNode('text', 'b', { x: 700.25, y: 3 })]
  const page = testFacade(stored ? normalizeCanvasDraft(stored) : { nodes, groups: [testGroup('g', nodes)] })
  const place = () => page.session.readDraft().nodes[1]!.position
  // The trip through JSON keeps only what would survive being stored, as a reload does.
  const file = () => JSON.parse(JSON.stringify(page.session.flushDraft())) as object
  return {
    ...page,
    place,
    file,
    run: (change = {}) => page.facade.runPreparedAssistantCanvasAction({ ...request, ...change }),
  }
}

it('moves a node once, and the move is undone after a reload', () => {
  const first = openCanvas()
  const moved = first.run()
  expect(moved).toMatchObject({
    outcome: 'verified',
    mutationCount: 1,
    receipt: { status: 'verified', proposalId: 'action-1' },
  })
  expect(first.place()).toEqual({ x: 740.25, y: 3 })

  const later = openCanvas(first.file())
  // The stored receipt answers this run, so nothing is committed. The place before the move is
  // worked out as 740.25 - 40, which yields the same recovery as the first run.
  const repeated = later.run()
  expect(repeated).toMatchObject({ outcome: 'verified', mutationCount: 0, undoRecovery: moved.undoRecovery })
  const undone = later.facade.undoAssistantCanvasAction({
    canvasTransactionId: moved.canvasTransaction!.transactionId,
    executionKey: 'execution-1',
    undoTransactionId: 'undo-1',
    recovery: moved.undoRecovery,
  })
  expect(undone.status).toBe('undone')
  expect(later.place()).toEqual({ x: 700.25, y: 3 })
  // The receipt is still found after the undo, but node b is no longer where it says. The run is
  // blocked instead of moving the node a second time.
  expect(later.run()).toMatchObject({ outcome: 'blocked', mutationCount: 1, reason: 'receipt-post-state-mismatch' })
})

it('is one step of the undo of the user', () => {
  const { place, run, undo } = openCanvas()
  run()
  undo()
  expect(place()).toEqual({ x: 700.25, y: 3 })
})

it('leaves a canvas alone that has changed, is being changed, or lacks the node', () => {
  const { host, place, run, session } = openCanvas()
  const { sceneRevision } = host.getAssistantContextSource!()!.projection
  session.patchNodeContents(new Map([['a', { text: 'new' }]]))
  expect(run({ sceneRevision })).toMatchObject({ outcome: 'blocked', reason: 'canvas-revision-changed' })
  expect(run({ action: { ...request.action, node: 'gone' } })).toMatchObject({ reason: 'action-not-applied' })
  // One character more than the 160 that a key may have.
  expect(run({ executionKey: 'k'.repeat(161) })).toMatchObject({ reason: 'prepared-action-invalid' })
  session.sceneStore.beginGesture({ gestureId: 'drag', changedIds: [] })
  expect(run()).toMatchObject({ outcome: 'blocked', reason: 'active-gesture' })
  session.sceneStore.cancelGesture('drag')
  expect(place().x).toBe(700.25)
  // The text patch raised the revision by exactly one; the refused runs and the cancelled drag did
  // not raise it.
  expect(run({ sceneRevision: sceneRevision + 1 })).toMatchObject({ outcome: 'verified' })
})
