/*
 * Serves jobs that take PNG stills out of an MP4 given as bytes. The mode decides which kinds of
 * frame are captured, and they are taken one after another, each from a freshly opened video on
 * the same object URL. A video outside the size or length limits fails the whole job.
 */
import {
  FRAME_KINDS_OF_MODE,
  type FrameJob,
  type FrameKind,
  isFrameMode,
  type ViewBridge,
} from '#shared/media/decoding/jobs.ts'
import { MEDIA_LIMITS } from '#shared/media/decoding/limits.ts'
import { serveJob } from '../serve-job.ts'
import { drawVideoAt, openVideo } from '../video-element.ts'

declare const tessaryFrameCapture: ViewBridge<FrameJob>

/** The very end lies behind the last picture; this is inside it at any frame rate. */
const BEFORE_THE_END_SECONDS = 0.001

async function captureV2VideoFrameDataUrl(address: string, kind: FrameKind) {
  const video = await openVideo(address)
  const { videoWidth: width, videoHeight: height, duration: durationSeconds } = video
  const fits = Math.max(width, height) <= MEDIA_LIMITS.maxDimension && width * height <= MEDIA_LIMITS.maxPixels
  // An unknown duration is NaN and fails the first comparison; an endless one fails the second.
  const isShortEnough = durationSeconds > 0 && durationSeconds * 1000 <= MEDIA_LIMITS.maxVideoMs
  if (!fits || !isShortEnough) throw new Error('VIDEO_OUT_OF_BOUNDS')
  // For a video of 5 seconds the last frame is taken at 4.999.
  const capturedAtSeconds = kind === 'first' ? 0 : Math.max(0, durationSeconds - BEFORE_THE_END_SECONDS)
  const dataUrl = (await drawVideoAt(video, capturedAtSeconds)).toDataURL('image/png')
  return { kind, capturedAtSeconds, durationSeconds, width, height, dataUrl }
}

serveJob(tessaryFrameCapture, async ({ bytes, mode }) => {
  if (!isFrameMode(mode)) throw new Error('FRAME_MODE')
  const address = URL.createObjectURL(new Blob([bytes], { type: 'video/mp4' }))
  try {
    const frames = []
    for (const kind of FRAME_KINDS_OF_MODE[mode]) frames.push(await captureV2VideoFrameDataUrl(address, kind))
    return { frames }
  } finally {
    // Revoked only after all frames are done, since each capture opens the address again.
    URL.revokeObjectURL(address)
  }
})
