/*
 * Brings a relative path to one canonical NFC form, or throws a coded error that names the rule it
 * broke. The collision key is built on that validated form, while the comparison takes strings as
 * they are and checks nothing.
 */
import { isAbsolute } from 'node:path'
import { utf8Length } from '#primitives'
import { fileError } from '#main/platform/files/failures.ts'

// Paths inside a package: relative, with forward slashes, and good names on every system.

export const PATH_LIMITS = Object.freeze({ segmentUtf16: 240, segmentUtf8: 720, pathUtf16: 1_024, pathUtf8: 3_072 })

const FORBIDDEN = /[<>:|?*"\u0000-\u001f\u007f]|[. ]$/
const DEVICE_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i

const refusePath = (code: string): never => {
  throw fileError(code)
}

/**
 * With the u flag a proper surrogate pair counts as one code point, so only a lone half matches.
 */
export function assertWellFormed(text: string): void {
  if (/\p{Surrogate}/u.test(text)) refusePath('PORTABLE_PATH_UNICODE_INVALID')
}

function portableSegment(segment: string): string {
  const normalized = segment.normalize('NFC')
  if (FORBIDDEN.test(normalized) || DEVICE_NAME.test(normalized)) refusePath('PORTABLE_PATH_WINDOWS_INVALID')
  const isTooLong = normalized.length > PATH_LIMITS.segmentUtf16 || utf8Length(normalized) > PATH_LIMITS.segmentUtf8
  return isTooLong ? refusePath('PORTABLE_PATH_LIMIT_EXCEEDED') : normalized
}

/** Answers the path in NFC. */
export function validatePortablePath(path: unknown): string {
  // isAbsolute follows the system it runs on, so the pattern also refuses "c:x" and "/x"
  // everywhere.
  const isRelative =
    typeof path === 'string' &&
    path !== '' &&
    !path.includes('\\') &&
    !isAbsolute(path) &&
    !/^(?:[a-z]:|\/)/i.test(path)
  if (!isRelative) return refusePath('PORTABLE_PATH_INVALID')
  assertWellFormed(path)
  const segments = path.split('/')
  if (segments.some((segment) => ['', '.', '..'].includes(segment))) refusePath('PORTABLE_PATH_TRAVERSAL')
  const normalized = segments.map(portableSegment).join('/')
  // Segments within their own limit can still add up: five of 240 units and four slashes make
  // 1204, above 1024.
  const isTooLong = normalized.length > PATH_LIMITS.pathUtf16 || utf8Length(normalized) > PATH_LIMITS.pathUtf8
  return isTooLong ? refusePath('PORTABLE_PATH_LIMIT_EXCEEDED') : normalized
}

/** Paths with the same key cannot lie in one folder of every system. */
export function collisionKey(path: string): string {
  // Upper-casing can leave the composed form, hence the second NFC. "a/B.txt" and "A/b.TXT" both
  // give "A/B.TXT".
  return validatePortablePath(path)
    .split('/')
    .map((segment) => segment.toUpperCase().normalize('NFC'))
    .join('/')
}

/** By code points, whatever the system's language. */
export function ordinalCompare(left: string, right: string): -1 | 0 | 1 {
  // A code point above 0xffff takes two units, so the index skips both. A prefix sorts before the
  // longer string.
  for (let index = 0; ;) {
    const [a, b] = [left.codePointAt(index), right.codePointAt(index)]
    if (a !== b) return a === undefined || (b !== undefined && a < b) ? -1 : 1
    if (a === undefined) return 0
    index += a > 0xffff ? 2 : 1
  }
}

export const byPackagePath = (a: { readonly packagePath: string }, b: { readonly packagePath: string }): number =>
  ordinalCompare(a.packagePath, b.packagePath)
