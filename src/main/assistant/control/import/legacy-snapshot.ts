/*
 * Turns one migration source, made of loosely typed parts, into a frozen snapshot with a digest
 * over its content. The function at the end checks the outer fields, the schema and the canvas
 * scope, and throws coded errors there; below that level the readers drop or replace what they
 * cannot use. Threads come from the stored conversations and then from the UI sessions, both
 * through the same thread reader. Runs come from the thread kernel, each joined with its visible
 * stream. Nothing is kept between calls.
 */
import { deepFreeze, digest, frozenJsonClone, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError, errorCode, errorMessage } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { type CanvasScope, canvasScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import {
  asList,
  asRecord,
  asText,
  compareCodeUnits,
  isOneOf,
  isRecord,
  unique,
  type UnknownRecord,
} from '#shared/kit/values.ts'

// The conversations of earlier versions, in each of the forms that they ever had. A damaged entry is skipped or gets a
// fallback; nothing here refuses what a user once wrote.

export const SOURCE_SCHEMAS = [
  'assistant-conversation-v2',
  'assistant-thread-kernel-v2',
  'legacy-ui-session-v1',
] as const
const ENDED = ['succeeded', 'failed', 'canceled'] as const
const UNTITLED = '旧任务'

/**
 * The first four are lengths in UTF-16 code units, as slice counts them; the last is a number of
 * entries.
 */
const [MAX_ID, MAX_TITLE, MAX_REASON, MAX_BODY, MAX_PARTICIPANTS] = [128, 80, 256, 100_000, 16]

export interface LegacyMessage {
  readonly legacyId: string
  readonly role: 'user' | 'assistant'
  readonly body: string
  readonly createdAt: number
}

export interface LegacyThread {
  readonly sourceKind: 'conversation-v2' | 'legacy-ui-session-v1'
  readonly legacyId: string
  readonly title: string
  readonly titleSource: 'manual' | 'legacy'
  readonly participantRefs: readonly string[]
  readonly createdAt: number
  readonly updatedAt: number
  readonly messages: readonly LegacyMessage[]
}

export interface LegacyRun {
  readonly legacyId: string
  readonly legacyThreadId: string
  /**
   * Whatever text the source held, cut to length, or 'unknown'. Only the status inside terminal is
   * limited to the ENDED values.
   */
  readonly status: string
  /** Absent for a run that never ended. */
  readonly terminal?: {
    readonly status: (typeof ENDED)[number]
    readonly reasonCode: string
    readonly settledAt: number
  }
  /**
   * The terminal flag here is the stream's own and may disagree with whether the run has a
   * terminal above.
   */
  readonly visible: { readonly analysis: string; readonly answer: string; readonly terminal: boolean }
}

export interface LegacySnapshot {
  readonly sourceSchema: (typeof SOURCE_SCHEMAS)[number]
  readonly canvasScope: CanvasScope
  /**
   * Not matched against threads, so a reader must allow for an id that none of them has.
   */
  readonly activeLegacyThreadId: string
  readonly threads: readonly LegacyThread[]
  readonly runs: readonly LegacyRun[]
  readonly sourceDigest: string
}

/**
 * The fault completes the error code, so SCOPE_INVALID is thrown as
 * ASSISTANT_RUNTIME_MIGRATION_SCOPE_INVALID. Returning never lets callers put it after ?? or in a
 * ternary and keep the narrowed type.
 */
export function failImport(
  fault: 'SOURCE_INVALID' | 'SCOPE_INVALID' | 'CONFLICT',
  text: string,
  cause?: unknown,
): never {
  throw codedError(`ASSISTANT_RUNTIME_MIGRATION_${fault}`, text, cause === undefined ? undefined : { cause })
}

/** Cut to its bound, never refused. */
const textOf = (value: unknown, max: number, fallback = ''): string =>
  (typeof value === 'string' ? value.replaceAll('\0', '').slice(0, max) : '') || fallback

/**
 * Fractions, negative numbers, NaN and numeric strings all fail, and timeOf then gives the
 * fallback.
 */
const isTime = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0
const timeOf = (value: unknown, fallback: number): number => (isTime(value) ? value : fallback)

function readMessages(value: unknown): readonly LegacyMessage[] {
  // The index counts dropped entries too: if entry 0 is dropped, entry 1 without id or time
  // becomes legacy-message-1 at time 2. These small times keep undated messages in their source
  // order.
  return asList(value).flatMap((given, index): LegacyMessage[] => {
    const { id, speaker, body, createdAt } = asRecord(given)
    // 'agent' is accepted here and becomes 'assistant' below. An empty body is still text, so such
    // a message is kept.
    if (!isOneOf(speaker, ['user', 'assistant', 'agent']) || typeof body !== 'string') return []
    return [
      {
        legacyId: textOf(id, MAX_ID, `legacy-message-${index}`),
        role: speaker === 'user' ? 'user' : 'assistant',
        body: textOf(body, MAX_BODY),
        createdAt: timeOf(createdAt, index + 1),
      },
    ]
  })
}

function readThread(
  thread: UnknownRecord,
  sourceKind: LegacyThread['sourceKind'],
  fallbackId: string,
  position: number,
): LegacyThread {
  // Read first because updatedAt falls back to it. An undated thread at position 0 gets time 1 for
  // both.
  const createdAt = timeOf(thread.createdAt, position + 1)
  // Entries that are not text go before the cut to 16, so they use up no places; an empty text
  // stays and becomes 'legacy'.
  const participants = asList(thread.participantRoleIds).filter((ref) => typeof ref === 'string')
  return {
    sourceKind,
    legacyId: textOf(thread.id, MAX_ID, fallbackId.slice(0, MAX_ID)),
    title: textOf(thread.title, MAX_TITLE).trim() || UNTITLED,
    titleSource: thread.titleSource === 'manual' ? 'manual' : 'legacy',
    participantRefs: participants.slice(0, MAX_PARTICIPANTS).map((ref) => textOf(ref, MAX_ID, 'legacy')),
    createdAt,
    updatedAt: timeOf(thread.updatedAt, createdAt),
    messages: readMessages(thread.messages),
  }
}

function readConversations({ threads: given, threadOrder }: UnknownRecord): readonly LegacyThread[] {
  const threads = asRecord(given)
  // A given threadOrder also selects: a thread it does not list is left out, and an empty list
  // gives no threads. Only without a list do the map's own keys decide.
  const order = Array.isArray(threadOrder) ? threadOrder.filter((id) => typeof id === 'string') : Object.keys(threads)
  // Positions count repeats: in the order a, a, b the thread b is read at position 2, so its
  // fallback time is 3.
  return unique(order).flatMap((id) => {
    // Without the own-property check, an id such as __proto__ could find an inherited object
    // instead of no thread.
    const thread = Object.hasOwn(threads, id) ? threads[id] : undefined
    return isRecord(thread) ? [readThread(thread, 'conversation-v2', id, order.indexOf(id))] : []
  })
}

/**
 * Fallback times go on after the conversations: with three of them read, the first session has
 * position 3 and time 4, while its fallback id is still legacy-ui-0.
 */
function readUiSessions(value: unknown, before: number): readonly LegacyThread[] {
  return asList(value).flatMap((session, position) =>
    isRecord(session) ? [readThread(session, 'legacy-ui-session-v1', `legacy-ui-${position}`, before + position)] : [],
  )
}

function readTerminal({ status, terminal }: UnknownRecord): LegacyRun['terminal'] {
  // Both halves are needed: an ended status without a terminal record, or a record beside any
  // other status, counts as a run that never ended.
  if (!isOneOf(status, ENDED) || !isRecord(terminal)) return undefined
  const reasonCode = textOf(terminal.reasonCode, MAX_REASON, 'legacy-terminal')
  return { status, reasonCode, settledAt: timeOf(terminal.settledAt, 1) }
}

function readRuns({ runs: given, visibleStreams }: UnknownRecord): readonly LegacyRun[] {
  const runs = asRecord(given)
  // Sorting by code units makes the order independent of how the source held its keys, and with it
  // the digest over the snapshot.
  return Object.keys(runs)
    .sort(compareCodeUnits)
    .flatMap((key): LegacyRun[] => {
      const run = runs[key]
      if (!isRecord(run)) return []
      // The stream is found by the key in the runs map, not by run.id, which may differ or be
      // missing.
      const { analysis, answer, terminal: isStreamed } = asRecord(asRecord(visibleStreams)[key])
      // When this is undefined, the spread below adds no key at all, so the run has no terminal
      // property.
      const terminal = readTerminal(run)
      return [
        {
          legacyId: textOf(run.id, MAX_ID, key.slice(0, MAX_ID)),
          legacyThreadId: textOf(run.threadId, MAX_ID, 'missing-thread'),
          status: textOf(run.status, MAX_ID, 'unknown'),
          ...(terminal && { terminal }),
          visible: {
            analysis: textOf(analysis, MAX_BODY),
            answer: textOf(answer, MAX_BODY),
            terminal: isStreamed === true,
          },
        },
      ]
    })
}

function assertKernelScope({ scope }: UnknownRecord, canvas: CanvasScope): void {
  // A kernel without a scope is taken as belonging to the canvas. One that names a scope must name
  // this canvas.
  if (scope === undefined) return
  const own = orNull(() => canvasScope(scope)) ?? failImport('SCOPE_INVALID', 'legacy kernel scope is invalid')
  if (scopeDigest(own) !== scopeDigest(canvas)) failImport('SCOPE_INVALID', 'legacy kernel crosses Canvas scope')
}

function readSource(source: unknown) {
  const requiredKeys = [
    'sourceSchema',
    'canvasScope',
    'conversationSessions',
    'threadKernel',
    'legacyUiSessions',
  ] as const
  const code = 'ASSISTANT_RUNTIME_MIGRATION_SOURCE_INVALID'
  try {
    return snapshotExact(source, [...requiredKeys, 'providerJournal', 'projectPath'], {
      code,
      label: 'migration source',
      requiredKeys,
    })
  } catch (error) {
    // An error that already has the right code goes on unchanged; any other is wrapped, with the
    // first one as its cause.
    if (errorCode(error) === code) throw error
    return failImport('SOURCE_INVALID', errorMessage(error, 'migration source is invalid'), error)
  }
}

export function snapshotAssistantRuntimeMigrationSourceV1(source: unknown): LegacySnapshot {
  const fields = readSource(source)
  const { sourceSchema } = fields
  if (!isOneOf(sourceSchema, SOURCE_SCHEMAS)) return failImport('SOURCE_INVALID', 'source schema is unsupported')
  const canvas = canvasScope(fields.canvasScope)
  // These two bodies must be records, unlike the entries inside them, which may be damaged.
  // Reading from a frozen clone means a later change to the source cannot reach the snapshot.
  const bodyOf = (value: unknown): UnknownRecord => {
    const body = frozenJsonClone(value, 'ASSISTANT_RUNTIME_MIGRATION_SOURCE_INVALID')
    return isRecord(body) ? body : failImport('SOURCE_INVALID', 'migration source is invalid')
  }
  const conversations = bodyOf(fields.conversationSessions)
  const kernel = bodyOf(fields.threadKernel)
  assertKernelScope(kernel, canvas)
  const threads = readConversations(conversations)
  const snapshot = {
    sourceSchema,
    canvasScope: canvas,
    activeLegacyThreadId: asText(conversations.activeThreadId).slice(0, MAX_ID),
    threads: [...threads, ...readUiSessions(fields.legacyUiSessions, threads.length)],
    runs: readRuns(kernel),
  }
  // Taken over the values after cuts and fallbacks, and before sourceDigest is added. Two sources
  // that differ only in what the readers drop therefore have the same digest.
  return deepFreeze({ ...snapshot, sourceDigest: digest('assistant-runtime-migration-source-v1', snapshot) })
}
