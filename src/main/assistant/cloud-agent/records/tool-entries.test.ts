/*
 * Drives the steps of a tool call through a process store, one named operation after another. A
 * step is an operation's name, alone or with changed fields, and `take` fills in the rest from a
 * table of valid inputs, so a case states only where it leaves the valid course. Named lists of
 * steps bring a call to a certain point before the step under test. The cases cover the full
 * course, settling without a claim by the page, refusals, a late report, and calls that belong to
 * another family.
 */
import { describe, expect, it } from 'vitest'
import { CALL, hash, openRunStore, REQUEST, START, START_V2, startRun, type TestStore } from '../store/testing.ts'
import { toolNameDigest } from './tool-families.ts'

/**
 * A change that turns out to need no move: zero mutations are expected, which fits the zero in
 * `RESULT`.
 */
const PREPARATION = {
  capabilityId: 'canvas-move-selected-v1',
  executionKey: 'key',
  actionId: 'action',
  canvasTransactionId: 'transaction',
  undoTransactionId: 'undo',
  intentDigest: hash('intent'),
  assistantModeId: 'low-risk-auto',
  toolGrantDigest: hash('grant'),
  binding: { canvas: 1 },
  intent: { action: 'arrange' },
  safeProjection: {
    schema: 'assistant-provider-canvas-tool-projection-v1',
    action: 'arrange',
    targetCount: 3,
    summary: '排列 3 个节点',
  },
  expectedMutationCount: 0,
}
/**
 * Names the execution key and intent digest of the preparation once more. The store compares both,
 * so a result with another pair is refused even if the input around it is right.
 */
const RESULT = {
  status: 'already-arranged',
  mutationCount: 0,
  summary: '已经排好',
  executionKey: 'key',
  intentDigest: PREPARATION.intentDigest,
  resultDigest: hash('result'),
  readbackDigest: hash('readback'),
}
/**
 * The readback digest is taken out, not set to undefined, because a key that is present counts
 * even without a value.
 */
const rejected = (status: string, reasonCode: string) => {
  const { readbackDigest: _readback, ...result } = RESULT
  return { ...result, status, reasonCode }
}

/**
 * The pair by which the owner steps after the preparation show which change they mean.
 */
const OWNER = { executionKey: 'key', intentDigest: PREPARATION.intentDigest }
/**
 * Valid extra fields for each operation; one that is not listed gets just the call and the time.
 * The receipt says "succeeded" because that is the outcome which "already-arranged" stands for.
 */
const INPUTS = {
  prepareToolOwner: { preparation: PREPARATION },
  claimToolOwner: { ...OWNER, modelCallRef: 'call-a' },
  reportToolOwner: { ...OWNER, result: RESULT },
  settlePreparedToolOwner: { ...OWNER, modelCallRef: 'call-a', result: rejected('rejected', 'USER_REJECTED') },
  recordToolReceipt: { status: 'succeeded', receiptId: 'r', resultItemId: 'i', resultDigest: hash('text') },
}
type Step = keyof TestStore | readonly [keyof TestStore, object]

/**
 * Later spreads win: the table adds to the call, and the fields of the step replace those of the
 * table. A stop and the end concern the whole run, so they are given the request without a call.
 */
async function take(store: TestStore, step: Step): Promise<unknown> {
  const [name, change] = typeof step === 'string' ? [step, {}] : step
  const call = name === 'recordCancelRequested' || name === 'recordTerminal' ? REQUEST : CALL
  const input = { ...call, now: 2000, ...(INPUTS as Record<string, object>)[name], ...change }
  return (store[name] as (given: object) => Promise<unknown>)(input)
}

/**
 * Leaves the call requested but not begun, in a store opened for this one case.
 */
async function withCall(name = 'tessary_canvas_arrange_selected', start = START) {
  const store = openRunStore()
  await startRun(store, start)
  await store.recordToolRequest({ ...CALL, requestSequence: 1, nameDigest: toolNameDigest(name), now: 1003 })
  return store
}

const BEGUN = ['beginToolExecution'] as const
const PREPARED = [...BEGUN, 'prepareToolOwner'] as const
const CLAIMED = [...PREPARED, 'claimToolOwner'] as const
const REPORTED = [...CLAIMED, 'reportToolOwner'] as const
/**
 * Goes from the start straight to the receipt, which is allowed while the call has no owner.
 */
