import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type {
  ItemCompletion,
  ItemKind,
  ItemSource,
  MAIN_HARNESS_PROTOCOL,
  RunKind,
  RunStatus,
  TerminalStatus,
  TokenUsage,
} from '#shared/assistant/runtime/run-terms.ts'
import type { ActionIntent, UndoAction, UndoRecovery } from '#shared/assistant/undo/types.ts'
import type { JournalCursor } from '#main/platform/files/journal-records.ts'
import type { HarnessRunStates } from '../harness/run-states.ts'
import type { KeyedLog } from '../keyed-log.ts'
import type { ContextUsage, ContextUsageEstimate, InputAdmission } from './context-usage.ts'

// What a run's journal says of the run. Optional members are left out when they do not apply, never empty.

export interface RunGoal {
  readonly revision: number
  readonly summary: string
  readonly sourceMessageId: string
}

/** The facts of a run's birth; its digest tells two runs of one id apart. */
export interface RunCreation {
  readonly scope: RunScope
  readonly kind: RunKind
  readonly goal: RunGoal
  readonly createdAt: number
  readonly runtimeProtocol?: typeof MAIN_HARNESS_PROTOCOL
}

export interface AssistantRun extends RunCreation {
  readonly runDigest: string
  readonly status: RunStatus
  /** The journal's position after the last record that was folded. */
  readonly cursor: JournalCursor
  readonly updatedAt: number
  readonly executionTruthRefs: readonly ExecutionReference[]
  readonly activeItemIds: readonly string[]
  readonly stopIntent?: RunStopIntent
  readonly terminal?: RunTerminal
  /** The item of the question that waits for its answer. */
  readonly clarificationRef?: string
  readonly planRevision?: number
}

interface ItemFacts {
  readonly scope: RunScope
  readonly itemId: string
  readonly kind: ItemKind
  readonly source: ItemSource
  readonly startedAt: number
  readonly parentItemId?: string
  readonly providerRef?: { readonly requestId: string; readonly providerRunId: string }
}

export interface RunItemStart extends ItemFacts {
  readonly schema: 'assistant-realtime-item-start-v1'
}

export interface RunItem extends ItemFacts {
  readonly schema: 'assistant-realtime-item-v1'
  readonly state: 'started' | 'completed'
  readonly content: string
  readonly acceptedDeltaCount: number
  readonly contentDigest: string
  readonly updatedAt: number
  readonly completion?: ItemCompletion
}

export type StopReason = 'user-stop' | 'steer' | 'scope-left' | 'thread-archived' | 'owner-lost'

export interface RunStopIntent {
  readonly stopId: string
  readonly goalRevision: number
  readonly reason: StopReason
  readonly requestedAt: number
}

export type ExecutionState = 'prepared' | 'authorized' | 'committed' | 'verified' | 'failed' | 'recovery-required'

/** Proof of the state of work that was carried out elsewhere: on the canvas, by the service or on a medium. */
export interface ExecutionReference {
  readonly owner: 'canvas-action' | 'generation-task' | 'local-media-task'
  readonly actionId?: string
  readonly executionKey?: string
  readonly receiptId?: string
  readonly readbackDigest?: string
  readonly canvasTransactionId?: string
  readonly undoTransactionId?: string
  readonly undoRecovery?: UndoRecovery
  readonly mutationProof?: MutationExecutionProof
  readonly state: ExecutionState
}

export interface MutationExecutionProof {
  readonly schema: 'assistant-canvas-mutation-execution-proof-v2'
  readonly intentDigest: string
  readonly changedFactsDigest: string
  readonly undoPolicy: 'session-history-only' | 'project-ledger-v1'
}

export interface RunTerminal {
  readonly status: TerminalStatus
  readonly reasonCode: string
  readonly settledAt: number
  readonly finalItemId?: string
  readonly finalMessageId?: string
  readonly finalMessageDigest?: string
  readonly executionEvidence?: 'never-executed' | 'executed-unknown'
}

export type NumericEvidence = Readonly<Record<string, number>>

/** An event that came after the run had moved past the point at which it could count. */
export interface LateEventEvidence {
  readonly lateEventId: string
  readonly goalRevision: number
  readonly reason: 'terminal' | 'stop' | 'steer' | 'scope-left'
  readonly eventDigest: string
  readonly numericEvidence: NumericEvidence
  readonly occurredAt: number
}

