import type { CanvasDraft } from '#shared/canvas/types.ts'
import type { CanvasSaveAnswer } from '#shared/assistant/formats/main-canvas.ts'

export interface SaveContext {
  /** Throws once the page no longer shows the canvas. */
  readonly assertCurrent: () => void
  /** With all that open editors could write. */
  readonly readDraft: () => CanvasDraft
  /** True only when the canvas file holds the draft. */
  readonly save: () => Promise<boolean>
}

/**
 * Saves the canvas while it shows what was asked for. It looks again afterwards: the user, another delivery or a change
 * of canvas may have come in between.
 */
export async function saveWhile(
  { assertCurrent, readDraft, save }: SaveContext,
  isReflected: (draft: CanvasDraft) => boolean,
): Promise<CanvasSaveAnswer['status']> {
  try {
    assertCurrent()
    if (!isReflected(readDraft())) return 'stale'
    const saved = await save()
    assertCurrent()
    if (!isReflected(readDraft())) return 'stale'
    return saved ? 'saved' : 'failed'
  } catch {
    return 'failed'
  }
}
