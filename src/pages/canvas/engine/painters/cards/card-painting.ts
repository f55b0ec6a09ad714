import { CARD_CORNER_RADIUS } from '#shared/canvas/constants.ts'
import type { ProductionPhase } from '#shared/canvas/presentation/generation-presentations.ts'
import type { MediaKind, Size } from '#shared/canvas/types.ts'
import { BORDER_TONES, COLORS, FAR_ZOOM, type CardTone } from '../look.ts'
import { fitRunChromeToZoom } from '../run/run-chrome.ts'
import { drawPlaceholderGlyph, drawPlayBadge } from './glyphs.ts'
import { layoutIdentityLabel } from './identity-label.ts'
import { drawPlainBorder, updateMaterialBorder } from './material-border.ts'
import type { NodeDisplayState } from './node-display-state.ts'

const VEIL_ALPHA = { overResult: 0.74, overNothing: 0.5 }

export const cardRadius = ({ width, height }: Size): number => Math.min(CARD_CORNER_RADIUS, width / 2, height / 2)

/** Background, picture and outline; with `blank`, none of them. */
export function paintCard(state: NodeDisplayState, card: Size, tone: CardTone, blank = false): void {
  const { width, height } = card
  const radius = cardRadius(card)
  const signature = blank ? '' : `${width}:${height}`
  state.tone = tone
  state.sprite.fitCard(card, radius)
  updateMaterialBorder(state.border, { width, height, radius, ...BORDER_TONES[tone] })
  if (signature === state.cardSignature) return
  state.cardSignature = signature
  state.background.clear()
  if (!blank) state.background.roundRect(0, 0, width, height, radius).fill(COLORS.card)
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
  const decoration = state.decoration.clear()
  if (!look) return
  if (look.phase === 'running') {
    decoration
      .roundRect(0, 0, width, height, cardRadius(card))
      .fill({ color: COLORS.veil, alpha: VEIL_ALPHA[look.filled ? 'overResult' : 'overNothing'] })
  } else if (!look.filled) {
    drawPlaceholderGlyph(decoration, look.kind, card, look.phase === 'failed' ? COLORS.danger : COLORS.secondaryText)
  } else if (look.kind === 'video') drawPlayBadge(decoration, card)
}

/** Each outline is a draw call of its own, so the far view with its hundreds of cards shows only the selected ones. */
export function fitCardToZoom(state: NodeDisplayState, zoom: number, isCompatibility: boolean): void {
  const { border, cardSignature, tone } = state
  border.visible = cardSignature !== '' && (zoom > FAR_ZOOM || tone === 'selected')
  state.decoration.visible = zoom > FAR_ZOOM || !state.showsIdleGlyph
  if (isCompatibility && border.visible) drawPlainBorder(border, zoom)
  if (state.productionRunChrome) fitRunChromeToZoom(state.productionRunChrome, zoom, isCompatibility)
  layoutIdentityLabel(state.identity, { zoom })
}
