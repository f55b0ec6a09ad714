/*
 * Drives a port from the application's side of a real MessageChannel and checks what the frame
 * sends and how its promises settle. One end goes to createPort; the other records the frame's
 * messages and posts hand-written answers. Messages arrive in later tasks, so the tests wait with
 * vi.waitFor before they look at what was heard.
 */
import { afterEach, expect, it, vi } from 'vitest'
import type { FrameMessage, HostMessage } from '#shared/extensions/messages.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { createPort } from './port.ts'
import { sentenceOf } from './sentences.ts'

/**
 * Both ends are kept here and closed after each test; splice(0) empties the list at the same time.
 */
const opened: MessagePort[] = []
afterEach(() => opened.splice(0).forEach((port) => port.close()))

function connected() {
  const { port1, port2 } = new MessageChannel()
  opened.push(port1, port2)
  const heard: FrameMessage[] = []
  port1.onmessage = ({ data }) => void heard.push(data as FrameMessage)
  const editor = createPort(port2, () => {})
  const answer = (message: HostMessage) => port1.postMessage(message)
  return { editor, heard, answer }
}

const job = (editor: ReturnType<typeof connected>['editor'], signal?: AbortSignal) =>
  editor.compute(
    'mask',
    { width: 1, height: 1 },
    { inverted: false },
    { pixels: new ArrayBuffer(4), mask: new ArrayBuffer(1) },
    signal,
  )

const jobsAmong = (heard: readonly FrameMessage[]) =>
  heard.flatMap((each) => (each.type === 'process' ? [each.job] : []))

it('sends one job at a time; a cancelled one makes room, and its late result is worth nothing', async () => {
  const { editor, heard, answer } = connected()
  const controller = new AbortController()
  const first = job(editor, controller.signal).catch(errorCode)
  const second = job(editor)
  await vi.waitFor(() => expect(jobsAmong(heard).length === 1).toBe(true))
  controller.abort()
  await vi.waitFor(() => expect(heard.some((each) => each.type === 'revision')).toBe(true))
  // The abort alone does not free the queue: the second job goes out once the first has been
  // answered.
  expect(jobsAmong(heard)).toHaveLength(1)
  const { requestId, revision } = jobsAmong(heard)[0]!
  answer({ type: 'job-canceled', requestId })
  expect(await first).toBe('EDITOR_JOB_CANCELED')
  await vi.waitFor(() => expect(jobsAmong(heard).length === 2).toBe(true))
  const next = jobsAmong(heard)[1]!
  expect(next.revision).toBeGreaterThan(revision)
  // The first request was settled by job-canceled, so this result finds no entry under its id and
  // is dropped.
  answer({ type: 'job-result', requestId, revision, width: 1, height: 1, bytes: new ArrayBuffer(4) })
  const bytes = new Uint8Array([1, 2, 3, 4]).buffer
  answer({ type: 'job-result', requestId: next.requestId, revision: next.revision, width: 1, height: 1, bytes })
  expect([...(await second).data]).toEqual([1, 2, 3, 4])
})

it('has a sentence of its own for every failure, and passes on the sentence of a refused save', async () => {
  const { editor, heard, answer } = connected()
  const file = editor.selectFile('image').catch(sentenceOf)
  // Two messages, because createPort posts ready before the file request; hence heard[1] below.
  await vi.waitFor(() => expect(heard.length === 2).toBe(true))
  answer({ type: 'file-error', requestId: (heard[1] as { requestId: string }).requestId, code: 'EDITOR_FILE_MISSING' })
  expect(await file).toBe('文件不存在或已被移动。')
  const saved = editor.submit('r-1', new ArrayBuffer(1), { state: {}, document: new ArrayBuffer(1) }).catch(sentenceOf)
  // submit registers its id before it returns, so the answer can be posted without waiting for the
  // request.
  answer({ type: 'error', requestId: 'r-1', message: '磁盘空间不足，画板未保存。' })
  expect(await saved).toBe('磁盘空间不足，画板未保存。')
})
