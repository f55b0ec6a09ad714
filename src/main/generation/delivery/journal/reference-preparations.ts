/*
 * Keeps one record, picked by id, in a section of the pending journal. Every operation starts from
 * a fresh snapshot, which asks the guard, reads the document and finds the record. A save goes
 * back through the journal writer with that same read, so a file changed in between makes it fail
 * instead of being overwritten. The record rules are passed in and decide how records are cleaned,
 * started, advanced and expired.
 */
import { fail, sha } from '#shared/models/protocols/run-v2/core.ts'
import { isPending } from '#main/storage/grants/saved-publication.ts'
import { sameContent } from '../../records/results/plain-data.ts'
import type { StagingRequest } from '#main/storage/grants/work/staging-paths.ts'
import { MAX_DOCUMENT_BYTES } from '#main/storage/grants/work/generation-work.ts'
import { readDocument, writeSection } from './pending-document.ts'
import type {
  ReferencePreparationRecord,
  ReferenceRecordRules,
  SectionGuard,
  SubmissionEvent,
} from '../../records/results/section-types.ts'

// The section `referencePreparations`: how far the uploads of one set of references have come.

export const MAX_REFERENCE_RECORDS = 128

export interface ReferenceStoreNeeds {
  readonly request: StagingRequest
  readonly id: string
  readonly guard: SectionGuard<ReferencePreparationRecord>
}

export interface ReferencePreparationStore<Row> {
  readonly read: () => Row | null
  readonly capture: (manifest: unknown) => Row
  readonly append: (expectedVersion: number, event: SubmissionEvent) => Row
  /**
   * To be called before `capture`. Starts the record afresh when its uploads have expired, and makes room for it in
   * a full section. Never touches a record that a run still needs or whose upload has an unknown outcome.
   */
  readonly renew: (manifest: unknown, now: number) => void
}

export function createReferencePreparationStore<Row extends ReferencePreparationRecord>(
  rules: ReferenceRecordRules<Row>,
  { request, id, guard }: ReferenceStoreNeeds,
): ReferencePreparationStore<Row> {
  const isOwn = (record: Row) => record.id === id

  // A guard that is not a function refuses, and so does an answer of false or one still pending,
  // because nothing here waits. Other answers, undefined included, let the call go on.
  function check(kind: 'read' | 'write', record?: Row): void {
    const answer = typeof guard === 'function' && guard(kind, record)
    if (answer === false || isPending(answer)) fail('REFERENCE_OWNER')
  }

  // The guard is asked twice: before the file is read, and again with the record found, which may
  // be undefined.
  function snapshot() {
    sha(id)
    check('read')
    const document = readDocument(request, MAX_DOCUMENT_BYTES)
    const records = rules.cleanList(document.value.referencePreparations ?? [])
    const existing = records.find(isOwn)
    check('read', existing)

    function save(record: Row, inPlaceOf?: Row): Row {
      check('write', record)
      const others = records.filter((other) => other !== inPlaceOf)
      // An existing record keeps its position and `inPlaceOf` has no effect. With [a, b, c] and b
      // as the own record, the result is [a, new b, c]; with no own record and a given up, it is
      // [b, c, new].
      const list = existing ? records.with(records.indexOf(existing), record) : [...others, record]
      const stored = writeSection(request, document, 'referencePreparations', rules.cleanList(list))
      check('read', record)
      return rules.cleanList(stored).find(isOwn)!
    }
    // A 'requested' entry has no known outcome yet, so its record has to stay.
    const isDispensable = (record: Row) =>
      record.entries.every(({ phase }) => phase !== 'requested') &&
      !rules.isUsedByUnfinishedRun(record, document.value.submissions ?? [])
    return { existing, records, save, isDispensable }
  }

  // Fails if the manifest leads to another id or differs from the one already stored, so one id
  // cannot come to stand for two sets of references.
  function initialRecord(manifest: unknown, existing: Row | undefined): Row {
    const record = rules.initial(manifest)
    const isChanged = !isOwn(record) || (existing && !sameContent(existing.manifest, record.manifest))
    return isChanged ? fail('REFERENCE_CHANGED') : record
  }

  return Object.freeze<ReferencePreparationStore<Row>>({
    read: () => snapshot().existing ?? null,

    capture(manifest) {
      const { existing, save } = snapshot()
      const record = initialRecord(manifest, existing)
      // Repeating the call with the same manifest returns the stored record with its progress and
      // writes nothing.
      return existing ?? save(record)
    },

    append(expectedVersion, event) {
      const { existing, save } = snapshot()
      // A caller that holds version 3 while the record is at 4 is turned away, so an event is not
      // applied to a state its sender has not seen.
      if (!existing || existing.version !== expectedVersion) return fail('REFERENCE_CONFLICT')
      return save(rules.advance(existing, event))
    },

    renew(manifest, now) {
      const { existing, records, save, isDispensable } = snapshot()
      const fresh = initialRecord(manifest, existing)
      if (existing) {
        if (rules.hasExpired(existing, now) && isDispensable(existing)) save(fresh)
      } else if (records.length >= MAX_REFERENCE_RECORDS) {
        // Stricter than for the own record: each entry must be 'verified'. The search takes the
        // first match in list order, and new records are added at the end.
        const oldest = records.find(
          (row) => row.entries.every(({ phase }) => phase === 'verified') && isDispensable(row),
        )
        // If no record can be given up, nothing is written and the section stays full.
        if (oldest) save(fresh, oldest)
      }
    },
  })
}
