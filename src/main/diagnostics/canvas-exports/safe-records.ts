/*
 * Defines the records an archive may hold and checks unknown values against them. The three
 * exported validators, for ledger, snapshot and classification, descend through small readers that
 * build new objects from checked members. A value that does not fit is refused through `badSchema`
 * rather than repaired or skipped, so one bad event or node rejects its whole record. References
 * are checked for their kind and form only; whether they point to something is not looked up.
 */
import { RUN_OUTCOME_CODES } from '#shared/canvas/constants.ts'
import { CAPTURED_RUN_STATUSES, type CapturedImageNode } from '#shared/diagnostics/capture.ts'
import {
  boolean,
  exactRecord,
  type Fail,
  isoTime,
  list,
  literal,
  matching,
  oneOf,
  optional,
  safeInteger,
} from '#shared/kit/records.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import { CAPTURE_ID_PATTERN } from '../captures/candidate.ts'
import {
  type RefKind,
  type SafeDiagnosticsRef,
  type SafeGenerationLedger,
  type SafeGenerationLedgerAttempt,
  type SafeGenerationLedgerEvent,
} from '../ledger/types.ts'
import { EVENT_FACTS, readFacts } from '../ledger/ledger-format.ts'
import { badSchema, OUTCOMES, type SafeGenerationOutcome } from './classification.ts'

// What enters an archive is copied member by member, so that nothing can come along that has no place here.

export interface SnapshotImageNode extends Omit<
  CapturedImageNode,
  'nodeId' | 'generationAttemptId' | 'taskId' | 'assetId'
> {
  /**
   * The kind is part of the type, so a task reference cannot be assigned here by mistake.
   */
  readonly nodeRef: SafeDiagnosticsRef<'node'>
  readonly attemptRef?: SafeDiagnosticsRef<'attempt'>
  readonly taskRef?: SafeDiagnosticsRef<'task'>
  readonly assetRef?: SafeDiagnosticsRef<'asset'>
}

export interface SafeCanvasSnapshot {
  readonly schemaVersion: 1
  readonly semanticRevision: number
  readonly captureBoundary: string
  readonly nodeCount: number
  readonly edgeCount: number
  /**
   * Holds at most `nodeCount` entries, as the validator sees to.
   */
  readonly imageNodes: readonly SnapshotImageNode[]
}

export interface SafeClassification {
  readonly schemaVersion: 1
  readonly outcome: SafeGenerationOutcome
  readonly assetReferenceChanged?: boolean
}

/**
 * A ledger with more attempts is refused, not cut down to this number.
 */
const MAX_ATTEMPTS = 40
/**
 * Three to 32 lower-case letters or hyphens: wide enough for a new stage or status, too narrow for
 * free text with spaces, digits or paths.
 */
const WORD = /^[a-z-]{3,32}$/
/**
 * The same idea for codes: 2 to 64 capitals, digits or underscores.
 */
const REASON = /^[A-Z0-9_]{2,64}$/
/**
 * Maps each optional member of an attempt to the kind its reference must have. It supplies both
 * the allowed keys and the check, so a new one is added in this place alone.
 */
const OPTIONAL_REFS = { requestRef: 'request', taskRef: 'task', leaseRef: 'lease', outcomeRef: 'outcome' } as const

/**
 * Zero is a valid count; negative numbers are refused.
 */
const count = (value: unknown) => safeInteger(value, { min: 0 }, badSchema)
const flag = (value: unknown) => boolean(value, badSchema)
const time = (value: unknown) => isoTime(value, badSchema)

/**
 * A reference is its kind, an underscore and 32 lower-case hex digits. For kind `node`, a value
 * starting with `task_` fails, and so does a raw id. The cast is sound because the pattern has
 * just proved the form.
 */
function ref<Kind extends RefKind>(kind: Kind, value: unknown, fail: Fail = badSchema): SafeDiagnosticsRef<Kind> {
  return matching(value, new RegExp(`^${kind}_[0-9a-f]{32}$`), fail) as SafeDiagnosticsRef<Kind>
}

function readEvent(value: unknown): SafeGenerationLedgerEvent {
  // Beyond the five required members an event may carry only those named in `EVENT_FACTS`, which
  // `readFacts` then reads.
  const event = exactRecord(value, ['sequence', 'at', 'stage', 'status', 'reasonCode'], badSchema, EVENT_FACTS)
  return {
    sequence: count(event.sequence),
    at: time(event.at),
    // Which words there are is the ledger's affair.
    stage: matching(event.stage, WORD, badSchema) as SafeGenerationLedgerEvent['stage'],
    status: matching(event.status, WORD, badSchema) as SafeGenerationLedgerEvent['status'],
    reasonCode: matching(event.reasonCode, REASON, badSchema) as SafeGenerationLedgerEvent['reasonCode'],
    ...readFacts(event, badSchema),
  }
}

