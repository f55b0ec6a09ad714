/*
 * Gives one journal its pair of files on disk: an append-only file of JSON lines and a small
 * manifest holding its cursor. Opening only checks the location and derives the paths; the disk is
 * first touched when an operation is called. Appending and publishing the manifest are separate
 * steps, so the caller decides their order. No lock is taken here: `lockKey` is handed out for the
 * caller to lock on.
 */
import { readFile } from 'node:fs/promises'
import { isAbsolute, join, resolve } from 'node:path'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { startSlices } from '#shared/kit/slices.ts'
import { publishJsonAtomicAsync, withOpenFile, writeFileDurableAsync } from './atomic-publish.ts'
import { makeFolder } from './folders.ts'
import {
  type JournalCursor,
  type JournalIdentity,
  type JournalRecord,
  manifestFor,
  verifyManifestBytes,
} from './journal-records.ts'
import { comparablePath, isInside } from './paths.ts'

export interface JournalLocation extends JournalIdentity {
  /** Checked by the caller: the folder rule here is lexical. */
  readonly ownedRoot: string
  readonly relativeDirectory: string
}

/** The two files of one journal. Every operation expects the journal's lock to be held. */
export interface JournalFiles {
  readonly lockKey: string
  /** The whole journal file as it is now; an absent one is created empty, with its folder. */
  readonly readJournal: () => Promise<Buffer>
  /**
   * Null when the file is absent; unlike `readJournal`, it creates nothing.
   */
  readonly readExistingJournal: () => Promise<Buffer | null>
  readonly readManifest: () => Promise<JournalCursor | null>
  /**
   * `verifiedLength` is the byte length the journal is cut back to if the write fails, so it must
   * be the file's length before this append.
   */
  readonly appendLines: (records: readonly JournalRecord[], verifiedLength: number) => Promise<void>
  readonly publishManifest: (cursor: JournalCursor) => Promise<void>
}

const scopeInvalid = (text: string) => codedError('ASSISTANT_RUNTIME_FILE_SCOPE_INVALID', text)
const isPlainSegment = (segment: string) => segment !== '' && segment !== '.' && segment !== '..'

function journalDirectory({ ownedRoot, relativeDirectory }: JournalLocation): string {
  if (typeof ownedRoot !== 'string' || !isAbsolute(ownedRoot)) throw scopeInvalid('ownedRoot must be an absolute path')
  const isRelative = typeof relativeDirectory === 'string' && !isAbsolute(relativeDirectory)
  // Both separators split on every platform, so `a\..\b` is refused on POSIX too. Empty segments
  // are refused as well, which rules out an empty path, `a//b` and a trailing slash.
  if (!isRelative || !relativeDirectory.split(/[/\\]/).every(isPlainSegment)) {
    throw scopeInvalid('relativeDirectory must stay inside ownedRoot')
  }
  const directory = resolve(ownedRoot, relativeDirectory)
  if (!isInside(ownedRoot, directory)) throw scopeInvalid('journal directory escaped ownedRoot')
  return directory
}

async function readIfPresent(path: string): Promise<Buffer | null> {
  try {
    return await readFile(path)
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null
    throw error
  }
}

export function openJournalFiles(location: JournalLocation): JournalFiles {
  const directory = journalDirectory(location)
  const { journal } = location
  if (!/^[\w-]+$/.test(journal)) throw scopeInvalid('journal name is invalid')
  const journalPath = join(directory, `${journal}-000001.jsonl`)
  // The journal `events` has the plain `manifest.json`; one named `runs` would get
  // `runs-manifest.json`, so journals can share a directory.
  const manifestPath = join(directory, journal === 'events' ? 'manifest.json' : `${journal}-manifest.json`)

  async function createJournalFile(): Promise<Buffer> {
    makeFolder(directory)
    try {
      await writeFileDurableAsync(journalPath, '', 'wx')
    } catch (error) {
      // With `wx` an existing file is never emptied. If one appeared since the failed read, it is
      // kept and the read below returns its content.
      if (errorCode(error) !== 'EEXIST') throw error
    }
    return readFile(journalPath)
  }

  async function readManifest(): Promise<JournalCursor | null> {
    const bytes = await readIfPresent(manifestPath)
    // Only an absent manifest gives null. An empty file still yields a Buffer, which is truthy,
    // and so goes through verification.
    return bytes && verifyManifestBytes(bytes, location)
  }

  async function appendLines(records: readonly JournalRecord[], verifiedLength: number): Promise<void> {
    const lines: Buffer[] = []
    const slices = startSlices()
    for (const record of records) {
      if (slices.isOver()) await slices.next()
      lines.push(Buffer.from(`${canonicalJson(record)}\n`))
    }
    return withOpenFile(journalPath, 'a', async (file) => {
      try {
        // All lines are encoded before the file is opened, so a record that cannot be serialised
        // fails with nothing written.
        await file.writeFile(Buffer.concat(lines))
      } catch (error) {
        // With 120 bytes verified and 40 of the new ones written, the file goes from 160 back to
        // 120. The cut is awaited before the error is passed on, so the caller does not resume
        // while it is under way.
        await cutBack(verifiedLength)
        throw error
      }
      await file.sync()
    })
  }

  /** A disk that was full for a moment must not leave a torn line, which nothing may repair later. */
  function cutBack(length: number): Promise<void> {
    // Windows does not let a file that is open for appending be cut.
    return withOpenFile(journalPath, 'r+', async (file) => {
      // A failure here is swallowed so that the caller sees the write error that led to it.
      await file.truncate(length)
      await file.sync()
    }).catch(() => {})
  }

  return Object.freeze({
    lockKey: comparablePath(journalPath),
    readJournal: async () => (await readIfPresent(journalPath)) ?? createJournalFile(),
    readExistingJournal: () => readIfPresent(journalPath),
    readManifest,
    appendLines,
    publishManifest: (cursor: JournalCursor) => publishJsonAtomicAsync(manifestPath, manifestFor(location, cursor)),
  })
}
