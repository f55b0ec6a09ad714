// How a mention stands in a prompt. The editor and the run request must read the same label from it.

const TOKEN = /@(?:「([^」]*)」|([^\s@「」]+))/g

export interface MentionToken {
  readonly label: string
  readonly start: number
  readonly end: number
}

/** Corner brackets would end a token early, and an at sign would begin the next. */
export const cleanMentionLabel = (label: string): string =>
  label
    .replace(/[「」@]/g, '')
    .replace(/\s+/g, ' ')
    .trim()

export const referenceToken = (label: string): string => `@「${cleanMentionLabel(label)}」`

export function findMentionTokens(text: string): MentionToken[] {
  return [...text.matchAll(TOKEN)]
    .map(({ 0: token, 1: bracketed, 2: bare, index }) => ({
      label: cleanMentionLabel(bracketed ?? bare ?? ''),
      start: index,
      end: index + token.length,
    }))
    .filter(({ label }) => label !== '')
}
