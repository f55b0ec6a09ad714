/*
 * Drives the runtime gateway over a test scene session and reads the outcome back from the
 * session's draft. `openPage` sets both up; `requestFor` plans against the draft of that moment,
 * while `commit` plans and sends in one go, so a test that needs an outdated request keeps one
 * from `requestFor`. Changes are told apart by a suffix on their ids, and an undo names its change
 * by the same suffix. Undo is tested both from the live history and from recovery data that points
 * at receipts in the ledger.
 */
import { describe, expect, it, vi } from 'vitest'
import { PORTS, testChange } from '#shared/assistant/plans/testing.ts'
import { canvasV3AssistantCreatedNodeDigestV1 } from '#shared/assistant/plans/created-node-digest.ts'
import { buildAssistantExecutionPostStateEvidence } from '#shared/canvas/assistant/post-state.ts'
import { upsertExecutionReceipt } from '#shared/canvas/assistant/receipt-writer.ts'
import type { AssistantTaskLedger } from '#shared/canvas/assistant/types.ts'
import { createAssistantCanvasMutationUndoV1 } from '#shared/assistant/plans/mutation-undo.ts'
import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import { testDraft, testEdge, testGroup, testNode, testSession } from '#shared/canvas/testing.ts'
import type { CanvasDraft, CanvasDraftNode } from '#shared/canvas/types.ts'
import { bindReceipt } from './adopt-change.ts'
import { createCanvasRuntimeGateway } from './gateway.ts'
import type { AuthorizedTransitionRequest, GenerationDeliveryRunner } from './types.ts'

/**
 * The text of a node is its own id, so a text of "a" in an assertion means that node a is
 * unchanged. The nodes stand at x 0, 900, 1800 and 2700.
 */
const nodes = ['a', 'b', 'c', 'd'].map((id, index) => testNode('text', id, { x: index * 900, data: { text: id } }))

/**
 * The fields are merged at the top level only, so a caller that changes `data` has to supply all
 * of it, as `rewrite` does. An id that is not in the draft changes nothing and raises no error.
 */
const change = (draft: CanvasDraft, id: string, fields: (node: CanvasDraftNode) => object): CanvasDraft => ({
  ...draft,
  nodes: draft.nodes.map((node) => (node.id === id ? ({ ...node, ...fields(node) } as CanvasDraftNode) : node)),
})
const rewrite = (draft: CanvasDraft, id: string, text: string) =>
  change(draft, id, ({ data }) => ({ data: { ...data, text } }))
/**
 * Edges at either end of the node go with it; removing b from the canvas below takes both edges.
 */
const remove = (draft: CanvasDraft, id: string): CanvasDraft => ({
  ...draft,
  nodes: draft.nodes.filter((node) => node.id !== id),
  edges: draft.edges.filter(({ source, target }) => source !== id && target !== id),
})

/**
 * The group holds c and d, so moving d also concerns the group's frame.
 */
const canvas = { nodes, edges: [testEdge('a', 'b'), testEdge('b', 'c')], groups: [testGroup('g', nodes.slice(2))] }

/**
 * `faults` replaces methods on the bridge that the gateway gets, while the test's own calls on
 * `session` still reach the unchanged ones.
 */
function openPage(faults: Partial<CanvasSceneSession> = {}, draft: Partial<CanvasDraft> = canvas) {
  const page = testSession(draft)
  const { session } = page
  const flushCurrentDraft = vi.fn((): readonly string[] => [])
  const delivery = { dispose: vi.fn() } as unknown as GenerationDeliveryRunner
  const gateway = createCanvasRuntimeGateway({
    bridge: { ...session, ...faults },
    flushCurrentDraft,
    runtimeKey: 'runtime',
    workflowScopeKey: 'scope',
    delivery,
  })

  // Reads the draft and the scene revision when it is called, which makes the moment of the call
  // matter: edits that follow are unknown to the request. The draft to commit and the ids are
  // those returned by `testChange`, not the bare result of `plan`.
  function requestFor(plan: (draft: CanvasDraft) => CanvasDraft, suffix = ''): AuthorizedTransitionRequest {
    const before = session.readDraft()
    const { draft, intent } = testChange(before, plan(before), { suffix, sceneRevision: page.scene().sceneRevision })
    return {
      workflowScopeKey: 'scope',
      actionTypes: ['v2_update_node'],
      expectedActionTypes: ['v2_update_node'],
      beforeDraft: before,
      afterDraft: draft,
      authorizationStatus: 'authorized',
      preflightStatus: 'passed',
      confirmationGranted: false,
      requiresConfirmation: false,
      executionKey: intent.executionKey,
      proposalId: intent.actionId,
      transactionId: intent.canvasTransactionId,
    }
  }
  const commit = (plan: (draft: CanvasDraft) => CanvasDraft, suffix?: string) =>
    gateway.commitAuthorizedTransition(requestFor(plan, suffix))
  // Gives undefined both for a node that is gone and for one without text.
  const textOf = (id: string) =>
    (session.readDraft().nodes.find((node) => node.id === id)?.data as { text?: string } | undefined)?.text
  return { ...page, gateway, flushCurrentDraft, requestFor, commit, textOf }
}

