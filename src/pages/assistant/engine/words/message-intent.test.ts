/*
 * Runs sample messages through the classifier and compares the kinds; a second test looks at the
 * two flags beside the kind.
 */
import { expect, test } from 'vitest'
import { classifyUserMessageIntent } from './message-intent.ts'

// Samples are separated by " | ", and the first "none" row ends in a separator to include the
// empty message. The repeated sample has 28 characters, which is over the classifier's limit of
// 24.
test.each([
  [
    'confirm',
    '继续 | 按这个来 | 确认 | 好 | 好的，继续吧！ | 可以，就这样 | 行，动手 | 请按上面的计划执行 | ＯＫ | 没问题，开始吧 | 嗯 | 那就按这个做吧',
  ],
  [
    'cancel',
    '取消 | 算了 | 不用了，谢谢 | 不要了 | 别做了 | 好吧，那就算了 | 取消这个计划 | 停 | 不行 | 不继续了 | 不',
  ],
  ['defer', '先放着 | 等等 | 稍后再说 | 这个计划先不做 | 先别动手 | 我再想想 | 暂停 | 好的，晚点再继续 | 不急'],
  ['acknowledge', '谢谢 | 收到 | 好的，知道了 | 很好，辛苦了'],
  ['question', '继续会怎么样？ | 可以吗 | 好吗？ | 为什么要确认'],
  [
    'none',
    '你好 | 取消图片1的收藏 | 继续写第二幕的分镜 | 把图片1放大 | 不对 | 对了，再加一个节点 | 好看的海报来三张 | ？ | ',
  ],
  ['none', '好的继续'.repeat(7)],
])('%s: %s', (kind, messages) => {
  // The message is joined to its kind so that a failure shows which sample went wrong.
  const kinds = messages.split(' | ').map((message) => `${message} ${classifyUserMessageIntent(message).kind}`)
  expect(kinds).toEqual(messages.split(' | ').map((message) => `${message} ${kind}`))
})

test('an agreement may hold the work back', () => {
  const directive = (message: string) => classifyUserMessageIntent(message)
  expect(directive('确认')).toMatchObject({ kind: 'confirm', executionDirective: true })
  expect(directive('可以，但先不执行')).toMatchObject({ kind: 'confirm', executionDirective: false })
  expect(directive('好的，知道了')).toMatchObject({ acknowledgesResult: true, executionDirective: false })
})
