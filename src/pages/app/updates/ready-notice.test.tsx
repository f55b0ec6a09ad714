/*
 * Renders a bare component around useReadyNotice with faked timers and counts the notices sent at
 * first, as time passes and after the page name changes.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { render } from '#pages/ui/testing.tsx'
import { useReadyNotice } from './ready-notice.ts'

it('says at once that the interface is up, again when that may not have been kept, and anew from the next page', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const bridge = { notifyReady: vi.fn() }
  function Page({ name }: { readonly name: string }) {
    useReadyNotice(bridge, name)
    return null
  }
  const { rerender } = render(<Page name="sign-in" />)
  expect(bridge.notifyReady).toHaveBeenCalledTimes(1)
  // The repeats due after 2 and 6 seconds have run, those after 15 and 40 have not.
  vi.advanceTimersByTime(10_000)
  expect(bridge.notifyReady).toHaveBeenCalledTimes(3)
  rerender(<Page name="interface" />)
  expect(bridge.notifyReady).toHaveBeenCalledTimes(4)
  // Four repeats for the new page; had the first page's remaining two not been cleared, the count
  // would be ten.
  vi.advanceTimersByTime(120_000)
  expect(bridge.notifyReady).toHaveBeenCalledTimes(8)
})
