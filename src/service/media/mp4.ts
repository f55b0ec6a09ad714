/*
 * Packs encoded video and audio frames into an MP4 file. `videoTrack` and `audioTrack` bring both
 * kinds into the common form of a `Track`, and `writeMp4` writes the file type, the index and then
 * the data. The samples lie in the data track after track, in the order of the array, and the
 * offsets in the index are computed from that same order. Within a track each sample lasts equally
 * long.
 */
import { AAC_FRAME_SAMPLES, SAMPLE_RATE } from './sound.ts'

const MOVIE_TIMESCALE = 1000
const VIDEO_TICKS_PER_FRAME = 512
const FIXED_POINT_ONE = 0x10000
const UNDETERMINED_LANGUAGE = 0x55c4
/** Low complexity, 48 kHz, one channel. */
const AAC_CONFIGURATION = [0x11, 0x88]

export interface Track {
  readonly handler: 'vide' | 'soun'
  readonly width: number
  readonly height: number
  readonly timescale: number
  readonly ticksPerSample: number
  readonly description: Buffer
  readonly samples: readonly Buffer[]
}

export interface VideoStream {
  readonly width: number
  readonly height: number
  readonly framesPerSecond: number
  readonly sequenceParameters: Buffer
  readonly pictureParameters: Buffer
  /** Only the first is a key frame. */
  readonly frames: readonly Buffer[]
}

/**
 * Big-endian and unsigned. A value too large for `size` bytes throws instead of wrapping.
 */
function integers(size: number, values: readonly number[]): Buffer {
  const bytes = Buffer.alloc(size * values.length)
  values.forEach((value, index) => bytes.writeUIntBE(value, index * size, size))
  return bytes
}

const u8 = (...values: number[]) => integers(1, values)
const u16 = (...values: number[]) => integers(2, values)
const u32 = (...values: number[]) => integers(4, values)
const zeros = (count: number) => Buffer.alloc(count)
const lengthOf = (parts: readonly Buffer[]) => parts.reduce((sum, part) => sum + part.length, 0)
/**
 * The length counts its own four bytes and the four of the type, so an empty box says 8. The type
 * must be four ASCII characters.
 */
const box = (type: string, ...parts: Buffer[]) => Buffer.concat([u32(8 + lengthOf(parts)), Buffer.from(type), ...parts])
/**
 * The top byte of this integer is the version, so small flags mean version 0.
 */
const fullBox = (type: string, flags: number, ...parts: Buffer[]) => box(type, u32(flags), ...parts)
/**
 * The length takes a single byte, which is enough up to 127; beyond that the format needs a longer
 * form.
 */
const descriptor = (tag: number, ...parts: Buffer[]) => Buffer.concat([u8(tag, lengthOf(parts)), ...parts])
/**
 * The last entry has 30 fractional bits where the others have 16, so it too stands for one.
 */
const identityMatrix = () => u32(FIXED_POINT_ONE, 0, 0, 0, FIXED_POINT_ONE, 0, 0, 0, 0x40000000)

export function videoTrack(stream: VideoStream): Track {
  const { width, height, sequenceParameters: sequence, pictureParameters: picture } = stream
  // The bytes after the unit header hold profile, constraints and level; copying them keeps the
  // configuration in step with the stream.
  const profileAndLevel = sequence.subarray(1, 4)
  const parameterSets = [u8(0xe1), u16(sequence.length), sequence, u8(1), u16(picture.length), picture]
  // The low bits of 0xff announce four-byte lengths, which must match the `u32` put before each
  // frame below.
  const configuration = box('avcC', u8(1), profileAndLevel, u8(0xff), ...parameterSets)
  const resolution = u32(72 * FIXED_POINT_ONE, 72 * FIXED_POINT_ONE, 0)
  const entry = [zeros(6), u16(1), zeros(16), u16(width, height), resolution, u16(1), zeros(32), u16(24, 0xffff)]
  return {
    handler: 'vide',
    width,
    height,
    timescale: stream.framesPerSecond * VIDEO_TICKS_PER_FRAME,
    ticksPerSample: VIDEO_TICKS_PER_FRAME,
    description: box('avc1', ...entry, configuration),
    samples: stream.frames.map((frame) => Buffer.concat([u32(frame.length), frame])),
  }
}

