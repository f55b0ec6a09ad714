import type { RunScope, ThreadScope } from '#shared/kit/runtime-scopes.ts'
import type { ExecutionModeChoice } from '#shared/assistant/runtime/execution-modes.ts'
import type {
  MessageRole,
  MessageSource,
  PresentationArtifact,
  SubmissionClassification,
  SubmissionState,
  ThreadState,
} from '#shared/assistant/runtime/thread-terms.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { JournalCursor } from '#main/platform/files/journal-records.ts'
import type { KeyedLog } from '../keyed-log.ts'

export interface AssistantThread {
  readonly schema: 'assistant-thread-v1'
  readonly scope: ThreadScope
  readonly title: string
  readonly titleSource: 'automatic' | 'manual' | 'model'
  readonly titleSuggestion: { readonly status: 'eligible' | 'locked' | 'accepted' }
  /** Carried over from old conversations. */
  readonly participantRefs: readonly string[]
  readonly state: ThreadState
  readonly messageTail: JournalCursor
  /** In the order of their binding. */
  readonly runIds: readonly string[]
  /** The queued tasks, next one first. */
  readonly queueOrder: readonly string[]
  readonly activeRunId?: string
  readonly contextCheckpointId?: string
  readonly createdAt: number
  readonly updatedAt: number
  readonly cursor: JournalCursor
}

export interface ThreadMessage {
  readonly schema: 'assistant-thread-message-v1'
  readonly scope: ThreadScope
  readonly messageId: string
  readonly role: MessageRole
  readonly body: string
  readonly source: MessageSource
  readonly attachmentRefs: readonly string[]
  readonly createdAt: number
  readonly sourceRunId?: string
  readonly sourceClarificationId?: string
  readonly copiedFrom?: MessageOrigin
  readonly presentationArtifacts?: readonly PresentationArtifact[]
}

export interface MessageOrigin {
  readonly sourceScopeDigest: string
  readonly sourceThreadId: string
  readonly sourceMessageId: string
  readonly sourceMessageDigest: string
}

/** A message on its way to work: it waits for the user's choice, in the queue, or for its run to start. */
export interface AssistantSubmission {
  readonly schema: 'assistant-submission-v1'
  readonly scope: ThreadScope
  readonly submissionId: string
  readonly body: string
  readonly classification: SubmissionClassification
  readonly state: SubmissionState
  readonly createdAt: number
  readonly updatedAt: number
  readonly targetRunId?: string
  readonly targetThreadId?: string
  readonly queuePosition?: number
  readonly executionMode?: ExecutionModeChoice
}

export interface ThreadRunBinding {
  readonly runId: string
  readonly runDigest: string
  readonly bindingDigest: string
  readonly now: number
}

/** The media that came with a message sent during a run, as the run keeps them. */
export interface SubmissionMedia {
  readonly schema: 'main-submission-media-v1'
  readonly targetRunId: string
  readonly runDigest: string
  readonly registryRevision: string
  readonly goalRevision: number
  readonly messageId: string
  readonly sources: readonly {
    readonly attachmentRefDigest: string
    readonly type: 'image' | 'video' | 'audio'
    readonly mimeType: string
    readonly sha256: string
    readonly sizeBytes: number
  }[]
}

export interface ContextBudget {
  readonly capabilityStatus: 'reported' | 'unknown'
  readonly clientSafetyCapTokens: number
  readonly effectiveContextTokens: number
  readonly totalTokens: number
  readonly systemTokens: number
  readonly memoryTokens: number
  readonly historyTokens: number
  readonly canvasTokens: number
  readonly reserveOutputTokens: number
  /** Exactly when the capability is reported. */
  readonly negotiatedContextTokens?: number
}

