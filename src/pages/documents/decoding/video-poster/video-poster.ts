/*
 * Answers a poster job with a JPEG of an early picture of the video, or with no bytes when
 * encoding yields nothing.
 */
import type { PosterJob, ViewBridge } from '#shared/media/decoding/jobs.ts'
import { serveJob } from '../serve-job.ts'
import { drawVideoAt, openVideo } from '../video-element.ts'

declare const tessaryVideoPoster: ViewBridge<PosterJob>

const POSTER_MAX_EDGE = 720
const POSTER_QUALITY = 0.82
/** Many videos fade in from black. */
const POSTER_SECONDS = 0.1

serveJob(tessaryVideoPoster, async ({ address }) => {
  const video = await openVideo(address)
  // Shrinks but never enlarges: 1920 by 1080 gets 0.375 and becomes 720 by 405.
  const scale = Math.min(1, POSTER_MAX_EDGE / Math.max(video.videoWidth, video.videoHeight))
  // Clips shorter than 0.2 seconds use their middle.
  const canvas = await drawVideoAt(video, Math.min(POSTER_SECONDS, video.duration / 2), scale)
  const jpeg = await new Promise<Blob | null>((encoded) => canvas.toBlob(encoded, 'image/jpeg', POSTER_QUALITY))
  return { jpeg: await jpeg?.arrayBuffer() }
})
