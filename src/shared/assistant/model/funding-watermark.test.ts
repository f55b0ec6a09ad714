/*
 * Replays observations through observeFunding and checks its three outcomes: taken, left out or
 * refused. Small factories build a valid task status, turn status or terminal snapshot for given
 * revisions, and a last argument overrides single fields. Each table row lists the steps that
 * build up a state from null, then the one step under test.
 */
import { expect, it } from 'vitest'
import type { FundingWatermark } from './funding-records.ts'
import { type FundingObservationKind, observeFunding } from './funding-watermark.ts'
import { changed, HEX, SOON } from './testing.ts'

/**
 * Carries funding and no charge ceiling, because model-task-v4 in the options below selects the
 * wallet form of the grant.
 */
const authorization = {
  taskId: 'task-1',
  clientTaskId: 'client-task-1',
  modelId: 'model',
  funding: 'per-turn-wallet-v1',
  maxTurns: 16,
} as const

/**
 * The revision doubles as the seconds digit, so revision 3 was updated at 00:00:03Z. This gives
 * equal revisions equal times, and works for single digits only.
 */
const funding = (fundingRevision: number, continuation = 'allowed') => ({
  continuation,
  fundingRevision,
  fundingUpdatedAt: `2026-01-01T00:00:0${fundingRevision}Z`,
  observedAt: '2026-01-01T00:00:09Z',
})

/**
 * State and close reason follow from the continuation, so a row that passes task_closed gets a
 * closed task without further overrides.
 */
const task = (fundingRevision: number, continuation = 'allowed', change: object = {}) => ({
  ok: true,
  protocol: 'model-task-v4',
  taskId: 'task-1',
  clientTaskId: 'client-task-1',
  modelId: 'model',
  state: continuation === 'task_closed' ? 'closed' : 'open',
  closeReason: continuation === 'task_closed' ? 'completed' : null,
  expiresAt: SOON,
  ...funding(fundingRevision, continuation),
  budget: {
    currency: 'points',
    funding: 'per-turn-wallet-v1',
    spentPoints: '0',
    reservedPoints: '0',
    unresolvedPoints: '0',
    maxTurns: 16,
    createdTurns: 1,
  },
  ...change,
})

const settlement = { state: 'settled', chargedPoints: '0.1' }
/**
 * Shared by snapshots and turn statuses, so both report the same ending unless a row overrides it.
 */
const END = { completionDigest: HEX, terminalSequence: 4 }

const snapshot = (turnRevision: number, fundingRevision: number, change: object = {}) => ({
  protocol: 'model-turn-funding-observation-v1',
  taskId: 'task-1',
  turnId: 'turn-1',
  ...END,
  turnRevision,
  ...funding(fundingRevision),
  taskExpiresAt: SOON,
  settlement,
  ...change,
})

const turn = (revision: number, fundingRevision: number, change: object = {}) => ({
  ok: true,
  protocol: 'model-turn-v2',
  taskId: 'task-1',
  turnId: 'turn-1',
  clientTurnId: 'client-turn-1',
  turnIndex: 1,
  state: 'completed',
  revision,
  phase: 'terminal',
  cancelRequested: false,
  ...END,
  code: null,
  completedAt: SOON,
  usage: { inputTokens: 1, outputTokens: 1, authoritative: true },
  settlement,
  resultExpiresAt: SOON,
  eventsExpiresAt: SOON,
  statusExpiresAt: SOON,
  ...funding(fundingRevision),
  ...change,
})

/**
 * Laid over an ended turn, this clears what belongs to an ending, so that the turn reads as under
 * way.
 */
const running = {
  state: 'running',
  phase: 'running',
  terminalSequence: null,
  completionDigest: null,
  completedAt: null,
  settlement: { state: 'reserved', chargedPoints: null },
}

type Step = readonly [FundingObservationKind, object]
const options = { authorization, expiresAt: SOON, taskProtocol: 'model-task-v4' } as const
const observe = (state: FundingWatermark | null, [kind, value]: Step) => observeFunding(state, { kind, value }, options)
/**
 * Carries only the state from step to step and does not look at whether a step was accepted.
 */
const after = (...steps: Step[]) =>
  steps.reduce<FundingWatermark | null>((state, step) => observe(state, step).state, null)

