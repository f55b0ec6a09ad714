/*
 * Checks an unknown value against the shape of a canvas reference and rebuilds it as a frozen
 * object. The outer record is checked first, then each summary and the optional migration marker
 * go through readers of their own. Faults travel as Fail callbacks: a reader is handed a function
 * that throws the fitting message, so the first fault ends the whole read and no partial reference
 * comes back.
 */
import { exactRecord, type Fail, HEX64_PATTERN, list, matches, text } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { RUN_STATUSES, type StoredRunStatus } from './types.ts'

/** The threads of a canvas, as a task's model or the page may know them. */
export interface CanvasRuntimeReference {
  readonly schema: 'assistant-runtime-canvas-ref-v1'
  readonly storeVersion: 1
  readonly scopeDigest: string
  readonly activeThreadId?: string
  /** The active thread first. */
  readonly threadSummaries: readonly ThreadSummary[]
  /** Written by the import of old conversations only. */
  readonly migration?: { readonly version: 1; readonly sourceDigest: string; readonly completedAt: number }
}

interface ThreadSummary {
  readonly threadId: string
  readonly title: string
  readonly updatedAt: number
  readonly latestRunStatus?: StoredRunStatus
}

const MAX_SUMMARIES = 256
/**
 * Counted in code points, so a character that takes two UTF-16 units uses up one of the 80.
 */
const MAX_TITLE_CODE_POINTS = 80

/**
 * Gives back the thrower instead of throwing, so that it can be handed to a reader as its Fail.
 * Code that wants to fail on the spot has to call the result, hence the extra pair of parentheses.
 */
const refuse =
  (message: string): Fail =>
  () => {
    throw new Error(message)
  }

/**
 * The keys have to equal the reasons passed to the Fail word for word. Any other reason, or none,
 * ends in 'contains non-data fields'.
 */
const FORM_FAULTS: Readonly<Record<string, string>> = {
  'not a plain object': 'must be a plain object',
  'unexpected key': 'has unexpected keys',
  'missing key': 'lacks keys',
}

const because =
  (label: string): Fail =>
  (reason = '') =>
    refuse(`${label} ${FORM_FAULTS[reason] ?? 'contains non-data fields'}`)()

const threadId = (value: unknown): string =>
  text(value, { maxLength: 128, trimmed: true, noControls: true }, refuse('thread id is invalid'))

/**
 * Zero passes; negative, fractional and non-number values are refused with the caller's message.
 */
function wholeTime(value: unknown, message: string): number {
  return Number.isSafeInteger(value) && (value as number) >= 0 ? (value as number) : refuse(message)()
}

function readSummary(value: unknown): ThreadSummary {
  const summary = exactRecord(value, ['threadId', 'title', 'updatedAt'], because('thread summary'), ['latestRunStatus'])
  // A falsy status such as null or an empty string counts as absent and its key is left out of the
  // copy, while an unknown non-empty status is refused.
  const status = summary.latestRunStatus || undefined
  if (status !== undefined && !isOneOf(status, RUN_STATUSES)) refuse('latest run status is invalid')()
  return Object.freeze({
    threadId: threadId(summary.threadId),
    title: text(
      summary.title,
      { maxCodePoints: MAX_TITLE_CODE_POINTS, allowEmpty: true },
      refuse('thread title is invalid'),
    ),
    updatedAt: wholeTime(summary.updatedAt, 'thread updatedAt is invalid'),
    ...(status !== undefined && { latestRunStatus: status as StoredRunStatus }),
  })
}

function readMigration(value: unknown): NonNullable<CanvasRuntimeReference['migration']> {
  const message = 'migration marker is invalid'
  const { completedAt, sourceDigest, version } = exactRecord(
    value,
    ['version', 'sourceDigest', 'completedAt'],
    because('migration marker'),
  )
  if (version !== 1 || !matches(sourceDigest, HEX64_PATTERN)) return refuse(message)()
  return Object.freeze({ version, sourceDigest, completedAt: wholeTime(completedAt, message) })
}

/** Gives a frozen copy, or throws with the first thing that is wrong. */
export function readCanvasRuntimeReference(value: unknown): CanvasRuntimeReference {
  const reference = exactRecord(
    value,
    ['schema', 'storeVersion', 'scopeDigest', 'threadSummaries'],
    because('Canvas runtime reference'),
    ['activeThreadId', 'migration'],
  )
  const { activeThreadId, migration, schema, scopeDigest, storeVersion, threadSummaries } = reference
  if (schema !== 'assistant-runtime-canvas-ref-v1' || storeVersion !== 1) {
    return refuse('reference schema/version is invalid')()
  }
  if (!matches(scopeDigest, HEX64_PATTERN)) return refuse('scope digest is invalid')()
  // An empty id means that no thread is active, and the key is dropped. Null is not covered by
  // this and goes on to threadId to be judged there.
  const hasActiveThread = activeThreadId !== undefined && activeThreadId !== ''
  return Object.freeze<CanvasRuntimeReference>({
    schema,
    storeVersion,
    scopeDigest,
    ...(hasActiveThread && { activeThreadId: threadId(activeThreadId) }),
    threadSummaries: list(threadSummaries, { max: MAX_SUMMARIES }, readSummary, refuse('thread summaries are invalid')),
    ...(migration !== undefined && { migration: readMigration(migration) }),
  })
}
