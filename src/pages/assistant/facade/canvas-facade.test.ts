/*
 * Drives the whole facade with written replies and checks what reaches the canvas, the ledger and
 * the user. A turn is played by take, which hands over a user message and a model reply; for a
 * plan, the user's yes comes first through confirm, and its answer is given to carryOut. Page,
 * ledger and canvas live on between the turns of one case, so the order of calls matters. Most
 * cases compare the horizontal positions of the nodes, which show at once whether a move has run.
 */
import { describe, expect, it, vi } from 'vitest'
import { normalizeTaskLedger } from '#shared/canvas/assistant/task-ledger.ts'
import type { AssistantCanvasAction, CanvasActionType, SourceReadReceipt } from '#shared/canvas/assistant/types.ts'
import { testHarnessRun } from '#shared/canvas/assistant/thread-runs/testing.ts'
import { testNode } from '#shared/canvas/testing.ts'
import type { GenerationNodeData } from '#shared/canvas/types.ts'
import { sourceVersionMarkerOf } from '../engine/ledger/source-reads.ts'
import type { AssistantActionInput, ExpectedCanvasAction } from '../engine/types.ts'
import { replyWith, testFacade } from './testing.ts'

/**
 * Moves to the right by 40 unless told otherwise, so a node that starts at 700 and has moved once
 * stands at 740.
 */
const move = (node: string, deltaX = 40): AssistantCanvasAction => ({ type: 'v2_move_node', node, deltaX, deltaY: 0 })
/**
 * The tags are complete but the JSON between them breaks off, so the reply means to act and cannot
 * be read.
 */
const BROKEN = '好的。<tessary-actions>[{"type":"v2_move_node",</tessary-actions>'

/**
 * Every inner list makes one step with the action types it permits, and the ids count up from
 * "s0".
 */
function planReply(steps: readonly (readonly CanvasActionType[])[], text = '我想这样做。'): string {
  const plan = {
    title: '移动两次',
    steps: steps.map((actionTypes, at) => ({ id: `s${at}`, title: `第${at}步`, actionTypes })),
  }
  return `${text}<tessary-plan>${JSON.stringify(plan)}</tessary-plan>`
}
const TWO_MOVES = planReply([['v2_move_node'], ['v2_move_node']])

/**
 * A fresh page for a case, with nodes at 0, 700 and 1400. In messages they go by 文本1, 文本2 and 图片1.
 */
function open() {
  const nodes = [testNode('text', 'a'), testNode('text', 'b', { x: 700 }), testNode('image', 'shot', { x: 1400 })]
  const page = testFacade({ nodes })
  const places = () => page.canvas().nodes.map(({ position }) => position.x)
  /** The user's yes to the stored plan: what the turn that follows may do. */
  function confirm(userMessage = '继续') {
    const answer = page.facade.consumeWorkflowPlanContinuation({ userMessage, hostRoleId: 'general' })
    // Normalising the stored ledger must change nothing, so what a confirmation writes can be
    // loaded again as it is.
    expect(normalizeTaskLedger(page.ledger())).toEqual(page.ledger())
    // Throws instead of returning, so a failed confirmation shows its reason and the callers get
    // the confirmed type.
    if (answer.kind !== 'confirmed') throw new Error(`${answer.kind}: ${'body' in answer ? answer.body : ''}`)
    return answer
  }
  // Plays the turn after a confirmation. The extra input is spread last and can add the marks of a
  // repair.
  const carryOut = (
    expectedCanvasAction: ExpectedCanvasAction,
    reply: string,
    input: Partial<AssistantActionInput> = {},
  ) => page.take('继续', reply, { expectedCanvasAction, ...input })
  return { ...page, carryOut, confirm, places }
}

