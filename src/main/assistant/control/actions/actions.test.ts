/*
 * Plays the part of the page against a coordinator built on a runtime store in a temporary folder.
 * The first tests feed request texts to the matcher alone; the later ones start a move, report,
 * confirm or reject it, and then ask for its undo. `start` wires the store, the execution records
 * and the run reader together, and its `move` and `read` give a test the prepared intent as the
 * projection shows it. Reports are built from that intent, because the ids in a report have to
 * match the prepared ones.
 */
import { describe, expect, it } from 'vitest'
import type { ActionResult } from '#shared/bridge/assistant-runtime.ts'
import type { RunDetail } from '#shared/bridge/assistant-projection.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { DeterministicMoveIntent, UndoAction } from '#shared/assistant/undo/types.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { CREATION, RUN, THREAD } from '../../records/runs/testing.ts'
import type { ExecutionReference } from '../../records/runs/types.ts'
import { createAssistantRuntimeStoreV1 } from '../../store/runtime-store.ts'
import { createRunDetailReader, type DetailStore } from '../projection/run-detail.ts'
import { isExactMove } from './exact-move.ts'
import { createAssistantRuntimeProductCoordinatorV1 } from './product-coordinator.ts'
import { assistantVerifiedCanvasReferencesInExecutionOrderV1, type UndoEvidence } from './undo-evidence.ts'
import { createVerifiedExecutions } from './verified-executions.ts'

/**
 * Has the length and alphabet of a 64-digit hex digest, because a verified undo result is refused
 * when its readback digest lacks that form.
 */
const HEX = 'a'.repeat(64)
/**
 * A summary that the matcher accepts: one selected node, one reference and a valid revision. The
 * refusals below each spoil one part of it.
 */
const CANVAS = {
  schema: 'assistant-safe-canvas-summary-v1',
  selectedNodeCount: 1,
  selectedNodeRefs: ['n1'],
  sceneRevision: 7,
}
const MOVE = '把选中节点向右移动40px'

describe('a move that needs no model', () => {
  // Both word orders count, and spaces and letter case of the unit are free. `140px` fails because
  // no digit may stand before the 40, and `40.5px` because the unit must follow the 40 directly or
  // after spaces. The last three hold a sequence word, a refusal and a question mark, each of
  // which turns down a text that otherwise matches.
  it.each([
    [MOVE, true],
    ['往右挪动 40 PX', true],
    ['移动到画布上向右 40像素', true],
    ['向右移动140px', false],
    ['向右移动40.5px', false],
    ['先向右移动40px', false],
    ['不要向右移动40px', false],
    ['向右移动40px了吗？', false],
  ])('%s: %s', (body, isExact) => {
    expect(isExactMove(body, [], CANVAS)).toEqual(isExact ? { nodeId: 'n1', sceneRevision: 7 } : null)
  })

  // The request text is the accepted one throughout, so only the attachment or the canvas summary
  // can cause the null. The second case leaves `selectedNodeCount` at 1 while listing two
  // references, which shows that the count is not believed without the list.
  it.each([
    [['a.png'], CANVAS],
    [[], { ...CANVAS, selectedNodeRefs: ['n1', 'n2'] }],
    [[], { ...CANVAS, sceneRevision: -1 }],
    [[], { ...CANVAS, schema: 'other' }],
  ])('not with %j and %j', (attachmentRefs, canvas) => {
    expect(isExactMove(MOVE, attachmentRefs, canvas)).toBeNull()
  })
})

function start(readHarnessUndo?: () => Promise<UndoEvidence>) {
  const executions = createVerifiedExecutions()
  const { executionOwners } = executions
  // The store takes its execution owners from the same object that the coordinator receives, so
  // both sides work from one record of executions.
  const runtimeStore = createAssistantRuntimeStoreV1({ ownedRoot: temporaryFolder(), executionOwners })
  let count = 0
  const product = createAssistantRuntimeProductCoordinatorV1({
    runtimeStore,
    executions,
    // Time moves only when an id is made: the first id ends in 1 and sets the clock to 3_001. That
    // keeps runs repeatable and later than the 1_000 and 2_000 that tests write themselves.
    clock: () => 3_000 + count,
    createId: (kind) => `new-${kind}-${++count}`,
    ...(readHarnessUndo && { readHarnessUndo }),
  })
  const readDetail = createRunDetailReader({
    runStore: runtimeStore.runStore as DetailStore,
    isDriven: () => false,
    readUndo: product.readUndo,
  })
  async function read(scope: RunScope) {
    const detail = (await readDetail({ scope, limit: 50 })) as Extract<RunDetail, { readFailed: false }>
    return detail.projection
  }
  // Creates the thread before the task, since a move is refused unless its thread is active and
  // has no running task.
  async function move(assistantModeId: 'low-risk-auto' | 'ask-each-step') {
    await runtimeStore.threadStore.createThread({ scope: THREAD, now: 1_000 })
    const task = { scope: THREAD, body: MOVE, attachmentRefs: [], safeCanvasSummary: CANVAS, sourceMessageId: 'm1' }
    const lifecycle = { mode: 'new' } as const
    const answer = await product.tryStartDeterministicMove({ ...task, lifecycle, assistantModeId })
    if (!answer.handled) throw new Error('the move was not taken')
    const scope = { ...THREAD, runId: answer.runId }
    const { pendingAction, confirmation } = await read(scope)
    // An authorized move shows up as the pending action, one that waits shows up as the
    // confirmation, so whichever is present holds the intent.
    return { scope, status: answer.status, intent: (pendingAction ?? confirmation) as DeterministicMoveIntent }
  }
  const messages = async () =>
    (await runtimeStore.threadStore.readMessages({ scope: THREAD, limit: 9 })).items.map(({ body }) => body)
  return { runtimeStore, executions, product, read, move, messages }
}

