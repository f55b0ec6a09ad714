import type { GenerationCommitReceipt } from '#shared/bridge/generation.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import type { Sender } from '#main/storage/grants/types.ts'
import type { LeaseRequest } from '#main/storage/grants/work/generation-leases.ts'
import type { GateOptions, GateOutcome } from '#main/platform/files/file-gate.ts'
import type { DiagnosticCode, LifecycleEvent } from '../diagnostics.ts'
import type {
  MaterializedAssetRecord,
  NormalizedGenerationOutcome,
  RecoveryLease,
  SavedCanvasRead,
} from '../../records/results/types.ts'

export type Later<Value> = Value | Promise<Value>

/** One admitted attempt of one node. Only the broker changes it. */
export interface GenerationCommitLease extends RecoveryLease {
  readonly senderId: number
  readonly executionRequestId: string
  readonly issuedAt: number
  readonly materialized: Map<string, MaterializedAssetRecord>
  taskId: string
  state: 'issued' | 'consumed' | 'revoked'
  /** Never cleared: from then on the seal may stand on disk, and the lease's files are never discarded. */
  sealPersistenceAttempted: boolean
  normalizedOutcome?: NormalizedGenerationOutcome
  outcomeDigest: string
  commitToken: string
  generationPresentationToken?: string
  retryAttempt: number
  retryTimer?: unknown
  receipt?: GenerationCommitReceipt
  terminalAt?: number
  releasing: boolean
  /** Of a restored lease: the id under which the journal holds the result. */
  pendingCommitLeaseId?: string
  runningCommit?: Promise<GenerationCommitReceipt>
  runningRelease?: Promise<Revoked>
}

type Lease = GenerationCommitLease

export interface Revoked {
  readonly revoked: true
}

export interface SealTokens {
  readonly commitToken: string
  readonly generationPresentationToken?: string
}

/** Compared with the lease by `authorityMatches`. */
export interface GenerationLeaseAuthority {
  readonly current: boolean
  /** "active" while a live page shows the canvas, "detached" when none does. */
  readonly state: string
}

export interface CommitState {
  readonly authority?: GenerationLeaseAuthority
  readonly latest?: SavedCanvasRead
}

export interface SaveRequest {
  readonly expectedPrimaryDigest: string
  readonly outcomeDigest: string
}

export interface SaveAnswer {
  readonly acquired?: boolean
  readonly ok?: boolean
  readonly status?: string
}

export interface BrokerHooks {
  readonly getSenderId: (sender: Sender) => number | undefined
  readonly resolveLeaseContext: (request: LeaseRequest) => unknown
  readonly isLeaseCurrent: (lease: Lease) => Later<GenerationLeaseAuthority>
  readonly runExclusiveProjectFileOperation: <Value>(
    lease: Lease,
    operation: () => Promise<Value>,
    options?: GateOptions,
  ) => Promise<GateOutcome<Value>>
  /** Runs a write once no hidden page holds the canvas. It waits, and takes no gate. */
  readonly withoutHiddenPage: <Value>(
    lease: Lease,
    write: () => Promise<Value>,
    whenBusy: () => Value,
  ) => Promise<Value>
  readonly strictReadProject: (lease: Lease) => Later<SavedCanvasRead>
  readonly strictReadPersonal: (lease: Lease) => Later<SavedCanvasRead>
  readonly durableSaveProject: (lease: Lease, payload: WorkflowPayload, request: SaveRequest) => Later<SaveAnswer>
  readonly savePersonalCanvas: (lease: Lease, payload: WorkflowPayload, request: SaveRequest) => Later<SaveAnswer>
  readonly persistSealedOutcome: (lease: Lease, outcome: NormalizedGenerationOutcome, digest: string) => unknown
  readonly finalizePendingAssets: (lease: Lease) => unknown
  readonly releasePendingOutcome: (lease: Lease) => unknown
  readonly discardPendingAssets: (lease: Lease) => unknown

  readonly readCommitState?: (lease: Lease) => Promise<CommitState>
  readonly yieldToInput?: () => Promise<unknown>
  readonly recordDiagnostic?: (record: DiagnosticCode) => void
  readonly generationDiagnostics?: {
    readonly recordEvent?: (lease: Lease, event: LifecycleEvent) => unknown
    readonly recordEvents?: (lease: Lease, events: readonly LifecycleEvent[]) => unknown
    readonly issuePresentation?: (sender: Sender, lease: Lease, contentSha256: string) => string | undefined
  }
  readonly createId?: () => string
  readonly now?: () => number
  readonly setTimer?: (fire: () => void, delayMs: number) => unknown
  readonly clearTimer?: (timer: unknown) => void
}

export interface BrokerLimits {
  readonly maxLeases: number
  readonly maxLeasesPerSender: number
  /** The life of a lease whose seal was never attempted. */
  readonly maxLeaseTtlMs: number
  readonly terminalTtlMs: number
  readonly retryDelaysMs: readonly number[]
  readonly durableRetryDelayMs: number
}

export type BrokerNeeds = BrokerHooks & Partial<BrokerLimits>
