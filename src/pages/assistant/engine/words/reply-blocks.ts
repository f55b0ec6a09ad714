// Model replies carry blocks between tags or fences. Each search reads the text once, also when nothing in it closes.

export interface ReplyBlock {
  readonly start: number
  readonly end: number
  readonly content: string
}

export type ReplyTag = 'tessary-actions' | 'tessary-plan' | 'tool_call' | 'think'

const tagPattern = (tags: readonly ReplyTag[]) => new RegExp(`<(/?)(?:${tags.join('|')})\\s*>`, 'gi')

/** From each opening tag to the first closing one behind it. Given several tags, any of them closes. */
export function findTagBlocks(text: string, ...tags: readonly ReplyTag[]): ReplyBlock[] {
  const blocks: ReplyBlock[] = []
  let opening: { readonly start: number; readonly end: number } | undefined
  for (const { 0: tag, 1: slash, index } of text.matchAll(tagPattern(tags))) {
    const end = index + tag.length
    if (!slash) opening ??= { start: index, end }
    else if (opening) {
      blocks.push({ start: opening.start, end, content: text.slice(opening.end, index) })
      opening = undefined
    }
  }
  return blocks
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
  let opening: { readonly start: number; readonly end: number } | undefined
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
