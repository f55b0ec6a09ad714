/*
 * Brings a generated picture to the aspect ratio its settings ask for by cutting out a centred
 * rectangle. The ratio text is checked first, then the picture is measured, and it is re-encoded
 * only when the crop calculation finds a real mismatch. Without a usable ratio, or after a failure
 * on the way, the input bytes come back with corrected set to false.
 */
import type { Frame, Size } from '#shared/canvas/types.ts'
import { displayedSize } from '#shared/models/inputs/input-constraints.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { MediaBytes } from '#main/media/types/mime-types.ts'
import type { ImageCodec } from '../references/image-compaction.ts'
import { requestedAspectRatio } from '../runtime-request.ts'

/** A picture this close to the ratio is written byte for byte. */
const TOLERANCE = 0.012
const JPEG_QUALITY = 95

export interface AspectCorrection extends MediaBytes {
  readonly corrected: boolean
  /** Of the output; present whenever the picture was read. */
  readonly size?: Size
}

function ratioOf(text: string): number | undefined {
  // Text without a match leaves both sides at 0, and "16:0" fails the same test, so the result is
  // a positive ratio or undefined.
  const [, width = 0, height = 0] = /^(\d+):(\d+)$/.exec(text)?.map(Number) ?? []
  return width > 0 && height > 0 ? width / height : undefined
}

export function imageAspectRatioFromSettings(settings: UnknownRecord): string {
  const text = requestedAspectRatio(settings)
  return ratioOf(text) ? text : ''
}

export function cropRectForAspect(
  width: number,
  height: number,
  ratioText: string,
): (Frame & { readonly matches: boolean }) | undefined {
  const target = ratioOf(ratioText)
  if (!target || ![width, height].every((side) => Number.isFinite(side) && side > 0)) return undefined
  // The deviation is relative to the target: 1010 × 1000 against 1:1 is off by 0.01 and passes.
  const matches = Math.abs(width / height - target) / target <= TOLERANCE
  if (matches) return { x: 0, y: 0, width, height, matches }
  // Only the side that is too long shrinks: 1024 × 1024 to 16:9 keeps its width and gets a height
  // of 576, with y = (1024 - 576) / 2 = 224.
  const size =
    width / height > target
      ? { width: Math.max(1, Math.round(height * target)), height }
      : { width, height: Math.max(1, Math.round(width / target)) }
  return { x: Math.round((width - size.width) / 2), y: Math.round((height - size.height) / 2), ...size, matches }
}

/** A picture that cannot be read comes back as it is. */
export async function normalizeGeneratedImageAspect(
  images: ImageCodec,
  image: MediaBytes,
  settings: UnknownRecord,
): Promise<AspectCorrection> {
  const unchanged = { ...image, corrected: false }
  const ratio = imageAspectRatioFromSettings(settings)
  if (!ratio) return unchanged
  try {
    const { width, height } = displayedSize(await images.inspect(image.bytes))
    const crop = cropRectForAspect(width, height, ratio)
    if (!crop || crop.matches) return { ...unchanged, size: { width, height } }
    // Whatever is not JPEG becomes PNG, so a cropped WebP changes its type and the returned
    // mimeType has to follow.
    const format = /jpe?g/i.test(image.mimeType) ? 'jpeg' : 'png'
    const { bytes, ...size } = await images.convert(image.bytes, {
      applyOrientation: true,
      crop,
      format,
      quality: JPEG_QUALITY,
    })
    return { bytes, mimeType: `image/${format}`, corrected: true, size }
  } catch {
    return unchanged
  }
}
