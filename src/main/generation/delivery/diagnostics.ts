import type { PresentationReceipt } from '#shared/bridge/generation.ts'
import type { Release } from '#shared/kit/disposal.ts'
import { type UnknownRecord, withoutAbsent } from '#shared/kit/values.ts'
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
  /** The token under which a page reports how it showed a picture. */
  readonly issuePresentation: (sender: Sender, lease: EventLease, contentSha256: string) => string
  readonly bindingOf: (sender: Sender, token: unknown) => EventLease | undefined
  readonly report: (sender: Sender, token: unknown, report: unknown) => PresentationReceipt
  readonly revokeSender: (sender: Sender) => void
  /** Holds back the diagnostics' own writes. */
  readonly suspendTurns: () => Release
}

export interface DeliveryDiagnostics {
  readonly recordDiagnostic?: (record: DiagnosticCode) => void
  /** Into the safe ledger of the lease's root. */
  readonly recordGenerationEvent?: (lease: EventLease, input: UnknownRecord) => unknown
  readonly targetChange?: (lease: EventLease, change: 'node-deleted' | 'input-changed') => void
  readonly resourceRead?: (entry: GenerationPendingEntry, facts: ResourceReadFacts) => void
  readonly resourceReadGap?: (reason: 'journal' | 'busy' | 'storage') => void
  readonly presentation?: PresentationDiagnostics
}

export const digestPrefixOf = (digest = ''): string => digest.slice(0, 12)

function generationEventInput(lease: EventLease, event: LifecycleEvent): UnknownRecord {
  return withoutAbsent({
    storageKind: lease.kind,
    workflowId: lease.workflowIdentity.workflowId,
    ...pick(lease, ['nodeId', 'generationAttemptId']),
    ...pick(event, ['stage', 'status', 'reasonCode']),
    requestId: lease.executionRequestId || undefined,
    taskId: lease.taskId || undefined,
    leaseId: lease.commitLeaseId || undefined,
    outcomeId: lease.outcomeDigest || undefined,
    ...pick(event, EVENT_FACTS),
  })
}

export async function recordGenerationEvent(
  diagnostics: DeliveryDiagnostics,
  lease: EventLease,
  event: LifecycleEvent,
) {
  try {
    await diagnostics.recordGenerationEvent?.(lease, generationEventInput(lease, event))
  } catch {
    diagnostics.recordDiagnostic?.({ code: 'SAFE_DIAGNOSTICS_EVENT_FAILED', digestPrefix: '', stage: 'safe-event' })
  }
}