function readAttempt(value: unknown): SafeGenerationLedgerAttempt {
  const required = [
    'attemptRef',
    'workflowRef',
    'nodeRef',
    'storageKind',
    'mediaKind',
    'acceptedAt',
    'lastEventAt',
    'terminal',
    'events',
  ] as const
  // `Object.keys` returns plain strings, so the cast brings back the literal keys needed to index
  // the table.
  const refKeys = Object.keys(OPTIONAL_REFS) as (keyof typeof OPTIONAL_REFS)[]
  const attempt = exactRecord(value, required, badSchema, refKeys)
  // Optional references that are missing are left out of the copy, so they do not appear as
  // members without a value.
  return withoutAbsent({
    attemptRef: ref('attempt', attempt.attemptRef),
    workflowRef: ref('workflow', attempt.workflowRef),
    nodeRef: ref('node', attempt.nodeRef),
    ...Object.fromEntries(refKeys.map((key) => [key, optional(attempt[key], (id) => ref(OPTIONAL_REFS[key], id))])),
    storageKind: oneOf(attempt.storageKind, ['project', 'personal'], badSchema),
    mediaKind: literal(attempt.mediaKind, 'image', badSchema),
    acceptedAt: time(attempt.acceptedAt),
    lastEventAt: time(attempt.lastEventAt),
    terminal: flag(attempt.terminal),
    events: list(attempt.events, {}, readEvent, badSchema),
  })
}

export function validateSafeLedger(value: unknown): SafeGenerationLedger {
  const keys = [
    'schemaVersion',
    'evidenceTruncated',
    'droppedAttemptCount',
    'droppedEventCount',
    'updatedAt',
    'attempts',
  ] as const
  // The key list is exact: a member not named in it makes the ledger invalid, so a new ledger
  // field must be added both to `keys` and to the copy below.
  const ledger = exactRecord(value, keys, badSchema)
  return {
    schemaVersion: literal(ledger.schemaVersion, 1, badSchema),
    evidenceTruncated: flag(ledger.evidenceTruncated),
    droppedAttemptCount: count(ledger.droppedAttemptCount),
    droppedEventCount: count(ledger.droppedEventCount),
    updatedAt: time(ledger.updatedAt),
    attempts: list(ledger.attempts, { max: MAX_ATTEMPTS }, readAttempt, badSchema),
  }
}

function readImageNode(value: unknown): SnapshotImageNode {
  const optionalKeys = [
    'attemptRef',
    'taskRef',
    'assetRef',
    'runOutcomeCode',
    'contentChanged',
    'presentationExact',
  ] as const
  // Raw ids such as `nodeId` are not among the keys, so a node whose identities were not exchanged
  // is refused here.
  const node = exactRecord(value, ['nodeRef', 'runStatus', 'inputChanged'], badSchema, optionalKeys)
  return withoutAbsent<SnapshotImageNode>({
    nodeRef: ref('node', node.nodeRef),
    attemptRef: optional(node.attemptRef, (id) => ref('attempt', id)),
    taskRef: optional(node.taskRef, (id) => ref('task', id)),
    assetRef: optional(node.assetRef, (id) => ref('asset', id)),
    runStatus: oneOf(node.runStatus, CAPTURED_RUN_STATUSES, badSchema),
    runOutcomeCode: optional(node.runOutcomeCode, (outcome) => oneOf(outcome, RUN_OUTCOME_CODES, badSchema)),
    inputChanged: flag(node.inputChanged),
    contentChanged: optional(node.contentChanged, flag),
    presentationExact: optional(node.presentationExact, flag),
  })
}

export function validateSafeSnapshot(value: unknown): SafeCanvasSnapshot {
  const keys = ['schemaVersion', 'semanticRevision', 'captureBoundary', 'nodeCount', 'edgeCount', 'imageNodes'] as const
  const snapshot = exactRecord(value, keys, badSchema)
  // Read ahead of the rest because it bounds the list below: with a `nodeCount` of 1, two image
  // nodes are refused. Fewer image nodes than nodes is normal, as a canvas may hold other kinds.
  const nodeCount = count(snapshot.nodeCount)
  return {
    schemaVersion: literal(snapshot.schemaVersion, 1, badSchema),
    semanticRevision: count(snapshot.semanticRevision),
    captureBoundary: matching(snapshot.captureBoundary, CAPTURE_ID_PATTERN, badSchema),
    nodeCount,
    edgeCount: count(snapshot.edgeCount),
    imageNodes: list(snapshot.imageNodes, { max: nodeCount }, readImageNode, badSchema),
  }
}

export function validateClassificationOutput(value: unknown): SafeClassification {
  // `assetReferenceChanged` may be missing, which is different from false: the classification then
  // says nothing about it.
  const given = exactRecord(value, ['schemaVersion', 'outcome'], badSchema, ['assetReferenceChanged'])
  return withoutAbsent<SafeClassification>({
    schemaVersion: literal(given.schemaVersion, 1, badSchema),
    outcome: oneOf(given.outcome, OUTCOMES, badSchema),
    assetReferenceChanged: optional(given.assetReferenceChanged, flag),
  })
}
