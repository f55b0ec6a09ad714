/*
 * Checks unknown values against fixed shapes and gives back fresh copies that hold only listed
 * fields. Small readers for words, numbers and ids are combined by recordOf into readers for
 * records, and the types are derived from those readers, so a shape and its type change together.
 * The readers nest from the stored document through rows and attempts down to events, which means
 * one bad value deep inside refuses the whole. Rules that tie several fields together are checked
 * after the fields have been read one by one.
 */
import { refusing } from '#shared/diagnostics/failures.ts'
import { boolean, hex64, isoTime, list, literal, matches, matching, oneOf, safeInteger } from '#shared/kit/records.ts'
import { isOneOf, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { HTTP, REASON_CODES } from '#shared/models/protocols/run-v2/error-replies.ts'
import { PROTOCOL, STATES } from '#shared/models/protocols/run-v2/core.ts'
import { PRICE_FAILURE_CODES } from '#main/generation/manual/feedback.ts'

// What may be known of a generation: words of fixed lists, numbers, times and the service's own ids. Nothing else fits.

export const OPERATIONS = [
  'price-preview',
  'quote',
  'approval',
  'create',
  'lookup',
  'task-ack',
  'capability',
  'status',
  'result',
  'download',
  'materialized',
  'sealed',
  'commit',
  'saved',
  'presentation',
  'owner',
  'submission',
  'resource-read',
] as const
const PHASES = ['started', 'dispatched', 'succeeded', 'retrying', 'interrupted', 'pending', 'rejected'] as const
export const CATEGORIES = [
  'none',
  'network',
  'timeout',
  'stopped',
  'account',
  'authority',
  'conflict',
  'contract',
  'unavailable',
  'deadline',
  'observation-limit',
  'integrity',
  'storage',
  'missing-evidence',
  'unknown',
  'preview',
] as const
const OWNER_CHANGES = [
  'switch',
  'return',
  'reload',
  'stop',
  'revoked',
  'exited',
  'node-deleted',
  'input-changed',
] as const
const INTENTS = ['new-generation', 'recover-original'] as const
const BLOCKERS = ['unresolved-original', 'active-owner', 'storage', 'identity', 'unknown'] as const
const HTTP_CLASSES = ['2xx', '4xx', '5xx', 'network', 'timeout', 'unknown'] as const
const EXECUTION_OUTCOMES = ['pending', 'succeeded', 'failed', 'canceled', 'unknown'] as const
const MEDIA_KINDS = ['image', 'video', 'audio'] as const
const PRESENTATION_EVIDENCE = ['image-render-frame', 'media-source-ready', 'media-render-frame'] as const
const FAILURE_SUBJECTS = ['unspecified'] as const
const RESOURCE_READ_FAILURES = ['journal', 'authority', 'storage', 'busy', 'unknown'] as const
/**
 * The protocol's reasons and one more word, so a reason added to the protocol is accepted here as
 * well.
 */
const FAILURE_REASONS = [...REASON_CODES, 'NO_OUTPUT'] as const
/**
 * Object.keys is typed as plain strings; the cast brings back the literal keys, so that the
 * event's type lists the codes.
 */
const SERVICE_CODES = Object.keys(HTTP) as readonly (keyof typeof HTTP)[]

/**
 * Bounds the attempts of an exported set and the rows of the stored document alike. Lowering it
 * makes a file with more rows unreadable, since a longer list is refused and not cut.
 */
export const MAX_ATTEMPTS = 40
export const MAX_EVENTS = 64
/**
 * Also the default limit of integer. Whoever adds to a count must stop here, or the result no
 * longer passes its own reader.
 */
export const MAX_COUNT = 999_999_999

/**
 * Does not return, which is why it can stand as the other branch of an expression that must give a
 * value.
 */
export const fail = refusing('SAFE_DIAGNOSTICS_GENERATION_SCHEMA_INVALID')

type Reader<Value> = (value: unknown) => Value
type Fields = Readonly<Record<string, Reader<unknown>>>
/**
 * Picks the keys whose reader may give undefined, so that Read can make them optional. With flag a
 * key is required; with maybe(flag) it may be absent.
 */
type Absent<Shape extends Fields> = {
  [Key in keyof Shape]: undefined extends ReturnType<Shape[Key]> ? Key : never
}[keyof Shape]
type Read<Shape extends Fields> = {
  readonly [Key in Exclude<keyof Shape, Absent<Shape>>]: ReturnType<Shape[Key]>
} & { readonly [Key in Absent<Shape>]?: ReturnType<Shape[Key]> }

/** No key beyond the list; any may be missing. */
export function exact(value: unknown, keys: readonly string[]): UnknownRecord {
  // A missing key is not refused here. In recordOf its reader then gets undefined, and only one
  // wrapped in maybe lets that pass.
  return isRecord(value) && Object.keys(value).every((key) => keys.includes(key)) ? value : fail()
}
export const enumeration = <const Word extends string>(value: unknown, words: readonly Word[]): Word =>
  oneOf(value, words, fail)
/**
 * Both ends are included: 0 passes, and so does max itself.
 */
export const integer = (value: unknown, max = MAX_COUNT): number => safeInteger(value, { min: 0, max }, fail)
export const iso = (value: unknown): string => isoTime(value, fail)
export const ref = (value: unknown): string => matching(value, /^attempt_[0-9a-f]{32}$/, fail)
/**
 * At most 180 characters, the first a letter or digit. Spaces and slashes do not fit, which keeps
 * free text and paths out of the id fields.
 */
export const id = (value: unknown): string => matching(value, /^[A-Za-z0-9][A-Za-z0-9._:-]{0,179}$/, fail)
export const digest = (value: unknown): string => hex64(value, fail)

/**
 * Answers instead of throwing, so a caller can leave out a commit that does not fit, where the
 * attempt reader refuses it.
 */
export const isBuildCommit = (value: unknown): value is string => matches(value, /^[0-9a-f]{7,64}$/)

const flag = (value: unknown): boolean => boolean(value, fail)
const word =
  <const Word extends string>(words: readonly Word[]): Reader<Word> =>
  (value) =>
    enumeration(value, words)
const upTo =
  (max: number): Reader<number> =>
  (value) =>
    integer(value, max)
/**
 * Only undefined counts as absent. A null goes on to the inner reader, and the readers of words
 * and numbers refuse it.
 */
const maybe =
  <Value>(read: Reader<Value>): Reader<Value | undefined> =>
  (value) =>
    value === undefined ? undefined : read(value)

/** A deep copy in the order of the fields. A plain loop: a full file has some thousand events. */
function recordOf<Shape extends Fields>(fields: Shape): Reader<Read<Shape>> {
  // Taken once for each shape, not for each value; the same list serves the check for unknown keys
  // and the copying.
  const keys = Object.keys(fields)
  return (value) => {
    const record = exact(value, keys)
    const copy: Record<string, unknown> = {}
    for (const key of keys) {
      const member = fields[key]!(record[key])
      // An absent member gets no key at all, so a copy does not differ from another merely by a
      // key set to undefined.
      if (member !== undefined) copy[key] = member
    }
    return copy as Read<Shape>
  }
}

/**
 * An index counts from 0, so 63 is the last one when assetCount is at its limit of 64. Bytes have
 * a wider limit of their own, because a file may be larger than MAX_COUNT.
 */
const readEvent = recordOf({
  at: iso,
  operation: word(OPERATIONS),
  phase: word(PHASES),
  category: maybe(word(CATEGORIES)),
  attempt: maybe(upTo(MAX_COUNT)),
  waitMs: maybe(upTo(MAX_COUNT)),
  deadlineRemainingMs: maybe(upTo(MAX_COUNT)),
  remoteState: maybe(word(STATES)),
  remoteRevision: maybe(upTo(MAX_COUNT)),
  ownerChange: maybe(word(OWNER_CHANGES)),
  httpClass: maybe(word(HTTP_CLASSES)),
  serviceCode: maybe(word(SERVICE_CODES)),
  failureReason: maybe(word(FAILURE_REASONS)),
  assetCount: maybe(upTo(64)),
  assetIndex: maybe(upTo(63)),
  byteCount: maybe(upTo(Number.MAX_SAFE_INTEGER)),
  mimeFamily: maybe(word(MEDIA_KINDS)),
  casConflict: maybe(flag),
  presentationEvidence: maybe(word(PRESENTATION_EVIDENCE)),
  intent: maybe(word(INTENTS)),
  blockedBy: maybe(word(BLOCKERS)),
  executionOutcome: maybe(word(EXECUTION_OUTCOMES)),
  failureSubject: maybe(word(FAILURE_SUBJECTS)),
  priceFailureCode: maybe(word(PRICE_FAILURE_CODES)),
  occurrences: maybe(upTo(MAX_COUNT)),
})

export type GenerationObservationEvent = ReturnType<typeof readEvent>

/**
 * Both halves must fit: an interrupted quote is a price failure, a succeeded quote or a rejected
 * create is not. The same test decides which repeated events are folded into a count, so the two
 * cannot disagree.
 */
export const isPriceFailure = ({ operation, phase }: Pick<GenerationObservationEvent, 'operation' | 'phase'>) =>
  isOneOf(operation, ['price-preview', 'quote']) && isOneOf(phase, ['interrupted', 'rejected'])

export function event(value: unknown): GenerationObservationEvent {
  const read = readEvent(value)
  const { operation, failureReason, failureSubject, priceFailureCode, occurrences } = read
  // A subject has meaning only beside a content policy refusal; with another reason, or none, the
  // event is refused.
  if (failureSubject && failureReason !== 'CONTENT_POLICY_VIOLATION') fail()
  if (priceFailureCode && !isOneOf(operation, ['price-preview', 'quote'])) fail()
  // An absent count stands for one occurrence, so 0 is refused. A rejected quote may carry 5; a
  // status event may carry no count, not even 1.
  if (occurrences !== undefined && (occurrences === 0 || !isPriceFailure(read))) fail()
  return read
}

const FACTS = {
  approvalObserved: maybe(flag),
  createAttemptObserved: maybe(flag),
  taskAckObserved: maybe(flag),
  remoteSuccessObserved: maybe(flag),
  resultReadObserved: maybe(flag),
  downloadObserved: maybe(flag),
  materializationObserved: maybe(flag),
  sealObserved: maybe(flag),
  saveObserved: maybe(flag),
  mediaSourceReadyObserved: maybe(flag),
  presentationObserved: maybe(flag),
  resourceReadObserved: maybe(flag),
}

/**
 * The keys of the table are the only fact names, so a misspelt fact elsewhere does not compile.
 */
export type FactFlag = keyof typeof FACTS

const readAttempt = recordOf({
  attemptRef: ref,
  mediaKind: word(MEDIA_KINDS),
  firstObservedAt: iso,
  lastObservedAt: iso,
  lastRemoteState: maybe(word(STATES)),
  lastRemoteRevision: maybe(upTo(MAX_COUNT)),
  lastSuccessfulOperation: maybe(word(OPERATIONS)),
  evidenceTruncated: flag,
  facts: recordOf(FACTS),
  buildCommit: maybe((value) => (isBuildCommit(value) ? value : fail())),
  buildDirty: maybe(flag),
  // Reads with event, not readEvent, so the rules between fields hold for stored events too. A
  // list of 65 is refused, which is why withEvent cuts to the same bound.
  events: (value) => list(value, { max: MAX_EVENTS }, event, fail),
  lastIntent: maybe(word(INTENTS)),
  lastIntentAt: maybe(iso),
  lastBlockedBy: maybe(word(BLOCKERS)),
  lastExecutionOutcome: maybe(word(EXECUTION_OUTCOMES)),
  lastFailureReason: maybe(word(FAILURE_REASONS)),
  lastFailureSubject: maybe(word(FAILURE_SUBJECTS)),
})

export type GenerationAttemptObservation = ReturnType<typeof readAttempt>

export function attempt(value: unknown): GenerationAttemptObservation {
  const read = readAttempt(value)
  // Each pair is there as a whole or not at all: a commit without its dirty flag is refused, and
  // so is an intent without its time. The test is against undefined, so a buildDirty of false
  // counts as present.
  const pairs = [
    [read.buildCommit, read.buildDirty],
    [read.lastIntent, read.lastIntentAt],
  ]
  if (pairs.some(([one, other]) => (one === undefined) !== (other === undefined))) fail()
  // Repeats the rule of event for the last-known fields, which are stored apart from the events
  // and could otherwise break it.
  if (read.lastFailureSubject && read.lastFailureReason !== 'CONTENT_POLICY_VIOLATION') fail()
  return read
}

const readCorrelation = recordOf({
  attemptRef: ref,
  protocol: (value) => literal(value, PROTOCOL, fail),
  appId: id,
  clientRunId: maybe(id),
  taskId: maybe(id),
})

/** Ties an attempt to the service's own ids. Exported only with the user's consent. */
export type GenerationServiceCorrelation = ReturnType<typeof readCorrelation>

export function correlation(value: unknown): GenerationServiceCorrelation {
  const read = readCorrelation(value)
  // An appId alone does not single out a run, so at least one of the other two ids has to be
  // there.
  return read.clientRunId || read.taskId ? read : fail()
}

const readObservations = recordOf({
  schemaVersion: (value) => literal(value, 1, fail),
  evidenceTruncated: flag,
  droppedAttemptCount: upTo(MAX_COUNT),
  droppedEventCount: upTo(MAX_COUNT),
  attempts: (value) => list(value, { max: MAX_ATTEMPTS }, attempt, fail),
})

export type GenerationObservationSet = ReturnType<typeof readObservations>

export function observations(value: unknown): GenerationObservationSet {
  const read = readObservations(value)
  // Two attempts with one reference would make the set smaller than the list, and the whole is
  // then refused.
  const refs = new Set(read.attempts.map(({ attemptRef }) => attemptRef))
  return refs.size === read.attempts.length ? read : fail()
}

/**
 * The digests stand beside the observation, not in it: the attempt's shape has no field for them
 * and would refuse them.
 */
export const observationRow = recordOf({
  accountDigest: digest,
  identityHash: digest,
  observation: attempt,
  correlation: maybe(correlation),
})

export type GenerationObservationRow = ReturnType<typeof observationRow>

export const resourceReadFailure = word(RESOURCE_READ_FAILURES)
export type ResourceReadFailure = ReturnType<typeof resourceReadFailure>

const readDocument = recordOf({
  schemaVersion: (value) => literal(value, 1, fail),
  droppedAttemptCount: upTo(MAX_COUNT),
  droppedEventCount: upTo(MAX_COUNT),
  recordFailure: maybe(flag),
  resourceReadFailure: maybe(resourceReadFailure),
  rows: (value) => list(value, { max: MAX_ATTEMPTS }, observationRow, fail),
})

export type ObservationDocument = ReturnType<typeof readDocument>

/** The stored file, whole. */
export function observationDocument(value: unknown): ObservationDocument {
  const read = readDocument(value)
  // A failed resource read must come with recordFailure set to true; whoever writes the first has
  // to set the second, or the file is refused when it is next read.
  return read.resourceReadFailure && !read.recordFailure ? fail() : read
}
