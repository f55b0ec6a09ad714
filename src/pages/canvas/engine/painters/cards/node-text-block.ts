/*
 * Keeps one text label inside a parent container and refits its wording to the card at each paint.
 * The label is created once and lives as long as its parent keeps it.
 */
import type { Container, Text } from 'pixi.js'
import { cutText } from '#shared/canvas/draft/fields.ts'
import type { Size } from '#shared/canvas/types.ts'
import { createLabel, fontOf } from '../fonts.ts'
import { fitWrappedText } from '../surfaces/text-fitting.ts'

const LONGEST_TEXT = 700
const INSET = { x: 16, y: 14 }

/** A plain text within a card: a transcript, or why a node cannot be shown. */
export interface NodeTextBlock {
  readonly label: Text
  readonly paint: (text: string, card: Size, dimmed: boolean) => void
}

export function createNodeTextBlock(parent: Container): NodeTextBlock {
  const font = fontOf({ size: 14, lineHeight: 22 })
  const label = parent.addChild(createLabel(font, INSET))
  return Object.freeze<NodeTextBlock>({
    label,
    paint(text, { width, height }, dimmed) {
      // The cap bounds the work of fitting; one character is given up for the ellipsis.
      const shown = text.length > LONGEST_TEXT ? `${cutText(text, LONGEST_TEXT - 1)}…` : text
      label.visible = text !== ''
      label.alpha = dimmed ? 0.45 : 1
      // The inset counts on both sides: a card 200 wide leaves 168.
      label.text = fitWrappedText(shown, width - 2 * INSET.x, height - 2 * INSET.y, font)
    },
  })
}
