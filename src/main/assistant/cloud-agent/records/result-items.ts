/*
 * Writes the answer to a tool call into the run's conversation as an item and confirms that it
 * stands there. writeResultItem looks for an item under the same id, refuses one that belongs to
 * another call, writes through ensureRunItem and reads the item back through isResultItem.
 * assertResultWanted asks separately whether the run may still take a result; writeResultItem does
 * not ask it.
 */
import type { FinishReason } from '#shared/assistant/runtime/run-terms.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import type { RunLease } from '../../store/types.ts'
import { ensureRunItem } from '../items/ensure-item.ts'
import type { ItemRunStore } from '../items/item-writer.ts'
import { findRunItem } from '../items/run-reads.ts'
import { fail, sameCanonical, type ToolResult } from '../schema/fields.ts'
import { assertOperations, dataPort, hookOf } from './plain-ports.ts'

/** What the model is told of a call. The text stands in the conversation before anything says that it is ready. */
export interface ToolOutcome {
  readonly status: ToolResult
  readonly receiptId: string
  readonly resultItemId: string
  readonly resultText: string
  readonly resultDigest: string
}

export interface ResultItemStore {
  readonly runStore: ItemRunStore
  readonly withProviderToolSubmissionLease: RunLease
}

/**
 * Any status but 'succeeded' ends as 'failed', so the finish reason does not tell a 'rejected'
 * call from a failed one.
 */
export const finishReasonOf = (status: string): FinishReason => (status === 'succeeded' ? 'tool-complete' : 'failed')

export function resultItemStoreOf(hooks: unknown): ResultItemStore {
  const store = hookOf<ResultItemStore>(hooks, 'runtimeStore', ['withProviderToolSubmissionLease'])
  // The nested run store gets its own check, for the two reads that the functions below depend on.
  assertOperations(dataPort(store.runStore, 'run store'), ['getRun', 'readItems'], 'run store')
  return store
}

interface WrittenResult {
  readonly identity: AcceptedToolIdentity
  readonly result: ToolOutcome
  readonly finishReason: FinishReason
}

/** A result item that an earlier attempt left is taken over when it says the same. */
export async function writeResultItem(
  runStore: ItemRunStore,
  now: () => number,
  { finishReason, identity, result }: WrittenResult,
): Promise<void> {
  const { providerRunId, requestId, scope } = identity
  const { resultItemId: itemId, resultText: content } = result
  const providerRef = { requestId, providerRunId }
  const known = await findRunItem(runStore, scope, itemId)
  // The id alone does not show whose item it is, so the owner is compared before anything is
  // written. An item without a provider reference counts as null and conflicts as well.
  if (known && !sameCanonical(known.providerRef ?? null, providerRef)) {
    fail('IDENTITY_CONFLICT', 'provider tool result item belongs to another call')
  }
  const facts = { scope, itemId, kind: 'result', source: 'tool-owner', content } as const
  await ensureRunItem(runStore, now, { ...facts, ...providerRef, complete: true, finishReason })
  // The readback compares more than the text: state, digest, finish reason and scope must fit too.
  if (!(await isResultItem(runStore, { finishReason, identity, result }))) {
    fail('TAIL_INVALID', 'provider tool result item failed readback')
  }
}

/** Whether the conversation holds exactly this result. */
export async function isResultItem(
  runStore: Pick<ItemRunStore, 'readItems'>,
  { finishReason, identity, result }: WrittenResult,
): Promise<boolean> {
  const { providerRunId, requestId, scope } = identity
  // A missing item fails the first comparison, so the answer is false and not an error.
  const item = await findRunItem(runStore, scope, result.resultItemId)
  return (
    item?.state === 'completed' &&
    item.kind === 'result' &&
    item.source === 'tool-owner' &&
    item.content === result.resultText &&
    item.contentDigest === result.resultDigest &&
    item.completion?.finishReason === finishReason &&
    sameCanonical(item.scope, scope) &&
    sameCanonical(item.providerRef ?? null, { requestId, providerRunId })
  )
}

/** The run is a working model task of this scope: only then is a result still wanted. */
export async function assertResultWanted(runStore: Pick<ItemRunStore, 'getRun'>, scope: AcceptedToolIdentity['scope']) {
  const run = await runStore.getRun({ scope })
  // A run that is missing, ended or asked to stop is refused with the same error as one of another
  // kind or scope.
  const isWanted = run?.kind === 'model-task' && !run.terminal && !run.stopIntent && sameCanonical(run.scope, scope)
  if (!isWanted) fail('TRANSITION_INVALID', 'the run takes no tool results')
}