/**
 * Builds a move whose numbers follow from its start: 100 gives an end of 140 and revisions 100 to
 * 101, and 140 gives an end of 180 and revisions 140 to 141. Used in that order, the second move
 * begins where the first one ended.
 */
function moveRecovery(actionId: string, beforeX = 100) {
  const place = { beforeX, beforeY: 0, deltaX: 40, deltaY: 0, afterX: beforeX + 40, afterY: 0 }
  const node = { ...place, targetNodeId: 'n1', targetNodeType: 'text' }
  const revisions = { baseRevision: beforeX, nextRevision: beforeX + 1 }
  return { actionId, actionType: 'v2_move_node', receiptId: `receipt-${actionId}`, ...revisions, ...node } as const
}

/**
 * Echoes the ids of the intent and counts one mutation for the one node moved. Tests overwrite
 * single fields to get a report that does not match.
 */
function verifiedMove({ actionId, executionKey, undoTransactionId }: DeterministicMoveIntent): ActionResult {
  const undoRecovery = moveRecovery(actionId)
  const proof = { receiptId: undoRecovery.receiptId, readbackDigest: HEX, canvasTransactionId: 'transaction' }
  const ids = { actionId, executionKey, undoTransactionId }
  return { status: 'verified', mutationCount: 1, summary: '已移动。', ...ids, ...proof, undoRecovery }
}

describe('an action of the page', () => {
  it('is carried out, and taken back once', async () => {
    const { product, read, move, messages } = start()
    const { scope, status, intent } = await move('low-risk-auto')
    expect(status).toBe('execute')
    // No separate authorization id exists for a move that starts at once: its confirmation id
    // serves as one.
    const authorizationId = intent.confirmationId
    const result = verifiedMove(intent)
    const report = (fields: Partial<ActionResult>) =>
      product.reportActionResult({ scope, authorizationId, result: { ...result, ...fields } })
    // The refused report must leave the run open, or the correct one on the next line could not
    // succeed.
    await expect(report({ executionKey: 'other' })).rejects.toThrow('does not match the prepared action')
    expect(await report({})).toEqual({ status: 'succeeded' })
    expect(await read(scope)).toMatchObject({ status: 'succeeded', undo: 'available', pendingAction: null })

    // The undo is a run of its own, so its action is read from `undo.scope`, while the state of
    // the original stays under `scope`.
    const undo = await product.requestUndo({ scope })
    const action = (await read(undo.scope)).pendingAction as UndoAction
    expect(action).toMatchObject({ schema: 'assistant-deterministic-move-undo-v1', sourceRunId: scope.runId })
    // The undo run now occupies the thread, and that check comes before the one for an earlier
    // undo. Only after the undo has settled does the same request fail with `undone before`.
    await expect(product.requestUndo({ scope })).rejects.toThrow('thread is not idle')
    const { undoTransactionId, executionKey } = action
    const answer = (fields: object) =>
      product.reportUndoResult({
        scope: undo.scope,
        undoTransactionId,
        result: {
          status: 'verified',
          mutationCount: 1,
          summary: '已撤销。',
          executionKey,
          readbackDigest: HEX,
          ...fields,
        },
      })
    // One node was moved, so an undo that claims two mutations does not fit. The run still accepts
    // the right answer afterwards.
    await expect(answer({ mutationCount: 2 })).rejects.toThrow('does not match the prepared undo')
    expect(await answer({})).toEqual({ status: 'succeeded' })
    expect((await read(scope)).undo).toBe('requested')
    await expect(product.requestUndo({ scope })).rejects.toThrow('undone before')
    // Asking for the undo adds no user message; the list holds the request and the summaries of
    // the two results.
    expect(await messages()).toEqual([MOVE, '已移动。', '已撤销。'])
  })

  it('waits for the user where each step is asked for', async () => {
    const { product, read, move, messages } = start()
    const { scope, status, intent } = await move('ask-each-step')
    expect(status).toBe('waiting-confirmation')
    const { confirmationId } = intent
    // The ids are all correct here; the report is refused only because the user has not decided
    // yet.
    const early = product.reportActionResult({ scope, authorizationId: confirmationId, result: verifiedMove(intent) })
    await expect(early).rejects.toThrow('cannot accept a result')
    // The cast lets a decision outside the type through, to reach the check made at run time.
    const decide = (decision: string) => product.confirmAction({ scope, confirmationId, decision } as never)
    await expect(decide('later')).rejects.toThrow('decision is invalid')
    expect(await decide('reject')).toEqual({ status: 'rejected' })
    await expect(decide('approve')).rejects.toThrow('not waiting for confirmation')
    expect(await read(scope)).toMatchObject({ status: 'canceled', undo: 'none' })
    expect((await messages()).at(-1)).toBe('已取消，本次没有修改画布。')
  })

  it('may have changed the canvas when it is not proven', async () => {
    const { product, move } = start()
    const { scope, intent } = await move('low-risk-auto')
    // A failure that still counts a mutation cannot be settled as a plain failure, because the
    // canvas may no longer be as it was.
    const result = { status: 'failed', mutationCount: 1, summary: '保存失败。' }
    const report = { scope, authorizationId: intent.confirmationId, result }
    expect(await product.reportActionResult(report)).toEqual({ status: 'recovery-required' })
  })
})

