/*
 * Vitest cases for installing generation results, default nodes and links, file name shortening,
 * presets filled from tables, and canvas summaries. The fixtures at module level are shared
 * between cases, which spread them into new nodes instead of changing them. Keep to that when
 * adding a case, or the outcome will depend on the order in which cases run.
 */
import { describe, expect, it } from 'vitest'
import { normalizeDraftNode } from '../draft/draft-nodes.ts'
import { NODE_TYPES } from '../constants.ts'
import type { CanvasDraftNode, MediaAsset } from '../types.ts'
import { deriveConnectedAspectRatio } from './connected-aspect-ratio.ts'
import { createDefaultAudioNode, createDefaultImageNode, createDefaultVideoNode } from './default-nodes.ts'
import { truncateDisplayFileName } from './display-names.ts'
import { applyGenerationPreset, fillPresetVariablesFromTable } from './generation-presets.ts'
import { appendArtifactRun, installGenerationResult, type GenerationRunResult } from './generation-result.ts'
import { isCanvasNodeSummary, summarizeCanvasNodes } from './node-summary.ts'

const centre = { x: 0, y: 0 }
const image = createDefaultImageNode('image', centre, [])
const audio = createDefaultAudioNode('audio', centre, [])
/**
 * The path follows from the id, so assets with different ids also have different paths.
 */
const asset = (id: string, type: MediaAsset['type'] = 'image'): MediaAsset => ({ id, type, title: id, path: `/${id}` })
const assets = (count: number) => Array.from({ length: count }, (_, index) => asset(`a${index}`))
/**
 * `more` is spread last, so a case names only the members in which it departs from a plain result
 * with one image.
 */
const result = (more: Partial<GenerationRunResult>) => ({ completedAt: 10, output: '', assets: assets(1), ...more })

describe('installing a result', () => {
  it('adds a numbered version each time, and the node survives saving unchanged', () => {
    // 64 assets and 100,000 characters are still accepted; the refusal cases below use 65 and
    // 100,001, so the two tests pin both limits from either side.
    const first = installGenerationResult(image, result({ assets: assets(64), output: 'x'.repeat(100_000) }), 'image')
    const node = { ...image, data: { ...image.data, ...first, displayName: '海报' } }
    const second = installGenerationResult(node, result({ completedAt: 20, assets: [asset('b'), asset('c')] }), 'image')
    // Only the two new assets count towards the title of the second version. The empty object
    // matches anything, and stands for the first version, which must still be there behind the new
    // one.
    expect(second.artifactVersions).toMatchObject([{ roundIndex: 2, title: '海报 · 第2版 · 2 个媒体文件' }, {}])
    expect(second.generatedAsset).toMatchObject({ id: 'b', title: '海报 · 第2版 · 1/2' })
    const data = { ...node.data, ...second, runMessage: undefined }
    // The JSON round trip drops keys whose value is undefined, such as `runMessage`, leaving what
    // would really be stored. Normalizing must give back exactly that, or a saved node would
    // change when it is loaded.
    expect(normalizeDraftNode({ ...node, data })?.data).toEqual(JSON.parse(JSON.stringify(data)))
  })

  // The rows cover, in order, too long an output, too many assets, media of the wrong kind, and
  // the two result policies. `%#` in the title becomes the index of the row.
  it.each<[Partial<GenerationRunResult>, string]>([
    [{ output: 'x'.repeat(100_001) }, '生成结果格式不完整，已保留原结果。'],
    [{ assets: assets(65) }, '生成结果格式不完整，已保留原结果。'],
    [{ assets: [asset('v', 'video')] }, '本次生成没有返回可用媒体，已保留原结果。'],
    [{ generationResultPolicy: 'text-result-v1', output: 'x' }, 'GENERATION_RESULT_TEXT_CHANGED'],
    [{ generationResultPolicy: 'media-result-v1', assets: [asset('a'), asset('a')] }, 'ASSET_GROUP_CHANGED'],
  ])('refuses an unfit result (%#)', (unfit, message) => {
    // The call is wrapped in a function so that `expect` can catch the error; a string given to
    // `toThrow` need only be part of the message.
    expect(() => installGenerationResult(image, result(unfit), 'image')).toThrow(message)
  })

  it('clears the media of an audio node for a transcript', () => {
    const node = { ...audio, data: { ...audio.data, generatedAsset: asset('old', 'audio') } }
    const patch = installGenerationResult(node, result({ output: ' 你好 ' }), 'audio-transcription')
    // The merge shows why the patch must carry `generatedAsset` as an explicit undefined: with the
    // key left out, the spread would keep the old sound.
    expect({ ...node.data, ...patch }).toMatchObject({
      artifactOutput: '你好',
      artifactOutputKind: 'transcript',
      generatedAsset: undefined,
    })
  })

  it('logs a run only when it produced something', () => {
    const request = { node: image, runMode: 'manual', startedAt: 1 } as const
    const runs = appendArtifactRun([], { ...request, result: result({}) })
    expect(runs).toMatchObject([{ id: 'v2-artifact-run-10-1', title: '当前工作流 · V2 产物记录' }])
    // `toBe` compares identity: a run without output or assets must return the very same array,
    // not an equal copy.
    expect(appendArtifactRun(runs, { ...request, result: result({ assets: [] }) })).toBe(runs)
  })
})

