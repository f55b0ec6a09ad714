/*
 * Holds the state of one editing session and talks to the extension's frame over a MessageChannel.
 * connect hands over one port, the frame answers with ready and is sent the input. Each message is
 * offered to the relays first and then matched against the session's own types: ready, dirty,
 * close and the two submissions. Saving, recovery and closing share the busy flag, so they exclude
 * one another. After dispose nothing more is posted or stored, whatever is still under way.
 */
import { buffersIn } from '#shared/extensions/byte-buffers.ts'
import { isRequestId } from '#shared/extensions/editor/clean-job.ts'
import { CONNECT_MESSAGE, type HostMessage } from '#shared/extensions/messages.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { EditorSurfaceProps } from '../ports.ts'
import { createBrushLibraryRelay } from './relays/brush-library-relay.ts'
import { createClipboardRelay } from './relays/clipboard-relay.ts'
import { createFileRelay } from './relays/file-relay.ts'
import { createFormatRelay } from './relays/format-relay.ts'
import { createJobRelay } from './relays/job-relay.ts'
import { type FrameRecord, hasFields, type Relay } from './relays/relay.ts'

export interface SurfaceState {
  readonly frame: 'opening' | 'open' | 'failed'
  /** A save or a recovery runs, or the session is being closed. */
  readonly busy: boolean
  /** The frame holds changes that are not saved. */
  readonly dirty: boolean
  /**
   * Set by a save or a recovery, and taken back by the next change that the frame reports.
   */
  readonly saved: boolean
  /** A sentence for the user. */
  readonly error: string
  /** A save has failed, perhaps only after its picture was written. */
  readonly mayRecover: boolean
  readonly asksBeforeClosing: boolean
}

export interface FrameConnection extends ReadableStore<SurfaceState> {
  /** Hands the frame its end of the channel: once, however often it loads. */
  readonly connect: (frame: Pick<Window, 'postMessage'>) => void
  readonly recoverSubmission: () => Promise<void>
  /** Asks first when something would be lost. */
  readonly requestClose: () => void
  readonly close: () => Promise<void>
  readonly stay: () => void
  readonly dispose: () => void
}

const READY_TIME_MS = 15_000
/**
 * Below this, a single submission consists of bytes and state alone; batches carry a document in
 * either case.
 */
const FIRST_HOST_API_WITH_DOCUMENT = 2

const sentenceOf = (failure: unknown, other: string) => (failure instanceof Error ? failure.message : other)

