/*
 * Checks three parts of the canvas core without a real engine. The flush coordinator gets editors
 * registered by hand, the presented-frame source follows plain number stores, and the input guard
 * runs in a small rendered component.
 */
import { expect, it } from 'vitest'
import { testDraft } from '#shared/canvas/testing.ts'
import { createStore } from '#shared/kit/store.ts'
import { button, click, render } from '#pages/ui/testing.tsx'
import { createDraftFlushCoordinator } from './draft-flush.ts'
import { useCanvasInputGuard } from './input-guard.ts'
import { createPresentedFrameSource, type FramePresenter } from './presented-frames.ts'

it('asks every editor to write, though one is blocked, and keeps a successor when its predecessor withdraws', () => {
  const { register, tryFlush } = createDraftFlushCoordinator(testDraft)
  const written: string[] = []
  const withdrawText = register('text', () => false)
  // `void` drops the number that push returns; an editor that answers nothing counts as having
  // written.
  const withdrawFirstTable = register('table', () => void written.push('first'))
  register('table', () => void written.push('second'))
  // Released after the second table has taken its place, so this must remove nothing, or 'second'
  // would not be written below.
  withdrawFirstTable()
  expect([tryFlush().status, written]).toEqual(['blocked', ['second']])
  withdrawText()
  expect(tryFlush().status).toBe('flushed')
})

it('follows the presented frames of whichever layer is mounted', () => {
  const layerOver = ({ getSnapshot, subscribe }: ReturnType<typeof createStore<number>>): FramePresenter => ({
    getPresentedFrame: () => null,
    getPresentedGroupFrame: () => null,
    getPresentedFrameRevision: getSnapshot,
    subscribePresentedFrames: subscribe,
  })
  const [first, second, mounted] = [createStore(10), createStore(20), createStore<FramePresenter | null>(null)]
  const source = createPresentedFrameSource(mounted, mounted.getSnapshot)
  const heard: number[] = []
  source.subscribe(() => heard.push(source.getRevision()))
  mounted.set(layerOver(first))
  first.set(11)
  mounted.set(layerOver(second))
  first.set(12)
  second.set(21)
  // Mounting gives 10 and 20, and 11 comes while the first layer is mounted. 12 is missing because
  // that layer had been replaced by then.
  expect(heard).toEqual([10, 11, 20, 21])
})

it('takes the focus and swallows clicks only while blocked', async () => {
  let clicks = 0
  const Area = ({ blocked }: { readonly blocked: boolean }) => (
    <div {...useCanvasInputGuard(blocked).events}>
      <button onClick={() => (clicks += 1)}>运行</button>
    </div>
  )
  const { rerender } = render(<Area blocked={false} />)
  button('运行').focus()
  await click(button('运行'))
  rerender(<Area blocked />)
  await click(button('运行'))
  // Only the click before the block was counted, and the focus has left the button for the body.
  expect([clicks, document.activeElement]).toEqual([1, document.body])
})
