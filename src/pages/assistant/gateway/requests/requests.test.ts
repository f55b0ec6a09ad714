/*
 * Checks the request handler, the focus cues, the query references and node creation through their
 * public functions. The handler tests use mocks for the claim, the scope check and the operations,
 * and count calls to show what ran. The creation test instead runs the operations on a real
 * gateway from the test host, so a commit there changes a session.
 */
import { describe, expect, it, vi } from 'vitest'
import type { MainCanvasRequest } from '#shared/assistant/formats/main-canvas.ts'
import { testEdge, testGroup, testNode, testScene } from '#shared/canvas/testing.ts'
import { codedError } from '#shared/kit/errors.ts'
import { defer } from '#shared/kit/waiting.ts'
import type { FocusOutcome } from '#pages/canvas/core/focus/focus-cue-controller.ts'
import { buildCanvasBinding } from '../capture/canvas-binding.ts'
import { testCanvasHost } from '../testing.ts'
import type { AssistantCanvasCapture } from '../types.ts'
import { createCanvasOperations } from './canvas-operations.ts'
import { createFocusCues } from './focus-cues.ts'
import { listQueryReferences } from './query-projection.ts'
import { createMainCanvasRequestHandler, type CanvasOperations } from './request-handler.ts'

const scope = { workspaceId: 'w', projectId: 'p', canvasId: 'c', workflowScopeKey: 'k', threadId: 't', runId: 'r' }
/**
 * Scope and digest are the same for every request made here, so two requests differ just by id,
 * operation and payload.
 */
const request = (
  requestId: string,
  operation: MainCanvasRequest['operation'],
  payload: unknown = {},
): MainCanvasRequest => ({
  requestId,
  operation,
  scope,
  sourceDigest: 'a'.repeat(64),
  payload,
})

/**
 * By default the claim is granted and the canvas is current; a test overrides the returned mocks
 * for the step it wants to fail.
 */
function openHandler(operations: CanvasOperations) {
  const claim = vi.fn(async () => ({ ok: true }))
  const isCurrent = vi.fn(() => true)
  return {
    claim,
    isCurrent,
    ...createMainCanvasRequestHandler({ claim, isCurrent, operations, settleBeforeWrite: async () => {} }),
  }
}

describe('a request about the canvas', () => {
  it('writes once, however often it comes, and other content under its id is refused', async () => {
    const mutate = vi.fn(() => ({ status: 'committed' }))
    const { handle, claim } = openHandler({ mutate })
    const first = handle(request('1', 'mutate-commit'))
    // toBe compares the promises themselves: the repeat joins the first run before it has
    // finished.
    expect(handle(request('1', 'mutate-commit'))).toBe(first)
    expect(await first).toMatchObject({ ok: true, payload: { status: 'committed' } })
    expect(await handle(request('1', 'mutate-commit'))).toBe(await first)
    // Same id but another payload, hence another fingerprint. This refusal carries no reasonCode.
    expect(await handle(request('1', 'mutate-commit', { other: 1 }))).toEqual({
      schema: 'assistant-main-canvas-response-v1',
      requestId: '1',
      ok: false,
    })
    // Four requests under one id led to one mutation and one claim.
    expect([mutate, claim].map((each) => each.mock.calls.length)).toEqual([1, 1])
  })

  it('keeps the answers of the last 32 writes and of every one that still runs', async () => {
    const pending = defer<object>()
    // Without wait this returns undefined and the write finishes at once; with it the write stays
    // open, since nothing resolves the promise.
    const create = vi.fn((payload: unknown) => (payload as { wait?: true }).wait && pending.promise)
    const { handle } = openHandler({ create })
    const waiting = handle(request('waiting', 'create-commit', { wait: true }))
    // With the open write, 41 entries pass through a map that keeps 32. Answers 0 to 8 are pushed
    // out; 9 to 39 and the open one remain.
    for (let index = 0; index < 40; index += 1) await handle(request(`${index}`, 'create-commit'))
    const runs = create.mock.calls.length
    await handle(request('39', 'create-commit'))
    // It is the oldest entry, yet it survives because it is not complete.
    expect(handle(request('waiting', 'create-commit', { wait: true }))).toBe(waiting)
    expect(create).toHaveBeenCalledTimes(runs)
    // Its answer is gone, so the same request runs as a new one.
    await handle(request('0', 'create-commit'))
    expect(create).toHaveBeenCalledTimes(runs + 1)
  })

  it('is answered with what went wrong, and writes nothing without its claim', async () => {
    const mutate = vi.fn()
    const generation = () => {
      throw codedError('GENERATION_DELIVERY_REJECTED')
    }
    // The save operation rejects with an error that has no refusal code, so the general code is
    // expected; generation throws a listed code, which comes through unchanged.
    const { handle, claim, isCurrent } = openHandler({ mutate, generation, save: () => Promise.reject(new Error('x')) })
    expect(await handle(request('1', 'save'))).toMatchObject({ reasonCode: 'RENDERER_COMMAND_FAILED' })
    expect(await handle(request('2', 'generation-commit'))).toMatchObject({
      reasonCode: 'GENERATION_DELIVERY_REJECTED',
    })
    claim.mockResolvedValueOnce({ ok: false })
    expect(await handle(request('3', 'mutate-commit'))).toMatchObject({ reasonCode: 'WRITE_CLAIM_REJECTED' })
    // True for the check before the claim, false for the one after it: the claim is granted, but
    // the mutation must not start.
    isCurrent.mockReturnValueOnce(true).mockReturnValue(false)
    expect(await handle(request('4', 'mutate-commit'))).toMatchObject({ reasonCode: 'RENDERER_SCOPE_CHANGED' })
    expect(mutate).not.toHaveBeenCalled()
  })
})

