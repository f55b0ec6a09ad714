/*
 * Declares the types and the two request channels by which a page handles installed extensions and
 * runs an editing session. The `extensions` channel answers rows. The `extensionSession` channel
 * carries a whole session: `open` or `create` answers one, and every other action names it by
 * `sessionId`. `SessionActions` is the table behind that channel: the request type is computed
 * from it, while the answer type is written by hand.
 */
import type { EditedImageResult } from '#shared/canvas/derived/image-edit.ts'
import type { ImageEditSource } from '#shared/canvas/types.ts'
import type { ClipboardAnswer, ExportReceipt, FormatRequest, ImageExport } from '#shared/extensions/editor/formats.ts'
import type { SelectedFile } from '#shared/extensions/editor/formats.ts'
import type { EditorJobResult, ImageEditorJob, Size } from '#shared/extensions/editor/jobs.ts'
import type { BrushLibrary } from '#shared/extensions/editor/parameters/types.ts'
import type { ExtensionSession, SubmittedArtboard } from '#shared/extensions/messages.ts'
import { request, type Result } from './channel.ts'

// The extensions that are installed, and the one session in which an extension edits a picture of the canvas.

/** A row whose files cannot be verified has only its id, title and description. */
export interface ExtensionRow {
  readonly id: string
  readonly version: string
  readonly title: string
  readonly description: string
  readonly enabled: boolean
  readonly available: boolean
  readonly canRollback: boolean
  readonly builtIn?: boolean
  readonly hostApi?: number
  readonly documentVersion?: number
  readonly contribution?: string
  readonly permissions?: readonly string[]
  readonly entry?: string
}

export interface EditedResult extends EditedImageResult, Size {
  readonly sizeBytes: number
  readonly extensionSource: ImageEditSource
}

export interface ArtboardBatch {
  readonly batchId: string
  readonly outputs: readonly (EditedResult & { readonly artboardId: string; readonly name: string })[]
}

export type ExtensionListRequest =
  | { readonly action: 'list' | 'install' }
  | { readonly action: 'set-enabled'; readonly extensionId: string; readonly enabled: boolean }
  | { readonly action: 'rollback'; readonly extensionId: string }

export interface SavedRecord {
  /** Of a batch. Its result is only planned while it is staged: the files may not exist yet. */
  readonly phase?: 'staged' | 'materialized' | 'committed'
  /**
   * Two shapes or null: check for null first, then for `outputs`, which the batch shape requires.
   */
  readonly result: EditedResult | ArtboardBatch | null
}

/** By action: what goes along beside it, and the member of the answer. All but the first two name their `sessionId`. */
export interface SessionActions {
  readonly open: [{ readonly extensionId: string; readonly nodeId: string }, { readonly session: ExtensionSession }]
  readonly create: [{ readonly extensionId: string; readonly dimensions: Size }, { readonly session: ExtensionSession }]
  readonly submit: [
    {
      readonly requestId: string
      readonly bytes: ArrayBuffer
      readonly state: unknown
      /** Absent, not undefined, for the first host interface. */
      readonly document?: ArrayBuffer
    },
    { readonly result: EditedResult },
  ]
  readonly 'submit-batch': [
    {
      readonly requestId: string
      readonly outputs: readonly SubmittedArtboard[]
      readonly state: unknown
      readonly document: ArrayBuffer
    },
    { readonly batch: ArtboardBatch },
  ]
  readonly inspect: [object, { readonly record: SavedRecord | null }]
  /**
   * A batch too comes back under `result` here, not under `batch` as in the answer to
   * `submit-batch`.
   */
  readonly commit: [object, { readonly result: EditedResult | ArtboardBatch }]
  readonly close: [object, object]
  readonly process: [{ readonly job: ImageEditorJob }, { readonly job: EditorJobResult }]
  readonly 'cancel-job': [{ readonly requestId: string }, object]
  readonly revision: [{ readonly revision: number }, object]
  readonly 'select-file': [{ readonly purpose: 'image' | 'icc' }, { readonly file: SelectedFile }]
  readonly 'format-convert': [
    { readonly requestId: string; readonly value: FormatRequest },
    { readonly format: Readonly<Record<string, unknown>> },
  ]
  readonly 'cancel-format': [{ readonly requestId: string }, object]
  readonly 'export-file': [ImageExport, { readonly exported: ExportReceipt }]
  readonly 'clipboard-read': [object, { readonly clipboard: ClipboardAnswer }]
  readonly 'clipboard-write': [{ readonly bytes: ArrayBuffer }, { readonly clipboard: ClipboardAnswer }]
  readonly 'brush-library': [object, { readonly brushes: BrushLibrary }]
  readonly 'save-brush-library': [{ readonly library: BrushLibrary }, { readonly brushes: BrushLibrary }]
}
export type SessionAction = keyof SessionActions

/**
 * `open` and `create` have no id to send yet, since their answer brings the session; intersecting
 * with `object` adds no member for them. For `commit` the same line adds `sessionId: string`.
 */
type BesideAction<Action extends SessionAction> = SessionActions[Action][0] &
  (Action extends 'open' | 'create' ? object : { readonly sessionId: string })
/**
 * The mapped type makes one object per action name, and the index at the end joins them into a
 * union. `SessionRequest<'cancel-job'>` thus holds `requestId`, `sessionId` and `action:
 * 'cancel-job'`; without an argument it covers all actions, and testing `action` narrows the rest.
 */
export type SessionRequest<Action extends SessionAction = SessionAction> = {
  readonly [Name in Action]: BesideAction<Name> & { readonly action: Name }
}[Action]

/** Every member that some action answers. */
export type SessionAnswer = Result<{ readonly [Member in SessionMember]?: unknown }>
/**
 * Kept by hand beside `SessionActions`: a member that a new action answers has to be added here
 * too, or `SessionAnswer` does not declare it.
 */
type SessionMember =
  | 'session'
  | 'result'
  | 'batch'
  | 'record'
  | 'job'
  | 'file'
  | 'format'
  | 'exported'
  | 'clipboard'
  | 'brushes'

/**
 * These keys are spread with those of the other groups into `BRIDGE_CHANNELS`, where a later group
 * replaces an equal key without an error, so a name must be unique across the groups.
 */
export const EXTENSION_CHANNELS = Object.freeze({
  extensions: request<
    [ExtensionListRequest],
    Result<{ readonly extensions: readonly ExtensionRow[]; readonly canceled?: true }>
  >('desktop:extensions'),
  extensionSession: request<[SessionRequest], SessionAnswer>('desktop:extension-session', { grant: 'rootGrantId' }),
})
