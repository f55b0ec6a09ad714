// Cutting and wrapping of texts to a box, so that no surface needs a mask or rasterises what cannot be seen.

/** One font at one size. */
export interface TextMeasure {
  readonly fontKey: string
  readonly lineHeight: number
  readonly widthOf: (text: string) => number
}

const ELLIPSIS = '…'
const MEMO_LIMIT = 4096
const GRAPHEMES = new Intl.Segmenter('zh-CN', { granularity: 'grapheme' })
const WIDE = String.raw`\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}`
const OPENING = '（「『《〈【“‘'
const CLOSING = '，。、；：？！）」』》〉】”’…'
/** The pieces between which a line may break: words and single wide characters, each with its punctuation. */
const UNBREAKABLE = new RegExp(
  String.raw`\s+|[${OPENING}]*(?:[${WIDE}]|[^\s${WIDE}${OPENING}${CLOSING}]+)[${CLOSING},.;:!?)]*|.`,
  'gu',
)

const memo = new Map<string, string>()

function memoised(key: string, fit: () => string): string {
  const fitted = memo.get(key) ?? fit()
  if (memo.size >= MEMO_LIMIT) memo.clear()
  memo.set(key, fitted)
  return fitted
}

const graphemesOf = (text: string) => Array.from(GRAPHEMES.segment(text), ({ segment }) => segment)

export function cleanLines(text: string): string {
  return text.replace(/\r\n?/g, '\n').replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g, '')
}

export function fitSingleLine(text: string, maxWidth: number, font: TextMeasure, forceEllipsis = false): string {
  const width = Math.max(1, maxWidth)
  const line = text.replace(/\s+/g, ' ').trim()
  return memoised(`single:${font.fontKey}:${Math.round(width)}:${forceEllipsis}:${line}`, () => {
    const candidate = forceEllipsis ? line + ELLIPSIS : line
    if (font.widthOf(candidate) <= width) return candidate
    const graphemes = graphemesOf(line)
    const cutAt = (count: number) => graphemes.slice(0, count).join('').trimEnd() + ELLIPSIS
    let [low, high] = [0, graphemes.length]
    while (low < high) {
      const middle = Math.ceil((low + high) / 2)
      if (font.widthOf(cutAt(middle)) <= width) low = middle
      else high = middle - 1
    }
    return cutAt(low)
  })
}

/** Lazy, since a box takes only the first lines of a long text. */
function* wrapLines(text: string, width: number, { widthOf }: TextMeasure): Generator<string> {
  for (const paragraph of text.split('\n')) {
    let [line, used] = ['', 0]
    for (const [word] of paragraph.matchAll(UNBREAKABLE)) {
      for (const piece of widthOf(word) > width ? graphemesOf(word) : [word]) {
        const needed = widthOf(piece)
        if (line !== '' && used + needed > width && piece.trim() !== '') {
          yield line.trimEnd()
          ;[line, used] = ['', 0]
        }
        line += piece
        used += needed
      }
    }
    yield line.trimEnd()
  }
}

/** The lines that fit, joined by line feeds; the last ends in an ellipsis when more would follow. */
export function fitWrappedText(text: string, maxWidth: number, maxHeight: number, font: TextMeasure): string {
  const [width, height] = [Math.max(1, maxWidth), Math.max(1, maxHeight)]
  const cleaned = cleanLines(text)
  return memoised(`wrap:${font.fontKey}:${Math.round(width)}:${Math.round(height)}:${cleaned}`, () => {
    const allowed = Math.max(1, Math.floor(height / Math.max(1, font.lineHeight)))
    const lines: string[] = []
    for (const line of wrapLines(cleaned.trimEnd(), width, font)) {
      if (lines.length === allowed) return lines.with(-1, fitSingleLine(lines.at(-1)!, width, font, true)).join('\n')
      lines.push(line)
    }
    return lines.join('\n')
  })
}
