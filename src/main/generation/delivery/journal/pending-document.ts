/*
 * Reads the pending journal into a normalized value plus a digest of the file's bytes, and
 * replaces the file by comparing that digest again just before the rename. A caller reads first,
 * builds the next journal from that value, and hands both to the write, which ends by reading the
 * file back and comparing contents. The helpers for entries and sections choose the version that
 * the content needs before they go through the same write.
 */
import { sha256, utf8Length } from '#primitives'
import { MAX_DOCUMENT_BYTES, readJournalBytes } from '#main/storage/grants/work/generation-work.ts'
import { fail, parse } from '#shared/models/protocols/run-v2/core.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { ScopedStageHook } from '#main/platform/files/scoped-directories.ts'
import { prettyJson, writeScopedJsonDurable } from '#main/platform/files/scoped-files.ts'
import { plainCopy, sameContent } from '../../records/results/plain-data.ts'
import { entryVersion, isTextResult } from '../../records/results/result-policy.ts'
import { journalFilePath, projectRoot, type StagingRequest } from '#main/storage/grants/work/staging-paths.ts'
import { normalizeJournalDocument, normalizeJournalGroup, SECTIONS } from './journal-schema.ts'
import type { GenerationPendingEntry, GenerationPendingJournal } from '../../records/results/journal-types.ts'

// The one writer of the pending journal. Blocking; the caller holds the root's file gate.

const FIRST_VERSION_WITH_SECTIONS = 5
/**
 * A text result lifts the whole document to this version, even if no section was in use before.
 */
const FIRST_VERSION_WITH_TEXT = 7

export interface DocumentRead {
  readonly value: GenerationPendingJournal
  /** Of the file's bytes; null while there is no file. */
  readonly digest: string | null
}

export function readDocument(request: StagingRequest, maxBytes?: number): DocumentRead {
  const bytes = readJournalBytes(request, maxBytes)
  // With no file, the null digest is what a later write compares against, so that write goes
  // through only while there is still no file.
  if (!bytes) return { value: { version: 3, entries: [] }, digest: null }
  const plain: unknown = JSON.parse(bytes.toString())
  // A missing or unreadable version becomes NaN, which is not >= 5, so such a document takes the
  // older path without the stricter parse.
  const hasSections = Number(asRecord(plain).version) >= FIRST_VERSION_WITH_SECTIONS
  const value = normalizeJournalDocument(hasSections ? parse(bytes, MAX_DOCUMENT_BYTES) : plain)
  return { value, digest: sha256(bytes) }
}

/** Replaces the document only while it is the one that `next` was made from, and answers what was read back. */
export function writeDocument(
  request: StagingRequest,
  previous: DocumentRead,
  next: GenerationPendingJournal,
  inject?: ScopedStageHook,
): GenerationPendingJournal {
  const value = plainCopy(normalizeJournalDocument(next))
  // Checked before the write begins, so a document that is too large leaves the present file as it
  // was. Versions below 5 are not measured here.
  if (value.version >= FIRST_VERSION_WITH_SECTIONS && utf8Length(prettyJson(value)) > MAX_DOCUMENT_BYTES) {
    fail('MANUAL_RECORD_LIMIT')
  }
  writeScopedJsonDurable(projectRoot(request), journalFilePath(request), value, {
    inject(stage, detail) {
      inject?.(stage, detail)
      // The caller's hook runs first, so a change made during that hook is still caught by the
      // comparison. Throwing at this stage stops the replacement before the rename.
      if (stage !== 'before-scoped-file-rename') return
      const present = readJournalBytes(request)
      if ((present && sha256(present)) !== previous.digest) fail('MANUAL_JOURNAL_CONFLICT')
    },
  })
  const readBack = readDocument(request).value
  return sameContent(readBack, value) ? readBack : fail('MANUAL_JOURNAL_UNCONFIRMED')
}

/** At least at this version, with every section that the version demands. */
function raisedTo(journal: GenerationPendingJournal, minimum: number): GenerationPendingJournal {
  // The version never falls here: a journal at 3 with minimum 7 becomes 7, one at 8 stays at 8.
  // Sections due by then are filled with an empty list if absent, and one with a later `since` is
  // left out.
  const version = Math.max(minimum, journal.version)
  const sections = SECTIONS.filter(({ since }) => since <= version).map(({ key }) => [key, journal[key] ?? []] as const)
  return { version, entries: journal.entries, ...Object.fromEntries(sections) }
}

export function withEntries(
  journal: GenerationPendingJournal,
  given: readonly GenerationPendingEntry[],
): GenerationPendingJournal {
  const entries = given.map((entry) => normalizeJournalGroup(entry, entryVersion(entry)))
  if (entries.some(isTextResult)) return raisedTo({ ...journal, entries }, FIRST_VERSION_WITH_TEXT)
  if (journal.version >= FIRST_VERSION_WITH_SECTIONS) return { ...journal, entries }
  // Below version 5 the number is worked out anew from the entries, so it can go from 4 back to 3
  // once no entry has a result policy.
  return { version: entries.some(({ resultPolicy }) => resultPolicy) ? 4 : 3, entries }
}

export function writeEntries(request: StagingRequest, entries: readonly GenerationPendingEntry[]): void {
  const previous = readDocument(request)
  writeDocument(request, previous, withEntries(previous.value, entries))
}

/** How the store of a section writes: everything else stays, and the version rises as far as the section needs. */
export function writeSection(
  request: StagingRequest,
  previous: DocumentRead,
  section: (typeof SECTIONS)[number]['key'],
  records: readonly unknown[],
): readonly unknown[] {
  const { since } = SECTIONS.find(({ key }) => key === section)!
  // The answer is the section as read back from the file, not the `records` passed in.
  return writeDocument(request, previous, raisedTo({ ...previous.value, [section]: records }, since))[section]!
}
