/*
 * Drives extension sessions through answerSessionRequest, the way a page's requests reach them,
 * and checks the answers that come back. setUp joins a stored canvas with one picture to the
 * session code under test, while the records of results, the editor's services and the clock are
 * replaced by things a test can steer. Its open helper starts a session and hands back send and
 * submit bound to that session's id. Tests then change the picture, the grant, the time or a mock
 * between two requests, so the order of the lines inside a test matters.
 */
import { join } from 'node:path'
import { writeFileSync } from 'node:fs'
import sharp from 'sharp'
import { describe, expect, it, vi } from 'vitest'
import { images } from '#desktop/images.ts'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { IMAGE_EDITOR_ID, type ExtensionManifest } from '#shared/extensions/contract.ts'
import type { ExtensionSession } from '#shared/extensions/messages.ts'
import { codedError } from '#shared/kit/errors.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { startStorage } from '#main/storage/grants/testing.ts'
import { putFile, testCanvas } from '#main/storage/projects/testing.ts'
import { createExtensionCanvasOwner } from '../canvas/canvas-owner.ts'
import type { BatchRecord, ExtensionResults, ResultRecord } from '../canvas/results.ts'
import { verifyPackage } from '../packages/package.ts'
import { createExtensionResources } from '../packages/resources.ts'
import { packedExtension, TEST_TRUST } from '../packages/testing.ts'
import { answerSessionRequest } from './requests.ts'
import { createExtensionSessions } from './sessions.ts'

/**
 * Encodes a real PNG, because submitted bytes are decoded by the host's images and made-up bytes
 * would be refused.
 */
const pictureOf = (color: string) =>
  sharp({ create: { width: 8, height: 6, channels: 4, background: color } })
    .png()
    .toBuffer()
/**
 * The three share one size and differ in colour, so a swapped file can be noticed by its bytes but
 * not by its dimensions.
 */
const [PICTURE, EDITED, OTHER] = await Promise.all(['#37a', '#a37', '#7a3'].map(pictureOf))

const crop = verifyPackage(packedExtension(), TEST_TRUST)
/**
 * Both the id and hostApi 3 are needed for isImageEditor to hold; the crop package keeps the
 * defaults and opens with hostApi 1.
 */
const editorManifest = { id: IMAGE_EDITOR_ID, hostApi: 3, documentVersion: 2 } satisfies Partial<ExtensionManifest>
const editor = verifyPackage(packedExtension(editorManifest), TEST_TRUST)
/**
 * The store below answers with the crop package for this id too, but reports it as switched off.
 */
const OFF = 'tester.off'

/** Records of results in memory: what is written to the canvas's folder is tested beside its own code. */
function memoryResults() {
  // Keyed by resultId. A session that gets a new resultId after a failed save therefore starts
  // without a record, and the staged one of the failed attempt stays under the old id.
  const records = new Map<string, ResultRecord>()
  // Stands where bytes would reach the disk: its calls count the saves, and a test makes it throw
  // to break one off midway.
  const write = vi.fn<(bytes: Buffer) => void>()
  // Read at the time of the call, so a test can set what an earlier session has left after setUp
  // has returned.
  const pending: { result: ResultRecord | null; batch: BatchRecord | null } = { result: null, batch: null }
  const unused = (): never => {
    throw new Error('unused')
  }
  const results: ExtensionResults = {
    readResult: (_, { resultId }) => records.get(resultId) ?? null,
    findPending: () => pending.result,
    findPendingBatch: () => pending.batch,
    readEditable: () => ({ state: { layers: 2 }, bytes: OTHER!, document: Buffer.from('layers') }),
    // Keeps the order that recovery depends on: the record is staged before the write and gets its
    // result after the guard. If write throws, the record stays staged with a null result, so the
    // submitter finds no result and lets the session go back to editing.
    materializeResult(root, { resultId, extensionDigest }, { requestId, bytes, inspectImage }) {
      inspectImage(bytes, true)
      const record = { resultId, extensionDigest, requestId, state: 'staged' as const, result: null }
      records.set(resultId, record)
      write(bytes)
      // A guard that throws here also leaves the record staged, although write has been called.
      root.guard()
      const result = { resultId } as never
      records.set(resultId, { ...record, state: 'materialized', result })
      return result
    },
    commitResult: (_, { resultId }) => records.get(resultId)?.result ?? unused(),
    readBatch: () => null,
    // Answers with the replacement id when the session has one. The submitter copies this batchId
    // into the row's resultId, which is how a later commitBatch finds the batch that was really
    // saved.
    materializeBatch: (_, { replacementId, resultId }, request) => {
      write(request.outputs as never)
      return { batchId: replacementId ?? resultId, outputs: [] }
    },
    commitBatch: (_, { resultId }) => ({ batchId: resultId, outputs: [] }),
    blankInput: () => ({ bytes: PICTURE!, bounds: { x: 0, y: 0, width: 64, height: 64 } }),
  }
  return { results, write, pending }
}

