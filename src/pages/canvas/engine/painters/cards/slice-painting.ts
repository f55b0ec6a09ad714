/*
 * Places a node's container and content, and dresses the node as a slice while it is part of a
 * collapsed stack or on its way in or out. The container follows the visible frame, while the
 * content is offset and scaled within it. Clip, veil and badge are made on first need, kept in
 * `state.slice`, and destroyed once the node is shown unclipped.
 */
import type { Graphics } from 'pixi.js'
import { CARD_CORNER_RADIUS } from '#shared/canvas/constants.ts'
import type { ContentKind, Frame, Size } from '#shared/canvas/types.ts'
import { SLICE_RADIUS } from '../../constants.ts'
import type { PresentedSlice } from '../../ports.ts'
import { sliceStyleOf } from '../groups/stack-layout.ts'
import { cardSize, COLORS, createDrawing, destroyTree } from '../look.ts'
import { drawKindIcon, ICON_WIDTH } from './kind-icons.ts'
import type { NodeDisplayState } from './node-display-state.ts'

/**
 * Keeps the scale above zero, where a transform could no longer be inverted.
 */
const SMALLEST_SCALE = 0.000001
const BADGE_RADIUS = 14
/** The dark seam that keeps neighbouring slices apart. */
const SEAM_WIDTH = 3

export interface SliceParts {
  readonly clipMask: Graphics
  readonly sliceVeil: Graphics
  readonly sliceBadge: Graphics
  signature: string
}

function addSliceParts({ container, contentRoot }: NodeDisplayState): SliceParts {
  const [clipMask, sliceVeil, sliceBadge] = [createDrawing(), createDrawing(), createDrawing()]
  // As siblings of the content root, these parts escape its scale and can be drawn in visible
  // frame units.
  container.addChild(clipMask, sliceVeil, sliceBadge)
  contentRoot.mask = clipMask
  return { clipMask, sliceVeil, sliceBadge, signature: '' }
}

function removeSliceParts(state: NodeDisplayState): void {
  if (!state.slice) return
  const { clipMask, sliceVeil, sliceBadge } = state.slice
  // The mask is detached before it is destroyed, so the content root never refers to a dead
  // drawing.
  state.contentRoot.mask = null
  state.slice = null
  for (const part of [clipMask, sliceVeil, sliceBadge]) destroyTree(part)
}

function paintSliceParts(parts: SliceParts, size: Size, slice: PresentedSlice, kind: ContentKind | null): void {
  const { width, height } = size
  const radius = Math.min(slice.transitioning ? CARD_CORNER_RADIUS : SLICE_RADIUS, width / 2, height / 2)
  const resting = slice.role === 'slice' && slice.targetCollapsed && !slice.transitioning
  // Holds what the drawing depends on, so a slice that merely moves is not redrawn. A new set of
  // parts has an empty signature and is therefore painted.
  const signature = [width, height, radius, resting, kind].join(':')
  if (signature === parts.signature) return
  parts.signature = signature
  parts.clipMask.clear().roundRect(0, 0, width, height, radius).fill(0xffffff)
  parts.sliceVeil.clear()
  drawKindIcon(parts.sliceBadge, resting ? kind : null)
  if (!resting) return
  const [badgeX, badgeY] = [width / 2, height - BADGE_RADIUS - 10]
  // Narrow slices shrink the badge: a width of 20 leaves 14 between the seams, hence a scale of
  // 0.5.
  const badgeScale = Math.min(1, (width - 2 * SEAM_WIDTH) / (2 * BADGE_RADIUS))
  parts.sliceVeil
    .roundRect(0, 0, width, height, radius)
    .fill({ color: COLORS.veil, alpha: sliceStyleOf(kind).veilAlpha })
    .stroke({ color: COLORS.ground, width: SEAM_WIDTH })
  if (kind) parts.sliceVeil.circle(badgeX, badgeY, BADGE_RADIUS * badgeScale).fill({ color: COLORS.veil, alpha: 0.6 })
  parts.sliceBadge.scale.set(badgeScale * 0.9)
  // The icon starts at x 0, so it moves left by half its scaled width, 7.2 at full badge size; its
  // y is centred already.
  parts.sliceBadge.position.set(badgeX - (ICON_WIDTH / 2) * badgeScale * 0.9, badgeY)
}

/** Places a node's own tree, scaled and clipped while it is a member of a collapsed stack. */
export function applyPresentedSlice(
  state: NodeDisplayState,
  frame: Frame,
  slice: PresentedSlice | null,
  kind: ContentKind | null,
): void {
  // Without a slice both frames equal the node's own, which resets offset and scale left from an
  // earlier one.
  const { visibleFrame = frame, contentFrame = frame } = slice ?? {}
  const scaleOf = (side: keyof Size) => Math.max(SMALLEST_SCALE, contentFrame[side] / Math.max(1, frame[side]))
  const clipped = slice !== null && (slice.role === 'slice' || slice.transitioning)
  state.container.position.set(visibleFrame.x, visibleFrame.y)
  // Offsets are relative to the container: content at x 40 behind a visible frame at 100 sits at
  // -60.
  state.contentRoot.position.set(contentFrame.x - visibleFrame.x, contentFrame.y - visibleFrame.y)
  state.contentRoot.scale.set(scaleOf('width'), scaleOf('height'))
  // The title line lies above the card's top edge, outside the clip.
  state.identity.root.visible = !clipped
  if (clipped) paintSliceParts((state.slice ??= addSliceParts(state)), cardSize(visibleFrame), slice, kind)
  else removeSliceParts(state)
}
