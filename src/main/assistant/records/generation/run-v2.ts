import type { ModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import type { MjActionCatalog } from '#main/generation/runs/v2/actions/action-catalog.ts'
import type { ReferencePreparation } from '#main/generation/records/references/reference-record.ts'
import type { VoiceConsent } from '#main/generation/runs/v2/input/voice-consent.ts'
import type { FrozenCatalogModel } from '#main/generation/records/run-v2/catalog-freeze.ts'
import type { PriceBoundObservation } from '#main/generation/records/run-v2/price-observation.ts'
import type { PreparedRequest } from '#main/generation/records/run-v2/request.ts'
import type { SubmissionEvent } from '#main/generation/records/run-v2/submission-events.ts'
import type { SubmissionState } from '#main/generation/records/run-v2/submission-state.ts'
import type { MjFeeBound } from '#shared/models/midjourney/action-discovery.ts'
import type { ErrorReply } from '#shared/models/protocols/run-v2/error-replies.ts'
import type { GenerationRunQuote } from '#shared/models/protocols/run-v2/replies.ts'
import type { MainGenerationPlan } from './plan.ts'

export type CatalogModel = FrozenCatalogModel | MjActionCatalog

interface PreparedParts {
  readonly accountDigest: string
  readonly catalogModel: CatalogModel
  readonly prepared: PreparedRequest
  /** Exactly for a plan with reference assets. */
  readonly referencePreparation?: ReferencePreparation
  /** Exactly for a voice clone, and approved. */
  readonly voiceConsent?: VoiceConsent
  /** 1 to 16, only on a repeated preparation. */
  readonly preparationRevision?: number
}

export interface ActionFeeBound {
  readonly schema: 'main-mj-action-fee-bound-v1'
  readonly response: { readonly bound: MjFeeBound }
  readonly discoveryRevision: string
  readonly expiresAt: string
}

/** What was prepared before any quote. */
export interface GenerationRunIntentV2 extends PreparedParts {
  readonly schema: 'main-generation-run-intent-v2'
  /** Unquoted. */
  readonly plan: MainGenerationPlan
  readonly modelBinding: ModelBinding
  /** Exactly under the policy flag `taskSpending`. */
  readonly priceBound?: PriceBoundObservation | ActionFeeBound
}

/** What the user confirms: the same request with its quote. */
export interface GenerationRunBindingV2 extends PreparedParts {
  readonly schema: 'main-generation-run-binding-v2'
  readonly quote: GenerationRunQuote
}

/** The submission state of a task with material limits: its quote can be replaced until the run is dispatched. */
export interface QuoteState extends Omit<SubmissionState, 'schema'> {
  readonly schema: 'main-generation-quote-state-v1' | 'main-generation-quote-state-v2'
  readonly quoteHistory: readonly GenerationRunQuote[]
  readonly refreshClaims: 0 | 1 | 2
  readonly refreshPending: boolean
  readonly refreshRequired: boolean
}

export type QuoteRefreshEvent =
  | { readonly type: 'quote-refresh-required' }
  | { readonly type: 'quote-refresh-claimed'; readonly ordinal: number }
  | { readonly type: 'quote-refreshed'; readonly quote: GenerationRunQuote }

export type AnySubmissionState = SubmissionState | QuoteState

export interface SubmissionRow {
  readonly intent: GenerationRunIntentV2
  readonly submission: AnySubmissionState
  /** The service refused the request; it is being fenced before the next revision. */
  readonly reprepare?: { readonly error: ErrorReply; readonly requestedAt: number }
  readonly history?: readonly (Omit<SubmissionRow, 'history'> & { readonly retiredAt: number })[]
}

export type GenerationV2Event =
  | SubmissionEvent
  | QuoteRefreshEvent
  | { readonly type: 'prepared' | 'reprepared'; readonly intent: GenerationRunIntentV2 }
  | { readonly type: 'reprepare-requested'; readonly error: ErrorReply }