/**
 * These have to match the ids that a change planned with the same suffix carries: "-2" gives
 * "transaction-2", "key-2" and "undo-2".
 */
const undoIds = (suffix = '') => ({
  workflowScopeKey: 'scope',
  canvasTransactionId: `transaction${suffix}`,
  executionKey: `key${suffix}`,
  undoTransactionId: `undo${suffix}`,
})

describe('a planned change', () => {
  it('lands once, with its transaction in its receipt, beside what the user does elsewhere', () => {
    const { session, gateway, requestFor, textOf, reportedDrafts } = openPage()
    const request = requestFor((draft) => rewrite(draft, 'a', 'new'))
    // Typed after the request was planned, so the request still holds the old text of b. The
    // commit must land on a and leave "typed" in place, not write its whole draft over the canvas.
    session.patchNodeContent('b', { text: 'typed' } as never)

    const result = gateway.commitAuthorizedTransition(request)
    expect(result).toMatchObject({
      status: 'committed',
      changedIds: ['a'],
      contentChanged: true,
      geometryChanged: false,
    })
    expect([textOf('a'), textOf('b')]).toEqual(['new', 'typed'])
    const { canvasTransaction } = reportedDrafts.at(-1)!.assistantTaskLedger!.executionReceipts![0]!
    expect(canvasTransaction).toMatchObject({ transactionId: 'transaction', executionKey: 'key' })
    // The receipt records the revision that the scene has after the commit, not the one it was
    // planned on.
    expect(canvasTransaction!.nextRevision).toBe(session.sceneStore.getSnapshot().sceneRevision)

    expect(gateway.commitAuthorizedTransition(request)).toMatchObject({
      status: 'duplicate',
      reason: 'duplicate-transaction',
    })
    // A new transaction id does not help, since the execution key has been used and is refused on
    // its own.
    const again = { ...request, transactionId: 'other' }
    expect(gateway.commitAuthorizedTransition(again)).toMatchObject({ reason: 'duplicate-execution-key' })
  })

  it('is refused when its node has changed, is being typed in, or is gone', () => {
    const { session, commit, gateway, flushCurrentDraft, requestFor, textOf } = openPage()
    const stale = requestFor((draft) => rewrite(draft, 'a', 'new'))
    // The flush reports a as just written, for this one call. The draft still holds the old text,
    // so the refusal comes from the reported id alone; the second refusal below comes from the
    // text that really has changed.
    flushCurrentDraft.mockReturnValueOnce(['a'])
    const refusal = { status: 'rejected', stage: 'adapter', reason: 'before-scene-mismatch' }
    expect(gateway.commitAuthorizedTransition(stale)).toMatchObject(refusal)
    session.patchNodeContent('a', { text: 'typed' } as never)
    expect(gateway.commitAuthorizedTransition(stale)).toMatchObject(refusal)
    expect(textOf('a')).toBe('typed')

    // The gesture drags d while the change is for a, and the request is newly planned. The open
    // gesture is thus reason enough for "busy".
    session.sceneStore.beginGesture({ gestureId: 'drag', changedIds: ['d'] })
    expect(commit((draft) => rewrite(draft, 'a', 'new'))).toMatchObject({ status: 'busy', reason: 'active-gesture' })
  })

  it('takes the frame of its group along and keeps every other record as it is', () => {
    const { commit, session } = openPage()
    const before = session.readDraft()
    // Only d is moved in the plan, and the new bounds of its group are not part of it.
    const moved = (draft: CanvasDraft) => change(draft, 'd', () => ({ position: { x: 5000, y: 0 } }))
    const result = commit(moved)
    if (result.status !== 'committed') throw new Error(JSON.stringify(result))
    // c is listed too, although its record stays equal, as the comparison of the first three nodes
    // below shows.
    expect(result.changedIds).toEqual(['c', 'd', 'g'])
    const [group] = result.draft.groups
    // The left edge of d is now at 5000, so a frame that encloses it has to end beyond that.
    expect(group!.bounds.x + group!.bounds.width).toBeGreaterThan(5000)
    expect(result.draft.nodes.slice(0, 3)).toEqual(before.nodes.slice(0, 3))
    expect(result.draft.edges).toEqual(before.edges)
  })

  it('says so when the scene has the change and the draft may not', () => {
    // Fails the step that hands the draft on, after the scene has taken the change.
    const syncDraft = () => {
      throw new Error('no room')
    }
    const { commit, textOf } = openPage({ syncDraft })
    const result = commit((draft) => rewrite(draft, 'a', 'new'))
    // The text is "new" in spite of the error: the change is not rolled back, and the status of
    // its own tells the caller that the draft may lag behind.
    expect([result, textOf('a')]).toMatchObject([{ status: 'committed-sync-failed', reason: 'no room' }, 'new'])
  })

  it('changes nothing once the canvas has been left', () => {
    const { commit, gateway, textOf } = openPage()
    gateway.dispose()
    // Planning goes through the session and still works, so the refusal comes from the disposed
    // gateway.
    expect(commit((draft) => rewrite(draft, 'a', 'new'))).toMatchObject({
      status: 'scope-mismatch',
      reason: 'disposed',
    })
    expect([textOf('a'), gateway.getCurrentContextBinding(), gateway.captureContextSource()]).toEqual(['a', null, null])
  })
})

