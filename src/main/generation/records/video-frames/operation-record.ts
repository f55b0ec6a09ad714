/*
 * Keeps the record of a local frame operation valid from start to finish. `clean` rebuilds a
 * frozen record from an unknown value under one of two schemas. `advance` cleans the held record,
 * looks up the transition for its schema and event, merges the event's fields and the new state,
 * and cleans the outcome. Each event raises the revision by one, and `clean` weighs that number
 * against the state, so a record that skipped a step is refused. Nothing is stored here.
 */
import type { FrameState, LocalFrameOperation, LocalFrameTarget } from '#shared/bridge/video-frames.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { cleanFrameResult, type DerivedFrameResult } from '#shared/canvas/derived/frame-result.ts'
import { cleanOriginalVideoSelection } from '#shared/canvas/derived/media-source.ts'
import { NODE_ID_BOUNDS } from '#shared/canvas/derived/proofs.ts'
import { FRAME_KINDS_OF_MODE, type FrameKind, isFrameMode } from '#shared/media/decoding/jobs.ts'
import {
  boolean,
  exactRecord,
  hex64,
  list,
  literal,
  matching,
  oneOf,
  plainRecord,
  safeInteger,
  text,
} from '#shared/kit/records.ts'
import { fail } from './failures.ts'

export const SCHEMA = 'local-frame-operation-v2'
const OLDER_SCHEMA = 'local-frame-operation-v1'
export const MAX_RECORDS = 256
/**
 * The id becomes part of the staging file names, so the pattern admits no dot, slash or space.
 */
export const OPERATION_ID = /^[A-Za-z0-9_-]{1,96}$/

const OLDER_KEYS = [
  'schema',
  'revision',
  'operationId',
  'target',
  'sourceNodeId',
  'sourceSelection',
  'sourceSha256',
  'mode',
  'startedAt',
  'state',
  'result',
  'savedDigest',
] as const
/**
 * `clean` demands exactly one of the two key sets, so an older record that carries `paused` is
 * refused.
 */
const KEYS = [...OLDER_KEYS, 'stagingFiles', 'paused'] as const

/** Floors, since pausing and resuming add revisions. The older schema has exactly these. */
const REVISIONS: Record<LocalFrameOperation['schema'], Partial<Record<FrameState, number>>> = {
  [SCHEMA]: { prepared: 1, staged: 2, materialized: 3, committed: 4, stopped: 2 },
  [OLDER_SCHEMA]: { prepared: 1, materialized: 2, committed: 3, stopped: 2 },
}

export type FrameEvent =
  | { readonly type: 'staged'; readonly result: DerivedFrameResult; readonly stagingFiles: readonly string[] }
  /** With a result under the older schema only. */
  | { readonly type: 'materialized'; readonly result?: DerivedFrameResult }
  | { readonly type: 'committed'; readonly savedDigest: string }
  | { readonly type: 'stopped' | 'paused' | 'resumed' }

const malformed = () => fail('RECORD')

export const isSameValue = (one: unknown, other: unknown) => canonicalJson(one) === canonicalJson(other)
/**
 * Follows from id and kind alone, so `readStaging` can work out the names again and compare.
 * Operation `a1` gives `local-frame-a1-`, then the kind, then `.png`.
 */
export const stagingFileName = (operationId: string, kind: FrameKind) => `local-frame-${operationId}-${kind}.png`
export const isPausable = ({ state }: LocalFrameOperation) => state === 'staged' || state === 'materialized'

export function cleanTarget(value: unknown): LocalFrameTarget {
  const target = exactRecord(value, ['storageIdentity', 'storageKind', 'canvasId', 'workflowFileName'], malformed)
  // Length and control characters are checked first; the pattern below then refuses slashes,
  // backslashes and colons, leaving a bare name and not a path.
  const fileName = text(target.workflowFileName, { maxLength: 240, noControls: true }, malformed)
  return Object.freeze({
    storageIdentity: matching(target.storageIdentity, /^\d+:\d+$/, malformed),
    storageKind: oneOf(target.storageKind, ['personal', 'project'], malformed),
    canvasId: text(target.canvasId, NODE_ID_BOUNDS, malformed),
    workflowFileName: matching(fileName, /^[^\\/:]+$/, malformed),
  })
}

/**
 * The mode is itself the frame kinds joined by "-", so the last comparison settles which frames
 * are present and in what order. A result completed before the operation started is refused.
 */
export function resultBelongsTo(record: Omit<LocalFrameOperation, 'result'>, result: DerivedFrameResult): boolean {
  return (
    result.operationId === record.operationId &&
    result.sourceNodeId === record.sourceNodeId &&
    result.sourceSha256 === record.sourceSha256 &&
    isSameValue(result.sourceSelection, record.sourceSelection) &&
    result.completedAt >= record.startedAt &&
    result.frames.map(({ kind }) => kind).join('-') === record.mode
  )
}

function readStaging(record: LocalFrameOperation, storedFiles: unknown, storedPaused: unknown) {
  // Without a result there are no kinds, so a prepared or stopped record must have an empty file
  // list.
  const kinds = record.result ? FRAME_KINDS_OF_MODE[record.mode] : []
  const names = kinds.map((kind) => stagingFileName(record.operationId, kind))
  // Equal bounds fix the length, so `names[at]` exists for each item.
  const bounds = { min: names.length, max: names.length }
  const stagingFiles = list(storedFiles, bounds, (name, at) => literal(name, names[at]!, malformed), malformed)
  const paused = boolean(storedPaused, malformed)
  // A pause is refused outside the staged and materialized states.
  return paused && !isPausable(record) ? malformed() : { stagingFiles, paused }
}

