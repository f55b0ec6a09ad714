import { expect, it, test } from 'vitest'
import { normalizeHarnessRun } from '../harness-run.ts'
import { moveActionDigest, moveContextDigest } from './run-digests.ts'
import { canReplaceStoredRun, normalizeRunStore, runTargetContextMatches, upsertStoredRun } from './run-store.ts'
import { validateStoredRun } from './run-rules.ts'
import type { MoveTarget, ThreadKernelRun } from './types.ts'

const CANVAS = { workspaceId: 'w', projectId: 'p', canvasId: 'c', workflowScopeKey: 'k' }
const TARGET: MoveTarget = { nodeId: 'n', nodeType: 'tessary-v2-basic-text', beforeX: 10, beforeY: 20 }

/** A run that waits until the user lets it move the selected text. */
function moveRun(runId: string, fields: object = {}, createdAt = 1): ThreadKernelRun {
  const scope = { ...CANVAS, threadId: 't', runId }
  const context = {
    workflowScopeKey: 'k',
    capturedAt: 1,
    selectedNodeIds: ['n'],
    target: TARGET,
    contextDigest: moveContextDigest(scope, TARGET),
  }
  return {
    version: 2,
    runId,
    scope,
    kind: 'move-selected-text-right-40',
    status: 'waiting-confirmation',
    context,
    createdAt,
    updatedAt: createdAt,
    goalSummary: '向右移动',
    sourceRequestId: 'request',
    events: [{ sequence: 1, at: createdAt, kind: 'created', eventId: `${runId}:event:1:created` }],
    action: {
      actionId: 'a',
      actionType: 'v2_move_node',
      deltaX: 40,
      deltaY: 0,
      risk: 'low-risk-organize',
      targetNodeId: 'n',
      expectedAfterX: 50,
      expectedAfterY: 20,
      executionKey: 'e',
      state: 'prepared',
    },
    confirmation: {
      confirmationId: 'c',
      mode: 'ask-each-step',
      status: 'pending',
      actionDigest: moveActionDigest(scope, 'a', context),
    },
    ...fields,
  } as ThreadKernelRun
}

const ended = (runId: string, createdAt: number) =>
  moveRun(runId, { status: 'failed', terminal: { status: 'failed', reasonCode: 'stale', settledAt: 9 } }, createdAt)

function store(runs: readonly ThreadKernelRun[], activeRunIdByThread: object = {}) {
  const runsById = Object.fromEntries(runs.map((run) => [run.runId, run]))
  return { version: 2, scope: CANVAS, runsById, activeRunIdByThread, runOrderByThread: {}, updatedAt: 1 }
}

const read = (value: unknown) => normalizeRunStore(value, { canvasScope: CANVAS, now: 5 })

test('a store keeps the run that is going on and the newest that have ended', () => {
  const runs = [moveRun('live', {}, 30), ...Array.from({ length: 20 }, (_, index) => ended(`r${index}`, index + 1))]
  const kept = read(store(runs, { t: 'live' }))
  expect(kept.runOrderByThread.t).toEqual([...runs.slice(-15).map(({ runId }) => runId), 'live'])
  expect(read(JSON.parse(JSON.stringify(kept)))).toEqual(kept)
  expect(read(store([moveRun('live')])).runsById).toEqual({})
  expect(read({ ...store(runs, { t: 'live' }), scope: { ...CANVAS, canvasId: 'other' } }).runsById).toEqual({})

  const settled = upsertStoredRun(kept, { ...ended('live', 30), updatedAt: 40 })
  expect([settled.activeRunIdByThread, settled.updatedAt]).toEqual([{}, 40])
  expect(canReplaceStoredRun(ended('r', 1), { ...ended('r', 1), updatedAt: 9 })).toBe(false)
})

const automatic = (status: string) => ({
  ...moveRun('r').confirmation,
  mode: 'low-risk-auto',
  status,
})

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
  const node = { id: 'n', type: TARGET.nodeType, x: 10, y: 20 }
  const live = { workflowScopeKey: 'k', selectedNodeIds: ['n'], nodes: [node] }
  expect(runTargetContextMatches(run, live)).toBe(true)
  expect(runTargetContextMatches(run, { ...live, nodes: [{ ...node, x: 11 }] })).toBe(false)
  expect(runTargetContextMatches(run, { ...live, selectedNodeIds: ['n', 'm'] })).toBe(false)
})

test('the copy of a loop run is read only when its parts agree', () => {
  const step = (stepId: string) => ({ stepId, purpose: 'p', status: 'pending', riskClass: 'read-only', updatedAt: 1 })
  const run = {
    version: 1,
    runId: 'r',
    workflowScopeKey: 'k',
    kind: 'model-task',
    status: 'running',
    planRevision: 1,
    createdAt: 1,
    updatedAt: 1,
    steps: ['a', 'b', 'c', 'd'].map(step),
    goal: { goalId: 'g', goalVersion: 1, sourceRequestId: 's', summary: '画猫', createdAt: 1, workflowScopeKey: 'k' },
    context: { contextRevision: 1, capturedAt: 1, projectUpdatedAt: 0, workflowScopeKey: 'k' },
    budget: {
      deadlineAt: 9,
      maxActionBatches: 1,
      maxCostBearingActions: 0,
      maxModelTurns: 2,
      maxPlanSteps: 3,
      maxRecoveryAttempts: 1,
    },
    usage: { actionBatches: 0, costBearingActions: 0, modelTurns: 2, recoveryAttempts: 0 },
  }
  const kept = normalizeHarnessRun(run)!
  expect(kept.steps).toHaveLength(3)
  expect(normalizeHarnessRun(kept)).toEqual(kept)
  expect(normalizeHarnessRun({ ...run, usage: { ...run.usage, modelTurns: 3 } })).toBeUndefined()
  expect(normalizeHarnessRun({ ...run, status: 'succeeded' })).toBeUndefined()
})
