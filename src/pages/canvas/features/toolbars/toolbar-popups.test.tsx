import { act } from 'react'
import { expect, it, onTestFinished, vi } from 'vitest'
import { button, click, press, render } from '#pages/ui/testing.tsx'
import { anchorAt } from '../menus/popup-anchor.ts'
import { boxedElement } from '../../testing.ts'
import type { BatchResult } from './commands/downloads.ts'
import { useToolbarRequests } from './frame/use-toolbar-requests.ts'
import { VideoFrameMenu } from './node/video-frame-menu.tsx'
import { GroupArrangeMenu, GroupColorMenu } from './selection/group-menus.tsx'

const popup = () => document.querySelector<HTMLElement>('[role="menu"]')!

function menuProps(toolbarSide = 'above') {
  const workspace = boxedElement('canvas-v3-workspace', 0, 0, 1000, 600)
  const trigger = boxedElement('', 500, 300, 32, 32)
  trigger.dataset.placement = toolbarSide
  workspace.append(trigger)
  document.body.append(workspace)
  onTestFinished(() => workspace.remove())
  const anchor = { ...anchorAt(trigger, () => {}), onClose: vi.fn() }
  return { anchor, onChoose: vi.fn(), onCanvasShortcut: vi.fn() }
}

it.each(['above', 'below'])('opens a popup %s a toolbar that lies on that side', (side) => {
  render(<GroupArrangeMenu {...menuProps(side)} />)
  expect({ ...popup().dataset }).toMatchObject({ positioned: 'true', side })
})

it.each<[string, KeyboardEventInit, boolean, string[]]>([
  ['Escape', {}, true, []],
  ['Tab', { shiftKey: true }, true, []],
  ['z', { ctrlKey: true }, false, ['history-undo']],
  ['y', { metaKey: true }, false, ['history-redo']],
  [' ', { code: 'Space' }, false, ['space-pan']],
])('closes a group menu on "%s" %o', (key, modifiers, restoresFocus, handedBack) => {
  const props = menuProps()
  render(<GroupArrangeMenu {...props} />)
  press(key, modifiers)
  expect(props.anchor.onClose.mock.calls).toEqual([[restoresFocus]])
  expect(props.onCanvasShortcut.mock.calls.flat()).toEqual(handedBack)
})

it('starts on the current colour, wraps round the palette, and passes none for the default', async () => {
  const props = menuProps()
  render(<GroupColorMenu {...props} colorId="red" />)
  expect(document.activeElement).toBe(button('红色，当前颜色'))
  press('End')
  press('ArrowRight')
  await click(document.activeElement as HTMLElement)
  expect(props.onChoose.mock.calls).toEqual([[null]])
})

it('offers only to stop a running extraction, and keeps the keyboard when that ends', () => {
  const props = { anchor: menuProps().anchor, hasPending: true, onSelect: vi.fn() }
  const { rerender } = render(<VideoFrameMenu {...props} busy />)
  expect(popup().textContent).toBe('停止抽帧')
  press('ArrowDown')
  rerender(<VideoFrameMenu {...props} busy={false} />)
  press('ArrowUp')
  expect(document.activeElement).toBe(button('接回上次结果'))
})

it('runs one action at a time, and drops the result that was meant for the selection before', async () => {
  const answers: ((result: BatchResult) => void)[] = []
  function Toolbar({ subject }: { readonly subject: string }) {
    const { run, message } = useToolbarRequests(subject)
    const download = () => run('download', () => new Promise((resolve) => answers.push(resolve)))
    return (
      <button aria-label="下载" onClick={download}>
        {message && `${message.tone} ${message.text}`}
      </button>
    )
  }
  const { container, rerender } = render(<Toolbar subject="first" />)
  await click(button('下载'))
  await click(button('下载'))
  rerender(<Toolbar subject="second" />)
  await click(button('下载'))
  expect(answers).toHaveLength(2)
  await act(async () => answers[1]!({ status: 'partial', message: '失败 1 个' }))
  await act(async () => answers[0]!({ status: 'success', message: '已下载 2 个' }))
  expect(container.textContent).toBe('partial 失败 1 个')
})
