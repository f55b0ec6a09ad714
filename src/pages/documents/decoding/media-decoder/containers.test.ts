/*
 * Builds tiny WAV, MP3 and MP4 files byte by byte and checks which ones the container readers take
 * and which they refuse. No decoder runs here. Strings stand for tags and number arrays for binary
 * fields, and the helpers join both into one byte array. The refusal tables change a valid file in
 * one respect at a time, so a case fails when its rule is dropped.
 */
import { describe, expect, it } from 'vitest'
import { aacConfig } from './decoder-config.ts'
import { mp3 } from './mp3.ts'
import { completeContainer } from './mp4-container.ts'
import { wav } from './wav.ts'

type Piece = string | readonly number[]

const join = (...pieces: Piece[]) =>
  pieces.flatMap((piece) => (typeof piece === 'string' ? [...new TextEncoder().encode(piece)] : piece))
const file = (...pieces: Piece[]) => Uint8Array.from(join(...pieces))
const zeros = (length: number) => Array.from({ length }, () => 0)
/**
 * Lowest byte first, as WAV stores numbers: 8000 is 0x1f40 and becomes 0x40, 0x1f, 0, 0.
 */
const little = (value: number, length = 4) => zeros(length).map((_, index) => (value >>> (8 * index)) & 0xff)
const big = (value: number) => little(value).toReversed()

describe('WAV', () => {
  const chunk = (name: string, body: readonly number[]) => join(name, little(body.length), body)
  // Two channels of 16 bits make 4 bytes a frame, and 8000 frames a second make the 32,000 bytes a
  // second.
  const format = (code = 1, byteRate = 32_000) =>
    chunk('fmt ', join(little(code, 2), little(2, 2), little(8000), little(byteRate), little(4, 2), little(16, 2)))
  const data = chunk('data', zeros(12))
  const riff = (...chunks: Piece[]) => file(chunk('RIFF', join('WAVE', ...chunks)))

  it('counts the frames, past a padded chunk of odd size', () => {
    expect(wav(riff(format(), chunk('LIST', [1]), [0], data))).toMatchObject({ sampleRateHz: 8000, frames: 3 })
  })

  it.each([
    ['a byte behind the RIFF chunk', file([...riff(format(), data)], [0])],
    ['a last chunk without its pad byte', riff(format(), data, chunk('LIST', [1]))],
    ['two data chunks', riff(format(), data, data)],
    ['half a frame', riff(format(), chunk('data', zeros(14)))],
    ['a compressed format', riff(format(2), data)],
    ['a wrong byte rate', riff(format(1, 16_000), data)],
  ])('refuses %s', (_, bytes) => expect(() => wav(bytes)).toThrow('MEDIA_AUDIO_DECODE'))
})

describe('MP3', () => {
  // 32 kbit/s at 48,000 Hz.
  const stereo = join([0xff, 0xfb, 0x14, 0x00], zeros(92))
  // The top two bits of the fourth byte are the channel mode. The frame length does not depend on
  // them, so this frame still walks.
  const mono = stereo.with(3, 0xc0)
  const trailingTag = join('TAG', zeros(125))

  // The ID3 size bytes 1 and 2 mean 128 + 2 = 130, and the footer flag adds 10, hence 140 zeros.
  it.each([
    ['between tags', file('ID3', [4, 0, 0x10, 0, 0, 1, 2], zeros(140), stereo, stereo, trailingTag), 48_000, 2304],
    ['of MPEG-2.5, padded', file([0xff, 0xe3, 0x1a, 0x00], zeros(69)), 8000, 576],
  ])('walks frames %s', (_, bytes, sampleRateHz, upperFrames) => {
    expect(mp3(bytes)).toEqual({ sampleRateHz, channels: 2, upperFrames })
  })

  it.each([
    ['a tag between frames', file(stereo, trailingTag, stereo)],
    ['a change to mono', file(stereo, mono)],
    ['a cut frame', file(stereo, stereo.slice(0, 95))],
    ['the free format', file(stereo.with(2, 0x04))],
    ['tags alone', file('ID3', [3, 0, 0, 0, 0, 0, 0], trailingTag)],
  ])('refuses %s', (_, bytes) => expect(() => mp3(bytes)).toThrow('MEDIA_AUDIO_DECODE'))
})

describe('MP4', () => {
  const box = (type: string, body = '') => join(big(8 + body.length), type, body)
  const [ftyp, moov, mdat] = [box('ftyp', 'isom0000'), box('moov'), box('mdat', 'data')]

  it('takes boxes in any order, with a long size or running to the end', () => {
    // A size of 1 announces a 64-bit size behind the type: 18 is a header of 16 and two bytes of
    // data.
    const longData = join(big(1), 'mdat', big(0), big(18), '..')
    expect(() => completeContainer(file(ftyp, longData, moov, big(0), 'mdat', 'rest'))).not.toThrow()
  })

  it.each([
    ['QuickTime', file(box('ftyp', 'qt  0000'), moov, mdat)],
    ['two movies', file(ftyp, moov, moov, mdat)],
    ['no data', file(ftyp, moov)],
    ['cut data', file(ftyp, moov, mdat.slice(0, -1))],
    ['the start of another box', file(ftyp, moov, mdat, big(8))],
  ])('refuses %s', (_, bytes) => expect(() => completeContainer(bytes)).toThrow('MEDIA_VIDEO_DECODE'))

  it('takes plain AAC with stated channels only', () => {
    // 0x1210 holds object type 2, rate index 4 and channel count 2. The refused pairs state no
    // channels and object type 5.
    expect(aacConfig(file([0x12, 0x10]))).toEqual({ sampleRate: 44_100, numberOfChannels: 2 })
    for (const other of [file([0x12, 0x00]), file([0x2a, 0x10])]) expect(() => aacConfig(other)).toThrow('DECODE')
  })
})
