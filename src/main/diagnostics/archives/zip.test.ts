/*
 * Tests the archive writer at the level of its bytes, of its fixed sets and of whole folders.
 * Names are read back by a small parser of the central directory, so the order of entries can be
 * checked without unpacking. That parser relies on the writer adding no comments or extra fields.
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import {
  createFeedbackZip,
  createZipFromEntries,
  createZipFromFolder,
  encodeZipEntries,
  FIXED_SAFE_DIAGNOSTIC_ENTRIES,
  zipDateParts,
} from './zip.ts'

const entriesOf = (names: readonly string[]) => names.map((name) => ({ name, bytes: Buffer.from(name) }))
const namesIn = (archive: Buffer): string[] => {
  // The end record fills the last 22 bytes. Its count stands at byte 10, which is 12 from the end,
  // and the directory's offset at byte 16, which is 6 from the end.
  const count = archive.readUInt16LE(archive.length - 12)
  let at = archive.readUInt32LE(archive.length - 6)
  return Array.from({ length: count }, () => {
    const length = archive.readUInt16LE(at + 28)
    const name = archive.toString('utf8', at + 46, at + 46 + length)
    // A directory header has 46 bytes and is followed by the name alone, so the next header begins
    // right after it.
    at += 46 + length
    return name
  })
}

it('writes archives that others can read', () => {
  const archive = encodeZipEntries([{ name: 'a', bytes: Buffer.from('abc') }])
  // One entry "a" with three bytes takes 30 + 1 + 3 for its content, 46 + 1 in the directory and
  // 22 for the end record, which makes 103.
  expect(archive).toHaveLength(103)
  expect(encodeZipEntries([])).toHaveLength(22)

  const path = join(temporaryFolder(), '诊断.zip')
  writeFileSync(path, encodeZipEntries([...entriesOf(['画布.json']), { name: 'empty', bytes: Buffer.alloc(0) }]))
  const { status, error } = spawnSync('python3', ['-m', 'zipfile', '-t', path])
  // An error means that Python could not be run, and the check is then passed over.
  if (!error) expect(status).toBe(0)
})

it('keeps dates within what the format can say', () => {
  expect(zipDateParts(new Date(1975, 4, 6, 10, 15, 59))).toEqual({
    time: (10 << 11) | (15 << 5) | 29,
    date: (5 << 5) | 6,
  })
  // The year has seven bits counted from 1980, so 2150 is held at 2107, which is 127.
  expect(zipDateParts(new Date(2150, 0, 1)).date >> 9).toBe(127)
})

describe('a fixed set', () => {
  it('comes in its own order', () => {
    const given = entriesOf(FIXED_SAFE_DIAGNOSTIC_ENTRIES).toReversed()
    expect(namesIn(createZipFromEntries(given))).toEqual(FIXED_SAFE_DIAGNOSTIC_ENTRIES)
  })

  // Most rows keep the right number of entries, so that the check of each entry is reached and not
  // just the count.
  const [first, ...rest] = entriesOf(FIXED_SAFE_DIAGNOSTIC_ENTRIES)
  it.each([
    ['INPUT', [first, ...rest], { schemaVersion: 5 }],
    ['INPUT', [first, ...rest], { schemaVersion: '1' }],
    ['ENTRY', rest, {}],
    ['ENTRY', [{ ...first, date: new Date() }, ...rest], {}],
    ['ENTRY', [rest[0], ...rest], {}],
    ['ENTRY', [{ ...first, name: 'notes.txt' }, ...rest], {}],
  ])('is refused as %s otherwise', (kind, entries, options) =>
    expect(() => createZipFromEntries(entries as never, options as never)).toThrow(
      `SAFE_DIAGNOSTICS_ZIP_${kind}_INVALID`,
    ),
  )
})

it('attaches diagnostics to feedback only when there are some', () => {
  const parts = { manifest: Buffer.from('1'), report: Buffer.from('2'), readme: Buffer.from('3') }
  expect(namesIn(createFeedbackZip(parts))).toHaveLength(3)
  // Empty diagnostics are still attached, since only undefined means that there are none.
  expect(namesIn(createFeedbackZip({ ...parts, diagnostics: Buffer.alloc(0) }))).toContain('diagnostics.zip')
  expect(() => createFeedbackZip({ ...parts, diagnostics: null as never })).toThrow('INPUT_INVALID')
})

it('packs a folder without its links', () => {
  const folder = temporaryFolder()
  const source = join(folder, 'pkg')
  mkdirSync(join(source, 'agent-chat'), { recursive: true })
  for (const name of ['README.txt', 'manifest.json', 'agent-chat/x.md']) writeFileSync(join(source, name), name)
  symlinkSync(join(source, 'README.txt'), join(source, 'link.txt'))
  createZipFromFolder(source, join(folder, 'a.zip'))
  const names = namesIn(readFileSync(join(folder, 'a.zip')))
  // The order is that of localeCompare, which puts "manifest" before "README"; a comparison by
  // character codes would turn them round.
  expect(names).toEqual(['pkg/agent-chat/x.md', 'pkg/manifest.json', 'pkg/README.txt'])
})
