/*
 * Runs the package container against real files in temporary folders. A helper writes a sound
 * canvas package, each case then spoils one thing about the file or its manifest, and the read is
 * expected to fail with a certain code. Manifest, path and free-space rules are tried directly,
 * without a package file. Failures are compared as text, because the helper that runs a step turns
 * what it throws into the error's message.
 */
import { appendFileSync, linkSync, readFileSync, renameSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { linkStatus } from '#main/platform/files/paths.ts'
import { collisionKey, ordinalCompare, validatePortablePath } from '../../references/portable-paths.ts'
import {
  canonicalJson,
  createManifest,
  type PortableFrameSource,
  type PortablePackageManifest,
  sha256,
  validateManifest,
} from './manifest.ts'
import { assertFreeSpace, HEADER_BYTES, writtenPackageSize } from './package-size.ts'
import { type PackageReadOptions, readPackageFile } from './package-reader.ts'
import { writePackageFile } from './package-writer.ts'

/**
 * Answers 'accepted' when nothing is thrown, so one table can list passing inputs beside refused
 * ones.
 */
const codeOf = (run: () => unknown): string => {
  try {
    run()
  } catch (error) {
    return (error as Error).message
  }
  return 'accepted'
}

const frame = (path: string, text: string, kind: PortableFrameSource['kind'] = 'asset'): PortableFrameSource => ({
  path,
  kind,
  bytes: Buffer.from(text),
})

const manifestOf = (entries: readonly PortableFrameSource[]) =>
  createManifest({
    kind: 'canvas',
    packageId: '11111111-1111-4111-8111-111111111111',
    createdAt: '2024-05-01T08:30:00.000Z',
    entry: { schemaVersion: 1, title: '画布', workflowPath: 'workflows/canvas.json' },
    entries,
  })

/**
 * A canvas manifest needs exactly one workflow entry, the one its descriptor names, so that frame
 * is added here and callers pass only the others. The manifest lists entries sorted by path, while
 * `frames` keeps the order given here.
 */
function withPackage(...files: PortableFrameSource[]) {
  const folder = temporaryFolder()
  const path = join(folder, 'a.kelpflow')
  const frames = [frame('workflows/canvas.json', '{}', 'workflow'), ...files]
  const manifest = manifestOf(frames)
  writePackageFile(path, manifest, frames)
  return { folder, path, manifest, frames }
}

/** Changes the manifest's text and its length in the header. */
function rewriteManifest(path: string, change: (text: string) => string): void {
  const bytes = readFileSync(path)
  // The header holds the manifest's length in the four bytes from 20, so `end` is where the frames
  // begin.
  const end = HEADER_BYTES + bytes.readUInt32LE(20)
  const manifest = Buffer.from(change(bytes.toString('utf8', HEADER_BYTES, end)))
  const header = Buffer.from(bytes.subarray(0, HEADER_BYTES))
  // With the old length the reader would cut the new text short or run into the frames, and the
  // case would fail for another reason than the one it tests.
  header.writeUInt32LE(manifest.length, 20)
  writeFileSync(path, Buffer.concat([header, manifest, bytes.subarray(end)]))
}

describe('a package', () => {
  it('reads as it was written, and holds in memory only what was asked for', () => {
    const folder = temporaryFolder()
    const sourcePath = join(folder, '海.png')
    // Larger than one read chunk, so the file has to arrive in two pieces: 1,048,576 bytes and the
    // remaining 451,424.
    writeFileSync(sourcePath, Buffer.alloc(1_500_000, 7))
    const { dev, ino, size } = linkStatus(sourcePath)
    const file: PortableFrameSource = {
      path: 'files/海.png',
      kind: 'artifact',
      sourcePath,
      sourceIdentityKey: `${dev}:${ino}`,
      byteLength: String(size),
      sha256: sha256(readFileSync(sourcePath)),
    }
    const { path, manifest } = withPackage(file, frame('files/empty', ''))
    const calls: string[] = []
    const { entries } = readPackageFile(path, {
      materializeEntry: ({ kind }) => kind === 'workflow',
      onEntryStart: ({ path: entry }) => calls.push(`start ${entry}`),
      onEntryChunk: (_, chunk) => calls.push(String(chunk.length)),
      onEntryEnd: () => calls.push('end'),
    })
    // Entries come back by path: files/empty, files/海.png, workflows/canvas.json. Only the
    // workflow was asked for, so the first two carry no bytes.
    expect(entries.map(({ bytes }) => bytes?.toString())).toEqual([undefined, undefined, '{}'])
    // An empty entry is still announced and ended, but has no chunk between.
    expect(calls.slice(0, 6)).toEqual(['start files/empty', 'end', 'start files/海.png', '1048576', '451424', 'end'])
    expect(writtenPackageSize(manifest)).toBe(readFileSync(path).length)
    // The layout is fixed: other versions read it.
    expect(readFileSync(path).subarray(0, 20).toString('hex')).toBe('54455353415259504f525441424c453101000100')
  })

  // Each row names the damage, a part of the expected message and the act that does it. Codes are
  // matched by containment because a byte-order mark is refused by the JSON parser, whose message
  // has its own wording. The 23 bytes are one fewer than the header needs.
  it.each<[string, string, (path: string, folder: string) => unknown]>([
    ['cut', 'PORTABLE_FRAME_TRUNCATED', (path) => truncateSync(path, readFileSync(path).length - 1)],
    ['lengthened', 'PORTABLE_TRAILING_BYTES', (path) => appendFileSync(path, 'x')],
    ['shorter than its header', 'PORTABLE_MAGIC_INVALID', (path) => truncateSync(path, 23)],
    ['linked twice', 'PORTABLE_SOURCE_NOT_ORDINARY', (path, folder) => linkSync(path, join(folder, 'b'))],
    [
      'behind a link',
      'PORTABLE_SOURCE_REPARSE_INVALID',
      (path) => {
        // The package stays whole under its new name; what is wrong is that the old name now leads
        // to it through a symbolic link.
        renameSync(path, `${path}.kelpflow`)
        symlinkSync(`${path}.kelpflow`, path)
      },
    ],
    [
      'changed in its content',
      'PORTABLE_DIGEST_MISMATCH',
      (path) => {
        const bytes = readFileSync(path)
        // Flips one bit in the last frame, turning the closing brace of `{}` into `|`. Length and
        // manifest stay right, so the digest is what has to notice.
        bytes[bytes.length - 1]! ^= 1
        writeFileSync(path, bytes)
      },
    ],
    [
      'written in another form',
      'PORTABLE_MANIFEST_NONCANONICAL',
      (path) => rewriteManifest(path, (text) => text.replace(':', ': ')),
    ],
    ['marked as UTF-8', 'JSON', (path) => rewriteManifest(path, (text) => `\ufeff${text}`)],
  ])('that was %s is refused before it is believed', (_, code, spoil) => {
    const { path, folder } = withPackage(frame('files/a', 'content'))
    spoil(path, folder)
    expect(codeOf(() => readPackageFile(path))).toContain(code)
  })

  it('is refused under the name of another kind, and when it is touched while it is read', () => {
    const { path, folder } = withPackage(frame('files/a', 'content'))
    // Cuts the file after the first entry has been proven. The loss shows either when a later
    // frame is read or in the comparison at the end, hence the two codes allowed below.
    const touching: PackageReadOptions = { onEntryEnd: () => truncateSync(path, 1) }
    const renamed = join(folder, 'a.tessary')
    renameSync(path, renamed)
    expect(codeOf(() => readPackageFile(renamed))).toBe('PORTABLE_KIND_EXTENSION_MISMATCH')
    // The proper name has to come back first, or the second read would stop at the extension
    // before a hook could run.
    renameSync(renamed, path)
    expect(codeOf(() => readPackageFile(path, touching))).toMatch(/^PORTABLE_(FRAME_TRUNCATED|SOURCE_CHANGED)$/)
  })

  it('leaves nothing behind when a file is not the promised one', () => {
    const folder = temporaryFolder()
    const sourcePath = join(folder, 'a')
    writeFileSync(sourcePath, 'other')
    const { dev, ino } = linkStatus(sourcePath)
    // 'other' and 'right' are both five bytes long, so identity and length hold and the digest
    // alone differs.
    const promised = { sourcePath, sourceIdentityKey: `${dev}:${ino}`, byteLength: '5', sha256: sha256('right') }
    const frames = [
      frame('workflows/canvas.json', '{}', 'workflow'),
      { path: 'files/a', kind: 'asset', ...promised } as const,
    ]
    const target = join(folder, 'b.kelpflow')
    expect(codeOf(() => writePackageFile(target, manifestOf(frames), frames))).toBe('PORTABLE_SOURCE_CHANGED')
    // The writer had already been given the target path, so this proves that no partial package
    // remains there.
    expect(codeOf(() => readFileSync(target))).toContain('ENOENT')
  })
})

describe('a manifest', () => {
  // Builds a fresh manifest for each case and passes it through JSON, so a case can change plain
  // objects without touching the next one.
  const sound = () =>
    JSON.parse(
      canonicalJson(manifestOf([frame('workflows/canvas.json', '{}', 'workflow'), frame('files/a', 'x')])),
    ) as {
      -readonly [Key in keyof PortablePackageManifest]: unknown
    } & { entries: Record<string, unknown>[]; entry: Record<string, unknown> }

  // Each change breaks one rule and leaves the earlier checks satisfied. The sound total is 3, one
  // byte for files/a and two for the workflow, so a length of 2 makes the sum 4. 8589934593 is one
  // byte above the entry limit. 'files/A' sorts before 'files/a', so the order holds and the
  // collision is what gets reported.
  it.each<[string, (manifest: ReturnType<typeof sound>) => unknown]>([
    ['accepted', () => {}],
    ['PORTABLE_MANIFEST_KEYS_INVALID', (manifest) => Object.assign(manifest, { extra: 1 })],
    ['PORTABLE_EXCLUSIONS_INVALID', (manifest) => (manifest.exclusions = [])],
    ['PORTABLE_PACKAGE_ID_INVALID', (manifest) => (manifest.packageId = '11111111-1111-4111-8111-11111111111A')],
    ['PORTABLE_CREATED_AT_INVALID', (manifest) => (manifest.createdAt = '2024-05-01T08:30:00Z')],
    ['PORTABLE_ENTRY_ORDER_INVALID', (manifest) => manifest.entries.reverse()],
    [
      'PORTABLE_PATH_NFC_COLLISION',
      ({ entries }) => entries.splice(0, 1, { ...entries[0], path: 'files/A' }, entries[0]!),
    ],
    ['PORTABLE_PATH_NOT_NFC', ({ entries }) => (entries[0]!.path = 'files/e\u0301')],
    ['PORTABLE_PATH_TRAVERSAL', ({ entries }) => (entries[0]!.path = 'files/../../a')],
    ['PORTABLE_ENTRY_LENGTH_INVALID', ({ entries }) => (entries[0]!.byteLength = '01')],
    ['PORTABLE_ENTRY_SIZE_EXCEEDED', ({ entries }) => (entries[0]!.byteLength = '8589934593')],
    ['PORTABLE_TOTAL_LENGTH_MISMATCH', ({ entries }) => (entries[0]!.byteLength = '2')],
    ['PORTABLE_CANVAS_DESCRIPTOR_KEYS_INVALID', ({ entry }) => (entry.extra = 1)],
    ['PORTABLE_ENTRY_DESCRIPTOR_INVALID', ({ entry }) => (entry.title = ' ')],
    ['PORTABLE_CANVAS_DESCRIPTOR_INVALID', ({ entry }) => (entry.workflowPath = 'files/a')],
  ])('%s', (code, change) => {
    const manifest = sound()
    change(manifest)
    expect(codeOf(() => validateManifest(manifest))).toBe(code)
  })
})

// Reserved Windows names are refused in any folder and with an extension, yet com0 is not among
// them. 240 signs pass and 241 do not.
it.each([
  ['a/com0', 'accepted'],
  [`${'海'.repeat(240)}`, 'accepted'],
  ['海'.repeat(241), 'PORTABLE_PATH_LIMIT_EXCEEDED'],
  ['a/con.txt', 'PORTABLE_PATH_WINDOWS_INVALID'],
  ['LPT1', 'PORTABLE_PATH_WINDOWS_INVALID'],
  ['a./b', 'PORTABLE_PATH_WINDOWS_INVALID'],
  ['a//b', 'PORTABLE_PATH_TRAVERSAL'],
  ['/a', 'PORTABLE_PATH_INVALID'],
  ['c:a', 'PORTABLE_PATH_INVALID'],
  ['a\\b', 'PORTABLE_PATH_INVALID'],
  ['\ud800', 'PORTABLE_PATH_UNICODE_INVALID'],
])('the path %j: %s', (path, code) => expect(codeOf(() => validatePortablePath(path))).toBe(code))

it('paths are ordered by code points and collide without regard to case', () => {
  // By UTF-16 units the answer would be the reverse, since the emoji starts with the surrogate
  // 0xD83D, which is below 0xFF5E.
  expect(ordinalCompare('\uff5e', '\u{1f600}')).toBe(-1)
  // Lower-casing alone would keep ß apart from ss.
  expect(collisionKey('straße')).toBe(collisionKey('STRASSE'))
})

it('needs exactly the room that a package takes', () => {
  // Two free blocks of 512 bytes give 1024: just enough for the first request, one byte short for
  // the second.
  const volume = () => ({ bavail: 2n, bsize: 512n })
  expect(assertFreeSpace('/a', '1024', volume)).toBe(1024n)
  expect(codeOf(() => assertFreeSpace('/a', '1025', volume))).toBe('PORTABLE_FREE_SPACE_INSUFFICIENT')
})
