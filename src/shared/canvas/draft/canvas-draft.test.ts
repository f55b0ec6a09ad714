/*
 * Tests how drafts are read, repaired, refused and rebuilt, mostly by sending small stored drafts
 * through the public functions and comparing the outcome. Several cases save and load again,
 * because a repaired draft must come out of a second reading unchanged. Tables of single fields
 * pin the limits on both sides: values that must survive, values that are repaired and values that
 * refuse the node. The last tests cover the helpers for connection ids, file addresses and plain
 * copies.
 */
import { describe, expect, it } from 'vitest'
import { startSlices } from '#shared/kit/slices.ts'
import { connectionId, NODE_TYPES } from '../constants.ts'
import { testSession } from '../testing.ts'
import type { NodeKind } from '../types.ts'
import {
  normalizeCanvasDraft,
  readStoredCanvasDraft,
  readStoredCanvasDraftInSlices,
  rebuildCanvasDraft,
} from './canvas-draft.ts'
import { normalizeDraftNode } from './draft-nodes.ts'
import { clonePlainData } from './fields.ts'
import { localFilePath, localFileUrl } from './media-paths.ts'

/**
 * Has the form of a lower-case digest; the same digits in capitals make an identity invalid in a
 * case below.
 */
const HEX = 'a'.repeat(64)
const node = (id: string, kind: NodeKind, data: object = {}) => ({ id, type: NODE_TYPES[kind], data })
/**
 * Reads one node by itself. A refused node throws here, while a dropped one gives an empty object.
 */
const dataOf = (kind: NodeKind, data: object): Record<string, unknown> => ({
  ...normalizeDraftNode(node('n', kind, data))?.data,
})
const asset = (id: string, more: object = {}) => ({ id, path: `/art/${id}.png`, ...more })
/**
 * The signature has the greatest length that is still kept; a case below adds one character and
 * loses the whole identity.
 */
const identity = {
  schema: 'canvas-generation-result-identity-v2',
  planDigest: HEX,
  outcomeDigest: HEX,
  executionRequestId: 'request-1',
  generationAttemptId: 'attempt-1',
  taskId: 'task-1',
  inputSignature: 's'.repeat(131_072),
}

