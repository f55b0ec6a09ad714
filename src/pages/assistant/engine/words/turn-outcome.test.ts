/*
 * Checks the wording around a turn's result: which sentences count as a claim of change, how a
 * result ends for a given receipt and mutation count, and how replies, summaries and confirmations
 * are phrased. Most cases are tables of input and expected text, run directly against the
 * functions without a canvas. The Chinese strings are compared literally, so a change of wording
 * in the sources has to be made here as well.
 */
import { describe, expect, test } from 'vitest'
import type { AssistantCanvasAction, ExecutionReceipt } from '#shared/canvas/assistant/types.ts'
import type { ActionVerification, AssistantTurnResult } from '../types.ts'
import { buildActionConfirmationText, describeCanvasAction } from './confirmation-text.ts'
import { cleanReplyText, failureExplanationFromReply } from './reply-text.ts'
import { composeResultSummary } from './result-summary.ts'
import { claimsCanvasChange, composeOutcomeBody, finalizeTurnResult, judgeCompletionClaim } from './turn-outcome.ts'

const CLAIM = '已经帮你创建了三个节点。'
/**
 * Has to equal the text for the kind "unverified", which is what a claim gets when the outcome is
 * lowered for want of proof.
 */
const UNPROVEN = '这次没有得到可确认的画布结果，因此不能算完成。请重新发起这一步。'
/**
 * Reads like a claim itself ("已经" followed by "修改"). It passes as a reason because its case has a
 * mutationCount of 1; with 0 it would be turned down.
 */
const UNREAD = '画布场景已经提交，为避免重复修改，本次不会自动重试。'
/**
 * Only the status is filled in. A verified receipt without a verification still counts as proof,
 * since just the status "not-verified" speaks against it.
 */
const receipt = (status: ExecutionReceipt['status']) => ({ status }) as ExecutionReceipt

// In the second row the denial "没有" cannot reach across the comma, so the claim behind it stands.
// In the fifth, "还没创建节点" is removed as a denied piece of work and nothing is left to match.
test.each([
  [CLAIM, true],
  ['没有问题，已经创建好了', true],
  ['图片节点都已经放好了', true],
  ['提示词写入完成', true],
  ['还没创建节点', false],
  ['我尚未生成图片。要我开始吗？', false],
  ['这张图的构图很好', false],
])('%s claims a change: %s', (text, claims) => expect(claimsCanvasChange(text)).toBe(claims))

describe('a turn ends as what can be proven', () => {
  test.each<[string, Partial<AssistantTurnResult>, Partial<AssistantTurnResult>]>([
    ['an answer', { visibleBody: '这是雨夜。' }, { outcome: 'answered', visibleBody: '这是雨夜。', error: null }],
    ['a claim without proof', { visibleBody: CLAIM }, { outcome: 'blocked', visibleBody: UNPROVEN, error: UNPROVEN }],
    ['"verified" without proof', { outcome: 'verified', visibleBody: CLAIM }, { outcome: 'blocked' }],
    ['a change without proof', { mutationCount: 2, visibleBody: '好' }, { outcome: 'blocked', visibleBody: '好' }],
    [
      'a change that could not be read back',
      { mutationCount: 1, outcome: 'blocked', feedback: UNREAD, visibleBody: UNREAD },
      { outcome: 'blocked', visibleBody: UNREAD, error: UNREAD },
    ],
    [
      'a step that was done before',
      { outcome: 'verified', receipt: receipt('verified'), visibleBody: CLAIM },
      { outcome: 'verified', visibleBody: CLAIM, mutationCount: 0 },
    ],
    [
      'a step under way',
      { receipt: receipt('executing'), visibleBody: CLAIM },
      { outcome: 'waiting', visibleBody: '这一步仍在等待确认或执行结果。' },
    ],
    [
      'a refusal with its reason',
      { receipt: receipt('blocked'), feedback: '没有找到“图片9”。', visibleBody: CLAIM },
      { outcome: 'blocked', visibleBody: '没有找到“图片9”。', error: '没有找到“图片9”。' },
    ],
  ])('%s', (_name, result, expected) => {
    // The empty body is a default that a case may replace. Only the fields named in the
    // expectation are compared.
    expect(finalizeTurnResult({ visibleBody: '', ...result })).toMatchObject(expected)
  })

  test('every requested action needs its own verification', () => {
    const check = (status: ActionVerification['status']): ActionVerification => ({
      actionType: 'v2_create_node',
      status,
      summary: '已新建图片1。',
      targets: [],
    })
    // Builds a turn with so many requested actions of one type and one verification for each given
    // status.
    const kindOf = (requested: number, ...statuses: ActionVerification['status'][]) =>
      judgeCompletionClaim({
        actionTypes: Array.from({ length: requested }, () => 'v2_create_node'),
        verifications: statuses.map(check),
      }).kind
    expect(kindOf(2, 'verified', 'verified')).toBe('verified')
    // Two proofs for three requests are not enough, although nothing was blocked or skipped.
    expect(kindOf(3, 'verified', 'verified')).toBe('unverified')
    expect(kindOf(2, 'verified', 'skipped')).toBe('partial')
    expect(kindOf(1, 'skipped')).toBe('skipped')
    // With no request there is nothing to prove, and that must not pass as verified.
    expect(kindOf(0)).toBe('unverified')
    // "mixed" is the category of an unusable reply and is mapped to "malformed"; the claim in the
    // fallback is not shown. In the next case the fallback explains the failure itself and is
    // preferred to the fixed text.
    expect(composeOutcomeBody({ outcome: 'mixed', fallbackBody: CLAIM })).toContain('没有通过当前步骤校验')
    expect(composeOutcomeBody({ outcome: 'blocked', fallbackBody: '缺少图片1，请先选择。' })).toBe(
      '缺少图片1，请先选择。',
    )
  })
})