describe('a reply', () => {
  it('without actions says that nothing has changed, and keeps what it answers', () => {
    const { take } = open()
    // The message asks for something to be arranged, so an answer without actions is judged as a
    // change that did not happen.
    const changed = (answer: string) => take('整理一下你说的要点', answer)
    expect(changed('一是相遇，二是分离。')).toMatchObject({ outcome: 'blocked', mutationCount: 0 })
    // An honest answer stays and the notice follows it. In the next line the answer claims a
    // change, so only the notice remains.
    expect(changed('一是相遇，二是分离。').visibleBody).toMatch(/^一是相遇，二是分离。\n\n这次没有修改画布/)
    expect(changed('画布已经整理好了。').visibleBody).toMatch(/^这次没有修改画布/)
  })

  it('with one bad action among three changes nothing', () => {
    const { canvas, take } = open()
    const before = canvas()
    // The bad name stands in the middle: neither the good move before it nor the one after it may
    // reach the canvas.
    const result = take('把文本1和文本2向右移动', replyWith([move('文本1'), move('文本9'), move('文本2')]))
    expect(result).toMatchObject({ outcome: 'blocked', mutationCount: 0 })
    expect(result.visibleBody).toContain('没有找到“文本9”')
    expect(canvas()).toEqual(before)
  })

  it('that leaves open which node is meant asks, and the answer runs it', () => {
    const { ledger, places, take } = open()
    // Two nodes answer to "文本", so the turn offers both by name instead of choosing.
    const asked = take('把文本向右移动', replyWith([move('文本')]))
    expect(asked).toMatchObject({ outcome: 'waiting', quickActions: [{ label: '文本1' }, { label: '文本2' }] })
    // A different question leaves the first one open with the same choices, and the move that this
    // reply brings along is not run.
    expect(take('它们有什么不同？', replyWith([move('文本1')], '一个长一个短。'))).toMatchObject({
      outcome: 'answered',
      visibleBody: '一个长一个短。',
      quickActions: asked.quickActions,
    })
    expect(places()).toEqual([0, 700, 1400])
    // The reply holds no action, so the move comes from the stored question: 700 plus 40 gives
    // 740.
    expect(take('文本2', '好的。')).toMatchObject({ outcome: 'verified', receipt: { status: 'verified' } })
    expect(places()).toEqual([0, 740, 1400])
    // Another turn follows before the check, so the answered question must not have come back.
    take('谢谢', '不客气。')
    expect(ledger()!.pending).toBeUndefined()
  })

  it('never runs another node that has come to bear the name', () => {
    const assistantModeId = 'ask-each-step'
    const asked = open()
    // In this mode starting a generation waits for a yes, which leaves an open question about the
    // node "shot" in the ledger.
    asked.take('生成图片1', replyWith([{ type: 'v2_run_node', node: '图片1' }]), { assistantModeId })
    // The ledger moves to a page where 图片1 is a different node with the id "other". The name still
    // fits, but the yes was given for "shot", so the turn is blocked.
    const page = testFacade({ nodes: [testNode('image', 'other')], assistantTaskLedger: asked.ledger()! })
    expect(page.take('确认', '好的。', { assistantModeId })).toMatchObject({ outcome: 'blocked' })
    expect(page.effects.startGeneration).not.toHaveBeenCalled()
  })

  it('says that a change was not made while another one waits', () => {
    const { places, take } = open()
    take('把文本向右移动', replyWith([move('文本')]))
    // The second move is clear in itself, yet it is held back while the question about the first
    // is open.
    expect(take('把图片1向右移动', replyWith([move('图片1')])).visibleBody).toContain('仍在等待确认')
    expect(places()).toEqual([0, 700, 1400])
  })

  it('waits for a word that may also be no, and not for ever', () => {
    const { facade, ledger, places, take } = open()
    const ask = () => take('把文本向右移动', replyWith([move('文本')]))
    ask()
    // "算了" fits none of the offered nodes and is taken as a no, which removes the question without
    // a change.
    expect(take('算了', '')).toMatchObject({ visibleBody: '已取消上一轮等待确认的操作。', mutationCount: 0 })
    expect(ledger()!.pending).toBeUndefined()
    ask()
    // With the clock 31 minutes ahead the question has lapsed, so "文本2" is an ordinary message and
    // gets the reply's own text.
    vi.useFakeTimers({ now: Date.now() + 31 * 60 * 1000 })
    try {
      expect(take('文本2', '你想做什么？')).toMatchObject({ outcome: 'answered', visibleBody: '你想做什么？' })
      expect(ledger()!.pending).toBeUndefined()
    } finally {
      // In finally, because a failed expectation throws, and the false clock would otherwise stay
      // on for later cases.
      vi.useRealTimers()
    }
    expect(places()).toEqual([0, 700, 1400])
    // Compared by identity: the facade must hand out the very ledger that the page holds.
    expect(facade.getAssistantTaskLedger()).toBe(ledger())
  })

  // The last column is the number of protocol failures expected in the ledger. Trying to act is
  // recorded as one; merely bringing a plan is not.
  it.each([
    ['acts all the same', replyWith([move('文本1')]), { outcome: 'blocked', visibleBody: '这一轮只讨论。' }, 1],
    [
      'calls a tool',
      `<tool_call>${JSON.stringify({ name: 'v2_move_node', arguments: move('文本1') })}</tool_call>`,
      { outcome: 'blocked', visibleBody: '这一轮只讨论。' },
      1,
    ],
    ['brings a plan', TWO_MOVES, { outcome: 'answered', visibleBody: '我想这样做。' }, 0],
  ])('in a turn without changes that %s: nothing runs and no plan is stored', (_name, reply, expected, failures) => {
    const { ledger, places, take } = open()
    // A plan is already stored before the turn, so it can be seen that the new one does not
    // replace it.
    take('把文本移动两次', planReply([['v2_create_node']]))
    const forbidCanvasActions = { fallbackBody: '这一轮只讨论。', blockWorkflowPlan: true }
    expect(take('先讨论一下', reply, { forbidCanvasActions })).toMatchObject(expected)
    expect(ledger()!.protocolFailures ?? []).toHaveLength(failures)
    // The step still names v2_create_node, so the old plan has survived. It is blocked if the
    // reply tried to act and goes on waiting otherwise.
    expect(ledger()!.workflowPlan).toMatchObject({
      steps: [{ actionTypes: ['v2_create_node'] }],
      status: failures > 0 ? 'blocked' : 'waiting-confirmation',
    })
    expect(places()).toEqual([0, 700, 1400])
  })
})

