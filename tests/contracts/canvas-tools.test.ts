/*
 * Has a scripted model call the canvas tools and compares what it is told with what the canvas
 * then holds. callAll plays the calls as one task and reads the answers back from the journal of
 * the run, while the connected canvas records its saves, the operations it heard and the nodes it
 * brought into view. Later calls name nodes, rows, cursors and groups by paths into earlier
 * results, so a script has to find or create something before it uses it. The last tests run under
 * older terms, where a replacement waits for a decision.
 */
import { describe, expect, it } from 'vitest'
import { catalogModel } from '#shared/generation/requests/testing.ts'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import { testDraft, testEdge, testGroup, testNode } from '#shared/canvas/testing.ts'
import { replayHarnessJournal } from '#main/assistant/records/journal/replay.ts'
import type { JsonObject } from '#shared/kit/canonical-json.ts'
import { until } from '../support/until.ts'
import { connectCanvas, type ConnectedCanvas } from './shown-canvas.ts'

const models = [catalogModel([{ id: 'hd', label: '高清' }], { id: 'painter' })]

type Call = readonly [name: string, args: JsonObject]

/** Has the model call tools one after another, and gives what it was told of each. */
async function callAll({ service, start, store, thread }: ConnectedCanvas, calls: readonly Call[]) {
  // Each call gets a turn of its own, so that it can refer to the results of those before it. The
  // closing answer ends the run.
  service.script([...calls.map(([name, args]) => ({ calls: [{ name, arguments: args }] })), { answer: 'Done.' }])
  const { runId, completion } = await start('Do it', { sourceMessageId: `m-${Date.now()}` })
  const end = (await completion) as { readonly status: string }
  const scope = { ...thread, runId }
  const { toolCalls } = replayHarnessJournal((await store.runStore.readHarnessJournal({ scope })).state, runId)
  // told[n] belongs to calls[n] as long as the replay adds the calls in the order they were made.
  // A call without a result gives an empty string, so the later positions do not shift.
  const told = Object.values(toolCalls).map(({ result }) => result?.content ?? '')
  const run = (await store.runStore.getRun({ scope }))!
  return { status: end.status, told, run }
}

async function callOnce(canvas: ConnectedCanvas, ...call: Call) {
  const { told, ...rest } = await callAll(canvas, [call])
  return { ...rest, told: told[0]! }
}

const resultOf = (tool: string, path: string) => ({ $result: tool, path })

/**
 * Relies on a save being there before any tool has written: the refused cases read it too and
 * expect no nodes.
 */
const savedNodes = ({ saves }: ConnectedCanvas): readonly CanvasDraftNode[] => saves.at(-1)!.nodes

describe('a new node', () => {
  // The image case names no model and still expects painter, the only one in the catalogue of
  // these tests.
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
    // Exactly one commit: a second would mean that the node was created twice.
    expect(canvas.heard.filter((operation) => operation === 'create-commit')).toHaveLength(1)
    // The view may move after the run has ended, so it is awaited and not read at once.
    const { targetNodeIds } = await until('the view of it', () => canvas.focused[0])
    expect(targetNodeIds).toEqual([savedNodes(canvas)[0]!.id])
  })

  // Text is refused both with an aspect ratio and with a configuration, a picture with the ratio
  // 7:1, and audio with nothing but its content.
  it.each<[JsonObject]>([
    [{ kind: 'text', content: 'A sea.', aspectRatio: '16:9' }],
    [{ kind: 'image', content: 'A sea.', aspectRatio: '7:1' }],
    [{ kind: 'audio', content: 'A sea.' }],
    [{ kind: 'text', content: 'A sea.', configurationRef: 'ref-1' }],
  ])('is refused in words before anything is written: %j', async (args) => {
    const canvas = await connectCanvas({}, models)
    const { told } = await callOnce(canvas, 'canvas_create_draft', args)
    // Either wording will do, as the cases are refused for different reasons.
    expect(told).toMatch(/请(重新选择可用设置|在模型设置中重新选择)/)
    expect(savedNodes(canvas)).toEqual([])
  })
})

describe('settings by their names', () => {
  it('are found, and taken by the node that is created with them', async () => {
    const canvas = await connectCanvas({}, [
      catalogModel([{ id: 'hd', label: '高清' }], { id: 'painter', title: 'Oil Painter' }),
      catalogModel([{ id: 'sd', label: '标清' }], { id: 'sketcher', title: 'Sketch-Pad' }),
    ])
    // At the time of the creation only the first preparation has answered, so the reference means
    // that one. The failing search for a model comes last and cannot disturb it.
    const configurationRef = resultOf('canvas_prepare_configuration', 'configurationRef') as unknown as JsonObject
    const { told } = await callAll(canvas, [
      ['canvas_prepare_configuration', { kind: 'image', model: 'pad', aspectRatio: '１６：９' }],
      ['canvas_create_draft', { kind: 'image', content: 'A sea.', configurationRef }],
      ['canvas_prepare_configuration', { kind: 'image', model: 'pen' }],
    ])
    expect(JSON.parse(told[0]!)).toMatchObject({
      model: 'Sketch-Pad',
      spec: '标清',
      settings: { aspectRatio: '16:9' },
    })
    expect(savedNodes(canvas)).toMatchObject([{ data: { modelId: 'sketcher', specId: 'sd', aspectRatio: '16:9' } }])
    expect(told[2]).toMatch(/^未找到匹配模型。可选模型：.*Sketch-Pad/)
  })
})

