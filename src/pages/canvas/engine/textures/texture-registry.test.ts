import { Texture } from 'pixi.js'
import { describe, expect, it, vi } from 'vitest'
import { errorCode } from '#shared/kit/errors.ts'
import { captureVideoPoster } from './texture-loader.ts'
import { createTextureRegistry } from './texture-registry.ts'

function setUp() {
  const loads: { url: string; finish: (texture: Texture | null) => void }[] = []
  const destroyed: Texture[] = []
  const clock = { now: 0 }
  const registry = createTextureRegistry({
    hooks: {
      loadTexture: ({ sourceUrl: url }) => new Promise((finish) => loads.push({ url, finish })),
      destroyTexture: (texture) => void destroyed.push(texture),
      now: () => clock.now,
    },
  })
  const prepare = async (resourceId: string, source: string, generation = 0, sourceUrl = source) =>
    (
      await registry.prepare({
        resourceId,
        generation,
        kind: 'image-texture',
        sourceIdentity: source,
        sourceUrl,
      })
    ).status
  async function finish(index: number, texture: Texture | null = new Texture()) {
    await settle()
    loads[index]?.finish(texture)
    await settle()
    return texture
  }
  const present = (resourceId: string, generation = 0) =>
    registry.present({ resourceId, generation, frameId: 1 }).status
  const sweepAt = (now: number) => {
    clock.now = now
    return registry.enforceBudgets({ 'image-texture': 0 })
  }
  return { registry, loads, destroyed, prepare, finish, present, sweepAt }
}

const settle = () => new Promise((resolve) => setTimeout(resolve))

describe('texture registry', () => {
  it('loads six at a time in order of arrival; a released waiter takes no turn', async () => {
    const { registry, loads, prepare, finish } = setUp()
    const results = Array.from('0123456789', (name) => prepare(name, name))
    registry.releaseResource('6')
    await finish(2)
    expect(loads.map(({ url }) => url).join('')).toBe('0123457')
    expect([await results[2], await results[6]]).toEqual(['ready', 'failed'])
  })

  it('shares one texture between slots and frees it a grace after the last one lets go', async () => {
    const { registry, loads, destroyed, prepare, finish, present, sweepAt } = setUp()
    void prepare('a', 'picture')
    void prepare('b', 'picture')
    const texture = await finish(0)
    expect([loads.length, present('a'), present('b'), registry.getCleanupDelayMs()]).toEqual([
      1,
      'presented',
      'presented',
      null,
    ])
    expect([await prepare('a', 'picture'), await prepare('a', 'other')]).toEqual([
      'already-ready',
      'generation-conflict',
    ])
    registry.releaseResource('a')
    expect(await prepare('a', 'picture', 1)).toBe('stale-generation')
    await sweepAt(30_000)
    expect(registry.getPresentedTexture('b')).toBe(texture)
    registry.releaseResource('b')
    await sweepAt(59_999)
    expect([destroyed.length, registry.getCleanupDelayMs()]).toEqual([0, 1])
    await sweepAt(60_000)
    expect(destroyed).toHaveLength(1)
    expect(registry.getSnapshot()).toMatchObject({ entryCount: 0, resourceSlotCount: 0, sharedSourceCount: 0 })
  })

  it('reads a file once for all sources that had asked by then, and anew for a later one', async () => {
    const { registry, loads, destroyed, prepare, finish, present, sweepAt } = setUp()
    const results = ['a', 'b'].map((name) => prepare(name, name, 0, 'file'))
    const texture = await finish(0)
    expect([await Promise.all(results), present('a'), present('b')]).toEqual([
      ['ready', 'ready'],
      'presented',
      'presented',
    ])
    void prepare('c', 'c', 0, 'file')
    await finish(1)
    expect([loads.length, present('c')]).toEqual([2, 'presented'])
    registry.releaseResource('a')
    await sweepAt(30_000)
    expect([destroyed, registry.getPresentedTexture('b')]).toEqual([[], texture])
    registry.releaseResource('b')
    await sweepAt(60_000)
    expect(destroyed).toEqual([texture])
  })

  it('keeps the shown picture through a failure, retries, and never lets an older answer overtake', async () => {
    const { registry, prepare, finish, present } = setUp()
    void prepare('a', 'first')
    const first = await finish(0)
    present('a')
    const [slow, broken] = [prepare('a', 'slow', 1), prepare('a', 'newest', 2)]
    await finish(2, null)
    expect(await broken).toBe('failed')
    expect(registry.getPresentedTexture('a')).toBe(first)
    void prepare('a', 'newest', 2)
    const newest = await finish(3)
    present('a', 2)
    await finish(1)
    expect([await slow, present('a', 1)]).toEqual(['stale-generation', 'stale-generation'])
    expect(registry.getPresentedTexture('a')).toBe(newest)
  })

  it('destroys a texture that arrives after disposal', async () => {
    const { registry, destroyed, prepare, finish } = setUp()
    const late = prepare('a', 'late')
    await settle()
    const disposal = registry.dispose()
    await finish(0)
    await disposal
    expect([await late, destroyed.length]).toEqual(['failed', 1])
    await expect(prepare('b', 'next')).rejects.toThrow('RENDERER_TEXTURE_REGISTRY_DISPOSED')
  })
})

it.each([
  [3840, 2160, '1024x576'],
  [8192, 1024, '1024x128'],
  [5000, 4000, 'RENDERER_VIDEO_POSTER_SIZE'],
])('makes of a %i × %i video the poster %s, and lets go of the video', async (videoWidth, videoHeight, expected) => {
  const video = Object.assign(new EventTarget(), {
    videoWidth,
    videoHeight,
    readyState: 2,
    pause() {},
    removeAttribute() {},
    load: vi.fn<() => void>(),
  })
  const canvas = Object.assign(document.createElement('canvas'), { getContext: () => ({ drawImage() {} }) })
  vi.spyOn(document, 'createElement').mockImplementation((tag) => (tag === 'video' ? video : canvas) as HTMLElement)
  const poster = captureVideoPoster('blob:video', new AbortController().signal)
  video.dispatchEvent(new Event('loadeddata'))
  expect(await poster.then(({ width, height }) => `${width}x${height}`, errorCode)).toBe(expected)
  expect(video.load).toHaveBeenCalled()
})
