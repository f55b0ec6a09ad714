import { TOOLBAR } from '../../engine/constants.ts'
import { isHiddenElement } from '#pages/ui/shell-panels.ts'

/** The room in pixels that a node's toolbar needs above it and its editor below it, and the wider of the two. */
export interface FocusAttachments {
  readonly top: number
  readonly bottom: number
  readonly minWidth: number
}

export const PRODUCTION_EDITOR_GAP = 16
/** What an editor leaves free at the lower edge, beyond its margin, for the bar of the view controls. */
export const DOCK_CLEARANCE = 46
export const DEFAULT_ATTACHMENTS: FocusAttachments = Object.freeze({
  top: TOOLBAR.height + TOOLBAR.gap,
  bottom: 0,
  minWidth: 0,
})

export const roomForEditor = (height: number): number => PRODUCTION_EDITOR_GAP + height + DOCK_CLEARANCE

const TOOLBARS = '.canvas-v3-node-toolbar[data-canvas-v3-focus-node][data-positioned="true"]'
const EDITORS_BELOW =
  '.canvas-v3-production-editor-layer[data-canvas-v3-placement="below"]' +
  ':not([data-canvas-v3-production-expanded="true"]):not([inert]):not([aria-hidden="true"])'

export function measureFocusOverlayInsets(root: Element | null | undefined, nodeId: string): FocusAttachments {
  if (!root) return DEFAULT_ATTACHMENTS
  const shownFor = (selector: string, attribute: string) =>
    [...root.querySelectorAll<HTMLElement>(selector)].filter(
      (element) => element.getAttribute(attribute) === nodeId && !isHiddenElement(element),
    )
  const toolbars = shownFor(TOOLBARS, 'data-canvas-v3-focus-node').map((toolbar) => toolbar.getBoundingClientRect())
  const editors = shownFor(EDITORS_BELOW, 'data-canvas-v3-production-editor')
    .flatMap((layer) => layer.querySelector('section.canvas-v3-production-editor')?.getBoundingClientRect() ?? [])
    .filter(({ width, height }) => width > 0 && height > 0)
  return Object.freeze({
    top: Math.max(DEFAULT_ATTACHMENTS.top, ...toolbars.map(({ height }) => height + TOOLBAR.gap)),
    bottom: Math.max(0, ...editors.map(({ height }) => roomForEditor(height))),
    minWidth: Math.max(0, ...[...toolbars, ...editors].map(({ width }) => width)),
  })
}
