/*
 * Decodes a WAV or MP3 file and confirms that it is what the job expects. The header is walked
 * first, so a wrong format or too much PCM is refused before the browser decodes anything. The
 * decoded samples are then held to the same expectations.
 */
import type { AudioDecodeFacts, ExpectedAudio } from '#shared/media/decoding/jobs.ts'
import { MEDIA_LIMITS, PCM_SAMPLE_BYTES } from '#shared/media/decoding/limits.ts'
import { mp3 } from './mp3.ts'
import { checkAudio } from './reading.ts'
import { wav } from './wav.ts'

/** In this order of operations: the service rounds the same way, floating-point error included. */
const durationOf = (frames: number, sampleRateHz: number) => Math.ceil((frames / sampleRateHz) * 1000)

export async function decodeAudio(bytes: Uint8Array<ArrayBuffer>, expected: ExpectedAudio): Promise<AudioDecodeFacts> {
  const { mimeType, durationMs, sampleRateHz, channels } = expected
  const fitsMemory = (frames: number) => frames * channels * PCM_SAMPLE_BYTES <= MEDIA_LIMITS.maxPcmBytes
  checkAudio(mimeType === 'audio/wav' || mimeType === 'audio/mpeg')
  const header = mimeType === 'audio/wav' ? wav(bytes) : mp3(bytes)
  checkAudio(header.sampleRateHz === sampleRateHz && header.channels === channels)
  // A WAV header gives the exact frame count, an MP3 walk just an upper bound. That is enough for
  // the memory limit, but the MP3 duration has to wait for the decoded length.
  checkAudio(fitsMemory('frames' in header ? header.frames : header.upperFrames))
  if ('frames' in header) checkAudio(durationOf(header.frames, sampleRateHz) === durationMs)

  // Decoding resamples to the context's rate, so a wrong file rate would not show afterwards.
  const decoded = await new OfflineAudioContext(channels, 1, sampleRateHz).decodeAudioData(bytes.buffer)
  checkAudio(decoded.sampleRate === sampleRateHz && decoded.numberOfChannels === channels)
  checkAudio(decoded.length > 0 && fitsMemory(decoded.length))
  if ('frames' in header) checkAudio(decoded.length === header.frames)
  for (let channel = 0; channel < channels; channel += 1) {
    checkAudio(decoded.getChannelData(channel).every(Number.isFinite))
  }
  checkAudio(durationOf(decoded.length, sampleRateHz) === durationMs)
  return { kind: 'audio', durationMs, sampleRateHz, channels, decodedSamples: decoded.length }
}
