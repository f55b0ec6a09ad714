/*
 * Builds ZIP archives in memory from named bytes, for fixed sets of diagnostics, for feedback and
 * for whole folders. Each of these paths prepares a list of entries and hands it to one encoder,
 * which writes the contents first, then the central directory and the end record. The fixed sets
 * are checked strictly before encoding, while the encoder itself checks only that counts and
 * offsets fit their fields. Entries keep the order in which the encoder receives them.
 */
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join, relative, resolve, sep } from 'node:path'
import { crc32 } from 'node:zlib'
import { isPlainObject } from '#shared/kit/records.ts'

// Archives are stored without compression, so that a plain search of their bytes shows all that they hold.

export interface DiagnosticsZipEntry {
  /** A path with "/" between its names. */
  readonly name: string
  readonly bytes: Uint8Array
  readonly date?: Date
}

const SAFE = ['manifest.json', 'generation-attempts.json', 'canvas-snapshot.json', 'classification.json', 'README.txt']
/**
 * Freezing returns the same array, so SAFE itself is fixed from here on and the second version
 * copies it.
 */
export const FIXED_SAFE_DIAGNOSTIC_ENTRIES: readonly string[] = Object.freeze(SAFE)
export const FIXED_SAFE_DIAGNOSTIC_ENTRIES_V2: readonly string[] = Object.freeze([...SAFE, 'assistant-timeline.json'])
export const FIXED_GENERATION_DIAGNOSTIC_ENTRIES_V3: readonly string[] = Object.freeze([
  'manifest.json',
  'generation-observations.json',
  'generation-correlations.json',
  'collection-status.json',
  'README.txt',
])
const FIXED_COMBINED_DIAGNOSTIC_ENTRIES_V4 = Object.freeze([
  'manifest.json',
  'canvas-assistant.zip',
  'generation.zip',
  'README.txt',
])
/**
 * Without a version the first set applies. A Map compares keys without conversion, so the string
 * "1" finds nothing and is refused.
 */
const SETS = new Map<unknown, readonly string[]>([
  [undefined, FIXED_SAFE_DIAGNOSTIC_ENTRIES],
  [1, FIXED_SAFE_DIAGNOSTIC_ENTRIES],
  [2, FIXED_SAFE_DIAGNOSTIC_ENTRIES_V2],
  [3, FIXED_GENERATION_DIAGNOSTIC_ENTRIES_V3],
  [4, FIXED_COMBINED_DIAGNOSTIC_ENTRIES_V4],
])

const LOCAL_HEADER = 0x04034b50
const CENTRAL_HEADER = 0x02014b50
const END_RECORD = 0x06054b50
const VERSION = 20
/**
 * Flag bit 11, which tells readers to take names as UTF-8; Chinese names depend on it.
 */
const NAME_IS_UTF8 = 0x0800
/**
 * The largest values of the 16-bit count and the 32-bit offset in the end record.
 */
const MAX_ENTRIES = 65_535
const MAX_BYTES = 0xffff_ffff

function zipError(code: string): Error & { readonly code: string } {
  return Object.assign(new Error(code), { code })
}

function refuse(kind: 'INPUT' | 'ENTRY'): never {
  throw zipError(`SAFE_DIAGNOSTICS_ZIP_${kind}_INVALID`)
}

/** In local time, to two seconds. */
export function zipDateParts(given?: Date): { readonly time: number; readonly date: number } {
  // A missing or invalid date becomes the present moment, so such archives differ from one call to
  // the next.
  const moment = given instanceof Date && !Number.isNaN(given.getTime()) ? given : new Date()
  // The format holds the years 1980 to 2107. For example, 5 March 2024 gives year 44 and the date
  // (44 << 9) | (3 << 5) | 5 = 22629.
  const year = Math.min(2107, Math.max(1980, moment.getFullYear())) - 1980
  return {
    time: (moment.getHours() << 11) | (moment.getMinutes() << 5) | (moment.getSeconds() >> 1),
    date: (year << 9) | ((moment.getMonth() + 1) << 5) | moment.getDate(),
  }
}

/** The fields that both headers of an entry share, after the version that is needed to read it. */
function writeShared(header: Buffer, at: number, { bytes, date }: DiagnosticsZipEntry, nameLength: number): void {
  const moment = zipDateParts(date)
  header.writeUInt16LE(VERSION, at)
  // The two bytes at "at + 4" are left at zero, which is the method "stored". That is why the
  // packed and the unpacked size below are the same number.
  header.writeUInt16LE(NAME_IS_UTF8, at + 2)
  header.writeUInt16LE(moment.time, at + 6)
  header.writeUInt16LE(moment.date, at + 8)
  header.writeUInt32LE(crc32(bytes), at + 10)
  header.writeUInt32LE(bytes.length, at + 14)
  header.writeUInt32LE(bytes.length, at + 18)
  header.writeUInt16LE(nameLength, at + 22)
}

