// What this system can download and decode. A run whose results could lie beyond is refused before it is paid.

const MIB = 1024 * 1024

export const IMAGE_LIMITS = Object.freeze({ maxBytes: 64 * MIB, maxPixels: 64 * MIB, maxDimension: 16_384 })

export const MEDIA_LIMITS = Object.freeze({
  maxBytes: 128 * MIB,
  maxGroupBytes: 512 * MIB,
  maxAssets: 8,
  maxDimension: 4096,
  maxPixels: 4096 * 4096,
  maxVideoMs: 120_000,
  maxAudioMs: 900_000,
  /** At `PCM_SAMPLE_BYTES` for each sample and channel. */
  maxPcmBytes: 256 * MIB,
  maxSampleRate: 192_000,
  maxChannels: 8,
  /** MP3 frames or MP4 samples of one file. */
  maxSamples: 36_000,
  /** The life of a media decode view or a frame capture view. */
  timeoutMs: 60_000,
})

export const PCM_SAMPLE_BYTES = 4
