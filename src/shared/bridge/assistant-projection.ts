import type { GenerationEditorProjection } from '#shared/assistant/formats/generation-editor.ts'
import type { ActivityReference } from '#shared/assistant/presentation/activity-references.ts'
import type { MainActivity, MediaPreparation } from '#shared/assistant/presentation/main-activities.ts'
import type { PublicNote } from '#shared/assistant/presentation/public-progress.ts'
import type { PublicReply } from '#shared/assistant/presentation/public-reply.ts'
import type { UserThought } from '#shared/assistant/presentation/user-thoughts.ts'
import type {
  ItemCompletion,
  ItemKind,
  ItemSource,
  MAIN_HARNESS_PROTOCOL,
  RunKind,
  RunStatus,
} from '#shared/assistant/runtime/run-terms.ts'
import type {
  MessageRole,
  MessageSource,
  PresentationArtifact,
  SubmissionClassification,
  SubmissionState,
  ThreadState,
} from '#shared/assistant/runtime/thread-terms.ts'
import type { ThreadScope } from '#shared/kit/runtime-scopes.ts'
import type { ActionIntent, UndoAction } from '#shared/assistant/undo/types.ts'
import type { JsonObject } from '#shared/kit/canonical-json.ts'

// What a page sees of the assistant's memory: public facts and fixed sentences. A member that is absent means "keep
// what you have"; a value that does not exist is left out or null, as its type says.

export interface ThreadSummary {
  readonly threadId: string
  readonly title: string
  readonly state: ThreadState
  readonly updatedAt: number
  readonly activeRunId: string | null
}

export interface CanvasProjection {
  /** The most recently changed first; without the deleted ones. */
  readonly threads: readonly ThreadSummary[]
  readonly activeThreadId: string | null
  /** Threads whose file is damaged. The others go on working. */
  readonly unreadableThreadCount: number
  /** The data of this canvas still lies in the older central store. */
  readonly migrationRequired: boolean
  /** The agent loop of this application takes new tasks. */
  readonly routesNewTasks: boolean
}

export interface ProjectedMessage {
  readonly messageId: string
  readonly role: MessageRole
  readonly source: MessageSource
  readonly body: string
  readonly attachmentRefs: readonly string[]
  readonly createdAt: number
  /** The run that wrote the message, or that a user's message started or steered. */
  readonly runId: string | null
  /** The thread that this message began, where the user gave it one of its own. */
  readonly movedToThreadId?: string
  readonly presentationArtifacts?: readonly PresentationArtifact[]
}

export interface ProjectedSubmission {
  readonly submissionId: string
  readonly body: string
  readonly classification: SubmissionClassification
  readonly state: SubmissionState
  readonly targetRunId: string | null
  readonly createdAt: number
}

/** A change on the canvas whose outcome the page still has to read back. */
export type CanvasRecovery = JsonObject & { readonly runId: string }

export interface OpenThread extends Omit<ThreadSummary, 'threadId'> {
  readonly scope: ThreadScope
  /** In the order of their binding. */
  readonly runIds: readonly string[]
  /** The newest of the page that was asked for, oldest first. */
  readonly messages: readonly ProjectedMessage[]
  readonly hasEarlier: boolean
  /** The open ones. */
  readonly submissions: readonly ProjectedSubmission[]
  readonly queueOrder: readonly string[]
  readonly terminalCanvasRecoveries: readonly CanvasRecovery[]
  readonly providerCanvasRecoveries: readonly CanvasRecovery[]
}

interface SegmentPosition {
  readonly processSegmentId?: string
  readonly processSegmentOrdinal?: number
  readonly processEventOrdinal?: number
}

export interface ProjectedItem extends SegmentPosition {
  readonly itemId: string
  readonly kind: ItemKind
  readonly source: ItemSource
  readonly state: 'started' | 'completed'
  readonly content: string
  readonly acceptedDeltaCount: number
  readonly startedAt: number
  readonly updatedAt: number
  readonly parentItemId?: string
  readonly completion?: ItemCompletion
}

