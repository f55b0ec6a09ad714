/*
 * Runs the local planner on Chinese messages against one shared canvas and compares the planned
 * actions with literal ones, then puts each plan through the batch policy. The later cases cover
 * what may follow a plan: a reply that answers an open question, a model's reply that lacks
 * fields, numbered prompts, and a skill filled from a short form. Canvas and resource list are
 * shared by the cases and only read, whereas a confirmation holder is built anew because matching
 * a reply can empty it.
 */
import { describe, expect, it } from 'vitest'
import type { AssistantCanvasAction } from '#shared/canvas/assistant/types.ts'
import { testDraft, testGroup, testNode } from '#shared/canvas/testing.ts'
import type { PendingConfirmationHolder } from '../types.ts'
import { checkActionBatchPolicy } from '../runner/action-gate.ts'
import { completeCreateActions, planLocalIntent } from './local-intent.ts'
import { extractNumberedPrompts } from './numbered-creates.ts'
import { matchPendingConfirmationReply } from './pending-reply.ts'
import { exportSkillDefinition, fillSkillDefinitionDefaults } from './skill-definitions.ts'
import { buildImageThemePrompt } from './theme-prompts.ts'

/**
 * The expectations below rest on this list: the poster answers to 图片1 and the face to 图片2. Only
 * the face is selected, so a bare "请生成" must run 图片2. Another image or another selection here
 * would shift many rows at once.
 */
const nodes = [
  testNode('image', 'poster', { x: 600, data: { displayName: '海报' } }),
  { ...testNode('image', 'face'), selected: true },
  testNode('video', 'clip'),
  testNode('document', 'notes'),
  testNode('text', 'outline', { data: { text: '开场' } }),
]
const draft = testDraft({ nodes, groups: [testGroup('主角', nodes.slice(0, 2))] })
/**
 * Order and types matter. "第二张图片" counts images only, which gives wind.png, yet the expected
 * selector is its place in the whole list, 资源3. Two items share the stem "rain", so only the
 * extension tells them apart.
 */
const resourceItems = [
  { id: 'a', title: 'rain.png', contentType: 'image' },
  { id: 'b', title: 'rain.mp3', contentType: 'audio' },
  { id: 'c', title: 'wind.png', contentType: 'image' },
]
const plan = (userMessage: string) => planLocalIntent({ userMessage, draft, resourceItems })

const create = (kind: string, fields: object = {}) => ({ type: 'v2_create_node', kind, ...fields })
const run = (node: string) => ({ type: 'v2_run_node', node })
const update = (node: string, fields: object) => ({ type: 'v2_update_node', node, ...fields })

/**
 * Each row is a message and the actions it must give, in order; a row with a message alone must
 * give none. Words behind "内容：" are content: in "新建一个文字节点，内容：请生成图片1" the order ends at the colon,
 * so the text is stored and no run is planned.
 */
const PLANNED: readonly (readonly [message: string, ...actions: object[]])[] = [
  ['请生成图片1', run('图片1')],
  ['帮我重新生成海报', run('图片1')],
  ['请生成', run('图片2')],
  ['请不要重新生成图片1'],
  ['别生成图片1'],
  ['图片1先不要生成，提示词改成：雨夜的车站', update('图片1', { prompt: '雨夜的车站' })],
  ['图片1怎么生成？'],
  ['请把图片1的提示词改成雨夜的车站，并生成', update('图片1', { prompt: '雨夜的车站' }), run('图片1')],
  ['新建一个文字节点，内容：请生成图片1', create('text', { text: '请生成图片1' })],
  ['新建一个图片节点', create('image')],
  ['请新建一个图片节点，内容：请不要删掉这个节点的连接', create('image', { prompt: '请不要删掉这个节点的连接' })],
  ['帮我新建一张雨夜城市的图片', create('image', { prompt: '雨夜城市' })],
  ['请新建一个视频，提示词是“列车进站”，并生成', create('video', { prompt: '列车进站' }), run('selected')],
  ['新建一个视频，提示词是“列车进站”，不要生成', create('video', { prompt: '列车进站' })],
  ['用图片1新建一个视频节点，提示词：列车进站', create('video', { connectFrom: '图片1', prompt: '列车进站' })],
  [
    '请新建两个图片节点，第2个写“站台”，第1个写雨夜',
    create('image', { title: '雨夜', prompt: '雨夜' }),
    create('image', { title: '站台', prompt: '站台' }),
  ],
  ['把图片1连接到视频1', { type: 'v2_connect_nodes', from: '图片1', to: '视频1' }],
  ['请断开图片1和视频1的连线', { type: 'v2_disconnect_nodes', from: '图片1', to: '视频1' }],
  ['不要把图片1连接到视频1'],
  ['右边那个比例改成16:9', update('右边那个节点', { aspectRatio: '16:9' })],
  ['请把视频1改成无声，不要有声', update('视频1', { generateAudio: false })],
  ['把视频1改成5秒', update('视频1', { durationId: '5' })],
  ['请复制图片1', { type: 'v2_duplicate_node', node: '图片1' }],
  ['选中视频1', { type: 'v2_select_node', node: '视频1', focus: true }],
  ['请整理画布', { type: 'v2_arrange_canvas' }],
  ['请把编组1分类为场景', { type: 'v2_update_group_category', group: '编组1', category: 'scene' }],
  ['请把素材 wind.png 导入画布', { type: 'v2_import_resource', resource: 'wind.png' }],
  ['请收藏第二张图片', { type: 'v2_set_resource_favorite', resource: '资源3', favorite: true }],
  ['请取消收藏素材 rain.mp3', { type: 'v2_set_resource_favorite', resource: '资源2', favorite: false }],
  [
    '请把素材 rain.png 分类为场景',
    { type: 'v2_update_resource_metadata', resource: 'rain.png', contentCategory: 'scene' },
  ],
  ['请把资料1的正文追加到文本1', { type: 'v2_transfer_node_text', from: '资料1', to: '文本1', mode: 'append_text' }],
  ['请先阅读当前画布，再按方案新建图片节点并生成'],
  ['今天天气不错'],
]

