import type { ModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import type { StableMediaRunResult } from '#main/generation/runs/older/media-results.ts'
import type { MediaCatalogModel } from '#shared/models/protocols/run-v1/catalog.ts'
import type { MediaRunError } from '#shared/models/protocols/run-v1/errors.ts'
import type { MediaRunAck, MediaRunQuote, MediaRunStopAck } from '#shared/models/protocols/run-v1/replies.ts'
import type { MediaRunPrepared } from '#shared/models/protocols/run-v1/request.ts'
import type { MediaRunStatus } from '#shared/models/protocols/run-v1/status.ts'
import type { TransportRecovery } from '../images/run.ts'
import type { MainGenerationPlan } from '../plan.ts'

// Generations of the first generation-run protocol.

interface PreparedMediaRun {
  readonly accountDigest: string
  readonly catalogModel: MediaCatalogModel
  readonly prepared: MediaRunPrepared
}

export interface MediaRunBinding extends PreparedMediaRun {
  readonly schema: 'main-generation-run-binding-v1'
  readonly quote: MediaRunQuote
}

export interface MediaRunIntent extends PreparedMediaRun {
  readonly schema: 'main-generation-run-intent-v1'
  /** Unquoted. */
  readonly plan: MainGenerationPlan
  readonly modelBinding: ModelBinding
}

export interface MediaIntentRow {
  readonly intent: MediaRunIntent
  readonly quoteClaims: 0 | 1 | 2
  readonly quote: MediaRunQuote | null
}

export type MediaIntentEvent =
  | { readonly type: 'prepared'; readonly intent: MediaRunIntent }
  | { readonly type: 'quote-claimed'; readonly ordinal: number }
  | { readonly type: 'quoted'; readonly quote: MediaRunQuote }

export interface MediaTransportState {
  /** The create may have been sent. */
  readonly dispatched: boolean
  /** Proven: the create was never sent. */
  readonly dispatchBlocked: boolean
  readonly createRejection: MediaRunError | null
  readonly ack: MediaRunAck | null
  readonly status: MediaRunStatus | null
  readonly result: StableMediaRunResult | null
  readonly stop: { readonly clientCancelId: string; readonly ack: MediaRunStopAck | null } | null
  readonly downloadClaims: number
  readonly recovery: TransportRecovery | null
}

export type MediaRunEvent =
  | { readonly type: 'dispatch-requested' | 'dispatch-blocked' | 'download-claimed' }
  | { readonly type: 'create-rejected'; readonly rejection: MediaRunError }
  | { readonly type: 'task-ack'; readonly ack: MediaRunAck }
  | { readonly type: 'status'; readonly status: MediaRunStatus }
  | { readonly type: 'result'; readonly result: StableMediaRunResult }
  | { readonly type: 'stop-requested'; readonly clientCancelId: string }
  | { readonly type: 'stop-ack'; readonly ack: MediaRunStopAck }
  | { readonly type: 'recovery-authorized'; readonly recoveryId: string; readonly source: 'user' }
  | { readonly type: 'recovery-ended'; readonly recoveryId: string }
