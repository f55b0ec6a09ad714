// The saved pixels of a design: every tile once, in one packed stream. A tile that is still the picture's own is only
// named, so retouching a photograph stores what was painted, not the photograph.

import { startSlices } from '#shared/kit/slices.ts'
import { exactRecord, list, oneOf, safeInteger, text } from '#shared/kit/records.ts'
import { emptyRaster, TILE, tileAt, tilesOf, withTile } from '../document/raster.ts'
import type { Raster, Tile } from '../document/types.ts'
import { damaged as fail } from './damaged.ts'
import { deflated, inflating } from './deflate.ts'

const MAGIC = 'TSRPIX01'
/**
 * Comes to 65,536 and bounds both sides of a raster when a header is read.
 */
const MOST_SIDE = 16_384 * 4

interface Header {
  /** `tiles` holds for each tile its column, its row and its number; a negative number is the picture's own tile. */
  readonly rasters: readonly {
    readonly width: number
    readonly height: number
    readonly channels: 4 | 1
    readonly tiles: readonly number[]
  }[]
  /** The channels of each stored tile. */
  readonly tiles: readonly (4 | 1)[]
  readonly files: readonly { readonly name: string; readonly length: number }[]
}

export interface PackedDesign {
  readonly rasters: readonly Raster[]
  readonly files: Readonly<Record<string, Uint8Array>>
}

/**
 * Rounds up, so a partly filled last column counts. Packing and unpacking must both use this
 * number, or the places of the picture's tiles would shift.
 */
const columnsOf = ({ width }: Raster): number => Math.ceil(width / TILE)

function headerOf({ rasters, files }: PackedDesign, base: Raster): { header: Header; tiles: Tile[] } {
  const tiles: Tile[] = []
  const numbers = new Map<Tile, number>()
  // The place is counted row by row and mapped below zero, which keeps it apart from stored tiles.
  // With 3 columns, column 2 of row 1 is place 5 and gets the number -6; place 0 gets -1.
  for (const { column, row, tile } of tilesOf(base)) numbers.set(tile, -1 - (row * columnsOf(base) + column))
  // Tiles are recognised by identity, not by content: an object shared by several rasters is
  // stored once, while an equal copy is stored again. A number is the tile's index in the list,
  // which is also its order in the stream.
  const numberOf = (tile: Tile): number => {
    const known = numbers.get(tile)
    if (known !== undefined) return known
    numbers.set(tile, tiles.length)
    return tiles.push(tile) - 1
  }
  const header = {
    rasters: rasters.map((raster) => ({
      width: raster.width,
      height: raster.height,
      channels: raster.channels,
      tiles: [...tilesOf(raster)].flatMap(({ column, row, tile }) => [column, row, numberOf(tile)]),
    })),
    tiles: tiles.map(({ length }) => (length === TILE * TILE ? 1 : 4)) as (4 | 1)[],
    files: Object.entries(files).map(([name, { length }]) => ({ name, length })),
  }
  return { header, tiles }
}

/** Only the difference to what the pixels at the left and above let expect: even colours become zeros. */
function differences(tile: Tile, channels: number): Uint8Array {
  const line = TILE * channels
  const out = new Uint8Array(tile.length)
  // Differences wrap at 256 in the byte array, and restoring wraps back. With left 10, up 12 and
  // corner 9, a value of 13 is stored as 13 - 10 - 12 + 9 = 0. Neighbours outside the tile count
  // as 0, so each tile can be restored without the others.
  for (let at = 0; at < tile.length; at++) {
    const isFirst = at % line < channels
    const left = isFirst ? 0 : tile[at - channels]!
    const up = at < line ? 0 : tile[at - line]!
    const corner = isFirst || at < line ? 0 : tile[at - line - channels]!
    out[at] = tile[at]! - left - up + corner
  }
  return out
}

/**
 * Undoes the differences in place. It has to run from the front, because left, up and corner must
 * already be restored values: a stored 0 with 10, 12 and 9 around it becomes 0 + 10 + 12 - 9 = 13.
 */
function restore(tile: Uint8Array, channels: number): void {
  const line = TILE * channels
  for (let at = 0; at < tile.length; at++) {
    const isFirst = at % line < channels
    const left = isFirst ? 0 : tile[at - channels]!
    const up = at < line ? 0 : tile[at - line]!
    const corner = isFirst || at < line ? 0 : tile[at - line - channels]!
    tile[at] = tile[at]! + left + up - corner
  }
}

