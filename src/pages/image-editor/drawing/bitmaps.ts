import type { Pixels } from '#shared/extensions/editor/pixels/loop.ts'

/** The browser takes the pixels over outside the page's own tasks; putting them on a canvas would hold the page. */
export function bitmapOf({ width, height, data }: Pixels): Promise<ImageBitmap> {
  const bytes = new Uint8ClampedArray(data.buffer as ArrayBuffer, data.byteOffset, data.length)
  return createImageBitmap(new ImageData(bytes, width, height))
}
