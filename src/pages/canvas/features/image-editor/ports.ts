// What the page needs of the main process's extensions and of the editor surface.

import type { SessionAction, SessionActions } from '#shared/bridge/extensions.ts'
import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { ExtensionSession } from '#shared/extensions/messages.ts'

export type ExtensionBridge = Partial<Pick<DesktopBridge, 'extensions' | 'extensionSession'>>

/** A request of the editor, without its session. */
export type Relayed<Action extends SessionAction> = {
  readonly [Name in Action]: SessionActions[Name][0] & { readonly action: Name }
}[Action]

type Relay<Action extends SessionAction, Answer> = (request: Relayed<Action>) => Promise<Answer>
type AnswerOf<
  Action extends SessionAction,
  Member extends keyof SessionActions[Action][1],
> = SessionActions[Action][1][Member]

/** Every callback rejects with a sentence for the user, and with the `code` that the editor's frame may know. */
export interface EditorSurfaceProps {
  readonly session: ExtensionSession
  readonly displayContext: Readonly<Record<'imageTitle' | 'projectTitle' | 'canvasTitle', string>>
  readonly onClose: () => Promise<void>
  /** The frame holds changes that are lost with it. */
  readonly onUnsavedChange?: (isUnsaved: boolean) => void
  /** Nothing is answered for the last two. */
  readonly onJob: Relay<'process' | 'cancel-job' | 'revision', AnswerOf<'process', 'job'> | undefined>
  /** Nothing is answered for a cancellation. */
  readonly onFormat: Relay<'format-convert' | 'cancel-format', AnswerOf<'format-convert', 'format'> | undefined>
  readonly onExport: Relay<'export-file', AnswerOf<'export-file', 'exported'>>
  readonly onFile: Relay<'select-file', AnswerOf<'select-file', 'file'>>
  readonly onBrushLibrary: Relay<'brush-library' | 'save-brush-library', AnswerOf<'brush-library', 'brushes'>>
  readonly onClipboard: Relay<'clipboard-read' | 'clipboard-write', AnswerOf<'clipboard-read', 'clipboard'>>
  readonly onSubmit: (save: SessionActions['submit'][0]) => Promise<void>
  readonly onSubmitBatch: (save: SessionActions['submit-batch'][0]) => Promise<void>
  readonly onRecover: () => Promise<void>
}
