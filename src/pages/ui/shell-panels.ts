// The panels of the application's shell. They lie beside the canvas or over it.

const PANELS = '.sidebar, .agent-chat-panel, .artifact-panel, .inspector'
/**
 * Panels are matched against this, so a class on an ancestor closes them as well as one of their
 * own.
 */
const CLOSED =
  '.sidebar-collapsed .sidebar, .tray-hidden, .collapsed, .inspector-collapsed :is(.artifact-panel, .inspector)'

export const shellOf = (element: Element): Element => element.closest('.app-shell') ?? element

/**
 * Where `checkVisibility` is missing the optional call gives undefined, which is not `false`, so
 * only the `hidden` attribute counts there.
 */
export const isHiddenElement = (element: HTMLElement): boolean =>
  element.closest('[hidden]') !== null || element.checkVisibility?.({ visibilityProperty: true }) === false

/** Closed ones too. */
export const shellPanelsAround = (element: Element): HTMLElement[] => [
  ...shellOf(element).querySelectorAll<HTMLElement>(PANELS),
]

export function collectShellOverlayElements(element: Element | null | undefined): HTMLElement[] {
  if (!element) return []
  return shellPanelsAround(element).filter((panel) => !panel.matches(CLOSED) && !isHiddenElement(panel))
}