/**
 * Fields in data are laid over the picture's node and groups go into the canvas, so a case can
 * lock, retype or redirect the picture before anything is opened.
 */
async function setUp({ data = {}, groups = [] as object[] } = {}) {
  const world = startStorage()
  const { root, canvasPath, storage, guard, page, clock } = world
  const filePath = join(root, '.tessary', 'artifacts', 'images', 'picture.png')
  putFile(filePath, '')
  writeFileSync(filePath, PICTURE!)
  const nodes = [{ id: 'picture', type: NODE_TYPES.material, data: { kind: 'image', filePath, ...data } }]
  const save = (saved: object[]) => putFile(canvasPath('a'), testCanvas('a', { v2Canvas: { nodes: saved, groups } }))
  save(nodes)
  // Reassigned by showOther and read by ask at each request, so sessions opened earlier go on
  // under the grant of the other canvas.
  let rootGrantId = await world.open('a')
  const memory = memoryResults()
  // The services are incomplete on purpose of the checks below: without editorFiles, an admitted
  // select-file ends in the sentence for a missing service, which tells it apart from one stopped
  // at the gate.
  const editorJobs = { open: vi.fn(), run: vi.fn(), cancel: vi.fn(), invalidate: vi.fn(), close: vi.fn() }
  const editorExports = { perform: vi.fn(() => Promise.resolve({ canceled: true as const })) }
  const resources = createExtensionResources()
  const sessions = createExtensionSessions({
    resources,
    images,
    editorJobs,
    editorExports,
    results: memory.results,
    // Reads the clock anew on each call, so moving clock.now ages sessions that are already open.
    now: () => clock.now,
    createOwner: (event, request) =>
      createExtensionCanvasOwner({ storage, guard }, event, request.rootGrantId as string),
    getStore: () => ({
      current: (id) => ({
        pkg: id === IMAGE_EDITOR_ID ? editor : crop,
        enabled: id !== OFF,
        currentDigest: '',
        previousDigest: null,
      }),
      readPackage: (digest) => [crop, editor].find((pkg) => pkg.digest === digest)!,
    }),
  })
  // The fields come last and may replace the grant; passing another page as from sends the same
  // request under a different sender.
  const ask = async (action: string, fields: object = {}, from = page): Promise<UnknownRecord> =>
    asRecord(await answerSessionRequest(sessions, from.event(), { action, rootGrantId, ...fields }))
  // With a nodeId the action is open, without one it is create. A refused opening has no session,
  // hence the optional access to its id, and the refusal is read from answer.
  async function open(extensionId = 'tester.crop', fields: object = { nodeId: 'picture' }) {
    const answer = await ask('nodeId' in fields ? 'open' : 'create', { extensionId, ...fields })
    const session = answer.session as ExtensionSession
    const send = (action: string, more?: object) => ask(action, { sessionId: session?.sessionId, ...more })
    // Repeating submit without arguments sends equal content under the same request id, which the
    // submitter accepts as the same submission; a field in more makes it a different one.
    const submit = (more?: object) =>
      send('submit', { requestId: 'save-1', bytes: new Uint8Array(EDITED!), state: {}, ...more })
    return { answer, session, send, submit }
  }
  return {
    ...world,
    ...memory,
    sessions,
    resources,
    editorJobs,
    filePath,
    ask,
    open,
    // Writes the canvas without its nodes, so the picture is gone from the saved draft while its
    // file stays.
    save: () => save([]),
    async showOther() {
      rootGrantId = await world.open('b')
    },
  }
}