const READY = [...BEGUN, 'recordToolReceipt'] as const
const END = ['recordTerminal', { reasonCode: 'LOST' }] as const
const STOP = 'recordCancelRequested'

it('takes a change of the canvas from its request to its posted result, each step once', async () => {
  const store = await withCall()
  expect(await take(store, 'beginToolExecution')).toMatchObject({ status: 'started' })
  // The first start may still be at work or may have been lost. The second is told "uncertain", so
  // it cannot take the work for its own.
  expect(await take(store, 'beginToolExecution')).toMatchObject({ status: 'uncertain' })
  // Both rounds expect the same status, as an equal preparation is answered from the stored one.
  for (const status of ['prepared', 'prepared']) {
    expect(await take(store, 'prepareToolOwner')).toMatchObject({ status, tool: { owner: { actionRef: 'action' } } })
  }
  // The execution is handed out both times; the disposition alone tells who made the claim.
  for (const claimDisposition of ['transitioned', 'replay']) {
    expect(await take(store, 'claimToolOwner')).toMatchObject({ claimDisposition, execution: PREPARATION })
  }
  for (const _each of [1, 2]) expect(await take(store, 'reportToolOwner')).toMatchObject({ result: RESULT })
  const owner = { state: 'reported', sideEffectBoundaryCrossed: true, claimedAt: 2000, result: { mutationCount: 0 } }
  // `take` always sends `now`, which a read does not accept. Setting it to undefined leaves the
  // key in place, so it is still unknown, and the read below goes to the store directly.
  const reading = await take(store, ['readToolOwner', { now: undefined }]).catch(String)
  expect(reading).toContain('unknown keys')
  const read = await store.readToolOwner(CALL)
  expect(read).toMatchObject({ status: 'reported', execution: PREPARATION, result: RESULT, tool: { owner } })
  // The transaction ids may appear in `execution` alone, never in the state or the tool shown
  // beside it.
  expect(JSON.stringify([read.state, read.tool])).not.toMatch(/ownerExecution|canvasTransactionId/)
  expect(await take(store, 'recordToolReceipt')).toMatchObject({
    tools: [{ submissionState: 'ready', receiptId: 'r' }],
  })
  expect(await take(store, 'beginToolExecution')).toMatchObject({ status: 'settled' })
  // The rows run in order on one call. Submitting and its retry are each taken twice to show that
  // a repeat changes nothing. A result may go from "ready" to "submitted" directly, and a late
  // "submitting" does not take it back.
  for (const [step, submissionState] of [
    ['recordToolSubmitting', 'submitting'],
    ['recordToolSubmitting', 'submitting'],
    ['recordToolSubmissionRetryable', 'ready'],
    ['recordToolSubmissionRetryable', 'ready'],
    ['recordToolSubmitted', 'submitted'],
    ['recordToolSubmitting', 'submitted'],
  ] as const) {
    expect(await take(store, step)).toMatchObject({ tools: [{ submissionState }] })
  }
  // Once posted, a result cannot become ready again: "submitted" is neither the state this step
  // starts from nor the one it leads to.
  await expect(take(store, 'recordToolSubmissionRetryable')).rejects.toThrow('TRANSITION_INVALID')
})

describe('a prepared change that never reached the page', () => {
  // The last column is null where the settlement must succeed. The result has to fit what became
  // of the run: after the end "failed" is accepted, while "rejected" is not.
  it.each<readonly [string, readonly Step[], object, string | null]>([
    ['refused by the user', [], rejected('rejected', 'USER_REJECTED'), null],
    ['cancelled with a stop', [STOP], rejected('cancelled', 'USER_CANCELLED'), null],
    ['failed after the end', [END], rejected('failed', 'CANVAS_ACTION_FAILED'), null],
    ['cancelled after a stop and the end', [STOP, END], rejected('cancelled', 'USER_CANCELLED'), null],
    ['refused after the end', [END], rejected('rejected', 'USER_REJECTED'), 'TRANSITION_INVALID'],
    ['failed for the wrong reason', [], rejected('failed', 'USER_REJECTED'), 'TRANSITION_INVALID'],
    ['arranged', [], RESULT, 'TRANSITION_INVALID'],
  ])('is settled when %s', async (_name, before, result, refusal) => {
    const store = await withCall()
    for (const step of [...PREPARED, ...before]) await take(store, step)
    const settle = () => take(store, ['settlePreparedToolOwner', { result }])
    if (refusal) return expect(settle()).rejects.toThrow(refusal)
    // The settlement writes a claim too, but the boundary stays uncrossed, because the change was
    // never given to the page.
    const owner = { state: 'reported', sideEffectBoundaryCrossed: false }
    // The second round meets the stored report and must get the same answer.
    for (const _each of [1, 2]) expect(await settle()).toMatchObject({ status: 'reported', result, tool: { owner } })
  })
})

