/*
 * Checks the path from canvas nodes to run requests, payloads and signatures with small graphs
 * built in memory. The first group looks at whole requests: numbering, explanation, table rows,
 * mentions, recovery and quotes. The second feeds node data straight to the payload builders and
 * compares either the payload or the failure code. The last tests fix the signature text, the
 * handling of a broken random source and the details an execution error keeps. Catalog models come
 * from test helpers, and the quote call is a local stub.
 */
import { describe, expect, it } from 'vitest'
import { createDefaultTextNode } from '#shared/canvas/nodes/default-nodes.ts'
import { testEdge, testNode } from '#shared/canvas/testing.ts'
import type { CanvasDraftGroup } from '#shared/canvas/types.ts'
import { normalizeCloudModelSpecs } from '#shared/models/cloud/model-specs.ts'
import { buildAudioRunPayload } from './audio-payload.ts'
import { NodeExecutionError } from './execution-error.ts'
import { buildNodeExecutionRequest, requestNodeExecutionQuote } from './execution-request.ts'
import { createGenerationIdentity } from './generation-identity.ts'
import { buildRunInputSignature } from './input-signature.ts'
import { buildImageRunPayload, buildVideoRunPayload, composeImageRunPrompt } from './picture-payloads.ts'
import { withoutReferenceExplanation } from './reference-explanation.ts'
import { buildAudioRunInput, buildImageRunInput, buildVideoRunInput } from './run-inputs.ts'
import { catalogModel, generationNode, graphInto, link } from './testing.ts'

/**
 * Matches the one spec in MODELS, so a test changes only the member it is about.
 */
const CHOICE = { modelId: 'model', specId: 'standard', prompt: '湖' }
const MODELS = [catalogModel([{ id: 'standard' }])]
/**
 * The given data is spread last and replaces the defaults, which lets a case blank the prompt.
 */
const imageNode = (data: object = {}) => generationNode('node', 'image', { ...CHOICE, ...data })

/**
 * The asset title differs from the node title 图片, so the explanation has to show both. Extra data
 * is spread last and may replace the asset.
 */
function source(id: string, type: 'image' | 'audio' = 'image', data: object = {}) {
  return generationNode(id, type, {
    generatedAsset: { id, type, title: '成品', path: `/${id}`, width: 4, height: 3 },
    ...data,
  })
}