export function encodeZipEntries(entries: readonly DiagnosticsZipEntry[]): Buffer {
  if (entries.length > MAX_ENTRIES) throw zipError('SAFE_DIAGNOSTICS_ZIP_TOO_LARGE')
  const contents: Uint8Array[] = []
  const directory: Buffer[] = []
  // Where the next local header will begin. After an entry "a" with three bytes it is 30 + 1 + 3 =
  // 34.
  let offset = 0
  for (const entry of entries) {
    const name = Buffer.from(entry.name)
    const [local, central] = [Buffer.alloc(30), Buffer.alloc(46)]
    local.writeUInt32LE(LOCAL_HEADER)
    writeShared(local, 4, entry, name.length)
    central.writeUInt32LE(CENTRAL_HEADER)
    // The directory header has one field more, the version that made the entry, so its shared
    // fields start at 6 instead of 4.
    central.writeUInt16LE(VERSION, 4)
    writeShared(central, 6, entry, name.length)
    // Must be written before the offset moves on, as it points to this entry's own local header.
    central.writeUInt32LE(offset, 42)
    contents.push(local, name, entry.bytes)
    directory.push(central, name)
    offset += local.length + name.length + entry.bytes.length
    if (offset > MAX_BYTES) throw zipError('SAFE_DIAGNOSTICS_ZIP_TOO_LARGE')
  }
  const end = Buffer.alloc(22)
  end.writeUInt32LE(END_RECORD)
  end.writeUInt16LE(entries.length, 8)
  end.writeUInt16LE(entries.length, 10)
  end.writeUInt32LE(
    directory.reduce((sum, { length }) => sum + length, 0),
    12,
  )
  // All contents have been counted by now, so the offset is where the directory begins.
  end.writeUInt32LE(offset, 16)
  return Buffer.concat([...contents, ...directory, end])
}

/** All entries of one fixed set, in its order. */
export function createZipFromEntries(
  entries: readonly Pick<DiagnosticsZipEntry, 'name' | 'bytes'>[],
  { schemaVersion, date }: { readonly schemaVersion?: number; readonly date?: Date } = {},
): Buffer {
  const names = SETS.get(schemaVersion)
  if (!Array.isArray(entries) || !names) return refuse('INPUT')
  // An equal count, together with the refusal of foreign and repeated names below, proves that no
  // name of the set is missing. The lookup at the end relies on this.
  if (entries.length !== names.length) refuse('ENTRY')
  const contents = new Map<string, Uint8Array>()
  for (const entry of entries as readonly unknown[]) {
    const { name, bytes, ...others } = isPlainObject(entry) ? entry : refuse('ENTRY')
    const isOfSet = typeof name === 'string' && names.includes(name) && !contents.has(name)
    // Keys other than name and bytes are refused, even a date: one date from the options applies
    // to the whole archive.
    if (!isOfSet || !(bytes instanceof Uint8Array) || Object.keys(others).length > 0) return refuse('ENTRY')
    contents.set(name, bytes)
  }
  return encodeZipEntries(names.map((name) => ({ name, bytes: contents.get(name)!, date })))
}

export interface FeedbackParts {
  readonly manifest: Uint8Array
  readonly report: Uint8Array
  readonly readme: Uint8Array
  /** An archive of diagnostics, when the user sends them along. */
  readonly diagnostics?: Uint8Array
  readonly date?: Date
}

export function createFeedbackZip({ manifest, report, readme, diagnostics, date }: FeedbackParts): Buffer {
  const parts = { 'manifest.json': manifest, 'feedback.json': report, 'README.txt': readme }
  // Diagnostics come last, and only undefined leaves them out. A null is kept here and then
  // refused by the check of bytes.
  const all = Object.entries(diagnostics === undefined ? parts : { ...parts, 'diagnostics.zip': diagnostics })
  if (!all.every(([, bytes]) => bytes instanceof Uint8Array)) refuse('INPUT')
  return encodeZipEntries(all.map(([name, bytes]) => ({ name, bytes, date })))
}

function ordinaryFilesBelow(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) return ordinaryFilesBelow(path)
    // Entries that are neither folders nor regular files are dropped, and a folder without files
    // leaves no trace in the archive.
    return entry.isFile() ? [path] : []
  })
}

/** Names begin with the folder's own. Links are neither followed nor stored. */
export function collectCompatibilityFolderEntries(sourceFolder: string): DiagnosticsZipEntry[] {
  // Made absolute so that the folder has a parent to measure names from: a file "a.txt" in
  // "/x/pkg" is stored as "pkg/a.txt".
  const root = resolve(sourceFolder)
  return ordinaryFilesBelow(root)
    .map((path) => ({
      name: relative(dirname(root), path).replaceAll(sep, '/'),
      bytes: readFileSync(path),
      date: statSync(path).mtime,
    }))
    .toSorted((a, b) => a.name.localeCompare(b.name))
}

export function createZipFromFolder(sourceFolder: string, archivePath: string): void {
  // The archive is complete in memory before anything is written, so a file that cannot be read or
  // a size beyond the limits leaves the target untouched.
  writeFileSync(archivePath, encodeZipEntries(collectCompatibilityFolderEntries(sourceFolder)))
}
