import { type RefObject, useEffect, useEffectEvent } from 'react'
import { listen } from '#pages/ui/listeners.ts'

type ExitCause =
  | { readonly event: 'escape'; readonly popoverOpen: boolean }
  | { readonly event: 'pointerdown'; readonly owned: boolean }

export function resolveEditorExit(cause: ExitCause): 'close-popover' | 'exit' | 'stay' {
  if (cause.event === 'escape') return cause.popoverOpen ? 'close-popover' : 'exit'
  return cause.owned ? 'stay' : 'exit'
}

const OWNER_ATTRIBUTE = 'data-canvas-v3-editor-owner'

/** Spread on an element outside an editor, such as a popup, where a press must leave that node's editor open. */
export const ownedByEditorOf = (nodeId: string) => ({ [OWNER_ATTRIBUTE]: nodeId })

export interface OutsideExit {
  readonly ownerId: string
  readonly surfaceRef: RefObject<HTMLElement | null>
  readonly toolbarRef?: RefObject<HTMLElement | null>
  /** Answers true when editing was left. */
  readonly onExit: () => boolean
}

/** Leaves an editor on a press outside it, before the canvas starts a gesture with that press. */
export function useSurfaceOutsideExit({ ownerId, surfaceRef, toolbarRef, onExit }: OutsideExit): void {
  const exit = useEffectEvent(onExit)
  useEffect(() => {
    let left = false
    const isOwned = (target: Element) =>
      [surfaceRef, toolbarRef].some((ref) => ref?.current?.contains(target)) ||
      target.closest(`[${OWNER_ATTRIBUTE}]`)?.getAttribute(OWNER_ATTRIBUTE) === ownerId

    function pointerdown({ target }: PointerEvent): void {
      if (left || !surfaceRef.current) return
      const owned = target instanceof Element && isOwned(target)
      if (resolveEditorExit({ event: 'pointerdown', owned }) === 'exit') left = exit()
    }
    return listen(window, { pointerdown }, { capture: true })
  }, [ownerId, surfaceRef, toolbarRef])
}