describe('the request of a node', () => {
  it('numbers and explains its references, those of a group once each', () => {
    // The mentions cover a name, a number and an unknown label. The unknown one has to end the
    // note of 图2 without getting a line itself.
    const node = generationNode('node', 'video', { ...CHOICE, prompt: '@「主角」 走向 @图2 的门口 @无名 远景' })
    const text = createDefaultTextNode('text', { x: 0, y: 0 })
    const nodes = [
      node,
      source('a', 'image', { referenceAnnotation: { name: '主角' } }),
      generationNode('empty', 'image'),
      { ...text, data: { ...text.data, text: '夜' } },
    ]
    const groups = [{ id: 'group', nodeIds: ['a', 'empty'] } as unknown as CanvasDraftGroup]
    // Node a is linked twice, through the group and directly, and must be counted once.
    const edges = ['group', 'a', 'text'].map((id) => link(id, 'node'))
    const input = buildVideoRunInput({ node, graph: { nodes, edges, groups }, videoModelOptions: MODELS })
    const request = buildNodeExecutionRequest(input)

    expect(withoutReferenceExplanation(request.node.input)).toBe(node.data.prompt)
    // The group link becomes one edge for each member, and the direct link from a is gone because
    // the group already brings it in.
    expect(input.allEdges.map(({ id }) => id)).toEqual(['group-node:a', 'group-node:empty', 'text-node'])
    // The node without an asset keeps the label 图2 in the text but adds no asset, so the list has
    // one entry.
    expect(request.referenceAssets).toMatchObject([{ id: 'a', referenceLabel: '图1', sourceNodeId: 'a' }])
    // The unknown mention gives no line, and its text 远景 is not added to the note of 图2.
    expect(request.node.input.split('\n').filter((line) => line.startsWith('- '))).toEqual([
      '- 图1 = 图片，来源节点「图片」，参考标题「主角」，素材「成品」，参数 4×3',
      '- 图2 = 图片，来源节点「图片」',
      '- 文本1 = 文本，来源节点「文本」，文本内容「夜」',
      '- @「主角」对应图1，用户说明「走向」',
      '- @「图2」对应图2，用户说明「的门口」',
    ])
  })

  // Row 11 is linked before row 9, yet row 9 comes first in the expected text. The link through
  // the group takes the first eight of the twelve rows.
  it.each([
    ['the rows that are linked, in the order of the table', ['row-11', 'row-9'], '镜号 | 画面 9 | 画面 9 11 | 画面 11'],
    ['nothing of a row that is gone', ['row-99'], undefined],
    [
      'the beginning of a table that is linked through its group',
      [],
      expect.stringMatching(/^镜号 \| 画面 1 .* 8 \| 画面 8$/),
    ],
  ])('takes %s', (_name, rowIds, text) => {
    const node = imageNode()
    const rows = Array.from({ length: 12 }, (_, index) => ({
      id: `row-${index + 1}`,
      cells: { shot: `${index + 1}`, scene: `画面 ${index + 1}` },
    }))
    const columns = [
      { id: 'shot', title: '镜号', width: 104 },
      { id: 'scene', title: '画面', width: 260 },
    ]
    const table = testNode('table', 'table', { data: { columns, rows, rowOutputHandlesEnabled: true } })
    const groups = [{ id: 'group', nodeIds: ['table'] } as unknown as CanvasDraftGroup]
    const rowLinks = rowIds.map((id) => testEdge('table', 'node', `v2-table-row-output:${id}`))
    // Without row links the table is reached only through its group, which is the third case. A
    // row that is gone still makes a link, so the second case does not turn into the third.
    const graph = { nodes: [table, node], groups, edges: rowLinks.length > 0 ? rowLinks : [link('group', 'node')] }

    const request = buildNodeExecutionRequest(buildImageRunInput({ node, graph, imageModelOptions: MODELS }))
    // Without a text part the pattern finds nothing and gives undefined, as the case of the
    // missing row expects.
    expect(/文本内容「(.*)」/.exec(request.node.input)?.[1]).toEqual(text)
    const signed = JSON.parse(buildRunInputSignature(node, graph.nodes, graph.edges, groups)) as {
      references: { text: string }[]
    }
    // The explanation puts its text on one line, but the signature does not, so white space is
    // evened out before the two are compared. The missing row must leave no reference at all.
    expect(signed.references.map((reference) => reference.text.replace(/\s+/g, ' '))).toEqual(text ? [text] : [])
  })

  it('explains a mention by what was picked for it: a group, or one of two materials with the same name', () => {
    // Both nodes have the title 图片, so a search by name would stop at a, which is 图1. The hint for
    // b has to lead to 图2, and the hint for the group to both labels.
    const referenceMentionHints = { 角色: 'collection:group', 图片: 'canvas:b' }
    const node = generationNode('node', 'video', {
      ...CHOICE,
      prompt: '@「角色」入场 @「图片」在左',
      referenceMentionHints,
    })
    const nodes = [node, generationNode('a', 'image'), generationNode('b', 'image')]
    const groups = [{ id: 'group', nodeIds: ['a', 'b'] } as unknown as CanvasDraftGroup]
    const graph = { nodes, groups, edges: [link('group', 'node')] }
    const request = buildNodeExecutionRequest(buildVideoRunInput({ node, graph, videoModelOptions: MODELS }))

    // Mention lines close the block, so the last two lines are enough here.
    expect(request.node.input.split('\n').slice(-2)).toEqual([
      '- @「角色」对应图1、图2，用户说明「入场」',
      '- @「图片」对应图2，用户说明「在左」',
    ])
  })

  // The linked audio is the same in both cases; only the input types of the spec decide whether it
  // reaches the request.
  it.each([
    [['text'], 0],
    [['audio'], 1],
  ])('keeps linked audio only for a spec that takes it: %j', (inputTypes, count) => {
    const node = generationNode('node', 'audio', CHOICE)
    const audioModelOptions = [catalogModel([{ id: 'standard', inputTypes }])]
    const input = buildAudioRunInput({ node, graph: graphInto(node, [source('a', 'audio')]), audioModelOptions })
    expect(buildNodeExecutionRequest(input).referenceAssets).toHaveLength(count)
  })

  // Recovery is asked for in each case, and the last column tells whether it is kept. The running
  // task and the manual-v2 id keep it even with an empty prompt, while the plain attempt without a
  // task becomes an ordinary run.
  it.each<[object, string, boolean]>([
    [{ runAsyncTaskId: 'task', runStatus: 'running', prompt: '' }, 'attempt', true],
    [{}, 'attempt', false],
    [{ prompt: '' }, 'manual-v2-attempt', true],
  ])('recovers a picture with %j under %s: %s', (data, generationAttemptId, recoverOnly) => {
    const node = imageNode(data)
    const input = buildImageRunInput({
      node,
      graph: graphInto(node),
      imageModelOptions: MODELS,
      recoverOnly: true,
      generationAttemptId,
    })
    expect(input.recoverOnly).toBe(recoverOnly)
    // Building from the live canvas adds no commit binding. That is put on when a saved node is
    // compiled.
    expect(buildNodeExecutionRequest(input).generationCommitBinding).toBeUndefined()
  })

  it('never runs a broken action as an ordinary picture', () => {
    // The text is valid JSON but no usable action. It must throw rather than fall through to the
    // ordinary picture payload, which this node could otherwise fill.
    const node = imageNode({ mjActionJson: '{}' })
    expect(() => buildImageRunInput({ node, graph: graphInto(node), imageModelOptions: MODELS })).toThrow(
      '此 MJ 动作的来源或设置已变化',
    )
  })

  it('drops the quote of another request', async () => {
    const input = buildImageRunInput({ node: imageNode(), graph: graphInto(imageNode()), imageModelOptions: MODELS })
    // The stub answers with a successful quote under the id old, although new was asked for.
    // Success alone must not be enough: the result is an error that carries the id of the current
    // request.
    const quoteNodeExecution = () =>
      Promise.resolve({ ok: true, quote: { costPoints: 1, quoteKind: 'exact' }, requestId: 'old' } as const)
    expect(await requestNodeExecutionQuote({ quoteNodeExecution }, input, 'new')).toMatchObject({
      errorCode: 'CLIENT_QUOTE_MISMATCH',
      requestId: 'new',
    })
  })
})

