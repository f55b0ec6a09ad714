/*
 * Runs the journal on real files in temporary folders, and tests its record, cache and publishing
 * helpers directly. A fixture opens journals of one fixed identity and hands out ways to change
 * the lines or the manifest without the journal knowing. With these the tests play through
 * repeats, rival objects, failed writes, crashes and damaged files, and check both the error and
 * what is left on disk. Errors are mostly matched by their text, so rewording a message breaks
 * tests here.
 */
import { appendFileSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { join } from 'node:path'
import { describe, expect, it, vi } from 'vitest'
import { publishJsonAtomic, renameRetryDelay, withOpenFile } from './atomic-publish.ts'
import {
  isVerifiedJournalRecords,
  type JournalVerifier,
  readVerifiedJournalBytes,
  readVerifiedJournalCursor,
} from './journal-byte-cache.ts'
import {
  buildRecord,
  cursorAt,
  GENESIS_CURSOR,
  type JournalCursor,
  manifestFor,
  verifyJournalBytes,
  verifyJournalInTurns,
} from './journal-records.ts'
import { createJournal, type JournalOptions } from './journal.ts'
import { temporaryFolder } from './testing.ts'

/**
 * Fixed, because the scope is part of every record's digest and the first test compares such a
 * digest with a literal.
 */
const SCOPE_DIGEST = 'e640c41a85d93b744219e746697d79191f41b6ac9d6e3b74d57121c06d714115'
const IDENTITY = { journal: 'events', store: 'thread', scopeDigest: SCOPE_DIGEST }
const note = (text: string) => ({ kind: 'note', payload: { text }, occurredAt: 1_700_000_000_000 })

function newJournal() {
  const ownedRoot = temporaryFolder()
  // Makes a further journal object over the same files, as another part of a program or a later
  // start would.
  const reopen = (options?: Partial<JournalOptions>) =>
    createJournal({ ...IDENTITY, ownedRoot, relativeDirectory: 'threads/t', ...options })
  const [linesPath, manifestPath] = [
    join(ownedRoot, 'threads/t/events-000001.jsonl'),
    join(ownedRoot, 'threads/t/manifest.json'),
  ]
  // Writes past the lock and leaves the manifest alone, so the next access finds lines that the
  // journal did not write.
  const edit = (change: (text: string) => string) => writeFileSync(linesPath, change(readFileSync(linesPath, 'utf8')))
  // The manifest is well formed whatever cursor it names, so a test gets as far as the comparison
  // with the journal and does not stop at a format error.
  const setManifest = (cursor: JournalCursor, identity = IDENTITY) =>
    publishJsonAtomic(manifestPath, manifestFor(identity, cursor))
  return { journal: reopen(), reopen, linesPath, manifestPath, edit, setManifest }
}

/**
 * Adds `records` and a `cursor` at sequence 3 to the fixture. The append comes without an `open`,
 * as the first access makes the files.
 */
async function withThreeRecords() {
  const made = newJournal()
  return {
    ...made,
    ...(await made.journal.appendMany({ expected: GENESIS_CURSOR, entries: ['a', 'b', 'c'].map(note) })),
  }
}

describe('appending', () => {
  it('writes the stored form, recognises a repeat and refuses a stale cursor', async () => {
    const { journal, manifestPath } = newJournal()
    const { cursor: expected } = await journal.open()
    const { record } = await journal.append({ expected, ...note('abc') })
    // Pins the stored form: a change to the digest's domain, the set of fields or their encoding
    // would alter this value and make existing journals fail verification.
    expect(record.eventDigest).toBe('08c5510dfd277ecf6ed556a89df5dc98f91973b09276cc30733dc56c59da1e2f')
    expect(readFileSync(manifestPath, 'utf8')).toBe(
      `{"cursor":{"lastDigest":"${record.eventDigest}","sequence":1},"journal":"events","schema":"assistant-runtime-journal-manifest-v1","scopeDigest":"${SCOPE_DIGEST}","store":"thread"}\n`,
    )
    const [shared] = await journal.readAll()
    const { records } = await journal.appendCurrentVerified(note('second'))
    // The first record is the same object as in the earlier read, so the second append took it
    // over from what was known and did not parse it again.
    expect([records[0] === shared, isVerifiedJournalRecords(records)]).toEqual([true, true])
    // The journal already holds two records, yet the repeat is answered with the cursor of the
    // first, the one it repeats. The same cursor with another text below gives another digest and
    // is a conflict.
    expect(await journal.append({ expected, ...note('abc') })).toMatchObject({
      duplicate: true,
      cursor: { sequence: 1 },
    })
    await expect(journal.append({ expected, ...note('x') })).rejects.toThrow('expected cursor is stale or foreign')
  })

  it('loses nothing when several objects open and append to a new journal at once', async () => {
    const { reopen } = newJournal()
    const texts = ['a', 'b', 'c', 'd']
    // Eight operations on eight objects meet on one lock. The expected order of the notes also
    // needs turns to be given in the order in which they were asked for.
    await Promise.all(texts.flatMap((text) => [reopen().open(), reopen().appendCurrentVerified(note(text))]))
    expect((await reopen().readAll()).map(({ payload }) => payload)).toEqual(texts.map((text) => ({ text })))
  })

  it('writes nothing of a bad batch or past a veto, and lets a guard finish its entry', async () => {
    const { journal, cursor: expected } = await withThreeRecords()
    const append = (entries: ReturnType<typeof note>[]) => journal.appendMany({ expected, entries })
    // The first entry is good and the second has a kind of 81 characters, one too many. The whole
    // chain is built before a write, so neither may reach the file.
    await expect(append([note('d'), { ...note('e'), kind: 'k'.repeat(81) }])).rejects.toThrow('event kind is invalid')
    await expect(append(Array.from({ length: 20_001 }, () => note('d')))).rejects.toThrow('invalid or unbounded')
    const veto = (): never => expect.unreachable('too late')
    await expect(journal.appendCurrentVerified({ ...note('d'), beforeAppend: veto })).rejects.toThrow('too late')
    // Puts what it was shown into the error text, which proves that the check sees three old
    // records and the new ones already numbered 4 and 5.
    const refuse = (before: readonly unknown[], added: readonly { readonly sequence: number }[]): never =>
      expect.unreachable(`${before.length} before ${added.map(({ sequence }) => sequence).join()}`)
    const many = journal.appendManyCurrentVerified({ entries: [note('d'), note('e')] }, refuse)
    await expect(many).rejects.toThrow('3 before 4,5')
    const entry = note('draft')
    function beforeAppend(): number {
      // The journal copies the entry but not its payload, so this change made under the lock still
      // reaches the record. The 7 takes the place of the entry's own time.
      entry.payload.text = 'final'
      return 7
    }
    const { records } = await journal.appendCurrentVerified({ ...entry, beforeAppend })
    // Just one record follows the first three, so none of the refused attempts above left a line.
    expect(records.slice(3)).toMatchObject([{ payload: { text: 'final' }, occurredAt: 7 }])
  })

  it('stays usable after a write that met a full disk', async () => {
    const { journal, linesPath, cursor: expected } = await withThreeRecords()
    // Node does not export the class of its file handles, so the prototype is taken from an open
    // one. The spy then meets the next write through any handle.
    const handles = await withOpenFile(linesPath, 'r', async (file) => Object.getPrototypeOf(file) as FileHandle)
    vi.spyOn(handles, 'writeFile').mockImplementationOnce(async () => {
      // Leaves half a line behind, as a disk that fills up during a write would.
      appendFileSync(linesPath, '{"eventDig')
      throw new Error('ENOSPC')
    })
    await expect(journal.append({ expected, ...note('d') })).rejects.toThrow('ENOSPC')
    // The half line must be gone by now, since a partial tail would be refused before anything is
    // appended.
    expect((await journal.append({ expected, ...note('d') })).cursor.sequence).toBe(4)
  })

  it.each(['', '../x', 'a//b', '/x'])('refuses the folder %j', (relativeDirectory) => {
    expect(() => newJournal().reopen({ relativeDirectory })).toThrow('relativeDirectory must stay inside ownedRoot')
  })
})

it('goes on with a journal too large to be retained, and still notices an edit of its beginning', async () => {
  const { journal, edit } = newJournal()
  let expected = GENESIS_CURSOR
  for (const text of ['a', 'b', 'c', 'd']) {
    // Four texts of 2,500,000 characters make over 10 MB, more than the 8,388,608 bytes up to
    // which the cache test below finds records retained.
    expected = (await journal.append({ expected, ...note(text.repeat(2_500_000)) })).cursor
  }
  const last = { expected, ...note('last') }
  const { cursor } = await journal.append(last)
  expect(await journal.append(last)).toMatchObject({ duplicate: true, cursor })
  expect(await journal.open()).toEqual({ cursor })
  // The line keeps its length and stays valid JSON, so only its digest gives the edit away.
  edit((text) => text.replace('"a', '"z'))
  await expect(journal.open()).rejects.toThrow('journal record digest is invalid')
  await expect(journal.append({ expected: cursor, ...note('more') })).rejects.toThrow('record digest is invalid')
})

describe('after a crash', () => {
  it('moves the manifest forward over flushed lines, but only in recovery and past its validator', async () => {
    const { journal, reopen, cursor: expected } = await withThreeRecords()
    const crash = () => Promise.reject(new Error('power lost'))
    // The hook fails after the lines are written and before the manifest follows: the file holds
    // five records while the manifest still names the third.
    const crashing = reopen({ faults: { beforeManifestPublish: crash } })
    await expect(crashing.appendMany({ expected, entries: [note('d'), note('e')] })).rejects.toThrow('power lost')
    await expect(reopen({ validateRecoveryRecords: crash }).recover()).rejects.toThrow('power lost')
    // The refused recovery has moved nothing, and plain reads report the difference and do not
    // mend it.
    for (const read of [journal.open, journal.verifyTail, journal.readAll]) {
      await expect(read()).rejects.toThrow('manifest and journal tail differ')
    }
    // The manifest names record 3 of 5 and its digest fits, so it may move on by two. The second
    // recovery finds both equal and has nothing to do.
    expect(await journal.recover()).toMatchObject({ status: 'advanced-stale-manifest', cursor: { sequence: 5 } })
    expect((await journal.recover()).status).toBe('ready')
  })

  // In the last two cases the manifest is well formed but names no record: one claims sequence 5
  // of a journal with three, the other pairs the second record's digest with sequence 1. Neither
  // shows where the journal ended, so recovery must not choose.
  it.each<[string, (journal: Awaited<ReturnType<typeof withThreeRecords>>) => void]>([
    ['journal has a partial tail', ({ edit }) => edit((text) => text.slice(0, -1))],
    ['journal record digest is invalid', ({ edit }) => edit((text) => text.replace('"a"', '"z"'))],
    ['journal record identity or sequence is invalid', ({ edit }) => edit((text) => text.replace(/.*\n/, ''))],
    ['journal contains an empty record', ({ edit }) => edit((text) => `${text}\n`)],
    ['journal contains invalid JSON', ({ edit }) => edit((text) => `${text}\ufeff{}\n`)],
    ['journal is not valid UTF-8', ({ linesPath }) => appendFileSync(linesPath, Buffer.from([0xff, 0x0a]))],
    ['manifest is missing for nonempty journal', ({ manifestPath }) => rmSync(manifestPath)],
    [
      'manifest identity is invalid',
      ({ setManifest, cursor }) => setManifest(cursor, { ...IDENTITY, journal: 'other' }),
    ],
    [
      'journal cannot be reconciled without ambiguity',
      ({ setManifest, cursor }) => setManifest({ ...cursor, sequence: 5 }),
    ],
    [
      'journal cannot be reconciled without ambiguity',
      ({ setManifest, records }) => setManifest({ ...cursorAt(records[1]), sequence: 1 }),
    ],
  ])('repairs nothing when: %s', async (text, damage) => {
    const made = await withThreeRecords()
    damage(made)
    const before = readFileSync(made.linesPath)
    await expect(made.journal.recover()).rejects.toThrow(`ASSISTANT_RUNTIME_FILE_TAIL_INVALID: ${text}`)
    expect(readFileSync(made.linesPath)).toEqual(before)
  })
})

it('verifies only what the bytes do not vouch for, within the bounds of the cache', () => {
  const contract = temporaryFolder()
  // The verdict does not matter here, only how often the verifier is called and with which prefix.
  const verify = vi.fn<JournalVerifier>(() => Object.freeze([]))
  function verifications(
    bytes: Buffer,
    read: (...args: Parameters<typeof readVerifiedJournalBytes>) => unknown = readVerifiedJournalBytes,
  ) {
    verify.mockClear()
    read(bytes, contract, verify)
    // An empty list means that nothing was verified, [0] that the whole was, and [2] that work
    // began behind the first two bytes.
    return verify.mock.calls.map(([, prefix]) => prefix?.byteLength ?? 0)
  }
  const texts = ['a\n', 'a\n', 'a\nb\n', 'x\nb\nc\n']
  // The same bytes need no work and a longer file only its new part, but a changed first byte
  // makes all of it new.
  expect(texts.map((text) => verifications(Buffer.from(text)))).toEqual([[0], [], [2], [0]])
  const sizes = [8_388_608, 8_388_608, 8_388_609, 8_388_609]
  // Records of a file of exactly 8,388,608 bytes are retained; with one byte more the same file is
  // verified again each time.
  expect(sizes.map((size) => verifications(Buffer.alloc(size)))).toEqual([[0], [], [0], [0]])
  const last = Buffer.from(texts.at(-1)!)
  // After the large files the cursor of this journal is still known although its records are not,
  // so the next line has to verify them again.
  expect(verifications(last, readVerifiedJournalCursor)).toEqual([])
  expect(verifications(last)).toEqual([0])
  const growing = Array.from({ length: 70 }, (_, count) => Buffer.from('a\n'.repeat(count + 1)))
  for (const bytes of growing) readVerifiedJournalBytes(bytes, `${contract}-growing`, verify)
  // Seventy states of one growing journal under another contract have not pushed this one out.
  expect(verifications(last)).toEqual([])
})

it('verifies a long journal in turns as it does at once', async () => {
  const identity = { journal: 'long', store: 'run', scopeDigest: 'a'.repeat(64) }
  let expected = GENESIS_CURSOR
  const lines = Array.from({ length: 90 }, (_, occurredAt) => {
    // The character takes three bytes in UTF-8, so a line has over 90,000 bytes. That is more than
    // one part's 49,152, so each of the 90 lines becomes a part of its own.
    const record = buildRecord({ expected, kind: 'step', payload: '海'.repeat(30_000), occurredAt }, identity)
    expected = cursorAt(record)
    return `${JSON.stringify(record)}\n`
  })
  const whole = Buffer.from(lines.join(''))
  const somebodyElse = vi.fn()
  // Runs only once the event loop gets a turn, so its call shows that verification really let go
  // in between.
  setImmediate(somebodyElse)
  expect(await verifyJournalInTurns(whole, identity)).toEqual(verifyJournalBytes(whole, identity))
  expect(somebodyElse).toHaveBeenCalled()
  // A missing line breaks the sequence, a trailing brace is a partial tail, and a changed
  // character breaks a digest.
  for (const damaged of [
    lines.toSpliced(7, 1),
    [...lines, '{'],
    lines.toSpliced(8, 1, lines[8]!.replace('海', '山')),
  ]) {
    await expect(verifyJournalInTurns(Buffer.from(damaged.join('')), identity)).rejects.toThrow('TAIL_INVALID')
  }
})

it('publishes nothing that is not JSON data, and retries a rename only for passing Windows errors', () => {
  const folder = temporaryFolder()
  expect(() => publishJsonAtomic(join(folder, 'a.json'), [NaN])).toThrow('numbers must be finite')
  // Not even a temporary file may be left by the refused value.
  expect(readdirSync(folder)).toEqual([])
  const failure = (code: string) => Object.assign(new Error(code), { code })
  // A fifth try, counted from 0, still waits 200 ms and the sixth gives up. Other errors, and the
  // same error on another platform, are thrown at once.
  expect(renameRetryDelay(failure('EBUSY'), 4, 'win32')).toBe(200)
  expect(() => renameRetryDelay(failure('EBUSY'), 5, 'win32')).toThrow('EBUSY')
  expect(() => renameRetryDelay(failure('ENOENT'), 0, 'win32')).toThrow('ENOENT')
  expect(() => renameRetryDelay(failure('EBUSY'), 0, 'linux')).toThrow('EBUSY')
})
