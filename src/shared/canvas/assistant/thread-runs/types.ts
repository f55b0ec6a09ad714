/*
 * Describes the stored form of a canvas's runs, with AssistantRunStoreV2 at the root and one
 * ThreadKernelRun for each run. Identity is repeated on purpose at several levels: the map key,
 * the run and its scope name the same run, and each stream repeats the scope, so readers can
 * detect misplaced data. The types are erased at run time, so stored JSON satisfies them only
 * after validation. Times are plain numbers, and every field is readonly, so a change means
 * building a new object.
 */
import type { CanvasScope, RunScope } from '#shared/kit/runtime-scopes.ts'

// The runs of a canvas as the draft keeps them beside the journals of the main process.

export const ENDED_RUN_STATUSES = ['succeeded', 'failed', 'canceled', 'recovery-required'] as const
/**
 * Includes the ended statuses by spreading them, so a status added to ENDED_RUN_STATUSES joins
 * both lists and both derived types.
 */
export const RUN_STATUSES = [
  'created',
  'waiting-confirmation',
  'executing',
  'verifying',
  'answering',
  'planning',
  'waiting-clarification',
  ...ENDED_RUN_STATUSES,
] as const

export type EndedRunStatus = (typeof ENDED_RUN_STATUSES)[number]
export type StoredRunStatus = (typeof RUN_STATUSES)[number]

/**
 * Events are matched by eventId when a succeeded run is replaced, and a stored event must then
 * come back unchanged.
 */
export interface RunEvent {
  readonly sequence: number
  readonly at: number
  readonly kind: string
  readonly eventId: string
  readonly reasonCode?: string
  readonly numericEvidence?: Readonly<Record<string, number>>
}

/**
 * Part of what makes a success final: a later copy of the run must carry an identical terminal.
 */
export interface RunTerminal {
  readonly status: EndedRunStatus
  readonly reasonCode: string
  readonly settledAt: number
}

/**
 * Only stopId decides whether two stops are the same; reason and requestedAt are not compared when
 * a run is replaced.
 */
export interface StopIntent {
  readonly stopId: string
  readonly reason: string
  readonly requestedAt: number
}

export interface RunPlan {
  readonly revision: number
  readonly steps: readonly {
    readonly stepId: string
    readonly summary: string
    readonly status: 'pending' | 'in-progress' | 'completed' | 'failed' | 'canceled'
  }[]
  readonly updatedAt: number
}

export interface RunClarification {
  readonly clarificationId: string
  readonly prompt: string
  /** The last option takes free text. */
  readonly options: readonly { readonly optionId: string; readonly label: string; readonly acceptsFreeText?: true }[]
  readonly planRevision: number
  readonly status: 'waiting' | 'answered' | 'expired'
  readonly answeredAt?: number
  readonly answeredOptionId?: string
  readonly answerText?: string
}

/**
 * The stored text and its digest must agree, so whoever extends the text has to renew
 * contentDigest. An acceptedSequence of 0 is valid here, though a stream bound to a checkpoint
 * needs at least 1.
 */
export interface VisibleStream {
  readonly streamId: string
  readonly requestId: string
  readonly scope: RunScope
  readonly channel: 'answer' | 'reasoning' | 'progress'
  readonly source: string
  readonly capability: 'streaming' | 'atomic-only'
  readonly status: 'open' | 'final' | 'canceled' | 'failed'
  readonly acceptedSequence: number
  readonly text: string
  readonly contentDigest: string
  readonly startedAt: number
  readonly updatedAt: number
}

/** The last accepted point of the cloud stream that feeds a run. */
export interface ProviderStreamCheckpoint {
  readonly protocol: 'provider-stream-v1'
  readonly requestId: string
  readonly providerRunId: string
  readonly acceptedSequence: number
  readonly lastEventDigest: string
  readonly status: 'open' | 'terminal' | 'error' | 'canceled'
  readonly updatedAt: number
  /**
   * Present exactly when status is 'terminal'.
   */
  readonly finishReason?: 'stop' | 'length' | 'tool_complete'
  /**
   * Present exactly when status is 'error' or 'canceled'.
   */
  readonly terminalCode?: string
  /**
   * Token counts are optional and allowed only with status 'terminal'.
   */
  readonly inputTokens?: number
  readonly outputTokens?: number
}

/**
 * The position is compared exactly before a move, so a node dragged from x 100 to 101 no longer
 * matches its target.
 */
