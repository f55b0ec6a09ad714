import type { CanvasDraft } from '#shared/canvas/types.ts'
import type { Release } from '#shared/kit/disposal.ts'

/** Writes what an editor holds into the scene. Answers false when it cannot now, as during a composition. */
export type EditorFlush = () => boolean | void

export type DraftFlushResult =
  | { readonly status: 'flushed'; readonly draft: CanvasDraft }
  | { readonly status: 'blocked' }

export interface DraftFlushCoordinator {
  /** One flush for each kind of editor ("text", "table", …): a later one takes the place of the earlier. */
  readonly register: (kind: string, flush: EditorFlush) => Release
  /** The draft with all that the editors could write. */
  readonly flush: () => CanvasDraft
  readonly tryFlush: () => DraftFlushResult
}

export function createDraftFlushCoordinator(flushDraft: () => CanvasDraft): DraftFlushCoordinator {
  const flushes = new Map<string, EditorFlush>()
  let flushing = false

  /** An editor that closes as it writes may ask for a flush itself. */
  function flushEditors(): boolean {
    if (flushing) return true
    flushing = true
    try {
      return ![...flushes.values()].map((flush) => flush()).includes(false)
    } finally {
      flushing = false
    }
  }

  return Object.freeze<DraftFlushCoordinator>({
    register(kind, flush) {
      flushes.set(kind, flush)
      return () => {
        if (flushes.get(kind) === flush) flushes.delete(kind)
      }
    },
    flush() {
      flushEditors()
      return flushDraft()
    },
    tryFlush: () => (flushEditors() ? { status: 'flushed', draft: flushDraft() } : { status: 'blocked' }),
  })
}
