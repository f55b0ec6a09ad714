/*
 * Decodes a picture file with the browser and copies it into a raster, trying up to three ways on
 * the same bitmap. A canvas comes first and gives up with null at the first translucent pixel; a
 * WebGL texture is next and gives null where it cannot be used; the last resort is the canvas
 * again, accepting rounded colours. Both readers copy strips of rows and pause between them.
 */
import type { Pixels } from '#shared/extensions/editor/pixels/loop.ts'
import { startSlices } from '#shared/kit/slices.ts'
import { emptyRaster, writeRaster } from '../document/raster.ts'
import type { Raster, Size } from '../document/types.ts'

const ROWS = 256
/** Every graphics processor takes textures of this size. */
const TEXTURE_SIDE = 4096

/** PNG, JPEG and WebP files, upright and in sRGB, as the browser reads them. `checkSize` throws when they are too large. */
export async function decodePicture(
  bytes: ArrayBuffer,
  mimeType: string,
  checkSize: (size: Size) => void = () => {},
): Promise<Raster> {
  const options = { premultiplyAlpha: 'none', colorSpaceConversion: 'default' } as const
  const bitmap = await createImageBitmap(new Blob([bytes], { type: mimeType }), options).catch(() => {
    throw new Error('图片无法解码，文件可能已损坏。')
  })
  try {
    // Comes before any canvas or raster is made, so a picture that is too large costs no more than
    // its bitmap.
    checkSize(bitmap)
    // With `takesAll` the canvas never answers null, which is why the last result needs no check.
    return (await readOpaque(bitmap)) ?? (await readTranslucent(bitmap)) ?? (await readOpaque(bitmap, true))!
  } finally {
    bitmap.close()
  }
}

/** Null when a pixel is neither opaque nor empty: a canvas keeps its colour only roughly. */
async function readOpaque(bitmap: ImageBitmap, takesAll = false): Promise<Raster | null> {
  const { width, height } = bitmap
  const slices = startSlices()
  let raster = emptyRaster({ width, height })
  const context = new OffscreenCanvas(width, ROWS).getContext('2d', { willReadFrequently: true })!
  for (let top = 0; top < height; top += ROWS) {
    // A height of 600 gives strips of 256, 256 and 88 rows.
    const rows = Math.min(ROWS, height - top)
    // All strips share one canvas: without clearing, see-through pixels would show the strip
    // before.
    context.clearRect(0, 0, width, ROWS)
    context.drawImage(bitmap, 0, top, width, rows, 0, 0, width, rows)
    const { data } = context.getImageData(0, 0, width, rows)
    if (!takesAll && isTranslucent(data)) return null
    raster = writeRaster(raster, { left: 0, top }, { width, height: rows, data: new Uint8Array(data.buffer) })
    if (slices.isOver()) await slices.next()
  }
  return raster
}

function isTranslucent(data: Uint8ClampedArray): boolean {
  for (let at = 3; at < data.length; at += 4) if (data[at] !== 0 && data[at] !== 255) return true
  return false
}

/** A texture holds colours apart from their alpha. Null without a graphics processor. */
async function readTranslucent(bitmap: ImageBitmap): Promise<Raster | null> {
  const gl = new OffscreenCanvas(1, 1).getContext('webgl2')
  if (!gl) return null
  const slices = startSlices()
  const { width, height } = bitmap
  let raster = emptyRaster({ width, height })
  gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, false)
  gl.bindFramebuffer(gl.FRAMEBUFFER, gl.createFramebuffer())
  try {
    for (let y = 0; y < height; y += TEXTURE_SIDE) {
      for (let x = 0; x < width; x += TEXTURE_SIDE) {
        // A width of 5000 is read as parts of 4096 and 904.
        const [columns, rows] = [Math.min(TEXTURE_SIDE, width - x), Math.min(TEXTURE_SIDE, height - y)]
        const isWhole = columns === width && rows === height
        // The cut-out has to ask for unpremultiplied colours itself; the setting of the first
        // bitmap is not a promise for the second.
        const part = isWhole
          ? bitmap
          : await createImageBitmap(bitmap, x, y, columns, rows, { premultiplyAlpha: 'none' })
        const texture = gl.createTexture()
        gl.bindTexture(gl.TEXTURE_2D, texture)
        gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, gl.RGBA, gl.UNSIGNED_BYTE, part)
        gl.framebufferTexture2D(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, texture, 0)
        if (gl.checkFramebufferStatus(gl.FRAMEBUFFER) !== gl.FRAMEBUFFER_COMPLETE) return null
        for (let top = 0; top < rows; top += ROWS) {
          const pixels: Pixels = { width: columns, height: Math.min(ROWS, rows - top), data: new Uint8Array(0) }
          const data = new Uint8Array(pixels.width * pixels.height * 4)
          // Row 0 of the texture is the top row of the part, so nothing has to be flipped.
          gl.readPixels(0, top, pixels.width, pixels.height, gl.RGBA, gl.UNSIGNED_BYTE, data)
          raster = writeRaster(raster, { left: x, top: y + top }, { ...pixels, data })
          if (slices.isOver()) await slices.next()
        }
        gl.deleteTexture(texture)
        // Only cut-outs are closed here: the whole bitmap belongs to `decodePicture`, which may
        // still need it for the last way.
        if (!isWhole) part.close()
      }
    }
    // Calls on a lost context do not throw and leave `data` full of zeros, so the loss is asked
    // for before the raster is handed out.
    return gl.isContextLost() ? null : raster
  } finally {
    // Browsers limit how many contexts may live at once, so this one is given up now and not at
    // the next garbage collection.
    gl.getExtension('WEBGL_lose_context')?.loseContext()
  }
}
