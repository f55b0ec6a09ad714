/*
 * Establishes the stored size and orientation of a reference image and holds such facts against a
 * model's rule. Capturing reads the header and the EXIF data first, checks their ranges, and only
 * then decodes the image to confirm the size. The later rule check cleans the facts again, so it
 * does not depend on where they came from.
 */
import { displayedSize, type ImageFacts, imageGeometryIssue } from '#shared/models/inputs/input-constraints.ts'
import type { ReferenceRule } from '#shared/models/inputs/input-profile.ts'
import { exact, fail, integer } from '#shared/models/protocols/run-v2/core.ts'
import type { MediaDecoding } from '#main/media/decoding/media-decoding.ts'
import { imageOrientation } from './image-orientation.ts'

const MAX_SIDE = 16_384
/**
 * Tighter than the side limit: 16384 by 4096 is exactly this many pixels and passes, while 16384
 * by 4097 is refused although both sides are in range.
 */
const MAX_PIXELS = 67_108_864

interface Size {
  readonly width: number
  readonly height: number
}

export type ImageReader = Pick<MediaDecoding, 'headerSize' | 'decodeImage'>

export function refuseStopped(signal: AbortSignal | undefined): void {
  if (signal?.aborted) fail('REFERENCE_STOPPED')
}

export function cleanImageFacts(value: unknown): ImageFacts {
  const facts = exact(value, ['width', 'height', 'orientation'])
  const width = integer(facts.width, 1, MAX_SIDE)
  const height = integer(facts.height, 1, MAX_SIDE)
  const orientation = integer(facts.orientation, 1, 8)
  return width * height > MAX_PIXELS ? fail('REFERENCE_LIMIT') : Object.freeze({ width, height, orientation })
}

export async function captureImageFacts(images: ImageReader, bytes: Buffer, mimeType: string, signal?: AbortSignal) {
  refuseStopped(signal)
  const { width, height } = images.headerSize(bytes, mimeType)
  // The limits apply to the header's size, so an image that claims too many pixels fails before
  // any decoding.
  const facts = cleanImageFacts({ width, height, orientation: imageOrientation(bytes, mimeType) })
  const decoded = await images.decodeImage(bytes, mimeType, { width, height }, signal, displayedSize(facts))
  // The signal may have been aborted while the image was being decoded.
  refuseStopped(signal)
  // A decoder may or may not apply the orientation.
  const isDecodedAs = (size: Size) => size.width === decoded.width && size.height === decoded.height
  // With orientation 6, a stored size of 4000 by 3000 is confirmed by a decoded 4000 by 3000 or
  // 3000 by 4000. Any other size means that header and pixels disagree.
  return isDecodedAs(facts) || isDecodedAs(displayedSize(facts)) ? facts : fail('REFERENCE_IMAGE_DECODE')
}

export function checkImageFacts({ imageGeometry, maxPixels }: ReferenceRule, facts: ImageFacts | undefined): void {
  // A rule without geometry and an input without facts belong together; having just one of the two
  // is refused below.
  if (!imageGeometry && !facts) return
  if (!imageGeometry || !facts || imageGeometryIssue(imageGeometry, cleanImageFacts(facts), maxPixels)) {
    fail('REFERENCE_GEOMETRY')
  }
}
