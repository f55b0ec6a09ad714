/*
 * Checks that a value has the exact form of a timeline, down to each event, and throws one and the
 * same failure when it does not. validateTimeline goes through runs and canvas events, and both
 * lead to validateEvent. The checks copy and repair nothing: what is returned is the given object
 * under a narrower type. Text passes only as a member of a fixed list or as a reference, so a new
 * kind of value must first be added to the lists in the types.
 */
import { diagnosticsFailure } from '#shared/diagnostics/failures.ts'
import { boolean, isPlainObject, list, literal, matching, oneOf, safeInteger } from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import {
  type AssistantDiagnosticsEvent,
  type AssistantDiagnosticsTimeline,
  BOOLEANS,
  type CloudDiagnostic,
  CODES,
  ERROR_KINDS,
  EVENT_KEYS,
  FINISH_REASONS,
  MAX_CANVAS_EVENTS,
  MAX_NODE_REFS,
  MAX_RUN_EVENTS,
  MAX_RUNS,
  NUMBERS,
  RENDERER_PHASES,
  SEND_PHASES,
  SOURCES,
  STAGES,
  STATUSES,
  TOOLS,
} from './types.ts'

/**
 * A kind and 32 lowercase hex digits. A plain id such as 'task-1' does not pass, which keeps real
 * ids out of these members.
 */
const REF_PATTERN = /^(?:run|task|request|node|workflow)_[a-f0-9]{32}$/
const REF_KEYS = ['turnRef', 'parentTurnRef', 'taskRef', 'processRef'] as const
const RUN_KEYS = ['runRef', 'firstObservedAt', 'updatedAt', 'terminal', 'events']
const CLOUD_COUNTS = ['inputTokens', 'outputTokens', 'eventCount'] as const
const TIMELINE_KEYS = [
  'schemaVersion',
  'availability',
  'evidenceTruncated',
  'droppedEventCount',
  'updatedAt',
  'nextSequence',
  'runs',
  'canvasEvents',
]

/**
 * Handed to the shared checks as their way to fail, so each of them ends in the same code, without
 * the value or the place in it.
 */
export function fail(): never {
  throw diagnosticsFailure('SAFE_ASSISTANT_DIAGNOSTICS_INVALID')
}

export const integer = (value: unknown): number => safeInteger(value, { min: 0 }, fail)
const reference = (value: unknown): string => matching(value, REF_PATTERN, fail)

/**
 * Refuses members that are not listed, but does not miss absent ones. A caller must check each
 * required member itself.
 */
function recordOf(value: unknown, keys: readonly string[]): UnknownRecord {
  if (!isPlainObject(value) || Object.keys(value).some((key) => !keys.includes(key))) fail()
  return value as UnknownRecord
}

/** Reads the members that are there. */
function each(record: UnknownRecord, keys: readonly string[], read: (value: unknown) => unknown): void {
  // Only undefined counts as absent; a null is read and has to pass the check like any other
  // value.
  for (const key of keys) if (record[key] !== undefined) read(record[key])
}

const among = (choices: readonly string[]) => (value: unknown) => oneOf(value, choices, fail)

/**
 * Removes nothing, despite the name: one unlisted member makes the whole value fail. Only the
 * status is required.
 */
export function cleanCloudDiagnostic(value: unknown): CloudDiagnostic {
  const record = recordOf(value, ['status', 'finishReason', 'code', ...CLOUD_COUNTS])
  oneOf(record.status, STATUSES, fail)
  each(record, ['finishReason'], among(FINISH_REASONS))
  each(record, ['code'], among(CODES))
  each(record, CLOUD_COUNTS, integer)
  return value as CloudDiagnostic
}

function checkPosition(value: unknown): void {
  const { line, column } = recordOf(value, ['line', 'column'])
  integer(line)
  integer(column)
}

/**
 * Stage, status, source, at and sequence must be there. The rest is optional, but is checked as
 * soon as it is present, including the members of each list.
 */
export function validateEvent(value: unknown): AssistantDiagnosticsEvent {
  const event = recordOf(value, EVENT_KEYS)
  oneOf(event.stage, STAGES, fail)
  oneOf(event.status, STATUSES, fail)
  oneOf(event.source, SOURCES, fail)
  integer(event.at)
  integer(event.sequence)
  each(event, NUMBERS, integer)
  each(event, BOOLEANS, (flag) => boolean(flag, fail))
  each(event, REF_KEYS, reference)
  each(event, ['code'], among(CODES))
  each(event, ['tool'], among(TOOLS))
  each(event, ['finishReason'], among(FINISH_REASONS))
  each(event, ['nodeRefs'], (refs) => list(refs, { max: MAX_NODE_REFS }, reference, fail))
  each(event, ['cloud'], cleanCloudDiagnostic)
  each(event, ['rendererPhase'], among(RENDERER_PHASES))
  each(event, ['sendPhase'], among(SEND_PHASES))
  each(event, ['errorKind'], among(ERROR_KINDS))
  each(event, ['scriptPositions'], (positions) => list(positions, { max: 4 }, checkPosition, fail))
  return value as AssistantDiagnosticsEvent
}

/**
 * Answers the run's reference instead of the run, so that validateTimeline can compare them all.
 */
function checkRun(value: unknown): string {
  const run = recordOf(value, RUN_KEYS)
  integer(run.firstObservedAt)
  integer(run.updatedAt)
  boolean(run.terminal, fail)
  // A run exists through its events, so one without any is refused.
  list(run.events, { min: 1, max: MAX_RUN_EVENTS }, validateEvent, fail)
  return reference(run.runRef)
}

export function validateTimeline(value: unknown): AssistantDiagnosticsTimeline {
  const timeline = recordOf(value, TIMELINE_KEYS)
  // A file of another version fails here; the store's load then gets null and leaves that file as
  // it is.
  literal(timeline.schemaVersion, 1, fail)
  oneOf(timeline.availability, ['recorded', 'empty', 'unavailable'], fail)
  boolean(timeline.evidenceTruncated, fail)
  for (const key of ['droppedEventCount', 'updatedAt', 'nextSequence']) integer(timeline[key])
  const refs = list(timeline.runs, { max: MAX_RUNS }, checkRun, fail)
  // A set drops repeats, so three references with one twice give a size of 2 and the timeline is
  // refused.
  if (new Set(refs).size !== refs.length) fail()
  list(timeline.canvasEvents, { max: MAX_CANVAS_EVENTS }, validateEvent, fail)
  return value as AssistantDiagnosticsTimeline
}

/**
 * Makes new lists on each call, so a timeline that grows does not change another empty one.
 * 'unavailable' is marked as truncated because its emptiness does not mean that nothing happened.
 * Sequences begin at 1.
 */
export const emptyTimeline = (
  availability: AssistantDiagnosticsTimeline['availability'] = 'empty',
): AssistantDiagnosticsTimeline => ({
  schemaVersion: 1,
  availability,
  evidenceTruncated: availability === 'unavailable',
  droppedEventCount: 0,
  updatedAt: 0,
  nextSequence: 1,
  runs: [],
  canvasEvents: [],
})
