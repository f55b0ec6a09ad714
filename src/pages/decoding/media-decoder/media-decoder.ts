import type { MediaJob, ViewBridge } from '../../../shared/decoding/jobs.ts'
import { serveJob } from '../serve-job.ts'
import { decodeAudio } from './decode-audio.ts'
import { decodeMp4 } from './decode-mp4.ts'

declare const tessaryMediaDecoder: ViewBridge<MediaJob>

serveJob(tessaryMediaDecoder, async ({ bytes, expected }) => {
  // The decoders take a whole buffer, and the audio decoder consumes it.
  const copy = bytes.slice()
  return { facts: await (expected.kind === 'audio' ? decodeAudio(copy, expected) : decodeMp4(copy, expected)) }
})
