/*
 * Tests the extraction through the IPC channel, with a real project folder, journal and image
 * files and a decode view played by a function. `setUp` builds a canvas with one video and returns
 * helpers to send requests, look into folders and save the canvas; `setUpStaged` goes on to a
 * staged record without a start. Crashes are played by calling the inner steps directly and
 * leaving off midway. The later groups test the record rules, the limit of the journal and the
 * check of the view's answer.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { describe, expect, it } from 'vitest'
import { images } from '#desktop/images.ts'
import { defer } from '#shared/kit/waiting.ts'
import { FRAMES_FAILED, type LocalFrameOperation, VIDEO_FRAME_CHANNELS } from '#shared/bridge/video-frames.ts'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { installDerivedFrameArtifacts } from '#shared/canvas/derived/frame-install.ts'
import { normalizeCanvasDraft } from '#shared/canvas/draft/canvas-draft.ts'
import { createCanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import { FRAME_KINDS_OF_MODE, type FrameKind, type FrameMode } from '#shared/media/decoding/jobs.ts'
import { codedError } from '#shared/kit/errors.ts'
import { startStorage, succeeded } from '#main/storage/grants/testing.ts'
import { journalFilePath } from '#main/storage/grants/work/staging-paths.ts'
import { jsonOf, putFile, testCanvas } from '#main/storage/projects/testing.ts'
import { createFrameCanvasOwner } from './canvas-owner.ts'
import { type CaptureVideoFrames, cleanFrames } from './capture-view.ts'
import * as frameFiles from './frame-files.ts'
import { type OperationContext, promote } from './frame-files.ts'
import * as operationRecord from '../records/video-frames/operation-record.ts'
import { registerVideoFrames } from './register.ts'

/**
 * Carries the marks of an MP4 and no picture. That suffices, since the bytes are checked by type
 * while the capture is replaced.
 */
const MP4 = '\0\0\0\x18ftypisom'
/**
 * A real image of 8 by 6, the size `answered` claims, because `cleanFrames` compares the claim
 * with the picture.
 */
const PNG = await sharp({ create: { width: 8, height: 6, channels: 3, background: '#37a' } })
  .png()
  .toBuffer()
const dataUrl = `data:image/png;base64,${PNG.toString('base64')}`

/**
 * A valid answer for one frame of a video of 10 seconds: the first at 0, the last at 9.9. `change`
 * spoils single fields.
 */
const answered = (kind: FrameKind, change: object = {}) => {
  const capturedAtSeconds = kind === 'first' ? 0 : 9.9
  return { kind, capturedAtSeconds, durationSeconds: 10, width: 8, height: 6, dataUrl, ...change }
}
const framesOf = (mode: FrameMode) =>
  cleanFrames(
    FRAME_KINDS_OF_MODE[mode].map((kind) => answered(kind)),
    mode,
    images,
  )

