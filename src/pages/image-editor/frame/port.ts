/*
 * Connects the editor in its frame to the application around it and turns their messages into
 * promises. connect waits for a window message that carries a MessagePort, createPort wraps that
 * port, and the first input message resolves connect with both. Each request has an id under which
 * a deferred waits in pending until an answer with the same id settles and removes it. Jobs,
 * files, formats, clipboard and brushes go through a queue of their own, while submit,
 * submitBatch, markDirty and close post at once.
 */
import {
  CONNECT_MESSAGE,
  type ExtensionInput,
  type FrameMessage,
  type HostMessage,
  type SubmittedArtboard,
} from '#shared/extensions/messages.ts'
import type { EditorOperation, ImageEditorJob, Size } from '#shared/extensions/editor/jobs.ts'
import type { FormatRequest } from '#shared/extensions/editor/formats.ts'
import type { Pixels } from '#shared/extensions/editor/pixels/loop.ts'
import { buffersIn } from '#shared/extensions/byte-buffers.ts'
import { codedError } from '#shared/kit/errors.ts'
import { asRecord } from '#shared/kit/values.ts'
import { createQueue, defer, type Deferred } from '#shared/kit/waiting.ts'
import type { EditorHost } from './host.ts'

/**
 * Has to match in both directions: connect ignores a greeting with another number, and ready
 * reports this one back.
 */
const HOST_API = 3
/**
 * isCanceled in sentences.ts matches this code by a pattern of its own, so the two have to change
 * together.
 */
export const CANCELED = 'EDITOR_JOB_CANCELED'

export interface SavedDesign {
  readonly state: unknown
  readonly document: ArrayBuffer
}

export interface EditorPort extends EditorHost {
  /** Runs one job after the other. The buffers of `inputs` move to the application and are empty afterwards. */
  readonly compute: <Operation extends EditorOperation>(
    operation: Operation,
    source: Size,
    parameters: ImageEditorJob<Operation>['parameters'],
    inputs: ImageEditorJob<Operation>['inputs'],
    signal?: AbortSignal,
  ) => Promise<Pixels>
  /** Both resolve once the picture stands on the saved canvas, and reject with a sentence for the user. */
  readonly submit: (requestId: string, bytes: ArrayBuffer, design: SavedDesign) => Promise<void>
  readonly submitBatch: (requestId: string, outputs: readonly SubmittedArtboard[], design: SavedDesign) => Promise<void>
  readonly markDirty: () => void
  readonly close: () => void
}

type Answer<Type extends HostMessage['type']> = Extract<HostMessage, { readonly type: Type }>

export const newRequestId = (): string => crypto.randomUUID()

/** Waits for the application around the frame and gives its port and what there is to edit. */
export function connect(
  frame: Window = window,
): Promise<{ readonly port: EditorPort; readonly input: ExtensionInput }> {
  const { promise, resolve } = defer<{ readonly port: EditorPort; readonly input: ExtensionInput }>()
  function accept(event: MessageEvent): void {
    const { type, hostApi } = asRecord(event.data)
    const [port] = event.ports
    // Other messages can reach this window too; one that fails a test is ignored and the listener
    // stays for the right one.
    if (event.source !== frame.parent || type !== CONNECT_MESSAGE || hostApi !== HOST_API || !port) return
    frame.removeEventListener('message', accept)
    const connected = createPort(port, (input) => resolve({ port: connected, input }))
  }
  frame.addEventListener('message', accept)
  return promise
}

