/*
 * Sends the idle generate button two clicks with the counts 1 and 2, as a browser does for a
 * double click, and expects one invocation.
 */
import { act } from 'react'
import { expect, it, vi } from 'vitest'
import { button, render } from '#pages/ui/testing.tsx'
import { ProductionActionButton } from './action-button.tsx'

it('takes a double click for one, which neither cancels what it began nor confirms a fee unread', () => {
  const onInvoke = vi.fn()
  render(<ProductionActionButton kind="image" state="idle" onInvoke={onInvoke} />)
  for (const detail of [1, 2])
    act(() => void button('生成图片').dispatchEvent(new MouseEvent('click', { bubbles: true, detail })))
  expect(onInvoke).toHaveBeenCalledOnce()
})
