// What this system can download and decode. A run whose results could lie beyond is refused before it is paid.

const MIB = 1024 * 1024

export const IMAGE_LIMITS = Object.freeze({ maxBytes: 64 * MIB, maxPixels: 64 * MIB, maxDimension: 16_384 })

export const MEDIA_LIMITS = Object.freeze({
  maxBytes: 128 * MIB,
  maxAssets: 8,
  maxGroupBytes: 512 * MIB,
  maxDimension: 4096,
  maxPixels: 4096 * 4096,
  maxAudioDurationMs: 900_000,
  maxVideoDurationMs: 120_000,
  maxSampleRateHz: 192_000,
  maxChannels: 8,
  /** At four bytes for each sample and channel. */
  maxDecodedAudioBytes: 256 * MIB,
})
