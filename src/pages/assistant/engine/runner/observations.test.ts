/*
 * Pins down the texts that a turn shows: one test covers the observation of a batch, the other the
 * activities for done and waiting. Both share one list of three actions, and the verifications are
 * built from a status alone, so that a case differs only in what it checks.
 */
import { expect, it } from 'vitest'
import type { AssistantCanvasAction } from '#shared/canvas/assistant/types.ts'
import type { ActionVerification } from '../types.ts'
import { buildBatchObservation, buildDoneActivity, buildWaitingActivity } from './observations.ts'

const actions: AssistantCanvasAction[] = [
  { type: 'v2_create_node', kind: 'text', text: '雨夜' },
  { type: 'v2_transfer_node_text', from: '文本1' },
  { type: 'v2_set_resource_favorite', resource: '资源1', favorite: false },
]
/**
 * The 300 characters exceed the 260 that one piece of evidence may have, which makes the cut
 * visible below.
 */
const verification = (status: ActionVerification['status']): ActionVerification => ({
  actionType: 'v2_create_node',
  status,
  summary: '字'.repeat(300),
  targets: ['文本1'],
})

it('a batch is reported with its evidence, and with a hint when something is left to do', () => {
  expect(buildBatchObservation({ actions: [], verifications: [], summaries: [] })).toBeNull()
  const report = (...statuses: ActionVerification['status'][]) =>
    buildBatchObservation({ actions, verifications: statuses.map(verification), summaries: [], createdAt: 1 })!
  expect(report('verified')).toMatchObject({ status: 'done', evidence: ['字'.repeat(260)], targets: ['文本1'] })
  expect(report('verified').repairHint).toBeUndefined()
  // One success beside one block makes the batch partial, and that brings the hint.
  expect(report('verified', 'blocked')).toMatchObject({
    status: 'partial',
    repairHint: expect.stringContaining('需要调整目标'),
  })
})

it('the progress names what is done, and what the user can answer', () => {
  const done = buildDoneActivity(actions, ['已新建。', '已写入。'], { confirmed: true })
  // The title counts the three actions, not the two summaries.
  expect(done).toMatchObject({ title: '执行结果 · 3 项', summary: '已新建。；已写入。' })
  expect(done.steps.map(({ detail }) => detail)).toEqual([
    '继续执行你刚才确认的方案',
    '新建文字节点、新建文字、取消收藏',
    '已新建。；已写入。',
  ])
  const waiting = buildWaitingActivity({ title: '确认目标', optionLabels: ['图片1', '图片2'] })
  // An empty object matches any step, so only the third one is pinned down.
  expect(waiting).toMatchObject({ summary: '需要你确认后继续', steps: [{}, {}, { detail: '可选：图片1 / 图片2' }] })
})
