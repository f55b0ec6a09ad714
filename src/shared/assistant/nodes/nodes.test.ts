/*
 * Checks node cards, selectors and reference attachments against one small shared draft. The order
 * of its nodes sets the aliases that the expectations spell out, so moving or inserting a node can
 * change results in several tests.
 */
import { describe, expect, it } from 'vitest'
import { testAsset, testDraft, testEdge, testGroup, testNode } from '#shared/canvas/testing.ts'
import { buildNodeSummaries } from './node-cards.ts'
import { resolveNodeSelector } from './node-selector.ts'
import { buildReferenceAttachments } from './reference-attachments.ts'

/**
 * The half coordinates pin down the rounding: 10.5 becomes 11 and -10.5 becomes -10, so halves go
 * up, not away from zero.
 */
const picture = testNode('image', 'i1', {
  x: 10.5,
  y: -10.5,
  data: { prompt: '山', generatedAsset: testAsset('made'), modelId: 'm', aspectRatio: '1:1', runStatus: 'done' },
})
/**
 * The picture and the photo material both count as images, giving 图片1 and 图片2. That is why "图" is
 * ambiguous below, while "视频" has a single match.
 */
const nodes = [
  picture,
  testNode('material', 'photo'),
  testNode('text', 'note', { data: { text: '第一行\n第二行' } }),
  testNode('table', 'shots'),
  testNode('video', 'clip', { data: { visualSummary: { status: 'ready', subjects: [], sourceAssetIds: [] } } }),
]
/**
 * The edge makes the note an uplink of the picture, and the group takes the first three nodes.
 */
const draft = testDraft({ nodes, edges: [testEdge('note', 'i1')], groups: [testGroup('g', nodes.slice(0, 3))] })

describe('a node card', () => {
  const card = (id: string) => buildNodeSummaries(draft).summaryById.get(id)!

  it('says in one line each what the node is, holds and shows', () => {
    expect(card('i1')).toMatchObject({
      alias: '图片1',
      assetLine: expect.stringContaining('产物：'),
      positionLine: '位置=(11,-10)',
      promptLine: '提示词：山',
      specLine: '模型=m，比例=1:1',
      statusLabel: '成功',
      uplinkAliases: ['文本1'],
      visualLine: expect.stringMatching(/^画面状态：尚未读取原图/),
    })
    expect(card('note')).toMatchObject({ displayName: '第一行 第二行', statusLabel: '有内容', visualLine: '' })
    expect(card('shots')).toMatchObject({ statusLabel: '空表', contentSignal: expect.stringMatching(/，空表$/) })
    expect(card('clip').visualLine).toBe('画面状态：暂无可读产物；不能判断画面内容。')
  })
})

it.each([
  ['图片 2', 'resolved', ['photo']],
  ['视频', 'resolved', ['clip']],
  ['图', 'ambiguous', ['i1', 'photo']],
  ['节点', 'missing', []],
  ['  ', 'missing', []],
])('the selector "%s" is %s', (text, status, ids) => {
  const result = resolveNodeSelector(nodes, text)
  // Brings the three result shapes to one list, empty for a missing node, so one table can cover
  // them all.
  const found = 'node' in result ? [result.node] : 'candidates' in result ? result.candidates : []
  expect([result.status, found.map(({ id }) => id)]).toEqual([status, ids])
})

it('sources are listed once each, and a group with its members', () => {
  // The repeated id must give one entry and the unknown id none, leaving two attachments from four
  // ids.
  const attachments = buildReferenceAttachments(draft, ['g', 'photo', 'photo', 'gone'])
  expect(attachments.map(({ label }) => label)).toEqual(['编组1', '图片2'])
  expect(attachments[0]!.textPreview).toBe('未分类 · 未锁定/展开 · 成员 3：图片1、图片2、文本1')
  expect(attachments[1]!.asset).toMatchObject({ id: 'photo-material-asset', path: '/media/photo.png', type: 'image' })
})
