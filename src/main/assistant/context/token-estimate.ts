import { utf8Length } from '#primitives'

/** Scripts whose characters count as one token each. */
const isPlain = (codePoint: number) =>
  codePoint <= 0x7f || (codePoint >= 0x2e80 && codePoint <= 0x9fff) || (codePoint >= 0xac00 && codePoint <= 0xd7af)

/**
 * No tokenizer of a cloud model is at hand, so one careful estimate serves all that count tokens: they cannot disagree. It
 * never assumes that words compress, and never exceeds the UTF-8 bytes of the text.
 */
export function estimateAssistantContextTokensV1(value: unknown, overhead = 0): number {
  const text = value ? String(value as string) : ''
  let tokens = Number.isSafeInteger(overhead) && overhead >= 0 ? overhead : 0
  for (const character of text) tokens += isPlain(character.codePointAt(0)!) ? 1 : utf8Length(character)
  return tokens
}
