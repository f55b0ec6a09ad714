/*
 * Reads and rewrites the journal of generated results that are not yet settled, and moves its
 * entries from phase to phase. Each operation loads the entries afresh, works out a new list and
 * writes it back; nothing is cached between calls. Sealing and finalising first require the
 * group's files to be in their promoted places, whereas discarding accepts either place and
 * deletes them. Releasing looks at no files and only changes the phase.
 */
import { errorCode } from '#shared/kit/errors.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { invalidJournal, JOURNAL_INVALID } from '../journal/fields.ts'
import { normalizeJournalDocument, normalizeJournalGroup } from '../journal/journal-schema.ts'
import { completeSubmissions } from '../journal/manual-submissions.ts'
import { readJournalBytes } from '#main/storage/grants/work/generation-work.ts'
import { readDocument, withEntries, writeDocument, writeEntries } from '../journal/pending-document.ts'
import { normalizeRecoverySealEnvelope } from '../journal/recovery-envelope.ts'
import {
  type GenerationPendingEntry,
  isPaidEntry,
  type PaidEntry,
  type RecoverySealEnvelope,
} from '../../records/results/journal-types.ts'
import { RECORD_RULES } from '../../records/record-rules.ts'
import { sameContent } from '../../records/results/plain-data.ts'
import { entryVersion, isInlineResultId } from '../../records/results/result-policy.ts'
import { provePromotedGroupFiles, proveUnreferencedGroupFiles, removeProvedGroupFiles } from './file-proofs.ts'
import { projectRoot, type StagingRequest } from '#main/storage/grants/work/staging-paths.ts'

// The life of an entry: prepared, sealed or released, and then finalised (files stay) or discarded (files go).

const MAX_READ_ONLY_BYTES = 33_554_432

type Entries = readonly GenerationPendingEntry[]

/**
 * A journal without bytes reads as an empty list. `readOnly` puts a ceiling on the bytes
 * requested; other reads pass no limit.
 */
export function readPendingEntries(request: StagingRequest, { readOnly = false } = {}): Entries {
  try {
    const bytes = readJournalBytes(request, readOnly ? MAX_READ_ONLY_BYTES : undefined)
    return bytes ? normalizeJournalDocument(JSON.parse(bytes.toString())).entries : []
  } catch (error) {
    // Read, parse and validation failures all leave here as an invalid-journal error, so a damaged
    // journal is never mistaken for an empty one and then overwritten.
    throw errorCode(error) === JOURNAL_INVALID ? error : invalidJournal()
  }
}

export function listSealedRecoveryEntries(request: StagingRequest): PaidEntry[] {
  return readPendingEntries(request)
    .filter(isPaidEntry)
    .filter(({ phase }) => phase === 'sealed-recoverable')
}

/**
 * Only the requested id is trimmed; the stored id must match the result exactly.
 */
const ofLease = (entries: Entries, leaseId: string) => entries.filter((entry) => entry.commitLeaseId === leaseId.trim())

export function removePendingEntries(
  request: StagingRequest,
  matches: (entry: GenerationPendingEntry) => boolean,
): void {
  const kept = readPendingEntries(request).filter((entry) => !matches(entry))
  writeEntries(request, kept)
}

export function appendPendingEntry(request: StagingRequest, given: GenerationPendingEntry): void {
  const entry = normalizeJournalGroup(given, entryVersion(given))
  // An entry with the same `journalId` is replaced and moves to the end, so appending it again is
  // harmless. The lease check runs on the others only: a second group under the same lease is
  // refused.
  const others = readPendingEntries(request).filter(({ journalId }) => journalId !== entry.journalId)
  if (ofLease(others, entry.commitLeaseId).length > 0)
    throw invalidJournal('同一生成 lease 已存在另一组 pending 记录。')
  writeEntries(request, [...others, entry])
}

