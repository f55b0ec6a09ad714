/*
 * Tests the editor surface mostly from the frame's side: openFrame plays the frame at the other
 * end of a real MessageChannel and collects what it is told. Most of the page's callbacks only
 * record their request and stay pending until the test resolves or rejects them, so each test
 * controls what overlaps and in which order things end. One test renders the component, and the
 * last one checks the text about the time left.
 */
import { act } from 'react'
import { expect, it, onTestFinished, vi } from 'vitest'
import { codedError } from '#shared/kit/errors.ts'
import { defer, type Deferred } from '#shared/kit/waiting.ts'
import { button, click, render } from '#pages/ui/testing.tsx'
import type { EditorSurfaceProps } from '../ports.ts'
import ExtensionRuntimeSurface from './extension-runtime-surface.tsx'
import { createFrameConnection } from './frame-connection.ts'
import { timeLeftText } from './time-left.ts'

type Message = Readonly<Record<string, unknown>>

const LIBRARY = { version: 1, revision: 0, presets: [] }
/**
 * A valid export. Other cases spread it and change one part, so that a refusal can come only from
 * that part.
 */
const COVERED = { type: 'export-file', requestId: 'e', value: { format: 'png', name: 'a', bytes: new ArrayBuffer(1) } }

/** Every request of the frame waits in `asked` until the test settles it. */
function testProps(hostApi = 3, recover = false) {
  const asked: (Deferred<unknown> & { readonly request: Message })[] = []
  // The default stands for onRecover, which is called without an argument.
  const ask = (request: Message = {}) => {
    const waiting = defer<unknown>()
    // Requests are listed in the order of the calls, whichever callback they came through, so
    // asked[0] is the first thing the page was asked for.
    asked.push({ ...waiting, request })
    return waiting.promise
  }
  const image = { bytes: new ArrayBuffer(8), mimeType: 'image/png' }
  const session = { sessionId: 's', hostApi, title: '修图', entryUrl: 'about:blank', expiresAt: Infinity, recover }
  // onClose and onUnsavedChange are mocks outside this list: a closing settles by itself and does
  // not shift the indexes of asked.
  const props = {
    session: { ...session, input: { image, bounds: null, state: null, document: null } },
    displayContext: { imageTitle: '海', projectTitle: '短片', canvasTitle: '画布 1' },
    onClose: vi.fn(async () => {}),
    onUnsavedChange: vi.fn(),
    ...Object.fromEntries(
      ['Job', 'File', 'Format', 'Export', 'Clipboard', 'BrushLibrary', 'Submit', 'SubmitBatch', 'Recover'].map(
        (name) => [`on${name}`, ask],
      ),
    ),
  }
  return { asked, props: props as unknown as EditorSurfaceProps & typeof props }
}

/** The frame's side of the channel. */
function openFrame(hostApi = 3) {
  const { asked, props } = testProps(hostApi)
  const connection = createFrameConnection(props)
  // Closes the port even when an assertion fails.
  onTestFinished(connection.dispose)
  const got: Message[] = []
  let port!: MessagePort
  // Stands where the iframe's window would be and keeps the port that it is given.
  connection.connect({
    postMessage(message: unknown, _origin: unknown, [given]: MessagePort[]) {
      expect(message).toEqual({ type: 'tessary-extension-connect', hostApi })
      port = given!
      port.onmessage = ({ data }) => got.push(data as Message)
    },
  } as never)
  // Messages cross the channel in later tasks, so a test has to wait until they have arrived and
  // their answers have come back.
  const turn = () => new Promise((resolve) => setTimeout(resolve, 5))
  return {
    asked,
    props,
    connection,
    /** What the frame has been told since it last asked. */
    async send(...messages: Message[]): Promise<Message[]> {
      // Sent without a transfer list, so the buffers are copied and the shared constants keep
      // theirs for the next case.
      for (const message of messages) port.postMessage(message)
      await turn()
      // Emptying the list makes each call return only what is new. A call without messages just
      // waits, as is needed after settling a request.
      return got.splice(0)
    },
  }
}

/**
 * The smallest job that passes the check: one pixel, with four bytes for the picture and one for
 * the mask.
 */
