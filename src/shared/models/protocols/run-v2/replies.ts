/*
 * Fixes the shapes of the service's answers about a run and gives the small pure functions that
 * read or reduce them. A quote comes first, a task acknowledgement extends the handle, a run
 * status extends the acknowledgement, and an execution observation wraps that status with an
 * outcome and advice. Results exist in three widths of asset: bare facts, facts with an expiry,
 * and those with a URL as well. The digest functions work on the bare facts only, so that a result
 * keeps its digest when its URLs or expiry times change.
 */
import type { ExecutionDiagnostic } from '../../execution-diagnostic.ts'
import { digest, type PROTOCOL, type RunState } from './core.ts'
import type { ReasonCode } from './error-replies.ts'
import type { ResultKind, ResultRole } from './result-rules.ts'

// What the service answers about a run, and the digests that both sides compute. Amounts of points are decimal texts.

export const RUN_ROOT = '/runtime/v2/generation-runs'
export const QUOTE_HEADER = 'X-Tessary-Generation-Quote-V2'

/**
 * The list is both a runtime value and the source of the `billingMode` type, so a mode added here
 * widens `QuoteTerms` too. `STOP_STATES` serves `stopState` in the same way.
 */
export const BILLING_MODES = Object.freeze(['fixed', 'duration', 'character', 'token'] as const)

export const STOP_STATES = Object.freeze([
  'no_task',
  'canceled_before_dispatch',
  'in_flight',
  'accepted_continues',
  'unknown',
  'already_terminal',
] as const)

interface Success {
  readonly ok: true
  readonly protocol: typeof PROTOCOL
}

export interface QuoteTerms {
  readonly id: string
  readonly expiresAt: string
  readonly quoteDigest: string
  readonly pricingRevision: string
  readonly billingMode: (typeof BILLING_MODES)[number]
  readonly currency: 'points'
  readonly quoteKind: 'exact' | 'upper_bound'
  readonly chargeMode: 'wallet' | 'exempt'
  readonly publicChargeLimitPoints: string
  /** What the create reserves. */
  readonly userChargeLimitPoints: string
  /** Both null for an upper bound. */
  readonly exactPublicSalePoints: string | null
  readonly exactUserChargePoints: string | null
  readonly maxCreateRequests: 1
  readonly maxPollRequests: number
}

export interface GenerationRunQuote extends Success {
  readonly clientRunId: string
  readonly requestDigest: string
  readonly quote: QuoteTerms
}

export interface GenerationTaskHandle {
  readonly protocol: typeof PROTOCOL
  readonly taskId: string
  readonly clientRunId: string
  readonly outputKind: ResultKind
}

export interface TaskAcknowledgement extends Success, GenerationTaskHandle {
  readonly requestDigest: string
  readonly state: RunState
  readonly createdAt: string
}

export interface StopAcknowledgement extends Success {
  readonly clientRunId: string
  readonly clientCancelId: string
  /**
   * Null leaves room for a stop that knows of no task, as with the stop state `no_task`.
   */
  readonly taskId: string | null
  /** No task will be created under this client run id any more. */
  readonly creationFenced: true
  readonly stopState: (typeof STOP_STATES)[number]
}

export interface RunRequests {
  readonly createLimit: 1
  readonly createClaims: number
  readonly createResponses: number
  readonly createUncertain: number
  readonly pollLimit: number
  readonly pollClaims: number
}

/**
 * `RunBilling` picks these members out of `QuoteTerms`, so a name added here becomes a required
 * member of every run's billing as well. The `as const` keeps the literal names that `Pick` needs.
 */
export const QUOTED_BILLING_KEYS = Object.freeze([
  'currency',
  'quoteKind',
  'chargeMode',
  'publicChargeLimitPoints',
  'userChargeLimitPoints',
] as const)

