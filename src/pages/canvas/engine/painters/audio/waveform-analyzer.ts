/*
 * Turns the address of an audio file into 192 peaks from 0 to 1. The file is read, decoded at a
 * low rate, cut into equal stretches and scaled against a loud but not extreme level. Failures and
 * aborts come out as null rather than as exceptions. Calls share one decoding context, made on
 * first use, and one abort signal that ends with dispose.
 */
import { readSourceFile } from '../source-file.ts'

export const WAVEFORM_PEAK_COUNT = 192
const SAMPLES_PER_PEAK = 256
const SILENCE = 0.0001
/** Peaks need no more, and decoded audio at this rate takes a sixth of the memory. */
const ANALYSIS_SAMPLE_RATE = 8000

export interface AudioSource {
  readonly sourceIdentity: string
  readonly sourceUrl: string
}

export interface WaveformAnalysis {
  readonly peaks: readonly number[] | null
  readonly duration?: number
}

export interface WaveformAnalyzer {
  readonly analyze: (source: AudioSource) => Promise<readonly number[] | null>
  readonly analyzeWithMetadata?: (source: AudioSource) => Promise<WaveformAnalysis | null>
  readonly dispose: () => void
}

type DecodedAudio = Pick<AudioBuffer, 'length' | 'numberOfChannels' | 'getChannelData'>

function bucketValue(channels: readonly Float32Array[], start: number, end: number): number {
  // Long stretches are sampled sparsely: a minute at 8000 samples a second gives 2500 per stretch,
  // a step of 9 and 278 samples read.
  const step = Math.max(1, Math.floor((end - start) / SAMPLES_PER_PEAK))
  let [maximum, squares, count] = [0, 0, 0]
  for (let index = start; index < end; index += step) {
    let level = 0
    // Taking the loudest channel keeps opposite signals from cancelling out, as they would in an
    // average.
    for (const channel of channels) level = Math.max(level, Math.abs(channel[index] ?? 0))
    maximum = Math.max(maximum, level)
    squares += level * level
    count += 1
  }
  // Blends the maximum with the root mean square; a constant level comes out unchanged because the
  // weights add up to 1. The end must lie beyond the start, or count would be 0.
  return 0.72 * maximum + 0.28 * Math.sqrt(squares / count)
}

/** Measured against the 92nd percentile, so that one loud click does not flatten everything else. */
export function computeWaveformPeaks(audio: DecodedAudio | null): number[] | null {
  if (!audio?.length || !audio.numberOfChannels) return null
  const channels = Array.from({ length: audio.numberOfChannels }, (_, channel) => audio.getChannelData(channel))
  const startOf = (bucket: number) => Math.floor((bucket / WAVEFORM_PEAK_COUNT) * audio.length)
  const values = Array.from({ length: WAVEFORM_PEAK_COUNT }, (_, bucket) =>
    bucketValue(channels, startOf(bucket), Math.max(startOf(bucket) + 1, startOf(bucket + 1))),
  )
  const audible = values.filter((value) => value > SILENCE).sort((a, b) => a - b)
  // With 192 audible values this is index 176 of the sorted list. In pure silence it is undefined,
  // and all peaks become 0.
  const reference = audible[Math.floor(audible.length * 0.92)]
  // The exponent lifts quiet parts: half the reference gives about 0.61. Louder values stop at 1.
  return values.map((value) => (reference === undefined ? 0 : Math.min(1, (value / reference) ** 0.72)))
}

export function createAudioWaveformAnalyzer(): Required<WaveformAnalyzer> {
  const lifetime = new AbortController()
  // An offline context decodes without opening a sound device, and has nothing to close.
  let context: OfflineAudioContext | null = null

  async function analyzeWithMetadata({ sourceIdentity, sourceUrl }: AudioSource): Promise<WaveformAnalysis | null> {
    if (lifetime.signal.aborted || !sourceIdentity || !sourceUrl) return null
    try {
      // Made inside the try, so a platform that cannot create the context yields null as well.
      const decoder = (context ??= new OfflineAudioContext(1, 1, ANALYSIS_SAMPLE_RATE))
      const file = await readSourceFile(sourceUrl, lifetime.signal)
      const audio = await decoder.decodeAudioData(await file.arrayBuffer())
      return { peaks: computeWaveformPeaks(audio), duration: audio.duration }
    } catch {
      return null
    }
  }

  return Object.freeze({
    analyze: async (source: AudioSource) => (await analyzeWithMetadata(source))?.peaks ?? null,
    analyzeWithMetadata,
    dispose() {
      // Stops a read that heeds the signal; decodeAudioData takes no signal, so a decode under way
      // runs on.
      lifetime.abort()
      context = null
    },
  })
}
