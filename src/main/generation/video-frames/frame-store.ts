/*
 * Keeps the records of frame operations as one list in a root's journal document. Each call reads
 * the document anew and checks the root and the guard before using a record; nothing is cached
 * between calls. `capture` adds a record and `append` moves it on by one event, both through
 * `save`, which writes the whole list back. The revision passed to `append` ties a change to the
 * record the caller has seen.
 */
import {
  isFinished,
  type LocalFrameOperation,
  type LocalFrameTarget,
  PAGE_OPERATION_PREFIX,
} from '#shared/bridge/video-frames.ts'
import { matching } from '#shared/kit/records.ts'
import { MAX_DOCUMENT_BYTES } from '#main/storage/grants/work/generation-work.ts'
import { readDocument, writeSection } from '../delivery/journal/pending-document.ts'
import { projectRoot, readStorageIdentity, type StagingRequest } from '#main/storage/grants/work/staging-paths.ts'
import { relocateReference } from '#main/storage/projects/roots/relocated-payload.ts'
import { fail } from '../records/video-frames/failures.ts'
import * as operationRecord from '../records/video-frames/operation-record.ts'
import {
  cleanList,
  cleanTarget,
  type FrameEvent,
  isSameValue,
  MAX_RECORDS,
  OPERATION_ID,
  SCHEMA,
} from '../records/video-frames/operation-record.ts'

// The section `localFrames` of a root's pending journal. Blocking; the caller holds the root.

export interface JournalAccess {
  readonly request: StagingRequest
  readonly target: LocalFrameTarget
  /** Where the root lay before its folder was renamed. */
  readonly earlierRoots: readonly string[]
  /** Refuses a step by throwing, by answering false or by answering later. */
  readonly guard: (kind: 'read' | 'write', record?: LocalFrameOperation) => unknown
}

export interface OperationAccess extends JournalAccess {
  readonly operationId: string
}

/**
 * What a start decides about its operation. The store adds the schema, the id, the target and the
 * `BEGINNING` values.
 */
export type CaptureFields = Pick<
  LocalFrameOperation,
  'sourceNodeId' | 'sourceSelection' | 'sourceSha256' | 'mode' | 'startedAt'
>

export interface LocalFrameStore {
  readonly read: () => LocalFrameOperation | null
  /** Records the operation; the same capture again answers the stored record, in whatever state it is. */
  readonly capture: (fields: CaptureFields) => LocalFrameOperation
  /**
   * `revision` is that of the record the caller has read; any other stored revision is refused.
   */
  readonly append: (revision: number, event: FrameEvent) => LocalFrameOperation
}

/**
 * State of a new record. `capture` also lays it over a stored one, to hide the progress when it
 * compares the two.
 */
const BEGINNING = { revision: 1, state: 'prepared', result: null, savedDigest: null, stagingFiles: [], paused: false }

function checkRoot({ request, target, guard }: JournalAccess, kind: 'read' | 'write', record?: LocalFrameOperation) {
  // The folder must still carry the storage identity the target was made with; another project put
  // at the same path is refused.
  if (readStorageIdentity(projectRoot(request)) !== target.storageIdentity) fail('ROOT_CHANGED')
  const verdict = guard(kind, record)
  // Returning nothing counts as consent. A promise is refused because this blocking code cannot
  // wait for its verdict.
  if (verdict === false || verdict instanceof Promise) fail('OWNER')
}

/** The files went along with a renamed folder, while a record from before still names the old place. */
function relocated(record: LocalFrameOperation, { request, earlierRoots }: JournalAccess): LocalFrameOperation {
  if (earlierRoots.length === 0) return record
  const moved = (path: string) => relocateReference(path, projectRoot(request), earlierRoots)
  // The same moved selection goes into the record and into its result, so the two still agree when
  // the record is cleaned again.
  const sourceSelection = { ...record.sourceSelection, path: moved(record.sourceSelection.path) }
  const frames = record.result?.frames.map((frame) => ({ ...frame, filePath: moved(frame.filePath) }))
  return operationRecord.clean({
    ...record,
    sourceSelection,
    result: record.result && { ...record.result, sourceSelection, frames },
  })
}