it('the prompt of an earlier reply reaches the node whole, unless it is to be changed', () => {
  const { canvas, take } = open()
  const prompt = '雨夜港口，主体是一位女子，光线偏冷，真实摄影质感，排除文字水印。'
  const recentMessages = [{ role: 'assistant', body: `提示词：${prompt}` }] as const
  const write = (userMessage: string, text: string) => {
    take(userMessage, replyWith([{ type: 'v2_update_node', node: '图片1', prompt: text }]), { recentMessages })
    // Index 2 is the image node, known as 图片1 in the messages.
    return (canvas().nodes[2]!.data as GenerationNodeData).prompt
  }
  // "雨夜港口…" is a shortened form of the quoted prompt, so the whole one is written. In the second
  // case the user asks for a change, and the new text must stay although the message also says
  // "刚才".
  expect(write('把刚才的提示词放进图片1', '雨夜港口…')).toBe(prompt)
  expect(write('把刚才的提示词改成白天', '白天的港口')).toBe('白天的港口')
})

describe('a plan', () => {
  it('is stored, confirmed step by step and completed', () => {
    const { carryOut, confirm, facade, ledger, places, take, undo } = open()
    const offered = take('把文本移动两次', TWO_MOVES)
    // Three choices are offered, and only the message of the first is pinned down.
    expect(offered).toMatchObject({ outcome: 'waiting', quickActions: [{ message: '按这个来' }, {}, {}] })
    expect(ledger()).toMatchObject({ status: 'waiting', workflowPlan: { status: 'waiting-confirmation' } })

    const first = confirm('按这个来')
    expect(first).toMatchObject({
      allowedActionTypes: ['v2_move_node'],
      stepId: 's0',
      proposalId: ledger()!.workflowPlan!.id,
    })
    // The instructions for the model must name exactly the action type of the confirmed step; the
    // line break at the end rules out a longer list.
    const told = facade.buildActionInstructions({ phase: 'execute', proposalId: first.proposalId })
    expect(told).toContain('requiredActionTypes=v2_move_node\n')
    expect(carryOut(first, replyWith([move('文本1')]))).toMatchObject({ outcome: 'verified', mutationCount: 1 })
    expect(ledger()!.workflowPlan).toMatchObject({ status: 'waiting-confirmation', currentStepId: 's1' })
    // The reply to the first step again, as after a lost answer.
    expect(carryOut(first, replyWith([move('文本1')]))).toMatchObject({ outcome: 'blocked', mutationCount: 0 })

    const second = confirm()
    // A new key for the second step keeps it from being taken for a repetition of the first.
    expect(second.executionKey).not.toBe(first.executionKey)
    expect(carryOut(second, replyWith([move('文本2')])).outcome).toBe('verified')
    expect(ledger()!.workflowPlan).toMatchObject({
      status: 'completed',
      steps: [{ status: 'done' }, { status: 'done' }],
    })
    expect(places()).toEqual([40, 740, 1400])
    // Takes back the last change alone: 文本2 returns from 740 to 700, while 文本1 stays at 40.
    undo()
    expect(places()).toEqual([40, 700, 1400])
  })

  it('asks once for a reply that can be read', () => {
    const { carryOut, confirm, ledger, places, take } = open()
    take('把文本移动两次', TWO_MOVES)
    const step = confirm()
    // Marks a reply as the second attempt after a malformed one.
    const repair = { protocolRepairAttempt: 1, protocolRepairSourceCategory: 'malformed' } as const
    const broken = carryOut(step, BROKEN)
    // The body stays empty while the repair is asked for, so the user is shown no half-finished
    // answer.
    expect(broken).toMatchObject({ outcome: 'waiting', visibleBody: '', protocolRepair: { kind: 'repair-action' } })
    expect(carryOut(step, replyWith([move('文本1')]), repair).outcome).toBe('verified')
    // The later entry stands first: the repair was requested and then succeeded.
    expect(ledger()!.protocolFailures).toMatchObject([{ outcome: 'recovered' }, { outcome: 'repair-requested' }])

    const next = confirm()
    expect(carryOut(next, BROKEN).protocolRepair).toBeDefined()
    // A second unreadable reply ends the step instead of asking once more. The plan is blocked,
    // and only the move of the first step remains on the canvas.
    const blocked = carryOut(next, BROKEN, repair)
    expect(blocked).toMatchObject({ outcome: 'blocked', receipt: { status: 'blocked' } })
    expect(blocked.protocolRepair).toBeUndefined()
    expect(ledger()!.workflowPlan!.status).toBe('blocked')
    expect(places()).toEqual([40, 700, 1400])
  })

  it('that takes the place of a mere promise may not act at once', () => {
    const { take } = open()
    // The reply promises nodes in prose and has no plan to confirm, so one is asked for.
    const promise = take('帮我看看', '你确认后，我就创建三个图片节点。')
    expect(promise.protocolRepair).toMatchObject({ kind: 'bind-proposal', category: 'unbound-proposal' })
    const repair = { protocolRepairAttempt: 1, protocolRepairSourceCategory: 'unbound-proposal' } as const
    // Without a list of permitted action types the plan offered in the repair is refused.
    expect(take('帮我看看', TWO_MOVES, repair).outcome).toBe('blocked')
    // With the list, a plan of that type is accepted but still waits for the user. It came without
    // words of its own, so a fixed sentence fills the body.
    const bound = { ...repair, proposalBindingAllowedActionTypes: ['v2_move_node'] }
    expect(take('帮我看看', planReply([['v2_move_node']], ''), bound)).toMatchObject({
      outcome: 'waiting',
      visibleBody: '我已整理成可确认的步骤，请看上方计划。',
    })
  })

  it('that was called off is not carried out by a late reply', () => {
    const { carryOut, confirm, facade, ledger, places, take } = open()
    take('把文本移动两次', TWO_MOVES)
    // The permission is granted before the plan is called off, as when the reply is still on its
    // way.
    const step = confirm()
    expect(facade.consumeWorkflowPlanContinuation({ userMessage: '取消' })).toEqual({
      kind: 'cancelled',
      body: '好的，这个计划先不继续。',
    })
    const before = ledger()
    expect(carryOut(step, replyWith([move('文本1')]))).toMatchObject({ outcome: 'blocked', mutationCount: 0 })
    // Identity, not equality: the late reply must not write to the ledger at all.
    expect(ledger()).toBe(before)
    expect(places()).toEqual([0, 700, 1400])
  })

  it('goes on after a question about one of its steps, unless that is called off', () => {
    const { carryOut, confirm, facade, ledger, places, take } = open()
    take('把文本移动两次', TWO_MOVES)
    // The confirmed step names just "文本", so it turns into a question, and the answer to that
    // completes step s0.
    carryOut(confirm(), replyWith([move('文本')]))
    expect(take('文本2', '好的。').outcome).toBe('verified')
    expect(ledger()!.workflowPlan).toMatchObject({ currentStepId: 's1', steps: [{ status: 'done' }, {}] })
    carryOut(confirm(), replyWith([move('文本')]))
    // Calling off the plan also drops the open question of its second step. The later "文本2"
    // therefore moves nothing, and the node stays at 740 from the first step.
    facade.consumeWorkflowPlanContinuation({ userMessage: '取消这个计划' })
    expect(take('文本2', '好的。').outcome).toBe('answered')
    expect(places()).toEqual([0, 740, 1400])
  })

  it('is not meant by the answer to a later question', () => {
    const { facade, ledger, places, take } = open()
    take('把文本移动两次', TWO_MOVES)
    const offered = ledger()!.workflowPlan
    const assistantModeId = 'ask-each-step'
    // The question about 图片1 is newer than the offered plan, so the "确认" that follows belongs to
    // it.
    take('把图片1向右移动', replyWith([move('图片1')]), { assistantModeId })
    // The plan declines the message, which leaves it to take; the image then moves from 1400 to
    // 1440 and the plan is untouched.
    expect(facade.consumeWorkflowPlanContinuation({ userMessage: '确认' })).toEqual({ kind: 'none' })
    expect(take('确认', '好的。', { assistantModeId }).outcome).toBe('verified')
    expect(places()).toEqual([0, 700, 1440])
    expect(ledger()!.workflowPlan).toEqual(offered)
  })

  it('ends when what it was made from has changed', () => {
    const { carryOut, confirm, facade, ledger, session, take } = open()
    // The marker in the receipt is taken from the node as it is now, so the text read and the text
    // on the canvas agree at first.
    const source = session.readDraft().nodes[0]!
    const read: SourceReadReceipt = {
      id: 'read-1',
      sourceId: 'a',
      sourceAlias: '文本1',
      sourceTitle: '',
      sourceKind: 'text',
      sourceVersionMarker: sourceVersionMarkerOf(source),
      readScope: 'full-available-content',
      deliveryStatus: 'available',
      createdAt: 1,
    }
    const commitReads = () =>
      facade.commitLedger(session.readDraft(), { status: 'idle', updatedAt: 1, version: 1, sourceReadReceipts: [read] })
    commitReads()
    // Has to follow commitReads, which puts the read into the ledger.
    expect(facade.recordReferenceDelivery({ sourceNodeIds: ['a'] })).toBe(true)
    // The attachment from disk has no node, and the confirmed step names only the node "a" as its
    // source.
    take('把文本移动两次', TWO_MOVES, { attachments: [{ source: 'v2', nodeId: 'a' }, { source: 'disk' }] })
    const step = confirm()
    expect(step).toMatchObject({ sourceNodeIds: ['a'], sourceAttachments: [{ nodeId: 'a', label: '文本1' }] })

    // Changing the text after the confirmation makes the marker out of date, so the move is
    // refused although the permission itself was valid.
    session.patchNodeContents(new Map([['a', { text: '改过' }]]))
    const late = carryOut(step, replyWith([move('文本1')]))
    expect(late).toMatchObject({ outcome: 'blocked', receipt: { status: 'blocked' } })
    expect(late.visibleBody).toContain('资料版本发生变化')
    // Confirming again brings back the blocked receipt instead of opening the step anew.
    const again = confirm()
    expect(again.existingExecutionReceipt).toMatchObject({ status: 'blocked' })
    expect(ledger()!.workflowPlan!.status).toBe('blocked')
  })
})

