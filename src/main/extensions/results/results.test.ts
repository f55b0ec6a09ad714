/*
 * Tests saving, resuming and committing against real temporary folders, with a canvas draft held
 * in memory. `setUp` makes a separate world, `openOn` opens sessions with fresh ids, and `install`
 * plays the page by adding the nodes and links that a commit looks for. The kill tests make the
 * disk fail from a chosen step on, then check that a new session either takes up the earlier save
 * or starts over without leaving duplicates. The last groups cover blank designs and brush
 * revisions.
 */
import fs, { readdirSync, rmSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { describe, expect, it, vi } from 'vitest'
import type { ArtboardBatch, EditedResult } from '#shared/bridge/extensions.ts'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { imageEditResultIds } from '#shared/canvas/derived/image-edit.ts'
import { derivedLink } from '#shared/canvas/derived/proofs.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { IMAGE_EDITOR_ID } from '#shared/extensions/contract.ts'
import { leftUnflushed, temporaryFolder } from '#main/platform/files/testing.ts'
import { sha256 } from '#primitives'
import type { EditedSession, RootWork } from '../canvas/types.ts'
import { hash, verifyPackage } from '../packages/package.ts'
import { packedExtension, TEST_TRUST } from '../packages/testing.ts'
import { blankInput } from './blank-input.ts'
import { createBrushLibrary } from './brush-library.ts'
import { createExtensionResults } from './create-results.ts'

/**
 * Has the id, host interface and document version that `materializeBatch` demands.
 */
const pkg = verifyPackage(packedExtension({ id: IMAGE_EDITOR_ID, hostApi: 3, documentVersion: 2 }), TEST_TRUST)
/**
 * A fixed answer, so that plain text can stand for picture bytes.
 */
const inspectImage = () => ({ mimeType: 'image/png', width: 2, height: 1 })
const submission = {
  requestId: 'save-1',
  bytes: Buffer.from('edited'),
  state: { layers: 1 },
  document: Buffer.from('pixels'),
  inspectImage,
}
/**
 * The bytes are the name itself: `a` gives one byte, and different names give different digests.
 */
const artboard = (name: string) => ({ artboardId: name, name, bytes: new TextEncoder().encode(name).buffer })
const batchOf = (...names: string[]) => ({
  requestId: 'save-1',
  state: {},
  document: new ArrayBuffer(3),
  outputs: names.map(artboard),
})

function setUp() {
  const rootPath = temporaryFolder()
  const draft = { nodes: [] as object[], edges: [] as object[], groups: [] }
  const root: RootWork = {
    rootPath,
    // Hands out the same object each time, so what `install` adds is visible to the next commit.
    readDraft: () => draft as unknown as CanvasDraft,
    readSource: vi.fn(),
    // Never refuses, so these tests do not cover a lost hold on the folder.
    guard: () => {},
  }
  // A mock, so that a test can later make the package unreadable.
  const readPackage = vi.fn(() => pkg)
  const results = createExtensionResults({ readPackage })
  let count = 0
  // The ids have the form of a version 4 UUID and count upwards, the first ending in 000000000001.
  const freshId = () => `00000000-0000-4000-8000-${String(++count).padStart(12, '0')}`
  // Sessions on the same node share source and target and differ only in their id. They therefore
  // compete for the same pending place, as reopening the same picture would.
  const openOn = (nodeId: string | null): EditedSession => ({
    resultId: freshId(),
    pkg,
    extensionDigest: pkg.digest,
    target: { storageIdentity: '1:2', storageKind: 'project', canvasId: 'c', workflowFileName: 'c.json', rootPath },
    nodeId,
    selection: nodeId === null ? null : ({ nodeId, path: 'a.png' } as never),
    sourceSha256: hash(Buffer.from('source')),
    baseBytes: Buffer.from('source'),
    baseMime: 'image/png',
    replacementId: null,
  })

  /** As the page does it, and saves the canvas. */
  function install(...outputs: readonly EditedResult[]): void {
    for (const { resultId, sourceNodeId, filePath, contentSha256, extensionSource } of outputs) {
      const { nodeId, edgeId } = imageEditResultIds(resultId)
      // Installing a result twice adds nothing, which lets the batch test install its outputs one
      // by one.
      if (draft.nodes.some((node) => 'id' in node && node.id === nodeId)) continue
      const data = { kind: 'image', filePath, contentSha256, mimeType: 'image/png', extensionSource }
      draft.nodes.push({ id: nodeId, type: NODE_TYPES.material, data })
      // A blank design has no source picture, so its node gets no link.
      if (sourceNodeId !== null) draft.edges.push(derivedLink({ edgeId, nodeId, sourceNodeId }))
    }
  }
  return { rootPath, draft, root, results, readPackage, openOn, install, freshId }
}

describe('an edited picture', () => {
  it('is saved once, however often it is asked for, and committed when the canvas holds it', async () => {
    const { root, rootPath, results, openOn, install } = setUp()
    const session = openOn('picture')
    let result: EditedResult | undefined
    // Folders that a crash takes away are made again.
    const lost = await leftUnflushed(() => (result = results.materializeResult(root, session, submission)))
    // Only files are of interest. The folder `.tessary` looks like a name with an extension and
    // has to be taken out by hand.
    expect(lost.filter((path) => /\.\w+$/.test(path) && !path.endsWith('.tessary'))).toEqual([])
    expect(results.materializeResult(root, session, submission)).toEqual(result)
    // Still two files after the second call, so the repeat has added none.
    expect(readdirSync(join(rootPath, '.tessary/artifacts/images'))).toHaveLength(2)
    expect(() => results.materializeResult(root, session, { ...submission, requestId: 'other' })).toThrow('另一份提交')

    expect(() => results.commitResult(root, session)).toThrow('扩展产物尚未完成正式画布保存，请核对原结果。')
    install(result!)
    expect(results.commitResult(root, session)).toEqual(result)
    expect(results.readResult(rootPath, session)?.state).toBe('committed')
    const { state, bytes, document } = results.readEditable(rootPath, result!.extensionSource, pkg.manifest)
    expect([state, bytes.toString(), document?.toString()]).toEqual([{ layers: 1 }, 'source', 'pixels'])

    // Even a committed result is verified again, so a changed picture is noticed on a repeated
    // commit.
    writeFileSync(result!.filePath, 'changed')
    expect(() => results.commitResult(root, session)).toThrow('扩展产物文件已变化。')
  })

  it('keeps the editing data of the first host interface beside its record', () => {
    const { root, results, openOn } = setUp()
    const crop = verifyPackage(packedExtension(), TEST_TRUST)
    // The default test package takes the place of the image editor, and the session's digest has
    // to change with it.
    const session = { ...openOn('picture'), pkg: crop, extensionDigest: crop.digest }
    const { extensionSource } = results.materializeResult(root, session, { ...submission, document: null })
    expect(extensionSource.documentPath).toMatch(/extension-results.+document\.json$/)
    expect(extensionSource).not.toHaveProperty('documentBinaryPath')
    expect(results.readEditable(root.rootPath, extensionSource, crop.manifest).document).toBeNull()
    // The editing data belongs to the extension that wrote it; the manifest of another one is
    // refused.
    expect(() => results.readEditable(root.rootPath, extensionSource, pkg.manifest)).toThrow('当前扩展不支持')
  })

  // Each entry makes an unfinished result impossible to finish, and its key completes the title of
  // the test.
  const spoil: Record<string, (world: ReturnType<typeof setUp>, result: EditedResult, next: EditedSession) => unknown> =
    {
      'its picture was made anew': (_world, _result, next) => Object.assign(next, { sourceSha256: sha256('new') }),
      'a file of it is gone': (_world, { filePath }) => rmSync(filePath),
      'its package is gone': ({ readPackage }) =>
        readPackage.mockImplementation(() => {
          throw new Error('gone')
        }),
      'the user has cut it from its picture': ({ install, draft }, result) => {
        install(result)
        draft.edges.length = 0
      },
    }
  it.each(Object.keys(spoil))('blocks the next one until it is committed, but not when %s', (reason) => {
    const world = setUp()
    const { root, results, openOn } = world
    const result = results.materializeResult(root, openOn('picture'), submission)
    const next = openOn('picture')
    // First proves that the earlier result really blocks the next save. Otherwise the check after
    // spoiling would pass without showing anything.
    expect(results.findPending(root, next)?.result).toEqual(result)
    expect(() => results.materializeResult(root, next, submission)).toThrow('这张图片还有未确认的编辑结果')
    // May change `next` itself, as the case of a new picture does, so the same session has to be
    // used afterwards.
    spoil[reason]!(world, result, next)
    expect(results.findPending(root, next)).toBeNull()
    expect(results.materializeResult(root, next, submission).resultId).toBe(next.resultId)
  })
})

describe('a batch of artboards', () => {
  it('is saved and committed as one', () => {
    const { root, results, openOn, install } = setUp()
    const session = openOn(null)
    const batch = results.materializeBatch(root, session, batchOf('a', 'b'), inspectImage)
    expect(batch.outputs.map(({ name, sizeBytes }) => [name, sizeBytes])).toEqual([
      ['a', 1],
      ['b', 1],
    ])
    expect(results.materializeBatch(root, session, batchOf('a', 'b'), inspectImage)).toEqual(batch)
    // Another blank design on the same canvas shares the pending pointer and has to wait for the
    // commit.
    const other = openOn(null)
    expect(() => results.materializeBatch(root, other, batchOf('c'), inspectImage)).toThrow('原画板提交尚未确认')
    // With one of two artboards on the canvas the commit must still fail: a batch is committed
    // whole or not at all.
    install(batch.outputs[0]!)
    expect(() => results.commitBatch(root, session)).toThrow('画板节点尚未完成保存。')
    install(batch.outputs[1]!)
    results.commitBatch(root, session)
    // The session that was refused before now succeeds, since the committed batch no longer blocks
    // it.
    expect(results.materializeBatch(root, other, batchOf('c'), inspectImage).batchId).toBe(other.resultId)
  })

  // Each change breaks one rule of an otherwise valid batch; 17 artboards are one more than
  // allowed.
  it.each([
    ['画板保存数量或身份无效。', { outputs: Array.from({ length: 17 }, (_, index) => artboard(`a${index}`)) }],
    ['画板保存信息无效。', { outputs: [artboard('a'), artboard('a')] }],
    ['画板图片为空或超过32MB。', { outputs: [{ ...artboard('a'), bytes: new ArrayBuffer(0) }] }],
    ['编辑工程素材为空或超过64MB。', { document: new ArrayBuffer(0) }],
  ])('is refused: %s', (sentence, change) => {
    const { root, results, openOn } = setUp()
    const request = { ...batchOf('a'), ...change }
    expect(() => results.materializeBatch(root, openOn(null), request, inspectImage)).toThrow(sentence)
    // The folder is still empty, so the request was refused before anything was written.
    expect(readdirSync(root.rootPath)).toEqual([])
  })
})

/**
 * Calls to these functions are counted as steps, apart from opening a file for reading.
 */
const SYNC_STEPS = [
  'mkdirSync',
  'openSync',
  'writeFileSync',
  'writeSync',
  'fsyncSync',
  'renameSync',
  'rmSync',
  'linkSync',
]

/** From its `last` change of the disk on, nothing that `work` does arrives there. Answers whether it was killed. */
function killedAt(last: number, work: () => unknown): boolean {
  // With `last` at 3, two changes reach the disk, and the third and all later ones throw. Cleaning
  // up fails as well, just as it would not happen in a process that has died.
  let steps = 0
  const undo = SYNC_STEPS.map((name) => {
    const original = Reflect.get(fs, name) as (...args: unknown[]) => unknown
    Reflect.set(fs, name, (...args: unknown[]) => {
      const isReading = name === 'openSync' && args[1] === 'r'
      if (!isReading && ++steps >= last) throw new Error('killed')
      return original(...args)
    })
    return () => Reflect.set(fs, name, original)
  })
  // Named imports of the built-in module do not follow a changed property by themselves. This call
  // updates them, and the one after restoring brings the real functions back.
  syncBuiltinESMExports()
  try {
    work()
    return false
  } catch (failure) {
    // An error before the chosen step cannot come from the kill, so it is a real failure and must
    // surface.
    if (steps < last) throw failure
    return true
  } finally {
    // Runs on every way out; otherwise the replaced functions would break the checks that follow
    // and later tests.
    for (const restore of undo) restore()
    syncBuiltinESMExports()
  }
}

type World = ReturnType<typeof setUp>
/**
 * `saveBatch` is a function declaration further down and is hoisted, so the table can already name
 * it.
 */
const SAVES: Record<string, { nodeId: string | null; save: (world: World, session: EditedSession) => EditedResult[] }> =
  {
    'one picture': {
      nodeId: 'picture',
      save: ({ root, results }, session) => [results.materializeResult(root, session, submission)],
    },
    'artboards of a picture': { nodeId: 'picture', save: saveBatch },
    'a blank design': { nodeId: null, save: saveBatch },
  }
function saveBatch({ root, results }: World, session: EditedSession): EditedResult[] {
  return [...results.materializeBatch(root, session, batchOf('a', 'b'), inspectImage).outputs]
}

it.each(Object.keys(SAVES))(
  'a save of %s that is killed at any step ends once or not at all, and the next works',
  (name) => {
    const { nodeId, save } = SAVES[name]!
    let step = 1
    // Has no end condition: each round starts in a new world and kills one step later, until a
    // save gets through without being killed.
    for (; ; step += 1) {
      const world = setUp()
      const { root, results, openOn, install, draft, freshId } = world
      // The session opened here is dropped after the kill, as the process that held it would be.
      // Only what lies on disk is left for the next one.
      const isKilled = killedAt(step, () => save(world, openOn(nodeId)))

      const next = openOn(nodeId)
      const single = name === 'one picture' ? results.findPending(root, next) : null
      const batch = name === 'one picture' ? null : results.findPendingBatch(root, next)
      // Only a finished result can be installed as it is. A batch that is still staged gives null
      // here and is saved again below.
      const pending = single?.result ?? (batch?.phase === 'materialized' ? batch.result : null)
      const taken = single?.resultId ?? batch?.identity.batchId
      // The resumed session takes over the id of the earlier save. Only a batch also gets a
      // replacement id; without one the field stays null.
      const session = taken ? { ...next, resultId: taken, replacementId: batch && freshId() } : next
      // Saving the same content again continues a staged batch under its old id, so the
      // replacement id is not used here.
      const outputs = pending ? ('outputs' in pending ? pending.outputs : [pending]) : save(world, session)
      install(...outputs)
      if (single || name === 'one picture') results.commitResult(root, session)
      else results.commitBatch(root, session)
      // Exactly one set of nodes, so the killed attempt and the resumed one did not both end up on
      // the canvas.
      expect(draft.nodes, `step ${step}`).toHaveLength(outputs.length)

      const later = openOn(nodeId)
      // After the commit nothing may be pending, either as a single picture or as a batch.
      expect(results.findPending(root, later) ?? results.findPendingBatch(root, later)).toBeNull()
      install(...save(world, later))
      // A further save adds a full second set, which shows that the pending place is free and that
      // its ids are new.
      expect(draft.nodes).toHaveLength(outputs.length * 2)
      if (!isKilled) break
    }
    // Protects against an empty success: if the replaced functions were not reached, the first
    // round would not be killed and the loop would end at once.
    expect(step).toBeGreaterThan(15)
  },
)

it('saves the artboards of a resumed batch under a new id when they are drawn otherwise', () => {
  const { root, results, openOn, freshId } = setUp()
  // Kept through all attempts, so each one continues the same batch; fresh sessions serve only to
  // look for it.
  const first = openOn(null)
  const save = () => results.materializeBatch(root, first, batchOf('a', 'b'), inspectImage)
  // Killed a little later each time, until the batch is known but not whole.
  for (let step = 1; results.findPendingBatch(root, openOn(null)) === null; step += 1) killedAt(step, save)
  expect(results.findPendingBatch(root, openOn(null))).toMatchObject({ phase: 'staged' })
  const resumed = { ...first, replacementId: freshId() }
  // Four bytes instead of three change the digest of the batch, so it no longer equals the staged
  // one and the replacement id comes into play.
  const redrawn = { ...batchOf('a', 'b'), document: new ArrayBuffer(4) }
  const batch: ArtboardBatch = results.materializeBatch(root, resumed, redrawn, inspectImage)
  expect(batch.batchId).toBe(resumed.replacementId)
  // The pointer now leads to the new batch, and the staged one it replaced is no longer found.
  expect(results.findPendingBatch(root, openOn(null))?.identity.batchId).toBe(batch.batchId)
})

describe('a blank design', () => {
  it('begins with one transparent pixel and the chosen bounds', () => {
    // 16,384 by 1,536 is 25,165,824 pixels and passes, while a single further row is refused.
    const { bytes, bounds } = blankInput({ width: 16_384, height: 1_536 })
    expect(bounds).toEqual({ x: 0, y: 0, width: 16_384, height: 1_536 })
    // The chunk type follows the eight bytes of signature and the four of length.
    expect(bytes.subarray(12, 16).toString()).toBe('IHDR')
    expect(() => blankInput({ width: 16_384, height: 1_537 })).toThrow('空白设计尺寸无效。')
  })
})

describe('the brushes', () => {
  const authorize = () => true as const
  const library = { version: 1, revision: 0, presets: [] }

  it('are replaced only by somebody who has read them', async () => {
    const parent = temporaryFolder()
    const { perform } = createBrushLibrary({ parent })
    expect(await perform({ action: 'brush-library' }, authorize)).toEqual(library)
    // The first save finds no file and thus revision 0, which it raises to 1. Repeating it with 0
    // is then stale.
    const save = (revision: number) => ({ action: 'save-brush-library', library: { ...library, revision } })
    expect(await perform(save(0), authorize)).toMatchObject({ revision: 1 })
    await expect(perform(save(0), authorize)).rejects.toMatchObject({ code: 'EDITOR_BRUSH_STALE' })
    // Not valid JSON, so the parser's error carries no brush code and is reported as a failed
    // read.
    writeFileSync(join(parent, 'image-editor/brush-presets.json'), '{')
    await expect(perform({ action: 'brush-library' }, authorize)).rejects.toMatchObject({ code: 'EDITOR_BRUSH_READ' })
    // Valid JSON but not a library. The save reads it before writing, and the refusal keeps its
    // own code instead of becoming a failed write.
    writeFileSync(join(parent, 'image-editor/brush-presets.json'), '{}')
    await expect(perform(save(1), authorize)).rejects.toMatchObject({ code: 'EDITOR_BRUSH_INVALID' })
  })
})
