/*
 * Turns a document into text, starting from bytes or from a path. The path readers, one async and
 * one blocking, check type and size first, then read the file and hand its bytes to the shared
 * parser, which chooses plain decoding or docx extraction by extension. The parser throws, while
 * the readers turn a throw into a failure result, so their callers test ok instead of catching.
 */
import { readFileSync, statSync, type Stats } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { extname } from 'node:path'
import { PLAIN_TEXT_EXTENSIONS } from '#shared/media/document-extensions.ts'
import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { wordXmlToText } from './word-markup.ts'
import { readZipEntry } from './zip-entry.ts'

export const MAX_DOCUMENT_BYTES = 32 * 1024 * 1024
export const DOCUMENT_TOO_LARGE = '文件过大，当前仅支持 32MB 以内的文档。'
const SCRIPT_TOO_LARGE = '文件过大，当前仅支持 32MB 以内的剧本文档。'
const NOT_PLAIN_TEXT = '文件不是可读取的纯文本，请确认文件格式与编码。'
const ACCESS_REFUSED = '无法读取该文档，请检查文件访问权限。'
const SYSTEM_FAILURES = new Map([
  ['ENOENT', '本地文档已移动或删除，请确认文件仍在原位置。'],
  ['EACCES', ACCESS_REFUSED],
  ['EPERM', ACCESS_REFUSED],
])

export interface DocumentText {
  readonly ok: true
  readonly content: string
  readonly extension: string
}

export type DocumentTextResult =
  | DocumentText
  | { readonly ok: false; readonly content: ''; readonly extension: string; readonly error: string }

/** The text of a document; of the path only the extension counts. Throws a sentence for the user. */
export function parseDocumentBytes(filePath: string, bytes: Buffer): DocumentText {
  // The readers check the size from stat as well, but the file may grow before it is read.
  if (bytes.length > MAX_DOCUMENT_BYTES) throw new Error(DOCUMENT_TOO_LARGE)
  const dotted = extname(filePath).toLowerCase()
  const extension = dotted.slice(1)
  if (isOneOf(extension, PLAIN_TEXT_EXTENSIONS)) return { ok: true, content: decodeDocumentBytes(bytes), extension }
  if (extension !== 'docx') throw new Error(`暂不支持读取 ${dotted || '未知'} 文件正文。`)
  const markup = readZipEntry(bytes, 'word/document.xml', MAX_DOCUMENT_BYTES).toString('utf8')
  return { ok: true, content: wordXmlToText(markup), extension }
}

export function decodeDocumentBytes(bytes: Uint8Array): string {
  for (const encoding of possibleEncodings(bytes)) {
    const text = decodeStrictly(bytes, encoding)
    if (text === null) continue
    // A zero byte is valid in UTF-8 and GB18030 alike, so a decode that succeeds may still be
    // binary data. The next encoding would not change that, hence a break and not a continue.
    if (text.includes('\0')) break
    return text
  }
  throw new Error(NOT_PLAIN_TEXT)
}

/**
 * A byte order mark settles the encoding. Without one, UTF-8 comes first because it is strict,
 * while GB18030 accepts many UTF-8 sequences and would turn them into wrong characters. An empty
 * file decodes as UTF-8 to an empty text.
 */
function possibleEncodings([first, second]: Uint8Array): readonly string[] {
  if (first === 0xff && second === 0xfe) return ['utf-16le']
  if (first === 0xfe && second === 0xff) return ['utf-16be']
  return ['utf-8', 'gb18030']
}

function decodeStrictly(bytes: Uint8Array, encoding: string): string | null {
  try {
    return new TextDecoder(encoding, { fatal: true }).decode(bytes)
  } catch {
    return null
  }
}

export async function readDocumentText(filePath: string): Promise<DocumentTextResult> {
  try {
    assertReadable(await stat(filePath), DOCUMENT_TOO_LARGE)
    return parseDocumentBytes(filePath, await readFile(filePath))
  } catch (error) {
    return failure(filePath, error)
  }
}

export function readDocumentTextSync(filePath: string): DocumentTextResult {
  try {
    // An empty path would otherwise come back from statSync as ENOENT, with the sentence about a
    // moved file.
    if (!filePath) throw new Error('文件路径为空。')
    assertReadable(statSync(filePath), SCRIPT_TOO_LARGE)
    return parseDocumentBytes(filePath, readFileSync(filePath))
  } catch (error) {
    return failure(filePath, error)
  }
}

function assertReadable(status: Stats, tooLarge: string): void {
  if (!status.isFile()) throw new Error('路径不是文件。')
  if (status.size > MAX_DOCUMENT_BYTES) throw new Error(tooLarge)
}

function failure(filePath: string, error: unknown): DocumentTextResult {
  return {
    ok: false,
    content: '',
    extension: extname(filePath).slice(1).toLowerCase(),
    error: SYSTEM_FAILURES.get(errorCode(error) ?? '') ?? errorMessage(error, '读取失败'),
  }
}
