// Model replies carry blocks between tags or fences. Each search reads the text once, also when nothing in it closes.

export interface ReplyBlock {
  readonly start: number
  readonly end: number
  readonly content: string
}

export type ReplyTag = 'tessary-actions' | 'tessary-plan' | 'tool_call' | 'think'

const tagPattern = (tags: readonly ReplyTag[]) => new RegExp(`<(/?)(?:${tags.join('|')})\\s*>`, 'gi')

interface TagPlace {
  readonly start: number
  readonly end: number
}

function scanTags(text: string, tags: readonly ReplyTag[]) {
  const blocks: ReplyBlock[] = []
  let opening: TagPlace | undefined
  for (const { 0: tag, 1: slash, index } of text.matchAll(tagPattern(tags))) {
    const end = index + tag.length
    if (!slash) opening ??= { start: index, end }
    else if (opening) {
      blocks.push({ start: opening.start, end, content: text.slice(opening.end, index) })
      opening = undefined
    }
  }
  return { blocks, opening }
}

/** From each opening tag to the first closing one behind it. Given several tags, any of them closes. */
export const findTagBlocks = (text: string, ...tags: readonly ReplyTag[]): ReplyBlock[] => scanTags(text, tags).blocks

/** JSON, or the name of a tool with its arguments behind it. */
const BEGINS_DATA = /^\s*(?:`{3,}(?:json)?\s*)?(?:[[{]|<(?:function|arg_)|[a-z]\w*\s*(?:<|$))/i

/** Without a block that was broken off: from its tag to the end, when data follows the tag. */
export function withoutBrokenBlock(text: string, ...tags: readonly ReplyTag[]): string {
  const { opening } = scanTags(text, tags)
  return opening && BEGINS_DATA.test(text.slice(opening.end)) ? text.slice(0, opening.start) : text
}

export const holdsTag = (text: string, ...tags: readonly ReplyTag[]): boolean => tagPattern(tags).test(text)

export function withoutBlocks(text: string, blocks: readonly ReplyBlock[]): string {
  let at = 0
  const kept = blocks.map(({ start, end }) => {
    const part = text.slice(at, start)
    at = end
    return part
  })
  return [...kept, text.slice(at)].join('')
}

export const withoutTagBlocks = (text: string, ...tags: readonly ReplyTag[]): string =>
  withoutBlocks(text, findTagBlocks(text, ...tags))

export interface FencedText {
  readonly fences: readonly ReplyBlock[]
  /** Where a fence opens that nothing closes. */
  readonly openFence?: number
}

const FENCE = /`{3,}/g

export function findFences(text: string): FencedText {
  const fences: ReplyBlock[] = []
  let opening: TagPlace | undefined
  for (const { 0: mark, index } of text.matchAll(FENCE)) {
    const end = index + mark.length
    if (!opening) opening = { start: index, end }
    else {
      fences.push({ start: opening.start, end, content: text.slice(opening.end, index) })
      opening = undefined
    }
  }
  return { fences, openFence: opening?.start }
}
