import type { HostImages } from '#desktop/images.ts'
import { isSameSize, readImageSize } from '#main/media/decoding/images/image-header.ts'
import { detectImageMimeType } from '#main/media/types/generated-media-validation.ts'
import type { InspectedImage, InspectImage } from './types.ts'

export const MAX_IMAGE_BYTES = 33_554_432
const MAX_SIDE = 16_384
const MAX_PIXELS = 25_165_824
const SIZED_TYPES = ['image/png', 'image/jpeg', 'image/webp'] as const

type Images = Pick<HostImages, 'decodeCompletely'>

/** The type and the size that a header claims. */
export function readImageHeader(bytes: Uint8Array, pngOnly = false): InspectedImage {
  if (bytes.length === 0 || bytes.length > MAX_IMAGE_BYTES) throw new Error('图片为空或超过32MB。')
  const header = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
  const size = readImageSize(header, pngOnly ? ['image/png'] : SIZED_TYPES) ?? { width: 0, height: 0 }
  const { width, height } = size
  const isInside = Math.min(width, height) > 0 && Math.max(width, height) <= MAX_SIDE && width * height <= MAX_PIXELS
  if (!isInside) throw new Error('图片尺寸无效或过大；扩展结果须为有效PNG。')
  return Object.freeze({ mimeType: detectImageMimeType(bytes), width, height })
}

/** Proves that an image is what it claims to be and decodes to its last pixel. */
export async function inspectImage(images: Images, bytes: Uint8Array, pngOnly = false): Promise<InspectedImage> {
  const claimed = readImageHeader(bytes, pngOnly)
  const decoded = await images.decodeCompletely(bytes).catch(() => null)
  if (!decoded || !isSameSize(decoded, claimed)) throw new Error('图片无法完整解码。')
  return claimed
}

/**
 * Decodes what is about to be saved. Work on the canvas's files may not wait, so it asks the answer for each outcome at
 * the step where it belongs.
 */
export async function inspectAhead(images: Images, pictures: readonly Uint8Array[]): Promise<InspectImage> {
  const outcomes: { readonly bytes: Uint8Array; readonly error?: unknown }[] = []
  // One after another: a decoded picture can take 96 MiB.
  for (const bytes of pictures) {
    outcomes.push(
      await inspectImage(images, bytes).then(
        () => ({ bytes }),
        (error: unknown) => ({ bytes, error }),
      ),
    )
  }
  return (bytes, pngOnly) => {
    const header = readImageHeader(bytes, pngOnly)
    const outcome = outcomes.find((each) => Buffer.compare(each.bytes, bytes) === 0)
    if (!outcome) throw new Error('图片无法完整解码。')
    if (outcome.error) throw outcome.error
    return header
  }
}
