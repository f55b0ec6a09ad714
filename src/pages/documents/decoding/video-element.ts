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

export async function drawVideoAt(video: HTMLVideoElement, seconds: number, scale = 1): Promise<HTMLCanvasElement> {
  video.currentTime = seconds
  await reached(video, 'seeked')
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(video.videoWidth * scale))
  canvas.height = Math.max(1, Math.round(video.videoHeight * scale))
  const context = canvas.getContext('2d')!
  context.imageSmoothingQuality = 'high'
  context.drawImage(video, 0, 0, canvas.width, canvas.height)
  return canvas
}
