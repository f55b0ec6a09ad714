/*
 * Shrinks reference images until their data URL fits a size target. A generator makes ever smaller
 * JPEGs on demand, and the compaction loop stops pulling at the first one that fits, so no further
 * conversion is done. The two wrappers at the end feed it from a data URL or a local file.
 */
import { readFile } from 'node:fs/promises'
import type { HostImages } from '#desktop/images.ts'
import { displayedSize } from '#shared/models/inputs/input-constraints.ts'
import { dataUrlOf, parseDataUrl, type MediaBytes } from '#main/media/types/mime-types.ts'

/**
 * Compared with the length of the whole data URL, not of the image. As base64 adds a third, about
 * 2.75 million image bytes fit.
 */
const REFERENCE_IMAGE_TARGET_DATA_URL_BYTES = 3_670_016
const REFERENCE_IMAGE_EDGE_STEPS = [1600, 1280, 1024, 768]
const REFERENCE_IMAGE_QUALITY_STEPS = [88, 82, 76, 70]

export type ImageCodec = Pick<HostImages, 'inspect' | 'decodeCompletely' | 'convert'>

export interface InlineImage {
  readonly dataUrl: string
  readonly mimeType: string
}

/**
 * Worked out without encoding: each started group of 3 bytes takes 4 characters. Ten PNG bytes
 * give 16, plus 22 for the prefix, so 38.
 */
const dataUrlLength = ({ bytes, mimeType }: MediaBytes) =>
  `data:${mimeType};base64,`.length + Math.ceil(bytes.length / 3) * 4
const isSmallEnough = (image: MediaBytes) => dataUrlLength(image) <= REFERENCE_IMAGE_TARGET_DATA_URL_BYTES

/** Best first. A JPEG made here carries no orientation mark, so the picture is turned upright. */
async function* jpegVersions(images: ImageCodec, source: Buffer): AsyncGenerator<MediaBytes> {
  const { width, height } = displayedSize(await images.inspect(source))
  for (const edge of REFERENCE_IMAGE_EDGE_STEPS) {
    // The factor stops at 1, so small pictures aren't enlarged. 4000×3000 at edge 1600 gives 0.4
    // and 1600×1200; the floor of 1 keeps a very thin picture from rounding to zero.
    const factor = Math.min(1, edge / Math.max(width, height))
    const scale = { width: Math.max(1, Math.round(width * factor)), height: Math.max(1, Math.round(height * factor)) }
    // Quality drops through its four steps before the edge does, which makes at most 16
    // conversions.
    for (const quality of REFERENCE_IMAGE_QUALITY_STEPS) {
      const { bytes } = await images.convert(source, { applyOrientation: true, scale, format: 'jpeg', quality })
      yield { bytes, mimeType: 'image/jpeg' }
    }
  }
}

/** Gives the very same record back when the picture is small enough, cannot be read or gets no smaller. */
export async function compactReferenceImage(images: ImageCodec, original: MediaBytes): Promise<MediaBytes> {
  if (isSmallEnough(original)) return original
  let smallest = original
  try {
    for await (const version of jpegVersions(images, original.bytes)) {
      if (isSmallEnough(version)) return version
      if (dataUrlLength(version) < dataUrlLength(smallest)) smallest = version
    }
    return smallest
  } catch {
    // Also gives up smaller versions made before the failure.
    return original
  }
}

export async function compactReferenceDataUrl(
  images: ImageCodec,
  dataUrl: string,
  mimeType?: string,
): Promise<InlineImage> {
  const original = parseDataUrl(dataUrl)
  const compacted = original && (await compactReferenceImage(images, original))
  // Compares by object identity, which relies on an unchanged picture coming back as the same
  // record. In that case the caller's own URL text is passed on without re-encoding.
  if (compacted && compacted !== original) return { dataUrl: dataUrlOf(compacted), mimeType: compacted.mimeType }
  return { dataUrl, mimeType: mimeType || original?.mimeType || 'image/png' }
}

export async function readLocalReferenceImage(
  images: ImageCodec,
  filePath: string,
  mimeType: string,
): Promise<InlineImage> {
  const image = await compactReferenceImage(images, { bytes: await readFile(filePath), mimeType })
  return { dataUrl: dataUrlOf(image), mimeType: image.mimeType }
}
