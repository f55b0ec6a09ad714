/*
 * Paints a text card as faint bars from afar and as one wrapped label up close. The bars follow
 * from the character count and the card's size alone, while the label's text is cut to the lines
 * that fit inside the insets. The label is made at the first detailed paint and then reused,
 * taking the resolution that was last set.
 */
import { Container, type Text } from 'pixi.js'
import {
  projectDocumentPresentation,
  projectTextForLevel,
  projectTextPresentation,
  type TextPresentation,
} from '#shared/canvas/presentation/text-presentations.ts'
import type { Frame, Size } from '#shared/canvas/types.ts'
import { clamp } from '#shared/kit/values.ts'
import { ANCHOR_OF_ALIGN, createLabel, fontOf, restyle, setRasterFactor } from '../fonts.ts'
import { COLORS, createDrawing } from '../look.ts'
import { createSurfaceLayer, type Surface } from './surface-layer.ts'
import { fitWrappedText } from './text-fitting.ts'

/** From the card's edge to its text, on every side. */
export const TEXT_BODY_INSET = 20
/**
 * The pitch runs from the top of one bar to the top of the next, which leaves 14 between bars 5
 * high.
 */
const SKELETON = { pitch: 19, height: 5, charactersPerLine: 54 }

/** The bars that stand for a text from afar: a fixed pattern of its length, so nothing is measured. */
export function skeletonLines(text: TextPresentation, card: Size): (Frame & { readonly alpha: number })[] {
  const { characterCount, empty, textLayout } = text
  const innerWidth = Math.max(24, card.width - 2 * TEXT_BODY_INSET)
  // A card 200 high has room for 8 bars; one 60 high would have room for 1 but is given 2.
  const allowed = clamp(Math.floor((card.height - 32) / SKELETON.pitch), 2, 9)
  // 200 characters ask for 4 bars and 400 for 8; a short text still asks for 3.
  const wanted = empty ? 3 : Math.max(3, Math.ceil(characterCount / SKELETON.charactersPerLine))
  const count = Math.min(allowed, wanted)
  return Array.from({ length: count }, (_, line) => {
    // The remainder varies the lengths without chance, so a repaint gives the same bars. For 200
    // characters in 4 bars, the first takes 0.72 + 36/160 = 0.945 of the width and the last 0.42 +
    // 0 = 0.42, like the short end of a paragraph.
    const share = (line === count - 1 ? 0.42 : 0.72) + ((characterCount + 29 * line) % 41) / 160
    const width = Math.max(18, innerWidth * Math.min(0.96, share))
    return {
      x: TEXT_BODY_INSET + (innerWidth - width) * ANCHOR_OF_ALIGN[textLayout.textAlign],
      y: TEXT_BODY_INSET + SKELETON.pitch * line,
      width,
      height: SKELETON.height,
      alpha: empty ? 0.12 : 0.18 + 0.025 * (line % 3),
    }
  })
}

export function createTextNodeSurface(): Surface<TextPresentation> {
  const overviewLines = createDrawing()
  const detailLayer = new Container<Text>()
  // Null until the first detailed paint, so a card seen only from afar makes no label.
  let bodyText: Text | null = null
  let resolution = 1

  return Object.freeze<Surface<TextPresentation>>({
    root: new Container({ label: 'canvas-v3:text-node-surface', children: [overviewLines, detailLayer] }),
    overview: overviewLines,
    detailLayer,
    paintOverview(presentation, card) {
      overviewLines.clear()
      for (const { x, y, width, height, alpha } of skeletonLines(presentation, card)) {
        // About a pixel high where they show: round ends would only add vertices.
        overviewLines.rect(x, y, width, height).fill({ color: COLORS.text, alpha })
      }
    },
    paintDetail(presentation, card) {
      const { showText, displayText, isPlaceholder } = projectTextForLevel(presentation, card, 'full')
      const { fontSizePx: size, lineHeightPx: lineHeight, textAlign: align } = presentation.textLayout
      const font = fontOf({ size, lineHeight, align, color: isPlaceholder ? COLORS.secondaryText : COLORS.text })
      const innerWidth = Math.max(1, card.width - 2 * TEXT_BODY_INSET)
      // The vertical position is given only here, since the inset does not change; everything that
      // depends on the text or the card is set below on each paint.
      bodyText ??= detailLayer.addChild(createLabel(font, { y: TEXT_BODY_INSET, resolution }))
      restyle(bodyText, font)
      bodyText.visible = showText
      bodyText.alpha = isPlaceholder ? 0.58 : 0.84
      bodyText.anchor.x = ANCHOR_OF_ALIGN[align]
      // Anchor and position must use the same share: on a card 300 wide, an anchor of 0.5 puts the
      // text's centre at 150, and an anchor of 1 puts its right end at 280.
      bodyText.x = TEXT_BODY_INSET + innerWidth * ANCHOR_OF_ALIGN[align]
      bodyText.text = fitWrappedText(displayText, innerWidth, card.height - 2 * TEXT_BODY_INSET, font)
    },
    setResolution(factor) {
      // May come before the label exists; the stored value is then used when it is made.
      resolution = factor
      if (bodyText) setRasterFactor(bodyText, factor)
    },
  })
}

export const createTextSurfaceLayer = () =>
  createSurfaceLayer({
    // The document projection is tried only when the text projection gives null or undefined.
    project: (node) => projectTextPresentation(node) ?? projectDocumentPresentation(node),
    createSurface: createTextNodeSurface,
    unavailableCode: 'CANVAS_V3_TEXT_SURFACE_UNAVAILABLE',
    lowestFactor: 2,
  })