export function createPort(channel: MessagePort, onInput: (input: ExtensionInput) => void): EditorPort {
  const pending = new Map<string, Deferred<HostMessage>>()
  const [jobs, files, formats, clipboard, brushes] = Array.from({ length: 5 }, () => createQueue())
  /** A job of a lower revision is of no more use to anyone. */
  let revision = 0

  channel.onmessage = ({ data }: MessageEvent<HostMessage>) => {
    if (data.type === 'input') return onInput(data)
    const waiting = pending.get(data.requestId)
    // Taken out before it is settled, so a second or late answer with this id finds nothing and
    // has no effect.
    pending.delete(data.requestId)
    // The order matters. A file-error with a code is caught by the code test, and its message is
    // used only without one; what is left at the end is a result.
    if (data.type === 'job-canceled') waiting?.reject(codedError(CANCELED))
    else if (data.type === 'error') waiting?.reject(new Error(data.message))
    else if ('code' in data && data.code) waiting?.reject(codedError(data.code))
    else if (data.type === 'file-error') waiting?.reject(new Error(data.message))
    else waiting?.resolve(data)
  }
  const post = (message: FrameMessage, moved: Transferable[] = []) => channel.postMessage(message, moved)
  // Sent after onmessage is set, so the application's reply finds a handler.
  post({ type: 'ready', hostApi: HOST_API })

  function ask<Type extends HostMessage['type']>(
    message: Extract<FrameMessage, { readonly requestId: string }>,
    moved: Transferable[] = [],
  ): Promise<Answer<Type>> {
    const waiting = defer<HostMessage>()
    // Registered before posting, so that an answer has something to settle. The cast to the
    // expected answer type is not checked at run time.
    pending.set(message.requestId, waiting)
    post(message, moved)
    return waiting.promise as Promise<Answer<Type>>
  }

  async function compute<Operation extends EditorOperation>(
    operation: Operation,
    { width, height }: Size,
    parameters: ImageEditorJob<Operation>['parameters'],
    inputs: ImageEditorJob<Operation>['inputs'],
    signal?: AbortSignal,
  ): Promise<Pixels> {
    // The signal may have fired while the job waited in the queue; then nothing is sent and the
    // buffers stay with the caller.
    if (signal?.aborted) throw codedError(CANCELED)
    const requestId = newRequestId()
    const protocol = 'tessary-image-editor-job-v1'
    // revision is read when the job leaves the queue, not when it was asked for, so after one
    // cancellation the next job carries 1 instead of 0.
    const fields = { protocol, requestId, revision, operation, width, height, parameters, inputs }
    const waiting = defer<HostMessage>()
    pending.set(requestId, waiting)
    // A transfer list may not contain null, and an input may be null.
    const moved = Object.values<ArrayBuffer | null>(inputs).filter((buffer) => buffer !== null)
    post({ type: 'process', job: fields as unknown as ImageEditorJob }, moved)
    // Only asks: the promise stays open, and the queue with it, until the application answers.
    const cancel = () => {
      revision += 1
      post({ type: 'cancel-job', requestId })
      post({ type: 'revision', revision })
    }
    signal?.addEventListener('abort', cancel, { once: true })
    try {
      const result = (await waiting.promise) as Answer<'job-result'>
      // A result can already be under way when the abort is posted; it is turned into a
      // cancellation here.
      if (signal?.aborted) throw codedError(CANCELED)
      return { width: result.width, height: result.height, data: new Uint8Array(result.bytes) }
    } finally {
      // Otherwise a later abort of the same signal would raise revision for a job that has ended.
      signal?.removeEventListener('abort', cancel)
    }
  }

  const convert: EditorHost['convert'] = async (value, signal) =>
    formats!(async () => {
      if (signal?.aborted) throw codedError('EDITOR_FORMAT_CANCELED')
      const requestId = newRequestId()
      // Conversions have no revision. As with jobs, the answer still decides when the promise
      // ends.
      const cancel = () => post({ type: 'cancel-format', requestId })
      signal?.addEventListener('abort', cancel, { once: true })
      try {
        const answer = await ask<'format-result'>(
          { type: 'format-convert', requestId, value: value as FormatRequest },
          buffersIn(value),
        )
        return answer.result as never
      } finally {
        signal?.removeEventListener('abort', cancel)
      }
    })

  return Object.freeze<EditorPort>({
    compute: (operation, source, parameters, inputs, signal) =>
      jobs!(() => compute(operation, source, parameters, inputs, signal)),
    selectFile: (purpose) =>
      files!(async () => {
        const answer = await ask<'file-result'>({ type: 'select-file', requestId: newRequestId(), purpose })
        return answer.file
      }),
    convert,
    exportFile: (file) =>
      formats!(async () => {
        // An artboard may be called what no file may.
        const value = { ...file, name: file.name.replaceAll(/[\\/]/g, '-').trim() || '图片' }
        // By now a name such as "a/b " has become "a-b", and a blank one 图片. Exports share their
        // queue with conversions, so one waits for the other.
        const message = { type: 'export-file', requestId: newRequestId(), value } as const
        const answer = await ask<'export-result'>(message, [file.bytes])
        return answer.result
      }),
    readClipboard: () =>
      clipboard!(async () => {
        const answer = await ask<'clipboard-result'>({ type: 'clipboard-read', requestId: newRequestId() })
        return answer.result
      }),
    writeClipboard: (bytes) =>
      clipboard!(async () => {
        const message = { type: 'clipboard-write', requestId: newRequestId(), bytes } as const
        const answer = await ask<'clipboard-result'>(message, [bytes])
        return answer.result
      }),
    readBrushes: () =>
      brushes!(async () => {
        const answer = await ask<'brush-library-result'>({ type: 'brush-library', requestId: newRequestId() })
        return answer.library
      }),
    saveBrushes: (library) =>
      brushes!(async () => {
        const message = { type: 'save-brush-library', requestId: newRequestId(), library } as const
        const answer = await ask<'brush-library-result'>(message)
        return answer.library
      }),
    // The saved bytes stay here, so that they can be sent again.
    async submit(requestId, bytes, design) {
      await ask<'result'>({ type: 'submit', requestId, bytes, ...design })
    },
    async submitBatch(requestId, outputs, design) {
      await ask<'result'>({ type: 'submit-batch', requestId, outputs, ...design })
    },
    markDirty: () => post({ type: 'dirty' }),
    close: () => post({ type: 'close' }),
  })
}