export interface RunBilling extends Pick<QuoteTerms, (typeof QUOTED_BILLING_KEYS)[number]> {
  readonly maxUserChargePoints: string
  readonly reservedPoints: string
  /**
   * Null is distinct from the text "0": the first gives no charged amount, the second gives a
   * charge of nothing.
   */
  readonly chargedPoints: string | null
  readonly releasedPoints: string
  readonly heldPoints: string
  readonly state: 'reserved' | 'review_required' | 'captured' | 'released'
}

/**
 * Since this extends the acknowledgement, a status can be used wherever a `TaskAcknowledgement` or
 * a `GenerationTaskHandle` is asked for.
 */
export interface GenerationRunStatus extends TaskAcknowledgement {
  readonly revision: number
  readonly observedAt: string
  readonly stopRequested: boolean
  readonly completedAt: string | null
  readonly requests: RunRequests
  readonly billing: RunBilling
  readonly resultReady: boolean
  readonly resultDigest: string | null
  readonly resultExpiresAt: string | null
  readonly statusExpiresAt: string
}

export type ExecutionOutcome = 'pending' | 'succeeded' | 'failed' | 'canceled' | 'unknown'

export interface ExecutionFailure {
  readonly code: ReasonCode | 'NO_OUTPUT'
  readonly stage: 'generation' | 'unknown'
  readonly subject: 'unspecified' | null
}

export interface ExecutionProof {
  readonly protocol: 'generation-execution-proof-v1'
  readonly taskId: string
  readonly clientRunId: string
  readonly requestDigest: string
  readonly statusRevision: number
  readonly outcome: ExecutionOutcome
  readonly terminalAt: string
  readonly basis: 'task-terminal' | 'reviewed-execution'
  readonly reference: string
}

export interface Execution {
  readonly outcome: ExecutionOutcome
  readonly terminalAt: string | null
  readonly failure: ExecutionFailure | null
  readonly proof: ExecutionProof | null
  readonly canStartNewAttempt: boolean
  /** Only under the newest overview protocol. */
  readonly diagnostic?: ExecutionDiagnostic | null
}

/**
 * The template type spells out exactly three names, ending in v2, v3 and v4. `allowsNewAttempt`
 * treats v2 apart from the other two.
 */
export type OverviewProtocol = `generation-overview-v${2 | 3 | 4}`

export interface ExecutionObservation {
  readonly ok: true
  readonly protocol: OverviewProtocol
  readonly status: GenerationRunStatus
  readonly execution: Execution
  readonly recovery: {
    readonly mode: 'observe-original' | 'needs-review' | 'fetch-original' | 'none'
    readonly retryAfterMs: number | null
  }
}

/**
 * Only a pending outcome gets a waiting time. A success with its result ready leads to
 * `fetch-original`, while a success without one gives `none`, just as a failed or canceled run
 * does.
 */
export function recoveryAdvice(outcome: ExecutionOutcome, resultReady: boolean): ExecutionObservation['recovery'] {
  if (outcome === 'pending') return { mode: 'observe-original', retryAfterMs: 2000 }
  if (outcome === 'unknown') return { mode: 'needs-review', retryAfterMs: null }
  return { mode: outcome === 'succeeded' && resultReady ? 'fetch-original' : 'none', retryAfterMs: null }
}

/** The older protocol knows of no new attempt after a success whose result is gone. */
export function allowsNewAttempt(protocol: OverviewProtocol, outcome: ExecutionOutcome, resultReady: boolean): boolean {
  // A success whose result is not ready allows another attempt under v3 and v4 but not under v2;
  // with the result ready, no protocol allows one. Pending and unknown fall through to the last
  // line and give false, because the first run may still deliver.
  if (outcome === 'succeeded') return protocol !== 'generation-overview-v2' && !resultReady
  return outcome === 'failed' || outcome === 'canceled'
}

export type MediaResultKind = Exclude<ResultKind, 'text'>