it('the canvas is read, and a change of it taken back, for a task that is driven elsewhere', () => {
  const { facade, places, scope, take } = open()
  const { workflowScopeKey } = scope
  const { canvasTransaction, receipt } = take('把文本1向右移动', replyWith([move('文本1')]))
  const { executionKey, transactionId: canvasTransactionId } = canvasTransaction!
  // The execution key alone must lead to the receipt and to the transaction that changed the
  // canvas.
  expect(facade.readAssistantExecutionReceiptEvidence({ executionKey })).toMatchObject({
    id: receipt!.id,
    canvasTransactionId,
  })
  const { summary } = facade.captureAssistantMainCanvasContext({ workflowScopeKey })
  expect(summary.canvasOverview).toMatchObject({ nodeCount: 3 })
  expect(facade.readAssistantCanvasMutationBindingV2(workflowScopeKey)).toMatchObject({ status: 'current' })
  expect(facade.readAssistantCanvasActionContext(workflowScopeKey)).toMatchObject({ status: 'current' })
  // A foreign scope key gives null here, whereas the query input below throws.
  expect(facade.readAssistantCanvasActionContext('another')).toBeNull()
  expect(() => facade.captureAssistantMainCanvasQueryInput({ workflowScopeKey: 'another' })).toThrow()

  // The same request is sent twice. The second is recognised as a repetition and reported as such,
  // not carried out again.
  const undo = { canvasTransactionId, executionKey, undoTransactionId: 'undo-1' }
  expect(facade.undoAssistantCanvasAction(undo).status).toBe('undone')
  expect(places()).toEqual([0, 700, 1400])
  expect(facade.undoAssistantCanvasAction(undo).status).toBe('duplicate-undo')
})

