/*
 * Gives types to the JSON that client and service exchange during a task, from the capability and
 * the creation, through each turn's admission, start, events and status, to the result and the
 * closing. A turn is admitted and started with one body, and its later records refer back to it by
 * task id, turn id and digests. Apart from two constants nothing here exists at run time, so a
 * parsed value has to pass a codec before it is given one of these types. Many unions are told
 * apart by a literal field such as `role`, `kind`, `type` or `state`, which has to be tested
 * before the other fields are read.
 */
import type { MediaKind } from '#shared/canvas/types.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'

// The records of model tasks and turns, as both sides of the wire hold them. A field that only newer protocols
// have is optional here; the codec of a task's capability demands or refuses it.

export type MediaMode = 'native-image' | 'native-video' | 'native-audio' | 'video-frames'
export type ReasoningMode = 'native' | 'summary'

/**
 * Wallet records use `typeof` this constant as the type of their `funding` field, so the presence
 * of that field tells them from records of a task with its own ceiling.
 */
export const WALLET_FUNDING = 'per-turn-wallet-v1'
export const MEDIA_INPUT_PROTOCOL = 'runtime-media-input-v1'

export type TurnProtocol = 'model-turn-v1' | 'model-turn-v2'
/**
 * Kept apart from `TaskProtocol` because a capability may name only these three, while creation
 * bodies and acknowledgements may also carry the two older names.
 */
export type WalletTaskProtocol = 'model-task-v3' | 'model-task-v4' | 'model-task-v5'
export type TaskProtocol = 'model-task-v1' | 'model-task-v2' | WalletTaskProtocol

// Capability

export interface TurnLimits {
  readonly requestJsonBytes: number
  readonly messageCount: number
  readonly toolsPerTurn: number
  readonly toolCallsPerTurn: number
  readonly toolArgumentsBytes: number
  readonly toolResultTextBytes: number
  readonly resultJsonBytes: number
  readonly eventBytes: number
  readonly eventsBytesPerTurn: number
  readonly turnsPerTask: number
}

/** Lifetimes in seconds. */
export interface TurnRetention {
  readonly admissionSeconds: number
  readonly taskLifetimeSeconds: number
  readonly turnLifetimeSeconds: number
  readonly eventSeconds: number
  readonly resultSeconds: number
  readonly statusSeconds: number
}

/**
 * The `measurement` of turn protocol 1 accepts only the first two, so it cannot express an
 * estimate or a missing count.
 */
export type CapacityKind = 'exact' | 'upper_bound' | 'estimated' | 'unknown'
export type FundingObservationMode = 'terminal-snapshot-v1' | 'status-get-v1'

export interface AdmissionTerms {
  /**
   * Expands to four names, ending in v2 to v5. `TurnAdmissionV2` takes its `protocol` from here,
   * so a further version is added once.
   */
  readonly protocol: `model-turn-admission-v${2 | 3 | 4 | 5}`
  readonly capacityKinds: readonly CapacityKind[]
  readonly funding: 'contract-ceiling-v1'
  readonly billingBasis: 'logical-turn-v1'
  readonly fundingObservation: FundingObservationMode
  /**
   * A literal type, not `number`: an offer of another count does not fit, and
   * `TurnQuote.maxAttempts` has the same fixed value.
   */
  readonly maxAttemptsPerTurn: 2
  readonly maxUnknownRecoveriesPerTask: 1
}

/** What one model offers for turns. It is frozen with a task and alone decides the task's codec. */
export interface ModelTurnCapability {
  readonly protocol: TurnProtocol
  /**
   * Plain text, unlike `protocol`, so the compiler cannot narrow on it or catch a misspelt name.
   */
  readonly inputProtocol: string
  readonly revision: string
  readonly reasoning: ReasoningMode | 'none'
  readonly answerStreaming: true
  readonly toolRequests: boolean
  readonly limits: TurnLimits
  readonly retention: TurnRetention
  /** From turn protocol 2 on. */
  readonly admission?: AdmissionTerms
  /** Only wallet tasks name their protocol. */
  readonly taskProtocol?: WalletTaskProtocol
  /** Only task protocol 5. */
  readonly contextProjection?: ContextProjectionTerms
}

// Context projection

export interface ContextLimits {
  /**
   * Source and projected limits bound the conversation before and after the plan is applied.
   * Character and byte limits do not imply each other: 100 common Chinese characters are 100
   * UTF-16 units but 300 bytes in UTF-8.
   */
  readonly sourceMessages: number
  readonly sourceBytes: number
  readonly projectedMessages: number
  readonly projectedBytes: number
  readonly segments: number
  readonly excerptsPerSegment: number
  readonly excerptChars: number
  readonly excerptBytes: number
}