describe('the payload', () => {
  const lineOptions = [{ id: 'a', name: '甲', specs: normalizeCloudModelSpecs([{ id: 'standard' }]) }]

  // Each row holds changes to the node, changes to the model and the part of the result that
  // matters. With lines the user may select, an unknown line fails, but an unset one resolves to
  // line a. The last row follows the references: 1920:1080 becomes 16:9.
  it.each<[object, object, object]>([
    [{ prompt: ' ' }, {}, { code: 'missing_prompt' }],
    [{ modelId: 'gone' }, {}, { code: 'missing_model' }],
    [{ lineId: 'gone' }, { routingMode: 'user_select', lineOptions }, { code: 'unavailable_line' }],
    [{}, { routingMode: 'user_select', lineOptions }, { payload: { lineId: 'a' } }],
    [{ specId: 'gone' }, { legacyDefaultSpecId: null }, { code: 'missing_spec' }],
    [{}, { allowedTaskTypes: ['video.generate'] }, { code: 'unsupported_task' }],
    [{ aspectRatio: 'adaptive', adaptiveVisualAspectRatio: '1920:1080' }, {}, { payload: { aspectRatio: '16:9' } }],
  ])('of a picture with %j: case %#', (data, model, expected) => {
    expect(buildImageRunPayload(imageNode(data).data, [{ ...MODELS[0]!, ...model }])).toMatchObject(expected)
  })

  it.each([
    ['720p-audio', true],
    ['720p-audio', false],
    ['720p', true],
  ])('of a video stored as %s takes the spec with sound: %s', (specId, audioEnabled) => {
    // The 480p spec stands first, so taking the first spec with sound would fail the test. A
    // stored 720p is no id in this list and still has to reach 720p-audio.
    const models = [catalogModel([{ id: '480p-audio' }, { id: '720p-no-audio' }, { id: '720p-audio' }])]
    const { data } = generationNode('node', 'video', {
      ...CHOICE,
      specId,
      audioEnabled,
      videoInputMode: 'multi_shot',
    })
    // The input is compared as a whole, so the multi_shot mode of the node must not appear in it.
    expect(buildVideoRunPayload(data, models)).toEqual({
      ok: true,
      payload: expect.objectContaining({
        specId: audioEnabled ? '720p-audio' : '720p-no-audio',
        input: { audioEnabled, durationSeconds: 5, prompt: '湖' },
      }),
    })
  })

  // The speed case depends on this step: 1.37 lies 17.4 steps above 0.5, and 17 steps give 1.35.
  const audioControls = { formatOptions: ['mp3'], speedRange: { min: 0.5, max: 2, step: 0.05 } }

  // The last column is the input on success or the code on failure. Transcription accepts an empty
  // prompt and shortens zh-CN to zh. Voice cloning without authorization fails, except when
  // consent is marked as prepare.
  it.each<[string, object, 'prepare' | undefined, unknown]>([
    ['speech', { audioSpeed: 1.37 }, undefined, { prompt: '湖', audioFormat: 'mp3', audioSpeed: 1.35 }],
    ['transcribe', { prompt: '', audioLanguage: 'zh-CN' }, undefined, { prompt: '', language: 'zh' }],
    ['voice-design', {}, undefined, 'missing_voice_description'],
    ['voice-clone', {}, undefined, 'missing_voice_authorization'],
    ['voice-clone', {}, 'prepare', { prompt: '湖', audioFormat: 'mp3' }],
  ])('of %s with %j', (specId, data, voiceConsent, expected) => {
    const models = [catalogModel([{ id: specId, audioControls }], { runtimeModelId: 'tessary-torvaline-s1' })]
    const result = buildAudioRunPayload(generationNode('node', 'audio', { ...CHOICE, specId, ...data }).data, models, {
      voiceConsent,
    })
    expect(result.ok ? result.payload.input : result.code).toEqual(expected)
  })

  it('keeps addresses and flags of reference notes out of a Midjourney prompt', () => {
    // The first note keeps its words and loses both flags. The second consists only of an address
    // and a flag, so its whole line goes, while the user's own 湖 stays.
    const seeds = { a: '主角：红衣 --ar 1:1 --raw', b: 'https://files.example/a.png --iw 2' }
    const { data } = imageNode({ prompt: `${seeds.a}\n${seeds.b}\n湖`, referencePromptSeededText: seeds })
    expect(composeImageRunPrompt(data, 'mj-imagine-v4')).toBe('主角：红衣\n湖')
  })
})

