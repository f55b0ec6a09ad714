import type { HostPage } from '#desktop/host.ts'
import type { ClipboardAnswer, ExportReceipt, SelectedFile } from '#shared/extensions/editor/formats.ts'
import type { EditorJobResult } from '#shared/extensions/editor/jobs.ts'
import type { BrushLibrary } from '#shared/extensions/editor/parameters/types.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'

// What an editing session hands on to the services of the image editor.

/** Asked before and after every slow step. It never waits, and throws once the session may no longer edit. */
export type Authorize = () => true

/** A whole request of the page, not yet checked beyond its members. Byte arrays in it are `ArrayBuffer`s. */
export type ServiceRequest = UnknownRecord

export interface EditorJobOwner {
  readonly sessionId: string
  readonly extensionId: string
  readonly extensionDigest: string
  readonly hostApi: number
}

export interface DialogOwner {
  readonly id: string
  /** Dialogs belong to its window. */
  readonly sender: HostPage
}

type Perform<Answer, Owner = Pick<DialogOwner, 'id'>> = (
  owner: Owner,
  request: ServiceRequest,
  authorize: Authorize,
) => Promise<Answer>

export interface EditorServices {
  readonly editorJobs: {
    readonly open: (owner: EditorJobOwner) => void
    readonly run: (owner: EditorJobOwner, job: unknown, authorize: Authorize) => Promise<EditorJobResult>
    readonly cancel: (sessionId: string, requestId: string) => void
    readonly invalidate: (sessionId: string, revision: number) => void
    readonly close: (sessionId: string) => void
  }
  readonly editorFormats: {
    /** Undefined for a cancellation. */
    readonly perform: Perform<unknown>
    readonly close: (sessionId: string) => void
  }
  readonly editorFiles: {
    readonly select: (owner: DialogOwner, purpose: unknown, authorize: Authorize) => Promise<SelectedFile>
  }
  readonly editorExports: { readonly perform: Perform<ExportReceipt, DialogOwner> }
  readonly editorClipboard: { readonly perform: Perform<ClipboardAnswer> }
  readonly editorBrushes: {
    readonly perform: (request: ServiceRequest, authorize: Authorize) => Promise<BrushLibrary>
  }
  readonly editorFonts: () => Promise<readonly string[]>
}