export interface ContextCapacity {
  readonly contextTokens: number
  readonly inputTargetTokens: number
  readonly outputReserveTokens: number
}

export interface ContextProjectionTerms {
  readonly appId: string
  readonly modelId: string
  readonly limits: ContextLimits
  readonly capacity: ContextCapacity
}

/** The service's answer to the context capability read. */
export interface ModelContextCapability extends ContextProjectionTerms {
  readonly ok: true
  /**
   * The literals below bind one context policy to one set of protocol names. An answer that names
   * another version of one of them is not of this type.
   */
  readonly protocol: 'model-context-capability-v1'
  readonly contextPolicy: 'source-excerpts-v1'
  readonly algorithm: 'source-excerpts-v1'
  readonly taskProtocol: 'model-task-v5'
  readonly inputProtocol: 'model-turn-input-v2-projection-v1'
  readonly admissionProtocol: 'model-turn-admission-v5'
  readonly projectionProtocol: 'model-context-projection-v1'
  readonly output: { readonly effectiveOutputTokens: number; readonly includesReasoning: boolean }
}

/**
 * Points at a slice of a source message and holds no text itself, so it can be resolved only
 * against the same source messages. `partIndex` is needed for user text because a user's content
 * is a list of parts, while the other three fields are single strings.
 */
export interface ContextExcerpt {
  readonly messageIndex: number
  readonly field: 'user_text' | 'content' | 'reasoning' | 'resultText'
  /** Only for "user_text". */
  readonly partIndex?: number
  /** UTF-16 units; `end` is exclusive. */
  readonly start: number
  /**
   * With `start` 10 and `end` 25 the excerpt has 15 units, the same as `text.slice(10, 25)`. An
   * emoji often takes two units, so an offset can fall inside one.
   */
  readonly end: number
}

/** Covers the source messages from `from` up to but not including `to`. */
export type ContextSegment =
  | { readonly kind: 'keep'; readonly from: number; readonly to: number }
  | {
      /**
       * With `from` 2 and `to` 5 the excerpts stand for messages 2, 3 and 4. The next segment that
       * follows without a gap starts at 5.
       */
      readonly kind: 'excerpt'
      readonly from: number
      readonly to: number
      readonly sourceDigest: string
      readonly excerpts: readonly ContextExcerpt[]
    }

export interface ContextProjection {
  readonly protocol: 'model-context-projection-v1'
  readonly algorithm: 'source-excerpts-v1'
  readonly id: string
  /**
   * Equals the turn's index in the v5 codec, which checks this on acknowledgements and statuses.
   */
  readonly revision: number
  /**
   * The digest of the previous turn's projected input, which links the plans of a task into a
   * chain. Null is for a plan that has no parent.
   */
  readonly parentDigest: string | null
  readonly sourceDigest: string
  readonly sourceMessageCount: number
  readonly expectedFundingRevision: number
  readonly protectedMessageIndexes: readonly number[]
  readonly segments: readonly ContextSegment[]
}

// Task creation and turn input

export interface CeilingBudget {
  readonly currency: 'points'
  /**
   * Points travel as text in these records. Parse them before comparing, since as strings "9"
   * sorts after "10".
   */
  readonly maxChargePoints: string
  readonly maxTurns: number
}

/**
 * Sets no ceiling in points, only a number of turns; what a turn may cost is found in its quote.
 */
export interface WalletBudget {
  readonly currency: 'points'
  readonly funding: typeof WALLET_FUNDING
  readonly maxTurns: number
}

/**
 * `currency` is the same in both members and cannot tell them apart. Test for `funding` or
 * `maxChargePoints` instead.
 */
export type TaskBudget = CeilingBudget | WalletBudget

export interface CreateTask {
  readonly protocol: TaskProtocol
  readonly appId: string
  /**
   * Chosen by the client, so it is known before any answer arrives. A creation fence names the
   * task by this id, which works even if the `taskId` was never received.
   */
  readonly clientTaskId: string
  readonly modelId: string
  readonly budget: TaskBudget
  /** Only task protocol 5. */
  readonly contextPolicy?: 'source-excerpts-v1'
}

export interface ToolDeclaration {
  readonly name: string
  readonly description: string
  /** A JSON schema. */
  readonly inputSchema: UnknownRecord
}

