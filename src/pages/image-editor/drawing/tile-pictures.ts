/*
 * Turns tiles of a raster into bitmaps and keeps them, so that later frames need not convert the
 * pixels again. A caller asks `find` first and calls `make` on null; `make` sends the pixels
 * through one shared canvas and files the result under the change and the node. A set ordered by
 * last use holds the same entries, and the byte budget is kept by dropping from its front.
 */
import type { Pixels } from '#shared/extensions/editor/pixels/loop.ts'
import { TILE } from '../document/raster.ts'
import type { Raster, TileNode } from '../document/types.ts'
import { reducedNode } from './reduced.ts'

const PICTURE_BYTES = TILE * TILE * 4
const BUDGET = 320 * 1024 * 1024

/** Changes the pixels of a copy before it is shown. Its identity tells the copies apart. */
export interface PixelChange {
  readonly apply: (pixels: Pixels) => Pixels
}

/**
 * One shared object, so that calls without a change all meet under the same key.
 */
const UNCHANGED: PixelChange = Object.freeze({ apply: (pixels: Pixels) => pixels })

interface Entry {
  readonly picture: ImageBitmap
  readonly forget: () => void
}

export interface TilePictures {
  /** Null when it has to be made first. */
  readonly find: (node: object, change?: PixelChange) => ImageBitmap | null
  readonly make: (raster: Raster, node: TileNode & object, level: number, change?: PixelChange) => ImageBitmap
  readonly dispose: () => void
}

/** What tiles look like on the screen. The ones longest unused make room for new ones. */
export function createTilePictures(): TilePictures {
  const entries = new WeakMap<PixelChange, WeakMap<object, Entry>>()
  const byAge = new Set<Entry>()
  const scratch = new OffscreenCanvas(TILE, TILE)
  const context = scratch.getContext('2d')!

  function remember(node: object, change: PixelChange, picture: ImageBitmap): void {
    let known = entries.get(change)
    if (!known) entries.set(change, (known = new WeakMap()))
    const own = known
    const entry = { picture, forget: () => void own.delete(node) }
    own.set(node, entry)
    byAge.add(entry)
    for (const oldest of byAge) {
      // A set runs in insertion order, so the first entry is the one longest unused.
      if (byAge.size * PICTURE_BYTES <= BUDGET) break
      byAge.delete(oldest)
      oldest.forget()
      // Frees the memory at once. A closed bitmap can't be drawn, so callers draw a picture right
      // away and ask again next time.
      oldest.picture.close()
    }
  }

  return Object.freeze<TilePictures>({
    find(node, change = UNCHANGED) {
      const entry = entries.get(change)?.get(node)
      if (!entry) return null
      // Taking it out and adding it again moves the entry to the young end.
      byAge.delete(entry)
      byAge.add(entry)
      return entry.picture
    },
    make(raster, node, level, change = UNCHANGED) {
      const reduced = reducedNode(raster, node, level)
      const { data } = change.apply({ width: TILE, height: TILE, data: new Uint8Array(reduced.buffer) })
      // `ImageData` accepts only clamped bytes; offset and length matter when `data` is a part of
      // a larger buffer.
      const shown = new Uint8ClampedArray(data.buffer as ArrayBuffer, data.byteOffset, data.length)
      context.putImageData(new ImageData(shown, TILE), 0, 0)
      const picture = scratch.transferToImageBitmap()
      remember(node, change, picture)
      return picture
    },
    dispose() {
      for (const { picture } of byAge) picture.close()
      byAge.clear()
    },
  })
}