/** A project whose canvas "a" shows one imported video, with the decode view played by `view.capture`. */
async function setUp({ video = MP4, data = {}, groups = [] as object[] } = {}) {
  const { root, canvasPath, storage, guard, registrar, page, open } = startStorage()
  const filePath = join(root, '.tessary', 'artifacts', 'videos', 'clip.mp4')
  putFile(filePath, video)
  // `data` comes last, so a test can replace the path or add a recorded hash.
  const nodes = [{ id: 'clip', type: NODE_TYPES.material, data: { kind: 'video', filePath, ...data } }]
  putFile(canvasPath('a'), testCanvas('a', { v2Canvas: { nodes, groups } }))
  const rootGrantId = await open('a')
  const view = { calls: 0, capture: ((_, mode) => framesOf(mode)) as CaptureVideoFrames }
  registerVideoFrames({
    registrar,
    storage,
    guard,
    // Counts the calls and looks up `view.capture` at call time, so a test can exchange it after
    // the registration.
    captureVideoFrames: (...job) => ((view.calls += 1), view.capture(...job)),
  })

  // Has the form the page must use; a request with another id is refused.
  const operationId = `manual-frame-${randomUUID()}`
  const send = (fields: object) =>
    page.request(VIDEO_FRAME_CHANNELS.localVideoFrames, { rootGrantId, workflowScopeKey: `${root}::a`, ...fields })
  // `fields` comes last and may override the operation id.
  const act = (action: string, fields?: object) => send({ action, operationId, ...fields })
  const owner = createFrameCanvasOwner({ storage, guard }, page.event(), rootGrantId)
  // Reaches the store and the files without a request. The cast holds because an operation id is
  // given, for which the context carries a store.
  const inRoot = <Value>(step: (context: OperationContext) => Value) =>
    owner.withRoot(operationId, (context) => step(context as OperationContext))
  const filesIn = (...folder: string[]) => {
    const path = join(root, '.tessary', ...folder)
    // A folder that was not made yet counts as empty, so a test can ask for images before there
    // are any.
    return existsSync(path) ? readdirSync(path).filter((name) => name.endsWith('.png')) : []
  }

  return {
    page,
    view,
    open,
    send,
    act,
    inRoot,
    journalPath: journalFilePath({ projectFolderPath: root }),
    start: (mode = 'first-last') => act('start', { nodeId: 'clip', mode }),
    states: async () => succeeded(await send({ action: 'list' })).operations?.map(({ state }) => state),
    staged: () => filesIn('generation-staging'),
    finals: () => filesIn('artifacts', 'images'),
    /** The record of a start that died before it captured anything. */
    prepare: () =>
      inRoot(({ store, readSource }) => {
        const source = { sourceNodeId: 'clip', sourceSelection: readSource('clip').selection }
        // The hash is made up, as no video is read here. The start time of 1000 lies before the
        // 2000 at which `setUpStaged` completes.
        return store.capture({ ...source, sourceSha256: 'a'.repeat(64), mode: 'first-last', startedAt: 1000 })
      }),
    saveWith({ result, startedAt }: LocalFrameOperation) {
      // Plays the page: the frames' nodes are installed in a scene, which is written as the saved
      // canvas. Without this step a commit finds no frames.
      const session = createCanvasSceneSession({ draft: normalizeCanvasDraft({ nodes }) })
      installDerivedFrameArtifacts(session, result, startedAt)
      putFile(canvasPath('a'), testCanvas('a', { v2Canvas: session.flushDraft() }))
      storage.refreshAfterSave(page.event(), root)
    },
    /** Makes the view hang until it is cancelled or let go. */
    holdView() {
      // `reached` tells the test that the capture has begun, and `letGo` lets it end. An abort
      // rejects `letGo`, so the capture fails as a stopped one.
      const [reached, letGo] = [defer<void>(), defer<void>()]
      view.capture = async (_, mode, signal) => {
        signal?.addEventListener('abort', () => letGo.reject(codedError('LOCAL_FRAME_ABORTED')))
        // The listener is in place before this, so a test that cancels after `reached` cannot miss
        // it.
        reached.resolve()
        await letGo.promise
        return framesOf(mode)
      }
      return { reached: reached.promise, letGo: letGo.resolve }
    },
  }
}

async function setUpStaged() {
  const canvas = await setUp()
  const [prepared, frames] = [await canvas.prepare(), await framesOf('first-last')]
  // Staged and nothing more: the record is at revision 2 and the final images do not exist yet.
  const record = await canvas.inRoot((context) => frameFiles.stage(context, prepared, frames, 2000))
  return { ...canvas, prepared, record, paths: record.result!.frames.map(({ filePath }) => filePath) }
}

