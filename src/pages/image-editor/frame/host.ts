// What the editor has of the application around it, besides pixel jobs and saving.

import type {
  ClipboardAnswer,
  ConversionName,
  Conversions,
  ExportReceipt,
  FormatRequest,
  ImageExport,
  SelectedFile,
} from '#shared/extensions/editor/formats.ts'
import type { BrushLibrary } from '#shared/extensions/editor/parameters/types.ts'

/** Each rejects with a `code`; `sentenceOf` in `sentences.ts` has the user's words for it. */
export interface EditorHost {
  readonly selectFile: (purpose: 'image' | 'icc') => Promise<SelectedFile>
  /** Its buffers move to the application and are empty afterwards. */
  readonly convert: <Name extends ConversionName>(
    request: FormatRequest<Name>,
    signal?: AbortSignal,
  ) => Promise<Conversions[Name]['result']>
  readonly exportFile: (file: ImageExport) => Promise<ExportReceipt>
  readonly readClipboard: () => Promise<ClipboardAnswer>
  /** A PNG. */
  readonly writeClipboard: (bytes: ArrayBuffer) => Promise<ClipboardAnswer>
  readonly readBrushes: () => Promise<BrushLibrary>
  readonly saveBrushes: (library: BrushLibrary) => Promise<BrushLibrary>
}
