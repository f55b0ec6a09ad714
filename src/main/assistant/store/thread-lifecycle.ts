/*
 * Copies a thread's messages into another thread, and archives or deletes threads. A copy has two
 * halves: an export reads the source up to a chosen message and seals it with digests, and an
 * import checks the seal and appends what the target lacks. Fork and canvas copy run both halves,
 * while the visible-copy operations offer them one by one. Archiving writes one record and
 * deleting writes two, and both refuse a thread with an active run. Interrupted imports and
 * deletes can be taken up again from the stored state.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import { scopeDigest, type ThreadScope, threadScope } from '#shared/kit/runtime-scopes.ts'
import type { JournalCursor } from '#main/platform/files/journal-records.ts'
import { sameCursor } from '#main/platform/files/journal-records.ts'
import { cleanMessage, messageDigestOf } from '../records/threads/clean-message.ts'
import { isOpenSubmission, resolveSubmission } from '../records/threads/clean-submission.ts'
import { threadRulesFor, threadStoreError } from '../records/threads/fields.ts'
import type { AssistantThread, DerivedThreadState, StoredMessage, ThreadMessage } from '../records/threads/types.ts'
import type { InputReader } from './store-inputs.ts'
import { canvasScopeOf } from './thread-of-run.ts'
import type { ThreadStates } from './thread-states.ts'
import type { CoreThreadStore, ThreadCopyExport } from './types.ts'

type LifecycleOperations = Pick<
  CoreThreadStore,
  | 'forkThread'
  | 'copyThreadToCanvas'
  | 'exportVisibleThreadCopy'
  | 'importVisibleThreadCopy'
  | 'archiveThread'
  | 'deleteThread'
>

export interface LifecycleNeeds extends InputReader {
  /** Answers the thread that exists already, whatever it was created with. */
  readonly ensureThread: (scope: ThreadScope, title: string, now: number) => Promise<DerivedThreadState>
  /**
   * Answers the state after the append, from which importCopy takes the record it returns.
   */
  readonly appendMessages: (
    state: DerivedThreadState,
    expected: JournalCursor,
    messages: readonly ThreadMessage[],
  ) => Promise<DerivedThreadState>
}

/**
 * Inclusive: 20,000 messages pass and 20,001 are refused.
 */
const MAX_COPIED_MESSAGES = 20_000
/**
 * Serves both as the export's schema and as the label of its digest, so changing it makes earlier
 * exports invalid.
 */
const EXPORT_SCHEMA = 'assistant-thread-copy-export-v1'

const copy = threadRulesFor('COPY_CONFLICT')
const record = threadRulesFor('RECORD_INVALID')

const lifecycleConflict = (text: string) => threadStoreError('LIFECYCLE_CONFLICT', text)

/**
 * Seals the source, the end point and the ordered list of message ids; message contents enter
 * through their own digests. The key names are hashed too, so renaming one changes the result.
 */
function exportDigestOf(
  source: Pick<ThreadCopyExport, 'sourceOwnerDigest' | 'throughMessageId' | 'throughMessageDigest'>,
  messages: readonly StoredMessage[],
): string {
  return digest(EXPORT_SCHEMA, {
    sourceScopeDigest: source.sourceOwnerDigest,
    throughMessageId: source.throughMessageId,
    throughMessageDigest: source.throughMessageDigest,
    messages: messages.map(({ message, messageDigest }) => ({ id: message.messageId, digest: messageDigest })),
  })
}

/**
 * Workspace and project must match for both kinds. From thread 1 of canvas A, a fork may go to
 * thread 2 of A but not to thread 1, and a cross-canvas copy may go to canvas B but not to A.
 */
