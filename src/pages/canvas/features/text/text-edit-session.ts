/** The text being typed, between two commits. */
export interface TextEditSession {
  readonly updateLocalText: (text: string) => void
  readonly getText: () => string
  /** Commits the text if it has changed, and answers whether it did. */
  readonly flush: () => boolean
  readonly beginComposition: () => void
  readonly endComposition: () => void
  readonly isComposing: () => boolean
}

export function createTextEditSession(initialText: string, onCommit: (text: string) => boolean): TextEditSession {
  let [committed, text] = [initialText, initialText]
  let composing = false
  return Object.freeze<TextEditSession>({
    updateLocalText: (next) => void (text = next),
    getText: () => text,
    flush() {
      if (composing || text === committed || !onCommit(text)) return false
      committed = text
      return true
    },
    beginComposition: () => void (composing = true),
    endComposition: () => void (composing = false),
    isComposing: () => composing,
  })
}