/** The page's end of the one channel through which an extension's frame reaches anything. */
export function createFrameConnection(props: EditorSurfaceProps): FrameConnection {
  const { session } = props
  const { getSnapshot, subscribe, set } = createStore<SurfaceState>({
    frame: 'opening',
    busy: false,
    dirty: false,
    saved: false,
    error: '',
    mayRecover: session.recover,
    asksBeforeClosing: false,
  })
  const { port1: port, port2: framePort } = new MessageChannel()
  let isLive = true
  let isConnected = false
  let isReady = false
  // The submission that a later recovery answers for. A submission refused because another is
  // being saved does not replace it.
  let lastSubmissionId = ''
  // Whether a change was reported after the last accepted submission. A recovery turns it into
  // dirty, because the recovered picture cannot contain that change.
  let isChangedSince = false
  let readyTimer: ReturnType<typeof setTimeout> | undefined

  function update(change: Partial<SurfaceState>): void {
    if (isLive) set({ ...getSnapshot(), ...change })
  }
  // The buffers are moved, not copied: once posted they are detached on this side and can be
  // neither read nor sent again.
  function post(message: HostMessage): void {
    if (isLive) port.postMessage(message, buffersIn(message))
  }
  const needs = { ...props, post, isLive: () => isLive }
  const relays: readonly Relay[] = [
    createJobRelay(needs),
    createFileRelay(needs),
    createFormatRelay(needs),
    createClipboardRelay(needs),
    createBrushLibraryRelay(needs),
  ]

  // The frame has to name exactly the version that the session was opened with. isReady lets the
  // input out once only, which it must, as its buffers leave the page with the first post.
  function begin(hostApi: unknown): void {
    if (isReady) return
    if (hostApi !== session.hostApi) return update({ frame: 'failed' })
    isReady = true
    clearTimeout(readyTimer)
    post({ type: 'input', ...session.input })
    update({ frame: 'open' })
  }

  // Turns the outcome of one save into state for the page and an answer for the frame. A failure
  // sets mayRecover, since the picture may have been written before the save was rejected.
  async function saveSubmission(requestId: string, save: () => Promise<void>): Promise<void> {
    if (getSnapshot().busy) return post({ type: 'error', requestId, message: '上一份结果正在保存。' })
    lastSubmissionId = requestId
    isChangedSince = false
    update({ busy: true, error: '', mayRecover: false })
    try {
      await save()
      update({ dirty: false, saved: true })
      post({ type: 'result', requestId, status: 'saved' })
    } catch (failure) {
      const message = sentenceOf(failure, '图片未能保存，请核对原结果。')
      update({ error: message, mayRecover: true })
      post({ type: 'error', requestId, message })
    }
    update({ busy: false })
  }

  /** The main process checks the contents; what it must not even get is refused here. */
  function submit(message: FrameRecord): void {
    const { type, requestId } = message
    // Without a valid id no answer could be matched to the request, so the message is dropped.
    if (!isRequestId(requestId)) return
    const isBatch = type === 'submit-batch'
    const names = ['bytes', 'state', ...(session.hostApi >= FIRST_HOST_API_WITH_DOCUMENT ? ['document'] : [])]
    const expected = ['type', 'requestId', ...(isBatch ? ['outputs', 'state', 'document'] : names)]
    // Count and names together make the match exact. For host interface 1 a single submission has
    // four fields, type, requestId, bytes and state; from 2 on document is the fifth. A batch has
    // five, with outputs in place of bytes.
    if (!hasFields(message, expected.length) || !expected.every((name) => Object.hasOwn(message, name)))
      return post({ type: 'error', requestId, message: '提交的内容不完整，图片没有保存。' })
    const { type: _type, ...save } = message
    void saveSubmission(requestId, () => (isBatch ? props.onSubmitBatch(save as never) : props.onSubmit(save as never)))
  }

  // Assigning onmessage also starts the port, so no call of start is needed.
  port.onmessage = ({ data }: MessageEvent<unknown>) => {
    const message: FrameRecord = asRecord(data)
    // The relays' types do not overlap, so their order is free. A message that one of them takes
    // goes no further, even if that relay dropped it.
    if (!isLive || relays.some((relay) => relay(message))) return
    if (message.type === 'ready') begin(message.hostApi)
    else if (message.type === 'dirty') {
      isChangedSince = true
      update({ dirty: true, saved: false })
    } else if (message.type === 'close') requestClose()
    else if (message.type === 'submit' || message.type === 'submit-batch') submit(message)
  }

  async function recoverSubmission(): Promise<void> {
    if (getSnapshot().busy) return
    update({ busy: true })
    try {
      await props.onRecover()
    } catch (failure) {
      return update({ busy: false, error: sentenceOf(failure, '原结果尚未确认。') })
    }
    // busy has to be off before requestClose is called, which returns at once while it is set.
    update({ busy: false, dirty: isChangedSince, saved: true, error: '', mayRecover: false })
    // In a session opened only to recover, the frame has submitted nothing and there is no request
    // to answer.
    if (lastSubmissionId) post({ type: 'result', requestId: lastSubmissionId, status: 'saved' })
    // A session saves once: nothing that is edited from here on could be kept. What was changed after the submission can
    // still be exported.
    requestClose()
  }

  function requestClose(): void {
    const { busy, dirty } = getSnapshot()
    if (busy) return
    if (dirty) update({ asksBeforeClosing: true })
    else void close()
  }

  // Does not ask about changes; that is up to requestClose. If onClose has taken the surface down,
  // the last update does nothing; if it failed, busy is off again and the user can retry.
  async function close(): Promise<void> {
    if (getSnapshot().busy) return
    update({ busy: true, asksBeforeClosing: false })
    try {
      await props.onClose()
    } catch (failure) {
      update({ error: sentenceOf(failure, '扩展没有关闭，请重试。') })
    }
    update({ busy: false })
  }

  return Object.freeze<FrameConnection>({
    getSnapshot,
    subscribe,
    // An iframe fires load again when it navigates, but a port can be transferred only once, so a
    // second call must stop here.
    connect(frame) {
      if (isConnected || !isLive) return
      isConnected = true
      // The time runs from the handover of the port, not from the creation of the connection.
      readyTimer = setTimeout(() => update({ frame: 'failed' }), READY_TIME_MS)
      // The sandboxed frame has no origin to name.
      frame.postMessage({ type: CONNECT_MESSAGE, hostApi: session.hostApi }, '*', [framePort])
    },
    recoverSubmission,
    requestClose,
    close,
    stay: () => update({ asksBeforeClosing: false }),
    dispose() {
      isLive = false
      clearTimeout(readyTimer)
      port.close()
    },
  })
}
