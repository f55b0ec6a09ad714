import type { Sharp } from 'sharp'

/** The bytes of a picture, or the path of its file. */
export type ImageSource = Uint8Array | string

export interface ImageFacts {
  /** "png", "jpeg", "webp", "gif" and so on. */
  readonly format: string
  /** As stored, before any orientation is applied. */
  readonly width: number
  readonly height: number
  /** The EXIF orientation, 1 to 8: from 5 on, width and height change places on the screen. */
  readonly orientation: number
  readonly hasAlpha: boolean
}

/** The steps are applied in this order. */
export interface ImageConversion {
  readonly applyOrientation?: boolean
  readonly crop?: { readonly x: number; readonly y: number; readonly width: number; readonly height: number }
  /** Exactly this size; with one side only, the other keeps the proportion. */
  readonly scale?: { readonly width?: number; readonly height?: number }
  readonly format: 'png' | 'jpeg'
  /** JPEG only, 1 to 100. */
  readonly quality?: number
}

export interface EncodedImage {
  readonly bytes: Buffer
  readonly width: number
  readonly height: number
}

/** All work happens off the main thread. A picture that cannot be read rejects. */
export interface HostImages {
  /** Reads the header only. */
  readonly inspect: (source: ImageSource) => Promise<ImageFacts>
  /** Decodes every pixel, so that a truncated or damaged picture rejects. */
  readonly decodeCompletely: (source: ImageSource) => Promise<ImageFacts>
  readonly convert: (source: ImageSource, conversion: ImageConversion) => Promise<EncodedImage>
}

const DEFAULT_JPEG_QUALITY = 90

// Loaded on first use: the library takes longer to load than the first window may.
async function load(source: ImageSource): Promise<Sharp> {
  const { default: sharp } = await import('sharp')
  // Its cache would keep files open and answer with the old picture of a replaced file.
  sharp.cache(false)
  return sharp(source, { failOn: 'error' })
}

async function inspect(source: ImageSource): Promise<ImageFacts> {
  const { format, width, height, orientation = 1, hasAlpha } = await (await load(source)).metadata()
  return Object.freeze({ format, width, height, orientation, hasAlpha })
}

async function decodeCompletely(source: ImageSource): Promise<ImageFacts> {
  await (await load(source)).extractChannel(0).raw().toBuffer()
  return inspect(source)
}

async function convert(source: ImageSource, conversion: ImageConversion): Promise<EncodedImage> {
  const { applyOrientation, crop, scale, format, quality = DEFAULT_JPEG_QUALITY } = conversion
  const image = await load(source)
  if (applyOrientation) image.autoOrient()
  if (crop) image.extract({ left: crop.x, top: crop.y, width: crop.width, height: crop.height })
  if (scale) image.resize({ ...scale, fit: scale.width && scale.height ? 'fill' : 'inside' })
  const encoder = format === 'png' ? image.png() : image.jpeg({ quality })
  const { data, info } = await encoder.toBuffer({ resolveWithObject: true })
  return Object.freeze({ bytes: data, width: info.width, height: info.height })
}

export const images: HostImages = Object.freeze({ inspect, decodeCompletely, convert })