describe('new nodes and links', () => {
  const spec = { id: 's', label: '', billingMode: '', salePoints: 1, description: '' }
  // The first option is marked as default but is not visible, so the expected values come from the
  // second: its first duration, 4, and its first ratio, 9:16.
  const videoModelOptions = [
    { id: 'hidden', nodeVisible: false, isDefault: true },
    { id: 'm', specs: [{ ...spec, durationOptions: [4, 8], supportedAspectRatios: ['9:16', 'adaptive'] }] },
  ]
  const video = createDefaultVideoNode('video', centre, videoModelOptions)
  // 9 by 17 is about 0.529 and 9:16 is 0.5625, so this picture needs the closest ratio, not an
  // exact match.
  const portrait = {
    ...image,
    id: 'p',
    data: { ...image.data, generatedAsset: { ...asset('p'), width: 9, height: 17 } },
  }

  it('starts from what the first visible model offers', () => {
    expect(video.data).toMatchObject({ modelId: 'm', aspectRatio: '9:16', durationId: '4s', generateAudio: false })
    const legacy = { id: 'm', legacyDefaultSpecId: null, specs: [spec] }
    expect(createDefaultAudioNode('a', centre, [legacy]).data.modelId).toBe('')
  })

  // The list of ids names the nodes already linked to the target before this link. An earlier
  // picture leaves the ratio alone, while an earlier sound does not count.
  it.each<[string, CanvasDraftNode, CanvasDraftNode, string[], string | undefined]>([
    ['closest option', portrait, image, [], '9:16'],
    ['adaptive video', portrait, video, [], 'adaptive'],
    ['second picture', portrait, image, ['p'], undefined],
    ['after a sound', portrait, image, ['audio'], '9:16'],
    ['no size', audio, image, [], undefined],
    ['chosen ratio', portrait, { ...image, data: { ...image.data, aspectRatioAuthority: 'explicit' } }, [], undefined],
  ])('takes the ratio of a link: %s', (_, sourceNode, targetNode, earlier, expected) => {
    const currentEdges = earlier.map((source) => ({ source, target: targetNode.id }))
    const link = { currentEdges, sourceNode, targetNode, videoModelOptions, nodes: [portrait, audio] }
    expect(deriveConnectedAspectRatio(link)?.aspectRatio).toBe(expected)
  })
})

// The limit is 10 by the measure passed in, extension and ellipsis included: 'my h' is 4, '…' is 1
// and '.jpeg' is 5. `Array.from` counts an emoji as one, where `length` would count two.
it.each([
  ['my holiday photo.jpeg', 'my h….jpeg'],
  ['a.thisisnoextension', 'a.thisisn…'],
  ['😀'.repeat(11), `${'😀'.repeat(9)}…`],
])('shortens %s', (name, shortened) => {
  expect(truncateDisplayFileName(name, 10, (text) => Array.from(text).length)).toBe(shortened)
})

it('fills a preset from a row, by role before title', () => {
  const columns = [
    { id: 'a', title: '角色' },
    { id: 'b', role: 'name' },
  ]
  // Column b is matched by its role and supplies the name. Its text contains `{costume}`, which
  // must come out literally and not be filled in as another variable.
  const values = fillPresetVariablesFromTable('character-four-view', columns, { a: '甲', b: '乙 {costume}' })
  expect(applyGenerationPreset('character-four-view', values).prompt).toContain('：乙 {costume}。')
  expect(applyGenerationPreset('character-four-view', {}).missingVariables).toEqual(['name'])
})

describe('the summary of a canvas', () => {
  it('counts by what a node shows, in the order in which each kind is met', () => {
    const material = (kind: unknown) => ({ id: 'm', type: NODE_TYPES.material, data: { kind } })
    // The two image nodes and the image material share one label, giving 3. The material of kind
    // 'pdf' is not a known medium and gets the general material label, while the type 'later'
    // falls under others.
    const nodes = [image, material('pdf'), image, material('image'), material('document'), { id: 'x', type: 'later' }]
    const summary = summarizeCanvasNodes(nodes)
    const types = [
      { label: '图片', count: 3 },
      { label: '素材', count: 1 },
      { label: '文档', count: 1 },
      { label: '其他', count: 1 },
    ]
    expect(summary).toEqual({ total: 6, types })
    expect(isCanvasNodeSummary(summary)).toBe(true)
  })

  // Each row breaks one rule and keeps the rest intact. The repeated label, for example, has a
  // total of 2 that agrees with its counts, so only the repetition can cause the refusal.
  it.each([
    ['another total', 3, [{ label: '图片', count: 2 }]],
    ['a label of nobody', 1, [{ label: '模型', count: 1 }]],
    ['a repeated label', 2, Array.from({ length: 2 }, () => ({ label: '图片', count: 1 }))],
    ['a kind without nodes', 0, [{ label: '图片', count: 0 }]],
  ])('is refused with %s', (_, total, types) => {
    expect(isCanvasNodeSummary({ total, types })).toBe(false)
  })
})
