/*
 * Records of user-started runs are kept and moved forward here, in one section of the journal
 * file. Each change reads the document anew, checks the folder and the caller's guard, compares
 * the expected version, and writes against that same read, so a stale caller or a second writer
 * meets a conflict. The rules for states and approvals come in from outside; this code decides
 * when they are asked and what is stored. Beside the store for a single attempt there are
 * functions that find, list, retire and complete records across the section.
 */
import { fail, id } from '#shared/models/protocols/run-v2/core.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { isPending } from '#main/storage/grants/saved-publication.ts'
import { sameContent } from '../../records/results/plain-data.ts'
import { projectRoot, readStorageIdentity, type StagingRequest } from '#main/storage/grants/work/staging-paths.ts'
import { MAX_DOCUMENT_BYTES } from '#main/storage/grants/work/generation-work.ts'
import { type DocumentRead, readDocument, writeSection } from './pending-document.ts'
import type {
  ManualGenerationTarget,
  ManualRecordRules,
  ManualSubmissionRecord,
  NotSubmittedProof,
  SectionGuard,
  SubmissionEvent,
} from '../../records/results/section-types.ts'
import type { GenerationPendingEntry } from '../../records/results/journal-types.ts'

// The section `submissions`: one record for each attempt of a user-started run of protocol v2.

type Row = ManualSubmissionRecord

/**
 * The guard must answer at once, and it is asked again at each step with the kind of access and,
 * where known, the record.
 */
export interface SubmissionAccess {
  readonly request: StagingRequest
  readonly guard: SectionGuard<Row>
}

export interface SubmissionStoreNeeds extends SubmissionAccess {
  readonly target: ManualGenerationTarget
  readonly now?: () => number
}

export interface Retirement extends SubmissionAccess {
  /** Only the answer true retires. */
  readonly shouldRetire: (record: Row) => unknown
}

export interface SubmissionCapture {
  readonly prepared: unknown
  readonly accountDigest: string
  /** With a preview, nothing may be sent before an approval. */
  readonly preview?: UnknownRecord
}

export interface ManualSubmissionStore {
  readonly read: () => Row | null
  readonly capture: (capture: SubmissionCapture) => Row
  readonly approve: (expectedVersion: number, approval: unknown) => Row
  readonly append: (expectedVersion: number, event: SubmissionEvent) => Row
  readonly settleUnsubmitted: (expectedVersion: number, proof: NotSubmittedProof) => Row
}

/**
 * The records belong to exactly this read of the document; a write has to hand the same document
 * back, so that a change in between is noticed.
 */
interface Snapshot {
  readonly document: DocumentRead
  readonly records: readonly Row[]
}

const attemptOf = (record: Row) => record.target.generationAttemptId

/**
 * The identity is read from the folder on each call. A record made for another folder is therefore
 * refused even if its path looks the same.
 */
function assertRoot(request: StagingRequest, target: ManualGenerationTarget): void {
  if (readStorageIdentity(projectRoot(request)) !== target.storageIdentity) fail('MANUAL_ROOT_CHANGED')
}

/**
 * A guard that is no function counts as the answer false. An answer still pending is refused as
 * well, since the steps here run on without waiting for it.
 */
function checkAccess(guard: SectionGuard<Row>, kind: string, record?: Row): void {
  const answer = typeof guard === 'function' && guard(kind, record)
  if (answer === false) fail('SUBMISSION_OWNER')
  if (isPending(answer)) fail('SUBMISSION_OWNER_ASYNC')
}

function checkRecord({ request, guard }: SubmissionAccess, kind: string, record: Row): void {
  assertRoot(request, record.target)
  checkAccess(guard, kind, record)
}

function readSection(rules: ManualRecordRules, request: StagingRequest): Snapshot {
  const document = readDocument(request, MAX_DOCUMENT_BYTES)
  // Older journal versions have no such section; they read as an empty list.
  return { document, records: rules.cleanList(document.value.submissions ?? []) }
}

