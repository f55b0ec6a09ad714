// Draws one frame of the video whose address is the page's launch argument, and sends it to the main process.
import { POSTER_DRAWN } from '../../../shared/bridge/materials.ts'
import type { PageTransport } from '../../../shared/bridge/transport.ts'

declare const hostTransport: PageTransport

const POSTER_MAX_EDGE = 720
const POSTER_QUALITY = 0.82
/** Many videos fade in from black. */
const POSTER_SECONDS = 0.1

/**
 * Turns the next such event into a promise and rejects if the video reports an error first, so a
 * broken file does not leave the caller waiting.
 */
function reached(video: HTMLVideoElement, event: 'loadeddata' | 'seeked'): Promise<unknown> {
  return new Promise((resolve, reject) => {
    video.addEventListener(event, resolve, { once: true })
    video.addEventListener('error', reject, { once: true })
  })
}

async function drawPoster(address: string): Promise<Uint8Array | null> {
  const video = Object.assign(document.createElement('video'), { muted: true, preload: 'auto', src: address })
  await reached(video, 'loadeddata')
  const { videoWidth, videoHeight, duration } = video
  if (videoWidth === 0 || videoHeight === 0) return null
  // Half the duration caps the seek for very short clips: one of 0.08 seconds is drawn at 0.04,
  // not past its end.
  video.currentTime = Math.min(POSTER_SECONDS, duration / 2)
  await reached(video, 'seeked')

  // Capped at 1, so small videos are not enlarged. 1920 by 1080 gives 0.375 and a poster of 720 by
  // 405.
  const scale = Math.min(1, POSTER_MAX_EDGE / Math.max(videoWidth, videoHeight))
  const scaled = (length: number) => Math.max(1, Math.round(length * scale))
  const canvas = new OffscreenCanvas(scaled(videoWidth), scaled(videoHeight))
  const context = canvas.getContext('2d')!
  context.imageSmoothingQuality = 'high'
  context.drawImage(video, 0, 0, canvas.width, canvas.height)
  const jpeg = await canvas.convertToBlob({ type: 'image/jpeg', quality: POSTER_QUALITY })
  return new Uint8Array(await jpeg.arrayBuffer())
}

addEventListener('DOMContentLoaded', () => {
  // A failure is turned into null, the same result as for a video without a picture size, so the
  // receiver gets a message in these cases too.
  void drawPoster(hostTransport.launchArguments[0] ?? '')
    .catch(() => null)
    .then((jpeg) => hostTransport.send(POSTER_DRAWN.name, jpeg))
})