export function clean(value: unknown): LocalFrameOperation {
  // The schema is read on its own first, because it decides which keys the exact check allows.
  const schema = oneOf(plainRecord(value, malformed).schema, [SCHEMA, OLDER_SCHEMA] as const, malformed)
  const stored = exactRecord(value, schema === SCHEMA ? KEYS : OLDER_KEYS, malformed)
  // The revision table doubles as the list of states: 'staged' has no entry under the older schema
  // and is refused there.
  const state = oneOf(stored.state, Object.keys(REVISIONS[schema]) as FrameState[], malformed)
  // Staged, materialized and committed records must hold a result; the other two must hold null.
  const hasResult = state !== 'prepared' && state !== 'stopped'
  const record: LocalFrameOperation = {
    schema,
    revision: safeInteger(stored.revision, { min: 1 }, malformed),
    operationId: matching(stored.operationId, OPERATION_ID, malformed),
    target: cleanTarget(stored.target),
    sourceNodeId: text(stored.sourceNodeId, NODE_ID_BOUNDS, malformed),
    sourceSelection: cleanOriginalVideoSelection(stored.sourceSelection),
    sourceSha256: hex64(stored.sourceSha256, malformed),
    mode: isFrameMode(stored.mode) ? stored.mode : malformed(),
    startedAt: safeInteger(stored.startedAt, { min: 1 }, malformed),
    state,
    result: hasResult ? cleanFrameResult(stored.result) : literal(stored.result, null, malformed),
    savedDigest:
      state === 'committed' ? hex64(stored.savedDigest, malformed) : literal(stored.savedDigest, null, malformed),
  }
  // A hash named in the selection must agree with the record's own.
  oneOf(record.sourceSelection.expectedSha256, ['', record.sourceSha256], malformed)
  if (record.result && !resultBelongsTo(record, record.result)) malformed()
  // False under the older schema, where spreading it adds nothing and leaves both staging fields
  // absent.
  const staging = schema === SCHEMA && readStaging(record, stored.stagingFiles, stored.paused)
  const floor = REVISIONS[schema][state]!
  // Prepared, staged, paused, resumed, materialized makes revision 5, above the floor of 3, and is
  // valid. The older schema cannot pause, so its materialized record must stand at exactly 2.
  if (schema === SCHEMA ? record.revision < floor : record.revision !== floor) fail('STATE')
  return Object.freeze({ ...record, ...staging })
}

/**
 * Two records with the same `operationId` fail the whole list; neither is preferred.
 */
export function cleanList(value: unknown): readonly LocalFrameOperation[] {
  const records = list(value, { max: MAX_RECORDS }, clean, () => fail('RECORD_LIMIT'))
  const isDistinct = new Set(records.map(({ operationId }) => operationId)).size === records.length
  return isDistinct ? records : fail('RECORD_CONFLICT')
}

interface Transition {
  /** The event's fields, which go into the record. */
  readonly carries?: readonly string[]
  /**
   * Sees a cleaned record, so it need not test the shape again.
   */
  readonly from: (record: LocalFrameOperation) => boolean
  readonly sets: Partial<LocalFrameOperation>
}

const isPrepared = ({ state }: LocalFrameOperation) => state === 'prepared'
const isMaterialized = ({ state }: LocalFrameOperation) => state === 'materialized'

/**
 * An event without an entry is unknown to that schema. A paused record cannot be materialized, but
 * a paused materialized one can be committed. That step must clear the pause, since `readStaging`
 * refuses it on a committed record. Stopping is open only to a prepared record.
 */
const TRANSITIONS: Record<LocalFrameOperation['schema'], Partial<Record<FrameEvent['type'], Transition>>> = {
  [SCHEMA]: {
    staged: { carries: ['result', 'stagingFiles'], from: isPrepared, sets: { state: 'staged' } },
    materialized: { from: ({ state, paused }) => state === 'staged' && !paused, sets: { state: 'materialized' } },
    committed: { carries: ['savedDigest'], from: isMaterialized, sets: { state: 'committed', paused: false } },
    stopped: { from: isPrepared, sets: { state: 'stopped' } },
    paused: { from: (record) => isPausable(record) && !record.paused, sets: { paused: true } },
    resumed: { from: (record) => record.paused === true, sets: { paused: false } },
  },
  [OLDER_SCHEMA]: {
    materialized: { carries: ['result'], from: isPrepared, sets: { state: 'materialized' } },
    committed: { carries: ['savedDigest'], from: isMaterialized, sets: { state: 'committed' } },
    stopped: { from: isPrepared, sets: { state: 'stopped' } },
  },
}

export function advance(value: unknown, event: FrameEvent): LocalFrameOperation {
  const record = clean(value)
  const { type, ...carried } = event
  const transition = TRANSITIONS[record.schema][type]
  // Covers both an event the schema does not know and one that comes in the wrong state.
  if (!transition?.from(record)) return fail('STATE')
  // Called for its check alone. It refuses missing and extra fields before the merge, so an event
  // cannot overwrite `target` or another field it does not carry.
  exactRecord(carried, transition.carries ?? [], malformed)
  // The transition's fields come after the event's, and the revision after both. The final `clean`
  // also checks that a carried result belongs to this operation.
  return clean({ ...record, ...carried, ...transition.sets, revision: record.revision + 1 })
}
