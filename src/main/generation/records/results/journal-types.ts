import type { ResultPolicy } from '#shared/canvas/types.ts'
import type { MaterializedAssetRecord, RecoveryLease, SealedGenerationOutcome } from './types.ts'

export const PENDING_PHASES = ['prepared-promoting', 'sealed-recoverable', 'released-pending'] as const

export interface GenerationPendingAsset {
  readonly contentSha256: string
  readonly ordinal: number
  /** From the root, with "/" between the segments. */
  readonly promotedRelativePath: string
  readonly sizeBytes: number
  readonly stagingFileName: string
}

/** One group of generated files, from before the first of them moves until the result is on the canvas. */
export interface GenerationPendingEntry {
  readonly assets: readonly GenerationPendingAsset[]
  readonly commitLeaseId: string
  readonly createdAt: number
  readonly generationAttemptId: string
  readonly journalId: string
  readonly nodeId: string
  readonly phase: (typeof PENDING_PHASES)[number]
  readonly taskId: string
  readonly workflowFileName: string
  readonly workflowId: string
  /** Both absent for a picture. */
  readonly resultPolicy?: ResultPolicy
  readonly nodeType?: 'audio' | 'video'
  readonly recoveryEnvelope?: SealedGenerationOutcome
}

/** Sealed, or released after its seal: a paid result that is never thrown away. */
export type PaidEntry = GenerationPendingEntry & { readonly recoveryEnvelope: SealedGenerationOutcome }

export const isPaidEntry = (entry: GenerationPendingEntry): entry is PaidEntry => entry.recoveryEnvelope !== undefined

export interface RecoverySealEnvelope {
  readonly completedAt: number
  readonly lease: RecoveryLease
  readonly materializedAssets: readonly MaterializedAssetRecord[]
  readonly modelTitle: string
  readonly outcomeDigest: string
  readonly output: string
}

/** With its entries in their present form, whichever version stored them. */
export interface GenerationPendingJournal {
  readonly version: number
  readonly entries: readonly GenerationPendingEntry[]
  readonly submissions?: readonly unknown[]
  readonly referencePreparations?: readonly unknown[]
  readonly localFrames?: readonly unknown[]
}
