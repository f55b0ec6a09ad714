import type { Size } from '#shared/canvas/types.ts'

const HEADER_BYTES = 65_536
const PNG_MARK = 0x89504e47
const PNG_WIDTH_AT = 16
const JPEG_MARK = 0xffd8
const [JPEG_SCAN, JPEG_APPLICATION_1] = [0xda, 0xe1]
/** C4, C8 and CC lie among the markers of frames but start none. */
const startsJpegFrame = (marker: number) => marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)

function pngSize(header: DataView): Size | null {
  for (let at = 8; at + 8 <= header.byteLength; at += header.getUint32(at) + 12) {
    const kind = String.fromCharCode(...new Uint8Array(header.buffer, at + 4, 4))
    if (kind === 'eXIf') return null
    if (kind === 'IDAT') return { width: header.getUint32(PNG_WIDTH_AT), height: header.getUint32(PNG_WIDTH_AT + 4) }
  }
  return null
}

function jpegSize(header: DataView): Size | null {
  for (let at = 2; at + 9 <= header.byteLength; at += 2 + header.getUint16(at + 2)) {
    const marker = header.getUint8(at + 1)
    if (header.getUint8(at) !== 0xff || marker === JPEG_SCAN || marker === JPEG_APPLICATION_1) return null
    if (startsJpegFrame(marker)) return { width: header.getUint16(at + 7), height: header.getUint16(at + 5) }
  }
  return null
}

/** The size that a PNG or JPEG file tells first; null for other files, and for a picture that may be shown turned. */
export async function readPictureSize(file: Blob): Promise<Size | null> {
  const header = new DataView(await file.slice(0, HEADER_BYTES).arrayBuffer())
  if (header.byteLength <= PNG_WIDTH_AT + 8) return null
  if (header.getUint32(0) === PNG_MARK) return pngSize(header)
  return header.getUint16(0) === JPEG_MARK ? jpegSize(header) : null
}
