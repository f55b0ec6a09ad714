/*
 * Loads, extends and lists the threads whose journals lie in one folder. A scope's digest is the
 * journal key, and the folded state of a journal is what callers work with. Callers load a state
 * first and pass it back to append with the cursor they expect, and the result is the state for
 * any further append. Listing goes through the whole folder and keeps the threads of one canvas.
 */
import { errorCode } from '#shared/kit/errors.ts'
import { type CanvasScope, scopeDigest, type ThreadScope, threadScope } from '#shared/kit/runtime-scopes.ts'
import { mapBounded } from '#shared/kit/waiting.ts'
import { type JournalCursor, sameCursor } from '#main/platform/files/journal-records.ts'
import { threadStoreError } from '../records/threads/fields.ts'
import { openThreadFold } from '../records/threads/thread-fold.ts'
import type { AssistantThread, DerivedThreadState } from '../records/threads/types.ts'
import { createJournalStates, type JournalStates } from './journal-states.ts'
import { canvasScopeOf } from './thread-of-run.ts'

export interface ThreadList {
  /** The most recently changed first. */
  readonly threads: readonly AssistantThread[]
  /** The code of each journal in the folder that cannot be read. No one knows whose it is. */
  readonly unreadable: readonly string[]
}

export interface ThreadStates {
  readonly journals: JournalStates<DerivedThreadState>
  readonly load: (scope: ThreadScope) => Promise<DerivedThreadState | null>
  /** A thread that still takes messages, runs and names. */
  readonly loadActive: (scope: ThreadScope, refusal?: string) => Promise<DerivedThreadState>
  readonly append: (
    state: DerivedThreadState,
    expected: JournalCursor,
    kind: string,
    payload: unknown,
    occurredAt: number,
  ) => Promise<DerivedThreadState>
  readonly list: (canvasScope: CanvasScope) => Promise<ThreadList>
}

/**
 * Bounds how many journals are loaded at once while listing a large folder.
 */
const READERS = 8

/**
 * Equal times are ordered by thread id, so the order does not depend on which journal was read
 * first. With times 200 and 100 the difference is negative and the thread at 200 comes first.
 */
const compareAge = (a: AssistantThread, b: AssistantThread) =>
  b.updatedAt - a.updatedAt || (a.scope.threadId < b.scope.threadId ? -1 : 1)

export function createThreadStates(ownedRoot: string): ThreadStates {
  const journals = createJournalStates<DerivedThreadState>({
    ownedRoot,
    store: 'thread',
    maxStates: Infinity,
    cursorOf: ({ record }) => record.cursor,
    openFold: openThreadFold,
  })

  async function load(scope: ThreadScope): Promise<DerivedThreadState | null> {
    const key = scopeDigest(threadScope(scope))
    const state = await journals.load(key)
    // The key comes from the scope asked for, while the record carries its own. If they differ,
    // the journal lies under a key that is not its own, and its content is not handed out.
    if (state && scopeDigest(state.record.scope) !== key) {
      throw threadStoreError('SCOPE_INVALID', 'scope does not match the stored owner')
    }
    return state
  }

  return Object.freeze<ThreadStates>({
    journals,
    load,
    async loadActive(scope, refusal = 'thread is not active') {
      const state = await load(scope)
      if (state?.record.state !== 'active') throw threadStoreError('LIFECYCLE_CONFLICT', refusal)
      return state
    },
    async append(state, expected, kind, payload, occurredAt) {
      // The cursor is compared with the state passed in, not with a fresh load. The caller must
      // therefore have based its decisions on this same state.
      if (!sameCursor(expected, state.record.cursor)) {
        throw threadStoreError('CURSOR_CONFLICT', 'expected thread cursor is stale')
      }
      return (await journals.append(scopeDigest(state.record.scope), state, kind, payload, occurredAt)).state
    },
    async list(canvasScope) {
      const owner = scopeDigest(canvasScope)
      const threads: AssistantThread[] = []
      const unreadable: string[] = []
      await mapBounded(await journals.keys(), READERS, async (key) => {
        try {
          // A key does not show its canvas, so each journal has to be loaded before its owner can
          // be compared. Unreadable ones are therefore reported for the folder as a whole,
          // whichever canvas was asked for.
          const record = (await journals.load(key))?.record
          if (record && scopeDigest(canvasScopeOf(record.scope)) === owner) threads.push(record)
        } catch (error) {
          // One damaged thread must not shut the others of its project.
          unreadable.push(errorCode(error) ?? 'thread-tail-invalid')
        }
      })
      // Several readers finish in no fixed order, so the threads are sorted only once all are
      // done.
      return { threads: threads.sort(compareAge), unreadable }
    },
  })
}
