/**
 * Makes an id from the platform's crypto object or from a source passed in. A UUID that is not
 * blank wins; otherwise four random words are used, and all zeros count as a failure.
 */
export interface RandomSource {
  readonly randomUUID?: () => string
  readonly getRandomValues?: (words: Uint32Array<ArrayBuffer>) => unknown
}

const platformRandomSource = () => (globalThis as { readonly crypto?: RandomSource }).crypto

/** A fresh id for an attempt or a request. */
export function createGenerationIdentity(source = platformRandomSource()): string {
  const uuid = source?.randomUUID?.().trim()
  if (uuid) return uuid
  if (!source?.getRandomValues) throw new Error('当前环境缺少安全随机数能力，无法创建生成身份。')
  const words = new Uint32Array(4)
  source.getRandomValues(words)
  if (words.every((word) => word === 0)) throw new Error('安全随机数生成失败，无法创建生成身份。')
  // Padding keeps the id at 32 digits: the word 1 becomes 00000001.
  return Array.from(words, (word) => word.toString(16).padStart(8, '0')).join('')
}
