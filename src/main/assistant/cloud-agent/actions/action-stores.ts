/*
 * Names the store operations that canvas actions rely on and tests at run time whether a given
 * value has them. The product check builds on the basic one, so a store can be fit for claiming
 * without being fit for results and receipts. The helpers below read a run's events page by page,
 * find the call while its run state is open, and tell whether that call can still be claimed. The
 * claim test looks at two states together: that of the execution and that of the owner.
 */
import { orNull } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import type { CoreRunStore, RunLease } from '../../store/types.ts'
import type { RuntimeEvent } from '../../records/runs/types.ts'
import { readAllPages } from '../../store/page-cursors.ts'
import type { AcceptedCallReads, ProviderEventReader } from '../records/accepted-source.ts'
import { callEntryOf } from '../records/call-entry.ts'
import type { ToolOwnerStoreV2 } from '../records/owners/owner-family.ts'
import type { PreclaimStore } from '../records/preclaims/store.ts'
import type { ToolQueryStore } from '../records/queries/query-family.ts'
import type { RetainedStore } from '../records/retained/store.ts'
import type { MutationSourceStore } from '../records/sources/source-store.ts'
import type { GenerationStageStore } from '../records/stages/stage-store.ts'
import { isOpen } from '../schema/run-records.ts'
import type { ProviderProcessRunState, ProviderProcessToolRecord, ReadAnswer } from '../types.ts'

/** The stores of one canvas, as the owners of its actions use them. */
export interface CanvasActionStore {
  /**
   * Picked narrowly, so code that works through this interface cannot come to depend on the rest
   * of the run store.
   */
  readonly runStore: Pick<
    CoreRunStore,
    | 'getRun'
    | 'readEvents'
    | 'appendEvent'
    | 'addExecutionReference'
    | 'addTerminalExecutionReference'
    | 'readItems'
    | 'startItem'
    | 'appendItemDelta'
    | 'completeItem'
  >
  readonly providerProcessRuns: AcceptedCallReads &
    ToolOwnerStoreV2 &
    PreclaimStore &
    ToolQueryStore &
    RetainedStore &
    MutationSourceStore &
    GenerationStageStore
  readonly providerEvents: ProviderEventReader
  /**
   * The leases are members of the store itself, not of runStore or providerProcessRuns, which is
   * why the checks below look for them on the outer value.
   */
  readonly withProviderCanvasClaimLease: RunLease
  readonly withProviderLocalToolExecutionLease: RunLease
  readonly withProviderToolSubmissionLease: RunLease
}

/**
 * The submission lease is left out here because the product check asks for it.
 */
const LEASES = ['withProviderCanvasClaimLease', 'withProviderLocalToolExecutionLease'] as const
const OWNER_OPERATIONS = [
  'read',
  'readStartDescriptor',
  'prepareToolOwnerV2',
  'claimToolOwnerV2',
  'readToolOwnerV2',
  'findToolOwnerV2',
  'reportToolOwnerV2',
] as const
/**
 * What is needed beyond the owner operations once results, receipts and acknowledgements are
 * recorded, both for claimed actions and for calls that ended before a claim.
 */
const PRODUCT_OPERATIONS = [
  'readToolResultV2',
  'recordToolReceiptV2',
  'recordToolAcknowledgementV2',
  'recordToolPreclaimOutcomeV2',
  'readToolPreclaimOutcomeV2',
  'recordToolPreclaimReceiptV2',
  'readToolPreclaimReceiptV2',
  'recordToolPreclaimAcknowledgementV2',
] as const

/**
 * Null and undefined give false instead of throwing, through the optional access. Methods
 * inherited from a class count as well, since the name is looked up and not listed. It proves that
 * a function is there, not what it takes or returns.
 */
const offers = (value: unknown, operations: readonly string[]): boolean =>
  operations.every((name) => typeof (value as Record<string, unknown> | null | undefined)?.[name] === 'function')

/**
 * Enough to read, prepare, claim and report an action. Event and item operations of the run store
 * are not asked for here.
 */
export function hasAssistantProviderCanvasBasicPortsV2(value: unknown): value is CanvasActionStore {
  const { providerEvents, providerProcessRuns, runStore } = asRecord(value)
  return (
    offers(value, LEASES) &&
    offers(providerEvents, ['read']) &&
    offers(runStore, ['getRun', 'addExecutionReference', 'addTerminalExecutionReference']) &&
    offers(providerProcessRuns, OWNER_OPERATIONS)
  )
}

/**
 * The basic check has to stand first: it narrows the type, and a value that fails it never gets as
 * far as the reads of value.runStore and value.providerProcessRuns.
 */
export function hasAssistantProviderCanvasProductPortsV2(value: unknown): value is CanvasActionStore {
  const items = ['readItems', 'startItem', 'appendItemDelta', 'completeItem']
  return (
    hasAssistantProviderCanvasBasicPortsV2(value) &&
    offers(value, ['withProviderToolSubmissionLease']) &&
    offers(value.runStore, ['readEvents', 'appendEvent', ...items]) &&
    offers(value.providerProcessRuns, PRODUCT_OPERATIONS)
  )
}

/** In journal order. */
export const readRunEvents = (
  runStore: Pick<CoreRunStore, 'readEvents'>,
  scope: RunScope,
  fail: (reason: string) => never,
): Promise<readonly RuntimeEvent[]> =>
  readAllPages(
    (place) => runStore.readEvents({ scope, ...place }),
    (fault) => fail(`run events: invalid ${fault}`),
  )

/** The call, as long as its model call goes on. */
export const findActiveCall = (
  answer: ReadAnswer<{ readonly state: ProviderProcessRunState }>,
  call: AcceptedToolIdentity,
): ProviderProcessToolRecord | null =>
  answer.status === 'ok' && isOpen(answer.state) ? orNull(() => callEntryOf(answer.state, call)) : null

/** Nobody has claimed it yet. */
export const isUnclaimed = ({ executionState, owner }: ProviderProcessToolRecord): boolean =>
  isOneOf(executionState, ['requested', 'executing']) && isOneOf(owner.state, ['none', 'prepared'])
