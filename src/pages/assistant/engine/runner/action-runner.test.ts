/*
 * Sends whole batches through the action runner on a test canvas and compares the result with the
 * positions of the nodes and the task ledger. `openCanvas` ties the runner, the ledger and the
 * readers to one session, so later runs in a test build on what earlier ones left behind. The
 * first suite covers batches on their own, the second confirmed proposals and the steps of a plan.
 * The last two tests cover a commit whose sync failed and a receipt that the canvas no longer
 * bears out.
 */
import { describe, expect, it, vi } from 'vitest'
import { normalizeTaskLedger } from '#shared/canvas/assistant/task-ledger.ts'
import type { AssistantCanvasAction, AssistantTaskLedger } from '#shared/canvas/assistant/types.ts'
import { resolveActiveProposal } from '#shared/canvas/assistant/proposals.ts'
import { normalizeWorkflowPlan } from '#shared/canvas/assistant/workflow-plan.ts'
import { testNode } from '#shared/canvas/testing.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { testCanvasHost } from '../../gateway/testing.ts'
import type { AssistantCanvasHost } from '../../gateway/types.ts'
import { applyWorkflowPlanOutcome, continueWorkflowPlan, storeWorkflowPlan } from '../ledger/plan-progression.ts'
import { matchPendingConfirmationReply } from '../intents/pending-reply.ts'
import type { ExpectedCanvasAction, LedgerWrites } from '../types.ts'
import { finalizeTurnResult } from '../words/turn-outcome.ts'
import { createActionRunner } from './action-runner.ts'
import { reobserveTaskLedger } from './receipts.ts'
import type { ActionBatch } from './turn.ts'

const move = (node: string, deltaX = 40): AssistantCanvasAction => ({ type: 'v2_move_node', node, deltaX, deltaY: 0 })
const create = (text: string): AssistantCanvasAction => ({ type: 'v2_create_node', kind: 'text', text })

/**
 * The tests address these nodes as 文本1, 文本2 and 图片1, while effects and targets use the ids `a`,
 * `b` and `shot`. `changed` replaces single functions of the host.
 */
function openCanvas(changed: Partial<AssistantCanvasHost> = {}) {
  const page = testCanvasHost({
    nodes: [testNode('text', 'a'), testNode('text', 'b', { x: 700 }), testNode('image', 'shot', { x: 1400 })],
  })
  const { gateway, session } = page
  // Replaces the ledger and keeps the rest of the draft. The scope key is read at the time of
  // writing, not when the canvas is opened.
  const commitLedger = (draft: CanvasDraft, ledger: AssistantTaskLedger) => {
    const { workflowScopeKey } = gateway
    gateway.adoptMetadataDraft({ workflowScopeKey, draft: { ...draft, assistantTaskLedger: ledger } })
  }
  // If the outcome does not yield a new ledger, the current one stays in place.
  const withWorkflowPlanOutcome: LedgerWrites['withWorkflowPlanOutcome'] = (current, outcome, summary) =>
    applyWorkflowPlanOutcome({ current, outcome, summary }) ?? current
  const effects = {
    selectNode: vi.fn(() => true),
    startGeneration: vi.fn(() => true),
  }
  const runActions = createActionRunner({
    host: { ...page.host, ...changed },
    effects,
    ledger: { commitLedger, withWorkflowPlanOutcome, recordWorkflowPlanOutcome: () => {} },
  })
  // The body is empty, so whatever text a test finds in the result does not come from the model.
  // `options` is spread last and may override it.
  const run = (userMessage: string, actions: readonly AssistantCanvasAction[], options: Partial<ActionBatch> = {}) => {
    const result = finalizeTurnResult(runActions({ actions, userMessage, visibleBody: '', ...options }))
    // Whatever a turn writes is read back as it was written.
    expect(normalizeTaskLedger(ledger())).toEqual(ledger())
    return result
  }
  const ledger = () => session.readDraft().assistantTaskLedger
  // Just the two text nodes, which start at 0 and 700.
  const places = () =>
    session
      .readDraft()
      .nodes.slice(0, 2)
      .map(({ position }) => position.x)
  const writeLedger = (written: AssistantTaskLedger) => commitLedger(session.readDraft(), written)
  return { ...page, effects, ledger, places, run, writeLedger }
}