function assertTarget(kind: ThreadCopyExport['kind'], source: ThreadScope, target: ThreadScope): void {
  if (source.workspaceId !== target.workspaceId || source.projectId !== target.projectId) {
    copy.fail('thread copy cannot cross workspace or project')
  }
  const isSameCanvas = scopeDigest(canvasScopeOf(source)) === scopeDigest(canvasScopeOf(target))
  if (kind === 'fork' && (!isSameCanvas || source.threadId === target.threadId)) {
    copy.fail('fork requires a fresh thread in the same canvas')
  }
  if (kind === 'cross-canvas-copy' && isSameCanvas) copy.fail('cross-canvas copy requires a different canvas/workflow')
}

function copiedMessage(scope: ThreadScope, { message, messageDigest }: StoredMessage, exported: ThreadCopyExport) {
  const { messageId, role, body, attachmentRefs, createdAt, presentationArtifacts } = message
  // The message id is kept, which is how a repeated import recognizes what it has already stored.
  // The copy names its immediate source, even when that message was itself a copy.
  return cleanMessage({
    schema: message.schema,
    scope,
    messageId,
    role,
    body,
    source: 'thread-copy',
    attachmentRefs,
    createdAt,
    copiedFrom: {
      sourceScopeDigest: exported.sourceOwnerDigest,
      sourceThreadId: exported.sourceScope.threadId,
      sourceMessageId: messageId,
      sourceMessageDigest: messageDigest,
    },
    ...(presentationArtifacts && { presentationArtifacts }),
  })
}

