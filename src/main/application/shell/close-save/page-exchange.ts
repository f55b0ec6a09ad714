import type { HostWindow } from '#desktop/host.ts'
import type { EventChannel, MessageChannel } from '#shared/bridge/channel.ts'
import type { Release } from '#shared/kit/disposal.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { pushEvent, type Registrar } from '#main/platform/requests/trusted-ipc.ts'

/** One request's talk with the document that a window showed when it began. Any later document is a stranger. */
export interface PageExchange {
  readonly requestId: string
  readonly isCurrent: () => boolean
  /** False when the document is gone or the event did not go out. */
  readonly tell: <Payload extends { requestId: string }>(
    channel: EventChannel<Payload>,
    fields: NoInfer<Omit<Payload, 'requestId'>>,
  ) => boolean
  /** Hears this document's messages about this request. */
  readonly hear: (channel: MessageChannel, listener: (message: UnknownRecord) => void) => Release
  readonly onPageLost: (listener: () => void) => Release
  readonly onPageLoaded: (listener: () => void) => Release
}

/** Null when the window shows no document. */
export function openExchange(registrar: Pick<Registrar, 'on'>, window: HostWindow): PageExchange | null {
  const { page } = window
  const frame = page.isDestroyed() ? null : page.mainFrame()
  if (!frame) return null
  const requestId = `close-save-${Date.now()}-${Math.random().toString(36).slice(2)}`
  const isCurrent = (): boolean => !window.isDestroyed() && !page.isDestroyed() && page.mainFrame() === frame

  return Object.freeze<PageExchange>({
    requestId,
    isCurrent,
    tell: (channel: EventChannel, fields: object) => isCurrent() && pushEvent(page, channel, { ...fields, requestId }),
    hear: (channel, listener) =>
      registrar.on(channel, (event, raw) => {
        const message = asRecord(raw)
        if (isCurrent() && event.frame === frame && message['requestId'] === requestId) listener(message)
      }),
    onPageLost(listener) {
      const releases = [page.on('destroyed', listener), page.on('crashed', listener)]
      return () => releases.forEach((release) => release())
    },
    onPageLoaded: (listener) => page.on('loaded', listener),
  })
}