/** As the model wrote it: `argumentsText` is JSON that nobody has checked yet. */
export interface ModelToolCall {
  readonly id: string
  readonly name: string
  readonly argumentsText: string
}

/**
 * A media part holds only an id. The type, hash and mode of an asset are in the turn's
 * `referenceAssets`.
 */
export type UserPart =
  | { readonly type: 'text'; readonly text: string }
  | { readonly type: 'media'; readonly assetId: string }

export interface ContextMessage {
  readonly role: 'context'
  readonly content: string
}

export interface UserMessage {
  readonly role: 'user'
  readonly content: readonly UserPart[]
}

export interface AssistantMessage {
  readonly role: 'assistant'
  readonly content: string
  readonly reasoning: { readonly mode: ReasoningMode; readonly text: string } | null
  readonly toolCalls: readonly ModelToolCall[]
}

/**
 * `rejected_no_effect` says that nothing happened, while `unknown` leaves it open whether the tool
 * had an effect. Treating the second as the first could repeat an action that was already carried
 * out.
 */
export type ToolMessageOutcome = 'succeeded' | 'rejected_no_effect' | 'unknown'

export interface ToolMessage {
  readonly role: 'tool'
  readonly sourceTurnId: string | null
  readonly toolCallId: string
  readonly outcome: ToolMessageOutcome
  readonly resultText: string
  readonly mediaAssetIds: readonly string[]
  readonly receipt: { readonly id: string; readonly sha256: string } | null
}

/**
 * Narrow by `role` before reading `content`: it is a string for context and assistant, a list of
 * parts for the user, and absent on tool messages, which have `resultText`.
 */
export type TurnMessage = ContextMessage | UserMessage | AssistantMessage | ToolMessage

export interface MediaReference {
  readonly id: string
  readonly type: MediaKind
  readonly sha256: string
  readonly mode: MediaMode
}

/** The one body of both the admission and the start of a turn. */
export interface TurnInput {
  readonly protocol: string
  readonly appId: string
  readonly taskId: string
  readonly modelId: string
  readonly clientTurnId: string
  readonly turnIndex: number
  /**
   * Null when no turn came before this one.
   */
  readonly previousTurnId: string | null
  readonly input: { readonly messages: readonly TurnMessage[]; readonly tools: readonly ToolDeclaration[] }
  readonly referenceAssets: readonly MediaReference[]
  readonly inputMediaProtocol?: typeof MEDIA_INPUT_PROTOCOL
  /** Only the projected input of task protocol 5. */
  readonly contextProjection?: ContextProjection
}

// Admission

export interface AdmittedMedia {
  readonly id: string
  readonly sha256: string
  readonly mode: MediaMode
  /**
   * This id and hash belong to the representation, the pair above to the asset itself. Do not
   * compare one hash with the other.
   */
  readonly representationId: string
  readonly representationSha256: string
  readonly frameTimesMs?: readonly number[]
}

export interface TurnQuote {
  readonly currency: 'points'
  /** The most that this turn may cost. */
  readonly maxTurnChargePoints: string
  /** Absent on wallet tasks, which have `funding` instead. */
  readonly taskMaxChargePoints?: string
  readonly funding?: typeof WALLET_FUNDING
  readonly maxAttempts?: 2
  readonly coverage?: 'contract-ceiling-v1'
  readonly billingBasis?: 'logical-turn-v1'
}

export interface Capacity {
  readonly kind: CapacityKind
  readonly contextTokens: number
  readonly inputTargetTokens: number
  readonly outputReserveTokens: number
  /**
   * Null means that no count is given, which differs from zero. Reading it as 0 would make an
   * unmeasured input look small.
   */
  readonly textTokens: number | null
  readonly mediaTokens: number | null
  readonly totalInputTokens: number | null
  readonly assessment: 'within' | 'over' | 'indeterminate'
  /**
   * A separate statement from `assessment`: the type allows `within` together with false here, so
   * one must not be derived from the other.
   */
  readonly guaranteedFit: boolean
  readonly contextComplete: true
}

export interface TurnAdmissionGrant {
  readonly id: string
  /**
   * Ties the grant to one request, which matters because admission and start use the same body.
   */
  readonly requestDigest: string
  readonly capabilityRevision: string
  readonly expiresAt: string
  readonly media: readonly AdmittedMedia[]
  readonly quote: TurnQuote
  /** Only turn protocol 1. */
  readonly measurement?: {
    readonly kind: 'exact' | 'upper_bound'
    readonly textTokens: number
    readonly mediaTokens: number
    readonly totalInputTokens: number
    readonly contextComplete: true
  }
}