describe('an undo on the same page', () => {
  const result = { runStatus: 'success', output: 'made' }

  it('is the newest step of the history taken back', () => {
    const { commit, gateway, session, textOf } = openPage()
    commit((draft) => rewrite(draft, 'a', 'new'))
    // A wrong key and a blank undo id are both refused without using the change up, as the third
    // call can still undo it.
    expect(gateway.undoAuthorizedTransition({ ...undoIds(), executionKey: 'other' }).status).toBe(
      'execution-key-mismatch',
    )
    expect(gateway.undoAuthorizedTransition({ ...undoIds(), undoTransactionId: ' ' }).status).toBe(
      'transaction-not-found',
    )
    expect(gateway.undoAuthorizedTransition(undoIds()).status).toBe('undone')
    expect(textOf('a')).toBe('a')
    // The ids stay known after the undo, so a repeat is told apart from a transaction that never
    // was.
    expect(gateway.undoAuthorizedTransition(undoIds()).status).toBe('duplicate-undo')

    commit((draft) => rewrite(draft, 'a', 'newer'), '-2')
    // Puts a step of the user on top of the history. Without `recovery` in the request the change
    // can be undone only while it is the newest step, even though b has nothing to do with it.
    session.patchNodeContent('b', { text: 'typed' } as never)
    expect(gateway.undoAuthorizedTransition(undoIds('-2')).status).toBe('history-stale')
  })

  it('refuses what a result has changed since, while the user may take it back by hand', () => {
    const { commit, gateway, session, textOf, undo, redo } = openPage()
    commit((draft) => rewrite(draft, 'a', 'new'))
    // The result lands on the very node whose text the assistant has changed.
    session.commitGeneratedArtifact('a', result, [])
    expect(gateway.undoAuthorizedTransition(undoIds())).toMatchObject({
      status: 'rejected',
      reason: 'command-rejected',
    })
    const node = () => session.readDraft().nodes[0]!.data
    // Undo and redo by hand swap the text between "a" and "new", and the result stays on the node
    // both times: it is not part of the step that is taken back.
    undo()
    expect(node()).toMatchObject({ ...result, text: 'a' })
    redo()
    expect(node()).toMatchObject({ ...result, text: 'new' })
    expect(textOf('b')).toBe('b')
  })
})

