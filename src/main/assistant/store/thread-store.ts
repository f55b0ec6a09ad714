/*
 * Builds the thread store for one folder: it creates the shared journal states and input readers,
 * hands them to the operation groups and adds its own operations for threads, messages and
 * listings. Most writes follow one path: clean the input, load the thread, answer a repeated
 * request from what is stored, check state and cursor, then append. The state that an append
 * returns supplies the record given back to the caller. Agent loop methods are added last and use
 * the same load and append functions, so both sides work on the same states.
 */
import { isAbsolute, resolve } from 'node:path'
import { canonicalJson, deepFreeze } from '#shared/kit/canonical-json.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { canvasScope, scopeDigest, type ThreadScope, threadScope } from '#shared/kit/runtime-scopes.ts'
import { NEW_THREAD_TITLE } from '#shared/assistant/runtime/thread-titles.ts'
import { GENESIS_CURSOR, type JournalCursor, sameCursor } from '#main/platform/files/journal-records.ts'
import type { HarnessThreadMethods } from '../records/harness/store-methods.ts'
import { cleanMessage, messageDigestOf } from '../records/threads/clean-message.ts'
import { threadRulesFor, threadStoreError } from '../records/threads/fields.ts'
import type { AssistantThread, DerivedThreadState, ThreadMessage } from '../records/threads/types.ts'
import { createPagination } from './page-cursors.ts'
import { createInputReader } from './store-inputs.ts'
import { createCheckpointOperations } from './thread-checkpoints.ts'
import { createLifecycleOperations } from './thread-lifecycle.ts'
import { createPresentationOperations } from './thread-presentations.ts'
import { createThreadRunOperations, type ThreadRunNeeds } from './thread-runs.ts'
import { createThreadStates } from './thread-states.ts'
import { createSubmissionOperations, type SubmissionNeeds } from './thread-submissions.ts'
import type { CoreThreadStore, PresentationOperations, RunProofPort, ThreadStorePorts } from './types.ts'

export interface ThreadStoreNeeds
  extends Pick<ThreadRunNeeds, 'acceptedGoalSubmissions'>, Pick<SubmissionNeeds, 'cleanMedia'> {
  /** The folder of the assistant's memory. */
  readonly ownedRoot: string
  /**
   * Left out, it becomes an empty set of ports. Threads and messages still work, but binding a new
   * run is refused for want of proof.
   */
  readonly runStore?: Partial<RunProofPort>
}

/**
 * Keeps one batch from holding an unbounded number of messages, as all of them are cleaned and
 * compared in memory before anything is written.
 */
const MAX_BATCH = 20_000
const MAX_TITLE_CODE_POINTS = 80

const { text, count, fail } = threadRulesFor('RECORD_INVALID')
const conflict = (reason: string) => threadStoreError('CURSOR_CONFLICT', reason)

const cleanTitle = (value: unknown) => text(value, MAX_TITLE_CODE_POINTS, 'thread title').trim()

/**
 * A thread without a title gets the standard one and stays eligible, which is what
 * suggestThreadTitle requires. A thread created with a title is locked from the start, so a model
 * cannot suggest another.
 */
function newThread(scope: ThreadScope, title: string | undefined, now: number): Omit<AssistantThread, 'cursor'> {
  return deepFreeze({
    schema: 'assistant-thread-v1',
    scope,
    title: title ?? NEW_THREAD_TITLE,
    titleSource: 'automatic',
    titleSuggestion: { status: title === undefined ? 'eligible' : 'locked' },
    participantRefs: [],
    state: 'active',
    messageTail: GENESIS_CURSOR,
    runIds: [],
    queueOrder: [],
    createdAt: now,
    updatedAt: now,
  })
}

/** Cards are shown through the operation that proves their tool call. */
function assertPlainMessage({ source }: ThreadMessage): void {
  if (source === 'model-presentation') fail('model presentation messages require the dedicated artifact owner')
}

/**
 * The journals of all threads in one folder. `createHarnessMethods` adds the agent loop's own operations, which write
 * through the same ports.
 */
