/*
 * Validates the stored layout of a text node and turns it into pixel sizes for display. A layout
 * is accepted whole or not at all: one bad field makes normalizeTextLayout give undefined, and
 * readTextLayout then falls back to the shared frozen default. presentTextLayout expects a layout
 * that has passed this check, because it looks up its sizes without a fallback.
 */
import { asRecord, isRecord, withoutAbsent } from '#shared/kit/values.ts'
import type { TextFontSize, TextLayout, TextLayoutFields, TextLineSpacing } from '../types.ts'
import { choice, hasOnlyKeys, readRecoverable } from './fields.ts'

export const TEXT_FONT_SIZES = ['small', 'medium', 'large', 'extra-large'] as const
export const TEXT_LINE_SPACINGS = ['compact', 'normal', 'relaxed'] as const
export const TEXT_ALIGNS = ['left', 'center', 'right'] as const

export const DEFAULT_TEXT_LAYOUT: TextLayout = Object.freeze({
  fontSize: 'medium',
  lineSpacing: 'normal',
  textAlign: 'left',
  version: 1,
})

const FONT_PIXELS: Readonly<Record<TextFontSize, number>> = { small: 14, medium: 16, large: 20, 'extra-large': 26 }
const LINE_FACTORS: Readonly<Record<TextLineSpacing, number>> = { compact: 1.35, normal: 1.625, relaxed: 2 }

export interface PresentedTextLayout extends Omit<TextLayout, 'version'> {
  readonly fontSizePx: number
  readonly lineHeightPx: number
}

export function normalizeTextLayout(value: unknown): TextLayout | undefined {
  // The default's keys double as the list of permitted ones, so a new field must be added there
  // too, or layouts that carry it are rejected.
  if (!isRecord(value) || value.version !== 1 || !hasOnlyKeys(value, Object.keys(DEFAULT_TEXT_LAYOUT))) return undefined
  const fontSize = choice(value.fontSize, TEXT_FONT_SIZES)
  const lineSpacing = choice(value.lineSpacing, TEXT_LINE_SPACINGS)
  const textAlign = choice(value.textAlign, TEXT_ALIGNS)
  return fontSize && lineSpacing && textAlign ? { fontSize, lineSpacing, textAlign, version: 1 } : undefined
}

export function normalizeTextLayoutFields(data: unknown): TextLayoutFields {
  const { textLayout, textLayoutRecovery } = asRecord(data)
  const { value, recovery } = readRecoverable(textLayout, textLayoutRecovery, normalizeTextLayout)
  return withoutAbsent({ textLayout: value, textLayoutRecovery: recovery })
}

/** The layout in force for a text node's content. */
export function readTextLayout(content: unknown): TextLayout {
  return normalizeTextLayout(asRecord(content).textLayout) ?? DEFAULT_TEXT_LAYOUT
}

export function presentTextLayout({ fontSize, lineSpacing, textAlign }: TextLayout): PresentedTextLayout {
  const fontSizePx = FONT_PIXELS[fontSize]
  // Rounded to whole pixels: small and compact give 14 * 1.35 = 18.9, so 19; medium and normal
  // give exactly 26.
  const lineHeightPx = Math.round(fontSizePx * LINE_FACTORS[lineSpacing])
  return Object.freeze({ fontSize, fontSizePx, lineHeightPx, lineSpacing, textAlign })
}