it('takes back all changes of a task of the agent loop together, the newest first', async () => {
  const references = [100, 140].map((beforeX): ExecutionReference => {
    const undoRecovery = moveRecovery(`action-${beforeX}`, beforeX)
    const { actionId, receiptId } = undoRecovery
    const ids = {
      executionKey: `key-${beforeX}`,
      canvasTransactionId: `t-${beforeX}`,
      undoTransactionId: `u-${beforeX}`,
    }
    return { owner: 'canvas-action', actionId, receiptId, readbackDigest: HEX, ...ids, undoRecovery, state: 'verified' }
  })
  // The callback reads this variable on each call, so changing it later switches the same
  // coordinator from refusing the undo to granting it.
  let unresolved = true
  const { runtimeStore, executions, product, read } = start(async () => ({ ordered: references, unresolved }))
  const { threadStore, runStore, createAndBindRun, settleRunAndThread } = runtimeStore
  await threadStore.createThread({ scope: THREAD, now: 1_000 })
  await createAndBindRun({ run: CREATION, now: 1_000 })
  for (const reference of references) {
    executions.note(reference)
    // The run is read again for each reference because adding one expects the current cursor,
    // which the previous addition may have moved.
    const run = await runStore.getRun({ scope: RUN })
    await runStore.addExecutionReference({ expected: run!.cursor, scope: RUN, reference })
  }
  // The task itself failed, yet its two verified changes can still be taken back: an undo needs a
  // settled run, not a successful one.
  const terminal = { status: 'failed', reasonCode: 'test', settledAt: 2_000 } as const
  await settleRunAndThread({ scope: RUN, terminal, now: 2_000 })
  await expect(product.requestUndo({ scope: RUN })).rejects.toThrow('no Canvas change')
  unresolved = false
  const { scope } = await product.requestUndo({ scope: RUN })
  const { pendingAction } = await read(scope)
  // The combined undo carries the ids of the newest change, and its steps run backwards: 180 to
  // 140, then 140 to 100.
  expect(pendingAction).toMatchObject({
    schema: 'assistant-task-canvas-undo-v1',
    undoTransactionId: 'u-140',
    recovery: { steps: [{ actionId: 'action-140' }, { actionId: 'action-100' }] },
  })
})

it('orders the changes of other runs by the intents of their events', () => {
  const reference = (id: string) => ({ actionId: id, executionKey: `key-${id}` })
  const event = (id: string, executionKey = `key-${id}`) => ({
    actionIntent: { schema: 'assistant-provider-canvas-tool-reference-v1', actionRef: id, executionKey },
  })
  const [a, b] = [reference('a'), reference('b')]
  const order = (...events: object[]) => assistantVerifiedCanvasReferencesInExecutionOrderV1([a, b], events)
  // The first event of an action fixes its place, so the second `b` changes nothing, and an event
  // without an intent is passed over.
  expect(order(event('b'), {}, event('a'), event('b'))).toEqual([b, a])
  // An order is given only if each reference has an event with its own execution key; a missing
  // event or a different key for `a` yields null instead of a partial list.
  expect(order(event('b'))).toBeNull()
  expect(order(event('b'), event('a', 'other'))).toBeNull()
})
