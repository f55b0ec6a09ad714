/*
 * Takes the task ledger through whole sequences: a plan confirmed step by step, actions that wait
 * for an answer, a turn that was carried out, and sources that change under a proposal. The ledger
 * that one call returns is usually handed to the next, so a wrong early state also shows in later
 * checks. Times are passed in as NOW plus a small offset, which keeps lifetimes exact. Ledgers
 * meant for keeping go through stored.
 */
import { describe, expect, test } from 'vitest'
import { resolveActiveProposal } from '#shared/canvas/assistant/proposals.ts'
import { findExecutionReceipt } from '#shared/canvas/assistant/execution-receipt.ts'
import { upsertExecutionReceipt } from '#shared/canvas/assistant/receipt-writer.ts'
import { normalizeTaskLedger } from '#shared/canvas/assistant/task-ledger.ts'
import type { AssistantCanvasAction, AssistantTaskLedger, WorkflowPlan } from '#shared/canvas/assistant/types.ts'
import { normalizeWorkflowPlan } from '#shared/canvas/assistant/workflow-plan.ts'
import { testDraft, testNode } from '#shared/canvas/testing.ts'
import type { ActionVerification } from '../types.ts'
import { recordExecutedTurn } from './executed-turn.ts'
import {
  blockPendingOnSourceChange,
  clearPendingAction,
  PENDING_LIFETIME_MS,
  recordPendingAction,
} from './pending-action.ts'
import { applyWorkflowPlanOutcome, continueWorkflowPlan, storeWorkflowPlan } from './plan-progression.ts'
import { PLAN_LIFETIME_MS, planQuickActions } from './plan-states.ts'
import {
  bindSourceReadReceipts,
  checkPlanSourceBindings,
  markSourceReadsDelivered,
  sourceVersionMarkerOf,
} from './source-reads.ts'
import { applyTurnRoute } from './turn-route.ts'

const NOW = 1_800_000_000_000

/** What is stored must come back as it was. */
function stored<Ledger extends AssistantTaskLedger | null | undefined>(ledger: Ledger): NonNullable<Ledger> {
  // The normalizer works on a clone, so the comparison cannot succeed merely because both sides
  // are the same object.
  expect(normalizeTaskLedger(structuredClone(ledger))).toEqual(ledger)
  return ledger!
}

/**
 * The steps are given no ids, yet a later check expects workflow-step-1, so the normalizer has to
 * supply them. Only the first step has a summary, which is why its line in the confirmation is
 * longer.
 */
const plan = normalizeWorkflowPlan({
  id: 'plan-1',
  title: '雨夜短片',
  steps: [
    { title: '写分镜', actionTypes: ['v2_create_table_node'], summary: '一张分镜表' },
    { title: '建图片节点', actionTypes: ['v2_create_node'] },
  ],
  status: 'waiting-confirmation',
  sourceRoleId: 'director',
  confirmationSummary: '先写分镜',
  quickActions: planQuickActions('先写分镜'),
  createdAt: NOW,
  updatedAt: NOW,
  expiresAt: NOW + PLAN_LIFETIME_MS,
})!

/**
 * Builds a new ledger on each call, so the tests do not share state.
 */
const withPlan = () =>
  stored(storeWorkflowPlan({ current: null, plan, goal: '拍一部雨夜短片', userMessage: '做计划', now: NOW }))

/**
 * Plays one confirmed turn: the answer's plan is stored, then its execution is authorized. Both
 * the answer and the ledger are returned, so that a test can look at the key and go on from there.
 */
function confirmed(ledger: AssistantTaskLedger, now: number, userMessage = '继续') {
  const answer = continueWorkflowPlan({ ledger, userMessage, now })
  // Narrows the type for the lines below and names the kind that came instead when the message was
  // not taken as consent.
  if (answer.kind !== 'confirm') throw new Error(answer.kind)
  const running = stored(storeWorkflowPlan({ current: ledger, plan: answer.plan, status: 'waiting', now }))
  // The receipt written next is given no key of its own, so the proposal found in the ledger must
  // already carry the key from the answer.
  expect(resolveActiveProposal(running, now)?.executionKey).toBe(answer.executionKey)
  return { answer, ledger: upsertExecutionReceipt(running, { status: 'authorized', now }) }
}