function readRecords(access: JournalAccess) {
  cleanTarget(access.target)
  checkRoot(access, 'read')
  const document = readDocument(access.request, MAX_DOCUMENT_BYTES)
  // A journal without the section counts as an empty list.
  return { document, records: cleanList(document.value.localFrames ?? []).map((record) => relocated(record, access)) }
}

function takeSnapshot(access: OperationAccess) {
  const read = readRecords(access)
  const found = read.records.find(({ operationId }) => operationId === access.operationId)
  // The same operation id under another target is an error, not a missing record.
  if (found && !isSameValue(found.target, access.target)) fail('TARGET_CHANGED')
  // The second check hands the guard the record itself, which was not known at the first one.
  checkRoot(access, 'read', found)
  return { ...read, found }
}

/** A full list gives up one finished record. The assistant still reads its committed ones, so they go last. */
function withRoomForOne(records: readonly LocalFrameOperation[]): readonly LocalFrameOperation[] {
  if (records.length < MAX_RECORDS) return records
  // Lower goes first: 0 for stopped, 1 for another finished operation of the page, 2 for the rest.
  // Equal worth is settled by the earlier `startedAt`, so of two committed page operations from
  // times 2 and 3 the first goes, and both go before one of worth 2 from time 1.
  const worth = ({ state, operationId }: LocalFrameOperation) =>
    state === 'stopped' ? 0 : operationId.startsWith(PAGE_OPERATION_PREFIX) ? 1 : 2
  const [retired] = records.filter(isFinished).toSorted((a, b) => worth(a) - worth(b) || a.startedAt - b.startedAt)
  // With no finished record `retired` is undefined and the list stays full. The new record then
  // makes it too long, and `cleanList` refuses it in `save`.
  return records.filter((record) => record !== retired)
}

export function createFrameStore(access: OperationAccess): LocalFrameStore {
  const target = cleanTarget(access.target)
  const operationId = matching(access.operationId, OPERATION_ID, () => fail('IDENTITY'))

  function save({ document, records, found }: ReturnType<typeof takeSnapshot>, record: LocalFrameOperation) {
    // The root is checked right before the write and again after it, so a root that changed
    // meanwhile is not answered as a success.
    checkRoot(access, 'write', record)
    // A known record is replaced at its own place; a new one goes to the end, after room has been
    // made.
    const next = found ? records.with(records.indexOf(found), record) : [...withRoomForOne(records), record]
    const written = writeSection(access.request, document, 'localFrames', cleanList(next))
    checkRoot(access, 'read', record)
    // Answers what `writeSection` returned for this place in the list, not the object that was
    // passed in.
    return operationRecord.clean(written[next.indexOf(record)])
  }

  return Object.freeze<LocalFrameStore>({
    read: () => findSnapshot(access),
    capture(fields) {
      const snapshot = takeSnapshot(access)
      // `BEGINNING` comes last, so a capture starts at revision 1 in state `prepared` whatever the
      // fields hold.
      const record = operationRecord.clean({ schema: SCHEMA, operationId, target, ...fields, ...BEGINNING })
      if (!snapshot.found) return save(snapshot, record)
      // A stored record at revision 2 in state `staged` is compared as if it were at revision 1
      // and `prepared`. With the same fields it is answered with its progress; with another mode,
      // source or start time it is refused.
      return isSameValue({ ...snapshot.found, ...BEGINNING }, record) ? snapshot.found : fail('IDENTITY_CHANGED')
    },
    append(revision, event) {
      const snapshot = takeSnapshot(access)
      // Also catches a missing record, whose revision is undefined.
      if (snapshot.found?.revision !== revision) fail('RECORD_CONFLICT')
      return save(snapshot, operationRecord.advance(snapshot.found, event))
    },
  })
}

export function listOperations(access: JournalAccess): LocalFrameOperation[] {
  // The section may hold records of other targets in the same root; these are left out rather than
  // refused.
  const own = readRecords(access).records.filter(({ target }) => isSameValue(target, access.target))
  for (const record of own) checkRoot(access, 'read', record)
  return own
}

/** Takes no lease, so it can be called inside another owner's turn on the root. */
export const findSnapshot = (access: OperationAccess): LocalFrameOperation | null => takeSnapshot(access).found ?? null
