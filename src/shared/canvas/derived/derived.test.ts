/*
 * Exercises the installation and proof of derived canvas items: frames taken from a video, a
 * transcript of an audio node and the source record of an edited image. The install cases open a
 * real scene session and install into it. Cases that go on to prove the result take the flushed
 * draft through JSON first, so the proof sees what a saved file would hold. The refusal cases
 * change one valid fixture at a time and expect a particular error family or sentence.
 */
import { describe, expect, it } from 'vitest'
import { NODE_TYPES } from '../constants.ts'
import { normalizeCanvasDraft } from '../draft/canvas-draft.ts'
import { createCanvasSceneSession } from '../scene/session/scene-session.ts'
import type { NodeKind } from '../types.ts'
import { installDerivedFrameArtifacts } from './frame-install.ts'
import { cleanFrameResult, verifyFramesInstalled } from './frame-result.ts'
import { cleanImageEditSource } from './image-edit.ts'
import { createTranscriptRecord, verifyTranscriptInstalled } from './transcript-identity.ts'
import { installTranscriptNode } from './transcript-install.ts'

/**
 * A well-formed digest of 64 hexadecimal characters, shared by the fixtures so that the recorded
 * and the expected bytes agree.
 */
const HEX = 'a'.repeat(64)
const node = (id: string, kind: NodeKind, data: object, x = 0) => ({
  id,
  type: NODE_TYPES[kind],
  data,
  position: { x, y: 0 },
})
const open = (...nodes: object[]) => createCanvasSceneSession({ draft: normalizeCanvasDraft({ nodes }) })
/**
 * The JSON round trip drops undefined fields and object identity, so a proof that passes
 * afterwards rests on stored values alone.
 */
const reloaded = (session: ReturnType<typeof open>) =>
  normalizeCanvasDraft(JSON.parse(JSON.stringify(session.flushDraft())))

describe('frames of a video', () => {
  const video = node('v', 'material', { kind: 'video', filePath: '/v.mp4', fileName: 'v.mp4' })
  const picture = { durationSeconds: 10, width: 1920, height: 1080, sizeBytes: 8, contentSha256: HEX }
  const first = { ...picture, kind: 'first', capturedAtSeconds: 0, filePath: '/first.png' }
  // 9.87 is the earliest moment allowed for a last frame of a 10 second video, since 10 - 0.13 =
  // 9.87.
  const last = { ...picture, kind: 'last', capturedAtSeconds: 9.87, filePath: '/last.png' }
  const result = {
    schema: 'canvas-derived-frame-result-v1',
    operationId: 'op',
    sourceNodeId: 'v',
    sourceSha256: HEX,
    sourceSelection: { nodeType: NODE_TYPES.material, path: '/v.mp4', assetId: '', expectedSha256: '' },
    completedAt: 9,
    frames: [first, last],
  }

  it('stand in a row past what is in the way, once, and are proved after a reload', () => {
    const session = open(video, node('t', 'text', {}, 1119))
    expect(installDerivedFrameArtifacts(session, result, 1)).toBe(true)
    // The second call finds the frames already proved and returns true without adding anything;
    // the four positions below would otherwise grow in number.
    expect(installDerivedFrameArtifacts(session, result, 1)).toBe(true)
    const draft = reloaded(session)
    // The text node at 1119 stays where it is, and the frames stand to its right at 1619 and 2179,
    // 560 apart.
    expect(draft.nodes.map(({ position }) => position.x)).toEqual([0, 1119, 1619, 2179])
    expect(verifyFramesInstalled(draft, result)).toBe(true)
    // Without its first link the same draft no longer proves the installation, though both nodes
    // are still there.
    expect(verifyFramesInstalled({ ...draft, edges: draft.edges.slice(1) }, result)).toBe(false)
    // Installing leaves no step for the user to undo.
    expect(session.sceneStore.canUndo()).toBe(false)
  })

  it('are not installed over a foreign node, beside a locked source or for another video', () => {
    // The text node already has the id that the last frame would get, so nothing is installed, not
    // even the first frame.
    expect(installDerivedFrameArtifacts(open(video, node('frame-op-last', 'text', {})), result, 1)).toBe(false)
    const changed = (data: object) => open({ ...video, data: { ...video.data, ...data } })
    expect(installDerivedFrameArtifacts(changed({ locked: true }), result, 1)).toBe(false)
    // A source that now shows another file throws, whereas a taken id or a lock gives false.
    expect(() => installDerivedFrameArtifacts(changed({ filePath: '/w.mp4' }), result, 1)).toThrow('SOURCE_CHANGED')
  })

  // IDENTITY rows break the rules of a single frame: its capture time or a duration above 120
  // seconds. RESULT rows break the order, the shared duration, the distinct local paths or the
  // 4096 pixel limit.
  it.each([
    [[{ ...last, capturedAtSeconds: 9.86 }], 'IDENTITY'],
    [[{ ...first, capturedAtSeconds: 0.01 }], 'IDENTITY'],
    [[{ ...first, durationSeconds: 120.5 }], 'IDENTITY'],
    [[last, first], 'RESULT'],
    [[{ ...first, durationSeconds: 9 }, last], 'RESULT'],
    [[first, { ...last, filePath: '/first.png' }], 'RESULT'],
    [[{ ...first, filePath: 'HTTPS://example.test/a.png' }], 'RESULT'],
    [[{ ...first, width: 4097 }], 'RESULT'],
  ])('are refused when unsound (%#)', (frames, family) => {
    expect(() => cleanFrameResult({ ...result, frames })).toThrow(`CANVAS_FRAME_${family}_INVALID`)
  })
})