/** They hold an order to generate that is refused, put off, quoted, or meant for something else than a node as it is. */
const NO_RUN = `请不要生成图片1
请不要重新生成图片1
先不生成图片1，等我确认
请勿运行图片1
取消生成图片1
图片1已经生成了吗
为什么图片1生成失败
生成图片1之前先问我
我确认后再生成图片1
别动图片2，生成
不要动图片1，生成图片2
请生成图片1和图片2
请把图片1生成视频
请生成一张猫的图片
把图片1的提示词改成“请立刻生成”
新建一个图片节点，内容是一只猫，先别生成
新建一个文字节点，写“请生成图片1”`.split('\n')

describe('a request that needs no model', () => {
  // Rows become objects because an array row would be spread into separate arguments, and its
  // actions vary in number; `$message` also needs a named field.
  it.each(PLANNED.map(([message, ...expected]) => ({ message, expected })))('$message', ({ expected, message }) => {
    const { actions } = plan(message)
    expect(actions).toEqual(expected)
    // Whatever is planned is covered by the user's words, and a run is always a step of its own.
    const runs = actions.filter(({ type }) => type === 'v2_run_node')
    const others = actions.filter(({ type }) => type !== 'v2_run_node')
    // A plan such as update plus run goes to the gate as two batches. Empty ones are dropped, so a
    // row that plans nothing never reaches the gate.
    for (const batch of [others, runs].filter(({ length }) => length > 0)) {
      expect(checkActionBatchPolicy(batch, { userMessage: message })).toEqual({ ok: true })
    }
  })

  it.each(NO_RUN)('starts no generation: %s', (message) => {
    // Only runs are ruled out. A row may still plan something else, such as the new node in
    // "新建一个图片节点，内容是一只猫，先别生成".
    expect(plan(message).actions.filter(({ type }) => type === 'v2_run_node')).toEqual([])
  })

  it('never takes the current node for one that does not exist', () => {
    // The canvas has two images and 图片2 is selected. The missing name must be passed on as it
    // stands, since falling back to the selection would generate the wrong node.
    expect(plan('请生成图片3').actions).toEqual([run('图片3')])
  })

  it('leaves to the user what becomes of text that is there', () => {
    const choice = plan('请把资料1的正文写入文本1')
    expect(choice).toMatchObject({ actions: [], needsConfirmation: true })
    // The matcher above narrows nothing for the compiler, so the cast picks the union member that
    // has options.
    const { options } = choice as Extract<typeof choice, { options: unknown }>
    expect(options.map(({ label }) => label)).toEqual(['新建文字节点', '覆盖文本1', '追加到文本1'])
    const holder: PendingConfirmationHolder = {
      current: { kind: 'plan', options, createdAt: 0, sourceUserMessage: '写入', hostRoleId: 'general' },
    }
    // An unrelated reply gives null but must leave the question open, because the next call still
    // answers it.
    expect(matchPendingConfirmationReply('随便说说别的', holder, 1)).toBeNull()
    // Numbers count from one: "2" takes the second option, 覆盖文本1, and so the overwriting transfer.
    expect(matchPendingConfirmationReply('2', holder, 1)).toEqual({
      actions: [{ type: 'v2_transfer_node_text', from: '资料1', to: '文本1', mode: 'overwrite_text' }],
      hostRoleId: 'general',
      sourceUserMessage: '写入',
    })
    expect(holder.current).toBeNull()
  })

  it('connects a selected file to what is made of it', () => {
    // The video stands first in the list, yet the link must run from the picture to the video:
    // list order does not decide the direction.
    const pair = [testNode('video', 'clip'), testNode('material', 'photo', { x: 900 })]
    const selected = testDraft({ nodes: pair.map((node) => ({ ...node, selected: true })) })
    const { actions } = planLocalIntent({ userMessage: '请把这两个连接起来', draft: selected })
    expect(actions).toEqual([{ type: 'v2_connect_nodes', from: '图片1', to: '视频1' }])
  })

  it('completes what a reply has left out', () => {
    const input = { userMessage: '用图片1新建一个视频节点，提示词：列车进站', draft }
    const reply = [{ type: 'v2_create_node', kind: 'video' }] as AssistantCanvasAction[]
    expect(completeCreateActions(reply, input)).toEqual({
      actions: [create('video', { connectFrom: '图片1', prompt: '列车进站' })],
      replaced: true,
    })
    // The message asks for a video, so a reply that creates a text node must come back unchanged.
    const other = [{ type: 'v2_create_node', kind: 'text' }] as AssistantCanvasAction[]
    expect(completeCreateActions(other, input)).toEqual({ actions: other, replaced: false })
  })
})