describe('a plan', () => {
  test('goes on step by step until it is complete', () => {
    const first = confirmed(withPlan(), NOW + 1)
    expect(first.answer).toMatchObject({
      canonicalGoal: '拍一部雨夜短片',
      hostRoleId: 'director',
      stepId: 'workflow-step-1',
    })
    // The whole message is compared line by line, so a change of label or order fails here. The
    // goal is what the user asked for, not the title of the plan.
    expect(first.answer.userMessage.split('\n')).toEqual([
      '用户已确认按上一轮计划继续。',
      '计划：雨夜短片',
      '用户原始目标：拍一部雨夜短片',
      '当前步骤：写分镜：一张分镜表',
      '本步骤动作类型：v2_create_table_node',
      '确认摘要：先写分镜',
      '用户原话：继续',
    ])
    // The model is also told about the step still to come, and the user's own words follow the
    // list of steps.
    expect(first.answer.modelInstruction).toContain('\n2. 建图片节点；动作=v2_create_node\n用户确认原话：继续\n')

    const next = stored(
      applyWorkflowPlanOutcome({ current: first.ledger, outcome: 'verified', summary: '分镜好了', now: NOW + 2 }),
    )
    // Success in one step does not start the next; the plan waits for another confirmation. The
    // empty object accepts a second step in whatever state, but the list must still hold two.
    expect(next).toMatchObject({
      status: 'waiting',
      currentWorkState: { phase: 'waiting-confirmation', nextAction: '等待继续：建图片节点', needsUserInput: true },
      workflowPlan: { confirmationSummary: '分镜好了；下一步：建图片节点', steps: [{ status: 'done' }, {}] },
    })
    // Only a running plan is moved by a success.
    expect(applyWorkflowPlanOutcome({ current: next, outcome: 'verified' })).toBe(next)

    const last = confirmed(next, NOW + 3)
    // Each step has its own key, so the receipt of the first cannot pass for that of the second.
    expect(last.answer.executionKey).not.toBe(first.answer.executionKey)
    const done = stored(applyWorkflowPlanOutcome({ current: last.ledger, outcome: 'verified', now: NOW + 4 }))
    expect(done).toMatchObject({ status: 'done', currentWorkState: { phase: 'done', nextAction: '计划已完成。' } })
    // Once the plan is complete, "继续" has nothing left to confirm.
    expect(continueWorkflowPlan({ ledger: done, userMessage: '继续', now: NOW + 5 })).toEqual({ kind: 'none' })
  })

  test('a step that was blocked or put off runs under a new key', () => {
    const first = confirmed(withPlan(), NOW + 1)
    // The refusal is recorded in the receipt first and in the plan after that, both with the same
    // time.
    const refused = upsertExecutionReceipt(first.ledger, { status: 'blocked', summaries: ['没有表格'], now: NOW + 2 })
    const blocked = stored(
      applyWorkflowPlanOutcome({ current: refused, outcome: 'blocked', summary: '没有表格', now: NOW + 2 }),
    )
    // The reason for the refusal becomes the next action that the work state shows.
    expect(blocked).toMatchObject({ status: 'blocked', currentWorkState: { nextAction: '没有表格' } })
    const retry = confirmed(blocked, NOW + 3)
    // The first attempt has just been refused, yet the receipt under the retry's key is
    // authorized.
    expect(findExecutionReceipt(retry.ledger, retry.answer.executionKey)?.status).toBe('authorized')

    // This call only says what the message means and proposes a plan. The ledger itself is changed
    // by applyTurnRoute below, which gets the same message.
    const later = continueWorkflowPlan({ ledger: retry.ledger, userMessage: '先放着', now: NOW + 4 })
    expect(later).toMatchObject({ kind: 'defer', plan: { status: 'waiting-confirmation' } })
    const routed = stored(
      applyTurnRoute({ current: retry.ledger, routeKind: 'defer-workflow-plan', userMessage: '先放着', now: NOW + 4 }),
    )
    expect(routed).toMatchObject({
      status: 'waiting',
      currentWorkState: { needsUserInput: true, nextAction: '等待继续：写分镜' },
    })
    // Putting the step off withdraws its authorization: the receipt under the old key is now
    // blocked and carries a notice that says so.
    expect(findExecutionReceipt(routed, retry.answer.executionKey)).toMatchObject({
      status: 'blocked',
      summaries: ['当前任务已暂缓，原执行授权已经失效；再次继续时会建立新的执行授权。'],
    })
    // Consent can be worded in other ways than "继续", and it leads to a new authorization.
    const again = confirmed(routed, NOW + 5, '按这个来')
    expect(findExecutionReceipt(again.ledger, again.answer.executionKey)?.status).toBe('authorized')
  })

  test('ends when it is cancelled or too old, and its buttons say what they do', () => {
    const ledger = withPlan()
    // The ledger stays the same for these checks; only the message and the time vary.
    const answer = (userMessage: string, now = NOW) => continueWorkflowPlan({ ledger, userMessage, now })
    // The message of each button is sent back as if the user had typed it, so a button whose text
    // is no longer understood fails here.
    expect(planQuickActions('x').map(({ message }) => answer(message).kind)).toEqual(['confirm', 'defer', 'cancel'])
    // A question about a picture is not an answer to the plan, so no changed plan comes back.
    expect(answer('图片1是什么风格？')).toEqual({ kind: 'none' })
    // One millisecond past its lifetime the plan can no longer be confirmed, but it is returned as
    // expired so that a caller can store that state.
    expect(answer('继续', NOW + PLAN_LIFETIME_MS + 1)).toMatchObject({ kind: 'none', plan: { status: 'expired' } })
    const cancelled = answer('取消') as { plan: WorkflowPlan }
    // The plan was cancelled before its first step, so both steps remain pending instead of being
    // marked as done.
    expect(
      stored(storeWorkflowPlan({ current: ledger, plan: cancelled.plan, status: 'idle', now: NOW })),
    ).toMatchObject({
      status: 'idle',
      currentWorkState: { phase: 'idle', nextAction: '等待下一步指令。' },
      workflowPlan: { steps: [{ status: 'pending' }, { status: 'pending' }] },
    })
  })
})

