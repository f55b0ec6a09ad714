/*
 * Sends plain Chinese requests to the rehearsal model and checks the reply together with the last
 * saved canvas. `begin` starts a task and `settled` waits for its next resting point, which may be
 * a price to confirm; after `decide` the test has to wait for `settled` again. Expected texts,
 * edges and groups are counted on the saved draft, not taken from what the model says.
 */
import { describe, expect, it } from 'vitest'
import { testDraft, testNode } from '#shared/canvas/testing.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { poolItemIdOf } from '#pages/app/state/model-catalog.ts'
import { until } from '../support/until.ts'
import { connectGenerating, lake } from './generating-tasks.ts'

// The local service's own model, which sees only what a real one would see.

const sea = testNode('text', 'sea', { data: { title: 'Sea', text: 'A sea.' } })
const connect = () => connectGenerating(testDraft({ nodes: [sea, lake()] }))

/**
 * Nodes without a `text` field add nothing to the texts, so a picture leaves the first entry as it
 * is.
 */
type Shown = readonly [texts: readonly unknown[], edges: number, groups: number]
const shownOf = ({ nodes, edges, groups }: CanvasDraft): Shown => [
  nodes.flatMap(({ data }) => ('text' in data ? [data.text] : [])),
  edges.length,
  groups.length,
]

describe('a request that the rehearsal model understands', () => {
  // In the storyboard row, two sentences give two picture drafts and two edges, while the texts
  // stay the same. The rows for a missing node and for a song expect an unchanged canvas.
  it.each<[string, string, Shown]>([
    ['画布上有什么', '2 个节点和 0 条连接：「Sea」、「图片1」', [['A sea.'], 0, 0]],
    ['写一段文字：一片湖。', '已经写在画布上', [['A sea.', '一片湖。'], 0, 0]],
    ['在「Sea」后面追加： Calm.', '已经追加', [['A sea.Calm.'], 0, 0]],
    ['把「Sea」里的“sea”换成“lake”', '已经替换', [['A lake.'], 0, 0]],
    ['把「Sea」和「图片1」编组', '已经编为一组', [['A sea.'], 0, 1]],
    ['删除「Sea」', '已删除「Sea」', [[], 0, 0]],
    ['删除「Lake」', '没有找到「Lake」', [['A sea.'], 0, 0]],
    ['把剧本做成分镜：湖边。白鹭飞起。', '2 个图片草稿', [['A sea.'], 2, 0]],
    ['唱首歌', '我能听懂这些请求', [['A sea.'], 0, 0]],
  ])('is carried out with the real tools: %s', async (message, answer, shown) => {
    const { begin, messages, saves } = await connect()
    const { settled } = await begin(message)
    expect(await settled()).toBe('succeeded')
    expect((await messages()).at(-1)).toContain(answer)
    expect(shownOf(saves.at(-1)!)).toEqual(shown)
  })

  it('finds an imported file under the name that the canvas shows', async () => {
    const photo = testNode('material', 'photo', {
      data: { kind: 'image', fileName: '灯塔.png', filePath: '/灯塔.png' },
    })
    const { begin, saves } = await connectGenerating(testDraft({ nodes: [photo] }))
    await (await begin('用「灯塔.png」做视频：推进')).settled()
    expect(saves.at(-1)!.edges).toMatchObject([{ source: 'photo' }])
  })

  it('generates pictures, and videos and speech from them, each for the price that the user takes', async () => {
    const { begin, saves } = await connect()
    const drafts = await begin('生成这些草稿')
    // A price suspends the task, so this wait ends before anything is generated; the second one,
    // after the approval, ends with the result.
    expect(await drafts.settled()).toBe('waiting-confirmation')
    await drafts.decide((await drafts.offered()).confirmationId, 'approve')
    expect(await drafts.settled()).toBe('succeeded')
    expect(saves.at(-1)!.nodes[1]!.data).toMatchObject({ runStatus: 'done' })

    for (const [message, summary] of [
      ['用「图片1」做视频：镜头推进', /云影 · 通用/],
      ['朗读：湖面很静。', /云声 · 配音 · 朗读配音/],
    ] as const) {
      const task = await begin(message)
      await task.settled()
      const offer = await task.offered()
      expect(offer.summary).toMatch(summary)
      await task.decide(offer.confirmationId, 'reject')
      // Turning down a price is a normal end for the task, not a failure.
      expect(await task.settled()).toBe('succeeded')
    }
  })
})

describe('a change that the user makes on the card of a price', () => {
  it.each([
    ['supplement', '雪山下的湖，清晨', 'tessary-image-cloud'],
    ['selection', '一片海', 'tessary-image-cloud'],
    ['selection', '一片海', 'tessary-image-cloud-pro'],
  ] as const)('is followed: %s "%s" with %s', async (kind, prompt, modelId) => {
    const { begin, tasks, saves } = await connect()
    const { settled, offered, scope, decide } = await begin('生成这些草稿')
    await settled()
    const { confirmationId } = await offered()
    const selection = { modelId, specId: '1k', prompt, parameters: { aspectRatio: '1:1' } }
    // A supplement sends just the added words and is expected to extend the node's prompt. A
    // selection replaces the prompt and names the model as well.
    const change = kind === 'supplement' ? { supplement: '清晨' } : { selection }
    await tasks.amendGeneration!({ scope, confirmationId, ...change } as never)
    // An amended price gets a new confirmation id. The callback gives `false` while the old one is
    // still offered, so the approval below cannot go to the price that was replaced.
    const next = await until('another price', async () => {
      const latest = await offered()
      return latest.confirmationId !== confirmationId && latest
    })
    expect(next.review).toMatchObject({ prompt })
    await decide(next.confirmationId, 'approve')
    expect(await settled()).toBe('succeeded')
    expect(saves.at(-1)!.nodes[1]!.data).toMatchObject({ prompt, runStatus: 'done', modelId: poolItemIdOf(modelId) })
  })
})