/** Once this returns, a fresh process can finish the result without the page. */
export function sealPendingForLease(
  request: StagingRequest,
  leaseId: string,
  seal: RecoverySealEnvelope,
): GenerationPendingEntry {
  const entries = readPendingEntries(request)
  const [entry] = ofLease(entries, leaseId)
  if (!entry) throw invalidJournal('生成 pending lease 不存在，无法封存恢复 owner。')
  if (entry.phase === 'released-pending') throw invalidJournal('生成 pending lease 已释放，拒绝重新封存。')
  // Comes before the envelope is built or compared, so even a repeated seal fails unless each file
  // is in its promoted place with the recorded size and digest.
  provePromotedGroupFiles(request, entry)
  const recoveryEnvelope = normalizeRecoverySealEnvelope(seal, entry, projectRoot(request))
  if (isPaidEntry(entry)) {
    // Sealing twice with the same content returns the stored entry without a write; different
    // content is a conflict and leaves the first seal in place.
    if (!sameContent(entry.recoveryEnvelope, recoveryEnvelope)) throw invalidJournal('生成 pending 封存身份冲突。')
    return entry
  }
  const sealed = { ...entry, phase: 'sealed-recoverable', recoveryEnvelope } as const
  // `indexOf` works by reference here, because `entry` was taken from this same array.
  writeEntries(request, entries.with(entries.indexOf(entry), sealed))
  return sealed
}

/** Deletes nothing. Answers the number of the lease's entries, released now or before. */
export function releasePendingForLease(request: StagingRequest, leaseId: string): number {
  const entries = readPendingEntries(request)
  const own = ofLease(entries, leaseId)
  const phase = 'released-pending'
  // The journal is written only if some entry still has another phase. Releasing a sealed entry
  // changes its phase but keeps its envelope, since the other fields are copied.
  if (own.some((entry) => entry.phase !== phase)) {
    const released: Entries = entries.map((entry) => (own.includes(entry) ? { ...entry, phase } : entry))
    writeEntries(request, released)
  }
  return own.length
}

/** Removes the entries and, in the same write, marks the manual runs that made them as saved. */
function finalizeEntries(request: StagingRequest, journalIds: readonly string[]): number {
  const previous = readDocument(request)
  const { entries, submissions } = previous.value
  const finalized = entries.filter(({ journalId }) => journalIds.includes(journalId))
  // Nothing matched, so the document is not rewritten and repeating a finalisation answers 0.
  if (finalized.length === 0) return 0
  const kept = entries.filter((entry) => !finalized.includes(entry))
  const rules = RECORD_RULES.manualRecords
  writeDocument(request, previous, {
    ...withEntries(previous.value, kept),
    ...(submissions && { submissions: completeSubmissions(rules, request, submissions, finalized) }),
  })
  return finalized.length
}

function finalizePromoted(request: StagingRequest, entries: Entries): number {
  // All entries are proven before the journal changes; one failing group means that none is
  // finalised.
  for (const entry of entries) provePromotedGroupFiles(request, entry)
  const journalIds = entries.map(({ journalId }) => journalId)
  return finalizeEntries(request, journalIds)
}

/**
 * Accepts entries in whatever phase they are, unlike finalising by journal id, which insists on a
 * sealed one.
 */
export const finalizePendingForLease = (request: StagingRequest, leaseId: string): number =>
  finalizePromoted(request, ofLease(readPendingEntries(request), leaseId))

/**
 * An unknown id answers 0 rather than throwing, so a caller can repeat the call after the entry
 * has gone.
 */
export function finalizePendingJournalEntry(request: StagingRequest, journalId: string): number {
  const entry = readPendingEntries(request).find((candidate) => candidate.journalId === journalId.trim())
  if (!entry) return 0
  if (entry.phase !== 'sealed-recoverable')
    throw invalidJournal('只有 sealed recovery journal 可以按恢复结果 finalize。')
  return finalizePromoted(request, [entry])
}

/**
 * For a lease that never tried to seal. A group that cannot be proven stays, and so does one that cannot be fetched
 * again. Answers the number of files removed.
 */
export function discardPendingForLease(request: StagingRequest, leaseId: string): number {
  let removed = 0
  for (const entry of ofLease(readPendingEntries(request), leaseId)) {
    if (entry.phase !== 'prepared-promoting' || isInlineResultId(entry.taskId)) continue
    // Each group has its own guard, so a failed proof leaves that entry in the journal and the
    // loop goes on to the next.
    ignoringFailure(() => {
      removeProvedGroupFiles(proveUnreferencedGroupFiles(request, entry))
      // The entry goes after its files, so the journal still names them if a deletion fails. The
      // count grows last, once both steps have succeeded.
      removePendingEntries(request, ({ journalId }) => journalId === entry.journalId)
      removed += entry.assets.length
    })
  }
  return removed
}
