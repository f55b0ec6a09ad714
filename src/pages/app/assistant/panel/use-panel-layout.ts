/*
 * Reads and changes the stored layout of the panel, and provides the geometry and the pointer
 * handling of a floating one. Changes are merged into the settings and normalized on the way.
 * Bounds are fitted to the shell and written straight to the element's style, so moving a panel
 * needs neither a render nor a settings update.
 */
import { type PointerEvent, type RefObject, useCallback } from 'react'
import { type AgentChatLayout, type FloatingBounds, normalizeAgentChatLayout } from '#shared/settings/chat-layout.ts'
import { clamp } from '#shared/kit/values.ts'
import { useStore } from '#pages/ui/use-store.ts'
import { useSurface } from './surface.ts'

export interface PanelLayout {
  readonly isFloating: boolean
  readonly isExpanded: boolean
  readonly isListCollapsed: boolean
  readonly stored: AgentChatLayout
  readonly change: (change: Partial<AgentChatLayout>) => void
}

export function usePanelLayout(): PanelLayout {
  const { settings } = useSurface()
  const stored = useStore(settings).agentChatLayout
  // Merges into the layout that the updater receives, not into the one of this render, so a
  // callback from an earlier render does not bring back old values.
  const change = useCallback(
    (next: Partial<AgentChatLayout>) =>
      void settings.update(({ agentChatLayout }) => ({
        agentChatLayout: normalizeAgentChatLayout({ ...agentChatLayout, ...next }),
      })),
    [settings],
  )
  return {
    isFloating: stored.panelPlacement === 'floating',
    isExpanded: stored.sizeMode === 'expanded',
    isListCollapsed: stored.listCollapsed,
    stored,
    change,
  }
}

const MARGIN = 8
const SMALLEST = 360

/** Where a floating panel first appears: at the right, under the canvas's toolbar. */
function firstBounds(shell: Element): FloatingBounds {
  const { clientHeight, clientWidth } = shell
  // A shell of 1200 by 900 gives a height of 680 (760 is cut), x = 1200 - 440 - 24 = 736 and y =
  // 900 - 680 - 24 = 196.
  const height = clamp(clientHeight - 140, SMALLEST, 680)
  return { x: clientWidth - 440 - 24, y: clientHeight - height - 24, width: 440, height }
}

/** The bounds as far as they fit into the window as it is now. */
export function boundsInside(shell: Element, stored: FloatingBounds | null): FloatingBounds {
  const { x, y, width, height } = stored ?? firstBounds(shell)
  // The size comes first, because the limit of the position depends on it. In a shell 1000 wide, a
  // stored x of 900 with a width of 440 becomes 1000 - 440 - 8 = 552. The stored bounds stay
  // untouched, so a larger window can show them in full again.
  const fitting = {
    width: Math.min(width, shell.clientWidth - 2 * MARGIN),
    height: Math.min(height, shell.clientHeight - 2 * MARGIN),
  }
  return {
    ...fitting,
    x: clamp(x, MARGIN, shell.clientWidth - fitting.width - MARGIN),
    y: clamp(y, MARGIN, shell.clientHeight - fitting.height - MARGIN),
  }
}

export function applyBounds(panel: HTMLElement, { x, y, width, height }: FloatingBounds): void {
  Object.assign(panel.style, { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` })
}

/** Follows the pointer until it is released. The element moves at once; `onEnd` hears of the last place. */
export function followPointer(
  event: PointerEvent,
  onMove: (deltaX: number, deltaY: number) => void,
  onEnd: () => void,
): void {
  // Read right away, since React clears `currentTarget` once the handler has returned. Deltas
  // count from this starting point, not from the previous move.
  const { clientX, clientY, currentTarget, pointerId } = event
  const target = currentTarget as HTMLElement
  // With the capture, moves keep arriving when the pointer leaves the element.
  target.setPointerCapture(pointerId)
  const move = (next: globalThis.PointerEvent) => onMove(next.clientX - clientX, next.clientY - clientY)
  // Losing the capture covers a release as well as a canceled pointer, so one listener ends both.
  // It removes itself, and `onEnd` runs once.
  function end(): void {
    target.removeEventListener('pointermove', move)
    target.removeEventListener('lostpointercapture', end)
    onEnd()
  }
  target.addEventListener('pointermove', move)
  target.addEventListener('lostpointercapture', end)
}

/**
 * Needs a mounted panel, so it belongs in handlers and effects, not in rendering.
 */
export const shellOfPanel = (panel: RefObject<HTMLElement | null>): Element => panel.current!.parentElement!