describe('what stands on the canvas', () => {
  // Seven characters repeated 30 times make 210, just over the limit of 200 that the first reading
  // asks for, so a second page is needed.
  const sea = testNode('text', 'sea', { data: { title: 'Sea', text: 'A sea. '.repeat(30) } })
  const image = testNode('image', 'picture', { x: 900 })
  const draft = testDraft({
    nodes: [sea, image],
    edges: [testEdge('sea', 'picture')],
    groups: [testGroup('scene', [sea, image], { title: 'Beach' })],
  })

  it('is found, read in pages, and listed with its groups and connections', async () => {
    const canvas = await connectCanvas(draft, models)
    const { status, told } = await callAll(canvas, [
      ['canvas_find_nodes', { query: 'Sea' }],
      ['canvas_read_node', { nodeRef: resultOf('canvas_find_nodes', 'nodes.0.nodeRef'), limit: 200 }],
      ['canvas_read_node', { cursor: resultOf('canvas_read_node', 'nextCursor') }],
      ['canvas_read_graph', { kind: 'overview' }],
      ['canvas_read_graph', { kind: 'groups', nodeRef: resultOf('canvas_find_nodes', 'nodes.0.nodeRef') }],
      ['canvas_read_graph', { kind: 'connections', groupRef: resultOf('canvas_read_graph', 'items.0.groupRef') }],
    ])
    expect(status).toBe('succeeded')
    const [found, first, rest, overview, groups, connections] = told.map((content) => JSON.parse(content))
    expect(found).toMatchObject({ total: 1, nodes: [{ title: 'Sea', detail: { complete: true } }] })
    // Joined, the two pages give back the text exactly: nothing is lost or repeated where they
    // meet.
    expect(`${first.content.text}${rest.content.text}`).toBe('A sea. '.repeat(30))
    expect([first.complete, rest.complete]).toEqual([false, true])
    expect(overview).toMatchObject({ nodeCount: 2, edgeCount: 1 })
    const { nodeRef } = found.nodes[0]
    expect(groups.items).toMatchObject([{ title: 'Beach', memberCount: 2, members: [{ nodeRef }, {}] }])
    expect(connections.items).toMatchObject([{ source: { nodeRef }, target: { title: '图片1' } }])
    // The ids of the canvas must not reach the model. Quotes and lower case keep the pattern off
    // the title "Sea" and off the running text, which may appear.
    expect(told.join(' ')).not.toMatch(/"(sea|picture|scene)"/)
  })

  it('is read with the tool that also brings back what was said before', async () => {
    const canvas = await connectCanvas(draft, models)
    // The message at index 3 is the 'Do it' with which callAll starts the task. Counted from 0,
    // position 3 is the 'i', so the rest is 'it' and nothing remains to be read.
    const words = { kind: 'history', messageIndex: 3, field: 'user_text', partIndex: 0, start: 3 }
    const { told } = await callOnce(canvas, 'canvas_read_graph', words)
    expect(JSON.parse(told)).toMatchObject({ available: true, role: 'user', text: 'it', nextStart: null })
  })

  it('can be read by the reference with which it was created, with one for each cell of a table', async () => {
    const canvas = await connectCanvas({}, models)
    const { told } = await callAll(canvas, [
      ['canvas_create_draft', { kind: 'table', titles: ['Shot', 'Text'], rows: [['1', 'Sea']] }],
      ['canvas_read_node', { nodeRef: resultOf('canvas_create_draft', 'nodeRef') }],
      ['canvas_read_node', { nodeRef: `node-${'0'.repeat(64)}` }],
    ])
    const [created, table, unknown] = told
    const { nodeRef } = JSON.parse(created!)
    const { content } = JSON.parse(table!)
    const [shot, text] = content.columns
    expect(JSON.parse(table!)).toMatchObject({ nodeRef, kind: 'table', complete: true })
    expect(content.rows).toMatchObject([
      {
        rowRef: expect.stringMatching(/^row-/),
        cells: [
          { columnRef: shot.columnRef, text: '1' },
          { columnRef: text.columnRef, text: 'Sea' },
        ],
      },
    ])
    expect(unknown).toBe('本次读取未完成，请根据当前画布重新查找节点。')
  })
})

