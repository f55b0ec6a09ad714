/*
 * These tests render each control into the document, drive it with focus, key and pointer events,
 * and read the result from `document.activeElement` or from recorded calls. Each checks behaviour
 * that spans several modules, such as the focus a dialog takes from its opener and gives back. The
 * last one is a plain table of failures and the sentences a user gets for them.
 */
import { expect, it, vi } from 'vitest'
import { Button } from './button.tsx'
import { Dialog } from './dialog.tsx'
import { Menu } from './menu.tsx'
import { Popup } from './popup.tsx'
import { button, press, render } from './testing.tsx'
import { userSentence } from './user-sentence.ts'

it('a dialog holds the focus and the keys, and gives the focus back', () => {
  render(<Button>打开</Button>)
  button('打开').focus()
  const [onClose, behind] = [vi.fn(), vi.fn()]
  const { unmount } = render(
    <div onKeyDown={behind}>
      <Dialog title="删除画布" onClose={onClose} actions={<Button data-autofocus>取消</Button>} />
    </div>,
  )
  expect(document.activeElement).toBe(button('取消'))
  // 取消 stands in the footer and is the last stop, so Tab wraps to the first, the close button in
  // the header.
  press('Tab')
  expect(document.activeElement).toBe(button('关闭'))
  // An Escape that belongs to an input method's composition must not close, so of the two presses
  // only the second counts.
  press('Escape', { isComposing: true })
  press('Escape')
  expect(onClose).toHaveBeenCalledOnce()
  // React events bubble through a portal to the parent component, so this handler stays silent
  // only because the dialog stops them.
  expect(behind).not.toHaveBeenCalled()
  unmount()
  expect(document.activeElement).toBe(button('打开'))
})

it('a dialog that a key closes still saves the field that was being typed in', () => {
  const events: string[] = []
  const save = () => events.push('saved')
  render(
    <Dialog title="额度" onClose={() => events.push('closed')}>
      <input data-autofocus onBlur={save} />
    </Dialog>,
  )
  // Moving the focus to the panel blurs the input before `onClose` runs; without that step only
  // 'closed' would be recorded here.
  press('Escape')
  expect(events).toEqual(['saved', 'closed'])
})

it('a busy button can hold the focus, and neither acts nor submits its form', () => {
  const acted = vi.fn()
  render(
    <form onSubmit={acted}>
      <Button type="submit" busy onClick={acted}>
        登录
      </Button>
    </form>,
  )
  button('登录').focus()
  button('登录').click()
  // A natively disabled button cannot take the focus, so busy has to block the action in another
  // way.
  expect(document.activeElement).toBe(button('登录'))
  expect(acted).not.toHaveBeenCalled()
})

it('the arrow keys of a menu wrap around and skip what is disabled', () => {
  const items = ['重命名', '导出', '删除'].map((label) => ({ label, disabled: label === '导出', onSelect() {} }))
  render(<Menu label="画布" at={{ x: 0, y: 0 }} items={items} onClose={() => {}} />)
  // Two of the three items are enabled: up lands on index 1, up again on 0, down on 1, and down
  // once more gives 2 % 2 = 0.
  const visited = ['ArrowUp', 'ArrowUp', 'ArrowDown', 'ArrowDown'].map((key) => {
    press(key)
    return document.activeElement?.textContent
  })
  expect(visited).toEqual(['删除', '重命名', '删除', '重命名'])
})

it('a popup stays on a press inside it or on its trigger, and closes on any other and where it has no room', () => {
  render(<Button>打开</Button>)
  const onClose = vi.fn()
  const popup = (place: () => boolean) => (
    <Popup trigger={button('打开')} dismissOn={['pointerdown']} place={place} onClose={onClose}>
      <Button>选项</Button>
    </Popup>
  )
  const { rerender } = render(popup(() => true))
  // These events do not bubble, so a listener on an ancestor hears them only in the capture phase.
  for (const target of [button('选项'), button('打开')]) target.dispatchEvent(new Event('pointerdown'))
  expect(onClose).not.toHaveBeenCalled()
  document.body.dispatchEvent(new Event('pointerdown'))
  rerender(popup(() => false))
  // One call comes from the press outside, the other from `place` answering false; the argument is
  // false as no key was involved.
  expect(onClose.mock.calls).toEqual([[false], [false]])
})

// Readable sentences pass, with a leading code cut off. Bare codes and system errors give way to
// the fallback, and a full disk adds advice to it.
it.each([
  [{ ok: false, error: '画布保存失败。' }, '画布保存失败。'],
  [new Error('CANVAS_BUSY: 画布正在保存。'), '画布正在保存。'],
  [{ ok: false, error: 'CLOUD_AUTH_RESPONSE_INVALID' }, '请重试。'],
  [new Error("EACCES: permission denied, open '/项目/画布.json'"), '请重试。'],
  [{ message: 'ENOSPC: write', code: 'ENOSPC' }, '请重试。磁盘空间不足，请清理空间后重试。'],
  [undefined, '请重试。'],
])('a user reads %o as "%s"', (failure, sentence) => {
  expect(userSentence(failure, '请重试。')).toBe(sentence)
})