export interface TimelineEntry extends SegmentPosition {
  readonly key: string
  readonly phase: 'preparing' | 'model' | 'authorization' | 'execution' | 'verification' | 'completion'
  readonly state: 'running' | 'completed' | 'failed'
  readonly label: string
  readonly at: number
}

export interface ProcessGroup {
  readonly processGroupId: string
  readonly processGroupOrdinal: number
  readonly anchorMessageId?: string
  readonly processSegmentIds: readonly string[]
}

export interface InputLimitFailure {
  readonly code: 'PROVIDER_STREAM_INPUT_TOKEN_LIMIT_EXCEEDED'
  readonly admissionTokens: number
  readonly maxInputTokens: number
  readonly retryable: false
  readonly stage: 'preflight' | 'start' | 'tool-continuation'
}

export interface PublicFailure {
  readonly stage: string
  readonly failureClass: string
  readonly disposition: string
  readonly retryable: boolean
  readonly message: string
  readonly inputLimit?: InputLimitFailure
  readonly executionEvidence?: 'executed-unknown'
}

export interface RecoverySummary {
  readonly state: 'pending' | 'recovered' | 'failed'
  readonly recovered: number
  readonly failed: number
  readonly pending: number
  readonly canRecover: boolean
}

export interface ClarificationChoice {
  readonly choiceId: string
  readonly label: string
  readonly allowsFreeText: boolean
}

/** A node that the run is busy with. */
export interface CanvasAttentionTarget {
  readonly activityId: string
  readonly nodeId: string
  readonly kind: 'reading' | 'writing' | 'generating'
  readonly userInteractionRevision: number | null
}

export interface RunProjection {
  readonly runId: string
  readonly kind: RunKind
  readonly status: RunStatus
  readonly goalRevision: number
  readonly stopRequested: boolean
  /** Nothing drives the run until the user resumes it, whatever its status says. */
  readonly interrupted: boolean
  readonly items: readonly ProjectedItem[]
  readonly nextCursor: string | null
  readonly timeline: readonly TimelineEntry[]
  readonly processGroups: readonly ProcessGroup[]
  readonly activities: readonly MainActivity[]
  readonly failure: PublicFailure | null
  readonly clarification: {
    readonly clarificationId: string
    readonly question: string
    readonly choices: readonly ClarificationChoice[]
  } | null
  /** What waits for the user. */
  readonly confirmation: ActionIntent | null
  /** What the page has to carry out and report. */
  readonly pendingAction: ActionIntent | UndoAction | null
  readonly undo: 'available' | 'requested' | 'none'
  readonly generationRecovery: RecoverySummary | null
  readonly executionRecovery: RecoverySummary | null
  readonly contextUsage: JsonObject | null
  readonly canSupplement?: true
  readonly canRefreshGenerationQuote?: true
  readonly generationEditor?: GenerationEditorProjection
  readonly mainPublicReply?: PublicReply
  readonly mainPublicNotes?: readonly PublicNote[]
  readonly mainUserThoughts?: readonly UserThought[]
  readonly mainMediaPreparations?: readonly MediaPreparation[]
  readonly mainCanvasAttention?: readonly CanvasAttentionTarget[]
  readonly activityReferences?: readonly ActivityReference[]
}

export type RunDetail =
  | { readonly readFailed: true }
  | {
      readonly readFailed: false
      readonly runtimeProtocol?: typeof MAIN_HARNESS_PROTOCOL
      readonly mainAnswerPresentation?: JsonObject
      readonly projection: RunProjection
    }

/** `projectionRevision` is the last one issued before the read began. */
export type ThreadProjection = {
  readonly canvasScopeDigest: string
  readonly projectionRevision: number
} & (
  | { readonly readFailed: true }
  | {
      readonly readFailed?: undefined
      readonly canvas?: CanvasProjection
      readonly thread?: OpenThread
      readonly runs?: Readonly<Record<string, RunDetail>>
    }
)
