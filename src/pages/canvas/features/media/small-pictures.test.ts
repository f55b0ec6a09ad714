/*
 * Checks the memory of small pictures against a fake clock, a storage kept in a Map and a bridge
 * that records each path it is asked for. Openings made from one setUp share that storage, so a
 * second one finds what the first remembered.
 */
import { expect, it, vi } from 'vitest'
import { createSmallPictures } from './small-pictures.ts'

function setUp() {
  vi.useFakeTimers()
  const stored = new Map<string, string>()
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  }
  const asked: string[] = []
  const state = { answers: true }
  const bridge = {
    ensureCanvasImageThumbnail: ({ sourceFilePath }: { readonly sourceFilePath: string }) => {
      asked.push(sourceFilePath)
      const cardPath = `/cache/${asked.length}.png`
      // With answers off the request never settles, so only the time limit in find can end the
      // wait.
      return state.answers
        ? Promise.resolve({ ok: true, contentSha256: '', thumbnailPath: '', cardPath } as const)
        : new Promise<never>(() => {})
    },
  }
  return { asked, state, stored, open: () => createSmallPictures(bridge, storage) }
}

it('makes copies of large pictures once the canvas rests, and finds them at the next opening', async () => {
  const { asked, open } = setUp()
  const first = open()
  first.noteLarge('file:///p/a%20b.png')
  await vi.advanceTimersByTimeAsync(2000)
  first.noteLarge('file:///p/c.png')
  await vi.advanceTimersByTimeAsync(2000)
  // The second picture, noted at 2000, restarts the 3000 ms rest: nothing is due at 4000, and both
  // are made by 6000.
  expect(asked).toEqual([])
  await vi.advanceTimersByTimeAsync(2000)
  expect(asked).toEqual(['/p/a b.png', '/p/c.png'])

  const next = open()
  // This is the third request, hence 3.png; the unknown picture is not asked for at all.
  expect(await next.find('file:///p/c.png')).toBe('file:///cache/3.png')
  expect(await next.find('file:///p/unknown.png')).toBe('')
  expect(asked).toHaveLength(3)
})

it('lets the original be read when the copy takes long, and makes none for a canvas that was left', async () => {
  const { asked, state, open } = setUp()
  const pictures = open()
  pictures.noteLarge('file:///p/a.png')
  await vi.advanceTimersByTimeAsync(4000)
  state.answers = false
  const found = pictures.find('file:///p/a.png')
  await vi.advanceTimersByTimeAsync(2000)
  expect(await found).toBe('')

  // Leaving during the rest ends the pause, so b.png is not requested.
  pictures.noteLarge('file:///p/b.png')
  pictures.dispose()
  await vi.advanceTimersByTimeAsync(9000)
  expect(asked).toEqual(['/p/a.png', '/p/a.png'])
})

it('starts without any when what it had stored is damaged', async () => {
  const { stored, open } = setUp()
  stored.set('tessary.canvas-v3.small-pictures.v1', '[1,')
  expect(await open().find('file:///p/a.png')).toBe('')
})