/** The steer of a working run onto a new goal. */
export interface GoalRevisionTransition {
  readonly schema: 'assistant-goal-revision-transition-v1'
  readonly scope: RunScope
  readonly supersededRevision: number
  readonly nextGoal: RunGoal
  readonly invalidated: {
    readonly grantRefs: readonly string[]
    readonly actionIntentRefs: readonly string[]
    readonly itemIds: readonly string[]
    readonly planRevision?: number
    readonly clarificationRef?: string
  }
  readonly preservedExecutionTruthRefs: readonly ExecutionReference[]
  readonly requiresAbort: true
  readonly transitionedAt: number
}

/** The kinds that `appendEvent` takes, with the status that each leads to; null keeps the status. */
export const CALLER_EVENT_STATUSES = Object.freeze({
  'route-frozen': 'preparing-context',
  'context-checkpoint-prepared': 'preparing-context',
  'context-checkpoint-finalized': 'waiting-model',
  'context-assembly-finalized': null,
  'input-admission-checked': null,
  'model-request-prepared': 'waiting-model',
  'model-request-accepted': 'waiting-model',
  'model-request-completed': null,
  'model-request-failed': null,
  'provider-recovery-waiting': 'waiting-recovery',
  'provider-start-confirmation-waiting': 'waiting-recovery',
  'clarification-required': 'waiting-clarification',
  'clarification-answered': 'preparing-context',
  'plan-revised': 'planning',
  'confirmation-required': 'waiting-confirmation',
  'confirmation-approved': 'executing',
  'confirmation-rejected': 'waiting-model',
  'authorization-recorded': null,
  'execution-started': 'executing',
} as const satisfies Record<string, RunStatus | null>)

/** The kinds that only the run store's own operations write. */
export const STORE_EVENT_STATUSES = Object.freeze({
  'run-created': null,
  'thread-bound': null,
  'item-started': null,
  'item-delta': null,
  'item-completed': null,
  'goal-revised': null,
  'execution-reference-added': 'verifying',
  'stop-requested': null,
  'late-event-isolated': null,
  'run-succeeded': 'succeeded',
  'run-failed': 'failed',
  'run-canceled': 'canceled',
  'recovery-required': 'recovery-required',
} as const satisfies Record<string, RunStatus | null>)

export type CallerEventKind = keyof typeof CALLER_EVENT_STATUSES
export type StoreEventKind = keyof typeof STORE_EVENT_STATUSES
export type RuntimeEventKind = CallerEventKind | StoreEventKind

export interface ToolFailureEvidence {
  readonly riskClass: 'read-only' | 'metadata' | 'reversible-canvas' | 'unknown'
  readonly stage: 'execute' | 'persist-result' | 'submit-result' | 'continuation'
  readonly sideEffectBoundaryCrossed: boolean
}

/** One observable step of a run. */
export interface RuntimeEvent<Kind extends RuntimeEventKind = RuntimeEventKind> {
  readonly eventId: string
  readonly scope: RunScope
  readonly goalRevision: number
  readonly kind: Kind
  readonly at: number
  readonly sourceMessageId?: string
  readonly reasonCode?: string
  readonly evidenceDigest?: string
  readonly numericEvidence?: NumericEvidence
  readonly itemId?: string
  readonly modelCallRef?: string
  /** "task" for the run's own model calls. */
  readonly modelPurpose?: string
  readonly contextCheckpointId?: string
  readonly usage?: TokenUsage
  readonly contextUsage?: ContextUsageEstimate | ContextUsage
  readonly inputAdmission?: InputAdmission
  readonly inputLimitStage?: 'preflight' | 'start' | 'tool-continuation'
  readonly toolFailureEvidence?: ToolFailureEvidence
  readonly actionIntent?: ActionIntent
  readonly undoAction?: UndoAction
}

/** An item with the goal revision under which it started. */
export interface DerivedItem {
  readonly item: RunItem
  readonly goalRevision: number
}

/** What the records of a run's journal add up to. Frozen, and shared between all its readers. */
export interface DerivedRunState extends HarnessRunStates {
  readonly record: AssistantRun
  /** Absent until the run is bound to its thread. */
  readonly bindingDigest?: string
  /** In journal order, by event id. */
  readonly events: KeyedLog<RuntimeEvent>
  /** By item id, in the order in which they started. */
  readonly items: ReadonlyMap<string, DerivedItem>
}

/** A working copy: its members may be replaced, and what they hold is still shared and must not be changed. */
export type RunDraft = { -readonly [Member in keyof DerivedRunState]: DerivedRunState[Member] }

/**
 * Applies one kind of record to a working copy, or throws when the record does not fit. The store does so before it
 * writes, and again on every later load. `cursor` is the journal's position after the record; the store itself moves
 * the run record's `cursor` and `updatedAt`.
 */
export type RunReducer = (draft: RunDraft, payload: unknown, cursor: JournalCursor) => void
