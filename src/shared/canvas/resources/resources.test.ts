/*
 * Pins down how canvas resources are recognised, merged, listed, classified and turned into nodes.
 * Most drafts pass through `normalizeCanvasDraft` first, so the list, merge and group tests run on
 * normalised data rather than on the short literals written here. `toMatchObject` on an array also
 * checks its length, which is how these tests prove that a duplicate or an unusable entry is
 * absent.
 */
import { expect, it } from 'vitest'
import { NODE_TYPES } from '../constants.ts'
import { normalizeCanvasDraft } from '../draft/canvas-draft.ts'
import type { NodeKind } from '../types.ts'
import {
  classifyAssetPrepKind,
  classifyAssetTableCategory,
  classifyResourceCategory,
  classifyTableWriteMode,
} from './classifiers.ts'
import { createMediaResource, mergeMediaResources } from './media-resources.ts'
import { reconcileReferencePromptSeeds } from './prompt-seeds.ts'
import { listGroupReferenceCards } from './reference-items.ts'
import { BARE_ITEM, type CanvasResourceItem } from './resource-item.ts'
import { materializeArtifactDocumentNode, materializeArtifactMaterialNode } from './resource-nodes.ts'
import { buildCanvasResourceList } from './resource-list.ts'

const node = (id: string, kind: NodeKind, data: object = {}) => ({ id, type: NODE_TYPES[kind], data })
/**
 * The name decides both the id and the path, so two calls with one name describe the same file.
 * The tests use this to make runs, versions and nodes meet.
 */
const asset = (name: string) => ({ id: name, type: 'image', path: `/art/${name}.png` })

// An artifact path or an absolute drive path is accepted. A step upwards is refused even when
// written with a backslash, and so are other relative paths and web addresses.
it.each([
  ['.tessary/artifacts/a.png', true],
  ['C:\\a.png', true],
  ['.tessary/artifacts/..\\a.png', false],
  ['images/a.png', false],
  ['https://example.test/a.png', false],
])('remembers %s: %s', (path, isResource) => {
  expect(createMediaResource('n', { type: 'image', path }) !== undefined).toBe(isResource)
})

it('lets a stored resource win and a node fill its gaps', () => {
  // The two spellings differ in the case of the drive and file name and in the slash, yet must
  // count as one file. The node then adds the duration of 5 that the stored resource lacks, while
  // the stored id and title stay.
  const { nodes } = normalizeCanvasDraft({ nodes: [node('m', 'material', { filePath: 'c:/A.png', durationMs: 5 })] })
  const stored = [{ id: 'old', sourceNodeId: 'gone', asset: { type: 'image', path: 'C:\\a.png', title: '旧' } }]
  expect(mergeMediaResources(nodes, stored)).toMatchObject([{ id: 'old', asset: { title: '旧', durationMs: 5 } }])
})

it('lists each resource once, newest first, and finds the node that now shows a file', () => {
  // Version `v2` shares its file and time with run `r` below, so the two must come out as one
  // entry. That entry keeps the run's id and takes round index 2 from the version.
  const artifactVersions = [
    { id: 'v2', createdAt: 20, roundIndex: 2, assets: [asset('new')] },
    { id: 'v1', createdAt: 10, assets: [asset('old')] },
  ]
  const run = (id: string, completedAt: number, sourcePrimaryNodeId: string, name: string) => ({
    id,
    completedAt,
    artifacts: [{ id: 'a', sourcePrimaryNodeId, assets: [asset(name)] }],
  })
  const draft = normalizeCanvasDraft({
    nodes: [
      node('i', 'image', { generatedAsset: asset('new'), generatedAt: 20, artifactVersions }),
      node('m', 'material', { filePath: '/art/moved.png' }),
      node('own', 'material', { filePath: '/art/own.png' }),
      node('t', 'text'),
      node('d', 'document'),
    ],
    artifactRuns: [run('r', 20, 'i', 'new'), run('q', 5, 'gone', 'moved')],
    mediaResources: [{ id: 'orphan', sourceNodeId: 'gone', createdAt: 3, asset: asset('orphan') }],
  })
  // `own` is also shown by a material node and is listed as `canvas:own`, without a second project
  // entry. `spare` has no node and stays a project entry.
  const projectResources = ['own', 'spare'].map((id) => ({ id, path: `/art/${id}.png`, modifiedAt: 1 }))
  // The times fall as 20, 10, 5, 3 and 1, and the two canvas entries, whose nodes carry no time,
  // come last. The empty text node `t` gives no entry.
  expect(buildCanvasResourceList({ ...draft, projectResources })).toMatchObject([
    { id: 'run:r:a', artifactRoundIndex: 2 },
    { id: 'version:i:v1' },
    { id: 'run:q:a', sourceNodeId: 'm', sourceNodeMissing: false },
    { id: 'orphan', sourceNodeMissing: true },
    { id: 'project:spare' },
    { id: 'canvas:own' },
    { id: 'canvas:d', summary: '正文待解析' },
  ])
})