const jobOf = (requestId: string, revision = 0) => ({
  type: 'process',
  job: {
    protocol: 'tessary-image-editor-job-v1',
    requestId,
    revision,
    operation: 'mask',
    width: 1,
    height: 1,
    parameters: { inverted: false },
    inputs: { pixels: new ArrayBuffer(4), mask: new ArrayBuffer(1) },
  },
})
/**
 * Id and revision have to be those of the job, otherwise the relay does not pass the result on.
 */
const resultOf = (requestId: string, revision = 0) => ({
  requestId,
  revision,
  width: 1,
  height: 1,
  bytes: new ArrayBuffer(4),
})

it('begins with the input, saves once at a time, and tells page and frame why a save failed', async () => {
  const { asked, connection, props, send } = openFrame()
  // Two ready messages, yet the input comes once.
  expect(await send({ type: 'ready', hostApi: 3 }, { type: 'ready', hostApi: 3 })).toMatchObject([{ type: 'input' }])
  const save = { type: 'submit', bytes: new ArrayBuffer(1), state: {}, document: new ArrayBuffer(1) }
  await send({ type: 'dirty' }, { ...save, requestId: 'one' })
  // The first save is still pending, so the second is refused and never reaches the page.
  expect(await send({ ...save, requestId: 'two' })).toEqual([
    { type: 'error', requestId: 'two', message: '上一份结果正在保存。' },
  ])
  // The failed save is told twice: to the frame under its id, and to the page as state with the
  // way to recover open.
  asked[0]!.reject(new Error('磁盘已满。'))
  expect(await send()).toEqual([{ type: 'error', requestId: 'one', message: '磁盘已满。' }])
  expect(connection.getSnapshot()).toMatchObject({ error: '磁盘已满。', dirty: true, busy: false, mayRecover: true })

  // The picture was written after all: it is put on the canvas, and nothing more can be saved.
  void connection.recoverSubmission()
  // The second request is the recovery, since the refused submission added none.
  asked[1]!.resolve(undefined)
  // The recovery answers for "one", the last submission that was accepted, although its failure
  // had been told before.
  expect(await send()).toEqual([{ type: 'result', requestId: 'one', status: 'saved' }])
  // No question is raised: the change was reported before the submission, so the recovered picture
  // counts as holding it.
  expect(props.onClose).toHaveBeenCalledOnce()
})

it('asks before it closes over what was changed after the picture that it recovers', async () => {
  const { asked, connection, props, send } = openFrame(1)
  // With host interface 1 a submission without a document is complete.
  await send({ type: 'submit', requestId: 'one', bytes: new ArrayBuffer(1), state: {} })
  asked[0]!.reject(new Error('画布没有保存。'))
  // Comes after the submission, so the recovery leaves the session dirty and has to ask instead of
  // closing.
  await send({ type: 'dirty' })
  void connection.recoverSubmission()
  asked[1]!.resolve(undefined)
  await send()
  expect(connection.getSnapshot()).toMatchObject({ asksBeforeClosing: true, dirty: true, error: '' })
  expect(props.onClose).not.toHaveBeenCalled()
})

it('hands over only submissions of exactly the fields that the host interface has', async () => {
  const { asked, send } = openFrame(1)
  const save = { type: 'submit', requestId: 'one', bytes: new ArrayBuffer(1), state: {} }
  const refused = [{ type: 'error', requestId: 'one', message: '提交的内容不完整，图片没有保存。' }]
  // Five fields where interface 1 expects four.
  expect(await send({ ...save, document: new ArrayBuffer(1) })).toEqual(refused)
  // An id that is not valid gets no answer at all, not even a refusal.
  expect(await send({ ...save, requestId: '../one' })).toEqual([])
  expect(await send(save)).toEqual([])
  // Of the three submissions only the last has reached the page.
  expect(asked).toMatchObject([{ request: { requestId: 'one', state: {} } }])
})

