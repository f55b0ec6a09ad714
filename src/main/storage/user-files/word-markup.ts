const NAMED_CHARACTERS = new Map([
  ['amp', '&'],
  ['lt', '<'],
  ['gt', '>'],
  ['quot', '"'],
  ['apos', "'"],
])

const NAMESPACE = /xmlns:([\w.-]+)="[^"]*\/wordprocessingml\/(?:2006\/)?main"/

/** A text, a break within a line of it or of a paragraph, or the edge of a part that the reader of the page never sees. */
function markupPattern(w: string): RegExp {
  const alternatives = [
    `<${w}:t(?:\\s[^<>]*)?>(?<text>[^<]*)</${w}:t>`,
    `<${w}:(?<blank>tab)\\b[^<>]*/>`,
    `<${w}:(?<lineBreak>br|cr)\\b[^<>]*/>|</${w}:(?<blockEnd>p|tr)>`,
    // What was moved away, and the older form of what has just been given in the newer one.
    `<(?<unseen>/?)(?:${w}:moveFrom|mc:Fallback)(?:\\s[^<>]*[^<>/])?>`,
  ]
  return new RegExp(alternatives.join('|'), 'g')
}

/** The lines of text in the markup of a Word document, without empty ones. */
export function wordXmlToText(markup: string): string {
  let [text, unseenDepth] = ['', 0]
  for (const { groups = {} } of markup.matchAll(markupPattern(NAMESPACE.exec(markup)?.[1] ?? 'w'))) {
    if (groups.unseen !== undefined) unseenDepth = Math.max(0, unseenDepth + (groups.unseen ? -1 : 1))
    else if (unseenDepth > 0) continue
    else if (groups.text !== undefined) text += decodeReferences(groups.text.replace(/\s/g, ' '))
    else text += groups.blank ? ' ' : '\n'
  }
  return text
    .split(/\r?\n/)
    .map((line) => line.replace(/\s+/g, ' ').trim())
    .filter((line) => line !== '')
    .join('\n')
}

function decodeReferences(text: string): string {
  return text.replace(/&(#x?[0-9a-fA-F]+|[a-zA-Z]+);/g, (reference, body: string) => {
    if (!body.startsWith('#')) return NAMED_CHARACTERS.get(body) ?? reference
    const codePoint = body.startsWith('#x') ? Number.parseInt(body.slice(2), 16) : Number.parseInt(body.slice(1), 10)
    if (Number.isNaN(codePoint) || codePoint > 0x10ffff) throw new Error('DOCX 正文包含无效字符，无法读取。')
    return String.fromCodePoint(codePoint)
  })
}
