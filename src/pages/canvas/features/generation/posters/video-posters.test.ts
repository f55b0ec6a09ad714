/*
 * Follows four video nodes through the poster sync to show sharing, the limit of two, cancelling
 * and the memory of failures together.
 */
import { expect, it, vi } from 'vitest'
import { testAsset, testNode, testSession } from '#shared/canvas/testing.ts'
import { createVideoThumbnailSync } from './video-posters.ts'

it('asks once for each source, a few at a time, never again after a failure, and drops what left the view', async () => {
  const video = (id: string, source: string) =>
    testNode('video', id, { data: { generatedAsset: testAsset(source, 'video') } })
  const { session } = testSession({
    nodes: [video('a', 'one'), video('b', 'one'), video('c', 'broken'), video('d', 'late')],
  })
  const asked = new Map<string, (path: string) => void>()
  const requestPoster = vi.fn(
    ({ fileName }: { fileName: string }) => new Promise<string>((answer) => asked.set(fileName, answer)),
  )
  const posters = createVideoThumbnailSync(session, requestPoster)

  // Nodes a and b share one job, so `one` and `broken` take both places and `late` has to wait.
  posters.sync(['a', 'b', 'c', 'd'])
  // This gives up a and d. The job for `one` goes on for b, and the one for `late` is gone before
  // it starts.
  posters.sync(['b', 'c'])
  asked.get('one.mp4')!('/posters/one.jpg')
  asked.get('broken.mp4')!('')
  // Lets the promise callbacks finish, so that b has its poster and c is marked as failed before
  // the next sync.
  await new Promise((resolve) => setTimeout(resolve))
  posters.sync(['b', 'c'])

  expect(requestPoster).toHaveBeenCalledTimes(2)
  const posterOf = session
    .readDraft()
    .nodes.map(({ data }) => ('generatedAsset' in data ? data.generatedAsset?.thumbnailPath : ''))
  // Node a gets no poster although its source has one, because its own request was cancelled.
  expect(posterOf).toEqual([undefined, '/posters/one.jpg', undefined, undefined])
})
