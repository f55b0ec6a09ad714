// An answer grows at its end. Cut into blocks, only the last of them is parsed again.

const FENCE = /^ {0,3}(`{3,}|~{3,})/
const LIST_ITEM = /^ {0,3}(?:[-*+]|\d{1,9}[.)])\s/
const CONTINUES = /^(?: {2,}|\t)\S/
/** These may stand anywhere and are meant for the whole text. */
const DEFINITION = /^ {0,3}\[[^\]]+\]:/m

/** Joined with blank lines, the blocks are the text again. */
export function markdownBlocks(text: string): readonly string[] {
  if (DEFINITION.test(text)) return [text]
  const blocks: string[] = []
  let lines: string[] = []
  let fence = ''
  let isList = false
  let afterBlank = false
  for (const line of text.split(/\r?\n/)) {
    const mark = FENCE.exec(line)?.[1] ?? ''
    const belongs = fence !== '' || CONTINUES.test(line) || (isList && LIST_ITEM.test(line))
    if (afterBlank && line.trim() !== '' && !belongs && lines.some((each) => each.trim() !== '')) {
      blocks.push(lines.join('\n').trimEnd())
      lines = []
      isList = false
    }
    if (fence === '') {
      isList ||= LIST_ITEM.test(line)
      fence = mark
    } else if (mark.startsWith(fence) && line.trim() === mark) fence = ''
    lines.push(line)
    afterBlank = line.trim() === '' && fence === ''
  }
  const rest = lines.join('\n').trimEnd()
  return rest === '' ? blocks : [...blocks, rest]
}

const INLINE_MARKS = ['**', '~~', '`'] as const

/** Closes what the last block has only opened so far, so that no mark shows for a moment and then turns into style. */
export function closeOpenMarks(block: string): string {
  const fences = block.split('\n').filter((line) => FENCE.test(line)).length
  if (fences > 0) return block
  // A link shows its text once its address is complete.
  let closed = block.replace(/!?\[([^\]\n]*)(?:\](?:\([^)\n]*)?)?$/, '$1').replace(/(?<=^|\s)[*_~`]+$/, '')
  for (const mark of INLINE_MARKS) {
    if (closed.split(mark).length % 2 !== 0) continue
    closed = closed.endsWith(mark) ? closed.slice(0, -mark.length) : closed + mark
  }
  return closed
}
