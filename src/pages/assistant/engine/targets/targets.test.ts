/*
 * Checks how a user's words find nodes, groups and resources, and how an unclear target becomes a
 * question with buttons. The lookups run as tables that pair a selector with an id or a status, so
 * a row pins one rule of precedence. Small helpers flatten each result to a string or a number,
 * which keeps the tables readable. The fixtures are built so that a wrong rule would find a
 * different item, not merely none.
 */
import { describe, expect, test } from 'vitest'
import { testDraft, testGroup, testNode } from '#shared/canvas/testing.ts'
import type { AssistantCanvasAction } from '#shared/canvas/assistant/types.ts'
import { syncDraftSelection } from './action-context.ts'
import { targetClarificationText, targetQuickActions } from './clarification.ts'
import { resolveGroupSelector } from './group-target.ts'
import { findUnresolvedActionTarget, resolveNodeTarget } from './node-target.ts'
import { resolveResourceSelector } from './resource-target.ts'

/**
 * Positions matter here: from anchor, "右边" must give near at (100, 10), though level at (90, 20)
 * lies closer in a straight line, and "下面那个" must give level, not edge far below.
 */
const text = (id: string, x: number, y: number, title?: string) => testNode('text', id, { x, y, data: { title } })
const log = (...targets: string[]) => [{ id: 'a', actionType: 'v2_move_node', createdAt: 1, summary: '移动', targets }]

describe('node targets', () => {
  // 图片 is a node and a material.
  const nodes = [
    text('anchor', 0, 0),
    text('level', 90, 20),
    text('near', 100, 10, '开场白'),
    text('edge', 16, 900),
    testNode('image', 'shot', { x: -900 }),
    testNode('material', 'photo', { x: -900, y: -2000 }),
  ]
  const select = (...ids: string[]) => syncDraftSelection(testDraft({ nodes }), ids).nodes
  // Keeps the selector of a failed lookup, since it can differ from the words passed in: "当前" with
  // two nodes selected reports "当前选中".
  const ids = (result: ReturnType<typeof resolveNodeTarget>) =>
    result.status === 'resolved' ? result.node.id : `${result.status} ${result.selector}`

  test.each([
    ['图片2', [], 'photo'],
    ['「开场白」', [], 'near'],
    ['图片', [], 'ambiguous 图片'],
    ['当前', ['anchor', 'near'], 'ambiguous 当前选中'],
    ['当前', [], 'shot'],
    ['刚才那个', ['anchor'], 'shot'],
    ['右边', ['anchor'], 'near'],
    ['下面那个', ['anchor'], 'level'],
    ['左侧节点', ['shot'], 'missing 左侧节点'],
    ['右边', ['anchor', 'near'], 'missing 右边'],
    ['', ['anchor'], 'missing '],
  ])('%s with %j selected', (selector, selected, expected) => {
    // The log names 图片1 in each row, which is why "当前" without a selection and "刚才那个" with anchor
    // selected both give shot.
    expect(ids(resolveNodeTarget(select(...selected), selector, undefined, log('图片1')))).toBe(expected)
  })

  test('the selection stands in for an empty log, and the current target for a selection', () => {
    expect(ids(resolveNodeTarget(select('near'), '刚才那个'))).toBe('near')
    expect(ids(resolveNodeTarget(select(), '这个', { nodeId: 'level' }))).toBe('level')
  })

  test('the first unclear target of a batch is asked for, with buttons to answer', () => {
    const actions: AssistantCanvasAction[] = [
      { type: 'v2_move_node', node: '文本1', deltaX: 1, deltaY: 0 },
      { type: 'v2_connect_nodes', from: '图片', to: '视频9' },
    ]
    // 文本1 resolves, so the search moves on to the second action and stops at 图片, before 视频9 is
    // asked about.
    const unclear = findUnresolvedActionTarget(actions, nodes)!
    expect(targetClarificationText(nodes, unclear)).toBe(
      '我不确定你说的“图片”是哪一个。可选：图片1（图片节点「图片」），图片2（图片素材「photo.png」）。请直接回复其中一个名称。',
    )
    expect(targetQuickActions(nodes, unclear)).toMatchObject([
      { label: '图片1', nodeId: 'shot' },
      { label: '图片2', nodeId: 'photo' },
    ])
    expect(targetClarificationText(nodes, { status: 'missing', selector: '' })).toContain('没有找到“目标”')
  })
})

test('a group by its place, its title or a part of it', () => {
  // The position gives the id: "编组3号" is g3, although its title is 外景. 角色 stands twice to force an
  // ambiguous answer.
  const titles = ['角色', '编组2', '外景', '外景夜', '角色']
  const groups = titles.map((title, index) => testGroup(`g${index + 1}`, [], { title }))
  const found = (selector: string) => {
    const result = resolveGroupSelector(groups, selector)
    return result.status === 'resolved' ? result.group.id : `${result.status} ${result.matches.length}`
  }
  // "编组11" and "编组十一" must stay missing in a list of five and not be read as group 1. "外景组" gives
  // g3 alone, although 外景夜 also begins with 外景.
  const selectors = ['编组3号', '编组两', '编组11', '编组十一', '外景组', '夜', '角色', '当前', '']
  expect(selectors.map(found)).toEqual([
    'g3',
    'g2',
    'missing 0',
    'missing 0',
    'g3',
    'g4',
    'ambiguous 2',
    'missing 0',
    'missing 0',
  ])
})

test('a resource by alias, ordinal, name or what it says', () => {
  // The eight resources share one note, so "雨夜" hits them all and shows the cap of six. The last
  // title holds a digit that must not be read as an ordinal: "场景2.png" is r8, not r2.
  const items = Array.from({ length: 8 }, (_, index) => ({
    id: `r${index + 1}`,
    title: index === 7 ? '场景2.png' : `分镜_${index + 1}`,
    resourceNote: '雨夜',
  }))
  const found = (selector: string) => {
    const result = resolveResourceSelector(items, selector)
    if (result.status === 'resolved') return `${result.alias} ${result.item.id}`
    return result.status === 'missing' ? result.status : result.matches.length
  }
  const selectors = ['资源3', '第二个', '第9个', '场景2.png', '分镜 5', '雨夜', '沙漠', ' ']
  expect(selectors.map(found)).toEqual([
    '资源3 r3',
    '资源2 r2',
    'missing',
    '资源8 r8',
    '资源5 r5',
    6,
    'missing',
    'missing',
  ])
})
