/*
 * Turns an extracted MP4 track into a configuration for the browser's decoders. Both kinds start
 * from the track's one sample description. Video passes on the bytes of its codec configuration
 * box, while audio takes its rate and channel count from the AAC setup bytes.
 */
import type { Box, SampleEntry } from 'mp4box'
import { MEDIA_LIMITS } from '#shared/media/decoding/limits.ts'
import type { ExtractedTrack } from './mp4-container.ts'
import { checkVideo, viewOf } from './reading.ts'

const CONFIGURATION_BOXES = ['avcC', 'hvcC', 'vpcC', 'av1C']
const BOX_HEADER_BYTES = 8
const AAC_LC = { codec: 'mp4a.40.2', objectType: 2 }
const DECODER_SPECIFIC_INFORMATION = 5
const AAC_SAMPLE_RATES = [
  96_000, 88_200, 64_000, 48_000, 44_100, 32_000, 24_000, 22_050, 16_000, 12_000, 11_025, 8000, 7350,
]

interface Descriptor {
  readonly tag: number
  readonly data: Uint8Array
  readonly descs: readonly Descriptor[]
}

/** The parser hangs each child box on its parent under the box's type. */
function descriptionBoxes({ entries }: ExtractedTrack) {
  checkVideo(entries.length === 1)
  return entries[0] as SampleEntry & Partial<Record<string, Box & { readonly esd?: Descriptor }>>
}

/**
 * The box positions count from the start of the file, so this needs the same bytes that the parser
 * was given. The description is the box without its 8-byte header.
 */
export function videoConfig(file: Uint8Array, extracted: ExtractedTrack): VideoDecoderConfig {
  const boxes = descriptionBoxes(extracted)
  const box = CONFIGURATION_BOXES.map((type) => boxes[type]).find(Boolean)
  const { codec, video } = extracted.track
  checkVideo(box?.start !== undefined && video)
  return {
    codec: codec.startsWith('vp08') ? 'vp8' : codec,
    codedWidth: video.width,
    codedHeight: video.height,
    description: file.subarray(box.start + BOX_HEADER_BYTES, box.start + box.size),
  }
}

/** Reads the start of an AudioSpecificConfig: the sample description's own rate and channels are often wrong. */
export function aacConfig(description: Uint8Array): Pick<AudioDecoderConfig, 'sampleRate' | 'numberOfChannels'> {
  checkVideo(description.length >= 2)
  // From the top: 5 bits of object type, 4 of rate index, 4 of channels. 0x1190 gives 2, 3 and 2,
  // which is 48,000 Hz in stereo.
  const bits = viewOf(description).getUint16(0)
  // Indexes 13 to 15 lie past the table and give undefined, which the check below refuses.
  const sampleRate = AAC_SAMPLE_RATES[(bits >> 7) & 0xf]
  const numberOfChannels = (bits >> 3) & 0xf
  checkVideo(bits >> 11 === AAC_LC.objectType && sampleRate)
  checkVideo(numberOfChannels >= 1 && numberOfChannels <= MEDIA_LIMITS.maxChannels)
  return { sampleRate, numberOfChannels }
}

export function audioConfig(extracted: ExtractedTrack): AudioDecoderConfig {
  const { codec } = extracted.track
  // The information sits two levels down in the descriptor tree. None or several are refused.
  const [information, ...others] = (descriptionBoxes(extracted).esds?.esd?.descs ?? [])
    .flatMap(({ descs }) => descs)
    .filter(({ tag }) => tag === DECODER_SPECIFIC_INFORMATION)
  checkVideo(codec === AAC_LC.codec && information && others.length === 0)
  return { codec, ...aacConfig(information.data), description: information.data }
}
