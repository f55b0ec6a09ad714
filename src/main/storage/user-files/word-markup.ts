const NAMED_CHARACTERS = new Map([
  ['amp', '&'],
  ['lt', '<'],
  ['gt', '>'],
  ['quot', '"'],
  ['apos', "'"],
])

/** The lines of text in the markup of a Word document, without empty ones. */
export function wordXmlToText(markup: string): string {
  const marked = markup
    .replace(/<w:tab\b[^<>]*\/>/g, ' ')
    .replace(/<w:br\b[^<>]*\/>/g, '\n')
    .replace(/<\/w:(?:p|tr)>/g, '\n')
  return decodeReferences(withoutTags(marked))
    .split(/\r?\n/)
    .map((line) => line.replace(/\s+/g, ' ').trim())
    .filter((line) => line !== '')
    .join('\n')
}

/** No tag can end after the last `>`; searching there would cost the square of the length on hostile markup. */
function withoutTags(markup: string): string {
  const end = markup.lastIndexOf('>') + 1
  return markup.slice(0, end).replace(/<[^>]*>/g, '') + markup.slice(end)
}

function decodeReferences(text: string): string {
  return text.replace(/&(#x?[0-9a-fA-F]+|[a-zA-Z]+);/g, (reference, body: string) => {
    if (!body.startsWith('#')) return NAMED_CHARACTERS.get(body) ?? reference
    const codePoint = body.startsWith('#x') ? Number.parseInt(body.slice(2), 16) : Number.parseInt(body.slice(1), 10)
    if (Number.isNaN(codePoint) || codePoint > 0x10ffff) throw new Error('DOCX 正文包含无效字符，无法读取。')
    return String.fromCodePoint(codePoint)
  })
}