/** Size for pictures and clips, duration for sounds and clips, rate and channels for sounds, `hasAudio` for clips. */
export interface StableAsset {
  readonly id: string
  readonly kind: MediaResultKind
  readonly mimeType: string
  readonly sizeBytes: number
  readonly sha256: string
  readonly width?: number
  readonly height?: number
  readonly durationMs?: number
  readonly sampleRateHz?: number
  readonly channels?: number
  readonly hasAudio?: boolean
}

export interface StoredAsset extends StableAsset {
  readonly expiresAt: string
}

export interface ResultAsset extends StoredAsset {
  readonly url: string
}

/**
 * Each branch declares the other's member as undefined, so a test of `output.asset` narrows the
 * type and an output cannot carry both an asset and a text.
 */
export type ResultOutput<Asset = ResultAsset> = { readonly role: ResultRole; readonly index: number } & (
  | { readonly asset: Asset; readonly text?: undefined }
  | { readonly text: string; readonly asset?: undefined }
)

/**
 * The asset type is a parameter so that the same envelope serves results with URLs and the stored
 * form without them.
 */
export interface GenerationRunV2Result<Asset = ResultAsset> extends Success {
  readonly taskId: string
  readonly outputKind: ResultKind
  readonly state: RunState
  readonly resultDigest: string | null
  readonly outputs: readonly ResultOutput<Asset>[]
  readonly expiresAt: string
}

/** A result without its signed addresses: the only form that is ever stored. */
export type StableResult = GenerationRunV2Result<StoredAsset>

/**
 * These are the facts that belong to each kind. They enter the result digest through `assetKeys`,
 * so adding or removing one changes the digest of that kind's results.
 */
const FACT_KEYS = {
  image: ['width', 'height'],
  audio: ['durationMs', 'sampleRateHz', 'channels'],
  video: ['width', 'height', 'durationMs', 'hasAudio'],
} as const

export function assetKeys(kind: MediaResultKind): readonly (keyof StableAsset)[] {
  return ['id', 'kind', 'mimeType', 'sizeBytes', 'sha256', ...FACT_KEYS[kind]]
}

/**
 * Builds a new object from the listed keys alone, so `url`, `expiresAt` and any stray member are
 * left behind. A listed fact that the asset lacks becomes a member with the value undefined. The
 * cast is needed because `Object.fromEntries` loses the key names.
 */
export function stableAsset(asset: StableAsset): StableAsset {
  return Object.fromEntries(assetKeys(asset.kind).map((key) => [key, asset[key]])) as unknown as StableAsset
}

/**
 * The test is on the asset and not on the text, so an output with an empty text passes through
 * unchanged.
 */
export function stableOutputs(outputs: readonly ResultOutput<StableAsset>[]): ResultOutput<StableAsset>[] {
  return outputs.map((output) => (output.asset ? { ...output, asset: stableAsset(output.asset) } : output))
}

/**
 * Reduces each asset as `stableAsset` does and then puts `expiresAt` back, since the stored form
 * needs it. The spread replaces only `outputs`; the other members of the result are carried over
 * as they are.
 */
export function stableResult(result: StableResult): StableResult {
  const stored = (asset: StoredAsset) => ({ ...stableAsset(asset), expiresAt: asset.expiresAt })
  const outputs = result.outputs.map((output) => (output.asset ? { ...output, asset: stored(output.asset) } : output))
  return { ...result, outputs }
}

/**
 * Outputs are hashed in the order given, without sorting by role or index, so both sides must list
 * them alike. Task id and kind are hashed too, so equal outputs of two tasks are not mixed up.
 */
export function resultDigest(taskId: string, outputKind: ResultKind, outputs: readonly ResultOutput<StableAsset>[]) {
  return digest('result', { taskId, outputKind, outputs: stableOutputs(outputs) })
}

/**
 * The terms are hashed as given and nothing is removed here, so a caller that holds full
 * `QuoteTerms` takes out `quoteDigest` first. Including the request digest ties the quote to one
 * request.
 */
export function quoteDigest(requestDigest: string, quote: Omit<QuoteTerms, 'quoteDigest'>): string {
  return digest('quote', { requestDigest, quote })
}