it('signs the input of a node in the stored format, wherever the node stands', () => {
  // The seed of 0 must still be signed although it is falsy, and the position must not show up.
  const node = { ...imageNode({ aspectRatio: '1:1', resolution: '1k', seed: 0 }), position: { x: 9, y: 9 } }
  const { nodes, edges } = graphInto(node, [source('a', 'image', { referenceAnnotation: { name: '主角' } })])
  // Compared as exact text, so a changed order of keys fails here even when the values are equal.
  // The seed comes last because control fields follow the other image keys.
  expect(buildRunInputSignature(node, nodes, edges)).toBe(
    '{"nodeId":"node","references":[{"asset":{"height":3,"id":"a","path":"/a","title":"成品","type":"image","width":4},' +
      '"id":"a","issue":"","kind":"image","referenceName":"主角","referenceNote":"","sourceNodeId":"a","text":"","title":"图片"}],' +
      '"settings":{"aspectRatio":"1:1","kind":"image","modelId":"model","prompt":"湖","resolution":"1k","specId":"standard","seed":0}}',
  )
})

it('makes no identity from a broken random source', () => {
  // Neither source offers a UUID, so both calls use the random words. A source that writes nothing
  // leaves the array at zero, which must throw instead of giving an id of zeros.
  expect(createGenerationIdentity({ getRandomValues: (words) => words.fill(1) })).toBe('00000001'.repeat(4))
  expect(() => createGenerationIdentity({ getRandomValues: () => {} })).toThrow('安全随机数生成失败')
})

it('keeps only the details of a failure that qualify', () => {
  // The unknown retry mode and the NaN delay are dropped, while false is a real value and stays.
  // The blank second argument leaves no member either.
  const details = { retryMode: 'later', taskDisposition: 'terminal', retryAfterMs: NaN, upstreamCalled: false }
  expect(Object.keys(new NodeExecutionError('失败', ' ', details))).toEqual([
    'name',
    'taskDisposition',
    'upstreamCalled',
  ])
})