const saying = (error: string) => ({ ok: false, error })

describe('an extension session', () => {
  it('edits a picture of the saved canvas and ends in one result', async () => {
    const { open, write, sessions, resources } = await setUp()
    const { session, submit, send } = await open()
    expect(session).toMatchObject({ hostApi: 1, title: '裁剪', recover: false })
    expect(Buffer.from(session.input.image.bytes)).toEqual(PICTURE)
    expect(session.input).toMatchObject({ image: { mimeType: 'image/png' }, bounds: null, state: null, document: null })
    expect(Object.keys(session.input)).not.toContain('fonts')
    expect(await send('inspect')).toEqual({ ok: true, record: null })

    // Both arrive before the first has finished. The second has the same request id and digest, so
    // it is given the work in progress and write runs once.
    const [first, second] = await Promise.all([submit(), submit()])
    expect(first).toMatchObject({ ok: true, result: {} })
    expect([second, write.mock.calls.length]).toEqual([first, 1])
    // The content is unchanged, but the row still holds save-1, and a differing request id is
    // enough for a refusal.
    expect(await submit({ requestId: 'save-2' })).toEqual(saying('本次编辑已有提交，请先核对原结果。'))
    expect(await send('inspect')).toMatchObject({ record: { state: 'materialized' } })
    expect(await send('commit')).toEqual(first)

    // The session gives the entry as an https address, while the resources are asked about the
    // custom scheme, so the host's first label is moved into that form.
    const entry = session.entryUrl.replace(/^https:\/\/(\w+)\.tessary-extension\.invalid/, 'tessary-extension://$1')
    expect([sessions.isActive('tester.crop'), resources.isExtensionDocumentUrl(entry)]).toEqual([true, true])
    expect(await send('close')).toEqual({ ok: true })
    expect([sessions.isActive('tester.crop'), resources.isExtensionDocumentUrl(entry)]).toEqual([false, false])
    expect(await send('inspect')).toEqual(saying('扩展会话已结束，请重新打开。'))
    // Closing again succeeds because cancel ignores an id that has no row, unlike inspect above.
    expect(await send('close')).toEqual({ ok: true })
  })

  it.each([
    ['a locked picture', { data: { locked: true } }, '请先解锁图片及其编组。'],
    ['a picture of a locked group', { groups: [{ locked: true, nodeIds: ['picture'] }] }, '请先解锁图片及其编组。'],
    ['an address', { data: { filePath: 'https://a.example/b.png' } }, '请先将图片保存到当前画布，再使用扩展编辑。'],
    ['other bytes than recorded', { data: { contentSha256: 'a'.repeat(64) } }, '原图片已变化，请核对后重新打开。'],
    ['a video', { data: { kind: 'video' } }, '请选择一张可用图片。'],
  ])('does not open on %s', async (_, options, error) => {
    // The options change the stored canvas before the opening, so the refusal comes from the saved
    // node and not from anything the page sent.
    const { open } = await setUp(options)
    expect((await open()).answer).toEqual(saying(error))
  })

  it('does not open on what is not saved or no picture, nor with an extension that is switched off', async () => {
    const { open, filePath } = await setUp()
    expect((await open('tester.crop', { nodeId: 'new' })).answer).toEqual(saying('图片已移除或尚未保存。'))
    expect((await open(OFF)).answer).toEqual(saying('扩展已停用。'))
    // Replaces the bytes under an unchanged node and file name, so the refusal rests on the
    // content, not on the .png ending.
    writeFileSync(filePath, 'GIF89a, not to be edited')
    expect((await open()).answer).toEqual(saying('这张图片的格式或尺寸暂不支持编辑。'))
  })

  it('opens the largest picture that an edit may have made, though no service would take it', async () => {
    const { open, filePath } = await setUp()
    // Zeros after the PNG bring the file to 33,554,432 bytes, which is 32 × 1024 × 1024. The limit
    // itself is still accepted.
    writeFileSync(filePath, Buffer.concat([PICTURE!, Buffer.alloc(33_554_432 - PICTURE!.length)]))
    expect((await open()).answer.ok).toBe(true)
  })

  it('belongs to its page, its canvas and its time', async () => {
    const { open, openPage, ask, clock, page, showOther, sessions } = await setUp()
    const { session, send } = await open()
    const { sessionId } = session
    // The id is right but the sender is not, and the answer is the same as for a session that has
    // ended.
    expect(await ask('inspect', { sessionId }, openPage())).toEqual(saying('扩展会话已结束，请重新打开。'))
    await showOther()
    // The row is still there; its target no longer equals that of the canvas behind the new grant.
    expect(await send('inspect')).toEqual(saying('画布已切换，原扩展不能修改新画布。'))
    // Adds 30 minutes in milliseconds. Expired rows are closed before canvases are compared, so
    // the sentence changes from the switched canvas to the ended session.
    clock.now += 1_800_000
    expect(await send('inspect')).toEqual(saying('扩展会话已结束，请重新打开。'))

    const other = await setUp()
    await other.open()
    // Loading a child frame leaves the session open, whereas reloading the page itself ends it.
    other.page.loadChildFrame()
    expect(other.sessions.isActive('tester.crop')).toBe(true)
    other.page.reload()
    expect(other.sessions.isActive('tester.crop')).toBe(false)
    // The first page still exists, so its session was ended by time and not by the loss of its
    // page.
    expect([page.event().sender.isDestroyed(), sessions.isActive('tester.crop')]).toEqual([false, false])
  })

  it('goes back to editing when saving failed, and keeps to its submission once that has a result', async () => {
    const { open, write, filePath } = await setUp()
    const { submit, send } = await open()
    // Nine zero bytes are no PNG. The failure leaves no result, so the row forgets save-1 and the
    // next request may bring another id.
    expect(await submit({ bytes: new Uint8Array(9) })).toEqual(saying('图片尺寸无效或过大；扩展结果须为有效PNG。'))
    // Fails after the record was staged. The answer is a general sentence that holds neither the
    // error code nor the path.
    write.mockImplementationOnce(() => {
      throw codedError('ENOSPC', '/home/someone/picture.png')
    })
    expect(await submit({ requestId: 'save-2' })).toEqual(saying('扩展操作没有完成，原图保持不变。'))
    expect(await submit()).toMatchObject({ ok: true })
    // The record found belongs to the third attempt, which was saved under a fresh resultId after
    // two failures.
    expect(await send('inspect')).toMatchObject({ record: { requestId: 'save-1' } })

    // A repetition proves the source again and fails here, but the phase goes back to materialized
    // and the request id is kept. That is why save-2 is still refused below, and save-1 succeeds
    // once the old bytes are back.
    writeFileSync(filePath, OTHER!)
    expect(await submit()).toEqual(saying('原图片内容已变化。'))
    writeFileSync(filePath, PICTURE!)
    expect(await submit({ requestId: 'save-2' })).toEqual(saying('本次编辑已有提交，请先核对原结果。'))
    expect(await submit()).toMatchObject({ ok: true })
  })

  it('saves nothing for a picture that was changed or removed meanwhile', async () => {
    const { open, filePath, save, write, storage, page, root } = await setUp()
    const { submit } = await open()
    writeFileSync(filePath, OTHER!)
    expect(await submit()).toEqual(saying('原图片内容已变化。'))
    // The node is compared before the bytes, so removing it changes the sentence although the file
    // still differs as well.
    save()
    storage.refreshAfterSave(page.event(), root)
    expect(await submit()).toEqual(saying('原图片已变化，请核对后重新打开。'))
    expect(write).not.toHaveBeenCalled()
  })

  it.each([
    ['submit', { document: undefined }, '当前扩展接口不支持工程素材。'],
    ['submit', { requestId: 'a b' }, '扩展提交身份无效。'],
    ['submit', { requestId: 'a', bytes: 'text' }, '扩展图片数据无效。'],
    ['submit', { requestId: 'a', bytes: new Uint8Array() }, '扩展结果为空或超过32MB。'],
    ['submit-batch', {}, '当前会话不能批量保存。'],
    ['process', {}, '当前编辑会话暂不能处理图片。'],
    ['inspect', { path: '/' }, '扩展操作参数无效。'],
    ['constructor', {}, '扩展会话操作不受支持。'],
  ])('refuses "%s" with %j', async (action, fields, error) => {
    // The session is one of the crop extension with hostApi 1. A document is refused as soon as
    // its key is present, even when undefined; the id "a b" fails on its space; and "constructor"
    // is a name that plain objects inherit, which must not count as an action.
    const { send } = await (await setUp()).open()
    expect(await send(action, fields)).toEqual(saying(error))
  })
})