export interface ProviderInputPolicyV2 {
  readonly policyVersion: 2
  readonly mode: 'provider-input-admission'
  readonly contextTokens: number
  readonly maxInputTokens: number
  readonly budgetDigest: string
  readonly inputTokenBudget: {
    readonly protocol: 'runtime-input-tokens-v1'
    readonly maxInputTokens: number
    readonly outputReasoningReserveTokens: number
    readonly toolContinuationReserveTokens: number
    readonly runtimeReserveTokens: number
  }
}

export interface ContextSource {
  readonly sourceType: 'thread-message' | 'thread-summary' | 'project-memory' | 'canvas-summary' | 'execution-truth'
  readonly sourceId: string
  readonly sourceDigest: string
  readonly priority: 'protected' | 'high' | 'normal' | 'low'
  readonly included: boolean
  /** Exactly when the source was not included. */
  readonly omissionReason?: 'budget' | 'stale' | 'superseded' | 'scope'
}

export type CompactionMode = 'none' | 'model-summary' | 'local-excerpt' | 'carried-summary' | 'protected-recent-only'
export type CompactionStatus = 'not-needed' | 'completed' | 'model-unavailable' | 'summary-rejected'

export interface CheckpointSummary {
  readonly text: string
  /** One of the two says where the summary comes from. */
  readonly sourceRange?: {
    readonly firstMessageId: string
    readonly lastMessageId: string
    readonly messageCount: number
  }
  readonly sourceIds?: readonly string[]
  readonly sourceDigest: string
}

interface CheckpointFacts {
  readonly schema: 'assistant-context-checkpoint-v1'
  readonly policyVersion?: 1 | 2
  /** Exactly with policy version 2. */
  readonly inputPolicy?: ProviderInputPolicyV2
  readonly scope: RunScope
  readonly checkpointId: string
  readonly previousCheckpointId?: string
  readonly goalRevision: number
  readonly budget: ContextBudget
  readonly sources: readonly ContextSource[]
  readonly createdAt: number
}

export interface PreparedCheckpoint extends CheckpointFacts {
  readonly state: 'prepared'
  readonly compaction: {
    readonly mode: CompactionMode
    readonly status: 'prepared'
    readonly omissionCount: number
  }
}

export interface FinalizedCheckpoint extends CheckpointFacts {
  readonly state: 'finalized'
  readonly compaction: {
    readonly mode: CompactionMode
    readonly status: CompactionStatus
    readonly modelCallRef?: string
    readonly usageEventId?: string
    readonly omissionCount: number
  }
  readonly summary?: CheckpointSummary
  readonly finalizedAt: number
}

/** One context assembly of a run: what was considered for the model, what entered it, and how the rest was kept. */
export type ContextCheckpoint = PreparedCheckpoint | FinalizedCheckpoint

export interface CheckpointFinalization {
  readonly mode: CompactionMode
  readonly status: CompactionStatus
  readonly omissionCount: number
  readonly finalizedAt: number
  readonly modelCallRef?: string
  readonly usageEventId?: string
  readonly summary?: CheckpointSummary
}

/** A message as it stands in the journal, with the digest under which others prove it. */
export interface StoredMessage {
  readonly message: ThreadMessage
  readonly messageDigest: string
}

/** What the records of a thread's journal add up to. Frozen, and shared between all its readers. */
export interface DerivedThreadState {
  readonly record: AssistantThread
  /** In journal order, by message id. */
  readonly messages: KeyedLog<StoredMessage>
  /** By run id, in the order of binding. */
  readonly bindings: ReadonlyMap<string, ThreadRunBinding>
  readonly checkpoints: ReadonlyMap<string, ContextCheckpoint>
  /** In the order in which they were first stored. */
  readonly submissions: ReadonlyMap<string, AssistantSubmission>
  readonly submissionMedia: ReadonlyMap<string, SubmissionMedia>
  readonly titleCommitByAction: ReadonlyMap<string, UnknownRecord>
  readonly artifactById: ReadonlyMap<string, PresentationArtifact>
  readonly presentationCommitByAction: ReadonlyMap<string, UnknownRecord>
}
