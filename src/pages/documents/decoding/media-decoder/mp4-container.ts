/*
 * Checks the outer structure of an MP4 and extracts its samples. One function walks the top-level
 * boxes to prove that the file is whole, the other runs the parser over the same bytes. The parser
 * reports through callbacks, which fill a map of tracks that is returned once all input is
 * consumed.
 */
import { createFile, MP4BoxBuffer, type Sample, type SampleEntry, type Track } from 'mp4box'
import { MEDIA_LIMITS } from '#shared/media/decoding/limits.ts'
import { checkVideo, tagAt, viewOf } from './reading.ts'

const SAMPLES_PER_BATCH = 32
const SIZE_FOLLOWS = 1
const TO_THE_END = 0

export interface ExtractedTrack {
  readonly track: Track
  /** The track's sample descriptions. */
  readonly entries: readonly SampleEntry[]
  readonly samples: Sample[]
}

function boxSize(bytes: Uint8Array, offset: number): number {
  const view = viewOf(bytes)
  const remaining = bytes.length - offset
  const declared = view.getUint32(offset)
  const headerSize = declared === SIZE_FOLLOWS ? 16 : 8
  // Must precede the read of the 64-bit size, which would otherwise run past the end.
  checkVideo(headerSize <= remaining)
  if (declared === TO_THE_END) return remaining
  const size = declared === SIZE_FOLLOWS ? Number(view.getBigUint64(offset + 8)) : declared
  // A size below the header's would let the walk stand still or step into the same box again.
  checkVideo(size >= headerSize && size <= remaining)
  return size
}

/** The parser is made for streams and takes a cut file for one that is still arriving: this walk does not. */
export function completeContainer(bytes: Uint8Array): void {
  const counts = { ftyp: 0, moov: 0, mdat: 0 }
  let offset = 0
  while (offset + 8 <= bytes.length) {
    const size = boxSize(bytes, offset)
    const type = tagAt(bytes, offset + 4)
    // The brand follows the 8-byte header, and 16 bytes leave room for it and the version behind
    // it.
    if (type === 'ftyp') checkVideo(size >= 16 && tagAt(bytes, offset + 8) !== 'qt  ')
    if (type === 'ftyp' || type === 'moov' || type === 'mdat') counts[type] += 1
    offset += size
  }
  // Fewer than 8 leftover bytes end the loop without a box, and the offset then falls short of the
  // length.
  checkVideo(offset === bytes.length && counts.ftyp === 1 && counts.moov === 1 && counts.mdat > 0)
}

/** Every track with its samples; none when the parser found no movie, which it does not report as an error. */
export function extractTracks(bytes: Uint8Array<ArrayBuffer>): ExtractedTrack[] {
  const file = createFile(true)
  const tracks = new Map<number, ExtractedTrack>()
  let hasFailed = false
  let sampleCount = 0
  let sampleBytes = 0

  file.onError = () => void (hasFailed = true)
  file.onReady = (movie) => {
    checkVideo(movie.tracks.length >= 1 && movie.tracks.length <= 2)
    for (const track of movie.tracks) {
      checkVideo(track.video ?? track.audio)
      const { entries } = file.getTrackById(track.id).mdia.minf.stbl.stsd
      tracks.set(track.id, { track, entries, samples: [] })
      file.setExtractionOptions(track.id, undefined, { nbSamples: SAMPLES_PER_BATCH })
    }
    file.start()
  }
  file.onSamples = (trackId, _user, samples) => {
    const extracted = tracks.get(trackId)
    sampleCount += samples.length
    for (const { data } of samples) sampleBytes += data?.length ?? 0
    // Both totals run over all tracks together, not per track.
    checkVideo(extracted && sampleCount <= MEDIA_LIMITS.maxSamples && sampleBytes <= MEDIA_LIMITS.maxBytes)
    extracted.samples.push(...samples)
  }
  // This passes the whole underlying buffer, so the bytes must fill it from its first byte on.
  file.appendBuffer(MP4BoxBuffer.fromArrayBuffer(bytes.buffer, 0), true)
  file.flush()
  checkVideo(!hasFailed)
  return [...tracks.values()]
}
