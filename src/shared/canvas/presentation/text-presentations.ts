/*
 * Projects text and document nodes into one frozen shape with a bounded preview, a shorter summary
 * and a title, then picks which of these to draw for a given frame and level of detail. The
 * projectors return null for other node kinds. The last step works on the finished presentation
 * alone and does not read the node again.
 */
import { asText, trimmedText } from '#shared/kit/values.ts'
import { DEFAULT_TEXT_PLACEHOLDER, NODE_DEFINITION_IDS } from '../constants.ts'
import { cutText } from '../draft/fields.ts'
import {
  DEFAULT_TEXT_LAYOUT,
  presentTextLayout,
  readTextLayout,
  type PresentedTextLayout,
} from '../draft/text-layout.ts'
import { resolveNodeKind } from '../nodes/node-types.ts'
import type { RuntimeNode } from '../scene/types.ts'
import type { Size } from '../types.ts'

export interface TextPresentation {
  /**
   * Counts UTF-16 units of the whole text, before any cutting or cleaning.
   */
  readonly characterCount: number
  readonly definitionId: (typeof NODE_DEFINITION_IDS)['text' | 'document']
  readonly empty: boolean
  readonly nodeId: string
  readonly placeholder: string
  readonly previewText: string
  readonly summaryText: string
  readonly textLayout: PresentedTextLayout
  readonly title: string
}

export interface TextProjection {
  /**
   * Empty whenever showText is false, even if a placeholder exists.
   */
  readonly displayText: string
  readonly isPlaceholder: boolean
  readonly showText: boolean
}

/** More than the tallest text frame can show in the smallest type. */
const PREVIEW_LENGTH = 2000
const SUMMARY_LENGTH = 240
const TITLE_LENGTH = 96

export function projectTextPresentation(node: RuntimeNode): TextPresentation | null {
  if (resolveNodeKind(node) !== 'text') return null
  const { content } = node
  const text = asText(content.text)
  return Object.freeze({
    characterCount: text.length,
    definitionId: NODE_DEFINITION_IDS.text,
    empty: text.trim() === '',
    nodeId: node.id,
    placeholder: cutText(trimmedText(content.placeholder) || DEFAULT_TEXT_PLACEHOLDER, SUMMARY_LENGTH),
    previewText: cutText(text, PREVIEW_LENGTH),
    summaryText: cutText(text, SUMMARY_LENGTH),
    textLayout: presentTextLayout(readTextLayout(content)),
    title: cutText(trimmedText(content.title), TITLE_LENGTH) || '文本',
  })
}

export function projectDocumentPresentation(node: RuntimeNode): TextPresentation | null {
  if (resolveNodeKind(node) !== 'document') return null
  const { content } = node
  const text = asText(content.text, asText(content.preview))
  // Cutting comes first, so the cleaning patterns need not run over a whole document. Line ends
  // are unified before control characters go; 'a\r\nb' counts as four characters but previews as
  // three.
  const previewText = cutText(text, PREVIEW_LENGTH)
    .replace(/\r\n?/g, '\n')
    .replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g, '')
  // Emptiness is judged on the cleaned preview, so a document of control characters alone gets a
  // placeholder.
  return Object.freeze({
    characterCount: text.length,
    definitionId: NODE_DEFINITION_IDS.document,
    empty: previewText.trim() === '',
    nodeId: node.id,
    placeholder: content.readable === true ? '文档暂无可读文字' : '此文档暂时无法预览',
    previewText,
    summaryText: cutText(previewText, SUMMARY_LENGTH),
    textLayout: presentTextLayout(DEFAULT_TEXT_LAYOUT),
    title: cutText(trimmedText(content.fileName), TITLE_LENGTH) || '文档',
  })
}

/** What a surface draws at a level of detail: the preview at "full", its start at "summary", nothing below. */
export function projectTextForLevel(presentation: TextPresentation, frame: Size, level: string): TextProjection {
  const { empty, placeholder, previewText, summaryText, textLayout } = presentation
  // The frame must fit at least one line and one type size: with 14 px type on 20 px lines, a
  // frame 19 px high shows nothing.
  const hasRoom = frame.width >= textLayout.fontSizePx && frame.height >= textLayout.lineHeightPx
  const showText = hasRoom && (level === 'full' || level === 'summary')
  const text = level === 'full' ? previewText : summaryText
  // isPlaceholder follows emptiness alone and can be true while nothing is shown.
  return Object.freeze({ displayText: showText ? (empty ? placeholder : text) : '', isPlaceholder: empty, showText })
}
