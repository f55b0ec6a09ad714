/*
 * Tests runs from end to end through the facade: each case places one run in the ledger of a small
 * canvas, lets something happen to it, then reconciles, invalidates or stops it and reads the
 * stored result. Moves, answers and clarifications are covered, along with their ways to fail. The
 * last group tests the reader of canvas references for its limits and error messages.
 */
import { describe, expect, it } from 'vitest'
import { readCanvasRuntimeReference } from '#shared/canvas/assistant/thread-runs/canvas-reference.ts'
import { runStoreDigest } from '#shared/canvas/assistant/thread-runs/run-digests.ts'
import { testAnswerRun, testMoveRun } from '#shared/canvas/assistant/thread-runs/testing.ts'
import type { ThreadKernelRun, VisibleStream } from '#shared/canvas/assistant/thread-runs/types.ts'
import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
import { testNode } from '#shared/canvas/testing.ts'
import { testFacade } from '../../../facade/testing.ts'

/**
 * Must agree with node 'a' as openWith places it, at 10, 20; otherwise a waiting run would be
 * stale from the start.
 */
const TARGET = { nodeId: 'a', nodeType: 'tessary-v2-basic-text', beforeX: 10, beforeY: 20 } as const

/** A canvas with one run in its ledger, which drops a run that breaks any rule of the store. */
function openWith(build: (scope: CanvasScope) => ThreadKernelRun) {
  // Node 'b' is there to be moved or selected in place of the target.
  const page = testFacade({ nodes: [testNode('text', 'a', { x: 10, y: 20 }), testNode('text', 'b', { x: 900 })] })
  const { facade, scope, session } = page
  // The target has to be the only selected node, or the first look at a waiting run would give
  // 'selection-stale'.
  session.selectNode('a')
  const stored = build(scope)
  const { runId } = stored
  const kernel = {
    version: 2,
    scope,
    runsById: { [runId]: stored },
    activeRunIdByThread: { t: runId },
    runOrderByThread: {},
  }
  facade.updateAssistantThreadKernel(kernel)
  const run = () => facade.getAssistantThreadKernel()!.runsById[runId]!
  // Checks the fixture itself, so that a run the store dropped or altered fails here and not in a
  // later, misleading assertion.
  expect(run()).toEqual(stored)
  /** As the run's own action, unless another key is given. */
  const move = (nodeId: string, x: number, executionKey = 'e') =>
    facade.runPreparedAssistantCanvasAction({
      actionId: 'a',
      executionKey,
      action: { type: 'v2_move_node', node: nodeId, deltaX: x, deltaY: 0 },
    })
  const reconcile = (body?: string) => {
    // The digest is taken from the run's own stream, so it matches for whatever body is given and
    // the text alone decides. Leaving the body out means that no message was stored.
    const [answer] = run().visibleStreams ?? []
    const persisted = body === undefined ? [] : [{ runId, body, contentDigest: answer!.contentDigest }]
    return facade.reconcileAssistantThreadRunsOnLoad(persisted)[0]!
  }
  return { ...page, move, reconcile, run }
}

const confirmed =
  (state: string, status = 'executing') =>
  (scope: CanvasScope) => {
    // A default run is built first, just to borrow its action and confirmation; the second one
    // overrides their states, so the question is already answered and the action stands where the
    // test wants it.
    const { action, confirmation } = testMoveRun(scope, TARGET)
    const fields = { status, action: { ...action, state }, confirmation: { ...confirmation, status: 'consumed' } }
    return testMoveRun(scope, TARGET, { fields })
  }
const waiting = (scope: CanvasScope) => testMoveRun(scope, TARGET)