/**
 * The base given here must be the same picture that is later given to unpackDesign, since its own
 * tiles are stored as nothing but places in it.
 */
export async function packDesign(design: PackedDesign, base: Raster, signal?: AbortSignal): Promise<ArrayBuffer> {
  const { header, tiles } = headerOf(design, base)
  const description = new TextEncoder().encode(JSON.stringify(header))
  const length = new Uint8Array(4)
  new DataView(length.buffer).setUint32(0, description.length)
  // The order is the format: four bytes for the header's length, the header, the tiles by number,
  // then the files in header order. unpackDesign takes them in this order, with no separators
  // between them.
  const packed = await deflated(function* () {
    yield length
    yield description
    for (const [index, tile] of tiles.entries()) yield differences(tile, header.tiles[index]!)
    for (const { name } of header.files) yield design.files[name]!
  }, signal)
  // The marker stays outside the compressed part, so it can be checked before anything is
  // inflated.
  return new Blob([MAGIC, packed]).arrayBuffer()
}

/**
 * Checks the shape of the parsed header and the range of its sizes. Tile numbers are only checked
 * to be integers here; whether they lead to a fitting tile is settled in unpackDesign.
 */
function readHeader(value: unknown): Header {
  const given = exactRecord(value, ['rasters', 'tiles', 'files'], fail)
  const tiles = list(given.tiles, {}, (channels) => oneOf(channels, [4, 1], fail), fail)
  const side = { min: 1, max: MOST_SIDE }
  const rasters = list(
    given.rasters,
    {},
    (each) => {
      const raster = exactRecord(each, ['width', 'height', 'channels', 'tiles'], fail)
      return {
        width: safeInteger(raster.width, side, fail),
        height: safeInteger(raster.height, side, fail),
        channels: oneOf(raster.channels, [4, 1], fail),
        tiles: list(raster.tiles, {}, (number) => safeInteger(number, {}, fail), fail),
      }
    },
    fail,
  )
  const files = list(
    given.files,
    {},
    (each) => {
      const file = exactRecord(each, ['name', 'length'], fail)
      return { name: text(file.name, { maxLength: 96 }, fail), length: safeInteger(file.length, { min: 1 }, fail) }
    },
    fail,
  )
  return { rasters, tiles, files }
}

export async function unpackDesign(bytes: ArrayBuffer, base: Raster): Promise<PackedDesign> {
  // The smaller length keeps the view within a file shorter than the marker, where it would throw;
  // such a file then fails the comparison.
  const magic = new TextDecoder().decode(new Uint8Array(bytes, 0, Math.min(MAGIC.length, bytes.byteLength)))
  if (magic !== MAGIC) return fail()
  const stream = inflating(new Uint8Array(bytes, MAGIC.length))
  const length = new DataView((await stream.take(4)).buffer).getUint32(0)
  const header = readHeader(JSON.parse(new TextDecoder().decode(await stream.take(length))))
  const slices = startSlices()
  const tiles: Tile[] = []
  // All tiles are taken before the files, even though rasters are built later: the stream can only
  // be read in the order it was written.
  for (const channels of header.tiles) {
    const tile = await stream.take(TILE * TILE * channels)
    restore(tile, channels)
    tiles.push(tile)
    if (slices.isOver()) await slices.next()
  }
  const files: Record<string, Uint8Array> = {}
  for (const file of header.files) files[file.name] = await stream.take(file.length)

  function tileNumbered(number: number): Tile | null {
    if (number >= 0) return tiles[number] ?? null
    // The reverse of the numbering in headerOf: -6 becomes place 5, which with 3 columns is column
    // 2 of row 1.
    const place = -1 - number
    return tileAt(base, place % columnsOf(base), Math.floor(place / columnsOf(base)))
  }
  const rasters = header.rasters.map(({ tiles: placed, ...size }) => {
    let raster = emptyRaster(size, size.channels)
    for (let at = 0; at + 2 < placed.length; at += 3) {
      const tile = tileNumbered(placed[at + 2]!)
      // One comparison refuses both a number without a tile and a tile whose channels differ from
      // the raster's.
      if (tile?.length !== TILE * TILE * size.channels) return fail()
      raster = withTile(raster, placed[at]!, placed[at + 1]!, tile)
    }
    return raster
  })
  return { rasters, files }
}
