/*
 * Checks and shapes what enters a ledger from two sides: the events of callers, whose ids become
 * references through `refFor`, and the JSON of stored files. Both share `readFacts` and the same
 * lists of stages and statuses, but fail with different codes. A stored attempt also repeats
 * values that follow from its events, and these are worked out again and must agree. So whatever
 * admission writes has to pass `validateLedger`, or the next read of the file fails.
 */
import { refusing } from '#shared/diagnostics/failures.ts'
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
import { isOneOf, type UnknownRecord, withoutAbsent } from '#shared/kit/values.ts'
import { prettyJson } from '#main/platform/files/scoped-files.ts'
import {
  EVENT_OPTIONAL_BOOLEAN_KEYS,
  EVENT_OPTIONAL_NUMBER_KEYS,
  JOURNAL_STATES,
  type LedgerEventPayload,
  REASON_CODES,
  type RefFor,
  type RefKind,
  type SafeDiagnosticsRef,
  type SafeGenerationLedger,
  type SafeGenerationLedgerAttempt,
  type SafeGenerationLedgerEvent,
  STAGES,
  STATUSES,
  TERMINAL_STAGES,
} from './types.ts'

/**
 * Admission stops its counts here and `validateLedger` refuses more, so both must go by this one
 * number.
 */
export const MAX_DROPPED_COUNT = 1_000_000

/** What a caller names in clear, and the kind of reference that it becomes. */
const EVENT_ID_KEYS = {
  workflowId: 'workflow',
  nodeId: 'node',
  generationAttemptId: 'attempt',
  requestId: 'request',
  taskId: 'task',
  leaseId: 'lease',
  outcomeId: 'outcome',
} as const

const OPTIONAL_IDS = ['requestId', 'taskId', 'leaseId', 'outcomeId'] as const
/**
 * The optional members of an event, for input and for stored files alike. A key added here needs
 * its own branch in `readFacts` unless it is a number or a boolean: whatever no branch names is
 * read as a boolean.
 */
export const EVENT_FACTS = [
  ...EVENT_OPTIONAL_NUMBER_KEYS,
  ...EVENT_OPTIONAL_BOOLEAN_KEYS,
  'mimeFamily',
  'journalState',
] as const
/**
 * Admission compares these one by one, and a stored attempt may lack them. `extended`,
 * `normalizeInput` and `validateAttempt` spell them out, so a new one has to be added there too.
 */
export const OPTIONAL_REFS = ['requestRef', 'taskRef', 'leaseRef', 'outcomeRef'] as const

/** Of the file as it is written: a ledger that is admitted can be read again. */
export const ledgerBytes = (ledger: SafeGenerationLedger): number => Buffer.byteLength(prettyJson(ledger))

/**
 * A terminal stage counts wherever it stands, not just at the end.
 */
export const isTerminal = (events: readonly LedgerEventPayload[]): boolean =>
  events.some(({ stage }) => isOneOf(stage, TERMINAL_STAGES))

type Facts = Omit<LedgerEventPayload, 'stage' | 'status' | 'reasonCode'>

/** A full ledger has hundreds of events, and is read on the main thread: only what is there is looked at. */
export function readFacts(record: UnknownRecord, fail: Fail): Facts {
  const facts: Record<string, unknown> = {}
  for (const key of EVENT_FACTS) {
    const value = record[key]
    // An absent fact leaves no key behind. The test for duplicates compares the number of keys, so
    // a key that holds `undefined` would make two equal events differ.
    if (value === undefined) continue
    if (key === 'mimeFamily') facts[key] = literal(value, 'image', fail)
    else if (key === 'journalState') facts[key] = oneOf(value, JOURNAL_STATES, fail)
    else if (isOneOf(key, EVENT_OPTIONAL_NUMBER_KEYS)) facts[key] = safeInteger(value, { min: 0 }, fail)
    else facts[key] = boolean(value, fail)
  }
  return facts
}

/**
 * `refs`, `storageKind` and `payload` are what goes into a ledger. `workflowId` is still in clear
 * and must not be copied there.
 */