describe('an answer to a question', () => {
  const buttons = ['图片1', '图片2'].map((label) => ({ id: label, label, message: label, kind: 'command' as const }))
  // Gives each case a holder of its own, as a matched reply clears `current`; the creation time is
  // a parameter so that a case can let the question age.
  const holderAt = (createdAt: number): PendingConfirmationHolder => ({
    current: {
      kind: 'target',
      actions: [{ type: 'v2_connect_nodes', from: '图片', to: '视频1' }],
      quickActions: buttons,
      selector: '图片',
      sourceUserMessage: '连接图片',
      createdAt,
    },
  })

  it.each([
    ['两', '图片2'],
    ['第一个', '图片1'],
    ['就选图片2', '图片2'],
    ['图片2吧', '图片2'],
    ['五', undefined],
    ['图片3', undefined],
  ])('%s means %s', (reply, from) => {
    const answer = matchPendingConfirmationReply(reply, holderAt(0), 1)
    // Without a match both sides are undefined. With one, only the ambiguous 图片 is replaced by the
    // chosen button and 视频1 stays.
    expect(answer?.actions).toEqual(from && [{ type: 'v2_connect_nodes', from, to: '视频1' }])
  })

  it('comes too late after a while', () => {
    const holder = holderAt(0)
    // "1" would name the first button if it came in time. A day later it must match nothing, and
    // the stale question is dropped as well.
    expect(matchPendingConfirmationReply('1', holder, 24 * 60 * 60 * 1000)).toBeNull()
    expect(holder.current).toBeNull()
  })
})

describe('numbered items', () => {
  // Items are sorted by their number, not by their place: 第三张 comes before 第十二张. A "第3个" inside
  // quotes starts no item, and unquoted text ends at "。", so 别的 is lost.
  it.each([
    ['第2个写“b”第1个写“a”', ['a', 'b']],
    ['第1个写“a。第3个”，第2个写b', ['a。第3个', 'b']],
    ['第十二张：雨；第三张：风。别的', ['风', '雨']],
    ['主题：\n1. 雨夜 要求：安静\n2、站台\n3. 先看画布', ['雨夜', '站台']],
  ])('%s', (message, expected) => {
    expect(extractNumberedPrompts(message).map(({ prompt }) => prompt)).toEqual(expected)
  })

  it('are as many as were asked for, or none', () => {
    const create2 = (count: string) => plan(`请新建${count}图片节点：第1个写“a”，第2个写“b”`).actions.length
    // Two prompts are given each time. Asking for three plans nothing rather than a part, and
    // without a count the items themselves decide.
    expect([create2('三个'), create2('两个'), create2('')]).toEqual([0, 2, 2])
  })

  it('become whole prompts when they are themes', () => {
    const { actions } = plan('请按以下主题新建图片节点\n1. 雨夜城市\n2. 城市')
    const prompts = actions.map((action) => (action as { prompt?: string }).prompt)
    expect(prompts[0]).toContain('湿润路面映出霓虹')
    expect(prompts[1]).toBe(buildImageThemePrompt('城市'))
    // The neon detail must come from the rain in the first theme and not leak into the plain city.
    expect(prompts[1]).not.toContain('霓虹')
  })
})

it('a skill is completed from its short form', () => {
  const short = { id: 's', title: '审片', summary: '检查连续性', outputType: '意见', modelSlots: ['text'] }
  // An empty list stays empty and a null one becomes empty, so later code can iterate over both.
  const skill = fillSkillDefinitionDefaults({ ...short, agentIds: ['art', 'reviewer'], methods: [], examples: null })
  expect(skill).toMatchObject({
    compatibleRoleIds: ['director', 'general'],
    category: 'art',
    methods: [],
    examples: [],
  })
  // Filling an already filled skill again must work, and a role given twice is kept once.
  expect(
    fillSkillDefinitionDefaults({ ...skill, compatibleRoleIds: ['general', 'general'] }).compatibleRoleIds,
  ).toEqual(['general'])
  const record = exportSkillDefinition(skill)
  expect(record).toMatchObject({ version: 1, skillId: 's', serverBoundary: { capabilityKey: 's', status: 'reserved' } })
  expect(record).not.toHaveProperty('roleAttachment')
})