test.each([
  ['<THINK>想</think>**主体**：猫\n* 第一 *重点*，a*b*c', '主体：猫\n第一 重点，a*b*c'],
  [
    '好了<tessary-actions>[{}]</tessary-actions> \n\n<tessary-plan>{}</tessary-plan>v2-basic-image-3f 已选',
    '好了\n\n目标节点 已选',
  ],
  // A prompt in a fence belongs to the answer; actions and empty fences do not.
  ['提示词：\n```\n**雨夜**\n```\n请看。', '提示词：\n```\n**雨夜**\n```\n请看。'],
  ['前```json\n[{"type": "v2_run_node"}]\n```中```json\n\n```后', '前中后'],
  ['前\n```json\n{"a": 1', '前'],
  ['前<tessary-actions>\n[{"type":', '前'],
  ['写在 <tessary-plan> 里。', '写在 <tessary-plan> 里。'],
  ['前<tool_call>{"name": "v2_move', '前'],
  ['前<tool_call>v2_move_node <arg_key>node', '前'],
  ['什么是 <tool_call> 标签？', '什么是 <tool_call> 标签？'],
])('%j is shown as %j', (reply, shown) => expect(cleanReplyText(reply)).toBe(shown))

test('a model explains a failure in its own words only', () => {
  // The line break becomes a space and the fenced part is dropped. A report of success or a remark
  // that explains nothing gives "".
  expect(failureExplanationFromReply('图片1 没有\n参考图，请先上传。```x```')).toBe('图片1 没有 参考图，请先上传。')
  expect(failureExplanationFromReply('已创建节点，请查看。')).toBe('')
  expect(failureExplanationFromReply('都好。')).toBe('')
})

const image = (prompt: string): AssistantCanvasAction => ({ type: 'v2_create_node', kind: 'image', prompt })

test('what was done is told in a sentence or a table', () => {
  const text: AssistantCanvasAction = { type: 'v2_create_node', kind: 'text', text: '开场' }
  const move: AssistantCanvasAction = { type: 'v2_move_node', node: 'a', deltaX: 1, deltaY: 0 }
  expect(composeResultSummary([image('雨夜'), image('海边')], [])).toBe(
    '已新建 2 个图片节点：雨夜、海边。已按从左到右排好，暂未启动生成。',
  )
  expect(composeResultSummary([image('雨夜'), text], [])).toBe('已新建 2 个节点。已按从左到右排好，暂未启动生成。')
  expect(composeResultSummary([move], ['已把图片1的提示词改成：雨夜'])).toBe('改好了，图片1的提示词现在是：\n\n雨夜')
  const lines = composeResultSummary(
    [move, text],
    Array.from({ length: 8 }, (_, index) => `第${index}|步`),
  ).split('\n')
  // Eight results give six table rows, the first at index 4, and a closing note about the other
  // two. The pipe inside a result is escaped, or it would split the cell.
  expect([lines[0], lines[4], lines.length, lines.at(-1)]).toEqual([
    '我已经按顺序处理好了：',
    '| 1 | 第0\\|步 |',
    12,
    '还有 2 条结果没有展开。',
  ])
})

test('what will be done is told before it is confirmed', () => {
  const confirm = (actions: AssistantCanvasAction[], userMessage = '先不要生成') =>
    buildActionConfirmationText(actions, { userMessage })
  expect(confirm([image('雨夜'), image('海边')])).toBe(
    '确认后将创建 2 个图片节点：\n1. 创建图片节点：雨夜\n2. 创建图片节点：海边\n不会启动生成。',
  )
  // The vertical axis points down, so a negative deltaY is told as upwards.
  expect(confirm([{ type: 'v2_move_node', node: '图片1', deltaX: 0, deltaY: -40 }])).toBe(
    '确认后将移动 图片1：向上 40 像素；不会启动生成。',
  )
  expect(confirm([{ type: 'v2_run_node', node: '图片1' }])).toBe('确认后将启动 图片1 生成。')
  expect(confirm([])).toBe('')
  const tags = ['夜', '雨', '街', '车']
  // Four tags go in and three are named; the fourth is left out of the description.
  expect(describeCanvasAction({ type: 'v2_update_resource_metadata', resource: '资源1', tags })).toBe(
    '整理资源 资源1：标签 夜、雨、街',
  )
})