describe('a batch of actions', () => {
  it('is verified as a whole and taken back by one undo', () => {
    const { places, run, undo } = openCanvas()
    // The moves lead from 0 to 40 and from 700 to 710, and the new node is the third mutation. A
    // single undo has to take back all three.
    const result = run('把文本1向右移动，再新建一个文本节点', [move('文本1'), create('雨夜'), move('文本2', 10)])
    expect(result).toMatchObject({ outcome: 'verified', mutationCount: 3, receipt: { status: 'verified' } })
    expect(result.receipt!.canvasTransaction).toEqual(result.canvasTransaction)
    expect(places()).toEqual([40, 710])
    undo()
    expect(places()).toEqual([0, 700])
  })

  it('changes nothing when one of its actions fails', () => {
    const { ledger, places, run } = openCanvas()
    // The move by zero in the middle is what fails. The valid moves before and after it must not
    // show on the canvas either.
    const result = run('把文本1和文本2向右移动', [move('文本1'), move('文本2', 0), move('文本2')])
    expect(result).toMatchObject({ outcome: 'blocked', mutationCount: 0 })
    expect(run('把文本1和文本9向右移动', [move('文本1'), move('文本9')]).visibleBody).toContain('没有找到“文本9”')
    expect(places()).toEqual([0, 700])
    // Each of the two runs left a failure behind.
    expect(ledger()).toMatchObject({ status: 'blocked', protocolFailures: [{ category: 'execution-block' }, {}] })
  })

  // Both words fit two nodes: `文本` by name, and `selected` because the host reports two targets.
  it.each(['文本', 'selected'])('asks which node %s is, and keeps the actions for the answer', (node) => {
    const { ledger, places, run } = openCanvas({ getCurrentCanvasTargetIds: () => ['a', 'b'] })
    const result = run('把它向右移动', [move(node)])
    expect(result).toMatchObject({ outcome: 'waiting', quickActions: [{ label: '文本1' }, { label: '文本2' }] })
    expect(places()).toEqual([0, 700])
    const { actions, createdAt, quickActions, selector } = ledger()!.pending!
    // The pending entry of the ledger in the shape that the matcher of replies takes. The stored
    // actions go in as they are, so the answer works on what was asked about.
    const current = {
      kind: 'target',
      actions: actions!,
      createdAt,
      quickActions,
      selector,
      sourceUserMessage: '',
    } as const
    // The second choice is 文本2, and its id takes the place of the unclear word: the stored move
    // now names `b`.
    const answer = matchPendingConfirmationReply('第二个', { current })!
    expect(answer.actions).toEqual([move('b')])
  })

  it('is made again after it was undone, and only then', () => {
    const { places, run, undo } = openCanvas()
    const again = () => run('把文本1向右移动', [move('文本1')])
    again()
    undo()
    // The undo took the first result off the canvas, so the same words and actions have to count
    // as new work. The node moves from 0 to 40 again.
    expect(again()).toMatchObject({ outcome: 'verified', mutationCount: 1 })
    expect(places()).toEqual([40, 700])
  })

  it('is found done when it comes a second time', () => {
    const getDraft = vi.fn<AssistantCanvasHost['getDraft']>()
    const { places, run, session } = openCanvas({ getDraft })
    const before = session.readDraft()
    // The mock goes into the host before the session exists here, so it gets its real behaviour
    // only now.
    getDraft.mockImplementation(session.readDraft)
    const again = () => run('把文本1向右移动', [move('文本1')])
    const first = again()
    // For one read the runner sees the canvas as it was before the first move. It still has to
    // come back with the first receipt, and the node must stay at 40 rather than go on to 80.
    getDraft.mockReturnValueOnce(before)
    expect(again()).toMatchObject({ outcome: 'verified', mutationCount: 0, receipt: { id: first.receipt!.id } })
    expect(places()).toEqual([40, 700])
  })

  it('reaches what lies outside the canvas once, and alone', () => {
    const { effects, ledger, run, undo } = openCanvas()
    const [start, select]: AssistantCanvasAction[] = [
      { type: 'v2_run_node', node: '图片1' },
      { type: 'v2_select_node', node: '文本2', focus: true },
    ]
    // Starting a generation cannot share a batch with a change of the canvas. The whole batch is
    // refused, so the generation must not start either.
    expect(run('生成图片1，再把文本2向右移动', [start!, move('文本2')]).visibleBody).toContain('单独一步执行')
    expect(effects.startGeneration).not.toHaveBeenCalled()
    expect(run('生成图片1', [start!])).toMatchObject({ outcome: 'verified', mutationCount: 0 })
    expect(run('选中文本2', [select!])).toMatchObject({ outcome: 'verified', mutationCount: 0 })
    // One call each, with the ids in place of the names. The refused batch above added none.
    expect([effects.startGeneration.mock.calls, effects.selectNode.mock.calls]).toEqual([[['shot']], [['b', true]]])
    // Neither action changed the scene, so there is nothing that an undo could commit.
    expect(undo().status).not.toBe('committed')
    // An effect that returns false did not happen, so the run has to end as blocked and the ledger
    // has to say so.
    effects.startGeneration.mockReturnValue(false)
    expect(run('生成图片1', [start!])).toMatchObject({ outcome: 'blocked', mutationCount: 0 })
    expect(ledger()!.status).toBe('blocked')
  })

  it('waits for the end of a gesture', () => {
    const { places, run, session } = openCanvas()
    // The gesture is left open on purpose. The batch is turned away while it lasts, although it
    // touches no node that the gesture lists.
    session.sceneStore.beginGesture({ gestureId: 'drag', changedIds: [] })
    expect(run('把文本1向右移动', [move('文本1')]).visibleBody).toContain('你正在操作画布')
    expect(places()).toEqual([0, 700])
  })
})

