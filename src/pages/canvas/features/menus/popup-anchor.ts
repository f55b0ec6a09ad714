import { measureMenuBoundary, placeMenuBesideTrigger, type MenuSide, type Rect } from '#pages/ui/menu-placement.ts'

/** The toolbar button that a popup belongs to. */
export interface ToolbarAnchor {
  readonly trigger: HTMLElement | null
  readonly workspaceElement: Element | null
  readonly preferredSide: MenuSide
  readonly onClose: (restoreFocus: boolean) => void
}

/** A popup opens away from what its toolbar stands for. */
export function anchorAt(trigger: HTMLElement, close: () => void): ToolbarAnchor {
  return {
    trigger,
    workspaceElement: trigger.closest('.canvas-v3-workspace') ?? document.documentElement,
    preferredSide: trigger.closest('[data-placement="below"]') ? 'below' : 'above',
    onClose(restoreFocus) {
      close()
      if (restoreFocus) trigger.focus({ preventScroll: true })
    },
  }
}

/**
 * Writes the place to the element itself, as `--canvas-v3-NAME-left` and `-top`, so that placing never renders again.
 * `fitInto` sizes the popup before it is measured. False when there is no room or no trigger any more.
 */
export function placeAtAnchor(
  popup: HTMLElement,
  anchor: ToolbarAnchor,
  name: string,
  fitInto: (boundary: Rect, trigger: DOMRect) => boolean,
): boolean {
  const { workspaceElement, preferredSide } = anchor
  if (!anchor.trigger?.isConnected || !workspaceElement?.isConnected) return false
  const [boundary, trigger] = [measureMenuBoundary(workspaceElement), anchor.trigger.getBoundingClientRect()]
  if (!fitInto(boundary, trigger)) return false
  const menuSize = { width: popup.offsetWidth, height: popup.offsetHeight }
  const placement = placeMenuBesideTrigger({ boundary, trigger, menuSize, preferredSide })
  if (!placement) return false
  popup.style.setProperty(`--canvas-v3-${name}-left`, `${placement.left}px`)
  popup.style.setProperty(`--canvas-v3-${name}-top`, `${placement.top}px`)
  Object.assign(popup.dataset, { positioned: 'true', side: placement.side })
  return true
}
