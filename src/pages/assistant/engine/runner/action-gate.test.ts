/*
 * Runs a table of user messages, batches and options through `checkActionBatchPolicy`. Each row
 * ends with a part of the expected refusal, or with an empty string if the batch has to pass. Some
 * rows break more than one rule, and so fix the order in which the rules are tried.
 */
import { expect, test } from 'vitest'
import type { AssistantCanvasAction } from '#shared/canvas/assistant/types.ts'
import type { ActionGateOptions } from '../types.ts'
import { checkActionBatchPolicy } from './action-gate.ts'

const run: AssistantCanvasAction = { type: 'v2_run_node', node: '图片1' }
const move: AssistantCanvasAction = { type: 'v2_move_node', node: '图片1', deltaX: 40, deltaY: 0 }
const select: AssistantCanvasAction = { type: 'v2_select_node', node: '图片1', focus: true }
/**
 * Its risk ranks above `low`: with that risk confirmed it is refused, and it passes once the exact
 * payload was confirmed.
 */
const prompt: AssistantCanvasAction = { type: 'v2_update_node', node: '图片1', prompt: '雨夜' }
const link: AssistantCanvasAction = { type: 'v2_disconnect_nodes', from: '图片1', to: '视频1' }
const table: AssistantCanvasAction = { type: 'v2_create_table_node', templateId: 'blank' }

test.each<[string, AssistantCanvasAction[], Partial<ActionGateOptions>, string]>([
  ['把图片1向右移动40px', [move], { requiredActionTypes: ['v2_move_node', 'v2_run_node'] }, '这次返回的动作不完整'],
  ['先别生成，把图片1往右移动', [move, run], { assistantModeId: 'plan' }, '你刚才说先别生成'],
  ['请不要重新生成图片1', [run], {}, '你这次是在分析或询问'],
  ['把图片1的提示词改成雨夜', [prompt], { confirmedProposalRisk: 'low' }, '包含比原计划更高风险'],
  ['把图片1的提示词改成雨夜', [prompt], { confirmedProposalRisk: 'low', exactPayloadConfirmed: true }, ''],
  ['把图片1向右移动40px', [move], { assistantModeId: 'plan' }, '只做计划下不会执行移动节点'],
  ['把图片1向右移动40px', [move], { assistantModeId: 'ask-each-step' }, '逐步确认需要你确认后再执行移动节点'],
  ['把图片1向右移动40px', [move], { assistantModeId: 'ask-each-step', confirmationGranted: true }, ''],
  ['图片1里有什么？', [select], {}, ''],
  ['图片1里有什么？', [select, move], {}, '你这次是在分析或询问'],
  ['图片1里有什么？', [select, move], { skipIntentCheck: true }, ''],
  ['生成图片1和图片2', [run, { ...run, node: '图片2' }], {}, '一次只允许启动一个节点生成'],
  ['生成图片1', [run], {}, ''],
  ['把图片1向右移动40px', [run], {}, '这次没有明确要求生成'],
  ['把图片1向右移动40px', [table], {}, '资产表和资产组需要你明确确认'],
  ['把图片1向右移动40px', [link], {}, '断开连线需要你明确说'],
  ['断开图片1到视频1的连线', [link], {}, ''],
])('%s, with %j and %j', (userMessage, actions, options, refusal) => {
  const result = checkActionBatchPolicy(actions, { userMessage, ...options })
  // Every string contains the empty one, so this line alone cannot tell a pass from a refusal. The
  // check of `ok` below does that.
  expect(result.ok ? '' : result.visibleBody).toContain(refusal)
  expect(result.ok).toBe(refusal === '')
})
