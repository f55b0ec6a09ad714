import type { PresentationReceipt } from '#shared/bridge/generation.ts'
import { type UnknownRecord, withoutAbsent } from '#shared/kit/values.ts'
import { within } from '#shared/kit/waiting.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import type { Sender } from '#main/storage/grants/types.ts'
import type { GenerationPendingEntry } from '../records/results/journal-types.ts'
import { pick } from '../records/results/plain-data.ts'
import type { RecoveryLease } from '../records/results/types.ts'

// What delivery tells the diagnostics. Nothing that they answer or throw changes the fate of a result.

const EVENT_FACTS = [
  'elapsedMs',
  'assetCount',
  'orderedAssetCount',
  'byteCount',
  'mimeFamily',
  'requestMatched',
  'attemptMatched',
  'taskMatched',
  'orderedAssetsMatched',
  'sourceIdentityMatched',
  'oldAssetRetained',
  'newAssetProjected',
  'contentChanged',
  'assetReferenceChanged',
  'casConflict',
  'journalState',
] as const

export interface LifecycleEvent extends Partial<Record<(typeof EVENT_FACTS)[number], string | number | boolean>> {
  readonly stage: string
  readonly status: 'pending' | 'succeeded' | 'rejected' | 'failed'
  readonly reasonCode: string
}

export interface EventLease extends RecoveryLease {
  readonly executionRequestId?: string
  readonly outcomeDigest?: string
  readonly pendingCommitLeaseId?: string
}

export interface DiagnosticCode {
  readonly code: string
  readonly digestPrefix: string
  readonly stage: 'commit' | 'fresh-recovery' | 'reconcile' | 'safe-event'
}

export interface ResourceReadFacts {
  readonly operation: 'resource-read'
  readonly phase: 'succeeded' | 'pending' | 'interrupted'
  readonly assetCount: number
  readonly category?: 'integrity' | 'storage'
  readonly assetIndex?: number
}

export interface PresentationDiagnostics {
  /** The token under which a page reports how it showed a picture. A picture is delivered without one too. */
  readonly issuePresentation: (sender: Sender, lease: EventLease, contentSha256: string) => string | undefined
  /** Where the picture of a token lies; nothing for a token that would be refused. */
  readonly bindingFor: (sender: Sender, token: unknown) => Pick<EventLease, 'rootPath'> | undefined
  readonly report: (sender: Sender, token: unknown, report: unknown) => PresentationReceipt
  readonly revokeSender: (sender: Sender) => void
}

export interface DeliveryDiagnostics {
  readonly recordDiagnostic?: (record: DiagnosticCode) => void
  /** Into the safe ledger of the lease's root, together. */
  readonly recordGenerationEvents?: (lease: EventLease, inputs: readonly UnknownRecord[]) => unknown
  readonly lifecycle?: (lease: EventLease, event: LifecycleEvent) => void
  readonly targetChange?: (lease: EventLease, change: 'node-deleted' | 'input-changed') => void
  readonly resourceRead?: (entry: GenerationPendingEntry, facts: ResourceReadFacts) => void
  readonly resourceReadGap?: (reason: 'journal' | 'busy' | 'storage') => void
  readonly presentation?: PresentationDiagnostics
}

export const digestPrefixOf = (digest = ''): string => digest.slice(0, 12)

export function generationEventInput(
  lease: Pick<EventLease, 'kind' | 'workflowIdentity' | 'nodeId' | 'generationAttemptId' | 'taskId' | 'commitLeaseId'> &
    Partial<EventLease>,
  event: LifecycleEvent,
): UnknownRecord {
  // A result that was read back is delivered under a new lease; its attempt is known by the first one.
  const isRestored = lease.pendingCommitLeaseId !== undefined
  return withoutAbsent({
    storageKind: lease.kind,
    workflowId: lease.workflowIdentity.workflowId,
    ...pick(lease, ['nodeId', 'generationAttemptId']),
    ...pick(event, ['stage', 'status', 'reasonCode']),
    requestId: (!isRestored && lease.executionRequestId) || undefined,
    taskId: lease.taskId || undefined,
    leaseId: (!isRestored && lease.commitLeaseId) || undefined,
    outcomeId: lease.outcomeDigest || undefined,
    ...pick(event, EVENT_FACTS),
  })
}

/** A result waits no longer than this for what is written about it. The write goes on. */
const MAX_WAIT_MS = 250

export async function recordGenerationEvents(
  diagnostics: DeliveryDiagnostics,
  lease: EventLease,
  events: readonly LifecycleEvent[],
) {
  for (const event of events) ignoringFailure(() => diagnostics.lifecycle?.(lease, event))
  async function write(): Promise<void> {
    try {
      const inputs = events.map((event) => generationEventInput(lease, event))
      await diagnostics.recordGenerationEvents?.(lease, inputs)
    } catch {
      const note = { code: 'SAFE_DIAGNOSTICS_EVENT_FAILED', digestPrefix: '', stage: 'safe-event' } as const
      ignoringFailure(() => diagnostics.recordDiagnostic?.(note))
    }
  }
  await within(MAX_WAIT_MS, write())
}