describe('a step that needs the word of the user', () => {
  // Builds the expectation from the proposal that is active in the ledger, so a proposal has to be
  // stored before this is called. `change` adds to it or falsifies it.
  function confirm(page: ReturnType<typeof openCanvas>, change: Partial<ExpectedCanvasAction> = {}) {
    const { allowedActionTypes, canonicalGoal, executionKey, hostRoleId, proposalId } = resolveActiveProposal(
      page.ledger(),
    )!
    return { allowedActionTypes, canonicalGoal, executionKey, hostRoleId, proposalId, ...change }
  }

  it('runs once it is confirmed, and not a second time', () => {
    const page = openCanvas()
    const { places, run } = page
    // This run only asks. It leaves the proposal in the ledger from which `confirm` takes the
    // execution key.
    const asked = run('把文本1向右移动', [move('文本1')], { assistantModeId: 'ask-each-step' })
    expect(asked).toMatchObject({ outcome: 'waiting', visibleBody: '确认后将移动 文本1：向右 40 像素。' })
    const options = {
      assistantModeId: 'ask-each-step',
      confirmationGranted: true,
      expectedCanvasAction: confirm(page),
    }
    const done = run('把文本1向右移动', [move('文本1')], options)
    expect(done).toMatchObject({
      outcome: 'verified',
      receipt: { executionKey: options.expectedCanvasAction.executionKey },
    })
    // The same options carry the same execution key, so the step is recognised as done. The node
    // stays at 40 and nothing is mutated.
    expect(run('把文本1向右移动', [move('文本1')], options)).toMatchObject({ outcome: 'verified', mutationCount: 0 })
    expect(places()).toEqual([40, 700])
  })

  it('leads to the next step of its plan, or blocks the plan', () => {
    const page = openCanvas()
    const steps = ['移动', '再移动'].map((title, index) => ({
      id: `step-${index}`,
      title,
      actionTypes: ['v2_move_node'],
      requiredActionTypes: ['v2_move_node'],
      requiresConfirmation: true,
      risk: 'low',
      status: 'pending',
    }))
    const now = Date.now()
    const plan = {
      version: 1,
      id: 'plan',
      title: '两步',
      steps,
      status: 'waiting-confirmation',
      createdAt: now,
      updatedAt: now,
    }
    const goal = '把文本1移动两次'
    page.writeLedger(storeWorkflowPlan({ current: null, plan: normalizeWorkflowPlan(plan)!, goal }))
    // Plays one round of the user saying 继续. The order matters: the confirmed plan has to be in
    // the ledger before `confirm` reads the active proposal from it.
    const next = (node: string) => {
      const confirmed = continueWorkflowPlan({ ledger: page.ledger(), userMessage: '继续' })
      // Narrows the type, and makes the test fail with the kind that came instead.
      if (confirmed.kind !== 'confirm') throw new Error(confirmed.kind)
      page.writeLedger(storeWorkflowPlan({ current: page.ledger(), plan: confirmed.plan }))
      const { stepId } = confirmed
      return page.run('继续', [move(node)], {
        confirmationGranted: true,
        expectedCanvasAction: confirm(page, { stepId }),
      })
    }
    expect(next('文本1')).toMatchObject({ outcome: 'verified' })
    expect(page.ledger()!.workflowPlan).toMatchObject({
      status: 'waiting-confirmation',
      currentStepId: 'step-1',
      steps: [{ status: 'done' }, { status: 'waiting-confirmation' }],
    })
    // No node has this name, so the second step fails and blocks the plan. The next line shows
    // that the blocked step can be confirmed again and then completes the plan, with 文本2 at 740.
    expect(next('文本9')).toMatchObject({ outcome: 'blocked' })
    expect(page.ledger()!.workflowPlan).toMatchObject({ status: 'blocked' })
    expect(next('文本2')).toMatchObject({ outcome: 'verified' })
    expect(page.ledger()!.workflowPlan).toMatchObject({ status: 'completed' })
    expect(page.places()).toEqual([40, 740])
  })

  it('is refused when it reaches another node than the confirmed one', () => {
    const page = openCanvas()
    page.run('把文本1向右移动', [move('文本1')], { assistantModeId: 'ask-each-step' })
    // The confirmation is for `b`, but the batch moves 文本1, which is `a`.
    const expectedCanvasAction = confirm(page, { targetIds: ['b'] })
    const refused = page.run('把文本1向右移动', [move('文本1')], { confirmationGranted: true, expectedCanvasAction })
    expect(refused).toMatchObject({ outcome: 'blocked', receipt: { status: 'blocked' } })
    expect(refused.visibleBody).toContain('与已确认节点不一致')
    expect(page.places()).toEqual([0, 700])
  })
})