describe('the record of the work', () => {
  it('drops what waits when the user turns to something else', () => {
    const { facade, places, take } = open()
    take('把文本向右移动', replyWith([move('文本')]))
    // The route is prepared before the reply is taken, and a new goal drops the open question, so
    // "文本2" is merely answered.
    facade.prepareAssistantTurnRoute({ routeKind: 'new-goal', userMessage: '写一首诗' })
    expect(take('文本2', '好的。')).toMatchObject({ outcome: 'answered', visibleBody: '好的。' })
    expect(places()).toEqual([0, 700, 1400])
  })

  it('takes back what was allowed when the work is broken off', () => {
    const { carryOut, confirm, facade, ledger, places, take } = open()
    take('把文本移动两次', TWO_MOVES)
    const step = confirm()
    // Breaking off comes after the yes and before the reply: the permission is gone, and the plan
    // ends as blocked.
    facade.abortAssistantExecution()
    expect(carryOut(step, replyWith([move('文本1')])).outcome).toBe('blocked')
    expect(ledger()!.workflowPlan!.status).toBe('blocked')
    expect(places()).toEqual([0, 700, 1400])
  })

  it('doubts a result that is gone from the canvas', () => {
    const { facade, session, take } = open()
    take('把文本1向右移动', replyWith([move('文本1')]))
    const proven = facade.getAssistantTaskLedger()
    // With the canvas unchanged the same ledger object comes back. Once the text of the moved node
    // is different, its receipt no longer counts as verified.
    expect(facade.reobserveAssistantTaskLedger()).toBe(proven)
    session.patchNodeContents(new Map([['a', { text: '改过' }]]))
    expect(facade.reobserveAssistantTaskLedger()!.executionReceipts).toMatchObject([{ status: 'blocked' }])
  })

  it('says which nodes a running task works on, whatever is selected', () => {
    const { facade, places, session, take } = open()
    session.selectNode('a')
    facade.updateAssistantHarnessRun(testHarnessRun(['b']))
    // This record is not accepted and must not displace the run before it: "selected" still means
    // "b", which goes from 700 to 740.
    facade.updateAssistantHarnessRun({ version: 9 })
    take('把选中的节点向右移动', replyWith([move('selected')]))
    // Once the run is cleared, the selection on the canvas counts again, and "a" moves from 0 to
    // 8.
    facade.updateAssistantHarnessRun(null)
    take('把选中的节点向右移动', replyWith([move('selected', 8)]))
    expect(places()).toEqual([8, 740, 1400])
  })
})
