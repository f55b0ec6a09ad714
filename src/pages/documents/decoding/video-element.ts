import { pause } from '#shared/kit/waiting.ts'

function reached(video: HTMLVideoElement, event: 'loadeddata' | 'seeked'): Promise<unknown> {
  return new Promise((resolve, reject) => {
    video.addEventListener(event, resolve, { once: true })
    video.addEventListener('error', reject, { once: true })
  })
}

/** A video with its first picture decoded. Rejects a file that cannot be played or has no picture. */
export async function openVideo(address: string): Promise<HTMLVideoElement> {
  const video = Object.assign(document.createElement('video'), { muted: true, preload: 'auto', src: address })
  await reached(video, 'loadeddata')
  if (video.videoWidth === 0 || video.videoHeight === 0) throw new Error('VIDEO_WITHOUT_PICTURE')
  return video
}

const LONGEST_PICTURE_WAIT_MS = 500
const PICTURE_CHECK_MS = 2

/** In microseconds. */
function timeOfPicture(video: HTMLVideoElement): number {
  const picture = new VideoFrame(video)
  const { timestamp } = picture
  picture.close()
  return timestamp
}

/** On a busy machine the event can come before the picture does. What would be drawn is then still the earlier one. */
async function seek(video: HTMLVideoElement, seconds: number): Promise<void> {
  const earlier = timeOfPicture(video)
  video.currentTime = seconds
  await reached(video, 'seeked')
  const deadline = performance.now() + LONGEST_PICTURE_WAIT_MS
  const isThere = () => seconds * 1_000_000 === earlier || timeOfPicture(video) !== earlier
  while (!isThere() && performance.now() < deadline) await pause(PICTURE_CHECK_MS)
}

export async function drawVideoAt(video: HTMLVideoElement, seconds: number, scale = 1): Promise<HTMLCanvasElement> {
  await seek(video, seconds)
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(video.videoWidth * scale))
  canvas.height = Math.max(1, Math.round(video.videoHeight * scale))
  const context = canvas.getContext('2d')!
  context.imageSmoothingQuality = 'high'
  context.drawImage(video, 0, 0, canvas.width, canvas.height)
  return canvas
}
