import { CARD_CORNER_RADIUS } from '#shared/canvas/constants.ts'
import type { ProductionPhase } from '#shared/canvas/presentation/generation-presentations.ts'
import type { MediaKind, Size } from '#shared/canvas/types.ts'
import { BORDER_TONES, cardOutline, COLORS, createDrawing, FAR_ZOOM, type CardTone } from '../look.ts'
import { fitRunChromeToZoom } from '../run/run-chrome.ts'
import { drawPlaceholderGlyph, drawPlayBadge } from './glyphs.ts'
import { layoutIdentityLabel } from './identity-label.ts'
import { createMaterialBorder, drawPlainBorder, updateMaterialBorder } from './material-border.ts'
import { addBelow, type NodeDisplayState } from './node-display-state.ts'

const VEIL_ALPHA = { overResult: 0.74, overNothing: 0.5 }

export const cardRadius = ({ width, height }: Size): number => Math.min(CARD_CORNER_RADIUS, width / 2, height / 2)

/** Background and picture; with `blank`, none of them, and no outline either. */
export function paintCard(state: NodeDisplayState, card: Size, tone: CardTone, blank = false): void {
  const { width, height } = card
  const { isCoarse } = state
  const shape = { width, height, radius: cardRadius(card), isCoarse }
  const signature = blank ? '' : `${width}:${height}:${isCoarse}`
  state.tone = tone
  state.outline = { ...shape, ...BORDER_TONES[tone] }
  state.sprite.fitCard(shape)
  if (signature === state.cardSignature) return
  state.cardSignature = signature
  state.background.clear()
  if (!blank) cardOutline(state.background, shape).fill(COLORS.card)
}

/** Once a card has its fine shape it keeps it, so that zooming out again draws nothing anew. */
function refineCard(state: NodeDisplayState): void {
  state.isCoarse = false
  paintCard(state, state.outline, state.tone, state.cardSignature === '')
}

export interface MediaCardLook {
  readonly kind: MediaKind
  readonly phase: ProductionPhase
  /** A picture, a waveform or a transcript fills the card. */
  readonly filled: boolean
}

/** What lies over a medium: the veil of a run, the glyph of an empty card, or the mark of a video. */
export function paintDecoration(state: NodeDisplayState, card: Size, look: MediaCardLook | null): void {
  const { width, height } = card
  const signature = look ? [width, height, look.kind, look.phase, look.filled].join(':') : ''
  if (signature === state.decorationSignature) return
  state.decorationSignature = signature
  state.showsIdleGlyph = look?.filled === false && look.phase !== 'running' && look.phase !== 'failed'
  state.decoration?.clear()
  if (!look || (look.phase !== 'running' && look.filled && look.kind !== 'video')) return
  const { productionRunChrome, border, identity } = state
  const decoration = (state.decoration ??= addBelow(
    state,
    productionRunChrome?.root ?? border ?? identity.root,
    createDrawing(),
  ))
  if (look.phase === 'running') {
    decoration
      .roundRect(0, 0, width, height, cardRadius(card))
      .fill({ color: COLORS.veil, alpha: VEIL_ALPHA[look.filled ? 'overResult' : 'overNothing'] })
  } else if (!look.filled) {
    drawPlaceholderGlyph(decoration, look.kind, card, look.phase === 'failed' ? COLORS.danger : COLORS.secondaryText)
  } else drawPlayBadge(decoration, card)
}

/** Each outline is a draw call of its own, so the far view with its hundreds of cards shows only the selected ones. */
export function fitCardToZoom(state: NodeDisplayState, zoom: number, isCompatibility: boolean): void {
  if (state.isCoarse && zoom > FAR_ZOOM) refineCard(state)
  const { cardSignature, tone, outline, identity } = state
  const isOutlined = cardSignature !== '' && (zoom > FAR_ZOOM || tone === 'selected')
  if (isOutlined) {
    const border = (state.border ??= addBelow(state, identity.root, createMaterialBorder()))
    updateMaterialBorder(border, outline)
    if (isCompatibility) drawPlainBorder(border, zoom)
  }
  if (state.border) state.border.visible = isOutlined
  if (state.decoration) state.decoration.visible = zoom > FAR_ZOOM || !state.showsIdleGlyph
  if (state.productionRunChrome) fitRunChromeToZoom(state.productionRunChrome, zoom, isCompatibility)
  layoutIdentityLabel(identity, { zoom })
}
