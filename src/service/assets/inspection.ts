/*
 * Works out what uploaded bytes are, with size, duration and sound where the format yields them.
 * inspectMedia picks an inspection by the kind asked for, and the answer carries the type found in
 * the bytes. The sniffing functions answer undefined when the signature does not fit, which lets
 * audio go on to the next format. The picture and container libraries throw on broken input
 * instead, and inspectMedia turns that into undefined too. No state is kept between calls.
 */
import { createFile, MP4BoxBuffer } from 'mp4box'
import sharp from 'sharp'
import type { MediaFacts } from '../media/work-orders.ts'

// What an uploaded file really is, read from its bytes. What its sender declares is not believed.

type Facts = Omit<MediaFacts, 'kind'>

/**
 * Indexed by the four bitrate bits. Index 0 yields 0 and index 15 lies past the end, so both are
 * falsy and mp3FrameAt rejects the header.
 */
const MP3_KILOBITS = {
  first: [0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320],
  later: [0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160],
}
/**
 * Two header bits choose the rate. Index 3 has no entry, and the resulting undefined rejects the
 * frame.
 */
const MP3_SAMPLE_RATES = [44_100, 48_000, 32_000]
/** By the two version bits of a frame header. */
const MP3_RATE_DIVISORS = [4, 0, 2, 1]
const WEBM_SIGNATURE = 0x1a45dfa3

/**
 * Rounds up, so a started millisecond counts whole: 1152 samples at 44,100 per second last 26.12
 * ms and give 27.
 */
const millisecondsOf = (count: number, perSecond: number) => Math.ceil((count / perSecond) * 1000)
/**
 * Latin-1 maps one byte to one character, so binary data cannot shift the comparison. Past the end
 * the text is merely shorter, and nothing throws.
 */
const tagAt = (bytes: Buffer, offset: number, length = 4) => bytes.toString('latin1', offset, offset + length)

/**
 * metadata() reads the header alone. stats() has to decode the pixels, so it rejects on damaged
 * data; its result is not needed.
 */
async function inspectPicture(bytes: Buffer): Promise<Facts> {
  const { format, width, height } = await sharp(bytes).metadata()
  // A file that was cut off has a sound header.
  await sharp(bytes).stats()
  return { mimeType: `image/${format}`, width, height }
}

function inspectMovie(bytes: Buffer, kind: 'video' | 'audio'): Facts | undefined {
  // A WebM file gets its type and no size or duration. Fewer than four bytes make this read throw,
  // which inspectMedia catches.
  if (bytes.readUInt32BE() === WEBM_SIGNATURE) return { mimeType: `${kind}/webm` }
  if (tagAt(bytes, 4) !== 'ftyp') return undefined
  const file = createFile()
  // A Buffer can be a view into a larger shared ArrayBuffer. The copy has a buffer of its own that
  // starts at the file's first byte, as position 0 claims.
  file.appendBuffer(MP4BoxBuffer.fromArrayBuffer(Uint8Array.from(bytes).buffer, 0))
  const { videoTracks, audioTracks } = file.getInfo()
  // The first track of the asked kind supplies size and duration. A file without one is refused,
  // so an MP4 with sound alone does not pass as a video.
  const track = kind === 'video' ? videoTracks[0] : audioTracks[0]
  if (!track) return undefined
  return {
    mimeType: kind === 'video' && tagAt(bytes, 8) === 'qt  ' ? 'video/quicktime' : `${kind}/mp4`,
    width: track.video?.width,
    height: track.video?.height,
    durationMs: millisecondsOf(track.samples_duration, track.timescale),
    hasSound: audioTracks.length > 0,
  }
}

