import type { StorageKind } from '#main/storage/grants/types.ts'

// What the ledgers of a canvas root hold: how each generation of a picture went, without any id that could be read.

export const REF_KINDS = ['workflow', 'node', 'attempt', 'request', 'task', 'lease', 'outcome', 'asset', 'run'] as const
export type RefKind = (typeof REF_KINDS)[number]

/** The kind, "_" and 32 hex digits. The same identity has the same one within a root, and another in every other root. */
export type SafeDiagnosticsRef<Kind extends RefKind = RefKind> = `${Kind}_${string}`
export type RefFor = <Kind extends RefKind>(kind: Kind, identity: string) => SafeDiagnosticsRef<Kind>

export const STAGES = [
  'accepted',
  'task-bound',
  'submitted',
  'materialized',
  'staged',
  'sealed',
  'commit-ack',
  'durable-committed',
  'released',
  'recovered',
  'failed',
  'rejected',
  'runtime-applied',
  'presentation-confirmed',
  'presentation-failed',
] as const
export type LedgerStage = (typeof STAGES)[number]

/** An attempt that has reached one of them may make room for others. */
export const TERMINAL_STAGES: readonly LedgerStage[] = [
  'durable-committed',
  'recovered',
  'released',
  'failed',
  'rejected',
]

export const STATUSES = ['pending', 'succeeded', 'failed', 'rejected'] as const

export const REASON_CODES = [
  'NONE',
  'UNKNOWN',
  'OUTCOME_SEALED',
  'COMMIT_ACKNOWLEDGED',
  'DURABLE_COMMIT_COMPLETED',
  'RELEASED',
  'RECOVERY_COMPLETED',
  'ASSET_MATERIALIZATION_FAILED',
  'ASSET_STAGING_FAILED',
  'LOCAL_STORAGE_REJECTED',
  'RECOVERY_REQUIRED',
  'CLOUD_FAILED',
  'EXECUTION_IDENTITY_MISMATCH',
  'TASK_IDENTITY_MISMATCH',
  'INPUT_IDENTITY_MISMATCH',
  'ORDERED_ASSET_IDENTITY_MISMATCH',
  'RUNTIME_APPLIED',
  'RUNTIME_REJECTED',
  'PRESENTATION_CONFIRMED',
  'PRESENTATION_FAILED',
] as const

export const JOURNAL_STATES = ['none', 'prepared', 'sealed', 'released', 'finalized', 'recovery-required'] as const

export const EVENT_OPTIONAL_NUMBER_KEYS = ['elapsedMs', 'assetCount', 'orderedAssetCount', 'byteCount'] as const
export const EVENT_OPTIONAL_BOOLEAN_KEYS = [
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
] as const

export interface LedgerEventPayload
  extends
    Partial<Readonly<Record<(typeof EVENT_OPTIONAL_NUMBER_KEYS)[number], number>>>,
    Partial<Readonly<Record<(typeof EVENT_OPTIONAL_BOOLEAN_KEYS)[number], boolean>>> {
  readonly stage: LedgerStage
  readonly status: (typeof STATUSES)[number]
  readonly reasonCode: (typeof REASON_CODES)[number]
  readonly mimeFamily?: 'image'
  readonly journalState?: (typeof JOURNAL_STATES)[number]
}

export interface SafeGenerationLedgerEvent extends LedgerEventPayload {
  /** Rises over all ledgers of the root. */
  readonly sequence: number
  readonly at: string
}

/** Set by the first event that names them; they never change. */
export interface OptionalRefs {
  readonly requestRef?: SafeDiagnosticsRef<'request'>
  readonly taskRef?: SafeDiagnosticsRef<'task'>
  readonly leaseRef?: SafeDiagnosticsRef<'lease'>
  readonly outcomeRef?: SafeDiagnosticsRef<'outcome'>
}

export interface SafeGenerationLedgerAttempt extends OptionalRefs {
  readonly attemptRef: SafeDiagnosticsRef<'attempt'>
  readonly workflowRef: SafeDiagnosticsRef<'workflow'>
  readonly nodeRef: SafeDiagnosticsRef<'node'>
  readonly storageKind: StorageKind
  readonly mediaKind: 'image'
  readonly acceptedAt: string
  readonly lastEventAt: string
  readonly terminal: boolean
  readonly events: readonly SafeGenerationLedgerEvent[]
}

export interface SafeGenerationLedger {
  readonly schemaVersion: 1
  /** Something was refused for want of room. */
  readonly evidenceTruncated: boolean
  readonly droppedAttemptCount: number
  readonly droppedEventCount: number
  readonly updatedAt: string
  readonly attempts: readonly SafeGenerationLedgerAttempt[]
}

export type RecordedEvent =
  | {
      readonly recorded: boolean
      readonly status: 'recorded' | 'duplicate'
      readonly event: SafeGenerationLedgerEvent
      readonly attempt: SafeGenerationLedgerAttempt
      readonly highWatermark: number
    }
  | { readonly recorded: false; readonly status: 'dropped-capacity'; readonly highWatermark: number }

/** The ledgers of one canvas root. Everything answers at once, and a root that is gone is never made again. */
export interface SafeGenerationDiagnostics {
  readonly recordGenerationEvent: (input: unknown) => RecordedEvent
  /** 1 to 8 events of one canvas, written together or not at all. */
  readonly recordGenerationEvents: (inputs: unknown) => RecordedEvent[]
  readonly readLedger: (canvas: { readonly workflowId: string }) => SafeGenerationLedger
  readonly refFor: RefFor
  /** For many references: the key is read twice instead of once for each. */
  readonly withReferenceBatch: <Value>(project: (refFor: RefFor) => Value) => Value
  readonly getHighWatermark: () => number
  readonly getPartitionPath: (canvas: { readonly workflowId: string }) => string
  /** Device and inode of the root. */
  readonly rootIdentityKey: string
  readonly secretPath: string
}
