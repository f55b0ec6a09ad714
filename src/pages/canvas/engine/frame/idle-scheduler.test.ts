/*
 * Uses fake timers to check when postponed work runs: first the idle scheduler with bare event
 * targets, then the scene signature store, which holds back a moved view in the same way.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { selectOnly } from '#shared/canvas/scene/selection.ts'
import { IDLE_INTERACTION } from '#shared/canvas/scene/snapshot.ts'
import { testNode, testSession } from '../testing.ts'
import { createIdleScheduler } from './idle-scheduler.ts'
import { createSceneSignatureStore } from './scene-signature-store.ts'

beforeEach(() => void vi.useFakeTimers())

describe('idle work', () => {
  it('waits for quiet after wheel and Space, tries again when busy, and never repeats a target', async () => {
    const [surface, page] = [new EventTarget(), new EventTarget()]
    // The first run answers "not yet" and every later one counts as done.
    const onIdle = vi.fn<() => boolean>().mockReturnValueOnce(false).mockReturnValue(true)
    const idle = createIdleScheduler({ delayMs: 200, isInteractionActive: () => false, onIdle })
    // Answers the total of calls so far. The asynchronous advance also lets microtasks run,
    // through which wheel and keyup resume the timer.
    const runsAfter = async (target: EventTarget, event: Event, waitMs: number) => {
      target.dispatchEvent(event)
      await vi.advanceTimersByTimeAsync(waitMs)
      return onIdle.mock.calls.length
    }
    idle.bindInputBoundaries(surface, page)
    idle.request('view')
    expect(await runsAfter(surface, new Event('wheel'), 150)).toBe(0)
    // 300 ms after the first wheel but only 150 after the second, which started the delay of 200
    // anew.
    expect(await runsAfter(surface, new Event('wheel'), 150)).toBe(0)
    expect(await runsAfter(page, new KeyboardEvent('keydown', { code: 'Space' }), 1000)).toBe(0)
    // Releasing Space leads to the first run, which answers false. The rest of the 1,000 ms brings
    // no second try, as that needs another input boundary.
    expect(await runsAfter(page, new KeyboardEvent('keyup', { code: 'Space' }), 1000)).toBe(1)
    expect(await runsAfter(page, new Event('pointerup'), 200)).toBe(2)
    idle.request('view')
    // The target is the one just completed, so neither the request nor the input starts anything.
    expect(await runsAfter(page, new Event('pointerup'), 1000)).toBe(2)
  })

  it('publishes a selection at once, and a moved view only when the pan is over', () => {
    const { sceneStore, edit } = testSession({ nodes: [testNode('a', 0, 0)] })
    const { viewport, selection } = sceneStore.getSnapshot()
    const store = createSceneSignatureStore({ sceneStore, delayMs: 200 })
    store.setEnabled(true)
    const listener = vi.fn<() => void>()
    store.subscribe(listener)
    edit(
      { interaction: { kind: 'panning', gestureId: 'pan' }, selection: selectOnly(selection, { nodeIds: ['a'] }) },
      'transient',
    )
    edit({ viewport: { ...viewport, x: 50 } }, 'transient')
    vi.advanceTimersByTime(1000)
    // The one call is for the selection; the moved view waits however long the pan lasts.
    expect(listener).toHaveBeenCalledTimes(1)
    edit({ interaction: IDLE_INTERACTION }, 'transient')
    vi.advanceTimersByTime(200)
    expect(listener).toHaveBeenCalledTimes(2)
  })
})
