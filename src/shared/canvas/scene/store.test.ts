/*
 * Checks the scene store on a scene of two text nodes, mostly by moving them along x. Every test
 * makes commands with move, wraps them with transaction and reads the outcome from the result, the
 * snapshot or the history. Covered are the refusal of a whole transaction, the effect of the
 * persistence class, the merging of named steps, gestures, and the messages to subscribers and
 * observers.
 */
import { expect, test } from 'vitest'
import { testNode, testScene } from '../testing.ts'
import { createDeltaCommand, type DeltaCommandSpec } from './commands.ts'
import { createSceneStore } from './store.ts'
import type { SceneCommand, SceneTransaction, TransactionActivity } from './types.ts'

function setUp(historyLimit?: number) {
  const store = createSceneStore(testScene({ nodes: [testNode('text', 'a'), testNode('text', 'b')] }), { historyLimit })
  let count = 0
  // The base revision is read when the transaction is made, so it must be made right before its
  // dispatch. Fields come last and can override it, which is how the tests produce a stale one.
  const transaction = (commands: SceneCommand[], fields: object = {}): SceneTransaction => ({
    transactionId: `t${(count += 1)}`,
    baseRevision: store.getSnapshot().sceneRevision,
    source: 'user',
    commands,
    ...fields,
  })
  // Copies the node as it is now and sets x to an absolute value. The command takes the node's id
  // as its own, so the inverse of a move of 'b' is called 'b:inverse'.
  function move(id: string, x: number, spec: Partial<DeltaCommandSpec> = {}) {
    const node = store.getSnapshot().nodesById.get(id)!
    const delta = { nodeUpserts: new Map([[id, { ...node, frame: { ...node.frame, x } }]]) }
    return createDeltaCommand({
      id,
      family: 'geometry',
      persistence: 'persistent-user',
      changedIds: [id],
      geometryChanged: true,
      delta,
      ...spec,
    })
  }
  const xOf = (id: string) => store.getSnapshot().nodesById.get(id)!.frame.x
  return { store, transaction, move, xOf }
}

const fail = () => {
  throw new Error('broken')
}

// Each row spoils the second command, the transaction or both, and names the expected reason. The
// row without commands also has a wrong base revision, which shows that emptiness is judged before
// staleness.
test.each<[object, object, string, string?]>([
  [{}, { baseRevision: 2.5 }, 'invalid-transaction'],
  [{}, { executionKey: '  ' }, 'invalid-transaction'],
  [{}, { commands: [], baseRevision: 3 }, 'empty-transaction'],
  [{}, { baseRevision: 3 }, 'stale-base-revision'],
  [{}, { commands: [null] }, 'invalid-command', 'invalid-command'],
  [{ family: 'other' }, {}, 'invalid-command', 'unsupported-command-family'],
  [{ invert: undefined }, {}, 'invalid-command', 'missing-inverse'],
  [{ changedIds: [''] }, {}, 'invalid-command', 'invalid-changed-ids'],
  [{ validate: () => ({ valid: false, reason: 'locked' }) }, {}, 'command-rejected', 'locked'],
  [{ validate: () => ({ valid: false }) }, {}, 'command-rejected', 'invalid-validation-reason'],
  [{ validate: fail }, {}, 'command-rejected', 'command-validation-threw'],
  [{ apply: () => null }, {}, 'command-failed'],
  [{ invert: fail }, {}, 'inverse-command-failed'],
  [
    { apply: (scene: object) => ({ ...scene, nodesById: new Map([['a', {}]]) }) },
    {},
    'command-failed',
    'invalid-resulting-snapshot',
  ],
])('a second command with %o in a transaction with %o keeps nothing: %s', (commandFields, fields, reason, detail) => {
  const { store, transaction, move } = setUp()
  const before = store.getSnapshot()
  // The first command is sound in each row that keeps the default list, so an unchanged snapshot
  // proves that a transaction is applied whole or not at all.
  const result = store.dispatchTransaction(transaction([move('a', 1), { ...move('b', 1), ...commandFields }], fields))
  expect(result).toMatchObject({ status: 'rejected', reason, currentRevision: 0, ...(detail && { detail }) })
  expect(store.getSnapshot()).toBe(before)
  expect(store.canUndo()).toBe(false)
})

test('the persistence class decides revision, draft sync and history', () => {
  const { store, transaction, move, xOf } = setUp(2)
  const dispatch = (...commands: SceneCommand[]) => store.dispatchTransaction(transaction(commands))
  // A transient edit is committed but leaves the revision at 0 and asks for no draft sync.
  expect(dispatch(move('a', 1, { persistence: 'transient' }))).toMatchObject({
    receipt: { nextRevision: 0, draftSyncRequired: false },
  })
  // Two commands make one transaction and raise the revision by one. Their inverses come in
  // reverse order, so that the last change is taken back first.
  expect(dispatch(move('a', 2, { family: 'product-bridge' }), move('b', 2))).toMatchObject({
    receipt: { nextRevision: 1, inverseCommands: [{ id: 'b:inverse' }, { id: 'a:inverse' }] },
    snapshot: { geometryRevision: 2, contentRevision: 0 },
  })
  dispatch(move('a', 3))
  dispatch(move('a', 4))
  // The limit is 2, so t2 has been dropped; t1 was transient and never entered the history.
  expect(store.getHistorySnapshot()).toMatchObject({ transactionIds: ['t3', 't4'], cursor: 2 })

  store.undo({ transactionId: 'undo' })
  // A transaction id counts once: the repeated undo does nothing, and 'a' stays at 3 instead of
  // going back to 2.
  expect(store.undo({ transactionId: 'undo' }).status).toBe('duplicate')
  // A system edit leaves the redo step in place, whereas the user edit after it discards it.
  dispatch(move('b', 9, { persistence: 'persistent-system' }))
  expect([xOf('a'), store.canRedo()]).toEqual([3, true])
  dispatch(move('b', 10))
  expect(store.redo({ transactionId: 'redo' })).toMatchObject({ reason: 'nothing-to-redo' })
})

