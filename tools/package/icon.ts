import sharp from 'sharp'

const SIZES = [16, 24, 32, 48, 64, 128, 256]
const HEADER_BYTES = 6
const ENTRY_BYTES = 16

/** A picture as a Windows icon file, which holds it as a PNG in each size. */
export async function windowsIcon(picture: string): Promise<Buffer> {
  const pictures = await Promise.all(SIZES.map((size) => sharp(picture).resize(size).png().toBuffer()))
  const header = Buffer.alloc(HEADER_BYTES + ENTRY_BYTES * SIZES.length)
  header.writeUInt16LE(1, 2)
  header.writeUInt16LE(SIZES.length, 4)
  let offset = header.length
  for (const [index, bytes] of pictures.entries()) {
    const at = HEADER_BYTES + ENTRY_BYTES * index
    // One byte for each side, in which 0 stands for 256.
    header.writeUInt8(SIZES[index]! % 256, at)
    header.writeUInt8(SIZES[index]! % 256, at + 1)
    header.writeUInt16LE(1, at + 4)
    header.writeUInt16LE(32, at + 6)
    header.writeUInt32LE(bytes.length, at + 8)
    header.writeUInt32LE(offset, at + 12)
    offset += bytes.length
  }
  return Buffer.concat([header, ...pictures])
}