describe('a run that moves a text', () => {
  it('has succeeded once receipt and canvas say so, and stays as it ended', () => {
    const { move, reconcile, run } = openWith(confirmed('dispatching'))
    // Moves the text from x 10 to 50, which is what the run expects, and under the run's own key
    // 'e'.
    expect(move('a', 40).outcome).toBe('verified')
    expect(reconcile()).toMatchObject({ status: 'reconciled' })
    expect(run()).toMatchObject({
      status: 'succeeded',
      terminal: { reasonCode: 'exact-position-readback' },
      receiptRef: { executionKey: 'e' },
      verification: { deltaX: 40, deltaY: 0 },
      undo: { status: 'available' },
    })
    // The whole list is compared, so an event that is missing, doubled or out of order fails.
    const kinds = run().events.map(({ kind }) => kind)
    expect(kinds).toEqual(['created', 'action-receipt-recorded', 'readback-verified', 'run-succeeded'])
    // The run has ended, so a second look returns it unchanged and adds no events.
    expect(reconcile()).toEqual({ status: 'observed', changed: false, run: run() })
  })

  // Each row breaks one part of the proof. Key 'other' puts the node at 50 without a receipt for
  // this run; moving 'b' gives a receipt with the right key but the wrong target; moving by 30
  // leaves the node at 40 where 50 was expected.
  it.each<[string, (page: ReturnType<typeof openWith>) => unknown, string, string]>([
    ['was moved without a receipt', ({ move }) => move('a', 40, 'other'), 'recovery-required', 'receipt-missing'],
    ['left no trace', () => {}, 'recovery-required', 'recovery-ambiguous'],
    ['has the receipt of another node', ({ move }) => move('b', 40), 'recovery-required', 'receipt-mismatch'],
    ['was moved elsewhere', ({ move }) => move('a', 30), 'failed', 'readback-mismatch'],
  ])('that %s', (_name, happen, status, reasonCode) => {
    const page = openWith(confirmed('dispatching'))
    happen(page)
    page.reconcile()
    expect(page.run()).toMatchObject({ status, terminal: { reasonCode } })
  })

  // Even a shift by 1, from 10 to 11, ends the question. Selecting 'b' ends it with the target
  // still in place.
  it.each<[string, (page: ReturnType<typeof openWith>) => unknown, string]>([
    ['its text has moved', ({ move }) => move('a', 1), 'position-stale'],
    ['another is selected', ({ session }) => session.selectNode('b'), 'selection-stale'],
  ])('asks no more when %s', (_name, happen, reasonCode) => {
    const page = openWith(waiting)
    const invalidate = () => page.facade.invalidateAssistantThreadGrant({ threadId: 't', reason: 'context-changed' })
    // Shows first that the question stands while nothing has changed, so the later result is due
    // to the event alone.
    expect(invalidate().status).toBe('current')
    expect(page.reconcile().status).toBe('observed')
    happen(page)
    expect(invalidate().status).toBe('invalidated')
    expect(page.run()).toMatchObject({
      status: 'canceled',
      confirmation: { status: 'expired', reasonCode },
      terminal: { reasonCode },
      stopIntent: { reason: 'owner-lost' },
    })
    // The run was canceled by the call before, so asking again finds it ended and changes nothing.
    expect(invalidate().status).toBe('terminal')
  })

  // The two rows differ in whether the action may have gone out: a waiting run is canceled and its
  // action blocked, a dispatching one can only be left to recovery.
  it.each([
    [
      'before its move',
      waiting,
      { status: 'canceled', action: { state: 'blocked' }, confirmation: { status: 'expired' } },
    ],
    ['when its move may be on the way', confirmed('dispatching'), { status: 'recovery-required' }],
  ])('is stopped by the user %s', (_name, build, expected) => {
    const { facade, ledger, run } = openWith(build)
    const request = { runScope: run().scope, requestId: 'request', reason: 'user-stop' }
    // Kept to compare by identity below: after both refusals the ledger must be the same object,
    // which shows that nothing was committed.
    const before = ledger()
    expect(facade.stopAssistantThreadRun({ ...request, reason: 'deadline' }).status).toBe('request-mismatch')
    // Another canvas id is refused before any run is looked up.
    expect(facade.stopAssistantThreadRun({ ...request, runScope: { ...run().scope, canvasId: 'x' } }).status).toBe(
      'scope-mismatch',
    )
    expect(ledger()).toBe(before)
    // The returned run must equal the one in the ledger, as the handler answers with what it read
    // back.
    expect(facade.stopAssistantThreadRun(request)).toEqual({ status: expected.status, run: run() })
    expect(run()).toMatchObject({ ...expected, stopIntent: { reason: 'user-stop' } })
    // A repeated stop finds the run ended, so it reports 'terminal' and not a second success.
    expect(facade.stopAssistantThreadRun(request).status).toBe('terminal')
  })
})

/** An answer that comes from the cloud and has not ended. */
function cloudAnswer(scope: CanvasScope): ThreadKernelRun {
  // The id is derived from the run, the request, the provider's run and the source, so these parts
  // have to match the checkpoint and the stream below.
  const streamId = runStoreDigest('provider-visible-stream', ['run', 'request', 'p', 'provider-answer'])
  // Stream and checkpoint both start open, which takes cancelOpenStreams through the branch that
  // closes the two together.
  const providerStreamCheckpoint = {
    protocol: 'provider-stream-v1',
    requestId: 'request',
    providerRunId: 'p',
    acceptedSequence: 1,
    lastEventDigest: '0'.repeat(64),
    status: 'open',
    updatedAt: 1,
  }
  const shown = { status: 'open', text: '雨', source: 'provider-answer', streamId } as const
  return testAnswerRun(scope, shown, { fields: { providerStreamCheckpoint } })
}