export function audioTrack(frames: readonly Buffer[]): Track {
  const decoder = descriptor(4, u8(0x40, 0x15), zeros(11), descriptor(5, u8(...AAC_CONFIGURATION)))
  const stream = fullBox('esds', 0, descriptor(3, zeros(3), decoder, descriptor(6, u8(2))))
  return {
    handler: 'soun',
    width: 0,
    height: 0,
    timescale: SAMPLE_RATE,
    ticksPerSample: AAC_FRAME_SAMPLES,
    description: box('mp4a', zeros(6), u16(1), zeros(8), u16(1, 16, 0, 0), u32(SAMPLE_RATE * FIXED_POINT_ONE), stream),
    samples: frames,
  }
}

const ticksOf = (track: Track) => track.samples.length * track.ticksPerSample
/**
 * At 25 frames per second the timescale is 12800, so 50 frames make 25600 ticks, or 2000 in the
 * movie's own scale.
 */
const movieTicksOf = (track: Track) => Math.round((ticksOf(track) * MOVIE_TIMESCALE) / track.timescale)

/** All samples of a track lie in one chunk. */
function sampleTable({ handler, description, samples, ticksPerSample }: Track, offset: number): Buffer {
  const sizes = samples.map((sample) => sample.length)
  // `stss` names sample 1 as the only key frame. Without that box players would take every frame
  // for one and seek to frames that cannot be decoded alone.
  return box(
    'stbl',
    fullBox('stsd', 0, u32(1), description),
    fullBox('stts', 0, u32(1, samples.length, ticksPerSample)),
    ...(handler === 'vide' ? [fullBox('stss', 0, u32(1, 1))] : []),
    fullBox('stsc', 0, u32(1, 1, samples.length, 1)),
    fullBox('stsz', 0, u32(0, samples.length), integers(4, sizes)),
    fullBox('stco', 0, u32(1, offset)),
  )
}

function trackBox(track: Track, id: number, offset: number): Buffer {
  const isVideo = track.handler === 'vide'
  // 0x100 is full volume with eight fractional bits; a video track has none.
  const layerAndVolume = u16(0, 0, isVideo ? 0 : 0x100, 0)
  const size = u32(track.width * FIXED_POINT_ONE, track.height * FIXED_POINT_ONE)
  const information = box(
    'minf',
    isVideo ? fullBox('vmhd', 1, zeros(8)) : fullBox('smhd', 0, zeros(4)),
    box('dinf', fullBox('dref', 0, u32(1), fullBox('url ', 1))),
    sampleTable(track, offset),
  )
  return box(
    'trak',
    fullBox('tkhd', 3, u32(0, 0, id, 0, movieTicksOf(track), 0, 0), layerAndVolume, identityMatrix(), size),
    box(
      'mdia',
      fullBox('mdhd', 0, u32(0, 0, track.timescale, ticksOf(track)), u16(UNDETERMINED_LANGUAGE, 0)),
      fullBox('hdlr', 0, zeros(4), Buffer.from(track.handler), zeros(13)),
      information,
    ),
  )
}

function movieBox(tracks: readonly Track[], dataOffset: number): Buffer {
  // The longest track sets the duration. At least one track is needed, since the maximum of none
  // is -Infinity, which `integers` cannot write.
  const timing = u32(0, 0, MOVIE_TIMESCALE, Math.max(...tracks.map(movieTicksOf)), FIXED_POINT_ONE)
  // With data at 900 and 1000 bytes of video, the video starts at 900 and the sound at 1900.
  const offsetOf = (index: number) => dataOffset + lengthOf(tracks.slice(0, index).flatMap((track) => track.samples))
  return box(
    'moov',
    fullBox('mvhd', 0, timing, u16(0x100), zeros(10), identityMatrix(), zeros(24), u32(tracks.length + 1)),
    ...tracks.map((track, index) => trackBox(track, index + 1, offsetOf(index))),
  )
}

/** The index stands before the data, so that playback can start while the file is still being read. */
export function writeMp4(tracks: readonly Track[]): Buffer {
  const fileType = box('ftyp', Buffer.from('isom'), u32(0x200), Buffer.from('isomiso2avc1mp41'))
  // The index holds offsets that depend on its own length. Its fields have fixed widths, so a
  // first pass with offset 0 measures it; the 8 is the header of `mdat`, which the offsets must
  // skip.
  const dataOffset = fileType.length + movieBox(tracks, 0).length + 8
  const data = box('mdat', Buffer.concat(tracks.flatMap((track) => track.samples)))
  return Buffer.concat([fileType, movieBox(tracks, dataOffset), data])
}
