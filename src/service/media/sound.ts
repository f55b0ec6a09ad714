import { BitWriter } from './bit-writer.ts'
import { seededRandom } from './random.ts'

// A soft chime in three formats, mono. The compressed ones hold one spectral line in each frame, which can
// only be a multiple of the frame rate; so every note is a harmonic, and together they form a major chord.

export const SAMPLE_RATE = 48_000
export const AAC_FRAME_SAMPLES = 1024
const MP3_FRAME_SAMPLES = 1152
const MP3_FRAME_BYTES = 96
const MP3_GRANULES = 2
/** Layer III, 32 kbit/s, 48 kHz, mono, no checksum. */
const MP3_HEADER = 0xfffb14c0
const WAV_FUNDAMENTAL_HZ = 87.3
const CHORD_HARMONICS = [3, 4, 5, 6, 8]
const NOTES_IN_TUNE = 16
const NOTE_SECONDS = 0.5
const ATTACK_SECONDS = 0.02
const PEAK_LEVEL = 0.2

export interface Sound {
  readonly bytes: Buffer
  readonly durationMs: number
}

/** The note at a sample; `level` runs from 0 to 1 of full scale. */
type Tune = (sample: number) => { readonly harmonic: number; readonly level: number }

function composeTune(seed: string): Tune {
  const random = seededRandom(seed)
  const notes = Array.from({ length: NOTES_IN_TUNE }, () => random.pick(CHORD_HARMONICS))
  return (sample) => {
    const seconds = sample / SAMPLE_RATE
    const age = seconds % NOTE_SECONDS
    return {
      harmonic: notes[Math.floor(seconds / NOTE_SECONDS) % NOTES_IN_TUNE]!,
      level: PEAK_LEVEL * Math.min(1, age / ATTACK_SECONDS) * (1 - age / NOTE_SECONDS) ** 2,
    }
  }
}

/** Clients compute a decoded length in exactly this order and compare. */
const durationOf = (samples: number) => Math.ceil((samples / SAMPLE_RATE) * 1000)

/** Both codecs scale a line by a quarter power of two; `fullScale` is the gain at which it reaches the limit. */
const gainFor = (level: number, fullScale: number) => Math.round(fullScale + 4 * Math.log2(Math.max(level, 1e-4)))

export function writeWav(seed: string, seconds: number): Sound {
  const tune = composeTune(seed)
  const samples = Math.round(seconds * SAMPLE_RATE)
  const bytes = Buffer.alloc(44 + samples * 2)
  bytes.write('RIFF')
  bytes.writeUInt32LE(bytes.length - 8, 4)
  bytes.write('WAVEfmt ', 8)
  bytes.writeUInt32LE(16, 16)
  bytes.writeUInt16LE(1, 20) // PCM
  bytes.writeUInt16LE(1, 22) // channels
  bytes.writeUInt32LE(SAMPLE_RATE, 24)
  bytes.writeUInt32LE(SAMPLE_RATE * 2, 28)
  bytes.writeUInt16LE(2, 32) // bytes in a sample
  bytes.writeUInt16LE(16, 34) // bits in a sample
  bytes.write('data', 36)
  bytes.writeUInt32LE(samples * 2, 40)
  for (let sample = 0; sample < samples; sample += 1) {
    const { harmonic, level } = tune(sample)
    const phase = (2 * Math.PI * WAV_FUNDAMENTAL_HZ * harmonic * sample) / SAMPLE_RATE
    bytes.writeInt16LE(Math.round(32_767 * level * (Math.sin(phase) + 0.25 * Math.sin(2 * phase))), 44 + sample * 2)
  }
  return { bytes, durationMs: durationOf(samples) }
}

function mp3Frame({ harmonic, level }: ReturnType<Tune>): Buffer {
  const line = harmonic * 2
  const silentQuadruples = line >> 2
  const out = new BitWriter().bits(MP3_HEADER, 32).bits(0, 18) // no bit reservoir, no shared scale factors
  for (let granule = 0; granule < MP3_GRANULES; granule += 1) {
    out.bits(silentQuadruples * 4 + 5, 12).bits(0, 9) // length of the lines below; no big values
    out.bits(gainFor(level, 210), 8).bits(0, 29) // long blocks without scale factors
    out.flag(true) // the table that writes four lines as four inverted bits
  }
  for (let granule = 0; granule < MP3_GRANULES; granule += 1) {
    for (let index = 0; index < silentQuadruples; index += 1) out.bits(0b1111, 4)
    out.bits(0b1111 ^ (0b1000 >> (line % 4)), 4).flag(false)
  }
  return Buffer.concat([out.finish()], MP3_FRAME_BYTES)
}

/** Whole frames only, so the sound is up to 24 ms longer than asked. */
export function writeMp3(seed: string, seconds: number): Sound {
  const tune = composeTune(seed)
  const length = Math.max(2, Math.ceil((seconds * SAMPLE_RATE) / MP3_FRAME_SAMPLES))
  const frames = Array.from({ length }, (_, index) => mp3Frame(tune((index + 0.5) * MP3_FRAME_SAMPLES)))
  return { bytes: Buffer.concat(frames), durationMs: durationOf(length * MP3_FRAME_SAMPLES) }
}

function aacFrame({ harmonic: band, level }: ReturnType<Tune>): Buffer {
  const out = new BitWriter().bits(0, 7).bits(gainFor(level, 200), 8) // one channel
  out.bits(0, 4).bits(band + 1, 6) // a long window, this many bands
  out.flag(false) // no prediction
  out.bits(0, 4).bits(band, 5).bits(1, 4).bits(1, 5) // silent bands, then one band of the first code book
  out.flag(false).bits(0, 3) // its scale factor is the gain; no further tools
  return out.bits(0b10000, 5).bits(0b111, 3).finish() // one line of four; end of frame
}

/** Raw AAC-LC frames, together no longer than `seconds`. */
export function aacFrames(seed: string, seconds: number): Buffer[] {
  const tune = composeTune(seed)
  const length = Math.floor((seconds * SAMPLE_RATE) / AAC_FRAME_SAMPLES)
  return Array.from({ length }, (_, index) => aacFrame(tune((index + 0.5) * AAC_FRAME_SAMPLES)))
}