test('edits that name one step are undone as one, whatever else was edited between them', () => {
  const { store, transaction, move, xOf } = setUp()
  const dispatch = (id: string, x: number, step?: string) =>
    store.dispatchTransaction(transaction([move(id, x)], { step }))
  const steps = () => store.getHistorySnapshot().transactionIds.length
  dispatch('a', 1, 'stay')
  dispatch('b', 5)
  dispatch('a', 2, 'stay')
  // Both moves named 'stay' go back together, from 2 to 0, although the move of 'b' came between
  // them. That move stays, and the redo leads straight to 2.
  store.undo({ transactionId: 'undo' })
  expect([xOf('a'), xOf('b')]).toEqual([0, 5])
  store.redo({ transactionId: 'redo' })
  expect([xOf('a'), steps()]).toEqual([2, 2])

  // The unnamed move touches 'a' itself, so the next 'stay' cannot join the earlier one and
  // becomes a fourth step. Undoing it gives 3, not 0.
  dispatch('a', 3)
  dispatch('a', 4, 'stay')
  expect(steps()).toBe(4)
  store.undo({ transactionId: 'undo 2' })
  expect(xOf('a')).toBe(3)
  // The first move drops the step that could be redone and adds its own. The second brings 'b'
  // back to 5, where this step began, so the step vanishes and three remain.
  dispatch('b', 6, 'other stay')
  dispatch('b', 5, 'other stay')
  expect(steps()).toBe(3)
})

test('a gesture holds back what would disturb it, and its commit is one undo step', () => {
  const { store, transaction, move, xOf } = setUp()
  // Taken before the gesture, because the transient move will already have brought 'a' to 50 by
  // the time of the commit. An inverse made then would lead back to 50, not 0.
  const backToStart = { nodeUpserts: new Map([['a', store.getSnapshot().nodesById.get('a')!]]) }
  store.beginGesture({ gestureId: 'drag', changedIds: ['a'] })
  // While the gesture holds 'a', a transient move of it passes and a user move of it conflicts.
  // The free node 'b' can be moved by the user, but not by the assistant or through
  // dispatchImmediate. A second gesture and an undo are rejected.
  const results = [
    store.beginGesture({ gestureId: 'other', changedIds: [] }),
    store.dispatchTransaction(transaction([move('a', 50, { persistence: 'transient' })])),
    store.dispatchTransaction(transaction([move('a', 7)])),
    store.dispatchTransaction(transaction([move('b', 7)])),
    store.dispatchTransaction(transaction([move('b', 8)], { source: 'assistant' })),
    store.dispatchImmediate(transaction([move('b', 8)])),
    store.undo({ transactionId: 'early' }),
  ]
  expect(results.map(({ status }) => status)).toEqual([
    'rejected',
    'committed',
    'conflict',
    'committed',
    'busy',
    'busy',
    'rejected',
  ])

  const commit = transaction([move('a', 50, { inverseDelta: backToStart })])
  expect(store.commitGesture({ gestureId: 'drag', transaction: commit }).status).toBe('committed')
  // The commit used up its transaction id, so sending the same transaction again changes nothing.
  expect(store.dispatchImmediate(commit).status).toBe('duplicate')
  store.undo({ transactionId: 'undo' })
  expect(xOf('a')).toBe(0)
  store.redo({ transactionId: 'redo' })
  expect(xOf('a')).toBe(50)
})

test('subscribers hear of a cancelled gesture, and observers of every dispatch', () => {
  const { store, transaction, move } = setUp()
  const gestureStates: boolean[] = []
  const activities: TransactionActivity[] = []
  store.subscribe(() => gestureStates.push(store.hasActiveGesture()))
  store.observeTransactions((activity) => activities.push(activity))
  store.beginGesture({ gestureId: 'pan', changedIds: [] })
  store.dispatchImmediate(transaction([move('a', 1)]))
  store.cancelGesture('pan')
  // One call only: neither the beginning of the gesture nor the busy dispatch told the
  // subscribers. When they hear of the cancellation, the gesture is already over.
  expect(gestureStates).toEqual([false])

  // Forty changed ids go in, but the activity lists no more than 32 of them.
  store.dispatchTransaction(
    transaction([move('a', 1, { changedIds: Array.from({ length: 40 }, (_, index) => `n${index}`) })]),
  )
  // The revision is 1 by now, so base 0 is stale. Observers hear of this refusal just as of the
  // busy dispatch.
  store.dispatchTransaction(transaction([move('a', 2)], { baseRevision: 0 }))
  expect(
    activities.map(({ status, code, sceneRevisionAfter, nodeIds }) => [
      status,
      code,
      sceneRevisionAfter,
      nodeIds.length,
    ]),
  ).toEqual([
    ['busy', 'CANVAS_BUSY', 0, 1],
    ['completed', 'NONE', 1, 32],
    ['rejected', 'CANVAS_REVISION_CHANGED', 1, 1],
  ])
})