export interface AdmissionFunding {
  readonly currency: 'points'
  readonly billingBasis: 'logical-turn-v1'
  readonly requiredTurnReservePoints: string
  // A task with a ceiling of its own:
  readonly taskAuthorizedPoints?: string
  readonly taskAvailablePoints?: string
  // A wallet task:
  readonly funding?: typeof WALLET_FUNDING
  /**
   * Has three cases: absent outside wallet tasks, null when no balance is given, and an amount as
   * text. A test for truthiness would merge the first two.
   */
  readonly walletAvailablePoints?: string | null
  readonly walletChargeExempt?: boolean
  readonly walletUnlimited?: boolean
}

export type AdmissionDecision = 'admissible' | 'capacity_rejected' | 'funding_rejected' | 'wallet_rejected'

export interface TurnAdmissionV1 {
  readonly ok: true
  readonly protocol: 'model-turn-input-v1'
  readonly fits: boolean
  readonly contextTokens: number
  readonly maxInputTokens: number
  readonly admissionTokens: number
  /**
   * Not nullable, unlike the field of the same name in `TurnAdmissionV2`; here `fits` carries the
   * verdict.
   */
  readonly turnAdmission: TurnAdmissionGrant
}

export interface TurnAdmissionV2 {
  readonly ok: true
  readonly protocol: AdmissionTerms['protocol']
  /**
   * Refusals also arrive with `ok: true`, so this field decides whether the turn may start. Read
   * it before using the grant.
   */
  readonly decision: AdmissionDecision
  readonly capacity: Capacity
  readonly funding: AdmissionFunding
  /** Null unless "admissible". */
  readonly turnAdmission: TurnAdmissionGrant | null
}

export type TurnAdmission = TurnAdmissionV1 | TurnAdmissionV2

// Funding

export type Continuation = 'allowed' | 'review_required' | 'task_closed'

/**
 * Shared by statuses and funding observations, so a reader can compare the two by
 * `fundingRevision` whichever way the state arrived.
 */
export interface FundingState {
  readonly continuation: Continuation
  readonly fundingRevision: number
  readonly fundingUpdatedAt: string
  readonly observedAt: string
}

export interface Settlement {
  readonly state: 'reserved' | 'settled' | 'released' | 'review_required'
  readonly chargedPoints: string | null
}

/** What a task status is checked against: made from the task's creation body and acknowledgement. */
export interface TaskGrant {
  readonly taskId: string
  readonly clientTaskId: string
  readonly modelId: string
  readonly maxTurns: number
  /** Exactly one of the two. */
  readonly maxChargePoints?: string
  readonly funding?: typeof WALLET_FUNDING
}

export interface FundingObservation extends FundingState {
  readonly protocol: 'model-turn-funding-observation-v1'
  readonly taskId: string
  readonly turnId: string
  readonly terminalSequence: number
  readonly completionDigest: string | null
  readonly turnRevision: number
  readonly taskExpiresAt: string
  readonly settlement: Settlement
}

// Answers of the service

export type TaskState = 'open' | 'stopping' | 'closed'
export type CloseReason = 'completed' | 'cancelled' | 'expired'
/**
 * Built from `TerminalState`, so a new end state is added once. Waiting code has to stop on all
 * four end states, not only on `completed`.
 */
export type TurnState = 'queued' | 'running' | TerminalState
export type TerminalState = 'completed' | 'failed' | 'incomplete' | 'cancelled'

export interface TaskContextMetadata {
  readonly policy: 'source-excerpts-v1'
  readonly fundingRevision: number
}

export interface TurnContextMetadata {
  readonly protocol: 'model-context-projection-v1'
  readonly id: string
  readonly revision: number
  readonly sourceDigest: string
  readonly projectionDigest: string
}

export interface TaskAck {
  readonly ok: true
  readonly protocol: TaskProtocol
  readonly taskId: string
  readonly clientTaskId: string
  readonly modelId: string
  readonly state: TaskState
  /**
   * Null when there is no reason to give. In `TaskCloseAck`, where the state is `closed`, a reason
   * is required.
   */
  readonly closeReason: CloseReason | null
  readonly expiresAt: string
  readonly contextProjection?: TaskContextMetadata
}