describe('reading a stored draft', () => {
  it('turns anything into a valid draft, with keys in the order of the file', () => {
    // Compared as text because an object comparison would not notice the order of keys. The time
    // and the media resources are missing since they have no value.
    expect(JSON.stringify(normalizeCanvasDraft('junk', { x: 1, y: 2, scale: 3 }))).toBe(
      '{"activeEditor":null,"artifactRuns":[],"assistantActionLog":[],"assistantTaskLedger":null,"edges":[],' +
        '"groups":[],"nodes":[],"version":1,"viewport":{"x":1,"y":2,"scale":3}}',
    )
  })

  it('drops what dangles, repairs the rest and changes nothing the second time', () => {
    // Node `alien` has a type that is not known and vanishes without an error. With it go the
    // active editor, its edge and its place in the first group.
    const draft = normalizeCanvasDraft({
      updatedAt: 7,
      activeEditor: { kind: 'text', nodeId: 'alien' },
      nodes: [
        node('a', 'text', { textLayout: { version: 9 }, textTableMode: 4 }),
        node('b', 'image', { generatedAsset: { url: 'https://example.test/x.png?v=1' } }),
        node('c', 'material', { filePath: ' /m/c.png ', objectUrl: 'blob:1', previewWidth: 4001, previewHeight: 333 }),
        node('d', 'table'),
        node('e', 'document', { text: 'a\r\n\n b \nc\n4\n5\n6\n7' }),
        { id: 'alien', type: 'builtin.text' },
      ],
      groups: [{ nodeIds: ['a', 'alien'] }, { id: 'g', locked: false, nodeIds: ['a', 'c'] }, { nodeIds: ['d', 'e'] }],
      edges: [
        { source: 'g', target: 'b', type: 'other' },
        { source: 'b', target: 'g' },
        { source: 'a', target: 'a' },
        { source: 'alien', target: 'b' },
      ],
      artifactRuns: [
        { title: '第 2 轮', startedAt: '5', artifacts: [{ output: ' x ' }] },
        { artifacts: [{ kind: 'role-artifact', output: 'x' }] },
      ],
    })
    // One edge of four is left: a group may be a source but not a target, a node may not link to
    // itself, and `alien` is gone. The first group has only `a` left and is not restored, yet the
    // third is still numbered 3, by its place in the file.
    expect(draft).toMatchObject({
      activeEditor: null,
      updatedAt: 7,
      artifactRuns: [{ title: '产物记录', startedAt: 5, completedAt: 5, runMode: 'manual' }],
      edges: [{ id: 'v2-link.g.b', type: 'tessary-v2-link', sourceHandle: 'v2-output' }],
      groups: [{ locked: false }, { id: 'v2-group-restored-3', title: '编组 3', locked: true }],
      mediaResources: [{ asset: { path: '/m/c.png' } }],
    })
    // Layout and table settings that cannot be read are kept as raw JSON under a recovery key. The
    // document preview holds the first six lines that are not blank, so `7` is left out.
    expect(draft.nodes.map(({ data }) => data)).toMatchObject([
      { textLayoutRecovery: { rawJson: '{"version":9}' }, textTableModeRecovery: { rawJson: '4' } },
      { runStatus: 'done', generatedAssets: [{ id: 'v2-image-generated', type: 'image', title: 'x.png' }] },
      { filePath: '/m/c.png', sourceMissing: false },
      { rows: [{}] },
      { preview: 'a\nb\nc\n4\n5\n6' },
    ])
    // Needs its own check, since toMatchObject ignores extra keys.
    expect(draft.nodes[2]?.data).not.toHaveProperty('objectUrl')
    // Saving and reading again must give the same text, which also shows that recovery fields are
    // not wrapped a second time.
    const saved = JSON.stringify(draft)
    expect(JSON.stringify(normalizeCanvasDraft(JSON.parse(saved)))).toBe(saved)
  })

  it('drops a refused node only for a caller that is told of it', async () => {
    // Node `b` is refused for a seed stored as text, the last node for an id that is already in
    // use.
    const stored = { nodes: [node('a', 'text'), node('b', 'image', { seed: '1' }), node('a', 'audio')] }
    // The error is that of `b`, because reading stops at the first refusal and never gets to the
    // repeated id.
    expect(() => normalizeCanvasDraft(stored)).toThrow('GENERATION_IMAGE_CONTROLS_INVALID')
    const { draft, refusedNodes } = readStoredCanvasDraft(stored)
    expect(draft.nodes).toMatchObject([{ type: NODE_TYPES.text }])
    expect(refusedNodes).toMatchObject([{ index: 1, nodeId: 'b' }, { index: 2 }])
    // Reading in slices must give the same draft and the same refusals in the same order.
    expect(await readStoredCanvasDraftInSlices(stored, startSlices(0))).toEqual({ draft, refusedNodes })
  })

  it('keeps the ledger and the time through a rebuild that changes no content', () => {
    const previousDraft = normalizeCanvasDraft({
      updatedAt: 7,
      nodes: [node('a', 'text')],
      assistantTaskLedger: { updatedAt: 3, plan: ['画三张图'] },
    })
    // The editor state has no ledger, so the one expected below can come only from the previous
    // draft.
    const state = { ...previousDraft, assistantTaskLedger: null, previousDraft }
    expect(rebuildCanvasDraft({ ...state, viewport: { x: 5, y: 5, scale: 2 } })).toMatchObject({
      updatedAt: 7,
      assistantTaskLedger: { plan: ['画三张图'] },
    })
    // Removing a node does change the content, so the time is set anew.
    expect(rebuildCanvasDraft({ ...state, nodes: [] }).updatedAt).toBeGreaterThan(7)
  })
})