it('names the model that made an earlier result, not the one its node ran last', () => {
  const version = (name: string, createdAt: number) => ({
    id: name,
    createdAt,
    modelTitle: name,
    assets: [asset(name)],
  })
  // The run below completes at 21 while its version was created at 20, so equal times cannot be
  // what links them: the asset does. The run has no model title of its own and must take `second`
  // from that version, not `third` from the node.
  const artifactVersions = [version('third', 30), version('second', 20), version('first', 10)]
  const draft = normalizeCanvasDraft({
    nodes: [
      node('i', 'image', { generatedAsset: asset('third'), generatedAt: 30, runModelTitle: 'third', artifactVersions }),
    ],
    artifactRuns: [
      { id: 'r', completedAt: 21, artifacts: [{ id: 'a', sourcePrimaryNodeId: 'i', assets: [asset('second')] }] },
    ],
  })
  expect(buildCanvasResourceList(draft).map(({ itemSource, modelTitle }) => [itemSource, modelTitle])).toEqual([
    ['current', 'third'],
    ['run', 'second'],
    ['version', 'first'],
  ])
})

it('offers a group by its usable members, unless it holds or feeds the target', () => {
  // `own` holds the target and stays out in both calls. `linked` feeds the target through an edge
  // and appears only on request. `free` is offered with 2 items, since the image node `empty` has
  // nothing to show.
  const { nodes, edges, groups } = normalizeCanvasDraft({
    nodes: [
      node('target', 'image'),
      node('empty', 'image'),
      node('m', 'material', { filePath: '/a.png', referenceAnnotation: { note: '光' } }),
      node('d', 'document'),
    ],
    groups: [
      { id: 'own', nodeIds: ['target', 'm'] },
      { id: 'linked', nodeIds: ['m', 'd'] },
      { id: 'free', nodeIds: ['empty', 'd', 'm'] },
    ],
    edges: [{ source: 'linked', target: 'target' }],
  })
  expect(listGroupReferenceCards('target', nodes, edges, groups)).toMatchObject([
    {
      subtitle: '2 项内容 · 资料 / 图片 · 已锁定',
      previewSource: 'file:///a.png',
      textPreview: '1 项说明会随编组一并引用',
    },
  ])
  expect(listGroupReferenceCards('target', nodes, edges, groups, { includeConnected: true })).toHaveLength(2)
})

it('seeds, replaces and removes the note of a reference', () => {
  // Each call starts from the prompt and the seed record of the result passed in, so the steps can
  // build on one another. No notes means that the reference is gone.
  const step = (from: { prompt: string; referencePromptSeededText?: object }, ...notes: string[]) => {
    const items = notes.map((referenceNote) => ({ id: 'a', title: '图', referenceNote }))
    return reconcileReferencePromptSeeds(from.prompt, items, from.referencePromptSeededText)
  }
  const seeded = step({ prompt: '画猫' }, '毛色')
  expect(seeded.prompt).toBe('图：毛色\n画猫')
  // The same note a second time must change nothing, or each pass would add the line again.
  expect(step(seeded, '毛色').changed).toBe(false)
  // The recorded seed lets the old line be found and replaced, so the new note does not end up
  // beside it.
  expect(step(seeded, '姿势').prompt).toBe('图：姿势\n画猫')
  expect(step(seeded)).toEqual({ changed: true, prompt: '画猫', referencePromptSeededText: undefined })
})

// The first word contains both background and music, and the scene category wins. Case, outer
// spaces and an underscore do not matter. `constructor` guards against a lookup that finds
// inherited object keys, and an empty write mode means appending.
it.each([
  ['背景音乐', classifyResourceCategory, 'scene'],
  [' BGM ', classifyResourceCategory, 'music'],
  ['constructor', classifyResourceCategory, undefined],
  ['参考素材', classifyAssetTableCategory, 'reference'],
  ['Shot_List', classifyAssetPrepKind, 'shot-list'],
  ['', classifyTableWriteMode, 'append'],
  ['覆盖并更新', classifyTableWriteMode, 'replace-confirmed'],
] as const)('classifies "%s"', (word, classify, id) => expect(classify(word)).toBe(id))

it('makes the nodes that show a resource', () => {
  const item = { ...BARE_ITEM, title: '旧照片', summary: '摘要', output: '' } as unknown as CanvasResourceItem
  const file = {
    id: 'f',
    type: 'image',
    title: 'f',
    path: '/art/f.png',
    width: 200,
    height: 100,
    sizeBytes: 2048,
  } as const
  const centre = { x: 0, y: 0 }
  const picture = materializeArtifactMaterialNode(item, file, 'image', centre, { time: 7, index: 0 })
  // An empty path leaves neither a file path nor an address, which is what marks the source as
  // missing.
  const lost = materializeArtifactMaterialNode(item, { ...file, path: '' }, 'image', centre, { time: 7, index: 1 })
  const document = materializeArtifactDocumentNode(item, { ...file, path: '/art/a.md' }, centre, { time: 7, index: 2 })
  expect(picture).toMatchObject({ position: { x: -240, y: -120 }, data: { fileName: '旧照片', fileSize: '2 KB' } })
  expect([picture, lost].map(({ data }) => data.sourceMissing)).toEqual([false, true])
  // The item has no output, so the preview falls back to its summary and the document is not
  // readable.
  expect(document.data).toMatchObject({ preview: '摘要', readable: false, extension: 'md', importedAt: 7 })
  // Normalising must leave the new document's data as it is, otherwise saving and loading would
  // alter a node that nobody edited.
  expect(normalizeCanvasDraft({ nodes: [picture, document] }).nodes[1]?.data).toEqual(document.data)
})
