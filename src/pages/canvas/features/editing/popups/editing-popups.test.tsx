/*
 * Tests the table menu and the text-or-table menu through the popup that they share. Boxed
 * elements stand for workspace and trigger, so that placement has sizes to work with. The tests
 * then check fit, keys, one request at a time and the message or closing after each result.
 */
import { act } from 'react'
import { expect, it, onTestFinished, vi } from 'vitest'
import { DEFAULT_TEXT_LAYOUT } from '#shared/canvas/draft/text-layout.ts'
import { button, click, press, render } from '#pages/ui/testing.tsx'
import { readTableCommandState } from '../../table/model/table-commands.ts'
import { boxedElement } from '#pages/canvas/testing.ts'
import type { EditResult } from '../edit-result.ts'
import { TableToolbarMenu } from './table-toolbar-menu.tsx'
import { TextTableMenu } from './text-table-menu.tsx'

/**
 * Read without an editor and without an active cell, which decides the commands that the menus
 * offer as enabled.
 */
const state = readTableCommandState(null, { activeCell: null, fullscreen: false })
const popup = () => document.querySelector<HTMLElement>('[role="dialog"]')!
const message = () => document.querySelector('[role="status"]')?.textContent

function anchorIn(width: number, height: number) {
  const [workspaceElement, trigger] = [boxedElement('', 0, 0, width, height), boxedElement('', 50, 10, 32, 32)]
  document.body.append(workspaceElement, trigger)
  // Both elements are appended to the body by hand, so they are removed by hand when the test
  // ends.
  onTestFinished(() => [workspaceElement, trigger].forEach((element) => element.remove()))
  return { nodeId: 'a', workspaceElement, trigger, preferredSide: 'above' as const, onClose: vi.fn() }
}

// The last row leaves no room: the trigger spans 10 to 42 of 56, so 10 pixels lie above and 14
// below, less than the clearance of 16. The popup closes with false, and its column flag was never
// set.
it.each([
  [1000, 600, 'false', []],
  [200, 600, 'true', []],
  [1000, 56, undefined, [[false]]],
])('fits a workspace of %d by %d, or closes', (width, height, singleColumn, closings) => {
  const anchor = anchorIn(width, height)
  render(<TableToolbarMenu {...anchor} section="more" state={state} onCommand={vi.fn()} />)
  expect([popup().dataset.singleColumn, anchor.onClose.mock.calls]).toEqual([singleColumn, closings])
})

it('runs one table command at a time and shows its result', async () => {
  // Holds the resolver of the pending command, so the test decides when the first export ends.
  let finish = (_result: EditResult) => {}
  const onCommand = vi.fn(() => new Promise<EditResult>((resolve) => (finish = resolve)))
  render(<TableToolbarMenu {...anchorIn(1000, 600)} section="more" state={state} onCommand={onCommand} />)
  await click(button('导出 CSV'))
  // Clicked while the first export is still pending, so the expected calls below contain the CSV
  // command alone.
  await click(button('导出 Markdown'))
  await act(async () => finish({ status: 'success', message: 'CSV 已导出' }))
  expect([onCommand.mock.calls, message()]).toEqual([[[{ kind: 'export', format: 'csv' }]], 'CSV 已导出'])
})

it('moves the focus past disabled controls and closes on Escape', () => {
  const anchor = anchorIn(1000, 600)
  render(<TableToolbarMenu {...anchor} section="structure" state={state} onCommand={vi.fn()} />)
  // Shift+Tab walks backwards and must land on an enabled control.
  press('Tab', { shiftKey: true })
  expect(document.activeElement).toBe(button('添加列'))
  press('Escape')
  // Escape closes with true, unlike the closing for lack of room, which passes false.
  expect(anchor.onClose.mock.calls).toEqual([[true]])
})

// The first row chooses the mode that is already current. Its request would reject, so closing
// without a message shows that it was not made. The other rows cover success, a canceled switch,
// an error with an empty message, which gets the fallback sentence, and a rejection.
it.each<[string, () => Promise<EditResult>, string | undefined]>([
  ['文字', () => Promise.reject(new Error('not asked')), undefined],
  ['表格', async () => ({ status: 'success' }), undefined],
  ['表格', async () => ({ status: 'canceled' }), '当前选择已经变化，请重新选中节点后再试'],
  ['表格', async () => ({ status: 'error', message: '' }), '模式切换未完成'],
  ['表格', () => Promise.reject(new Error('broken')), '模式切换未完成，请重试'],
])('closes after the choice %s, or tells why not (%#)', async (choice, onModeSelect, expected) => {
  const anchor = anchorIn(1000, 600)
  const requests = { onModeSelect, onTextLayoutPatch: vi.fn() }
  render(<TextTableMenu {...anchor} {...requests} section="mode" mode="text" textLayout={DEFAULT_TEXT_LAYOUT} />)
  await click(button(choice))
  // A message and a closing exclude each other: with a sentence expected the popup stays open,
  // without one it closes once.
  expect([message(), anchor.onClose.mock.calls.length]).toEqual([expected, expected ? 0 : 1])
})
