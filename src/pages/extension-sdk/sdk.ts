import { CONNECT_MESSAGE, type ExtensionInput } from '#shared/extensions/messages.ts'
import { asRecord, isRecord } from '#shared/kit/values.ts'
import { defer, type Deferred } from '#shared/kit/waiting.ts'

const HOST_API = 1

interface InputMessage extends ExtensionInput {
  readonly type: 'input'
}
interface SavedMessage {
  readonly type: 'result'
  readonly requestId: string
  readonly status: 'saved'
}

/** What a page of an extension finds as `TessaryExtension`. */
export interface ExtensionSdk {
  /** Called with the picture as soon as it is there, also when it has come before. */
  readonly onInput: (handler: (input: InputMessage) => void) => void
  /** Tells that there are changes, so that nobody closes the extension without a question. */
  readonly dirty: () => void
  readonly close: () => void
  /** `bytes` are an edited PNG; `state` comes back when that picture is edited again. Resolves once it is saved. */
  readonly submit: (bytes: ArrayBuffer, state: unknown) => Promise<SavedMessage>
}

/** The frame's side of the first host interface. */
export function createExtensionSdk(frame: Window): ExtensionSdk {
  const pending = new Map<string, Deferred<SavedMessage>>()
  let port: MessagePort | null = null
  let onInput: ((input: InputMessage) => void) | null = null
  let lastInput: InputMessage | null = null
  let submissions = 0

  function receive({ data }: MessageEvent<unknown>): void {
    const { type, requestId, message } = asRecord(data)
    if (type === 'input') {
      lastInput = data as InputMessage
      onInput?.(lastInput)
    }
    if (type !== 'result' && type !== 'error') return
    const submission = pending.get(requestId as string)
    pending.delete(requestId as string)
    if (type === 'result') submission?.resolve(data as SavedMessage)
    else submission?.reject(new Error(typeof message === 'string' && message ? message : '图片未保存。'))
  }

  function accept({ source, data, ports }: MessageEvent<unknown>): void {
    if (source !== frame.parent || !isRecord(data) || ports.length !== 1) return
    if (data.type !== CONNECT_MESSAGE || data.hostApi !== HOST_API) return
    frame.removeEventListener('message', accept)
    port = ports[0]!
    port.addEventListener('message', receive)
    port.start()
    port.postMessage({ type: 'ready', hostApi: HOST_API })
  }

  const close = () => port?.postMessage({ type: 'close' })
  frame.addEventListener('message', accept)
  frame.addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Escape') return
      event.preventDefault()
      close()
    },
    true,
  )

  return Object.freeze<ExtensionSdk>({
    onInput(handler) {
      if (typeof handler !== 'function') throw new Error('Input handler required')
      onInput = handler
      if (lastInput) handler(lastInput)
    },
    dirty: () => port?.postMessage({ type: 'dirty' }),
    close,
    submit(bytes, state) {
      if (!port || !(bytes instanceof ArrayBuffer)) return Promise.reject(new Error('Extension host is not ready'))
      const requestId = `edit-${(submissions += 1)}`
      const submission = defer<SavedMessage>()
      pending.set(requestId, submission)
      port.postMessage({ type: 'submit', requestId, bytes, state })
      return submission.promise
    },
  })
}
