/*
 * Tests the run store with plain stored values: which runs a store keeps, which rule refuses a
 * damaged run, when a move still fits the live canvas, and when the copy of a loop run can be
 * read. The helpers build valid move runs on one shared canvas and target, and a case overrides
 * just the part it wants to break.
 */
import { expect, it, test } from 'vitest'
import { normalizeHarnessRun } from '../harness-run.ts'
import { canReplaceStoredRun, normalizeRunStore, runTargetContextMatches, upsertStoredRun } from './run-store.ts'
import { validateStoredRun } from './run-rules.ts'
import { testHarnessRun, testMoveRun } from './testing.ts'
import type { MoveTarget, ThreadKernelRun } from './types.ts'

const CANVAS = { workspaceId: 'w', projectId: 'p', canvasId: 'c', workflowScopeKey: 'k' }
const TARGET: MoveTarget = { nodeId: 'n', nodeType: 'tessary-v2-basic-text', beforeX: 10, beforeY: 20 }

const moveRun = (runId: string, fields: object = {}, createdAt = 1) =>
  testMoveRun(CANVAS, TARGET, { runId, fields, createdAt })

const ended = (runId: string, createdAt: number) =>
  moveRun(runId, { status: 'failed', terminal: { status: 'failed', reasonCode: 'stale', settledAt: 9 } }, createdAt)

/**
 * The order by thread is left empty, so the order expected below has to come from
 * normalizeRunStore and not from the input.
 */
function store(runs: readonly ThreadKernelRun[], activeRunIdByThread: object = {}) {
  const runsById = Object.fromEntries(runs.map((run) => [run.runId, run]))
  return { version: 2, scope: CANVAS, runsById, activeRunIdByThread, runOrderByThread: {}, updatedAt: 1 }
}

const read = (value: unknown) => normalizeRunStore(value, { canvasScope: CANVAS, now: 5 })

test('a store keeps the run that is going on and the newest that have ended', () => {
  // The ended runs r0 to r19 are created at 1 to 20 and the live one at 30, so r19 is the newest
  // of those that have ended.
  const runs = [moveRun('live', {}, 30), ...Array.from({ length: 20 }, (_, index) => ended(`r${index}`, index + 1))]
  const kept = read(store(runs, { t: 'live' }))
  // Of the 21 runs 16 stay: the 15 newest ended ones, r5 to r19 from old to new, and then the live
  // run.
  expect(kept.runOrderByThread.t).toEqual([...runs.slice(-15).map(({ runId }) => runId), 'live'])
  // A kept store has to survive JSON and a second read without change.
  expect(read(JSON.parse(JSON.stringify(kept)))).toEqual(kept)
  // The same unfinished run is dropped when no thread names it as active.
  expect(read(store([moveRun('live')])).runsById).toEqual({})
  expect(read({ ...store(runs, { t: 'live' }), scope: { ...CANVAS, canvasId: 'other' } }).runsById).toEqual({})

  // Once the live run has ended, its thread has no active run, and the store takes over the later
  // time 40.
  const settled = upsertStoredRun(kept, { ...ended('live', 30), updatedAt: 40 })
  expect([settled.activeRunIdByThread, settled.updatedAt]).toEqual([{}, 40])
  // An ended run stays as it is, even against a copy with a later updatedAt.
  expect(canReplaceStoredRun(ended('r', 1), { ...ended('r', 1), updatedAt: 9 })).toBe(false)
})

/**
 * With 'pending' this makes a pair that readConfirmation refuses, with 'not-required' the one it
 * accepts for this mode.
 */
const automatic = (status: string) => ({
  ...moveRun('r').confirmation,
  mode: 'low-risk-auto',
  status,
})

// The reason code is both the name of the case and the message expected. In the event case the id
// says 2 while the sequence is 1; in the digest case beforeX is 11 while the digest was made for
// 10.
it.each<[string, object]>([
  ['run-scope-mismatch', { scope: { ...CANVAS, canvasId: 'other', threadId: 't', runId: 'r' } }],
  ['terminal-binding-invalid', { status: 'failed' }],
  ['event-binding-invalid', { events: [{ sequence: 1, at: 1, kind: 'created', eventId: 'r:event:2:created' }] }],
  ['confirmation-binding-invalid', { confirmation: automatic('pending') }],
  ['context-digest-invalid', { context: { ...moveRun('r').context, target: { ...TARGET, beforeX: 11 } } }],
  ['success-run-invalid', { status: 'succeeded', terminal: { status: 'succeeded', reasonCode: 'done', settledAt: 2 } }],
  [
    'direct-run-plan-invalid',
    { plan: { revision: 1, updatedAt: 1, steps: [{ stepId: 's', summary: 's', status: 'pending' }] } },
  ],
])('a stored run is refused: %s', (reasonCode, fields) => {
  expect(() => validateStoredRun(moveRun('r', fields), 'r', CANVAS)).toThrow(reasonCode)
})

test('a move goes on only while its text stands where it stood', () => {
  const run = validateStoredRun(
    moveRun('r', { status: 'created', confirmation: automatic('not-required') }),
    'r',
    CANVAS,
  )
  // Stands exactly at the target's beforeX and beforeY, so that each later line breaks a single
  // condition: first the position, then the selection.
  const node = { id: 'n', type: TARGET.nodeType, x: 10, y: 20 }
  const live = { workflowScopeKey: 'k', selectedNodeIds: ['n'], nodes: [node] }
  expect(runTargetContextMatches(run, live)).toBe(true)
  expect(runTargetContextMatches(run, { ...live, nodes: [{ ...node, x: 11 }] })).toBe(false)
  expect(runTargetContextMatches(run, { ...live, selectedNodeIds: ['n', 'm'] })).toBe(false)
})

test('the copy of a loop run is read only when its parts agree', () => {
  const run = testHarnessRun()
  const kept = normalizeHarnessRun(run)!
  expect(kept.steps).toHaveLength(3)
  // Reading a copy again must give an equal copy.
  expect(normalizeHarnessRun(kept)).toEqual(kept)
  // A changed count of turns or a changed status is enough to give undefined rather than a
  // corrected copy.
  expect(normalizeHarnessRun({ ...run, usage: { ...run.usage, modelTurns: 3 } })).toBeUndefined()
  expect(normalizeHarnessRun({ ...run, status: 'succeeded' })).toBeUndefined()
})