export function createManualSubmissionStore(
  rules: ManualRecordRules,
  needs: SubmissionStoreNeeds,
): ManualSubmissionStore {
  const { request, guard, now = Date.now } = needs
  const target = rules.cleanTarget(needs.target)
  if (typeof guard !== 'function' || typeof now !== 'function') fail('SUBMISSION_OWNER')
  const isOwn = (record: Row) => attemptOf(record) === target.generationAttemptId
  // Open means captured with a preview, not settled as unsubmitted, and still at the version that
  // the caller saw.
  const isOpenAt = (record: Row | undefined, version: number): record is Row =>
    record?.schema === rules.AUTHORIZED_SCHEMA && !record.notSubmitted && record.state.version === version

  function check(kind: string, record?: Row): void {
    assertRoot(request, target)
    checkAccess(guard, kind, record)
  }

  /** The attempt's record, and the way to replace it against this very read. */
  function snapshot() {
    // The guard is asked twice: before anything is read, when no record is known, and again below
    // with the record that was found.
    check('read')
    const { document, records } = readSection(rules, request)
    const existing = records.find(isOwn)
    // An attempt id stands for one target. The same id with a different target is refused, not
    // treated as another record.
    if (existing && !sameContent(existing.target, target)) fail('MANUAL_TARGET_CHANGED')
    check('read', existing)

    function save(changed: Row): Row {
      check('write', changed)
      const record = rules.clean(changed)
      // A replaced record keeps its place in the list and a new one goes to the end, so the list
      // stays in order of capture.
      const list = existing ? records.with(records.indexOf(existing), record) : [...records, record]
      const stored = writeSection(request, document, 'submissions', rules.cleanList(list))
      check('read', record)
      // The answer comes from what the write returned, not from the object in hand.
      return rules.cleanList(stored).find(isOwn)!
    }
    return { existing, save }
  }

  // The rules get the guard too, so they can ask it about further kinds of access while they work
  // out the next state.
  const advanced = (record: Row, event: SubmissionEvent, time: number) =>
    rules.advance(record.state, event, time, (kind) => check(kind, record))

  return Object.freeze<ManualSubmissionStore>({
    read: () => snapshot().existing ?? null,

    capture({ prepared, accountDigest, preview }) {
      const { existing, save } = snapshot()
      // Capturing is not repeatable: a second call for the same attempt fails, even with equal
      // content.
      if (existing) fail('MANUAL_ATTEMPT_EXISTS')
      check('capture')
      // The preview decides the schema for good. With one, the record starts with approval null
      // and must pass through `approve`; without one, it has neither field.
      const form = preview ? { schema: rules.AUTHORIZED_SCHEMA, preview, approval: null } : { schema: rules.SCHEMA }
      return save({ ...form, target, createdAt: now(), state: rules.initial(prepared, accountDigest) })
    },

    approve(expectedVersion, given) {
      const { existing, save } = snapshot()
      // An approval is given once. A second one fails here even if it names the current version.
      if (!isOpenAt(existing, expectedVersion) || existing.approval) return fail('MANUAL_APPROVAL')
      const approval = rules.cleanApproval(given, existing)
      // The clock is read once, so the time that the approval is compared with is also the time of
      // the event.
      const time = now()
      if (approval.at > time) fail('MANUAL_APPROVAL')
      const state = advanced(existing, { type: 'approved', quoteDigest: approval.quoteDigest }, time)
      // The new state and the approval go into one write, so neither can be stored without the
      // other.
      return save({ ...existing, state, approval })
    },

    append(expectedVersion, event) {
      const { existing, save } = snapshot()
      // The version works as a lock: if two callers both saw 2, the first moves the record to 3
      // and the second is refused.
      if (!existing || existing.state.version !== expectedVersion) return fail('MANUAL_JOURNAL_CONFLICT')
      if (existing.notSubmitted) fail('MANUAL_SETTLEMENT')
      // A record with a preview cannot be approved by a bare event, as that would leave its
      // approval null. Records captured without a preview may take this event.
      if (event.type === 'approved' && existing.schema === rules.AUTHORIZED_SCHEMA) fail('MANUAL_APPROVAL_REQUIRED')
      return save({ ...existing, state: advanced(existing, event, now()) })
    },

    settleUnsubmitted(expectedVersion, proof) {
      const { existing, save } = snapshot()
      if (!isOpenAt(existing, expectedVersion)) return fail('MANUAL_SETTLEMENT')
      check('settle-unsubmitted', existing)
      // The state and its version stay as they are; the proof alone closes the record. After it
      // `append`, `approve` and a second settlement are all refused.
      return save({ ...existing, notSubmitted: proof })
    },
  })
}

