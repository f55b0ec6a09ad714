import { Text, TextStyle, type TextOptions } from 'pixi.js'
import type { TextAlign } from '#shared/canvas/types.ts'
import { COLORS } from './look.ts'
import type { TextMeasure } from './surfaces/text-fitting.ts'

const FONT_FAMILY =
  '"Microsoft YaHei UI", "Microsoft YaHei", "DengXian", "Segoe UI Variable Text", "Segoe UI", "PingFang SC", "Noto Sans CJK SC", sans-serif'
const MEASURED_WIDTHS_LIMIT = 8192

export interface FontChoice {
  readonly size: number
  readonly lineHeight?: number
  readonly weight?: '400' | '500'
  readonly color?: number
  readonly align?: TextAlign
}

export interface Font extends TextMeasure {
  readonly style: TextStyle
}

/** Texts that share a style object and say the same also share one texture. The choices are few. */
const fonts = new Map<string, Font>()

function measureWith(cssFont: string, size: number): TextMeasure['widthOf'] {
  const context = document.createElement('canvas').getContext('2d')
  const widths = new Map<string, number>()
  if (!context) return (text) => text.length * size
  context.font = cssFont
  return (text) => {
    if (widths.size >= MEASURED_WIDTHS_LIMIT) widths.clear()
    const width = widths.get(text) ?? context.measureText(text).width
    widths.set(text, width)
    return width
  }
}

export function fontOf(choice: FontChoice): Font {
  const { size, lineHeight = Math.ceil(size * 1.5), weight = '400', color = COLORS.text, align = 'left' } = choice
  const fontKey = [size, lineHeight, weight].join('/')
  const key = `${fontKey}/${color}/${align}`
  const font = fonts.get(key) ?? {
    fontKey,
    lineHeight,
    widthOf: measureWith(`${weight} ${size}px ${FONT_FAMILY}`, size),
    style: new TextStyle({
      fontFamily: FONT_FAMILY,
      fontSize: size,
      fontWeight: weight,
      lineHeight,
      fill: color,
      align,
      whiteSpace: 'pre',
    }),
  }
  fonts.set(key, font)
  return font
}

/** Texts are mostly seen smaller than they were rasterised: without mipmaps they crumble. */
export function createLabel(font: Font, options?: Omit<TextOptions, 'style'>): Text {
  return new Text({ style: font.style, resolution: 2, autoGenerateMipmaps: true, roundPixels: true, ...options })
}

/** Assigning even the same style or factor would rebuild the draw list of the whole world. */
export function restyle(label: Text, { style }: Font): void {
  if (label.style !== style) label.style = style
}

/** Answers whether the factor changed. */
export function setRasterFactor(label: Text, factor: number): boolean {
  if (Math.abs(label.resolution - factor) <= 0.0001) return false
  label.resolution = factor
  return true
}

export const ANCHOR_OF_ALIGN: Readonly<Record<TextAlign, number>> = Object.freeze({ left: 0, center: 0.5, right: 1 })