describe('an undo after the canvas was opened again', () => {
  const codec = createAssistantCanvasMutationUndoV1(PORTS)
  // Finds the receipt by its execution key and turns it into the reference that an undo request
  // carries. The change must have been committed to this draft, or there is no receipt to find.
  const recoveryOf = (draft: CanvasDraft, suffix = '') => {
    const receipt = draft.assistantTaskLedger!.executionReceipts!.find(
      ({ executionKey }) => executionKey === `key${suffix}`,
    )
    return codec.reference(receipt!)
  }

  it('restores what was removed, in its place, once', () => {
    const first = openPage()
    const original = first.session.readDraft()
    first.commit((draft) => remove(draft, 'b'))
    // Passing through JSON leaves what a saved draft can hold, without undefined fields or objects
    // shared with the first page.
    const saved = JSON.parse(JSON.stringify(first.session.readDraft())) as CanvasDraft
    // The second page has a session of its own, so the undo cannot use the first one's history and
    // depends on the saved receipt.
    const { gateway, session } = openPage({}, saved)
    // Moving the view is no change to the content and must not stand in the way of the undo.
    session.setViewport({ ...session.sceneStore.getSnapshot().viewport, x: 70 })
    const request = { ...undoIds(), recovery: recoveryOf(saved) }

    const undone = gateway.undoAuthorizedTransition(request)
    expect(undone).toMatchObject({ status: 'undone', receiptId: expect.stringMatching(/^assistant-receipt-.{1,140}$/) })
    const { nodes: restored, edges, groups } = session.readDraft()
    // Arrays are compared in order, so b has to return to its place between a and c, and both of
    // its edges with it.
    expect({ nodes: restored, edges, groups }).toEqual({
      nodes: original.nodes,
      edges: original.edges,
      groups: original.groups,
    })
    // The same request again does not undo a second time but reports what the first has done.
    const repeated = gateway.undoAuthorizedTransition(request)
    expect(repeated).toMatchObject({ status: 'undo-readback', changedIds: expect.arrayContaining(['b']) })
    // The undo itself makes one step; neither the moved view nor the repeated request adds
    // another.
    expect(session.sceneStore.getHistorySnapshot().size).toBe(1)
  })

  it('takes the steps of a whole task back together, whatever the user did beside them', () => {
    const { commit, gateway, session, textOf } = openPage()
    const { groups } = session.readDraft()
    // Builds the group from the moved nodes and also changes its active member, so the second
    // commit touches a text, a position and a group at once.
    const far = (draft: CanvasDraft): CanvasDraft => {
      const moved = change(draft, 'd', () => ({ position: { x: 5000, y: 0 } }))
      return { ...moved, groups: [testGroup('g', moved.nodes.slice(2), { activeMemberId: 'c' })] }
    }
    commit((draft) => rewrite(draft, 'a', 'new'), '-1')
    session.setViewport({ ...session.sceneStore.getSnapshot().viewport, x: 70 })
    // Falls between the two commits of the assistant, so the undo has to work around a step that
    // it must keep.
    session.patchNodeContent('b', { text: 'typed' } as never)
    commit((draft) => far(rewrite(draft, 'a', 'newer')), '-2')

    // Newest first, the reverse of the commits: "-2" takes "newer" back to "new", and "-1" takes
    // "new" back to "a". The scope key is taken out because it belongs to the request and not to a
    // step.
    const steps = ['-2', '-1'].map((suffix) => {
      const { workflowScopeKey: _scope, ...ids } = undoIds(suffix)
      return { ...ids, actionId: `action${suffix}`, recovery: recoveryOf(session.readDraft(), suffix) }
    })
    const recovery = { schema: 'assistant-task-canvas-recovery-v1', steps }
    // The ids of the request are those of the newest step, the first in the list.
    const undone = gateway.undoAuthorizedTransition({ ...undoIds('-2'), recovery })
    expect(undone.status).toBe('undone')
    expect([textOf('a'), textOf('b'), session.readDraft().groups]).toEqual(['a', 'typed', groups])
    // The older step counts as undone too, though it was never the one named by the request.
    expect(gateway.undoAuthorizedTransition(undoIds('-1')).status).toBe('duplicate-undo')
  })

  it('removes a node that was made and then moved, unless the user has linked it since', () => {
    const made = testNode('text', 'made', { x: 100, y: 4000 })
    const moved = { ...made, position: { x: 140, y: 4000 } }
    // Derives all ids of a step from one word and fills in the recovery fields that both kinds
    // share. `recovery` is spread last and adds what is particular to the kind.
    const step = (id: string, recovery: object) => ({
      actionId: id,
      canvasTransactionId: `transaction-${id}`,
      executionKey: `key-${id}`,
      undoTransactionId: `undo-${id}`,
      recovery: {
        actionId: id,
        baseRevision: 0,
        nextRevision: 1,
        receiptId: `assistant-receipt-key-${id}`,
        ...recovery,
      },
    })
    const target = { targetNodeId: 'made', targetNodeType: made.type }
    // The digest is of the node as it was made, at x 100, while the canvas opened below holds it
    // at x 140.
    const creation = step('create', {
      schema: 'assistant-create-node-recovery-v1',
      actionType: 'v2_create_node',
      postStateDigest: canvasV3AssistantCreatedNodeDigestV1(made),
      ...target,
    })
    // The three parts have to agree: 100 and 40 make 140, and y stays at 4000.
    const [from, by, to] = [
      { beforeX: 100, beforeY: 4000 },
      { deltaX: 40, deltaY: 0 },
      { afterX: 140, afterY: 4000 },
    ]
    const move = step('move', { actionType: 'v2_move_node', ...target, ...from, ...by, ...to })
    // Pairs each step with the node as it stood after that step, so the evidence in a receipt is
    // of its own moment. The ledger starts as null and is handed from one round to the next, which
    // leaves both receipts in it.
    const ledger = [
      { ...creation, type: 'v2_create_node' as const, node: made },
      { ...move, type: 'v2_move_node' as const, node: moved },
    ].reduce<AssistantTaskLedger | null>((current, { actionId, canvasTransactionId, executionKey, node, type }) => {
      const draft = testDraft({ nodes: [node] })
      const next = upsertExecutionReceipt(current, {
        status: 'verified',
        proposalId: actionId,
        executionKey,
        expectedActionTypes: [type],
        executedActionTypes: [type],
        verification: {
          status: 'verified',
          verifiedAt: 5,
          mutationCount: 1,
          actionTypes: [type],
          changedTargets: ['made'],
          createdTargets: type === 'v2_create_node' ? ['made'] : [],
          warnings: [],
          evidence: {
            ...buildAssistantExecutionPostStateEvidence({ draft, actionTypes: [type], stableTargetIds: ['made'] }),
          },
        },
      })
      // The revisions 0 and 1 are the same as in the recovery data of `step`.
      const transaction = { transactionId: canvasTransactionId, executionKey, baseRevision: 0, nextRevision: 1 }
      return bindReceipt({ ...draft, assistantTaskLedger: next }, actionId, transaction).assistantTaskLedger
    }, null)

    // Spreads the move first and then replaces its recovery with the one for the whole task,
    // newest step first, so the order of these fields matters.
    const request = {
      ...move,
      workflowScopeKey: 'scope',
      recovery: { schema: 'assistant-task-canvas-recovery-v1', steps: [move, creation] },
    }
    // Here a user's edge leads to the node that the undo would remove.
    const linked = { ...canvas, nodes: [...nodes, moved], edges: [testEdge('a', 'made')], assistantTaskLedger: ledger }
    expect(openPage({}, linked).gateway.undoAuthorizedTransition(request).status).toBe('history-stale')
    // The same ledger and nodes without any edge, so the link is the sole difference between the
    // refusal above and the success below.
    const { gateway, session } = openPage({}, { ...linked, edges: [] })
    expect(gateway.undoAuthorizedTransition(request)).toMatchObject({ status: 'undone', changedIds: ['made'] })
    expect(session.readDraft().nodes.map(({ id }) => id)).toEqual(['a', 'b', 'c', 'd'])
    // The node is gone by now, and the repeat still names it as what the undo has changed.
    expect(gateway.undoAuthorizedTransition(request)).toMatchObject({ status: 'undo-readback', changedIds: ['made'] })
  })
})