it('installs a transcript beside its audio node with its exact text', () => {
  const session = open(node('a', 'audio', { runStatus: 'running' }))
  const record = createTranscriptRecord('a', 'attempt', 'task')
  const sourcePatch = { transcriptionResult: record, generationResultPolicy: 'text-result-v1', runStatus: 'done' }
  const result = { completedAt: 9, output: '你好\n', assets: [] }
  expect(installTranscriptNode(session, { record, result, sourcePatch, startedAt: 1 })).toBe(true)
  const draft = reloaded(session)
  expect(draft.nodes).toMatchObject([{ data: sourcePatch }, { data: { title: '音频 · 转写' }, position: { x: 560 } }])
  expect(verifyTranscriptInstalled(draft, record, '你好\n')).toBe(true)
  // The trailing line break counts as part of the transcript, so the text without it does not
  // match.
  expect(verifyTranscriptInstalled(draft, record, '你好')).toBe(false)
})

describe('the source record of an edited image', () => {
  const blankDesign = {
    resultId: '00000000-0000-0000-0000-000000000000',
    extensionId: 'tessary.image-editor',
    extensionVersion: '1.0.0',
    documentVersion: 2,
    sourceNodeId: null,
    baseImagePath: '/base',
    baseImageSha256: HEX,
    documentPath: '/document',
    documentSha256: HEX,
    documentBinaryPath: '/binary',
    documentBinarySha256: HEX,
  }

  it('may name no node for a blank design', () => expect(cleanImageEditSource(blankDesign)).toEqual(blankDesign))

  // The second row has two faults and shows that digests are checked before the extension id. In
  // the first row, version 1 rules out a blank design, so the null source node is refused.
  it.each([
    [{ documentVersion: 1 }, '图片编辑来源记录无效。'],
    [{ documentSha256: 'x', extensionId: '' }, '图片编辑来源记录无效，原数据已保留。'],
    [{ extensionId: ' ' }, '扩展信息无效。'],
    [{ extensionId: 'constructor' }, '扩展标识无效。'],
    [{ extensionVersion: '1.01.0' }, '扩展版本格式无效。'],
  ])('is refused with %j', (change, message) => {
    expect(() => cleanImageEditSource({ ...blankDesign, ...change })).toThrow(message)
  })
})
