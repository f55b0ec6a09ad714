import type { MediaJob, ViewBridge } from '#shared/media/decoding/jobs.ts'
import { serveJob } from '../serve-job.ts'
import { decodeAudio } from './decode-audio.ts'
import { decodeMp4 } from './decode-mp4.ts'

declare const tessaryMediaDecoder: ViewBridge<MediaJob>

serveJob(tessaryMediaDecoder, async ({ bytes, expected }) => {
  // The decoders take a whole buffer, which is how bytes arrive: a copy of a large video would cost much.
  const whole = bytes as Uint8Array<ArrayBuffer>
  return { facts: await (expected.kind === 'audio' ? decodeAudio(whole, expected) : decodeMp4(whole, expected)) }
})