// Each row gives a name, the messages sent and the parts of the answers that matter; an empty list
// means that the frame is told nothing. Of the seventeen jobs with ids 0 to 16, the first sixteen
// stay pending and fill the relay, so only 16 is answered. The old job has revision 4 after 5 was
// announced. The broken conversion sends an export's value under the type of a conversion.
it.each<[string, Message[], Message[]]>([
  ['a job with a field too many', [{ ...jobOf('a'), more: 1 }], []],
  ['a job that is not valid', [{ type: 'process', job: { requestId: 'a' } }], [{ code: 'EDITOR_JOB_INVALID' }]],
  ['an old job', [{ type: 'revision', revision: 5 }, jobOf('a', 4)], [{ code: 'EDITOR_JOB_INVALID' }]],
  ['the seventeenth job', Array.from({ length: 17 }, (_, n) => jobOf(`${n}`)), [{ requestId: '16' }]],
  ['a job that is under way', [jobOf('a'), jobOf('a')], []],
  ['a file for a purpose of its own', [{ type: 'select-file', requestId: 'a', purpose: 'pdf' }], []],
  [
    'a second file',
    Array.from('ab', (requestId) => ({ type: 'select-file', requestId, purpose: 'icc' })),
    [{ type: 'file-error', requestId: 'b', message: '请先完成当前文件选择。' }],
  ],
  ['an export during another', [COVERED, { ...COVERED, requestId: 'f' }], [{ code: 'EDITOR_FORMAT_BUSY' }]],
  [
    'an export under a path',
    [{ ...COVERED, value: { ...COVERED.value, name: '../a' } }],
    [{ code: 'EDITOR_EXPORT_INVALID' }],
  ],
  ['a broken conversion', [{ ...COVERED, type: 'format-convert' }], [{ code: 'EDITOR_FORMAT_PROTOCOL' }]],
  [
    'an empty picture for the clipboard',
    [{ type: 'clipboard-write', requestId: 'a', bytes: new ArrayBuffer(0) }],
    [{ code: 'EDITOR_CLIPBOARD_SIZE' }],
  ],
  [
    'a library while one is read',
    [
      { type: 'brush-library', requestId: 'a' },
      { type: 'save-brush-library', requestId: 'b' },
    ],
    [{ requestId: 'b', code: 'EDITOR_BRUSH_BUSY' }],
  ],
  [
    'a library that is none',
    [{ type: 'save-brush-library', requestId: 'a', library: { ...LIBRARY, version: 2 } }],
    [{ code: 'EDITOR_BRUSH_INVALID' }],
  ],
])('answers or drops %s', async (_what, messages, answers) => {
  const { send } = openFrame()
  // No request is settled here, so every answer comes from the relays themselves and not from the
  // page.
  const got = await send(...messages)
  expect(got).toHaveLength(answers.length)
  expect(got).toMatchObject(answers)
})

it('keeps a new job back until those that were given up have ended, and passes on no late result', async () => {
  const { asked, send } = openFrame()
  await send(jobOf('old'), { type: 'revision', revision: 1 }, jobOf('new', 1))
  // The new job is missing from the list: revision 1 has marked the old one, which is still
  // pending.
  expect(asked.map(({ request }) => request.action)).toEqual(['process', 'revision'])
  // The result itself is valid, but its revision 0 is no longer the latest. Settling it also lets
  // the new job go, which then becomes the third request.
  asked[0]!.resolve(resultOf('old'))
  expect(await send()).toEqual([{ type: 'job-canceled', requestId: 'old' }])
  expect(asked[2]!.request).toMatchObject({ job: { requestId: 'new' } })
  expect(asked[2]!.request.job).not.toHaveProperty('memoryBytes')
  asked[2]!.resolve(resultOf('new', 1))
  expect(await send()).toEqual([{ type: 'job-result', ...resultOf('new', 1) }])
})

/**
 * One valid request for each relay, all under the same id, so that a single expectation fits every
 * kind.
 */
const MESSAGES = {
  job: jobOf('a'),
  file: { type: 'select-file', requestId: 'a', purpose: 'image' },
  export: { ...COVERED, requestId: 'a' },
  clipboard: { type: 'clipboard-read', requestId: 'a' },
  brushes: { type: 'brush-library', requestId: 'a' },
}