it.each<[string, Step[], Step, object]>([
  ['the first decision', [], ['task-status', task(3)], { fundingRevision: 3, continuation: 'allowed', sealed: false }],
  [
    'the same task, only looked at again',
    [['task-status', task(3)]],
    ['task-status', task(3, 'allowed', { observedAt: SOON })],
    {},
  ],
  [
    'a review',
    [['task-status', task(3)]],
    ['task-status', task(4, 'review_required')],
    { continuation: 'review_required' },
  ],
  ['the end', [['task-status', task(3)]], ['task-status', task(4, 'task_closed')], { sealed: true }],
  [
    'a status that adds to what the stream showed',
    [['terminal-snapshot', snapshot(2, 3)]],
    ['turn-status', turn(2, 3)],
    { turns: { 'turn-1': { revision: 2, terminal: { ...END, completedAt: SOON }, view: { settlement } } } },
  ],
  [
    'another settlement under a newer revision',
    [['turn-status', turn(2, 3)]],
    ['turn-status', turn(3, 3, { settlement: { state: 'released', chargedPoints: null } })],
    { turns: { 'turn-1': { revision: 3, view: { settlement: { state: 'released' } } } } },
  ],
])('takes %s', (_, steps, step, state) => {
  // A partial match: a row with an empty object checks acceptance alone, and the others name just
  // the fields that matter to them.
  expect(observe(after(...steps), step)).toMatchObject({ accepted: true, state })
})

// In the second row the snapshot has the newer funding revision, 4 against 3, but the older turn
// revision, 2 against 3. One older revision is enough to leave out the whole observation.
it.each<[string, Step[], Step]>([
  ['an older decision, whatever it says', [['task-status', task(3)]], ['task-status', task(2, 'task_closed')]],
  [
    'an older view of a turn, whatever it says of money',
    [['turn-status', turn(3, 3)]],
    ['terminal-snapshot', snapshot(2, 4)],
  ],
])('leaves out %s', (_, steps, step) => {
  const state = after(...steps)
  // The held state must come back unchanged, so an older task_closed does not seal the task.
  expect(observe(state, step)).toEqual({ accepted: false, state })
})

// Most rows repeat a revision with other facts. The closed task and the ended turns show the
// stricter rule: a newer revision does not excuse reopening a task, resuming a turn or changing
// its result. The unknown kind is cast to get past the type and reach the check at run time.
it.each<[string, Step[], Step]>([
  ['another decision of the same revision', [['task-status', task(3)]], ['task-status', task(3, 'review_required')]],
  [
    'another time of the same revision',
    [['task-status', task(3)]],
    ['task-status', task(3, 'allowed', { fundingUpdatedAt: SOON })],
  ],
  [
    'another ledger of the same revision',
    [['task-status', task(3)]],
    ['task-status', changed(task(3), 'budget.createdTurns', 2)],
  ],
  ['a closed task that opens', [['task-status', task(3, 'task_closed')]], ['task-status', task(4)]],
  ['an ended turn that goes on', [['turn-status', turn(2, 3)]], ['turn-status', turn(3, 4, running)]],
  [
    'an ended turn with another result',
    [['terminal-snapshot', snapshot(2, 3)]],
    ['turn-status', turn(3, 3, { completionDigest: 'b'.repeat(64) })],
  ],
  [
    'another settlement of the same revision',
    [['turn-status', turn(2, 3)]],
    ['turn-status', turn(2, 3, { settlement: { state: 'settled', chargedPoints: '0.2' } })],
  ],
  ['another task', [], ['task-status', task(3, 'allowed', { taskId: 'task-2' })]],
  [
    'a task that ends at another time',
    [],
    ['terminal-snapshot', snapshot(1, 1, { taskExpiresAt: '2026-01-01T02:00:00Z' })],
  ],
  ['an unknown kind', [], ['task-ack' as never, task(3)]],
])('refuses %s', (_, steps, step) => {
  // Built outside the expectation below, so an error in the preparing steps fails the test instead
  // of passing for the refusal.
  const state = after(...steps)
  expect(() => observe(state, step)).toThrow(/^MODEL_/)
})

// The held state has schema main-funding-watermark-v3, while model-task-v3 works with
// main-funding-watermark-v2. Revision 4 is newer than the held 3, so age is no reason to leave it
// out.
it('refuses a state that another protocol made', () => {
  const state = after(['task-status', task(3)])
  const value = { ...task(4), protocol: 'model-task-v3' }
  expect(() =>
    observeFunding(state, { kind: 'task-status', value }, { ...options, taskProtocol: 'model-task-v3' }),
  ).toThrow('MODEL_TURN_V2_UNCONFIRMED')
})
