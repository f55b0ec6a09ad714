import { bottomOf, framesIntersect, rightOf } from '#shared/canvas/layout/frames.ts'
import type { Frame, Size } from '#shared/canvas/types.ts'
import { clamp } from '#shared/kit/values.ts'
import { DOCK_CLEARANCE, PRODUCTION_EDITOR_GAP } from '#pages/canvas/core/focus/attachments.ts'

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

// With a smaller margin than that of a reveal, the widest editor would be too wide to be revealed.
const EDITOR = Object.freeze({ margin: 16, minWidth: 620, maxWidth: 760, gapToMinimap: 12 })

export interface EditorPlacement {
  readonly left: number
  readonly top: number
  readonly width: number
  readonly visibility: 'below' | 'hidden'
  /** How far the panel has slid up over its node. */
  readonly overlap: number
  readonly coversMinimap: boolean
}

/**
 * Centred under the node, and whole for as long as it is shown: at the lower edge it slides up over the node rather
 * than vanish while someone types in it. It steps aside from the minimap where there is room for both.
 */
export function placeEditorBelowNode(
  height: number,
  node: Frame,
  area: Frame,
  minimap?: Frame | null,
): EditorPlacement {
  const { margin, minWidth, maxWidth, gapToMinimap } = EDITOR
  const width = Math.max(1, Math.min(clamp(node.width, minWidth, maxWidth), area.width - 2 * margin))
  const lastLeft = rightOf(area) - margin - width
  const lastTop = Math.max(area.y, bottomOf(area) - margin - DOCK_CLEARANCE - height)
  const centred = clampFrom(node.x + (node.width - width) / 2, area.x + margin, lastLeft)
  const top = Math.min(bottomOf(node) + PRODUCTION_EDITOR_GAP, lastTop)
  const isInView = top >= area.y && node.y < bottomOf(area) && node.x < rightOf(area) && rightOf(node) > area.x
  const meetsMinimap = isInView && minimap && framesIntersect({ x: centred, y: top, width, height }, minimap)
  const aside = meetsMinimap ? rightOf(minimap) + gapToMinimap : centred
  return Object.freeze({
    left: aside <= lastLeft ? aside : centred,
    top,
    width,
    visibility: isInView ? 'below' : 'hidden',
    overlap: Math.max(0, bottomOf(node) - top),
    coversMinimap: aside > lastLeft && Boolean(meetsMinimap),
  })
}