// Each row names the steps before, the step that must fail and its code. The text is matched as a
// part of the message, so "CONFLICT" also fits "IDENTITY_CONFLICT". A preparation may precede the
// start, which is why the claim, and not the preparation, fails in that row.
it.each<readonly [string, readonly Step[], Step, string]>([
  ['an unknown call', [], ['beginToolExecution', { toolCallId: 'call-2' }], 'TRANSITION_INVALID'],
  ['a start after a stop', [STOP], 'beginToolExecution', 'TRANSITION_INVALID'],
  [
    'another preparation',
    PREPARED,
    ['prepareToolOwner', { preparation: { ...PREPARATION, actionId: 'x' } }],
    'CONFLICT',
  ],
  ['a preparation after the end', [END], 'prepareToolOwner', 'TRANSITION_INVALID'],
  ['a claim by another model call', PREPARED, ['claimToolOwner', { modelCallRef: 'call-b' }], 'IDENTITY_CONFLICT'],
  ['a claim of another change', PREPARED, ['claimToolOwner', { executionKey: 'x' }], 'IDENTITY_CONFLICT'],
  ['a claim before the start', ['prepareToolOwner'], 'claimToolOwner', 'TRANSITION_INVALID'],
  ['a report that nobody claimed', PREPARED, 'reportToolOwner', 'TRANSITION_INVALID'],
  ['another report', REPORTED, ['reportToolOwner', { result: { ...RESULT, summary: 'x' } }], 'IDENTITY_CONFLICT'],
  ['a receipt before the report', CLAIMED, 'recordToolReceipt', 'TRANSITION_INVALID'],
  [
    'a receipt that differs from the report',
    REPORTED,
    ['recordToolReceipt', { status: 'failed' }],
    'TRANSITION_INVALID',
  ],
  ['a second receipt', READY, 'recordToolReceipt', 'TRANSITION_INVALID'],
  ['posting no result', BEGUN, 'recordToolSubmitting', 'TRANSITION_INVALID'],
  ['posting after a stop', [...READY, STOP], 'recordToolSubmitting', 'TRANSITION_INVALID'],
])('refuses %s', async (_name, before, step, refusal) => {
  const store = await withCall()
  // A throw in here fails the case, so the refusal below can only belong to the last step.
  for (const each of before) await take(store, each)
  await expect(take(store, step)).rejects.toThrow(refusal)
})

it('reports a claimed change after a stop and the end: the canvas may have changed', async () => {
  const store = await withCall()
  // The claim comes before the stop and the end. Neither of them can close a change that the page
  // may already have made.
  for (const step of [...CLAIMED, STOP, END] as const) await take(store, step)
  expect(await take(store, 'reportToolOwner')).toMatchObject({ status: 'reported' })
  // An equal preparation is compared before the run is asked whether it is open, so it is still
  // answered, with the state the owner has now.
  expect(await take(store, 'prepareToolOwner')).toMatchObject({ status: 'reported' })
})

// Under `START` the read tool takes the plain steps and ends as submitted. Under `START_V2` it
// belongs to another family, and null means that each listed step is refused.
it.each([
  ['tessary_canvas_read_context', START, ['recordToolReceipt', 'recordToolSubmitted'], 'submitted'],
  ['tessary_canvas_read_context', START_V2, ['prepareToolOwner', 'recordToolReceipt', 'recordToolSubmitted'], null],
  ['tessary_canvas_query_nodes', START_V2, ['prepareToolOwner', 'recordToolReceipt', 'recordToolSubmitted'], null],
] as const)('leaves a call of %s to the family of its catalogue', async (name, start, steps, submissionState) => {
  const store = await withCall(name, start)
  await take(store, 'beginToolExecution')
  for (const step of steps) {
    if (submissionState) await take(store, step)
    else await expect(take(store, step)).rejects.toThrow('TRANSITION_INVALID')
  }
  // A state of "not-ready" shows that the refused steps left no receipt behind.
  const tools = [{ submissionState: submissionState ?? 'not-ready' }]
  expect(await store.read(REQUEST)).toMatchObject({ state: { tools } })
})