describe('an extraction', () => {
  it('is committed only once the saved canvas shows it, and then gives up its staging copies', async () => {
    const { start, act, saveWith, staged, finals, view, journalPath } = await setUp()
    const operation = succeeded(await start()).operation!
    // Prepared is revision 1, staged 2 and materialized 3.
    expect(operation).toMatchObject({ state: 'materialized', revision: 3 })
    expect(jsonOf(journalPath)).toMatchObject({ version: 8, submissions: [], referencePreparations: [] })
    // The images exist but the saved canvas does not show them, so the commit asks for recovery.
    expect(await act('commit')).toMatchObject({ error: '抽帧图片尚未完成保存，请接回原结果。', recoveryRequired: true })
    expect(staged()).toHaveLength(2)

    saveWith(operation)
    const committed = await act('commit')
    expect(committed).toMatchObject({ operation: { state: 'committed' } })
    // Repeating either call answers the committed record. The view's count stays at 1 below, so
    // the second start captured nothing.
    expect([await act('commit'), await start()]).toEqual([committed, committed])
    expect([staged(), finals().length, view.calls]).toEqual([[], 2, 1])
  })

  it.each([
    ['a file of another format', { video: '\x1aE\xdf\xa3 webm' }, '当前抽帧支持 MP4 视频。'],
    ['other bytes than recorded', { data: { contentSha256: 'b'.repeat(64) } }, '视频来源已变化，请重新选择视频。'],
    ['a file outside the canvas', { data: { filePath: import.meta.filename } }, '视频来源已变化，请重新选择视频。'],
    ['a locked group', { groups: [{ id: 'g', locked: true, nodeIds: ['clip'] }] }, '请先解锁视频所在的编组。'],
  ])('refuses %s and records nothing', async (_, options, error) => {
    const { start, states } = await setUp(options)
    // `recoveryRequired` is false because these failures come before any writing begins.
    expect(await start()).toEqual({ ok: false, error, stopped: false, recoveryRequired: false })
    expect(await states()).toEqual([])
  })

  it('is joined by an equal start, and undisturbed by another one or by a recovery', async () => {
    const { start, act, holdView, view } = await setUp()
    const { reached, letGo } = holdView()
    // Both are sent before either is awaited, so the second meets the first while it is in
    // progress.
    const twice = Promise.all([start(), start()])
    await reached
    expect(await start('last')).toMatchObject({ error: FRAMES_FAILED })
    // The recovery finds a prepared record, yet leaves it because its start is still running.
    expect(await act('recover')).toMatchObject({ operation: { state: 'prepared' } })
    letGo()
    const [first, second] = await twice
    expect([first.ok, second, view.calls]).toEqual([true, first, 1])
  })

  it.each(['pause', 'cancel', 'the end of its page'])('is stopped by %s', async (cause) => {
    const { start, act, page, holdView, finals, states } = await setUp()
    const { reached } = holdView()
    const started = start()
    // Waits until the capture hangs, so the stop hits the middle of an extraction and not its
    // beginning.
    await reached
    if (cause === 'pause' || cause === 'cancel') expect(await act(cause)).toMatchObject({ ok: true })
    else page.destroy()
    expect(await started).toMatchObject({ error: '已停止抽帧。', stopped: true })
    expect(finals()).toEqual([])
    // A destroyed page cannot ask for the list, so the record is looked at in the other two cases.
    if (!page.event().sender.isDestroyed()) expect(await states()).toEqual(['stopped'])
  })

  it('writes nothing once its page has gone to another canvas', async () => {
    const { start, holdView, open, staged } = await setUp()
    const { reached, letGo } = holdView()
    const started = start()
    await reached
    // The canvas changes while the capture hangs. The frames arrive afterwards, and the turn on
    // the root that would stage them is refused.
    await open('b')
    letGo()
    expect(await started).toMatchObject({ error: '当前画布暂时无法保存抽帧结果，请检查项目状态。' })
    expect(staged()).toEqual([])
  })

  it('does not stay prepared after a video that cannot be decoded, nor after a crash', async () => {
    const undecodable = await setUp()
    // Fails inside a living start, which records the stop itself. The second canvas has a record
    // and no start, so there the recovery does it.
    undecodable.view.capture = () => Promise.reject(codedError('LOCAL_FRAME_DECODE'))
    expect(await undecodable.start()).toMatchObject({ error: FRAMES_FAILED, stopped: false })
    const crashed = await setUp()
    await crashed.prepare()
    expect(await crashed.act('recover')).toMatchObject({ stopped: true })
    expect([await undecodable.states(), await crashed.states()]).toEqual([['stopped'], ['stopped']])
  })

  it.each([
    [{ action: 'list' }, FRAMES_FAILED],
    [{ action: 'pause', mode: 'last' }, FRAMES_FAILED],
    [{ action: 'cancel', operationId: `harness-frame-${'a'.repeat(64)}` }, FRAMES_FAILED],
    [{ action: 'cancel', projectFolderPath: '/' }, FRAMES_FAILED],
    [{ action: 'recover', workflowScopeKey: 'another' }, '画布已切换，请在原画布接回结果。'],
  ])('refuses the request %j', async (fields, error) => {
    const { act } = await setUp()
    expect(await act(fields.action, fields)).toEqual({ ok: false, error, stopped: false, recoveryRequired: false })
  })
})

