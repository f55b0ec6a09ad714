import type { MediaKind } from '#shared/canvas/types.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { StorageKind } from '#main/storage/grants/types.ts'
import type { GenerationPendingEntry } from './journal-types.ts'

// As much of the sections' records as their stores look at, and what the stores ask of the records' owners.

/** Checks what a store cannot know. Refuses by throwing or by answering false; it must answer at once. */
export type SectionGuard<Row> = (kind: string, record?: Row) => unknown

export interface ManualGenerationTarget {
  readonly kind: StorageKind
  readonly storageIdentity: string
  readonly workflowId: string
  readonly workflowFileName: string
  readonly workflowScopeKey: string
  readonly nodeId: string
  readonly nodeType: MediaKind
  readonly inputSignature: string
  readonly generationAttemptId: string
  readonly executionRequestId: string
}

export interface SubmissionState {
  /** Counts the steps from 0. */
  readonly version: number
}

export type SubmissionEvent = UnknownRecord & { readonly type: string }

export interface ManualApproval {
  readonly at: number
  readonly quoteDigest: string
}

export interface NotSubmittedProof {
  readonly reason: string
  readonly evidenceDigest: string
  readonly at: number
}

export interface ManualSubmissionRecord {
  readonly schema: string
  readonly target: ManualGenerationTarget
  readonly createdAt: number
  readonly state: SubmissionState
  /** These three only in a record of the authorised schema. */
  readonly preview?: UnknownRecord
  readonly approval?: ManualApproval | null
  readonly notSubmitted?: NotSubmittedProof
}

/** Declared as methods, so that the owner may work with its own, richer records. */
export interface ManualRecordRules {
  readonly SCHEMA: string
  readonly AUTHORIZED_SCHEMA: string
  clean(record: unknown): ManualSubmissionRecord
  cleanList(list: unknown): readonly ManualSubmissionRecord[]
  cleanTarget(target: unknown): ManualGenerationTarget
  cleanApproval(approval: unknown, record: ManualSubmissionRecord): ManualApproval
  initial(prepared: unknown, accountDigest: string): SubmissionState
  advance(state: SubmissionState, event: SubmissionEvent, now: number, guard: (kind: string) => void): SubmissionState
  /** Records the entry's outcome digest as saved; throws unless the entry is this record's result. */
  complete(record: ManualSubmissionRecord, entry: GenerationPendingEntry): ManualSubmissionRecord
  isDispatchedOrInRecovery(state: SubmissionState): boolean
  /** Its result is saved, or its task has ended and there is none. */
  isResolved(state: SubmissionState): boolean
}

export interface ReferencePreparationRecord {
  readonly id: string
  readonly version: number
  readonly manifest: object
  readonly entries: readonly { readonly phase: 'captured' | 'requested' | 'acknowledged' | 'verified' }[]
}

export interface ReferenceRecordRules<Row extends ReferencePreparationRecord = ReferencePreparationRecord> {
  initial(manifest: unknown): Row
  advance(record: Row, event: SubmissionEvent): Row
  cleanList(list: unknown): readonly Row[]
  /** Whether the service has dropped one of the record's uploads by this time. */
  hasExpired(record: Row, now: number): boolean
  /** Whether one of these stored submissions is neither saved nor settled and sends the record's uploads. */
  isUsedByUnfinishedRun(record: Row, submissions: readonly unknown[]): boolean
}
