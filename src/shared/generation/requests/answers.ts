import type { MediaAsset, MediaKind, ResultPolicy } from '#shared/canvas/types.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { ManualQuoteOffer } from '../manual/manual-quote.ts'
import type { ExecutionIdentity } from './types.ts'

// What comes back from a quote or a run.

export const RETRY_MODES = ['same-attempt', 'new-user-attempt', 'none'] as const
export const TASK_DISPOSITIONS = ['terminal', 'recoverable'] as const
export const TERMINAL_TASK_STATUSES = ['failed', 'canceled', 'expired', 'not-found'] as const

export interface ConcurrencySnapshot {
  readonly scope: 'account' | 'provider_key' | 'server'
  readonly resource: 'upstream_response_memory' | 'reference_lifecycle_memory' | 'provider_dispatch'
  readonly reason: 'operation_limit' | 'memory_limit' | 'queue_limit'
  readonly state: 'busy'
  readonly activeOperations?: number
  readonly operationLimit?: number
  readonly queuedOperations?: number
}

/** What the service says about a request that it did not admit. */
export interface AdmissionFields {
  readonly retryAfterSeconds?: number
  readonly retryAfterMs?: number
  readonly retryable?: boolean
  /** False only where it is proven that nothing was sent. */
  readonly upstreamCalled?: boolean
  readonly concurrency?: ConcurrencySnapshot
}

/** What became of the run, as the submission and the task watch mark it. */
export interface RunOutcomeFields {
  readonly retryMode?: (typeof RETRY_MODES)[number]
  readonly taskDisposition?: (typeof TASK_DISPOSITIONS)[number]
  readonly terminalTaskStatus?: (typeof TERMINAL_TASK_STATUSES)[number]
}

export interface RouteSnapshot {
  readonly routeLineId?: string
  readonly routeLineName?: string
}

export interface GeneratedAsset extends MediaAsset {
  readonly aspectRatioCorrected?: boolean
  readonly parentAssetId?: string
  /** Only between download and promotion. */
  readonly stagingFileName?: string
}

export interface NodeExecutionSuccess extends RouteSnapshot {
  readonly ok: true
  readonly output: string
  readonly assets?: readonly GeneratedAsset[]
  /** The model's title. */
  readonly model?: string
  readonly taskId?: string
  readonly completedAt?: number
  readonly executionIdentity?: ExecutionIdentity
  readonly generationCommitToken?: string
  readonly generationPresentationToken?: string
  readonly generationResultPolicy?: ResultPolicy
  readonly mode?: string
  readonly provider?: string
  readonly warnings?: readonly string[]
  readonly diagnostic?: UnknownRecord
}

export interface NodeExecutionFailure extends AdmissionFields, RunOutcomeFields {
  readonly ok: false
  readonly error: string
  readonly errorCode?: string
  /** The storage's own code, when the storage refused. */
  readonly code?: string
  readonly statusCode?: number
  /** Present once the paid task is known. */
  readonly taskId?: string
  readonly executionIdentity?: ExecutionIdentity
}

export type NodeExecutionResult = NodeExecutionSuccess | NodeExecutionFailure

export interface NodeRunProgress extends RouteSnapshot {
  readonly kind: MediaKind
  readonly nodeId: string
  readonly taskId?: string
  readonly taskType?: string
  readonly stage: 'submitting' | 'queued' | 'dispatching' | 'processing' | 'reconciling' | 'materializing'
  readonly message?: string
  /** From 0 to 1. */
  readonly progress?: number
  readonly status?: string
}

export interface NodeRunProgressEvent extends NodeRunProgress {
  readonly executionIdentity: ExecutionIdentity
}

export interface NodeQuote {
  readonly costPoints: number
  readonly quoteKind: 'exact' | 'minimum' | 'estimated' | 'upper_bound'
  readonly billingMode?: string
  readonly modelId?: string
  readonly specId?: string
  readonly unit?: 'points'
  readonly line?: { readonly id: string; readonly name: string }
}

export interface PricePreview {
  /** With `previewRevision` for an estimate from the public prices; an upper bound has `pricingRevision`. */
  readonly source?: 'catalog-session'
  readonly previewRevision?: string
  readonly pricingRevision?: string
  readonly unitLabel?: string
  readonly calculation?: string
  readonly expiresAt?: string
}

export type NodeQuoteResult =
  | {
      readonly ok: true
      readonly quote: NodeQuote
      readonly pricePreview?: PricePreview
      readonly manualGenerationOffer?: ManualQuoteOffer
    }
  | NodeExecutionFailure

export type NodeQuoteAnswer = NodeQuoteResult & { readonly requestId: string }