describe('a change of the canvas', () => {
  const nodes = [
    testNode('text', 'sea', { data: { title: 'Sea', text: 'A sea, a sea.' } }),
    testNode('image', 'picture', { x: 900, data: { modelId: 'painter', specId: 'hd', resolution: 'hd' } }),
    testNode('table', 'shots', { x: 1800, data: { title: 'Shots' } }),
    testNode('text', 'beach', { x: 2700, data: { title: 'Beach', text: 'Sand.' } }),
  ]
  const draft = testDraft({ nodes, edges: [testEdge('sea', 'picture')] })
  const refOf = (index: number) => resultOf('canvas_find_nodes', `nodes.${index}.nodeRef`) as unknown as JsonObject
  // The index follows the order of the nodes above. Each reference points into the one search at
  // the start of a script, so it has to go on naming its node after earlier calls have changed the
  // canvas.
  const [sea, picture, shots, beach] = [0, 1, 2, 3].map(refOf) as [JsonObject, JsonObject, JsonObject, JsonObject]
  const cell = (path: string) =>
    resultOf('canvas_find_nodes', `nodes.2.detail.content.${path}`) as unknown as JsonObject

  it('is planned, carried out by the page, saved and proven, one after another in the same task', async () => {
    const canvas = await connectCanvas(draft, models)
    const { status, told, run } = await callAll(canvas, [
      ['canvas_find_nodes', {}],
      ['canvas_append_text', { nodeRef: beach, text: ' Sun.' }],
      ['canvas_replace_text', { nodeRef: sea, findText: 'sea', replacementText: 'lake' }],
      ['canvas_write_prompt', { nodeRef: picture, prompt: 'A lake.' }],
      [
        'canvas_edit_table',
        {
          nodeRef: shots,
          operation: 'patch-cells',
          cells: [{ rowRef: cell('rows.0.rowRef'), columnRef: cell('columns.0.columnRef'), text: '1' }],
        },
      ],
      ['canvas_set_node_settings', { nodeRef: picture, configuration: { aspectRatio: '16:9' } }],
      ['canvas_group', { operation: 'create', nodeRefs: [sea, picture], title: 'Water' }],
      ['canvas_connect', { operation: 'connect', sourceRef: beach, targetRef: picture }],
      ['canvas_layout', { nodeRefs: [beach], layout: 'move', direction: 'down', distance: 100 }],
      ['canvas_delete', { nodeRefs: [shots] }],
    ])
    expect(status).toBe('succeeded')
    // Seven calls from the appended text to the connection report 'updated', the layout reports
    // 'arranged', and the deletion 'updated' again. The search is cut off by slice(1).
    expect(told.slice(1).map((content) => JSON.parse(content).state)).toEqual([
      ...Array.from({ length: 7 }, () => 'updated'),
      'arranged',
      'updated',
    ])
    // One entry and one commit for each of the nine changes; the search adds neither.
    expect(run.executionTruthRefs).toHaveLength(9)
    expect(canvas.heard.filter((operation) => operation === 'mutate-commit')).toHaveLength(9)
    const saved = canvas.saves.at(-1)!
    // Both occurrences of 'sea' have become 'lake', the model was kept when the ratio was set, and
    // the table is gone.
    expect(saved.nodes).toMatchObject([
      { id: 'sea', data: { text: 'A lake, a lake.' } },
      { id: 'picture', data: { prompt: 'A lake.', aspectRatio: '16:9', modelId: 'painter' } },
      { id: 'beach', data: { text: 'Sand. Sun.' }, position: { x: 2700, y: 100 } },
    ])
    expect(saved.groups).toMatchObject([{ title: 'Water', nodeIds: ['sea', 'picture'] }])
    expect(saved.edges.map(({ source, target }) => [source, target])).toEqual([
      ['sea', 'picture'],
      ['beach', 'picture'],
    ])
    // The last call deletes the table, so its edited cell is looked up in the latest save that
    // still contained it.
    const table = canvas.saves.flatMap(({ nodes: shown }) => shown.filter(({ id }) => id === 'shots')).at(-1)
    expect(table?.data).toMatchObject({ rows: [{ cells: { 'column-1': '1' } }, {}, {}] })
  })

  it('that would leave everything as it is ends without a write, and one that cannot be made says why', async () => {
    const canvas = await connectCanvas(draft, models)
    // The connection exists in the draft, 高清 is the label of the spec that the picture already
    // has, and one text alone is already arranged. 'lake' does not occur in the text, and a text
    // node takes no prompt.
    const { told, run } = await callAll(canvas, [
      ['canvas_find_nodes', {}],
      ['canvas_connect', { operation: 'connect', sourceRef: sea, targetRef: picture }],
      ['canvas_set_node_settings', { nodeRef: picture, configuration: { spec: '高清' } }],
      ['canvas_replace_text', { nodeRef: sea, findText: 'lake', replacementText: 'sea' }],
      ['canvas_layout', { nodeRefs: [sea], layout: 'auto' }],
      ['canvas_write_prompt', { nodeRef: sea, prompt: 'A sea.' }],
    ])
    const [connected, settings, text, layout, prompt] = told.slice(1)
    expect([connected, settings, layout].map((content) => JSON.parse(content!).state)).toEqual([
      'unchanged',
      'unchanged',
      'already_arranged',
    ])
    expect(JSON.parse(text!)).toMatchObject({ state: 'not-found', replacementCount: 0 })
    expect(prompt).toBe('节点当前不可修改，可能正在生成、已变化、被锁定或尚未保存。尚未修改提示词。')
    // Neither an unchanged state nor a refusal counts as an action on the canvas.
    expect(run.executionTruthRefs).toEqual([])
    expect(canvas.heard).not.toContain('mutate-commit')
  })

  it('of which nobody could write down how to take it back is not made, and the model hears why', async () => {
    // One node more than the 1024 that the answer names as the limit.
    const many = Array.from({ length: 1025 }, (_, index) => testNode('text', `n${index}`, { data: { title: 'A' } }))
    const canvas = await connectCanvas(testDraft({ nodes: many }), models)
    const { told } = await callAll(canvas, [
      ['canvas_find_nodes', { limit: 1 }],
      ['canvas_append_text', { nodeRef: resultOf('canvas_find_nodes', 'nodes.0.nodeRef'), text: 'A sea.' }],
    ])
    expect(told[1]).toContain('画布上的节点超过1024个')
    expect(canvas.heard).not.toContain('mutate-commit')
  })

  /** Under the terms of older tasks, which ask before they replace or remove. */
  async function askToReplace() {
    // These terms ask twice: first for the budget of the task, then for the replacement itself.
    // The first offer has to be approved before the second can appear.
    const canvas = await connectCanvas(draft, models, {
      registryRevision: 'main-canvas-tools-v2',
      modelTurnProtocol: 'model-turn-v1',
      taskBudget: { currency: 'points', maxChargePoints: '100', maxTurns: 8 },
      generationBudget: { currency: 'points', maxChargePoints: '100', maxRequests: 8 },
    })
    const { service, start, store, tasks, thread } = canvas
    service.script([
      { calls: [{ name: 'canvas_find_nodes', arguments: {} }] },
      { calls: [{ name: 'canvas_replace_text', arguments: { nodeRef: sea, text: 'A lake.' } }] },
      { answer: 'Done.' },
    ])
    const { runId } = await start('Replace it')
    const scope = { ...thread, runId }
    const { runStore } = store
    const decide = (confirmationId: string, decision: 'approve' | 'reject') =>
      tasks.confirmAction!({ scope, confirmationId, decision } as never)
    const readOffer = async () => (await runStore.readHarnessModelSession({ scope })).state.budgetOffer
    // The session is read only once the run has left 'created'. Until then the condition is false
    // and the waiting goes on; afterwards it gives the offer itself.
    const offer = await until(
      'the budget',
      async () => (await runStore.getRun({ scope }))!.status !== 'created' && readOffer(),
    )
    await decide(offer.confirmationId, 'approve')
    const asked = await until('the question', async () => {
      const { operations } = (await runStore.readHarnessMutationConfirmations({ scope })).state
      // The script holds a single change, so the first operation is the one in question. It is
      // undefined until it has been asked, which keeps the wait going.
      return Object.values(operations)[0]?.confirmation
    })
    // Left as a function because the run can end only after the caller has decided.
    const ended = () => until('the end', async () => (await runStore.getRun({ scope }))!.terminal)
    return { asked, canvas, decide, ended }
  }

  it.each(['approve', 'reject'] as const)('that replaces something waits for the answer: %s', async (decision) => {
    const { asked, canvas, decide, ended } = await askToReplace()
    expect(asked.summary).toBe('替换「Sea」的全部文字；可通过撤销恢复。\n\n新内容：\nA lake.')
    // Nodes without a text give an empty string, so that position 0 stays the node sea.
    const texts = () => canvas.saves.at(-1)!.nodes.map(({ data }) => ('text' in data ? data.text : ''))
    // While the question is open, the saved text must still be the old one.
    expect(texts()[0]).toBe('A sea, a sea.')
    await decide(asked.confirmationId, decision)
    // A task that was to change the canvas and did not has not done its work.
    expect((await ended()).status).toBe(decision === 'approve' ? 'succeeded' : 'failed')
    expect(texts()[0]).toBe(decision === 'approve' ? 'A lake.' : 'A sea, a sea.')
  })
})