/**
 * Spent, reserved and unresolved points are kept apart, so an amount still held is not read as a
 * charge. A wallet task lacks the authorized and available amounts, and its remaining funds cannot
 * be worked out from this record.
 */
export interface TaskLedger {
  readonly currency: 'points'
  readonly spentPoints: string
  readonly reservedPoints: string
  readonly unresolvedPoints: string
  readonly maxTurns: number
  readonly createdTurns: number
  // A task with a ceiling of its own:
  readonly authorizedPoints?: string
  readonly availablePoints?: string
  readonly releasedPoints?: string
  // A wallet task:
  readonly funding?: typeof WALLET_FUNDING
}

/** The funding state is there from turn protocol 2 on. */
export interface TaskStatus extends TaskAck, Partial<FundingState> {
  readonly budget: TaskLedger
}

export interface TurnAck {
  readonly ok: true
  readonly protocol: TurnProtocol
  readonly taskId: string
  readonly turnId: string
  readonly clientTurnId: string
  readonly turnIndex: number
  readonly state: TurnState
  readonly contextProjection?: TurnContextMetadata
}

export interface TurnStatus extends TurnAck, Partial<FundingState> {
  /**
   * Not the plan's revision, which is in `contextProjection.revision` and equals `turnIndex`.
   */
  readonly revision: number
  /** "terminal" exactly when the state is; else the service's own word. */
  readonly phase: string
  readonly cancelRequested: boolean
  readonly terminalSequence: number | null
  readonly completionDigest: string | null
  readonly code: string | null
  readonly completedAt: string | null
  readonly usage: {
    readonly inputTokens: number | null
    readonly outputTokens: number | null
    readonly authoritative: boolean
  }
  readonly settlement: Settlement
  /**
   * Result, events and status each have their own expiry, so one may still be readable when
   * another is gone. Only the status must have one.
   */
  readonly resultExpiresAt: string | null
  readonly eventsExpiresAt: string | null
  readonly statusExpiresAt: string
}

/** What may never change once a turn has ended; settlement and usage may. */
export interface TerminalFacts {
  readonly state: TerminalState
  readonly terminalSequence: number
  readonly completionDigest: string | null
  readonly code: string | null
  readonly completedAt: string | null
  readonly resultExpiresAt: string | null
  readonly eventsExpiresAt: string | null
  readonly statusExpiresAt: string
}

export interface TurnTerminal {
  readonly state: TerminalState
  readonly finishReason: 'stop' | 'tool_calls' | 'length' | null
  readonly completionDigest: string | null
  readonly code: string | null
  /**
   * Optional because funding after a turn can come with the terminal event or from a status read,
   * the two ways that `FundingObservationMode` names.
   */
  readonly fundingObservation?: FundingObservation
}

/**
 * Binds a literal `type` to its payload, so testing `type` on a `TurnEvent` also narrows
 * `payload`.
 */
interface EventHead<Type extends string, Payload> {
  readonly version: TurnProtocol
  readonly turnId: string
  readonly sequence: number
  readonly type: Type
  readonly payload: Payload
}

/**
 * Deltas are fragments to be joined in order, for tools separately by `index` and `field`. The
 * argument pieces `{"a"` and `:1}` are valid JSON only once joined, so parsing has to wait.
 */
export type TurnEvent =
  | EventHead<'reasoning_delta', { readonly mode: ReasoningMode; readonly text: string }>
  | EventHead<'answer_delta', { readonly text: string }>
  | EventHead<
      'tool_delta',
      { readonly index: number; readonly field: 'id' | 'name' | 'arguments'; readonly text: string }
    >
  | EventHead<'turn_terminal', TurnTerminal>

export type TerminalEvent = Extract<TurnEvent, { readonly type: 'turn_terminal' }>

export interface CancelAck {
  readonly ok: true
  /**
   * Says that the request was taken, not that the turn has ended; `terminalSequence` may still be
   * null.
   */
  readonly accepted: true
  readonly taskId: string
  readonly clientCancelId: string
  readonly turnId?: string
  readonly terminalSequence: number | null
}

export interface TaskCloseAck {
  readonly ok: true
  readonly protocol: TaskProtocol
  readonly taskId: string
  readonly clientCloseId: string
  readonly state: 'closed'
  readonly closeReason: CloseReason
  readonly expiresAt: string
}

/** No task can be created under the client id any more; `taskId` names the one that was created before. */
export interface TaskCreationFenceAck {
  readonly ok: true
  readonly protocol: TaskProtocol
  readonly clientTaskId: string
  readonly clientCancelId: string
  readonly taskId: string | null
  readonly creationFenced: true
}