describe('staged frames', () => {
  it('keep the image that was written before a crash', async () => {
    const { inRoot, record, act, paths, finals } = await setUpStaged()
    // Passes at index 0 and throws at index 1, after the first image was written and before the
    // second. The error surfaces under the code for rejected storage.
    const dieAtSecond = (index: number) => expect(index).toBe(0)
    await expect(inRoot((context) => promote(context, record, dieAtSecond))).rejects.toThrow('STORAGE_REJECTED')
    const first = statSync(paths[0]!)
    expect(await act('recover')).toMatchObject({ operation: { state: 'materialized' } })
    // The same inode and modification time show that the file was kept, not written again with
    // equal bytes.
    expect(statSync(paths[0]!)).toMatchObject({ ino: first.ino, mtimeMs: first.mtimeMs })
    expect(finals()).toHaveLength(2)
  })

  it('never replace another file', async () => {
    const { act, paths, states } = await setUpStaged()
    // Lies at the path of the second frame, so the recovery writes the first image and stops at
    // this one.
    putFile(paths[1]!, 'a file of the user')
    expect(await act('recover')).toMatchObject({ error: '已提取的图片发生变化，请核对画布。', recoveryRequired: true })
    // The record stays staged, since `materialized` is appended after all images are proved.
    expect([readFileSync(paths[1]!, 'utf8'), await states()]).toEqual(['a file of the user', ['staged']])
  })

  it('wait while paused, until they are resumed', async () => {
    const { act, finals } = await setUpStaged()
    await act('pause')
    expect(await act('recover')).toMatchObject({ stopped: true })
    expect(finals()).toEqual([])
    // Staged is revision 2, paused 3, resumed 4 and materialized 5; the refused recovery in
    // between added none.
    expect(await act('resume')).toMatchObject({ operation: { state: 'materialized', paused: false, revision: 5 } })
  })
})