describe('node data', () => {
  const owned = {
    locked: true,
    runOwner: 'assistant',
    runPlanDigest: HEX,
    runExecutionRequestId: 'request:1',
    runRequestedAt: 5,
    runResultPolicy: 'media-result-v1',
    runStatus: 'running',
    generationResultIdentity: identity,
    referenceMentionHints: { 图1: 'a' },
  }
  const policy = { generationResultPolicy: 'media-result-v1' }
  const adaptive = { aspectRatio: 'adaptive', adaptiveVisualAspectRatio: '3:4' }

  // Many of the values are false, zero, negative or empty on purpose: a normalizer that tested for
  // truth would lose `raw: false`, `chaos: 0` or `title: ''`.
  it.each<[NodeKind, object]>([
    ['image', { ...owned, raw: false, seed: -1, chaos: 0, aspectRatioAuthority: 'explicit' }],
    ['video', { ...owned, ...policy, ...adaptive, videoInputMode: 'multi_shot' }],
    ['audio', { ...owned, ...policy, audioPitch: 0, authorizedVoiceClone: false, instrumental: true }],
    ['material', { locked: true, imageWidth: 16384, imageHeight: 1 }],
    ['text', { locked: true, title: '' }],
    ['document', { locked: true }],
  ])('a %s node keeps what runs and layout rely on through load, edit, undo and save', (kind, data) => {
    // Linked to the video node only. At 360 by 480 it has the ratio 3:4, the one the adaptive
    // video data names.
    const picture = node('picture', 'material', { filePath: '/m/p.png', previewWidth: 360, previewHeight: 480 })
    const edges = kind === 'video' ? [{ source: 'picture', target: 'n' }] : []
    const loaded = normalizeCanvasDraft({ nodes: [node('n', kind, data), picture], edges })
    expect(loaded.nodes[0]!.data).toMatchObject(data)
    const { session, undo } = testSession(loaded)
    // The edit removes a field, adds one and moves the node, so the undo has to restore all three
    // kinds of change.
    session.commitNodeEdit('n', { locked: undefined, referenceAnnotation: { name: '主角' } }, { x: 40 })
    expect(undo().status).toBe('committed')
    expect(normalizeCanvasDraft(JSON.parse(JSON.stringify(session.flushDraft())))).toEqual(loaded)
  })

  // Most bad values are dropped, but not all: progress 1.7 is cut to 1, an overlong action is
  // replaced by a marker text, and a material without a file path counts as missing whatever was
  // stored.
  it.each<[NodeKind, string, unknown, unknown]>([
    ['video', 'runProgress', 1.7, 1],
    ['video', 'runProgress', '0.5', undefined],
    ['video', 'pendingGeneratedArtifact', { token: ' ', generatedAt: 1, generatedAsset: asset('v') }, undefined],
    ['image', 'runStatus', 'idle', undefined],
    ['image', 'aspectRatioAuthority', 'automatic', undefined],
    ['image', 'mjPromptOriginal', 'x'.repeat(32_769), undefined],
    ['image', 'mjActionJson', 'x'.repeat(8193), 'invalid-mj-action-draft'],
    ['image', 'generationResultIdentity', { ...identity, inputSignature: 's'.repeat(131_073) }, undefined],
    ['image', 'generationResultIdentity', { ...identity, planDigest: HEX.toUpperCase() }, undefined],
    ['material', 'sourceMissing', false, true],
  ])('repairs %s %s (%#)', (kind, key, stored, expected) => {
    expect(dataOf(kind, { [key]: stored })[key]).toBe(expected)
  })

  // Width 16385 is one more than the width that is kept above. Size and frame source are each
  // refused when the material is a video.
  it.each<[NodeKind, object, string]>([
    ['material', { imageWidth: 16385, imageHeight: 1 }, 'CANVAS_IMAGE_DIMENSIONS_INVALID'],
    ['material', { kind: 'video', imageWidth: 1, imageHeight: 1 }, 'CANVAS_IMAGE_DIMENSIONS_INVALID'],
    ['material', { kind: 'video', frameSource: {} }, 'CANVAS_FRAME_TYPE_INVALID'],
    ['material', { extensionSource: {} }, '扩展包字段不完整或包含未支持字段。'],
    ['text', { transcriptionSource: {} }, 'CANVAS_TRANSCRIPT_IDENTITY_INVALID'],
    ['audio', { generationResultPolicy: 'text-result-v1' }, 'TEXT_RESULT_INVALID'],
    ['image', policy, 'MEDIA_RESULT_KIND_INVALID'],
    ['video', { ...policy, generatedAsset: asset('v') }, 'MEDIA_RESULT_PRIMARY_IDENTITY_INVALID'],
  ])('refuses a %s node with %j', (kind, data, message) => {
    // Given a string, toThrow asks only that the message contains it.
    expect(() => dataOf(kind, data)).toThrow(new Error(message).message)
  })

  it.each([
    [undefined, ['b', 'a']],
    ['mj-candidate', ['a', 'b']],
  ])('orders the assets of role %s as %j', (semanticRole, ids) => {
    const generatedAssets = [asset('a', { semanticRole }), asset('b', { semanticRole })]
    // The primary asset is the second in the list. Without a role it moves to the front;
    // candidates keep their stored order.
    const data = dataOf('image', { generatedAsset: generatedAssets[1], generatedAssets })
    expect(data.generatedAssets).toMatchObject(ids.map((id) => ({ id })))
  })
})

it('gives different connections different ids', () => {
  // Plain joining with dots would fail here: `a.b`, `a`, `b`, `b` and `a`, `b`, `a.b`, `b` would
  // both read `a.b.a.b.b`. The seven ends are tried in all four positions, 2401 combinations.
  const ends = ['a', 'a.b', 'b', 'a_db', 'v2-output', 'v2-input', '']
  const ids = ends.flatMap((a) => ends.flatMap((b) => ends.flatMap((c) => ends.map((d) => connectionId(a, b, c, d)))))
  expect(new Set(ids).size).toBe(ends.length ** 4)
})

it.each([
  ['/a b/#1?%.png', 'file:///a%20b/%231%3F%25.png'],
  ['C:\\图\\a.png', 'file:///C:/%E5%9B%BE/a.png'],
  ['\\\\share\\x\\a.png', 'file://share/x/a.png'],
])('shows the file %s, and knows it by its address', (path, url) => {
  expect(localFileUrl(path)).toBe(url)
  // The way back gives forward slashes, so a Windows path returns as `C:/图/a.png`, not as it was
  // written.
  expect(localFilePath(url)).toBe(path.replaceAll('\\', '/'))
})

it('copies only plain data', () => {
  // In a list a value that is not plain becomes null, so that the others keep their places; as a
  // property it is left out, and so is the reference to itself.
  const cyclic: Record<string, unknown> = { list: [Number.NaN, new Date(0)], lost: Number.NaN }
  cyclic.self = cyclic
  // Fails the test if the copy ever reads the getter.
  Object.defineProperty(cyclic, 'getter', { enumerable: true, get: () => expect.unreachable() })
  expect(clonePlainData(cyclic)).toStrictEqual({ list: [null, null] })
})
