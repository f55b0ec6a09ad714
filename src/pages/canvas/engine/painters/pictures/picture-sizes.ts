// A picture is held only as large as its card is on screen, so a thousand in view cost no more than a few up close.

import { ImageSource, Texture } from 'pixi.js'
import type { Size } from '../../../../../shared/canvas/types.ts'
import { createDefaultTextureLoader, fitWithin } from '../../textures/texture-loader.ts'
import type { TextureHooks } from '../../textures/texture-source-pool.ts'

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

async function shrink(texture: Texture, side: number): Promise<Texture> {
  if (Math.max(texture.width, texture.height) <= side) return texture
  const { width, height } = fitWithin(texture.width, texture.height, side)
  try {
    const options = { resizeWidth: width, resizeHeight: height, resizeQuality: 'medium' } as const
    const bitmap = await createImageBitmap(texture.source.resource, options)
    const source = new ImageSource({ resource: bitmap, autoGenerateMipmaps: true, scaleMode: 'linear' })
    source.once('destroy', () => bitmap.close())
    return new Texture({ source })
  } finally {
    texture.destroy(true)
  }
}

export function createSizedTextureLoader(load = createDefaultTextureLoader()): TextureHooks['loadTexture'] {
  return async (request) => {
    const markAt = request.sourceUrl.lastIndexOf(SIDE_MARK)
    if (markAt < 0) return load(request)
    const texture = await load({ ...request, sourceUrl: request.sourceUrl.slice(0, markAt) })
    return texture && shrink(texture, Number(request.sourceUrl.slice(markAt + SIDE_MARK.length)))
  }
}
