/*
 * Gives the shapes of a media run's records, and has no code that runs. An intent and a binding
 * share the account, the catalogue model and the prepared request. The intent adds a plan without
 * a price, and the binding adds the quote. The events and the transport state are the general run
 * types filled with this protocol's replies.
 */
import type { ModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import type { StableMediaRunResult } from '#main/generation/runs/older/media-results.ts'
import type { MediaCatalogModel } from '#shared/models/protocols/run-v1/catalog.ts'
import type { MediaRunError } from '#shared/models/protocols/run-v1/errors.ts'
import type { MediaRunAck, MediaRunQuote, MediaRunStopAck } from '#shared/models/protocols/run-v1/replies.ts'
import type { MediaRunPrepared } from '#shared/models/protocols/run-v1/request.ts'
import type { MediaRunStatus } from '#shared/models/protocols/run-v1/status.ts'
import type { MainGenerationPlan } from '../plan.ts'
import type { RunEvent, RunTransport } from '../run-transport.ts'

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

/**
 * It carries the whole plan and the model binding, since no priced plan surrounds it yet. A
 * binding needs neither, as it lies inside its plan.
 */
export interface MediaRunIntent extends PreparedMediaRun {
  readonly schema: 'main-generation-run-intent-v1'
  /** Unquoted. */
  readonly plan: MainGenerationPlan
  readonly modelBinding: ModelBinding
}

export interface MediaIntentRow {
  readonly intent: MediaRunIntent
  /**
   * Claims are counted apart from the quote, so a claim without an answer can be told from no
   * claim. The type ends at two.
   */
  readonly quoteClaims: 0 | 1 | 2
  readonly quote: MediaRunQuote | null
}

export type MediaIntentEvent =
  | { readonly type: 'prepared'; readonly intent: MediaRunIntent }
  | { readonly type: 'quote-claimed'; readonly ordinal: number }
  | { readonly type: 'quoted'; readonly quote: MediaRunQuote }

export interface MediaReplies {
  readonly refusal: MediaRunError
  readonly ack: MediaRunAck
  readonly status: MediaRunStatus
  readonly result: StableMediaRunResult
  readonly stop: MediaRunStopAck
}

/**
 * Download claims are counted beside the shared transport state, which has no place for them.
 */
export type MediaTransportState = RunTransport<MediaReplies> & { readonly downloadClaims: number }
export type MediaRunEvent = RunEvent<MediaReplies>