describe('a run that answers', () => {
  const answer = (status: VisibleStream['status']) => (scope: CanvasScope) =>
    testAnswerRun(scope, { status, text: '雨夜' })
  // In the second row the digest matches but '雨' is not '雨夜', so the text comparison refuses it;
  // the stream stays 'final' because only open ones are canceled. In the last two rows there is no
  // final answer, so the open stream is canceled and the run is left to recovery.
  it.each([
    ['has succeeded once its answer is stored', answer('final'), '雨夜', 'succeeded', 'answer-persisted', 'final'],
    ['is open when another was stored', answer('final'), '雨', 'recovery-required', 'final-message-missing', 'final'],
    ['was cut off', answer('open'), undefined, 'recovery-required', 'answer-stream-interrupted', 'canceled'],
    ['was cut off in the cloud', cloudAnswer, undefined, 'recovery-required', 'answer-stream-interrupted', 'canceled'],
  ])('%s', (_name, build, stored, status, reasonCode, streamStatus) => {
    const { reconcile, run } = openWith(build)
    reconcile(stored)
    expect(run()).toMatchObject({ status, terminal: { reasonCode }, visibleStreams: [{ status: streamStatus }] })
  })

  it('asks on after its canvas was opened again, until the user stops it', () => {
    const options = [
      { optionId: 'a', label: '白天' },
      { optionId: 'b', label: '其他', acceptsFreeText: true },
    ]
    const fields = {
      status: 'waiting-clarification',
      plan: { revision: 1, updatedAt: 1, steps: [{ stepId: 's', summary: '画', status: 'pending' }] },
      clarification: { clarificationId: 'c', prompt: '什么时候？', options, planRevision: 1, status: 'waiting' },
    }
    // The stream is left open on purpose: reconciliation must see the waiting question before it
    // looks for a final answer, or it would treat the run as cut off.
    const page = openWith((scope) => testAnswerRun(scope, { status: 'open', text: '' }, { fields }))
    expect(page.reconcile().status).toBe('observed')
    // The scope is read from the stored run, since a stop request has to match it in every key.
    const { runId, scope } = page.run()
    page.facade.stopAssistantThreadRun({ runScope: scope, requestId: 'request', reason: 'user-stop' })
    const kept = page.facade.getAssistantThreadKernel()!
    expect(kept.runsById[runId]).toMatchObject({ status: 'canceled', clarification: { status: 'expired' } })
    // Once stopped, the run no longer holds its thread: the entry is gone, not merely pointing at
    // an ended run.
    expect(kept.activeRunIdByThread).toEqual({})
  })
})

describe('the reference to the threads of a canvas', () => {
  // The title has 80 characters, the longest that these tests show to be accepted; the row that
  // adds '夜' makes 81 and is refused.
  const summary = { threadId: 't', title: '雨'.repeat(80), updatedAt: 1 }
  // Holds 256 summaries, which is still accepted, while one more is refused below. All of them are
  // the same summary, so repeated thread ids are no ground for refusal.
  const reference = {
    schema: 'assistant-runtime-canvas-ref-v1',
    storeVersion: 1,
    scopeDigest: 'a'.repeat(64),
    threadSummaries: Array.from({ length: 256 }, () => summary),
  }

  it('is read as a copy', () => {
    expect(readCanvasRuntimeReference({ ...reference, activeThreadId: '' })).toEqual(reference)
  })

  // Each row changes one field of a reference that is otherwise valid, so the message can only
  // come from that field.
  it.each([
    [{ storeVersion: 2 }, 'reference schema/version is invalid'],
    [{ threadSummaries: [...reference.threadSummaries, summary] }, 'thread summaries are invalid'],
    [{ threadSummaries: [{ ...summary, title: `${summary.title}夜` }] }, 'thread title is invalid'],
    [{ threadSummaries: [{ ...summary, latestRunStatus: 'lost' }] }, 'latest run status is invalid'],
    [{ threadSummaries: [null] }, 'thread summary must be a plain object'],
    [{ migration: { version: 1, sourceDigest: 'x', completedAt: 1 } }, 'migration marker is invalid'],
    [{ secret: 1 }, 'Canvas runtime reference has unexpected keys'],
  ])('is refused: %o', (change, message) => {
    // Given a string, toThrow asks only that the error message contains it, so the real message
    // may say more.
    expect(() => readCanvasRuntimeReference({ ...reference, ...change })).toThrow(message)
  })
})