function inspectWav(bytes: Buffer): Facts | undefined {
  if (tagAt(bytes, 0) !== 'RIFF' || tagAt(bytes, 8) !== 'WAVE') return undefined
  let bytesPerSecond = 0
  // Chunks follow the 12-byte RIFF header, each with a 4-byte tag and a 4-byte size before its
  // content.
  for (let offset = 12; offset + 8 <= bytes.length;) {
    // A declared size larger than what is left is cut to the bytes present, so the duration counts
    // sound that is really there.
    const size = Math.min(bytes.readUInt32LE(offset + 4), bytes.length - offset - 8)
    // The byte rate lies 8 bytes into the chunk's content, hence 16 from its tag.
    if (tagAt(bytes, offset) === 'fmt ') bytesPerSecond = bytes.readUInt32LE(offset + 16)
    // The format chunk must have come first, since the rate is the divisor. With 88,200 bytes per
    // second, 176,400 bytes of data give 2000 ms.
    if (tagAt(bytes, offset) === 'data' && bytesPerSecond > 0) {
      return { mimeType: 'audio/wav', durationMs: millisecondsOf(size, bytesPerSecond) }
    }
    // Chunks are padded to an even length: a size of 5 moves on by 8 + 5 + 1 = 14 bytes.
    offset += 8 + size + (size % 2)
  }
  return undefined
}

function mp3FrameAt(bytes: Buffer, offset: number) {
  // Too few bytes left read as 0, which fails the sync test and ends the walk in inspectMp3.
  const header = offset + 4 <= bytes.length ? bytes.readUInt32BE(offset) : 0
  const isLayerThree = header >>> 21 === 0x7ff && ((header >>> 17) & 3) === 1
  const divisor = MP3_RATE_DIVISORS[(header >>> 19) & 3]
  const kilobits = MP3_KILOBITS[divisor === 1 ? 'first' : 'later'][(header >>> 12) & 15]
  const baseRate = MP3_SAMPLE_RATES[(header >>> 10) & 3]
  if (!isLayerThree || !divisor || !kilobits || !baseRate) return undefined
  const [samples, rate] = [divisor === 1 ? 1152 : 576, baseRate / divisor]
  // The factor 125 turns kilobits into bytes. At 128 kilobits and 44,100 Hz, 1152 × 128 × 125 /
  // 44,100 is cut to 417, and a set padding bit makes it 418.
  return { samples, rate, length: Math.floor((samples * kilobits * 125) / rate) + ((header >>> 9) & 1) }
}

function inspectMp3(bytes: Buffer): Facts | undefined {
  // An ID3 size has seven bits per byte, so the digits are in base 128: 0, 0, 2, 1 means 2 × 128 +
  // 1 = 257.
  const tagSize = bytes.subarray(6, 10).reduce((size, byte) => size * 128 + byte, 0)
  let offset = tagAt(bytes, 0, 3) === 'ID3' ? 10 + tagSize : 0
  const first = mp3FrameAt(bytes, offset)
  let samples = 0
  // Accepted frames have a positive length, so the offset moves on each round. The walk stops at
  // the first thing that is no frame, such as a closing tag, and what was counted stands.
  for (let frame = first; frame; frame = mp3FrameAt(bytes, offset)) {
    samples += frame.samples
    offset += frame.length
  }
  return first && { mimeType: 'audio/mpeg', durationMs: millisecondsOf(samples, first.rate) }
}

const INSPECTIONS = {
  image: inspectPicture,
  video: (bytes: Buffer) => inspectMovie(bytes, 'video'),
  audio: (bytes: Buffer) => inspectWav(bytes) ?? inspectMp3(bytes) ?? inspectMovie(bytes, 'audio'),
  // Documents are not looked into and get a generic type.
  document: () => ({ mimeType: 'application/octet-stream' }),
}

/** Undefined when the bytes are not media of this kind. */
export async function inspectMedia(bytes: Buffer, kind: MediaFacts['kind']): Promise<MediaFacts | undefined> {
  try {
    // The await must stay inside the try, or a rejected inspection would escape the catch.
    const facts = await INSPECTIONS[kind](bytes)
    return facts && { kind, ...facts }
  } catch {
    return undefined
  }
}
