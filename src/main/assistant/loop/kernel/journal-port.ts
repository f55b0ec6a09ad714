/*
 * Binds the journal of one run to a storage owner and offers it as load and append. The owner is
 * captured at creation, reads and writes run inside it, and close releases it. After close the
 * other methods throw. An append that meets a cursor conflict is repeated with the same expected
 * version and the same stored drafts.
 */
import { codedError, errorCode } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { withRetries } from '#shared/kit/waiting.ts'
import type { JournalMethods } from '../../records/harness/run-methods.ts'
import { storeDrafts } from '../../records/generation/stored-drafts.ts'
import type { HarnessJournalPort } from '../../records/journal/types.ts'
import type { RunStorageOwner } from '../../store/router-types.ts'

const MAX_ATTEMPTS = 4

/** Repeats a whole load, check and append, but only when another record of the run came in between. */
export function withRunCursor<Result>(operation: () => Promise<Result>): Promise<Result> {
  return withRetries({
    attempt: operation,
    // A conflict at count 3 is tried again at once, one at count 4 is not. Other errors are not
    // repeated, since the operation may fail for a reason that a new load cannot cure.
    pauseAfter: (outcome, count) =>
      outcome.status === 'rejected' && errorCode(outcome.reason) === 'RUN_STORE_CURSOR_CONFLICT' && count < MAX_ATTEMPTS
        ? 0
        : undefined,
  })
}

export interface OwnedJournalStore {
  readonly captureRunStorageOwner: (scope: RunScope) => RunStorageOwner
  readonly runStore: Pick<JournalMethods, 'readHarnessJournal' | 'appendHarnessEvent'>
}

export interface OwnedHarnessJournalPort extends HarnessJournalPort {
  readonly withOwner: RunStorageOwner['run']
  readonly retainOwner: () => RunStorageOwner
  readonly close: () => void
}

/** The journal of one run. Its storage stays owned until `close`; files are locked only within one read or write. */
export function createOwnedHarnessJournalPort(
  { captureRunStorageOwner, runStore }: OwnedJournalStore,
  scope: RunScope,
  clock: () => number,
): OwnedHarnessJournalPort {
  // Checked before the owner is captured, so a refusal here leaves nothing to release.
  const needs = [captureRunStorageOwner, runStore?.readHarnessJournal, runStore?.appendHarnessEvent, clock]
  if (!needs.every((need) => typeof need === 'function')) throw new Error('HARNESS_OWNED_STORE_REQUIRED')
  const owner = captureRunStorageOwner(scope)
  let isClosed = false

  // The default lets methods without a task id check for closing alone. A given id must equal the
  // run id, since the port serves just that run.
  function assertOpen(taskId = scope.runId): void {
    if (isClosed || taskId !== scope.runId) throw codedError('HARNESS_STORE_SCOPE_INVALID')
  }

  return Object.freeze<OwnedHarnessJournalPort>({
    async load(taskId) {
      assertOpen(taskId)
      return (await owner.run(() => runStore.readHarnessJournal({ scope }))).state
    },
    async append(taskId, expectedVersion, event) {
      assertOpen(taskId)
      // Drafts are stored once, outside the retry, so repeated attempts send the same content. The
      // clock is read anew for each attempt.
      const stored = storeDrafts(event)
      const append = () => runStore.appendHarnessEvent({ scope, expectedVersion, ...stored, now: clock() })
      const { state, duplicate } = await withRunCursor(() => owner.run(append))
      // The duplicate flag travels with the state, so that the caller can tell its own write from
      // one already recorded.
      return { ...state, duplicate }
    },
    withOwner(operation) {
      assertOpen()
      return owner.run(operation)
    },
    retainOwner() {
      assertOpen()
      return owner.retain()
    },
    close() {
      // A second close returns here, so the owner is released once.
      if (isClosed) return
      isClosed = true
      owner.release()
    },
  })
}