export interface NormalizedInput extends Pick<SafeGenerationLedgerAttempt, 'storageKind'> {
  readonly workflowId: string
  readonly refs: Pick<
    SafeGenerationLedgerAttempt,
    'attemptRef' | 'workflowRef' | 'nodeRef' | (typeof OPTIONAL_REFS)[number]
  >
  readonly payload: LedgerEventPayload
}

const refuseInput = refusing('SAFE_DIAGNOSTICS_SCHEMA_INVALID')

export function normalizeInput(value: unknown, refFor: RefFor): NormalizedInput {
  const required = [
    'storageKind',
    'workflowId',
    'nodeId',
    'generationAttemptId',
    'stage',
    'status',
    'reasonCode',
  ] as const
  // Members outside the two lists are refused, so free text such as a prompt cannot slip into a
  // ledger.
  const input = exactRecord(value, required, refuseInput, [...OPTIONAL_IDS, ...EVENT_FACTS])
  const storageKind = oneOf(input.storageKind, ['project', 'personal'], refuseInput)
  const stage = oneOf(input.stage, STAGES, refuseInput)
  const status = oneOf(input.status, STATUSES, refuseInput)
  // The cast checks nothing: it is `refFor` that refuses an id which is empty or no text, with the
  // same code as the rest of the input.
  function ref<const Key extends keyof typeof EVENT_ID_KEYS>(key: Key) {
    return refFor(EVENT_ID_KEYS[key], input[key] as string)
  }
  const optionalRef = <const Key extends (typeof OPTIONAL_IDS)[number]>(key: Key) =>
    optional(input[key], () => ref(key))
  // An unknown reason code does not cost the event: `SOMETHING_NEW` is kept as `UNKNOWN`. An
  // unknown stage or status has been refused above.
  return {
    storageKind,
    workflowId: input.workflowId as string,
    refs: withoutAbsent({
      attemptRef: ref('generationAttemptId'),
      workflowRef: ref('workflowId'),
      nodeRef: ref('nodeId'),
      requestRef: optionalRef('requestId'),
      taskRef: optionalRef('taskId'),
      leaseRef: optionalRef('leaseId'),
      outcomeRef: optionalRef('outcomeId'),
    }),
    payload: {
      stage,
      status,
      reasonCode: isOneOf(input.reasonCode, REASON_CODES) ? input.reasonCode : 'UNKNOWN',
      ...readFacts(input, refuseInput),
    },
  }
}

const refuseLedger = refusing('SAFE_DIAGNOSTICS_LEDGER_INVALID')

/**
 * The 32 digits are those that `reference-key.ts` cuts from its hash. Another length there would
 * make each stored reference unreadable here.
 */
const REF = /^[a-z]+_[0-9a-f]{32}$/

function readRef<const Kind extends RefKind>(value: unknown, kind: Kind): SafeDiagnosticsRef<Kind> {
  const ref = matching(value, REF, refuseLedger)
  // The pattern accepts any lower-case prefix, so the kind is checked apart: a `node_` reference
  // does not pass where a `task_` one is due.
  return ref.startsWith(`${kind}_`) ? (ref as SafeDiagnosticsRef<Kind>) : refuseLedger()
}

/**
 * Stricter than the input: a reason code outside the list makes the file invalid, since unknown
 * ones were replaced before they were written.
 */
function validateLedgerEvent(value: unknown): SafeGenerationLedgerEvent {
  const event = exactRecord(value, ['sequence', 'at', 'stage', 'status', 'reasonCode'], refuseLedger, EVENT_FACTS)
  return {
    sequence: safeInteger(event.sequence, { min: 1 }, refuseLedger),
    at: isoTime(event.at, refuseLedger),
    stage: oneOf(event.stage, STAGES, refuseLedger),
    status: oneOf(event.status, STATUSES, refuseLedger),
    reasonCode: oneOf(event.reasonCode, REASON_CODES, refuseLedger),
    ...readFacts(event, refuseLedger),
  }
}