// Each row names the request, the code of the failure and the code told. EDITOR_JOB_LIMIT is not
// in the list for jobs and is replaced, while EDITOR_PSD_LIMIT passes by its pattern. A code of
// another relay is replaced as well.
it.each<[keyof typeof MESSAGES, string, string]>([
  ['job', 'EDITOR_JOB_TIMEOUT', 'EDITOR_JOB_TIMEOUT'],
  ['job', 'EDITOR_JOB_LIMIT', 'EDITOR_JOB_PROCESSING_FAILED'],
  ['file', 'ENOENT', 'EDITOR_FILE_READ'],
  ['export', 'EDITOR_PSD_LIMIT', 'EDITOR_PSD_LIMIT'],
  ['export', 'EACCES', 'EDITOR_EXPORT_WRITE'],
  ['clipboard', 'EDITOR_JOB_TIMEOUT', 'EDITOR_CLIPBOARD_INVALID'],
  ['brushes', 'EDITOR_BRUSH_STALE', 'EDITOR_BRUSH_STALE'],
])('tells the frame of a failed %s (%s) only %s', async (kind, thrown, told) => {
  const { asked, send } = openFrame()
  await send(MESSAGES[kind])
  asked[0]!.reject(codedError(thrown, '/home/user/图片'))
  const [answer, ...others] = await send()
  expect(others).toEqual([])
  // An exact match, so that the path given to the error above would be noticed if it reached the
  // frame.
  expect(answer).toEqual({ type: expect.stringMatching(/-error$/), requestId: 'a', code: told })
})

it('cancels only the conversion that runs', async () => {
  const { asked, send } = openFrame()
  const value = { operation: 'decode', bytes: new ArrayBuffer(9) }
  const cancel = (requestId: string) => ({ type: 'cancel-format', requestId })
  // The conversion is still pending when both cancellations arrive; "b" does not match it and is
  // dropped.
  await send({ type: 'format-convert', requestId: 'a', value }, cancel('b'), cancel('a'))
  expect(asked.map(({ request }) => request.action)).toEqual(['format-convert', 'cancel-format'])
})

it('asks before it drops changes, and answers nobody once it has gone', async () => {
  const { asked, connection, props, send } = openFrame()
  // The clipboard request is left pending until the end, to be settled after the connection has
  // gone.
  await send({ type: 'dirty' }, MESSAGES.clipboard, { type: 'close' })
  expect(connection.getSnapshot().asksBeforeClosing).toBe(true)
  connection.stay()
  expect(props.onClose).not.toHaveBeenCalled()
  // The first closing fails, which must leave the surface usable, with the reason shown and busy
  // off.
  props.onClose.mockRejectedValueOnce(new Error('当前画布尚未就绪。'))
  await connection.close()
  expect(connection.getSnapshot()).toMatchObject({ error: '当前画布尚未就绪。', busy: false })
  connection.dispose()
  // The relay still runs to its end, but posting does nothing after dispose.
  asked[0]!.resolve({ kind: 'empty' })
  expect(await send()).toEqual([])
})

it('only offers to recover a picture that an earlier session has finished', async () => {
  const { asked, props } = testProps(3, true)
  render(<ExtensionRuntimeSurface {...props} />)
  expect(document.querySelector('iframe')).toBeNull()
  await click(button('放到画布上'))
  // Settling inside act lets React apply the updates that follow the recovery.
  await act(async () => asked[0]!.resolve(undefined))
  // Closes without a question, as there was no frame to report a change.
  expect(props.onClose).toHaveBeenCalledOnce()
})

// With interface 1 there is no warning at six minutes but one at five; with 3 it already shows at
// 29.5, which is rounded up to 30. At zero the text says that the time is over.
it.each([
  [1, 6, ''],
  [1, 5, '5分钟后编辑结束，请及时保存'],
  [3, 29.5, '30分钟后编辑结束，请及时保存'],
  [3, 0, '编辑时间已到，请关闭后重新打开'],
])('warns a session of host interface %i with %d minutes left: "%s"', (hostApi, minutes, text) => {
  const { session } = testProps(hostApi).props
  // The current time is passed as 0, so expiresAt is the time left: 5 minutes are 300,000 ms.
  expect(timeLeftText({ ...session, expiresAt: minutes * 60_000 }, 0)).toBe(text)
})
