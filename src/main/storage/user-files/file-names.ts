/*
 * Turns names and extensions that come with a request into ones that a save can use. A suggested
 * name is cleaned, cut to a byte budget and kept off device names; a missing extension is added
 * last. Text extensions outside the short list become txt, and a suggestion with nothing usable
 * gives way to the fallback name.
 */
import { basename, extname } from 'node:path'
import type { FileFilter } from '#shared/bridge/user-files.ts'
import { asList, asRecord, asText, isOneOf, trimmedText, unique } from '#shared/kit/values.ts'
import { cutName } from '#main/platform/files/paths.ts'

const FALLBACK_NAME = 'tessary-artifact'
/** File systems end at 255; the rest is for an extension and a number. */
const MAX_NAME_BYTES = 220
const SAVE_TEXT_FILE_EXTENSIONS = ['csv', 'md', 'markdown', 'txt'] as const
/** Names that Windows reads as devices, whatever their extension. */
const RESERVED_FILE_NAMES = new Set([
  'CON',
  'PRN',
  'AUX',
  'NUL',
  ...[...'123456789¹²³'].flatMap((digit) => [`COM${digit}`, `LPT${digit}`]),
])

/** The extension stays. */
function shorten(name: string): string {
  if (Buffer.byteLength(name) <= MAX_NAME_BYTES) return name
  // Counted in bytes: 300 three-byte characters plus .mov make 904, so the stem gets 220 - 4 = 216
  // bytes, or 72 characters. A tail of more than 12 characters, or one with a space, belongs to
  // the stem.
  const [extension = ''] = /\.[^. ]{1,12}$/.exec(name) ?? []
  const stem = name.slice(0, name.length - extension.length)
  return cutName(stem, MAX_NAME_BYTES - Buffer.byteLength(extension)).replace(/[. ]+$/, '') + extension
}

/** A name that every file system accepts. */
export function sanitizeFileName(suggestion: unknown, fallback?: string): string {
  const fallbackName = basename(fallback || FALLBACK_NAME)
  const cleaned = (trimmedText(suggestion) || fallbackName)
    .replace(/[<>:"/\\|?*\u0000-\u001f]/g, ' ')
    .replace(/\s+/g, ' ')
    .replace(/[. ]+$/, '')
    .trim()
  // The device check looks at the part before the first dot, so aux.final.png becomes
  // aux-file.final.png. It runs after the cut and may add five bytes, within the room left below
  // 255.
  return shorten(cleaned || fallbackName).replace(/^[^.]*/, (stem) =>
    RESERVED_FILE_NAMES.has(stem.toUpperCase()) ? `${stem}-file` : stem,
  )
}

/** `extension` comes without its dot and may be empty. */
export function completeExtension(name: string, extension: string): string {
  return extname(name) === '' && extension !== '' ? `${name}.${extension}` : name
}

export function buildCopyFileName(sourcePath: string, suggestion: unknown): string {
  return completeExtension(sanitizeFileName(suggestion, sourcePath), extname(sourcePath).slice(1))
}

export function textExtension(value: unknown): string {
  const extension = asText(value).replace(/^\./, '').trim().toLowerCase()
  return isOneOf(extension, SAVE_TEXT_FILE_EXTENSIONS) ? extension : 'txt'
}

export function textFilters(requested: unknown, extension: string): readonly FileFilter[] {
  const filters = asList(requested)
    .map(asRecord)
    .flatMap((filter) => {
      // Requested exe and bat both turn into txt, and unique leaves one of them. A filter without
      // extensions is dropped.
      const extensions = unique(asList(filter['extensions']).map(textExtension))
      const [first] = extensions
      return first ? [{ name: trimmedText(filter['name']) || first.toUpperCase(), extensions }] : []
    })
  return filters.length > 0 ? filters : [{ name: extension.toUpperCase(), extensions: [extension] }]
}
