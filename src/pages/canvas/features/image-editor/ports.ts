// What the page needs of the main process's extensions and of the editor surface.

import type { Result } from '#shared/bridge/channel.ts'
import type { EditedImageResult } from '#shared/canvas/derived/image-edit.ts'
import type { ImageEditSource } from '#shared/canvas/types.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'

export interface ExtensionRow {
  readonly id: string
  readonly title: string
  readonly hostApi: number
  readonly contribution: string
  readonly enabled: boolean
  readonly available: boolean
  readonly builtIn?: boolean
}

export interface EditorSession {
  readonly sessionId: string
  readonly hostApi: number
  readonly title: string
}

export interface EditedResult extends EditedImageResult {
  readonly width: number
  readonly height: number
  readonly sizeBytes: number
  readonly extensionSource: ImageEditSource
}

export interface ArtboardBatch {
  readonly batchId: string
  readonly outputs: readonly (EditedResult & { readonly artboardId: string; readonly name: string })[]
}

export type ExtensionRequest = UnknownRecord & { readonly action: string }
export type ForwardedField = 'job' | 'format' | 'exported' | 'file' | 'brushes' | 'clipboard'

export interface SessionPayload extends Readonly<Partial<Record<ForwardedField, unknown>>> {
  readonly session?: EditorSession
  readonly result?: EditedResult
  readonly batch?: ArtboardBatch
  readonly record?: { readonly result?: EditedResult | ArtboardBatch | null }
}

export interface ExtensionBridge {
  readonly extensions?: (request: ExtensionRequest) => Promise<Result<{ readonly extensions: readonly ExtensionRow[] }>>
  readonly extensionSession?: (
    request: ExtensionRequest,
  ) => Promise<Result<SessionPayload, { readonly errorCode?: string }>>
}

export type Forward = (request: ExtensionRequest) => Promise<unknown>

/** Every callback rejects with a sentence for the user. */
export interface EditorSurfaceProps {
  readonly session: EditorSession
  readonly displayContext: Readonly<Record<'imageTitle' | 'projectTitle' | 'canvasTitle', string>>
  readonly onClose: () => Promise<void>
  readonly onJob: Forward
  readonly onFormat: Forward
  readonly onExport: Forward
  readonly onFile: Forward
  readonly onBrushLibrary: Forward
  readonly onClipboard: Forward
  readonly onSubmit: (save: Readonly<Record<'requestId' | 'bytes' | 'state' | 'document', unknown>>) => Promise<void>
  readonly onSubmitBatch: (
    save: Readonly<Record<'requestId' | 'outputs' | 'state' | 'document', unknown>>,
  ) => Promise<void>
  readonly onRecover: () => Promise<void>
}
