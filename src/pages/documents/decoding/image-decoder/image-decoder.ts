/*
 * Checks that WebP bytes really decode to the size the job claims, and answers with that size
 * rather than with pixels. The job's shape and limits are tested before decoding, so an oversized
 * claim is refused without that work.
 */
import type { PixelSize, ViewBridge, WebpJob } from '#shared/media/decoding/jobs.ts'
import { IMAGE_LIMITS } from '#shared/media/decoding/limits.ts'
import { exactRecord, refuse, safeInteger } from '#shared/kit/records.ts'
import { serveJob } from '../serve-job.ts'

declare const tessaryImageDecoder: ViewBridge<WebpJob>

const fail = refuse('IMAGE_DECODE')

function checkJob(job: WebpJob): void {
  exactRecord(job, ['id', 'bytes', 'width', 'height'], fail)
  if (!(job.bytes instanceof Uint8Array)) fail()
  safeInteger(job.bytes.length, { min: 1, max: IMAGE_LIMITS.maxBytes }, fail)
  for (const side of [job.width, job.height]) safeInteger(side, { min: 1, max: IMAGE_LIMITS.maxDimension }, fail)
  // Needed besides the limit per side, because two permitted sides can still multiply to too many
  // pixels.
  if (job.width * job.height > IMAGE_LIMITS.maxPixels) fail()
}

async function decodeWebp(job: WebpJob): Promise<PixelSize> {
  checkJob(job)
  const { bytes, width, height } = job
  const picture = await createImageBitmap(new Blob([bytes], { type: 'image/webp' }))
  try {
    if (picture.width !== width || picture.height !== height) fail()
    const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true }) ?? fail()
    context.drawImage(picture, 0, 0)
    // Reading the pixels back forces a real draw; RGBA takes four bytes each, so 2 by 3 must give
    // 24.
    if (context.getImageData(0, 0, width, height).data.length !== width * height * 4) fail()
    return { width, height }
  } finally {
    picture.close()
  }
}

serveJob(tessaryImageDecoder, decodeWebp)
