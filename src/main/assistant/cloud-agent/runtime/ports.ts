/*
 * Narrows the stores to the operations that a cloud run calls, so that the runtime depends on
 * these shapes and not on whole stores. The run's own record, the journal of its stream, and the
 * items and events of the core run each have their own port. Operations of the tool families are
 * not in the typed port: they are looked up by name at run time, while a plain read of the run is
 * reduced to its state or null.
 */
import type { ProviderStreamIdentity } from '#shared/assistant/provider/stream-binding.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { ProviderStreamV1Event } from '#shared/assistant/provider/stream-types.ts'
import type { EventSnapshot } from '../../store/provider-events.ts'
import type { CoreRunStore, RuntimeStore } from '../../store/types.ts'
import { fail } from '../schema/fields.ts'
import type { ProviderProcessRunStore } from '../store/run-store.ts'
import type { ProcessStoreOperation, ProviderProcessRunState } from '../types.ts'

// What the runtime of cloud runs asks of the stores.

/** Beside these it has the operations of each family of tool records. */
export type ProcessRunStorePort = Pick<
  ProviderProcessRunStore,
  | 'prepare'
  | 'read'
  | 'readStartDescriptor'
  | 'recordFrozenRequest'
  | 'recordInputAdmission'
  | 'recordAttempt'
  | 'bindRun'
  | 'recordProjected'
  | 'recordProjectedBatch'
  | 'recordCancelRequested'
  | 'recordTerminal'
  | 'recordToolRequest'
  | 'beginToolExecution'
  | 'recordToolReceipt'
  | 'recordToolSubmitting'
  | 'recordToolSubmitted'
  | 'recordToolSubmissionRetryable'
>

/**
 * The time is handed in by the caller, so the journal needs no clock of its own for these steps.
 */
interface Advance extends ProviderStreamIdentity {
  readonly now: number
}

/** The journal of the stream, whose events the run counts. */
export interface ProviderEventsPort {
  readonly read: (identity: ProviderStreamIdentity) => Promise<EventSnapshot>
  readonly reconcile: (input: Advance) => Promise<EventSnapshot>
  /**
   * Answers with entries and the new state together: the caller moves its cursors by the state and
   * projects from the entries.
   */
  readonly acceptBatch: (
    input: Advance & { readonly events: readonly ProviderStreamV1Event[] },
  ) => Promise<Pick<EventSnapshot, 'events' | 'state'>>
}

export interface RuntimeStorePort extends Pick<RuntimeStore, 'withProviderToolSubmissionLease'> {
  readonly runStore: Pick<
    CoreRunStore,
    'getRun' | 'startItem' | 'appendItemDelta' | 'completeItem' | 'readItems' | 'readEvents' | 'appendEvent'
  >
}

/**
 * The name is checked when it is looked up, so a store without the operation fails here with
 * INVALID and not later at the call. The function comes back detached from the store, so it has no
 * `this` when it is called plainly.
 */
export function familyOperation(store: object, name: string): ProcessStoreOperation {
  const operation = (store as Readonly<Record<string, ProcessStoreOperation | undefined>>)[name]
  return typeof operation === 'function' ? operation : fail('INVALID', `provider process store has no ${name}`)
}

/** Null unless there is a readable run. */
export async function readRunState(
  store: Pick<ProcessRunStorePort, 'read'>,
  input: { readonly scope: RunScope; readonly requestId?: string },
): Promise<ProviderProcessRunState | null> {
  // Any status but 'ok' becomes null, so a caller that must tell a missing run from an unreadable
  // one has to call `read` itself.
  const answer = await store.read(input)
  return answer.status === 'ok' ? answer.state : null
}
