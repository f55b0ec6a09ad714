// A channel is one name on the bridge with the types that travel under it. The page's bridge object, the
// registrar of the main process and the tests are all typed from the tables of channels in this folder.

export type ChannelName = `desktop:${string}`

declare const types: unique symbol

/** What the bridge adds to a call, because the page must never hold it. */
export interface ChannelOptions {
  /** The page's active storage grant, as this member of the first argument. */
  readonly grant?: 'rootGrantId' | 'grantId'
  /** The page's active storage grant, as the argument at this index (counted from 0). */
  readonly grantArgument?: number
  /** The epoch of that grant, as `storageEpoch` of the first argument. */
  readonly storageEpoch?: true
  /** The id of this page load, as `rendererSessionId` of the first argument. */
  readonly rendererSession?: true
}

/** Page to main process, answered later. */
export interface RequestChannel<Args extends unknown[] = never, Answer = unknown> extends ChannelOptions {
  readonly kind: 'request'
  readonly name: ChannelName
  readonly [types]?: (...args: Args) => Answer
}

/** Page to main process, answered before the page goes on. */
export interface SyncChannel<Args extends unknown[] = never, Answer = unknown> extends ChannelOptions {
  readonly kind: 'sync'
  readonly name: ChannelName
  readonly [types]?: (...args: Args) => Answer
}

/** Page to main process, never answered. */
export interface MessageChannel<Args extends unknown[] = never> extends ChannelOptions {
  readonly kind: 'message'
  readonly name: ChannelName
  readonly [types]?: (...args: Args) => void
}

/** Main process to page. An event on which `clean` throws is dropped before the page sees it. */
export interface EventChannel<Payload = unknown> {
  readonly kind: 'event'
  readonly name: ChannelName
  readonly clean?: (raw: unknown) => Payload
}

export type Channel = RequestChannel | SyncChannel | MessageChannel | EventChannel

export function request<Args extends unknown[], Answer>(
  name: ChannelName,
  options?: ChannelOptions,
): RequestChannel<Args, Answer> {
  return Object.freeze({ ...options, kind: 'request', name })
}

export function syncCall<Args extends unknown[], Answer>(
  name: ChannelName,
  options?: ChannelOptions,
): SyncChannel<Args, Answer> {
  return Object.freeze({ ...options, kind: 'sync', name })
}

export function message<Args extends unknown[]>(name: ChannelName, options?: ChannelOptions): MessageChannel<Args> {
  return Object.freeze({ ...options, kind: 'message', name })
}

export function pushedEvent<Payload>(name: ChannelName, clean?: (raw: unknown) => Payload): EventChannel<Payload> {
  return Object.freeze({ kind: 'event', name, clean })
}

/** The methods that a page gets for a table of channels. */
export type BridgeMethods<Channels> = {
  readonly [Method in keyof Channels]: Channels[Method] extends RequestChannel<infer Args, infer Answer>
    ? (...args: Args) => Promise<Answer>
    : Channels[Method] extends SyncChannel<infer Args, infer Answer>
      ? (...args: Args) => Answer
      : Channels[Method] extends MessageChannel<infer Args>
        ? (...args: Args) => void
        : Channels[Method] extends EventChannel<infer Payload>
          ? (listener: (payload: Payload) => void) => () => void
          : never
}

/** `error` is a sentence for the user. */
export interface Failure {
  readonly ok: false
  readonly error: string
  readonly errorCode?: string
}

export type Result<Fields = object, FailureFields = object> =
  | ({ readonly ok: true } & Fields)
  | (Failure & FailureFields)