export interface MoveTarget {
  readonly nodeId: string
  readonly nodeType: 'tessary-v2-basic-text'
  readonly beforeX: number
  readonly beforeY: number
}

/**
 * A context without a target never matches the live canvas; runs that only answer have none.
 */
export interface RunContext {
  readonly workflowScopeKey: string
  readonly capturedAt: number
  readonly selectedNodeIds: readonly string[]
  readonly contextDigest: string
  readonly target?: MoveTarget
}

/**
 * The literal deltas admit just one move, 40 to the right, so another distance needs a change of
 * type as well as of the code that builds the action.
 */
export interface MoveAction {
  readonly actionId: string
  readonly actionType: 'v2_move_node'
  readonly deltaX: 40
  readonly deltaY: 0
  readonly risk: 'low-risk-organize'
  readonly targetNodeId: string
  readonly expectedAfterX: number
  readonly expectedAfterY: number
  readonly executionKey: string
  readonly planRevision?: number
  readonly state: 'prepared' | 'authorized' | 'dispatching' | 'committed' | 'verified' | 'blocked'
}

export interface MoveConfirmation {
  readonly confirmationId: string
  readonly mode: 'ask-each-step' | 'low-risk-auto'
  readonly status: 'pending' | 'consumed' | 'expired' | 'not-required' | 'rejected'
  /**
   * Ties the user's consent to one action in one context, so it must be computed again when either
   * changes.
   */
  readonly actionDigest: string
  readonly planRevision?: number
  readonly consumedAt?: number
  readonly decidedAt?: number
  readonly reasonCode?: string
}

export interface MoveReceiptRef {
  readonly status: 'verified'
  readonly executionKey: string
  /**
   * The one field of the receipt that is compared when a succeeded run is replaced.
   */
  readonly receiptId: string
  readonly canvasTransactionId: string
  readonly baseRevision: number
  readonly nextRevision: number
}

export interface MoveVerification {
  readonly status: 'verified' | 'failed'
  readonly nodeId: string
  readonly beforeX: number
  readonly beforeY: number
  readonly afterX: number
  readonly afterY: number
  readonly deltaX: number
  readonly deltaY: number
  readonly reasonCode: string
  readonly verifiedAt: number
}

/**
 * The undo happens after the run has succeeded, so it may still change in a run that is otherwise
 * final.
 */
export interface MoveUndo {
  readonly status: 'available' | 'requested' | 'verified' | 'failed' | 'expired'
  readonly readbackX?: number
  readonly readbackY?: number
  readonly reasonCode?: string
  readonly requestedAt?: number
  readonly settledAt?: number
  readonly undoTransactionId?: string
}

export interface ThreadKernelRun {
  readonly version: 2
  readonly runId: string
  readonly scope: RunScope
  readonly kind: 'bounded-assistant-task' | 'capability-unavailable' | 'move-selected-text-right-40'
  readonly status: StoredRunStatus
  readonly createdAt: number
  readonly updatedAt: number
  readonly events: readonly RunEvent[]
  readonly goalSummary: string
  readonly sourceRequestId: string
  readonly supersedesRunId?: string
  readonly terminal?: RunTerminal
  readonly stopIntent?: StopIntent
  readonly plan?: RunPlan
  readonly clarification?: RunClarification
  /**
   * At most six streams are read back, and at most one of them may be a final answer.
   */
  readonly visibleStreams?: readonly VisibleStream[]
  readonly providerStreamCheckpoint?: ProviderStreamCheckpoint
  readonly context: RunContext
  /** These five belong to the one move that the page can carry out by itself. */
  readonly action?: MoveAction
  readonly confirmation?: MoveConfirmation
  readonly receiptRef?: MoveReceiptRef
  readonly verification?: MoveVerification
  readonly undo?: MoveUndo
}

export interface AssistantRunStoreV2 {
  readonly version: 2
  readonly scope: CanvasScope
  readonly runsById: Readonly<Record<string, ThreadKernelRun>>
  /**
   * Holds at most one run for each thread, and no entry for a thread whose runs have all ended.
   * Each id must also be a key of runsById.
   */
  readonly activeRunIdByThread: Readonly<Record<string, string>>
  /** Oldest first. */
  readonly runOrderByThread: Readonly<Record<string, readonly string[]>>
  /**
   * Moves only forward when a run is replaced: an older run leaves the store's later time in
   * place.
   */
  readonly updatedAt: number
}
