const DIGITS = '一二三四五六七八九十'

const digitOf = (text: string): number => (text === '两' ? 2 : text.length === 1 ? DIGITS.indexOf(text) + 1 : 0)

/** "三" is 3, "二十三" is 23; 0 for what is no such number. */
export function parseChineseNumeral(text: string): number {
  const tensAt = text.indexOf('十')
  if (text.length <= 1 || tensAt < 0) return digitOf(text)
  const [tens, ones] = [text.slice(0, tensAt), text.slice(tensAt + 1)]
  if (text.length === 2 && !tens) return 10 + digitOf(ones)
  return (digitOf(tens) || 1) * 10 + digitOf(ones.split('十')[0]!)
}
