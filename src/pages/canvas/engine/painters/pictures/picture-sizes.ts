// A picture is held only as large as its card is on screen, so a thousand in view cost no more than a few up close.

import { ImageSource, Texture } from 'pixi.js'
import type { Size } from '#shared/canvas/types.ts'
import { createDefaultTextureLoader, fitWithin } from '../../textures/texture-loader.ts'
import type { TextureHooks, TextureLoad } from '../../textures/texture-source-pool.ts'
import { readSourceFile } from '../source-file.ts'
import { readPictureSize } from './picture-header.ts'

/** Longer sides in pixels. The last is the most that the loader gives. */
const PICTURE_SIDES = [128, 384, 1024, 4096] as const
export const THUMBNAIL_SIDE = PICTURE_SIDES[1]
const SIDE_MARK = '#longer-side='

/** The side to hold for a card. A larger one that is already held is kept unless it is far too large. */
export function pictureSideFor({ width, height }: Size, pixelsPerUnit: number, held = 0): number {
  const needed = Math.max(width, height) * pixelsPerUnit
  const wanted = PICTURE_SIDES.find((side) => side >= needed) ?? PICTURE_SIDES[3]
  return held > wanted && held <= wanted * 4 ? held : wanted
}

/** The registry shares textures by address, so the size is part of it. */
export const addressAtSide = (address: string, side: number): string => `${address}${SIDE_MARK}${side}`

/** With its mipmaps. */
export const textureBytes = (texture: Texture | null): number =>
  texture ? (texture.width * texture.height * 16) / 3 : 0

async function textureOf(picture: ImageBitmapSource, natural: Size, side: number): Promise<Texture> {
  const { width, height } = fitWithin(natural.width, natural.height, side)
  const bitmap = await createImageBitmap(picture, { resizeWidth: width, resizeHeight: height, resizeQuality: 'medium' })
  const source = new ImageSource({ resource: bitmap, autoGenerateMipmaps: true, scaleMode: 'linear' })
  source.once('destroy', () => bitmap.close())
  return new Texture({ source })
}

/** An image element is never drawn here, but it takes in the whole file on the page's thread. */
function sizeOfElement(file: Blob): Promise<Size> {
  const image = new Image()
  return new Promise<Size>((resolve, reject) => {
    image.onload = () => resolve({ width: image.naturalWidth, height: image.naturalHeight })
    image.onerror = reject
    image.src = URL.createObjectURL(file)
  }).finally(() => URL.revokeObjectURL(image.src))
}

/** From this longer side on, a smaller copy is worth making. */
const LARGE_SIDE = 1500

/** Copies of large pictures that are decoded in their stead for small cards. */
export interface SmallPictures {
  /** The copy's address; empty when the picture has none yet. */
  readonly find: (address: string) => Promise<string>
  /** A large picture was decoded for a small card. */
  readonly noteLarge: (address: string) => void
}

export interface PictureLoading {
  readonly load?: TextureHooks['loadTexture']
  readonly smallPictures?: SmallPictures
}

export function createSizedTextureLoader({
  load = createDefaultTextureLoader(),
  smallPictures,
}: PictureLoading = {}): TextureHooks['loadTexture'] {
  /** From its bytes a picture is decoded and scaled off the page's thread. */
  async function decodeAtSide({ sourceUrl, signal }: TextureLoad, side: number): Promise<Texture> {
    const file = await readSourceFile(sourceUrl, signal)
    const natural = (await readPictureSize(file)) ?? (await sizeOfElement(file))
    const texture = await textureOf(file, natural, side)
    if (side <= THUMBNAIL_SIDE && Math.max(natural.width, natural.height) >= LARGE_SIDE)
      smallPictures?.noteLarge(sourceUrl)
    return texture
  }

  /** A copy is so small that its size is learnt from the whole picture. */
  async function decodeCopy(address: string, signal: AbortSignal, side: number): Promise<Texture> {
    const whole = await createImageBitmap(await readSourceFile(address, signal))
    return textureOf(whole, whole, side).finally(() => whole.close())
  }

  async function decode(request: TextureLoad, side: number): Promise<Texture> {
    const copy = side <= THUMBNAIL_SIDE && (await smallPictures?.find(request.sourceUrl))
    const fromCopy = copy && (await decodeCopy(copy, request.signal, side).catch(() => null))
    return fromCopy || decodeAtSide(request, side)
  }

  /** For posters, which may have to be taken from the video, and for pictures that only an element can show. */
  async function loadAndShrink(request: TextureLoad, side: number) {
    const texture = await load(request)
    if (!texture || Math.max(texture.width, texture.height) <= side) return texture
    return textureOf(texture.source.resource, texture, side).finally(() => texture.destroy(true))
  }

  return (sized) => {
    const markAt = sized.sourceUrl.lastIndexOf(SIDE_MARK)
    if (markAt < 0) return load(sized)
    const request = { ...sized, sourceUrl: sized.sourceUrl.slice(0, markAt) }
    const side = Number(sized.sourceUrl.slice(markAt + SIDE_MARK.length))
    if (request.kind === 'video-poster') return loadAndShrink(request, side)
    return decode(request, side).catch(() => loadAndShrink(request, side))
  }
}
