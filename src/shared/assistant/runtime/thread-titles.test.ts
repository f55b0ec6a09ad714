/*
 * Tests which automatic title a message gives a thread and which titles from the model are
 * accepted. titleOf starts from a thread that may still be named, so each case changes only what
 * it is about.
 */
import { describe, expect, it } from 'vitest'
import {
  automaticTitleFromMessage,
  isGreetingOnlyBody,
  isValidModelThreadTitle,
  NEW_THREAD_TITLE,
} from './thread-titles.ts'

const NEW_THREAD = { title: NEW_THREAD_TITLE, titleSource: 'automatic', titleSuggestion: { status: 'eligible' } }

function titleOf(body: string, attachmentRefs: string[] = [], thread = NEW_THREAD) {
  return automaticTitleFromMessage(thread, { role: 'user', body, attachmentRefs })
}

describe('the title of a new thread', () => {
  // Forty Han characters are 80 units wide and are cut to 16, which fill the 32 allowed.
  // 'new_conversation' is no greeting, but as a placeholder it gives no title either.
  it.each([
    ['做'.repeat(40), '做'.repeat(16)],
    ['  画一张\n\t海报  ', '画一张 海报'],
    ['你好！！', null],
    ['Good  Morning!', null],
    ['new_conversation', null],
  ])('taken from %j is %j', (body, title) => expect(titleOf(body)).toBe(title))

  it('is only given once, and names a greeting by what came with it', () => {
    expect(titleOf('你好', ['tsatt1.'])).toBe('素材参考')
    expect(titleOf('画海报', [], { ...NEW_THREAD, title: '海报' })).toBeNull()
    expect(titleOf('画海报', [], { ...NEW_THREAD, titleSource: 'manual' })).toBeNull()
  })

  // Width decides several rows: '做海报' has just the 6 units needed, '海报' has 4, 'poem1' has 5, and
  // 17 Han characters have 34.
  it.each([
    ['海报设计', true],
    ['做海报', true],
    ['poem1', false],
    ['海报', false],
    ['海报设计！', false],
    ['海报 设计', false],
    ['“海报设计', false],
    ['海报🎨设计', false],
    ['未命名任务', false],
    ['海'.repeat(17), false],
  ])('as the model gives it may be %j: %s', (title, valid) => expect(isValidModelThreadTitle(title)).toBe(valid))

  it('needs more than a greeting', () => expect(isGreetingOnlyBody('Hello, world?')).toBe(false))
})
