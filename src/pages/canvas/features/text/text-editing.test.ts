/*
 * Checks the text editor from its parts: the input binding on a bare textarea, the layout command
 * on an editing session, and the link and code-span helpers on plain strings. The binding tests
 * share one helper that records commits and exits, so they can assert what was written, at which
 * height and how often.
 */
import { expect, it, vi } from 'vitest'
import { testNode } from '#shared/canvas/testing.ts'
import { testEditing } from '../editing/testing.ts'
import { isEscapedAt, isInsideCodeSpan, MARKDOWN_LINK_AT_END } from './markdown-links.ts'
import { bindTextInput } from './text-input-binding.ts'

/**
 * scrollHeight is fixed on the element, which lets a test choose the content height that the
 * binding measures. The first followNode call sets 260 as the height already committed.
 */
function boundInput(contentHeight = 0) {
  const input = Object.defineProperty(document.createElement('textarea'), 'scrollHeight', { value: contentHeight })
  input.value = '旧'
  const [onCommit, onExit] = [vi.fn(() => true), vi.fn()]
  const binding = bindTextInput({
    surface: document.createElement('div'),
    input,
    onCommit,
    onExit,
    onContentPresence() {},
  })
  binding.followNode('旧', 260)
  return { input, binding, commits: onCommit.mock.calls, onExit }
}

it('stays open during a composition, yet loses nothing when it is taken away', () => {
  const { input, binding, commits, onExit } = boundInput()
  input.dispatchEvent(new Event('compositionstart'))
  input.value = '旧xin'
  expect([binding.exit(), commits.length, onExit.mock.calls.length]).toEqual([false, 0, 0])
  binding.dispose()
  expect(commits).toEqual([['旧xin', 260]])
})

// After the write the typed text counts as the node's own, so following the same text leaves the
// caret at 2, and a later foreign text may replace it.
it('writes for a save without leaving, and then follows the node again', () => {
  const { input, binding, commits, onExit } = boundInput()
  input.value = '新的一场'
  input.setSelectionRange(2, 2)
  expect(binding.write()).toBe(true)
  binding.followNode('新的一场', 260)
  expect([commits, onExit.mock.calls.length, input.selectionStart]).toEqual([[['新的一场', 260]], 0, 2])
  binding.followNode('助手改过', 260)
  expect(input.value).toBe('助手改过')
})

// The measured height is the content plus 34 of padding, clamped: 134 rises to 260 and equals the
// committed height, 334 is kept, 934 falls to 520. Dispose commits again after exit, but finds the
// height unchanged.
it.each([
  [100, []],
  [300, [['旧', 334]]],
  [900, [['旧', 520]]],
])('commits an unchanged text of height %d only for a new height, and once', (contentHeight, expected) => {
  const { binding, commits } = boundInput(contentHeight)
  binding.exit()
  binding.dispose()
  expect(commits).toEqual(expected)
})

it('shows a text that changed beneath it instead of writing the old one back', () => {
  const { input, binding, commits } = boundInput(300)
  binding.followNode('新', 260)
  binding.dispose()
  expect([input.value, commits]).toEqual(['新', [['新', 334]]])
})

// The second, identical patch succeeds without an undo step; a stale revision is canceled and an
// unknown alignment is an error.
it('writes a layout only when it differs or repairs an unreadable one', () => {
  const nodes = [testNode('text', 'a', { data: { textLayout: { fontSize: 'huge' } as never } })]
  const { session, text, revision, nodeOf, undoSteps } = testEditing({ nodes })
  session.selectNode('a')
  expect(nodeOf('a').content).toHaveProperty('textLayoutRecovery')
  for (const _time of [1, 2])
    expect(text.applyLayout('a', revision(), { textAlign: 'left' })).toEqual({
      status: 'success',
      revision: revision(),
    })
  expect(nodeOf('a').content).not.toHaveProperty('textLayoutRecovery')
  expect(text.applyLayout('a', revision() - 1, { textAlign: 'right' }).status).toBe('canceled')
  expect(text.applyLayout('a', revision(), { textAlign: 'up' as never }).status).toBe('error')
  expect(undoSteps()).toBe(1)
})

it.each([
  ['见 [图](a(1).png “标题”)', ['图', 'a(1).png', '标题']],
  ["[a](b 'c')", ['a', 'b', "'", 'c']],
  ['[a](b c)', undefined],
  ['[a](b) ', undefined],
])('finds the link that ends %j', (text, captures) => {
  expect(MARKDOWN_LINK_AT_END.exec(text)?.slice(1).filter(Boolean)).toEqual(captures)
})

// In the third case a single backtick does not close a run of two, and two backslashes escape
// nothing.
it.each([
  ['`a', true, false],
  ['`a`\\', false, true],
  ['``a`\\\\', true, false],
  ['\\`a', false, false],
])('tells whether the end of %j is code or escaped', (text, code, escaped) => {
  expect([isInsideCodeSpan(text, text.length), isEscapedAt(text, text.length)]).toEqual([code, escaped])
})
