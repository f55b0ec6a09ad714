import type { AssistantGenerationSavedExpectation } from '#shared/assistant/generation/types.ts'
import type { GenerationReview } from '#shared/assistant/formats/generation-confirmation.ts'
import type { GenerationEdit } from '#shared/assistant/formats/generation-edit.ts'
import type { NodeExecutionFailure, NodeExecutionSuccess } from '#shared/generation/requests/answers.ts'
import type { ModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import type { PreparationEvent, ReferencePreparation } from '#main/generation/records/references/reference-record.ts'
import type { ReferenceManifest } from '#main/generation/records/references/reference-manifest.ts'
import type { VoiceConsent } from '#main/generation/runs/v2/input/voice-consent.ts'
import type { TaskModeAuthorization, UserDecision } from '../confirmations/types.ts'
import type { HarnessJournalState } from '../journal/types.ts'
import type { DerivedRunState, ExecutionReference } from '../runs/types.ts'
import type { ImageEvent, ImageTransportState } from './images/run.ts'
import type { MediaIntentEvent, MediaIntentRow, MediaRunEvent, MediaTransportState } from './media/run.ts'
import type { MainGenerationPlan } from './plan.ts'
import type { AnySubmissionState, CatalogModel, GenerationV2Event, SubmissionRow } from './run-v2.ts'
import type { SpendingAmendment, SpendingPauseRow } from './spending.ts'

// The run's generation store: one operation for each `canvas_generate` call, grown only by events.

export type GenerationResult = NodeExecutionSuccess | NodeExecutionFailure

export interface MaterializedGeneration {
  readonly taskId: string
  readonly result: NodeExecutionSuccess
  readonly outcomeDigest: string
  readonly expected: AssistantGenerationSavedExpectation
}

/** Each phase is written before the step that it names, except "reserved" and "verified", which are proofs. */
export type GenerationStage =
  | { readonly phase: 'reserve-requested' | 'reserved' | 'dispatched' | 'released' }
  | { readonly phase: 'accepted'; readonly taskId: string }
  | ({ readonly phase: 'materialized' } & MaterializedGeneration)
  | { readonly phase: 'verified'; readonly taskId: string; readonly reference: ExecutionReference }
  /** The cloud was never called. */
  | { readonly phase: 'rejected'; readonly result: NodeExecutionFailure; readonly taskId?: string }
  | { readonly phase: 'failed'; readonly result: NodeExecutionFailure; readonly taskId: string }

export type GenerationPhase = GenerationStage['phase']
export const TERMINAL_PHASES = ['verified', 'failed', 'rejected', 'released'] as const satisfies GenerationPhase[]

export interface GenerationOperation {
  /** Quoted. */
  readonly plan: MainGenerationPlan
  readonly confirmation: GenerationReview
  /** A user's decision has no `source`. */
  readonly decision:
    | null
    | { readonly decision: UserDecision; readonly at: number }
    | ({ readonly decision: 'approve'; readonly at: number } & TaskModeAuthorization)
  readonly stage?: GenerationStage
  readonly materialized?: MaterializedGeneration
  readonly imageTransport?: ImageTransportState
  /** For a plan of the second protocol it is not stored here but shown from `submissions`. */
  readonly mediaTransport?: MediaTransportState | AnySubmissionState
}

export interface ReferencePreparationRow {
  /** Unquoted. */
  readonly plan: MainGenerationPlan
  readonly preparation: ReferencePreparation
}

export interface VoiceConsentRow {
  /** Unquoted. */
  readonly plan: MainGenerationPlan
  readonly modelBinding: ModelBinding
  readonly catalogModel: CatalogModel
  readonly record: VoiceConsent
}

/** A user's change of a generation that waits for confirmation. */
export type GenerationAmendment = {
  readonly callId: string
  readonly confirmationId: string
  readonly messageId: string
  readonly nodeId: string
  readonly nodeRef: string
  readonly nodeTitle: string
  readonly goalRevision: number
  readonly at: number
} & ({ readonly supplement: string } | { readonly selection: GenerationEdit })

type ByCall<Row> = Readonly<Record<string, Row>>

/** The run's `mainGenerations`. */
export interface MainGenerationState {
  readonly version: number
  /** The stored text of every event: `stored-drafts.ts`. */
  readonly events: readonly string[]
  readonly operations: ByCall<GenerationOperation>
  readonly submissions?: ByCall<SubmissionRow>
  readonly mediaIntents?: ByCall<MediaIntentRow>
  readonly referencePreparations?: ByCall<ReferencePreparationRow>
  readonly voiceConsents?: ByCall<VoiceConsentRow>
  readonly spendingPauses?: Readonly<Record<string, SpendingPauseRow>>
  readonly spendingAmendments?: readonly SpendingAmendment[]
  readonly amendments?: readonly GenerationAmendment[]
  readonly preparationHistory?: ByCall<readonly { readonly operation: GenerationOperation }[]>
}

interface CallEvent<Type extends string, Event> {
  readonly type: Type
  readonly callId: string
  readonly event: Event
}

export type GenerationEvent =
  | {
      readonly type: 'offered'
      readonly callId: string
      readonly plan: MainGenerationPlan
      readonly confirmation: GenerationReview
      readonly authorization?: TaskModeAuthorization
    }
  | {
      readonly type: 'decided'
      readonly callId: string
      readonly confirmationId: string
      readonly decision: UserDecision
      readonly source: 'user'
    }
  | { readonly type: 'stage'; readonly callId: string; readonly stage: GenerationStage }
  | CallEvent<'image', ImageEvent>
  | CallEvent<'media', MediaRunEvent>
  | CallEvent<'media-intent', MediaIntentEvent>
  | CallEvent<'generation-v2', GenerationV2Event>
  | CallEvent<
      'generation-reference',
      | { readonly type: 'captured'; readonly plan: MainGenerationPlan; readonly manifest: ReferenceManifest }
      | { readonly type: 'advanced'; readonly version: number; readonly event: PreparationEvent }
    >
  | CallEvent<
      'voice-consent',
      | ({ readonly type: 'offered' } & VoiceConsentRow)
      | {
          readonly type: 'decided'
          readonly consentId: string
          readonly decision: UserDecision
          readonly accountDigest: string
          readonly at: number
        }
    >
  | {
      readonly type: 'spending-paused'
      readonly callId: string
      readonly plan: MainGenerationPlan
      readonly pause: SpendingPauseRow['pause']
    }
  | {
      readonly type: 'spending-amended'
      readonly pauseId: string
      readonly limitPoints: string
      readonly source: 'user'
    }
  | ({
      readonly type: 'user-amended'
      readonly callId: string
      readonly confirmationId: string
      readonly messageId: string
    } & ({ readonly supplement: string } | { readonly selection: GenerationEdit }))

type Mutable<Record> = { -readonly [Key in keyof Record]: Record[Key] }
type Rows<Table> = { [Key in keyof Table]: Table[Key] extends object ? Mutable<Table[Key]> : Table[Key] }

/** The working copy: new containers and rows over shared, immutable facts. */
export type GenerationDraftState = {
  -readonly [Key in keyof MainGenerationState]: Rows<Mutable<NonNullable<MainGenerationState[Key]>>>
}

/**
 * What every reducer of a generation event gets. It changes only `state`, reads neither clock nor random source, and
 * runs twice for each event and again on every load.
 */
export interface GenerationReduction<Event = GenerationEvent> {
  readonly state: GenerationDraftState
  readonly event: Event
  readonly derived: DerivedRunState
  readonly kernel: HarnessJournalState
  /** The time in the event's frame. */
  readonly now: number
  /** Throws once the run is stopped or has ended. Called before anything new is granted, never for an observation. */
  readonly live: () => void
}

/** For rules that hold for several events. */
export type ReductionFacts = Omit<GenerationReduction, 'event'>
