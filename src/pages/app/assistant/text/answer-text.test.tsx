/*
 * Tests how an answer in Markdown is cut into blocks, completed, revealed and shown. The functions
 * that cut, close marks and set the pace are called directly, since they are pure; emphasis and
 * links are checked through a rendered AnswerText, because they depend on the plugins and
 * components it passes to Markdown.
 */
import fc from 'fast-check'
import { expect, it, vi } from 'vitest'
import { render } from '#pages/ui/testing.tsx'
import { AnswerText } from './answer-text.tsx'
import { closeOpenMarks, markdownBlocks } from './markdown-blocks.ts'
import { revealedLength } from './use-revealed-text.ts'

it('cuts a text where a new block begins, and nowhere inside one', () => {
  const blocks = [
    '一段\n还是这段',
    '- 甲\n\n- 乙\n\n  乙的第二段',
    '```js\na\n\nb\n```',
    '| a |\n| - |\n| 1 |',
    '1. 一\n\n2. 二',
  ]
  expect(markdownBlocks(blocks.join('\n\n'))).toEqual(blocks)
  // The definition at the end serves the reference in the first paragraph. Cut apart, that
  // paragraph would lose its address, so such a text stays one block.
  expect(markdownBlocks('见 [甲][1]\n\n另一段\n\n[1]: https://a.test')).toHaveLength(1)
})

it.each([
  ['**重', '**重**'],
  ['说 `a', '说 `a`'],
  ['见 [指南](https://a', '见 指南'],
  ['见 [指', '见 指'],
  ['完整 **重** 的', '完整 **重** 的'],
  ['```js\nlet a = `', '```js\nlet a = `'],
])('while %s is written, it reads %s', (written, shown) => expect(closeOpenMarks(written)).toBe(shown))

it('writes a text out without ever showing half a character', () => {
  fc.assert(
    fc.property(
      fc.array(fc.constantFrom('字', '👩‍🎨', '🎬', 'a', '❤️')),
      fc.integer({ min: 1, max: 200 }),
      (pieces, elapsed) => {
        const text = pieces.join('')
        // Lengths in UTF-16 units after each whole piece: '🎬' and 'a' give 2 and 3, so a stop at 1
        // fails.
        const ends = new Set(pieces.map((_, index) => pieces.slice(0, index + 1).join('').length))
        // No step is needed here: revealedLength moves on by at least one unit while shown is
        // below the length, which ends the loop.
        for (let shown = 0; shown < text.length;) {
          shown = revealedLength(text, shown, elapsed)
          expect(ends.has(shown)).toBe(true)
        }
      },
    ),
  )
})

it('Chinese punctuation does not keep a mark from its text', () => {
  const text = '可以叫**《雨夜》**，或**“末班车”**。**好**的，`**《码》**` 不变，1 ** 2'
  const { container } = render(<AnswerText text={text} />)
  expect([...container.querySelectorAll('strong')].map(({ textContent }) => textContent)).toEqual([
    '《雨夜》',
    '“末班车”',
    '好',
  ])
  expect(container.textContent).toContain('**《码》** 不变，1 ** 2')
})

it('loads nothing from an address in an answer, and opens links outside', () => {
  const open = vi.spyOn(window, 'open').mockReturnValue(null)
  const text =
    '![图](https://a.test/1.png) <img src="https://a.test/2.png"> [好](https://a.test/3) [坏](javascript:alert(1))'
  const { container } = render(<AnswerText text={text} />)
  expect(container.querySelector('img')).toBeNull()
  const links = [...container.querySelectorAll('a')]
  // The image turns into a link named by its alt text, the raw tag gives no element, and the
  // javascript: address keeps just its text.
  expect(links.map(({ textContent }) => textContent)).toEqual(['图', '好'])
  links[1]!.click()
  expect(open).toHaveBeenCalledWith('https://a.test/3', '_blank', 'noopener')
})
