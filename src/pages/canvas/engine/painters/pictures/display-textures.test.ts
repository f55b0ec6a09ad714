/*
 * Drives the texture manager with fake timers and a loader whose promises the tests settle by
 * hand, so that answers can come late, out of order or empty. `paint` stands for a repaint by the
 * owner, and `answer` settles a load by the order in which it was started.
 */
import { Texture } from 'pixi.js'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { createDisplayTextureManager, createTextureFields, TEXTURE_RETRY_DELAY_MS } from './display-textures.ts'
import { createPictureSprite } from './picture-sprite.ts'

function setUp() {
  vi.useFakeTimers()
  const loads: ((texture: Texture | null) => void)[] = []
  const reports: string[] = []
  const state = { ...createTextureFields(), nodeId: 'n', sprite: createPictureSprite(), disposed: false }
  let source = ''
  // Off by default, so `onVisualReady` does nothing and a test counts just the reports of its own
  // paints.
  let repaints = false
  function paint(next = source): void {
    source = next
    manager.requestTexture(state, {
      sourceUrl: source,
      sourceIdentity: source,
      sourceKey: 'k',
      kind: 'video-poster',
      production: true,
    })
  }
  const manager = createDisplayTextureManager({
    retryLimit: 2,
    loadTexture: () => new Promise((resolve) => loads.push(resolve)),
    onVisualReady: () => repaints && paint(),
    onProductionTextureStatus: ({ kind, sourceIdentity, status }) =>
      reports.push(`${kind} ${sourceIdentity} ${status}`),
  })
  onTestFinished(() => void manager.dispose())
  async function answer(index: number, texture: Texture | null, thenWaitMs = 0): Promise<void> {
    // Lets waiting promise callbacks run first, so that the load to be answered has been started
    // and stands in `loads`.
    await vi.advanceTimersByTimeAsync(0)
    loads[index]!(texture)
    await vi.advanceTimersByTimeAsync(thenWaitMs)
  }
  return { manager, state, loads, reports, paint, answer, repaintWhenAsked: () => (repaints = true) }
}

describe('display textures', () => {
  it('shows only the answer to the newest request, and confirms it at every repaint', async () => {
    const { state, loads, reports, paint, answer } = setUp()
    const newer = new Texture()
    // The empty address asks for nothing and the second `old` matches the request in flight, so
    // four paints start two loads.
    for (const source of ['', 'old', 'old', 'new']) paint(source)
    await answer(1, newer)
    // This answer belongs to an earlier generation than the one on the state, so it must change
    // neither sprite nor reports.
    await answer(0, new Texture())
    paint()
    expect(state.sprite.getTexture()).toBe(newer)
    expect([loads.length, reports]).toEqual([2, ['video-poster new ready', 'video-poster new ready']])
  })

  it('reports a failure once, after the last attempt, and tries again only when told to', async () => {
    const { manager, state, loads, reports, paint, answer, repaintWhenAsked } = setUp()
    repaintWhenAsked()
    paint('a')
    expect(manager.retryNodeTexture(state)).toBe(false)
    // The first of two attempts fails. After the delay the timer asks for a repaint, and that
    // paint starts the second load.
    await answer(0, null, TEXTURE_RETRY_DELAY_MS)
    expect(reports).toEqual([])
    // The second failure reaches the limit, so even ten times the delay brings no third load.
    await answer(1, null, 10 * TEXTURE_RETRY_DELAY_MS)
    expect([loads.length, reports]).toEqual([2, ['video-poster a failed']])
    expect(manager.retryNodeTexture(state)).toBe(true)
    await answer(2, new Texture())
    // The repaint that follows the load confirms `ready` once more, so only the two reports after
    // the failure are compared.
    expect(reports.slice(1, 3)).toEqual(['video-poster a retrying', 'video-poster a ready'])
  })

  it('shows a picture that another node has loaded in the same paint', async () => {
    const { manager, loads, paint, answer } = setUp()
    const texture = new Texture()
    paint('a')
    await answer(0, texture)
    const copy = { ...createTextureFields(), nodeId: 'copy', sprite: createPictureSprite(), disposed: false }
    // The copy has its own state and slot but the same address, so the loaded texture is shown
    // without a wait or a second load.
    manager.requestTexture(copy, { sourceUrl: 'a', sourceIdentity: 'a', sourceKey: 'k', kind: 'video-poster' })
    expect([copy.sprite.getTexture(), loads.length]).toEqual([texture, 1])
  })

  it('frees a released picture, and keeps a late answer off the sprite', async () => {
    const { manager, state, paint, answer } = setUp()
    const [shown, late] = [new Texture(), new Texture()]
    paint('a')
    await answer(0, shown)
    paint('b')
    await vi.advanceTimersByTimeAsync(0)
    manager.releaseDisplayState(state)
    // Ten seconds outlast the release grace of 2000 ms and the sweep delay of 3000 ms together, so
    // both textures have been freed by then.
    await answer(1, late, 10_000)
    expect([state.sprite.getTexture(), shown.destroyed, late.destroyed]).toEqual([null, true, true])
  })
})
