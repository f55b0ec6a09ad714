import type { Frame, Size } from '../../../../../shared/canvas/types.ts'
import { clamp } from '../../../../../shared/values.ts'
import { PRODUCTION_EDITOR_GAP } from '../../../workspace/focus/attachments.ts'

export type Side = 'above' | 'below'

/** Where the room is too small the lower bound wins. */
export const clampFrom = (value: number, min: number, max: number): number => clamp(value, min, Math.max(min, max))

export const clientArea = (): Size => ({
  width: document.documentElement.clientWidth || innerWidth,
  height: document.documentElement.clientHeight || innerHeight,
})

export interface PreviewPlacement {
  /** The preview's horizontal centre. */
  readonly left: number
  readonly top: number
  readonly placement: Side
}

export type AnchorBox = Pick<DOMRect, 'top' | 'bottom' | 'left' | 'width'>

export function placeAnchoredPreview(
  anchor: AnchorBox,
  preview: Size,
  viewport: Size,
  { safeMargin = 12, anchorGap = 8 } = {},
): PreviewPlacement {
  const tops = { above: anchor.top - preview.height - anchorGap, below: anchor.bottom + anchorGap }
  const fitsBelow = tops.below + preview.height <= viewport.height - safeMargin
  const roomier = anchor.top >= viewport.height - anchor.bottom ? 'above' : 'below'
  const placement = tops.above >= safeMargin ? 'above' : fitsBelow ? 'below' : roomier
  const halfWidth = preview.width / 2 + safeMargin
  return Object.freeze({
    left: clampFrom(anchor.left + anchor.width / 2, halfWidth, viewport.width - halfWidth),
    top: clampFrom(tops[placement], safeMargin, viewport.height - preview.height - safeMargin),
    placement,
  })
}

export const EDITOR_PLACEMENT = Object.freeze({
  gap: PRODUCTION_EDITOR_GAP,
  margin: 12,
  minWidth: 620,
  maxWidth: 760,
  keptInView: 56,
})

export interface EditorPlacement {
  readonly left: number
  readonly top: number
  readonly width: number
  readonly visibility: 'below' | 'hidden'
}

/**
 * Centred under the node. At the lower edge of the area the panel slides up over the node rather than vanish while
 * someone types in it, but it never covers the node's upper strip. It steps aside from the dock in the lower left
 * corner, or stays above it where the area is too narrow for both; `dockParts` run from the lowest up.
 */
export function placeEditorBelowNode(
  editorHeight: number,
  node: Frame,
  area: Frame,
  dockParts: readonly Frame[] = [],
): EditorPlacement {
  const { gap, margin, minWidth, maxWidth, keptInView } = EDITOR_PLACEMENT
  const [right, bottom] = [area.x + area.width, area.y + area.height]
  const width = Math.max(1, Math.min(clamp(node.width, minWidth, maxWidth), area.width - 2 * margin))
  const underNode = node.y + node.height + gap
  const topAbove = (edge: number) =>
    clamp(edge - margin - editorHeight, Math.min(underNode, node.y + keptInView), underNode)
  let left = clampFrom(node.x + (node.width - width) / 2, area.x + margin, right - margin - width)
  let top = topAbove(bottom)
  for (const dock of dockParts) {
    if (top + editorHeight + margin <= dock.y) continue
    const besideDock = dock.x + dock.width + margin
    if (besideDock + width + margin <= right) left = Math.max(left, besideDock)
    else if (left < besideDock) top = topAbove(dock.y)
  }
  const isInView = node.x < right && node.x + node.width > area.x && top >= area.y && node.y < bottom
  return Object.freeze({ left, top, width, visibility: isInView ? 'below' : 'hidden' })
}