describe('actions that wait', () => {
  // The prompt of the second action matters later: the test of an executed turn expects it as the
  // reusable prompt.
  const actions: AssistantCanvasAction[] = [
    { type: 'v2_move_node', node: '图片1', deltaX: 40, deltaY: 0 },
    { type: 'v2_create_node', kind: 'image', prompt: '雨夜' },
  ]
  // Shared by the tests in this group, which override single fields. With an empty ledger the user
  // message becomes the goal.
  const request = {
    kind: 'target',
    actions,
    selector: '图片1',
    summary: '移动图片1',
    quickActions: [{ id: 'a', label: '图片1', message: '图片1', kind: 'select-node' }],
    userMessage: '把图片往右移',
  } as const
  const waiting = () => stored(recordPendingAction({ ...request, current: null, now: NOW }))

  test('are found again as the proposal that they were recorded as', () => {
    const ledger = waiting()
    expect(ledger).toMatchObject({ status: 'waiting', goal: '把图片往右移', plan: ['移动节点', '新建图片节点'] })
    // The proposal is resolved from the ledger alone and must lead back to the id and key of the
    // pending action.
    expect(resolveActiveProposal(ledger, NOW)).toMatchObject({
      proposalId: ledger.pending!.id,
      executionKey: ledger.pending!.executionKey,
    })
    // Even at the same clock value a second request gets its own id. It still keeps the message
    // that started the work, as "换一个" only varies the request.
    const second = stored(recordPendingAction({ ...request, current: ledger, userMessage: '换一个', now: NOW }))
    expect(second.pending!.id).not.toBe(ledger.pending!.id)
    expect(second.pending!.sourceUserMessage).toBe('把图片往右移')
    // Without actions there is nothing to wait for, and the very same ledger object comes back.
    expect(recordPendingAction({ ...request, current: ledger, actions: [] })).toBe(ledger)

    // A plan that has ended lends a new request neither its goal nor its sources.
    const binding = { deliveryProofId: 'r', sourceId: 'a', sourceReceiptId: 'r', sourceVersionMarker: 'v' }
    const sourceBindings = [{ ...binding, readScope: 'preview-only' as const }]
    // Stores the same plan under a given status and returns the pending action recorded on top of
    // it, so the two cases differ in the status alone.
    const after = (status: WorkflowPlan['status']) => {
      const current = storeWorkflowPlan({
        current: null,
        plan: { ...plan, sourceBindings, status },
        goal: '短片',
        now: NOW,
      })
      return recordPendingAction({ ...request, current, now: NOW }).pending
    }
    // A running plan lends its goal, its bound source and its host role, although the request
    // itself names none of them.
    expect(after('running')).toMatchObject({ sourceUserMessage: '短片', sourceNodeIds: ['a'], hostRoleId: 'director' })
    expect(after('completed')).toMatchObject({ sourceUserMessage: '把图片往右移' })
    expect(after('completed')?.sourceBindings).toBeUndefined()
  })

  test('are dropped, blocked or forgotten', () => {
    const ledger = waiting()
    expect(stored(clearPendingAction(ledger, NOW))).toMatchObject({
      status: 'idle',
      currentWorkState: { phase: 'idle' },
    })
    // The summary passed in is empty, so the general reason is used. The pending action is kept
    // and marked as blocked instead of being removed.
    expect(stored(blockPendingOnSourceChange(ledger, '', NOW))).toMatchObject({
      status: 'blocked',
      pending: { status: 'blocked' },
      currentWorkState: { staleReason: '等待确认的资料已经变化，请重新读取资料后再发起这一步。' },
    })
    // An ordinary message leaves a waiting action alone, down to the same object, until its
    // lifetime is over. One millisecond later the action is gone.
    const ordinary = (now: number) =>
      applyTurnRoute({ current: ledger, routeKind: 'ordinary', userMessage: '你好', now })
    expect(ordinary(NOW)).toBe(ledger)
    expect(stored(ordinary(NOW + PENDING_LIFETIME_MS + 1)).pending).toBeUndefined()
  })

  test('a new goal takes the place of everything that was under way', () => {
    // The receipt is set to executing and a plan is added, so that the new goal meets a pending
    // action, a plan and a running execution at once.
    const running = upsertExecutionReceipt(waiting(), { status: 'executing', now: NOW })
    const current = storeWorkflowPlan({ current: running, plan, now: NOW })
    // The receipt outlives the change of goal, but as blocked, so a late result finds no valid
    // authorization.
    const ledger = stored(applyTurnRoute({ current, routeKind: 'new-goal', userMessage: '写一首歌', now: NOW + 1 }))
    expect(ledger).toMatchObject({
      status: 'idle',
      goal: '写一首歌',
      currentWorkState: { phase: 'planning', objective: '写一首歌' },
      executionReceipts: [{ status: 'blocked', summaries: ['已有任务已被新的目标取代，迟到结果不会执行。'] }],
    })
    expect([ledger.pending, ledger.workflowPlan]).toEqual([undefined, undefined])
  })

  test('what was carried out is remembered, within its limits', () => {
    // Name and id differ on purpose, which shows which of them ends up as the title and which as
    // the target.
    const check = (index: number, status: ActionVerification['status'] = 'verified'): ActionVerification => ({
      actionType: 'v2_create_node',
      status,
      summary: `已新建图片${index}。`,
      targets: [`图片${index}`],
      targetIds: [`node-${index}`],
    })
    // The request supplies the actions and the user message. Each call starts from a new waiting
    // ledger, so the cases do not build on one another.
    const executed = (verifications: ActionVerification[]) =>
      stored(
        recordExecutedTurn({
          ...request,
          current: waiting(),
          verifications,
          summaries: ['好了'],
          modelVisibleBody: '**好了**',
          now: NOW,
        }),
      )
    // Ten results are more than the eight that are kept. New artifacts keep their order at the
    // front of the list, so the first one belongs to index 0.
    const ledger = executed(Array.from({ length: 10 }, (_, index) => check(index)))
    expect(ledger).toMatchObject({ status: 'done', lastModelReply: '好了', lastReusablePrompt: '雨夜' })
    expect([ledger.lastActionResult?.summaries.length, ledger.lastActionResult?.targets?.length]).toEqual([8, 8])
    expect(ledger.analysisArtifacts?.[0]).toMatchObject({ title: '图片0', targetId: 'node-0' })
    // Half of it is not done.
    expect(executed([check(0), check(1, 'skipped')])).toMatchObject({
      status: 'blocked',
      currentWorkState: { phase: 'blocked' },
    })
    // Without verifications the status is idle, and the summaries passed by the caller are used.
    expect(executed([]).lastActionResult).toMatchObject({ status: 'idle', summaries: ['好了'] })
  })
})

