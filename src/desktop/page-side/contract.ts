// Every function of this folder reaches the page as its own source text, so none may use anything from outside its
// own body but types and its parameters.

export interface PageSettings {
  readonly launchArguments: readonly string[]
  /** Where the answer of a synchronous call is fetched; the call's id follows. */
  readonly syncAddress: string
  readonly frameAttribute: string
  readonly title?: string
  readonly iconUrl?: string
}

export interface WireFailure {
  readonly message: string
  readonly code?: string
}

export type CallKind = 'request' | 'send' | 'sync'

/**
 * `host` messages are the host's own; the application's handlers never see them. The arguments travel in pieces, each
 * after a heading line with the other four members.
 */
export interface PageMessage {
  readonly kind: CallKind
  readonly to: 'application' | 'host'
  readonly id: string
  readonly name: string
  readonly args: readonly unknown[]
}

export type HostMessage =
  | { readonly kind: 'answer'; readonly id: string; readonly value?: unknown; readonly failure?: WireFailure }
  | { readonly kind: 'event'; readonly from: 'application' | 'host'; readonly name: string; readonly payload: unknown }

export type ResizeEdge = 'n' | 's' | 'e' | 'w' | 'ne' | 'nw' | 'se' | 'sw'

/** What the page's side tells or asks the host. */
export interface HostCalls {
  hello: [url: string]
  'first-frame': []
  'window-changed': []
  'entered-full-screen': []
  'may-navigate': [url: string]
  'open-requested': [url: string]
  'held-file-paths': [firstFile: number, count: number]
  'grab-window': [edge: ResizeEdge | null]
  'drag-window': [deltaX: number, deltaY: number]
  'toggle-maximized': []
}

export interface FrameState {
  readonly frameless: boolean
  /** Whether the page's own edges resize the window. */
  readonly edgesResize: boolean
}

export interface HostLine {
  readonly call: <Name extends keyof HostCalls>(kind: CallKind, name: Name, ...args: HostCalls[Name]) => unknown
  readonly onFrameState: (listener: (state: FrameState) => void) => void
}