it('a focus cue tries again until its node is drawn, and then moves the view once', async () => {
  // The first delivery uses up both outcomes. The second has to be recognised by its cue, as no
  // outcome is left for it.
  const outcomes: FocusOutcome[] = [
    { cueId: 'cue', status: 'rejected', reason: 'presentation-pending' },
    { cueId: 'cue', status: 'started' },
  ]
  const focusVerifiedTargets = vi.fn(() => outcomes.shift()!)
  const controller = { workflowScopeKey: 'private', focusVerifiedTargets } as never
  const deliver = createFocusCues({ getController: () => controller, isCurrent: () => true })
  const cue = {
    cueId: 'cue',
    actionKind: 'create-one',
    behavior: 'center-single',
    targetNodeIds: ['a'],
    userInteractionRevision: 1,
  } as const
  expect([await deliver(scope, cue), await deliver(scope, cue)]).toEqual(['delivered', 'duplicate'])
  expect(focusVerifiedTargets).toHaveBeenCalledTimes(2)
  // The controller's own workflowScopeKey is expected here, not the "k" of the scope passed to
  // deliver.
  expect(focusVerifiedTargets).toHaveBeenLastCalledWith(
    expect.objectContaining({ scope: expect.objectContaining({ workflowScopeKey: 'private' }) }),
  )
})

it('a query names every object once, and no two by one id', () => {
  const nodes = ['a', 'b', 'c'].map((id) => testNode('text', id))
  const listOf = (groupId: string) => {
    const runtime = testScene({
      nodes,
      edges: [testEdge('a', 'b'), testEdge('a', 'c')],
      groups: [testGroup(groupId, nodes.slice(1))],
    })
    // The cast is enough because listQueryReferences reads nothing but runtime.
    return listQueryReferences({ runtime } as AssistantCanvasCapture)
  }
  // Both edges leave a by the same port, which is listed once; with the ports at b and c that
  // makes three.
  expect(
    listOf('g')
      .map(({ kind }) => kind)
      .join(' '),
  ).toBe('node node node group edge edge port port port')
  // The group now has the id of node a.
  expect(() => listOf('a')).toThrow('CANVAS_QUERY_CAPTURE_INVALID')
})

it('a new node that finds no place was not made, and its sender hears so', async () => {
  const { gateway, host, session, take } = testCanvasHost({ nodes: [] })
  const getInsertionPoint = vi.fn((): undefined => {
    throw new Error('no place')
  })
  const saving = { assertCurrent: () => {}, readDraft: session.readDraft, save: async () => true }
  const looking = { getController: () => null, isCurrent: () => true }
  const operations = createCanvasOperations({ gateway, host: { ...host, getInsertionPoint }, ...saving, ...looking })
  const ids = { actionId: 'a', canvasTransactionId: 't', executionKey: 'k', undoTransactionId: 'u', nodeIdentity: 'n' }
  const payload = { ...ids, kind: 'text', binding: buildCanvasBinding(take()!).creationContext }
  // Calls the operation directly, so the answer comes without the handler's ok and payload
  // wrapper.
  const create = () => operations.create!(payload, request('1', 'create-commit', payload))
  expect(await create()).toEqual({ status: 'rejected', stage: 'adapter', reason: 'no place' })
  // Replaces the throwing mock. The same ids and payload now commit, so the failed attempt has not
  // used them up.
  getInsertionPoint.mockReturnValue(undefined)
  expect(await create()).toMatchObject({ status: 'committed' })
})
