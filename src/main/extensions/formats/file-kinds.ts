/*
 * Sorts bytes into a kind by their signature, or throws an error whose code tells the caller why.
 * Images run through a chain of tests where the first match wins; a colour profile takes a path of
 * its own.
 */
import type { SelectedFile } from '#shared/extensions/editor/formats.ts'

export type FilePurpose = 'image' | 'icc'
export type FileKind = Extract<SelectedFile, { canceled: false }>['kind']

export function fail(code: string, sentence: string): never {
  throw Object.assign(new Error(sentence), { code })
}

const PNG = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1')
const TIFF = [Buffer.from('II*\0', 'latin1'), Buffer.from('MM\0*', 'latin1')]
const PDF = /%PDF-[12]\.\d/
const PDF_HEAD_BYTES = 1024

/**
 * A buffer shorter than the signature compares as unequal, since subarray stops at its end.
 */
const startsWith = (bytes: Buffer, signature: Uint8Array) => bytes.subarray(0, signature.length).equals(signature)
/**
 * Latin-1 gives one character per byte, so text offsets are byte offsets.
 */
const textAt = (bytes: Buffer, from: number, to: number) => bytes.toString('latin1', from, to)

function imageKind(bytes: Buffer): FileKind | null {
  const { length } = bytes
  if (length >= 33 && startsWith(bytes, PNG)) return 'png'
  if (length >= 4 && bytes[0] === 0xff && bytes[1] === 0xd8 && bytes[2] === 0xff) return 'jpeg'
  if (length >= 30 && textAt(bytes, 0, 4) === 'RIFF' && textAt(bytes, 8, 12) === 'WEBP') return 'webp'
  if (length >= 8 && TIFF.some((signature) => startsWith(bytes, signature))) return 'tiff'
  if (length >= 26 && textAt(bytes, 0, 4) === '8BPS') {
    // Another version falls through to the PDF test.
    const version = bytes.readUInt16BE(4)
    if (version === 1 || version === 2) return version === 1 ? 'psd' : 'psb'
  }
  return PDF.test(textAt(bytes, 0, PDF_HEAD_BYTES)) ? 'pdf' : null
}

/** What a file is, by its first bytes. A design file counts when it carries a PDF. */
export function format(bytes: Buffer, purpose: FilePurpose): FileKind {
  if (purpose === 'image') {
    return imageKind(bytes) ?? fail('EDITOR_FILE_UNSUPPORTED', '文件格式不受支持，AI文件需包含PDF兼容内容。')
  }
  // The length goes first because readUInt32BE throws on fewer than four bytes. The declared size
  // must match exactly, so a cut or padded profile is refused.
  const isProfile =
    bytes.length >= 128 &&
    bytes.readUInt32BE(0) === bytes.length &&
    textAt(bytes, 36, 40) === 'acsp' &&
    textAt(bytes, 16, 20) === 'CMYK'
  return isProfile ? 'icc' : fail('EDITOR_FILE_ICC_INVALID', '请选择有效的CMYK配置文件。')
}
