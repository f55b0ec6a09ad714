import { describe, expect, it } from 'vitest'
import { catalogModel } from '#shared/generation/requests/testing.ts'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import type { JsonObject } from '#shared/kit/canonical-json.ts'
import { connectCanvas, type ConnectedCanvas } from './shown-canvas.ts'

const models = [catalogModel([{ id: 'hd', label: '高清' }], { id: 'painter' })]

/** Has the model call the tool once, and gives what it was told. */
async function callOnce({ service, start, store, thread }: ConnectedCanvas, name: string, args: JsonObject) {
  service.script([{ calls: [{ name, arguments: args }] }, { answer: 'Done.' }])
  const { runId, completion } = await start('Do it', { sourceMessageId: `m-${Date.now()}` })
  const end = (await completion) as { readonly status: string }
  const scope = { ...thread, runId }
  const { turns } = (await store.runStore.readHarnessModelTurns({ scope })).state
  const told = turns.at(-1)!.request.input.input.messages.at(-1) as { readonly content?: unknown }
  const run = (await store.runStore.getRun({ scope }))!
  return { status: end.status, told: JSON.stringify(told), run }
}

const savedNodes = ({ saves }: ConnectedCanvas): readonly CanvasDraftNode[] => saves.at(-1)!.nodes

describe('a new node', () => {
  it.each<[JsonObject, { readonly type: string; readonly data: object }]>([
    [
      { kind: 'text', title: 'Shots', content: 'A sea.' },
      { type: 'tessary-v2-basic-text', data: { title: 'Shots', text: 'A sea.' } },
    ],
    [
      { kind: 'image', content: 'A sea.', aspectRatio: '16:9' },
      { type: 'tessary-v2-basic-image', data: { prompt: 'A sea.', modelId: 'painter', aspectRatio: '16:9' } },
    ],
    [
      { kind: 'table', titles: ['Shot', 'Text'], rows: [['1', 'Sea']] },
      { type: 'tessary-v2-basic-table', data: { columns: [{ title: 'Shot' }, { title: 'Text' }] } },
    ],
  ])('stands on the saved canvas before the model hears of it: %j', async (args, node) => {
    const canvas = await connectCanvas({}, models)
    const { status, told, run } = await callOnce(canvas, 'canvas_create_draft', args)
    expect(status).toBe('succeeded')
    expect(savedNodes(canvas)).toMatchObject([node])
    expect(told).toMatch(/node-[0-9a-f]{64}/)
    expect(run.executionTruthRefs).toMatchObject([{ owner: 'canvas-action', state: 'verified' }])
    expect(canvas.heard.filter((operation) => operation === 'create-commit')).toHaveLength(1)
  })

  it.each<[JsonObject]>([
    [{ kind: 'text', content: 'A sea.', aspectRatio: '16:9' }],
    [{ kind: 'image', content: 'A sea.', aspectRatio: '7:1' }],
    [{ kind: 'audio', content: 'A sea.' }],
    [{ kind: 'text', content: 'A sea.', configurationRef: 'ref-1' }],
  ])('is refused in words before anything is written: %j', async (args) => {
    const canvas = await connectCanvas({}, models)
    const { told } = await callOnce(canvas, 'canvas_create_draft', args)
    expect(told).toMatch(/请(重新选择可用设置|在模型设置中重新选择)/)
    expect(savedNodes(canvas)).toEqual([])
  })
})
