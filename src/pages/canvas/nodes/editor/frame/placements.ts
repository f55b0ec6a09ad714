import type { Frame, Point, Size } from '../../../../../shared/canvas/types.ts'
import { clamp, finiteOr } from '../../../../../shared/values.ts'

export type Side = 'above' | 'below'

/** Where the room is too small the lower bound wins. */
export const clampFrom = (value: number, min: number, max: number): number => clamp(value, min, Math.max(min, max))

export const clientArea = (): Size => ({
  width: document.documentElement.clientWidth || innerWidth,
  height: document.documentElement.clientHeight || innerHeight,
})

const POINTER_MENU = { margin: 8, offset: 4, minWidth: 200, maxWidth: 320, baseHeight: 40 }

export interface PointerMenuPlacement extends Size {
  readonly left: number
  readonly top: number
  readonly maxHeight: number
}

export function placePointerMenu(
  boundary: Size & { readonly left: number; readonly top: number },
  anchor: Point,
  measured?: Partial<Size> | null,
  estimatedHeight?: number,
): PointerMenuPlacement {
  const { margin, offset, minWidth, maxWidth, baseHeight } = POINTER_MENU
  const room = (length: number) => Math.max(0, finiteOr(length, 0) - 2 * margin)
  const maxHeight = room(boundary.height)
  const width = Math.min(room(boundary.width), maxWidth, Math.max(minWidth, finiteOr(measured?.width, 0)))
  const estimate = Math.max(baseHeight + 10, finiteOr(estimatedHeight, 0))
  const height = Math.min(finiteOr(measured?.height, 0) || estimate, maxHeight)

  function along(pointer: number, size: number, start: number, length: number): number {
    const end = start + finiteOr(length, 0) - margin
    const wanted = pointer + offset + size <= end ? pointer + offset : pointer - size - offset
    return clampFrom(wanted, start + margin, end - size)
  }
  const left = along(finiteOr(anchor.x, 0), width, finiteOr(boundary.left, 0), boundary.width)
  const top = along(finiteOr(anchor.y, 0), height, finiteOr(boundary.top, 0), boundary.height)
  return Object.freeze({ left, top, width, height, maxHeight })
}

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

export const EDITOR_PLACEMENT = Object.freeze({ gap: 14, margin: 12, minWidth: 620, maxWidth: 760, keptInView: 56 })

export interface EditorPlacement {
  readonly left: number
  readonly top: number
  readonly width: number
  readonly visibility: 'below' | 'hidden'
}

/**
 * Centred under the node. At the lower edge of the area the panel slides up over the node rather than vanish while
 * someone types in it, but it never covers the node's upper strip.
 */
export function placeEditorBelowNode(editorHeight: number, node: Frame, area: Frame): EditorPlacement {
  const { gap, margin, minWidth, maxWidth, keptInView } = EDITOR_PLACEMENT
  const [right, bottom] = [area.x + area.width, area.y + area.height]
  const width = Math.max(1, Math.min(clamp(node.width, minWidth, maxWidth), area.width - 2 * margin))
  const left = clampFrom(node.x + (node.width - width) / 2, area.x + margin, right - margin - width)
  const underNode = node.y + node.height + gap
  const top = clamp(bottom - margin - editorHeight, Math.min(underNode, node.y + keptInView), underNode)
  const isInView = node.x < right && node.x + node.width > area.x && top >= area.y && node.y < bottom
  return Object.freeze({ left, top, width, visibility: isInView ? 'below' : 'hidden' })
}