describe('a session of the image editor', () => {
  it('has its services while nothing is submitted, and a way out afterwards', async () => {
    const { open, editorJobs } = await setUp()
    const { session, send, submit } = await open(IMAGE_EDITOR_ID)
    expect(session.input).toMatchObject({ fonts: [], hasSource: true, resume: null })
    // Calls authorize from inside the job, which asks the gate again while the session is still
    // ready.
    editorJobs.run.mockImplementation((_, job: UnknownRecord, authorize: () => true) => {
      authorize()
      return Promise.resolve(job)
    })
    // A view that starts four bytes into its memory. The answer must carry the six bytes of
    // "pixels" alone, not the dots before them.
    const pixels = Buffer.from('....pixels').subarray(4)
    const { job } = await send('process', { job: { inputs: { pixels } } })
    expect(job).toEqual({ inputs: { pixels: new Uint8Array(Buffer.from('pixels')).buffer } })
    // Here the sentence and the code both reach the page, unlike the ENOSPC failure above, whose
    // message is replaced.
    editorJobs.run.mockRejectedValueOnce(
      Object.assign(new Error('请等待当前图片处理完成。'), { code: 'EDITOR_JOB_BUSY' }),
    )
    expect(await send('process')).toEqual({ ...saying('请等待当前图片处理完成。'), errorCode: 'EDITOR_JOB_BUSY' })
    // Being told that the service is missing shows that the gate was passed.
    expect(await send('select-file')).toEqual(saying('文件选择暂不可用。'))

    expect(await submit({ document: new Uint8Array(1) })).toMatchObject({ ok: true })
    // The phase is now materialized, so the gate refuses; export-file is the exception it makes in
    // that phase.
    expect(await send('select-file')).toEqual(saying('当前编辑会话暂不能处理图片。'))
    expect(await send('export-file')).toEqual({ ok: true, exported: { canceled: true } })
    await send('close')
    expect(editorJobs.close).toHaveBeenCalledWith(session.sessionId)
  })

  it('goes on with the layers and the base of an earlier edit', async () => {
    const digest = 'a'.repeat(64)
    // Describes an earlier edit by the image editor, with its base picture and both parts of its
    // document.
    const extensionSource = {
      resultId: '0f8fad5b-d9cb-469f-a165-70867728950e',
      extensionId: IMAGE_EDITOR_ID,
      extensionVersion: '1.0.0',
      documentVersion: 2,
      sourceNodeId: 'first',
      baseImagePath: '/base.png',
      baseImageSha256: digest,
      documentPath: '/document.json',
      documentSha256: digest,
      documentBinaryPath: '/document.bin',
      documentBinarySha256: digest,
    }
    const { open, results } = await setUp({ data: { extensionSource } })
    const { input } = (await open(IMAGE_EDITOR_ID)).session
    // The base from readEditable is opened instead of the PNG in the node's own file, so the
    // layers are not applied to a picture that already contains them.
    expect(Buffer.from(input.image.bytes)).toEqual(OTHER)
    expect(input).toMatchObject({ state: { layers: 2 }, document: new Uint8Array(Buffer.from('layers')).buffer })
    // The crop extension opens the same node without state or document, since the earlier edit
    // belongs to a different extension.
    expect((await open()).session.input).toMatchObject({ state: null, document: null })

    vi.spyOn(results, 'readEditable').mockImplementation(() => {
      throw codedError('ENOENT', '/document.json')
    })
    expect((await open(IMAGE_EDITOR_ID)).answer).toEqual(saying('扩展产物文件已变化。'))
  })

  it('saves other artboards after a save that was broken off, and no others once those are finished', async () => {
    const { open, results, write } = await setUp()
    const { send } = await open(IMAGE_EDITOR_ID)
    // A staged batch counts as unfinished, so the failure below returns the session to ready and
    // clears save-1, and save-2 may follow.
    const readBatch = vi.spyOn(results, 'readBatch').mockReturnValue({ phase: 'staged' } as never)
    const fail = () => {
      throw new Error('画板没有保存。')
    }
    write.mockImplementationOnce(fail)
    expect(await send('submit-batch', { requestId: 'save-1' })).toEqual(saying('画板没有保存。'))
    // The gate lets this through to the missing service, which shows that the session is editable
    // again.
    expect(await send('select-file')).toEqual(saying('文件选择暂不可用。'))
    // From here a failed save does find finished pictures. The phase becomes failed and save-2
    // stays on the row, so save-3 is refused while save-2 can be repeated.
    readBatch.mockReturnValue({ phase: 'materialized' } as never)
    write.mockImplementationOnce(fail)
    expect(await send('submit-batch', { requestId: 'save-2' })).toEqual(saying('画板没有保存。'))
    expect(await send('submit-batch', { requestId: 'save-3' })).toEqual(saying('已有画板提交，不能替换请求。'))
    expect(await send('submit-batch', { requestId: 'save-2' })).toMatchObject({ ok: true })
  })

  it('saves a blank design as artboards only', async () => {
    const { open } = await setUp()
    // Without a nodeId the session has no source picture, so a single result has nothing to
    // replace and submit is refused.
    const { session, send, submit } = await open(IMAGE_EDITOR_ID, { dimensions: {} })
    expect(session.input).toMatchObject({ bounds: { width: 64 }, hasSource: false })
    expect(await submit()).toEqual(saying('这份工程须沿画板批次保存。'))
    expect(await send('submit-batch', { requestId: 'save-1', outputs: [] })).toMatchObject({ ok: true, batch: {} })
    // The row was marked as a batch by the submission, so commit takes the path of commitBatch.
    expect(await send('commit')).toMatchObject({ ok: true, result: {} })
    expect((await open('tester.crop', { dimensions: {} })).answer).toEqual(saying('空白设计暂未就绪。'))
  })

  it('takes up what an earlier one has left: a finished result, or artboards to draw again', async () => {
    const { open, pending, editorJobs, results } = await setUp()
    const resultId = '0f8fad5b-d9cb-469f-a165-70867728950e'
    pending.result = { resultId, extensionDigest: crop.digest, requestId: 'a', state: 'materialized', result: null }
    expect((await open()).session).toMatchObject({ recover: true })
    // The saved canvas shows it already.
    vi.spyOn(results, 'commitResult').mockReturnValueOnce({ resultId } as never)
    // Differs from the opening before in that commitResult answers once, so nothing is left to
    // recover.
    expect((await open()).session).toMatchObject({ recover: false })

    const output = { artboardId: 'one', name: '封面', extensionSource: {} }
    const batch = { requestId: 'save-1', phase: 'staged', result: { batchId: resultId, outputs: [output] } }
    // Cleared so that the batch is what the next opening finds.
    pending.result = null
    pending.batch = { ...batch, identity: { batchId: resultId, extensionDigest: editor.digest } } as never
    const { session, send } = await open(IMAGE_EDITOR_ID)
    const resume = { requestId: 'save-1', artboards: [{ artboardId: 'one', name: '封面' }] }
    expect(session).toMatchObject({ recover: false, input: { resume, state: { layers: 2 } } })
    // The action process is open to a resumed batch, but heal is not among its rendering jobs,
    // while tone below is.
    expect(await send('process', { job: { operation: 'heal' } })).toEqual(saying('原批次只能继续渲染保存。'))
    editorJobs.run.mockResolvedValue('drawn')
    expect(await send('process', { job: { operation: 'tone' } })).toEqual({ ok: true, job: 'drawn' })
    // The phase is ready, so the way out for finished or failed sessions does not apply, and
    // exporting is not a rendering action.
    expect(await send('export-file')).toEqual(saying('当前编辑会话暂不能处理图片。'))
    // Redrawn artboards are saved under an id of their own, leaving the staged batch as it was;
    // commit then has to answer with the new id.
    const saved = asRecord((await send('submit-batch', { requestId: 'save-2' })).batch).batchId
    expect(saved).not.toBe(resultId)
    expect(await send('commit')).toMatchObject({ result: { batchId: saved } })
  })
})