it('reports a change that could not be read back, and does not repeat it', () => {
  // Reports that the scene went from revision 1 to 2 and that the sync after it failed.
  const lose: AssistantCanvasHost['commitAuthorizedSceneDraft'] = ({ executionKey, transactionId }) => ({
    executionKey,
    transactionId,
    baseRevision: 1,
    nextRevision: 2,
    status: 'committed-sync-failed',
    reason: 'lost',
    stage: 'sync',
  })
  const { run } = openCanvas({ commitAuthorizedSceneDraft: lose })
  const result = run('把文本1向右移动', [move('文本1')])
  // Blocked, yet with one mutation: the commit went through, and the result must not claim that
  // nothing happened.
  expect(result).toMatchObject({ outcome: 'blocked', mutationCount: 1, canvasTransaction: { nextRevision: 2 } })
  expect(result.visibleBody).toContain('画布场景已经提交')
})

it('a result that is gone from the canvas no longer counts', () => {
  const { ledger, run, session } = openCanvas()
  run('把文本1向右移动', [move('文本1')])
  // `toBe` asks for the same object: as long as the canvas still bears out the receipts, the
  // ledger is not rebuilt.
  expect(reobserveTaskLedger({ draft: session.readDraft() })).toBe(ledger())
  // The move did not touch the text, yet changing it is enough for the receipt to lose its
  // verified status.
  session.patchNodeContents(new Map([['a', { text: '改过' }]]))
  const [receipt] = reobserveTaskLedger({ draft: session.readDraft() })!.executionReceipts!
  expect(receipt).toMatchObject({ status: 'blocked', verification: { status: 'not-verified' } })
})
