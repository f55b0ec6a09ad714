import { pathToFileURL } from 'node:url'
import { createQueue } from '#shared/kit/waiting.ts'
import { createDecodeView, type ViewKind, type ViewNeeds } from '#main/media/decoding/views/decode-view.ts'
import type { PosterNeeds } from './video-poster.ts'

const POSTER_VIEW: ViewKind = {
  name: 'tessaryVideoPoster',
  page: 'video-poster.html',
  slots: 1,
  partition: (jobId) => `tessary-private-video-poster-${jobId}`,
  timeLimitMs: 30_000,
  terminates: true,
  codes: {
    unavailable: 'VIDEO_POSTER_UNAVAILABLE',
    timeout: 'VIDEO_POSTER_TIMEOUT',
    cancelled: 'VIDEO_POSTER_ABORTED',
    failed: 'VIDEO_POSTER_DECODE',
  },
}

/** Each video is decoded in a hidden page of its own, one at a time: a canvas may ask for dozens of posters at once. */
export function createPosterDrawer(needs: ViewNeeds): PosterNeeds['drawPoster'] {
  const view = createDecodeView(needs, POSTER_VIEW)
  const inTurn = createQueue()
  const draw = (address: string) => view.run({ address }, ({ jpeg }) => (jpeg instanceof Uint8Array ? jpeg : null))
  return (videoPath) => inTurn(() => draw(pathToFileURL(videoPath).href)).catch(() => null)
}