test('a proposal holds while its sources are what the model read', () => {
  const text = testNode('text', 'a', { data: { text: '第一幕' } })
  // The version marker is computed from the node itself, so the check starts from a source that
  // agrees with what was read.
  const read = {
    id: 'read-1',
    sourceId: 'a',
    sourceAlias: '文本1',
    sourceTitle: '剧本',
    sourceKind: 'text',
    sourceVersionMarker: sourceVersionMarkerOf(text),
    readScope: 'full-available-content',
    deliveryStatus: 'available',
    createdAt: NOW,
  } as const
  const draft = testDraft({
    nodes: [text],
    assistantTaskLedger: { version: 1, updatedAt: NOW, status: 'idle', sourceReadReceipts: [read] },
  })
  // Only "a" has a read receipt. "b" gets no binding, which is what the last of the checks below
  // relies on.
  const bindings = bindSourceReadReceipts(draft.assistantTaskLedger, ['a', 'b'])
  // The default ids name the same node twice, once with spaces around it, and must still pass as
  // one source. The stale flag is set on the receipt in the draft, not on the bindings.
  const check = (nodes = draft.nodes, stale?: true, sourceNodeIds = ['a', ' a ']) => {
    const assistantTaskLedger = { ...draft.assistantTaskLedger!, sourceReadReceipts: [{ ...read, stale }] }
    return checkPlanSourceBindings({ draft: { nodes, assistantTaskLedger }, sourceNodeIds, bindings })
  }
  expect(check()).toEqual({ ok: true, summary: '' })
  // Moving the node leaves its version as it was; only the changed text in the next check counts
  // as a new version.
  expect(check([{ ...text, position: { x: 900, y: 0 } }]).ok).toBe(true)
  expect(check([testNode('text', 'a', { data: { text: '第二幕' } })]).summary).toContain('资料版本发生变化')
  // A stale receipt is enough to fail the check, even though the node has not changed.
  expect(check(draft.nodes, true).ok).toBe(false)
  // A source that was never bound is reported with a different message from one that has changed.
  expect(check(draft.nodes, undefined, ['b']).summary).toContain('缺少已绑定的来源版本')

  // The receipt is named only by its proof id, while the node id points to another source. The
  // proof id alone is enough to mark it as delivered.
  const delivered = markSourceReadsDelivered({
    draft,
    sourceNodeIds: ['b'],
    deliveryProofIds: ['read-1'],
    now: NOW + 1,
  })
  // The summary is built from the alias, the scope and the title of the receipt, and the delivery
  // time is the now that was passed in.
  expect(stored(delivered.draft.assistantTaskLedger)?.sourceReadReceipts).toMatchObject([
    { deliveryStatus: 'delivered', deliveredAt: NOW + 1, summary: '已送达模型 文本1｜全文｜剧本' },
  ])
  // Marking the same source again, this time by its node id, reports no change.
  expect(markSourceReadsDelivered({ draft: delivered.draft, sourceNodeIds: ['a'] }).changed).toBe(false)
})
