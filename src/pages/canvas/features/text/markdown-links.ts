const LABEL = String.raw`\[([^[\]]+)\]`
const DESTINATION = String.raw`((?:[^\s()]|\([^\s()]*\))+)`
const TITLE = String.raw`(?:\s+(?:(["'])(.*?)\3|“(.*?)”|‘(.*?)’))?`
const LINK = String.raw`${LABEL}\(${DESTINATION}${TITLE}\)`

/** Both capture the label, the destination, the straight quote, and the title in straight, “double” or ‘single’ quotes. */
export const MARKDOWN_LINK_AT_END = new RegExp(`${LINK}$`)
export const MARKDOWN_LINK_ANYWHERE = new RegExp(LINK, 'g')

export function isEscapedAt(text: string, index: number): boolean {
  let backslashes = 0
  while (text[index - backslashes - 1] === '\\') backslashes += 1
  return backslashes % 2 === 1
}

export function isInsideCodeSpan(text: string, index: number): boolean {
  let openLength = 0
  for (const run of text.slice(0, index).matchAll(/`+/g)) {
    if (openLength === 0) openLength = run[0].length - (isEscapedAt(text, run.index) ? 1 : 0)
    else if (run[0].length === openLength) openLength = 0
  }
  return openLength > 0
}
