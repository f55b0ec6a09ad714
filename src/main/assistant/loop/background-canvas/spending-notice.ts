import { type CanvasScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'

const PAUSE_MS = 10_000

/** Tells of tasks that spend points where nobody looks: now and then while they work, and once after the last step. */
export function createSpendingNotice(isShown: (canvas: CanvasScope) => boolean, tell: () => void) {
  const canvases = new Map<string, CanvasScope>()
  let timer: ReturnType<typeof setTimeout> | undefined

  function tellOfHidden(): void {
    timer = undefined
    const hidden = [...canvases.values()].filter((canvas) => !isShown(canvas))
    canvases.clear()
    if (hidden.length > 0) tell()
  }
  return Object.freeze({
    noteStep(canvas: CanvasScope): void {
      canvases.set(scopeDigest(canvas), canvas)
      timer ??= setTimeout(tellOfHidden, PAUSE_MS).unref()
    },
    dispose: () => clearTimeout(timer),
  })
}
