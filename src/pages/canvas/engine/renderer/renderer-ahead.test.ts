/*
 * Checks when a renderer begun ahead can be taken, using fake timers and a stubbed Pixi renderer
 * so that no GPU is needed.
 */
import { WebGLRenderer } from 'pixi.js'
import { expect, it, vi } from 'vitest'
import { createRendererAhead } from './renderer-ahead.ts'

it('gives a begun renderer to one canvas, and neither one that failed nor one that waited for too long', async () => {
  vi.useFakeTimers()
  const init = vi.spyOn(WebGLRenderer.prototype, 'init').mockResolvedValue()
  vi.spyOn(WebGLRenderer.prototype, 'render').mockReturnValue()
  // As it does once the context is lost.
  const destroy = vi.spyOn(WebGLRenderer.prototype, 'destroy').mockImplementation(() => {
    throw new TypeError('no context')
  })
  const { begin, take } = createRendererAhead()
  async function takeAfter(milliseconds: number): Promise<boolean> {
    begin()
    await vi.advanceTimersByTimeAsync(milliseconds)
    return take({}) !== null
  }
  // At 10 ms the start delay of 30 ms has not passed. At 100 ms there is a renderer, and a second
  // `take` finds none.
  expect([await takeAfter(10), await takeAfter(100), take({})]).toEqual([false, true, null])
  // Started at 30 ms and kept for 20,000, it is dropped at 20,030.
  expect([await takeAfter(30_000), destroy.mock.calls.length]).toEqual([false, 1])
  init.mockRejectedValueOnce(new Error('no WebGL for the moment'))
  // The rejected start is cleared away, so the next `begin` can succeed.
  expect([await takeAfter(100), await takeAfter(100)]).toEqual([false, true])
})