export function createAssistantThreadStoreV1<Methods extends object = HarnessThreadMethods>(
  needs: ThreadStoreNeeds,
  createHarnessMethods?: (ports: ThreadStorePorts) => Methods,
): CoreThreadStore & PresentationOperations & Methods {
  const { runStore = {}, acceptedGoalSubmissions, cleanMedia } = needs
  // The check also holds for callers without type checking. A relative path would depend on the
  // process's working directory, so it is refused, not resolved.
  if (typeof needs.ownedRoot !== 'string' || !isAbsolute(needs.ownedRoot)) {
    throw threadStoreError('SCOPE_INVALID', 'ownedRoot must be absolute')
  }
  const states = createThreadStates(resolve(needs.ownedRoot))
  const inputs = createInputReader('THREAD_STORE')
  const { read, readWrite } = inputs
  const pagination = createPagination('THREAD_STORE')
  const { page, readPageOffset } = pagination

  // Does not look for an existing thread. Callers load the scope first and come here only when
  // nothing was found.
  async function beginThread(scope: ThreadScope, title: string | undefined, now: number): Promise<DerivedThreadState> {
    const payload = { record: newThread(scope, title, now) }
    return (await states.journals.begin(scopeDigest(scope), 'thread-created', payload, now)).state
  }

  // Checks the cursor once for the whole list and passes all entries on together, so the messages
  // do not need a new cursor each. Each entry takes the creation time of its own message, which
  // lets imported messages keep their dates.
  function appendMessages(
    state: DerivedThreadState,
    expected: JournalCursor,
    messages: readonly ThreadMessage[],
  ): Promise<DerivedThreadState> {
    if (!sameCursor(expected, state.record.cursor)) throw conflict('expected thread cursor is stale')
    const entries = messages.map((message) => ({
      kind: 'message-appended',
      payload: { message, messageDigest: messageDigestOf(message) },
      occurredAt: message.createdAt,
    }))
    return states.journals.appendMany(scopeDigest(state.record.scope), state, entries)
  }

  const readScope = (input: unknown, label: string) => threadScope(read(input, ['scope'], 'SCOPE_INVALID', label).scope)

  /** The user's own name for a thread wins over one that the model gives it at the same moment. */
  async function rename(state: DerivedThreadState, expected: JournalCursor, title: string, now: number) {
    const payload = { title, now }
    try {
      return await states.append(state, expected, 'thread-renamed', payload, now)
    } catch (error) {
      // Only a lost race is worth a second look. Other errors go to the caller unchanged.
      if (errorCode(error) !== 'THREAD_STORE_CURSOR_CONFLICT') throw error
      const current = await states.load(state.record.scope)
      const { titleSource, titleSuggestion, state: progress, cursor } = current?.record ?? {}
      // The retry is allowed only if the thread now bears an accepted model title and is still
      // active. If another user rename won, the source is not the model and the conflict stands.
      const isOnlyNamed = titleSource === 'model' && titleSuggestion?.status === 'accepted' && progress === 'active'
      if (!current || !isOnlyNamed || !cursor) throw error
      // This second attempt uses the fresh state and cursor. It is not caught again, so another
      // conflict reaches the caller.
      return states.append(current, cursor, 'thread-renamed', payload, now)
    }
  }

  // The groups are spread into one object, so operation names must stay distinct: a later one
  // would silently replace an earlier one.
  const store: CoreThreadStore & PresentationOperations = {
    ...createThreadRunOperations(states, { ...inputs, runStore, acceptedGoalSubmissions }),
    ...createSubmissionOperations(states, { ...inputs, ...pagination, runStore, cleanMedia }),
    ...createCheckpointOperations(states, inputs, runStore),
    ...createPresentationOperations(states, inputs, runStore),
    ...createLifecycleOperations(states, {
      ...inputs,
      appendMessages,
      // Takes an existing thread whatever its title or creation time, whereas createThread treats
      // such a difference as a conflict.
      ensureThread: async (scope, title, now) => (await states.load(scope)) ?? beginThread(scope, title, now),
    }),

    async openCanvas(input) {
      const scope = canvasScope(read(input, ['canvasScope'], 'SCOPE_INVALID', 'openCanvas input').canvasScope)
      const { threads, unreadable } = await states.list(scope)
      // The list is sorted by last change, so the first active thread is the one changed most
      // recently. Without any, the key is left out of the result.
      const active = threads.find(({ state }) => state === 'active')
      // The revision is the sum of the cursors' sequence numbers: threads at 4 and 7 give 11, and
      // one more entry in either gives 12. Unreadable threads are only counted, as they have no
      // cursor to add.
      return Object.freeze({
        canvasScope: scope,
        scopeDigest: scopeDigest(scope),
        ...(active && { activeThreadId: active.scope.threadId }),
        threads: Object.freeze(threads),
        unreadableThreadCount: unreadable.length,
        projectionRevision: threads.reduce((sum, { cursor }) => sum + cursor.sequence, 0),
      })
    },

    async createThread(input) {
      // No expected cursor is asked for, because a thread that is yet to be created has none.
      const fields = read(input, ['scope', 'now'], 'RECORD_INVALID', 'createThread input', ['title'])
      const scope = threadScope(fields.scope)
      const now = count(fields.now, 'thread createdAt')
      const title = fields.title === undefined ? undefined : cleanTitle(fields.title)
      const known = await states.load(scope)
      if (!known) return (await beginThread(scope, title, now)).record
      // Repeating the creation with the same time and title returns the present record. Once the
      // thread has been renamed, the stored title differs and the same request becomes a conflict.
      if (known.record.createdAt === now && known.record.title === (title ?? NEW_THREAD_TITLE)) return known.record
      throw conflict('thread identity already exists with different creation facts')
    },

    // Can be run again after an interruption: an existing thread is kept as it is, and only the
    // messages it still lacks are added. Facts about the thread itself count only at its first
    // import.
    async importThread(input) {
      const { scope: given, messages, title, ...facts } = input
      const scope = threadScope(given)
      const createdAt = count(facts.createdAt, 'thread createdAt')
      // The order matters, because the given facts must replace the defaults of a new thread.
      // Since a title is always passed, the imported thread is locked against model titles.
      const record = {
        ...newThread(scope, cleanTitle(title), createdAt),
        titleSource: facts.titleSource,
        participantRefs: facts.participantRefs,
        updatedAt: count(facts.updatedAt, 'thread updatedAt'),
      }
      const key = scopeDigest(scope)
      const state =
        (await states.load(scope)) ??
        (await states.journals.begin(key, 'thread-created', { record: deepFreeze(record) }, createdAt)).state
      // Messages are matched by id alone, so one that is already stored stays as it is even if the
      // imported text differs. With ids 1 to 5 given and 1 to 3 stored, 4 and 5 are appended.
      const missing = messages.map(cleanMessage).filter(({ messageId }) => !state.messages.get(messageId))
      return missing.length > 0 ? (await appendMessages(state, state.record.cursor, missing)).record : state.record
    },

    async getThread(input) {
      return (await states.load(readScope(input, 'getThread input')))?.record ?? null
    },

    async verifyTail(input) {
      const scope = readScope(input, 'verify thread tail input')
      // Loading first refuses an unknown thread and checks the stored owner. The tail itself is
      // then verified by the journal.
      if (!(await states.load(scope))) throw threadStoreError('SCOPE_INVALID', 'thread does not exist')
      // The returned cursor comes from this check of the journal and not from the loaded record.
      const { cursor } = await states.journals.journal(scopeDigest(scope)).verifyTail()
      return Object.freeze({ scope, cursor, verifiedAt: Date.now() })
    },

    async listThreads(input) {
      const fields = read(input, ['canvasScope', 'limit'], 'SCOPE_INVALID', 'listThreads input', ['cursor'])
      const scope = canvasScope(fields.canvasScope)
      const owner = scopeDigest(scope)
      // Reading the page cursor and making the next one use the same list name and owner digest.
      // Both must change together, or the cursors handed out would no longer fit.
      const offset = readPageOffset(fields.cursor, 'threads', owner)
      return page((await states.list(scope)).threads, offset, fields.limit, 'threads', owner)
    },

    async appendMessage(input) {
      const fields = readWrite(input, ['message'], 'RECORD_INVALID', 'appendMessage input')
      const message = cleanMessage(fields.message)
      // Cards have to go through appendPresentationArtifact, which proves the model call.
      // Accepting one here would get round that proof.
      assertPlainMessage(message)
      const state = await states.load(message.scope)
      if (!state) throw threadStoreError('SCOPE_INVALID', 'thread does not exist')
      if (state.record.state !== 'active') throw threadStoreError('LIFECYCLE_CONFLICT', 'thread is not active')
      const known = state.messages.get(message.messageId)
      // The id is looked up before the cursor is compared in append, so a repeated message returns
      // the stored one even with an old cursor. Canonical JSON makes the comparison independent of
      // key order.
      if (known) {
        if (canonicalJson(known.message) === canonicalJson(message)) {
          return Object.freeze({ ...known, thread: state.record })
        }
        throw conflict('message id already has different content')
      }
      const stored = { message, messageDigest: messageDigestOf(message) }
      const next = await states.append(state, fields.expected, 'message-appended', stored, message.createdAt)
      return Object.freeze({ ...stored, thread: next.record })
    },

    async appendMessageBatch(input) {
      const fields = readWrite(input, ['messages'], 'RECORD_INVALID', 'appendMessageBatch input')
      const given = fields.messages
      // An empty batch is refused too, and the first message, which names the thread below,
      // therefore exists.
      if (!Array.isArray(given) || given.length < 1 || given.length > MAX_BATCH) {
        return fail('message batch is invalid or unbounded')
      }
      const messages = given.map(cleanMessage)
      messages.forEach(assertPlainMessage)
      // The first message decides which thread is loaded. The check further down then requires the
      // same scope of all the others, so one batch cannot reach into two threads.
      const state = await states.loadActive(messages[0]!.scope)
      const owner = scopeDigest(state.record.scope)
      if (!sameCursor(fields.expected, state.record.cursor)) throw conflict('expected thread cursor is stale')
      if (messages.some(({ scope }) => scopeDigest(scope) !== owner)) {
        throw threadStoreError('SCOPE_INVALID', 'scope does not match the stored owner')
      }
      const ids = new Set(messages.map(({ messageId }) => messageId))
      // Three messages with two distinct ids give a set of size 2, which is less than 3 and shows
      // a repeat within the batch. Unlike a single message, a batch with an id already stored is
      // refused even when the content is equal.
      if (ids.size < messages.length || messages.some(({ messageId }) => state.messages.get(messageId))) {
        throw conflict('message batch contains an existing identity')
      }
      const next = await appendMessages(state, fields.expected, messages)
      return Object.freeze({ count: messages.length, thread: next.record })
    },

    async verifyMessageCommit(input) {
      const keys = ['scope', 'messageId', 'messageDigest'] as const
      const fields = read(input, keys, 'SCOPE_INVALID', 'message proof', ['sourceRunId', 'body'])
      // Each mismatch gives false and not an error, be it an unknown thread, a missing message or
      // another digest.
      const stored = (await states.load(threadScope(fields.scope)))?.messages.get(String(fields.messageId))
      if (!stored || stored.messageDigest !== fields.messageDigest) return false
      const { sourceRunId, body } = stored.message
      // Run and body are compared only when the caller names them. Left out, the digest alone
      // decides.
      const isOfRun = fields.sourceRunId === undefined || fields.sourceRunId === sourceRunId
      return isOfRun && (fields.body === undefined || fields.body === body)
    },

    async readMessages(input) {
      const fields = read(input, ['scope', 'limit'], 'SCOPE_INVALID', 'readMessages input', ['before'])
      const scope = threadScope(fields.scope)
      const owner = scopeDigest(scope)
      const offset = readPageOffset(fields.before, 'messages', owner)
      const state = await states.load(scope)
      // A thread that does not exist reads as an empty page, unlike appending to it, which is an
      // error.
      const { items, ...next } = page(state?.messages ?? [], offset, fields.limit, 'messages', owner)
      // Stored entries hold a digest beside each message. Only the messages are given out,
      // together with the paging fields.
      return Object.freeze({ items: Object.freeze(items.map(({ message }) => message)), ...next })
    },

    async renameThread(input) {
      const fields = readWrite(input, ['scope', 'title', 'now'], 'RECORD_INVALID', 'renameThread input')
      const scope = threadScope(fields.scope)
      const title = cleanTitle(fields.title)
      const now = count(fields.now, 'rename time')
      const state = await states.loadActive(scope, 'thread cannot be renamed')
      // Nothing is written if the user already gave this very name, and the cursor is then not
      // compared. The same words from a model or an automatic title are still written, since they
      // were not yet the user's choice.
      if (state.record.title === title && state.record.titleSource === 'manual') return state.record
      return (await rename(state, fields.expected, title, now)).record
    },

    // Reports what needs attention and changes nothing itself.
    async recover(input) {
      const fields = read(input, ['canvasScope'], 'SCOPE_INVALID', 'thread recovery input')
      const scope = canvasScope(fields.canvasScope)
      const { threads, unreadable } = await states.list(scope)
      const recoveredThreadIds = Object.freeze(threads.map(({ scope: { threadId } }) => threadId))
      const isAtWork = threads.some(({ activeRunId }) => activeRunId !== undefined)
      // An unreadable journal takes precedence over a run that is still active, and only the first
      // code found is reported. As listing covers the whole folder, a damaged journal there is
      // enough to hold back the ready status.
      const reasonCode = unreadable[0] ?? (isAtWork ? 'active-run-reconciliation-required' : undefined)
      return Object.freeze({
        status: reasonCode === undefined ? 'ready' : 'recovery-required',
        canvasScope: scope,
        recoveredThreadIds,
        ...(reasonCode !== undefined && { reasonCode }),
      })
    },
  }

  const ports: ThreadStorePorts = {
    load: states.load,
    appendMutation: states.append,
    runStore: runStore as RunProofPort,
  }
  // The agent loop's methods come last and would replace a store operation of the same name.
  // Without a factory the spread adds nothing.
  return Object.freeze({ ...store, ...(createHarnessMethods?.(ports) as Methods) })
}
