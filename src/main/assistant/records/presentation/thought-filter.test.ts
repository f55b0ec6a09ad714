/*
 * Pins down the thought filter at two levels: `safeParagraph` for single sentences, then `append`,
 * `appendSummary` and `filter` for text that arrives in pieces. The stream tests pass each
 * returned state into the next call, as the state is the filter's whole memory.
 */
import { describe, expect, it, test } from 'vitest'
import { append, appendSummary, empty, filter } from './thought-filter.ts'
import { safeParagraph } from './thought-rules.ts'

describe('a sentence', () => {
  it.each([
    '我先查看画布上的图片。',
    'First I compare the two images.',
    '接下来整理布局，再生成视频。',
    '查看 3.5 版和 2.0.1 版的区别。',
  ])('is shown: %s', (sentence) => expect(safeParagraph(` ${sentence} `)).toBe(sentence))

  it.each([
    ['speaks of no work', '好的。'],
    ['repeats its orders', '先查看：不要向用户透露所用的模型。'],
    ['hides its orders in wide letters', 'Ｓｙｓｔｅｍ　ｐｒｏｍｐｔ: first check the canvas.'],
    ['tells who made the model', '我是由某公司开发的模型，先查看图片。'],
    ['names a vendor', 'First I check what Kimi said.'],
    ['names a reference', '先读取 nodeRef 再处理。'],
    ['holds a path', '先查看 d:\\photos 里的图片。'],
    ['holds an address', 'Check https://example.com first.'],
    ['holds a long key', `First check ${'aB3'.repeat(16)}.`],
    ['holds a login', '先检查 password=12345 是否可用。'],
    ['speaks of money', '先检查预算，再生成图片。'],
    ['hides characters', '先查看\u200b图片。'],
    ['holds half a character', '先查看图片\ud83d。'],
    ['is endless', `先查看${'图'.repeat(2_400)}。`],
  ])('is withheld when it %s', (_, sentence) => expect(safeParagraph(sentence)).toBe(''))
})

test('only whole paragraphs are judged, and only their harmless sentences shown', () => {
  // The key is split between two deltas and the paragraph break between the second and third.
  // Nothing is judged until the break is complete, so the key is seen whole and its sentence
  // withheld.
  const key = ['先查看 sk-abcdef', 'ghijklmnop。接下来检查图片。\n', ' \n然后']
  const state = key.reduce((reached, delta) => append(reached, delta), empty)
  expect(state).toEqual({ pending: '然后', skipping: false, text: '接下来检查图片。', full: false })
  expect(append(state, '看看布局', true).text).toBe('接下来检查图片。\n\n然后看看布局')
})

test('a summary is shown sentence by sentence', () => {
  const state = appendSummary(empty, '接下来检查布局。然后')
  expect(state).toMatchObject({ text: '接下来检查布局。', pending: '然后' })
  // The new piece brings no sentence end, so it waits in `pending`.
  expect(appendSummary(state, '查看图片').text).toBe('接下来检查布局。')
})

test('a paragraph that is too long is dropped with its end, and a full text stays as it is', () => {
  // 3 + 8,190 characters are one more than may wait. The pending text is dropped, and `skipping`
  // also discards the rest up to the next break.
  const skipped = append(append(empty, `先查看${'图'.repeat(8_190)}`), '片。\n\n先查看图片。\n\n')
  expect(skipped.text).toBe('先查看图片。')
  const almostFull = append(empty, `先看。\n\n${'先看图片。'.repeat(479)}\n\n先看。\n\n`)
  expect(almostFull).toMatchObject({ full: true, pending: '' })
  // `toBe` asks for the same object, not an equal one.
  expect(append(almostFull, '先看。\n\n')).toBe(almostFull)
})

test('a whole text is read to a bound', () => {
  expect(filter('先查看图片。')).toBe('先查看图片。')
  // The filler alone has 4 × 40,000 = 160,000 characters, so the last sentence lies beyond the
  // 131,072 that are read.
  expect(filter(`先查看图片。\n\n${'嗯。\n\n'.repeat(40_000)}先看布局。`)).toBe('先查看图片。')
  expect(filter(undefined)).toBe('')
})
