/*
 * Decodes an MP4 completely to prove that it plays as the job expects. The container is checked
 * first, then its tracks are extracted, and video and audio go one after the other through the
 * same decoding loop. That loop feeds chunks, while the decoder's callbacks record counts, times
 * and failures in a shared state. The pictures must span exactly the expected duration.
 */
import type { Sample } from 'mp4box'
import type { ExpectedVideo, PixelSize, VideoDecodeFacts } from '#shared/media/decoding/jobs.ts'
import { MEDIA_LIMITS } from '#shared/media/decoding/limits.ts'
import { pause } from '#shared/kit/waiting.ts'
import { audioConfig, videoConfig } from './decoder-config.ts'
import { completeContainer, type ExtractedTrack, extractTracks } from './mp4-container.ts'
import { checkVideo } from './reading.ts'

/**
 * Limits the encoded chunks waiting in the decoder, so that a long track is not queued all at
 * once.
 */
const MAX_QUEUED_CHUNKS = 16

type Output = VideoFrame | AudioData

interface TrackDecoding<Decoded extends Output> {
  /** A configured decoder, and how a chunk is handed to it. */
  readonly open: (callbacks: { output: (decoded: Decoded) => void; error: () => void }) => {
    readonly decoder: VideoDecoder | AudioDecoder
    readonly submit: (chunk: EncodedVideoChunkInit & EncodedAudioChunkInit) => void
  }
  /**
   * Tells whether an output has the expected shape. One refusal fails the whole track.
   */
  readonly accepts: (decoded: Decoded) => boolean
}

/** Many recorders do not know how long the last sample will stand, and write 0. */
function chunkOf({ data, cts, duration, timescale, is_sync: isKey }: Sample, isLast: boolean) {
  const hasDuration = Number.isInteger(duration) && (duration > 0 || (isLast && duration === 0))
  checkVideo(data && Number.isInteger(cts) && hasDuration && timescale > 0)
  // Container times count in ticks of the track's timescale: 512 ticks at 15,360 a second become
  // 33,333 microseconds.
  const microseconds = (ticks: number) => Math.round((ticks * 1_000_000) / timescale)
  return {
    type: isKey ? 'key' : 'delta',
    timestamp: microseconds(cts),
    duration: microseconds(duration),
    data,
  } as const
}

/** Decodes every sample and keeps nothing of it but the count and the time that the outputs span. */
async function decodeTrack<Decoded extends Output>({ track, samples }: ExtractedTrack, how: TrackDecoding<Decoded>) {
  // The parser may hand out fewer samples than the track declares, and a partial track must not
  // pass for a whole one.
  checkVideo(samples.length > 0 && samples.length === track.nb_samples)
  const seen = { count: 0, start: Infinity, end: -Infinity, hasFailed: false }
  // Made before the loop, because the output callback compares its timestamp and duration with
  // those of each output.
  const lastChunk = chunkOf(samples.at(-1)!, true)

  function output(decoded: Decoded): void {
    const { timestamp } = decoded
    const duration = decoded.duration ?? 0
    // An output without duration is accepted just at the last sample's time, and just when that
    // sample was written with 0.
    const endsOpen = lastChunk.duration === 0 && timestamp === lastChunk.timestamp
    const isTimed = Number.isInteger(timestamp) && Number.isInteger(duration) && (duration > 0 || endsOpen)
    // An error thrown in a decoder callback would not reject this function, so failures are noted
    // here and checked by the loop and after the flush.
    if (!isTimed || !how.accepts(decoded)) seen.hasFailed = true
    // Minimum and maximum make the span independent of the order in which outputs arrive.
    seen.start = Math.min(seen.start, timestamp)
    seen.end = Math.max(seen.end, timestamp + duration)
    seen.count += 1
    // Outputs hold decoder memory until they are closed. Keeping them could stall the decoder.
    decoded.close()
  }

  const { decoder, submit } = how.open({ output, error: () => void (seen.hasFailed = true) })
  try {
    for (const [index, sample] of samples.entries()) {
      checkVideo(!seen.hasFailed)
      submit(index === samples.length - 1 ? lastChunk : chunkOf(sample, false))
      // Waiting also gives the callbacks a chance to run, so a failure is noticed before the next
      // chunk is submitted.
      while (decoder.decodeQueueSize >= MAX_QUEUED_CHUNKS) {
        await pause(0)
        checkVideo(!seen.hasFailed)
      }
    }
    // Only here: after a flush the decoder refuses everything up to the next key frame.
    await decoder.flush()
  } finally {
    // A decoder that met an error has closed itself, and closing it again would throw.
    if (decoder.state !== 'closed') decoder.close()
  }
  // One output is required for each sample, so a dropped or extra one is refused.
  checkVideo(!seen.hasFailed && seen.count === samples.length && seen.end > seen.start)
  return { count: seen.count, durationMs: Math.ceil((seen.end - seen.start) / 1000) }
}

async function decodeVideoTrack(file: Uint8Array, extracted: ExtractedTrack, { width, height }: PixelSize) {
  const config = videoConfig(file, extracted)
  checkVideo((await VideoDecoder.isConfigSupported(config)).supported)
  return decodeTrack<VideoFrame>(extracted, {
    open(callbacks) {
      const decoder = new VideoDecoder(callbacks)
      decoder.configure(config)
      return { decoder, submit: (chunk) => decoder.decode(new EncodedVideoChunk(chunk)) }
    },
    accepts: (frame) => frame.displayWidth === width && frame.displayHeight === height,
  })
}

async function decodeAudioTrack(extracted: ExtractedTrack) {
  const config = audioConfig(extracted)
  checkVideo((await AudioDecoder.isConfigSupported(config)).supported)
  return decodeTrack<AudioData>(extracted, {
    open(callbacks) {
      const decoder = new AudioDecoder(callbacks)
      decoder.configure(config)
      // The type comes after the spread and replaces the chunk's own, so a sample not marked as
      // sync is not refused as the first chunk.
      return { decoder, submit: (chunk) => decoder.decode(new EncodedAudioChunk({ ...chunk, type: 'key' })) }
    },
    accepts: ({ sampleRate, numberOfChannels, numberOfFrames }) =>
      sampleRate === config.sampleRate && numberOfChannels === config.numberOfChannels && numberOfFrames > 0,
  })
}

export async function decodeMp4(bytes: Uint8Array<ArrayBuffer>, expected: ExpectedVideo): Promise<VideoDecodeFacts> {
  const { width, height, durationMs, hasAudio } = expected
  completeContainer(bytes)
  const tracks = extractTracks(bytes)
  const video = tracks.find(({ track }) => track.video)
  const audio = tracks.find(({ track }) => track.audio)
  // With audio expected there must be one track of each kind, otherwise a lone video track.
  checkVideo(video && Boolean(audio) === hasAudio && tracks.length === (hasAudio ? 2 : 1))
  checkVideo(video.track.video?.width === width && video.track.video.height === height)
  checkVideo(video.track.nb_samples <= MEDIA_LIMITS.maxSamples)

  const pictures = await decodeVideoTrack(bytes, video, expected)
  checkVideo(pictures.durationMs === durationMs)
  const decodedAudioFrames = audio ? (await decodeAudioTrack(audio)).count : 0
  return { kind: 'video', durationMs, width, height, hasAudio, decodedFrames: pictures.count, decodedAudioFrames }
}
