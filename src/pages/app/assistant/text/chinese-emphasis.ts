// Markdown takes "叫**《片名》**，" for plain asterisks: its rule for a mark beside punctuation expects a space around it,
// and Chinese has none. So such marks get a space without a width, which is gone again when the text is shown.

const SPACE = '\ufeff'
/** A code span is passed over; else a mark, what it makes strong, and its other end. */
const CODE_OR_STRONG = /(`+)[^`][\s\S]*?\1|\*\*(?=[^\s*])[^*\n]*?[^\s*]\*\*/g

export const spaceMarks = (block: string): string =>
  block.replace(CODE_OR_STRONG, (found, ticks) => (ticks ? found : SPACE + found + SPACE))

interface MarkdownNode {
  value?: string
  readonly children?: readonly MarkdownNode[]
}

function removeSpaces(node: MarkdownNode): void {
  if (node.value) node.value = node.value.replaceAll(SPACE, '')
  node.children?.forEach(removeSpaces)
}

export const unspacedMarks = () => removeSpaces