/**
 * Has `ok: true` just like `CompletedTurn`, so a reader has to test `state` before looking for a
 * completion.
 */
export interface ResultPending {
  readonly ok: true
  readonly protocol: TurnProtocol
  readonly taskId: string
  readonly turnId: string
  readonly state: 'queued' | 'running'
}

export interface CompletedTurn {
  readonly ok: true
  readonly protocol: TurnProtocol
  readonly taskId: string
  readonly turnId: string
  readonly state: 'completed'
  readonly terminalSequence: number
  readonly completionDigest: string
  /**
   * `length` is missing here although `TurnTerminal` allows it: an answer cut off at its length
   * does not count as a completed turn.
   */
  readonly completion: { readonly message: AssistantMessage; readonly finishReason: 'stop' | 'tool_calls' }
  readonly expiresAt: string
}

/** `id` is the model's own. */
export interface AcceptedCall {
  readonly id: string
  readonly name: string
  /**
   * An object, where `ModelToolCall` has `argumentsText`: a call gets this type only after its
   * text has been parsed.
   */
  readonly args: UnknownRecord
}

export interface AcceptedTurn {
  readonly result: CompletedTurn
  readonly toolCalls: readonly AcceptedCall[]
}

export interface ErrorEnvelope {
  readonly ok: false
  readonly code: string
  readonly retryable: boolean
  /**
   * In milliseconds, while the lifetimes in `TurnRetention` are in seconds.
   */
  readonly retryAfterMs?: number
}

export type MediaErrorAction = 'choose_model' | 'reupload' | 'refresh_preflight' | 'reduce_input' | 'none'

/** A refusal of a turn's admission: an envelope, or a media error with its advice. */
export interface ModelInputError extends ErrorEnvelope {
  readonly action?: MediaErrorAction
  readonly assetIds?: readonly string[]
}

export interface TurnMediaItem {
  readonly id: string
  readonly sha256: string
  readonly mode: MediaMode
  readonly turnId: string
  readonly turnIndex: number
  readonly source: 'initial' | 'tool'
  /**
   * The three states answer different questions: whether the asset is usable, whether it went into
   * the request, and whether it was delivered. A delivery state of `unknown` must not be read as
   * `not_sent`.
   */
  readonly assetState: 'verified' | 'prepared' | 'unavailable'
  readonly requestState: 'not_included' | 'included'
  readonly deliveryState: 'not_sent' | 'unknown' | 'explicit_asset_ack'
  readonly toolCallId?: string
  readonly sourceTurnId?: string
  readonly frameTimesMs?: readonly number[]
  readonly errorCode?: string
}

export interface TurnMediaSnapshot {
  readonly ok: true
  readonly protocol: 'model-turn-media-v1' | 'model-turn-media-v2'
  readonly taskId: string
  readonly revision: number
  readonly snapshot: true
  readonly items: readonly TurnMediaItem[]
  readonly expiresAt: string
}

// Media that a model takes

export interface ProcessMediaMode {
  readonly type: MediaKind
  readonly mode: MediaMode
  readonly mimeTypes: readonly string[]
  /**
   * Bounds one source, while `maxSourceBytesPerInput` in the capability bounds an input's sources
   * together. An input can meet the first and still break the second.
   */
  readonly maxSourceBytes: number
  /** The most sources of this type in one input. */
  readonly maxCount: number
  /** 0 or absent sets no bound. */
  readonly maxPixels?: number
  readonly maxDurationMs?: number
}

export interface ProcessMediaCapability {
  readonly protocol: typeof MEDIA_INPUT_PROTOCOL
  readonly modes: readonly ProcessMediaMode[]
  readonly limits: {
    /**
     * Limits ending in `PerRun` add up over a whole run, those ending in `PerInput` apply to each
     * input anew.
     */
    readonly maxUniqueAssetsPerRun: number
    readonly maxPinnedBytesPerRun: number
    readonly maxSourceBytesPerInput: number
    readonly maxReferencesPerInput: number
  }
  readonly lifetimes: {
    readonly admissionSeconds: number
    readonly maxRunSeconds: number
    readonly terminalReplaySeconds: number
  }
  readonly toolResultMedia: boolean
  /**
   * Spelt with hyphens here but with underscores in `TurnMediaItem.deliveryState`, so the two
   * values never compare equal as strings.
   */
  readonly readEvidence: 'explicit-asset-ack' | 'none'
}