export function findManualSubmission(
  rules: ManualRecordRules,
  access: SubmissionAccess & { readonly generationAttemptId: string },
): Row | null {
  const attemptId = id(access.generationAttemptId)
  checkAccess(access.guard, 'read')
  const record = readSection(rules, access.request).records.find((row) => attemptOf(row) === attemptId)
  // A record from another folder raises an error here, while the listing below leaves it out.
  if (record) checkRecord(access, 'read', record)
  return record ?? null
}

/** Leaves out what a copied or restored folder brought along from its earlier place: that must not stop new runs. */
export function listManualSubmissions(rules: ManualRecordRules, access: SubmissionAccess): readonly Row[] {
  checkAccess(access.guard, 'read')
  const rootIdentity = readStorageIdentity(projectRoot(access.request))
  const records = readSection(rules, access.request).records.filter(
    (row) => row.target.storageIdentity === rootIdentity,
  )
  // One refusal by the guard fails the whole listing; no shortened list is returned.
  for (const record of records) checkAccess(access.guard, 'read', record)
  return records
}

/**
 * Both kinds of retirement run through here and differ only in the guard's kind and in what counts
 * as done. Records captured without a preview are never removed.
 */
function retire(rules: ManualRecordRules, retirement: Retirement, kind: string, isDone: (record: Row) => boolean) {
  const { request, guard, shouldRetire } = retirement
  if (typeof shouldRetire !== 'function') fail('SUBMISSION_OWNER')
  checkAccess(guard, 'read')
  const { document, records } = readSection(rules, request)
  const retired = records.filter(
    (row) => row.schema === rules.AUTHORIZED_SCHEMA && isDone(row) && shouldRetire(row) === true,
  )
  // With nothing to remove, the file is not written and the guard is not asked for write access.
  if (retired.length === 0) return []
  // All records are checked before the one write, so a single refusal leaves the whole section as
  // it was.
  for (const record of retired) checkRecord(retirement, kind, record)
  checkAccess(guard, 'write')
  const kept = records.filter((record) => !retired.includes(record))
  writeSection(request, document, 'submissions', kept)
  return retired.map(attemptOf)
}

/** Answers the attempt ids of the removed records. */
export function retireUnsubmittedManualPreviews(rules: ManualRecordRules, retirement: Retirement): string[] {
  // A preview may have been quoted and still count as mere; an approval, a dispatch or a recovery
  // keeps it.
  const isMerePreview = ({ approval, state }: Row) => !approval && !rules.isDispatchedOrInRecovery(state)
  return retire(rules, retirement, 'retire-preview', isMerePreview)
}

export function retireResolvedManualSubmissions(rules: ManualRecordRules, retirement: Retirement): string[] {
  // A settlement as unsubmitted is enough by itself, since the state does not change with it and
  // may never count as resolved.
  const isResolved = ({ notSubmitted, state }: Row) => !!notSubmitted || rules.isResolved(state)
  return retire(rules, retirement, 'retire-resolved', isResolved)
}

/** The section as it is once these entries are finalised: the only way by which a run comes to count as saved. */
export function completeSubmissions(
  rules: ManualRecordRules,
  request: StagingRequest,
  submissions: readonly unknown[],
  finalized: readonly GenerationPendingEntry[],
): readonly Row[] {
  return rules.cleanList(submissions).map((record) => {
    // Two names are taken from the matches so that a second entry for the same attempt can be told
    // from a single one.
    const [entry, another] = finalized.filter(({ generationAttemptId }) => generationAttemptId === attemptOf(record))
    // Records without a preview, and those whose attempt is not among the finalised entries, pass
    // through unchanged.
    if (record.schema !== rules.AUTHORIZED_SCHEMA || !entry) return record
    if (another) fail('MANUAL_COMPLETION')
    assertRoot(request, record.target)
    // Only the new list is answered; storing it is left to the caller.
    return rules.complete(record, entry)
  })
}