function validateAttempt(value: unknown, workflowRef: string): SafeGenerationLedgerAttempt {
  const attempt = exactRecord(
    value,
    [
      'attemptRef',
      'workflowRef',
      'nodeRef',
      'storageKind',
      'mediaKind',
      'acceptedAt',
      'lastEventAt',
      'terminal',
      'events',
    ],
    refuseLedger,
    OPTIONAL_REFS,
  )
  // As many events as there are stages are enough, because a stage occurs at most once in an
  // attempt.
  const events = list(attempt.events, { min: 1, max: STAGES.length }, validateLedgerEvent, refuseLedger)
  // Numbers must rise but may leave gaps, since the other attempts and ledgers of the root draw
  // from the same row: 1, 4, 7 passes, and 4, 4 does not.
  const isOrdered = events.every(({ sequence }, index) => index === 0 || events[index - 1]!.sequence < sequence)
  if (!isOrdered || new Set(events.map(({ stage }) => stage)).size < events.length) return refuseLedger()
  // `literal` is given the expected value here: the workflow of the ledger, the times of the first
  // and last event, and the end as `isTerminal` sees it. A file in which one of them disagrees is
  // refused, not corrected.
  return withoutAbsent({
    attemptRef: readRef(attempt.attemptRef, 'attempt'),
    workflowRef: literal(attempt.workflowRef, workflowRef as SafeDiagnosticsRef<'workflow'>, refuseLedger),
    nodeRef: readRef(attempt.nodeRef, 'node'),
    requestRef: optional(attempt.requestRef, (ref) => readRef(ref, 'request')),
    taskRef: optional(attempt.taskRef, (ref) => readRef(ref, 'task')),
    leaseRef: optional(attempt.leaseRef, (ref) => readRef(ref, 'lease')),
    outcomeRef: optional(attempt.outcomeRef, (ref) => readRef(ref, 'outcome')),
    storageKind: oneOf(attempt.storageKind, ['project', 'personal'], refuseLedger),
    mediaKind: literal(attempt.mediaKind, 'image', refuseLedger),
    acceptedAt: literal(attempt.acceptedAt, events[0]!.at, refuseLedger),
    lastEventAt: literal(attempt.lastEventAt, events.at(-1)!.at, refuseLedger),
    terminal: literal(attempt.terminal, isTerminal(events), refuseLedger),
    events,
  })
}

/** `workflowRef` is that of the file's name. */
export function validateLedger(value: unknown, workflowRef: string, maxAttempts: number): SafeGenerationLedger {
  // `maxAttempts` is the limit of the reader. A file with more attempts is refused and not cut, so
  // a lower limit can make an existing ledger unreadable.
  const ledger = exactRecord(
    value,
    ['schemaVersion', 'evidenceTruncated', 'droppedAttemptCount', 'droppedEventCount', 'updatedAt', 'attempts'],
    refuseLedger,
  )
  const dropped = (count: unknown) => safeInteger(count, { min: 0, max: MAX_DROPPED_COUNT }, refuseLedger)
  return {
    schemaVersion: literal(ledger.schemaVersion, 1, refuseLedger),
    evidenceTruncated: boolean(ledger.evidenceTruncated, refuseLedger),
    droppedAttemptCount: dropped(ledger.droppedAttemptCount),
    droppedEventCount: dropped(ledger.droppedEventCount),
    updatedAt: isoTime(ledger.updatedAt, refuseLedger),
    attempts: list(
      ledger.attempts,
      { max: maxAttempts },
      (attempt) => validateAttempt(attempt, workflowRef),
      refuseLedger,
    ),
  }
}

/**
 * No upper bound is set beyond that of a whole number which can be represented exactly. At that
 * last number the file can still be read, and it is the recording that stops.
 */
export function validateHighWatermark(value: unknown): number {
  const file = exactRecord(value, ['schemaVersion', 'highWatermark'], refuseLedger)
  literal(file.schemaVersion, 1, refuseLedger)
  return safeInteger(file.highWatermark, { min: 0 }, refuseLedger)
}