describe('the records', () => {
  it('refuse what contradicts their state', async () => {
    const { prepared, record, inRoot } = await setUpStaged()
    // A record of the earlier schema has neither `stagingFiles` nor `paused`.
    const { stagingFiles: _, paused: __, ...older } = { ...prepared, schema: 'local-frame-operation-v1' }
    const cases: [object, string][] = [
      [{ ...prepared, result: record.result }, 'RECORD'],
      [{ ...prepared, paused: true }, 'RECORD'],
      [{ ...record, mode: 'first' }, 'RECORD'],
      [{ ...record, stagingFiles: record.stagingFiles?.toReversed() }, 'RECORD'],
      [{ ...record, state: 'committed', revision: 4 }, 'RECORD'],
      [{ ...record, revision: 1 }, 'STATE'],
      [{ ...older, revision: 2 }, 'STATE'],
    ]
    for (const [value, reason] of cases)
      expect(() => operationRecord.clean(value)).toThrow(new RegExp(`^LOCAL_FRAME_${reason}$`))
    expect(() => operationRecord.advance(record, { type: 'stopped' })).toThrow('LOCAL_FRAME_STATE')
    // Under the earlier schema a prepared record goes straight to materialized, which makes it
    // revision 2.
    expect(operationRecord.advance(older, { type: 'materialized', result: record.result! })).toMatchObject({
      revision: 2,
    })
    // The stored record is at revision 2, so an event meant for revision 1 is refused.
    await expect(inRoot(({ store }) => store.append(1, { type: 'paused' }))).rejects.toThrow('RECORD_CONFLICT')
  })

  it('make room in a full journal by the least needed finished one, never by an unfinished one', async () => {
    const { prepared, record, prepare, journalPath } = await setUpStaged()
    const committed = operationRecord.advance(operationRecord.advance(record, { type: 'materialized' }), {
      type: 'committed',
      savedDigest: 'c'.repeat(64),
    })
    // Replaces the id in the JSON text, and with it the paths and file names made from it, so the
    // copy still agrees with itself.
    const renamed = (like: LocalFrameOperation, id: string, startedAt: number) => ({
      ...(JSON.parse(JSON.stringify(like).replaceAll(like.operationId, id)) as LocalFrameOperation),
      startedAt,
    })
    // From least to most needed. The start times run against the worth at both ends: the stopped
    // record is the newest and the last one the oldest, so time alone would give another order.
    const byWorth = [
      renamed(operationRecord.advance(prepared, { type: 'stopped' }), 'stopped', 9),
      renamed(committed, 'manual-frame-old', 2),
      renamed(committed, 'manual-frame-new', 3),
      renamed(committed, 'assistant', 1),
    ]
    async function keptOf(finished: LocalFrameOperation[]) {
      // Fills the list to 256 records, the limit, with as many unfinished ones as needed.
      const unfinished = Array.from({ length: 256 - finished.length }, (_, at) => renamed(prepared, `open-${at}`, 1))
      // The finished ones are stored in reverse, so their place in the list cannot produce the
      // expected choice.
      const localFrames = [...unfinished, ...finished.toReversed()]
      const journal = { version: 8, entries: [], submissions: [], referencePreparations: [], localFrames }
      writeFileSync(journalPath, JSON.stringify(journal))
      // Captures an operation that the new journal does not hold, which needs room for one more.
      await prepare()
      return finished.filter(({ operationId }) => readFileSync(journalPath, 'utf8').includes(`"${operationId}"`))
    }
    // Each round leaves out the least needed of the round before and expects the next in line to
    // go, until one finished record is left and goes too.
    for (const from of byWorth.keys()) expect(await keptOf(byWorth.slice(from))).toEqual(byWorth.slice(from + 1))
    // With 256 unfinished records nothing can go, and the capture fails.
    await expect(keptOf([])).rejects.toThrow('LOCAL_FRAME_RECORD_LIMIT')
  })
})

// Each case spoils a valid pair of frames in a single respect, so the refusal can be traced to it.
it.each([
  ['frames in the wrong order', [answered('last'), answered('first')]],
  ['a first frame after the start', [answered('first', { capturedAtSeconds: 0.001 }), answered('last')]],
  ['a last frame too early', [answered('first'), answered('last', { capturedAtSeconds: 9.8 })]],
  ['two durations', [answered('first'), answered('last', { durationSeconds: 10.0000001 })]],
  ['a size that the picture does not have', [answered('first', { width: 9 }), answered('last')]],
  ['a line break in the data', [answered('first', { dataUrl: dataUrl.replace('AAAA', 'AA\nAA') }), answered('last')]],
])("the view's answer is refused with %s", async (_, frames) => {
  await expect(cleanFrames(frames, 'first-last', images)).rejects.toThrow('LOCAL_FRAME_RESULT')
})
