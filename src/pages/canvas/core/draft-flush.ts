import type { CanvasDraft } from '#shared/canvas/types.ts'
import type { Release } from '#shared/kit/disposal.ts'

/** Writes what an editor holds into the scene. Answers false when it cannot now, as during a composition. */
export type EditorFlush = () => boolean | void

export type DraftFlushResult =
  | { readonly status: 'flushed'; readonly draft: CanvasDraft }
  | { readonly status: 'blocked' }

export interface OpenEditorsWrite {
  readonly draft: CanvasDraft
  /** The kinds of the editors whose text is not in the draft: one is composing, or its text is not confirmed yet. */
  readonly leftOut: readonly string[]
}

export interface DraftFlushCoordinator {
  /**
   * One editor of each kind ("text", "table", …): a later one takes the place of the earlier. `flush` may close it;
   * `write` must leave it open with its caret, and is the same where it is not given.
   */
  readonly register: (kind: string, flush: EditorFlush, write?: EditorFlush) => Release
  /** The draft with all that the editors could write. */
  readonly flush: () => CanvasDraft
  readonly tryFlush: () => DraftFlushResult
  /** The same for whoever works beside the user (a save, the assistant): nobody is taken out of an editor. */
  readonly writeAndStay: () => OpenEditorsWrite
  /** Every editor tells when it holds something that the scene does not. */
  readonly noteTyping: () => void
}

interface RegisteredEditor {
  readonly flush: EditorFlush
  readonly write: EditorFlush
}

export function createDraftFlushCoordinator(
  flushDraft: () => CanvasDraft,
  noteTyping: () => void = () => {},
): DraftFlushCoordinator {
  const editors = new Map<string, RegisteredEditor>()
  let flushing = false

  /** Answers the kinds that could not write. An editor that closes as it writes may ask for a flush itself. */
  function askEditors(way: keyof RegisteredEditor): readonly string[] {
    if (flushing) return []
    flushing = true
    try {
      return [...editors].flatMap(([kind, editor]) => (editor[way]() === false ? [kind] : []))
    } finally {
      flushing = false
    }
  }

  return Object.freeze<DraftFlushCoordinator>({
    register(kind, flush, write = flush) {
      const editor = { flush, write }
      editors.set(kind, editor)
      return () => {
        if (editors.get(kind) === editor) editors.delete(kind)
      }
    },
    flush() {
      askEditors('flush')
      return flushDraft()
    },
    tryFlush: () =>
      askEditors('flush').length > 0 ? { status: 'blocked' } : { status: 'flushed', draft: flushDraft() },
    writeAndStay() {
      const leftOut = askEditors('write')
      return { draft: flushDraft(), leftOut }
    },
    noteTyping,
  })
}