/** What is done to a thread as a whole: copying what it shows, putting it away, removing it. */
export function createLifecycleOperations(states: ThreadStates, needs: LifecycleNeeds): LifecycleOperations {
  const { readWrite, ensureThread, appendMessages } = needs

  // Only reads. The target is checked by its scope alone, before the source is loaded.
  async function exportCopy(input: unknown, kind: ThreadCopyExport['kind']): Promise<ThreadCopyExport> {
    const keys = ['sourceScope', 'targetScope', 'throughMessageId', 'now'] as const
    const fields = readWrite(input, keys, 'COPY_CONFLICT', 'copy thread input')
    const sourceScope = threadScope(fields.sourceScope)
    const targetScope = threadScope(fields.targetScope)
    const now = copy.count(fields.now, 'copy time')
    const throughMessageId = copy.text(fields.throughMessageId, 128, 'through message id')
    assertTarget(kind, sourceScope, targetScope)
    const state = await states.load(sourceScope)
    // Compared by hand, because no append to the source follows that would take the expected
    // cursor.
    if (!state || !sameCursor(state.record.cursor, fields.expected)) {
      throw threadStoreError('CURSOR_CONFLICT', 'source thread cursor is stale')
    }
    const all = state.messages.slice()
    const through = all.findIndex(({ message }) => message.messageId === throughMessageId)
    if (through === -1) return copy.fail('through message is not visible in source thread')
    // The chosen message is included: index 2 gives three messages. As the index was found, the
    // list has at least one entry.
    const messages = Object.freeze(all.slice(0, through + 1))
    if (messages.length > MAX_COPIED_MESSAGES) copy.fail('visible thread copy is empty or unbounded')
    const source = {
      sourceOwnerDigest: scopeDigest(sourceScope),
      throughMessageId,
      throughMessageDigest: all[through]!.messageDigest,
    }
    // Messages are passed on with their stored digests, which the import calculates again.
    return Object.freeze({
      schema: EXPORT_SCHEMA,
      kind,
      sourceScope,
      targetScope,
      ...source,
      title: state.record.title,
      sourceExportDigest: exportDigestOf(source, messages),
      messages,
      now,
    })
  }

  // An export can also arrive directly through importVisibleThreadCopy, so nothing from exportCopy
  // is taken for granted here.
  function assertExport(exported: ThreadCopyExport): void {
    const areProven = exported.messages.every(
      ({ message, messageDigest }) => messageDigestOf(message) === messageDigest,
    )
    // The length is tested apart, because every() is true for an empty list.
    const isWhole = exported.schema === EXPORT_SCHEMA && exported.messages.length > 0 && areProven
    if (!isWhole || exported.sourceExportDigest !== exportDigestOf(exported, exported.messages)) {
      copy.fail('thread copy export is invalid')
    }
  }

  /** Appends what is still missing, so that an interrupted copy can be repeated. */
  async function importCopy(exported: ThreadCopyExport): Promise<AssistantThread> {
    assertExport(exported)
    const scope = threadScope(exported.targetScope)
    // This may answer a thread that was there before, so the checks below decide whether it can
    // take the copy.
    const target = await ensureThread(scope, exported.title, exported.now)
    // True for an empty thread and for one that holds only messages copied from this same source.
    // A single message of its own, or one from another source, makes the import fail.
    const isCopy = target.messages
      .slice()
      .every(({ message }) => message.copiedFrom?.sourceScopeDigest === exported.sourceOwnerDigest)
    if (!isCopy || target.record.state !== 'active') return copy.fail('thread copy needs a fresh thread')
    // If three of five messages were stored before an interruption, only the other two are
    // appended, in source order.
    const missing = exported.messages
      .filter(({ message }) => !target.messages.get(message.messageId))
      .map((stored) => copiedMessage(scope, stored, exported))
    // A complete copy is answered as it stands, without an empty append.
    if (missing.length === 0) return target.record
    return (await appendMessages(target, target.record.cursor, missing)).record
  }

  // The queue disposition says what happens to open submissions: 'require-empty' refuses when
  // there are some, and 'cancel-all' cancels them in the same record that puts the thread away.
  async function putAway(input: unknown, command: 'archive' | 'delete'): Promise<AssistantThread> {
    const keys = ['scope', 'queueDisposition', 'now'] as const
    const fields = readWrite(input, keys, 'RECORD_INVALID', `${command} thread input`)
    const scope = threadScope(fields.scope)
    const now = record.count(fields.now, 'lifecycle time')
    const queueDisposition = record.oneOf(fields.queueDisposition, ['require-empty', 'cancel-all'], 'queue disposition')
    const found = await states.load(scope)
    // A delete that stopped between its two records is completed by the next one.
    if (command === 'delete' && found?.record.state === 'delete-pending') {
      // The first record already dealt with the submissions, so only the closing record is
      // written. The caller's cursor must be that of the pending thread.
      return (await states.append(found, fields.expected, 'thread-deleted', { now }, now)).record
    }
    const state = await states.loadActive(scope)
    // A thread put away under a running run could no longer take that run's settlement in the
    // usual way, so the run has to end first.
    if (state.record.activeRunId) throw lifecycleConflict('active run must settle before thread lifecycle change')
    const open = [...state.submissions.values()].filter(isOpenSubmission)
    if (queueDisposition === 'require-empty' && open.length > 0) {
      throw lifecycleConflict('thread has unresolved submissions')
    }
    // Under 'require-empty' this list is empty, since open submissions were refused above.
    const canceledSubmissions = open.map((submission) => resolveSubmission(submission, 'canceled', now))
    const kind = command === 'archive' ? 'thread-archived' : 'thread-delete-pending'
    const payload = { queueDisposition, canceledSubmissions, now }
    const next = await states.append(state, fields.expected, kind, payload, now)
    if (command === 'archive') return next.record
    // The caller's cursor was used up by the first record, so the second one follows the cursor
    // which that record produced.
    return (await states.append(next, next.record.cursor, 'thread-deleted', { now }, now)).record
  }

  return {
    // The export is awaited first, so a refused source or target scope leaves the target thread
    // unwritten.
    forkThread: async (input) => importCopy(await exportCopy(input, 'fork')),
    copyThreadToCanvas: async (input) => importCopy(await exportCopy(input, 'cross-canvas-copy')),
    // A separate export is checked as a cross-canvas copy, so a target in the same canvas is
    // refused.
    exportVisibleThreadCopy: (input) => exportCopy(input, 'cross-canvas-copy'),
    importVisibleThreadCopy: importCopy,
    archiveThread: (input) => putAway(input, 'archive'),
    deleteThread: (input) => putAway(input, 'delete'),
  }
}
