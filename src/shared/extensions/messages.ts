// What passes between an extension's frame and the page around it, on one message port. The page checks each message of
// the frame; the frame can reach nothing else.

import type { ImageExport, FormatRequest, SelectedFile, ExportReceipt, ClipboardAnswer } from './editor/formats.ts'
import type { Box, EditorJobResult, ImageEditorJob } from './editor/jobs.ts'
import type { BrushLibrary } from './editor/parameters/types.ts'

export const CONNECT_MESSAGE = 'tessary-extension-connect'

export interface SubmittedArtboard {
  readonly artboardId: string
  readonly name: string
  readonly bytes: ArrayBuffer
}

/** What an extension begins with. It holds no path. */
export interface ExtensionInput {
  readonly image: { readonly bytes: ArrayBuffer; readonly mimeType: string }
  /** Of a blank design. */
  readonly bounds: Box | null
  /** What an earlier edit has left, to go on with. */
  readonly state: unknown
  readonly document: ArrayBuffer | null
  // The image editor's alone:
  readonly fonts?: readonly string[]
  readonly hasSource?: boolean
  /** A batch whose saving was broken off: the editor draws and submits the same artboards, and nothing is edited. */
  readonly resume?: {
    readonly requestId: string
    readonly artboards: readonly { readonly artboardId: string; readonly name: string }[]
  } | null
}

/** The answer to opening a session. */
export interface ExtensionSession {
  readonly sessionId: string
  readonly hostApi: number
  readonly title: string
  readonly entryUrl: string
  readonly expiresAt: number
  /** A finished result waits to be put on the canvas; nothing new can be edited. */
  readonly recover: boolean
  readonly input: ExtensionInput
}

interface Asked {
  readonly requestId: string
}

export type FrameMessage =
  | { readonly type: 'ready'; readonly hostApi: number }
  | { readonly type: 'dirty' | 'close' }
  | (Asked & {
      readonly type: 'submit'
      readonly bytes: ArrayBuffer
      readonly state: unknown
      readonly document?: ArrayBuffer
    })
  | (Asked & {
      readonly type: 'submit-batch'
      readonly outputs: readonly SubmittedArtboard[]
      readonly state: unknown
      readonly document: ArrayBuffer
    })
  | { readonly type: 'process'; readonly job: ImageEditorJob }
  | (Asked & { readonly type: 'cancel-job' | 'cancel-format' | 'clipboard-read' | 'brush-library' })
  | { readonly type: 'revision'; readonly revision: number }
  | (Asked & { readonly type: 'select-file'; readonly purpose: 'image' | 'icc' })
  | (Asked & { readonly type: 'format-convert'; readonly value: FormatRequest })
  | (Asked & { readonly type: 'export-file'; readonly value: ImageExport })
  | (Asked & { readonly type: 'clipboard-write'; readonly bytes: ArrayBuffer })
  | (Asked & { readonly type: 'save-brush-library'; readonly library: BrushLibrary })

interface Refused extends Asked {
  readonly code: string
}

export type HostMessage =
  | ({ readonly type: 'input' } & ExtensionInput)
  | (Asked & { readonly type: 'result'; readonly status: 'saved' })
  | (Asked & { readonly type: 'error'; readonly message: string })
  | ({ readonly type: 'job-result' } & EditorJobResult)
  | (Asked & { readonly type: 'job-canceled' })
  | (Refused & { readonly type: 'job-error' | 'format-error' | 'clipboard-error' | 'brush-library-error' })
  | (Asked & { readonly type: 'file-result'; readonly file: SelectedFile })
  | (Asked & { readonly type: 'file-error'; readonly code?: string; readonly message?: string })
  | (Asked & { readonly type: 'format-result'; readonly result: unknown })
  | (Asked & { readonly type: 'export-result'; readonly result: ExportReceipt })
  | (Asked & { readonly type: 'clipboard-result'; readonly result: ClipboardAnswer })
  | (Asked & { readonly type: 'brush-library-result'; readonly library: BrushLibrary })
