import type { UnknownRecord } from '#shared/kit/values.ts'
import type { ResourceContentCategory, TableWriteMode } from '../resources/classifiers.ts'
import type { TableTemplateId } from '../table/types.ts'
import type { GroupCategory } from '../types.ts'
import type { HarnessRunRecord } from './harness-run.ts'
import type { AssistantRunStoreV2 } from './thread-runs/types.ts'

// What the assistant keeps inside a canvas file. Every name here is part of the file format.

/** The cells by column, as a model wrote them; `row` names an existing row. */
export type ActionTableRow = Readonly<Record<string, string>>

/** Nodes, tables, groups and resources are named by whatever the reply called them: an id, an alias, "selected". */
export type AssistantCanvasAction =
  | { readonly type: 'v2_arrange_canvas' }
  | { readonly type: 'v2_connect_nodes' | 'v2_disconnect_nodes'; readonly from: string; readonly to: string }
  | { readonly type: 'v2_move_node'; readonly node: string; readonly deltaX: number; readonly deltaY: number }
  | { readonly type: 'v2_select_node'; readonly node: string; readonly focus: boolean }
  | {
      readonly type: 'v2_create_node'
      readonly kind: 'text' | 'image' | 'video' | 'audio'
      readonly connectFrom?: string
      readonly prompt?: string
      readonly text?: string
      readonly title?: string
    }
  | { readonly type: 'v2_duplicate_node' | 'v2_run_node'; readonly node: string }
  | {
      readonly type: 'v2_update_node'
      readonly node: string
      /** Alone, without any of the fields below. */
      readonly presetId?: 'character-four-view'
      readonly aspectRatio?: string
      readonly durationId?: string
      readonly generateAudio?: boolean
      readonly modelId?: string
      readonly prompt?: string
      readonly qualityId?: string
      readonly resolution?: string
      readonly specId?: string
      readonly text?: string
      readonly title?: string
    }
  | {
      readonly type: 'v2_transfer_node_text'
      readonly from: string
      readonly to?: string
      readonly mode?: 'append_text' | 'overwrite_text' | 'create_text'
    }
  | {
      readonly type: 'v2_create_table_node'
      readonly templateId: TableTemplateId
      readonly title?: string
      readonly rows?: readonly ActionTableRow[]
    }
  | {
      readonly type: 'v2_update_table_rows'
      readonly table: string
      readonly rows: readonly ActionTableRow[]
      readonly mode: TableWriteMode
    }
  | { readonly type: 'v2_create_asset_group_from_table_row'; readonly table: string; readonly row: string }
  | { readonly type: 'v2_update_group_category'; readonly group: string; readonly category: GroupCategory }
  | { readonly type: 'v2_import_resource'; readonly resource: string }
  | { readonly type: 'v2_set_resource_favorite'; readonly resource: string; readonly favorite: boolean }
  | {
      readonly type: 'v2_update_resource_metadata'
      readonly resource: string
      readonly contentCategory?: ResourceContentCategory
      readonly tags?: readonly string[]
      readonly note?: string
    }

export type CanvasActionType = AssistantCanvasAction['type']
/** Receipts also know what the graph tools and the undo did. */
export type ReceiptActionType = CanvasActionType | 'v3_group_nodes' | 'v3_delete_nodes' | 'v2_remove_created_node'

export type ActionRiskClass =
  | 'read-only'
  | 'low-risk-organize'
  | 'low-risk-draft'
  | 'cost-bearing-generation'
  | 'destructive-edit'
  | 'external-or-file-risk'
  | 'batch-operation'
export type ProposalRisk = 'low' | 'confirm' | 'high'

export interface PostStateEvidence {
  readonly postStateProofVersion: 'v1' | 'v2'
  readonly postStateFingerprint: string
  readonly postStateTargetCount: number
}

/** Named proofs: flat, so that a receipt stays small. */
export type VerificationEvidence = Readonly<Record<string, boolean | number | string>>

export interface ExecutionVerification {
  readonly status: 'verified' | 'not-verified'
  readonly verifiedAt: number
  readonly mutationCount: number
  readonly actionTypes: readonly ReceiptActionType[]
  readonly changedTargets: readonly string[]
  readonly createdTargets: readonly string[]
  readonly evidence?: VerificationEvidence
  readonly warnings: readonly string[]
}

/** The scene transaction that carried a write: one transaction, one revision. */
export interface CanvasTransactionRef {
  readonly transactionId: string
  readonly executionKey: string
  readonly baseRevision: number
  readonly nextRevision: number
}

export type ReceiptStatus = 'authorized' | 'executing' | 'verified' | 'blocked'

/** Proof that one step of a proposal was carried out on the canvas, and how it ended. */
export interface ExecutionReceipt {
  readonly id: string
  readonly proposalId: string
  readonly executionKey: string
  readonly stepId?: string
  readonly status: ReceiptStatus
  readonly expectedActionTypes: readonly ReceiptActionType[]
  readonly executedActionTypes: readonly ReceiptActionType[]
  readonly summaries: readonly string[]
  readonly targets?: readonly string[]
  readonly hostRoleId: string
  readonly sourceRoleId: string
  readonly correctionCount: 0 | 1
  readonly createdAt: number
  readonly updatedAt: number
  readonly verifiedAt?: number
  readonly verification?: ExecutionVerification
  readonly canvasTransaction?: CanvasTransactionRef
  /** The undo record of the write, kept exactly as it was stored. */
  readonly mutationUndo?: UnknownRecord
}

export type ReadScope = 'bounded-excerpt' | 'full-available-content' | 'preview-only' | 'unavailable'

/** Ties a proposal to the exact version of a source that the model read. */
export interface SourceBinding {
  readonly deliveryProofId: string
  readonly sourceId: string
  readonly sourceReceiptId: string
  readonly sourceVersionMarker: string
  readonly readScope: ReadScope
  readonly excerptCharacterCount?: number
}

interface ThreadCommandTarget {
  readonly workspaceId: string
  readonly projectId: string
  readonly canvasId: string
  readonly threadId: string
  readonly runId: string
}

export type ThreadCommand = ThreadCommandTarget &
  (
    | {
        readonly kind: 'clarify'
        readonly clarificationId: string
        readonly workflowScopeKey: string
        readonly optionId?: string
        readonly answer: string
        readonly planRevision: number
      }
    | {
        readonly kind: 'undo'
        readonly actionId: string
        readonly executionKey: string
        readonly canvasTransactionId: string
      }
    | {
        readonly kind: 'confirm' | 'reject'
        readonly actionId: string
        readonly confirmationId: string
        readonly actionDigest: string
      }
  )

/** A button offered with a reply or a proposal. */
export interface QuickAction {
  readonly id: string
  readonly label: string
  /** Sent when the button is pressed. */
  readonly message: string
  readonly kind: 'cancel' | 'confirm' | 'select-node' | 'undo' | 'command'
  readonly nodeId?: string
  readonly status?: 'available' | 'disabled' | 'submitted'
  readonly summary?: string
  readonly threadCommand?: ThreadCommand
}

export interface PendingActionOption {
  readonly label: string
  readonly message: string
  readonly actions: readonly AssistantCanvasAction[]
  readonly sourceUserMessage?: string
}

interface ProposalFields {
  readonly canonicalGoal?: string
  readonly sourceUserMessage?: string
  readonly sourceBindings?: readonly SourceBinding[]
  readonly sourceNodeIds?: readonly string[]
  readonly hostRoleId?: string
  readonly sourceRoleId?: string
  readonly expiresAt?: number
}

/** One set of actions, or a small menu of them, that waits for the user's word. */
export interface PendingAction extends ProposalFields {
  readonly id: string
  readonly kind: 'target' | 'plan'
  readonly actions?: readonly AssistantCanvasAction[]
  readonly options?: readonly PendingActionOption[]
  readonly selector: string
  readonly quickActions: readonly QuickAction[]
  readonly executionKey: string
  readonly status: 'waiting-confirmation' | 'cancelled' | ReceiptStatus
  readonly summary?: string
  readonly parentWorkflowStepId?: string
  readonly createdAt: number
}

export interface WorkflowPlanStep {
  readonly id: string
  readonly title: string
  readonly summary?: string
  readonly actionTypes?: readonly CanvasActionType[]
  readonly requiredActionTypes?: readonly CanvasActionType[]
  readonly requiresConfirmation: boolean
  readonly risk: ProposalRisk
  readonly status: 'pending' | 'active' | 'waiting-confirmation' | 'done' | 'blocked'
  /** Of its receipt. Not read back: it is worked out from the plan. */
  readonly executionKey?: string
}

export interface WorkflowPlan extends ProposalFields {
  readonly version: 1
  readonly id: string
  readonly title: string
  readonly steps: readonly WorkflowPlanStep[]
  readonly currentStepId?: string
  readonly status: 'draft' | 'waiting-confirmation' | 'running' | 'blocked' | 'completed' | 'cancelled' | 'expired'
  readonly confirmationSummary?: string
  readonly sourceMessageId?: string
  readonly quickActions?: readonly QuickAction[]
  readonly createdAt: number
  readonly updatedAt: number
  /** Replaces `createdAt` as the plan's revision in the identity of its steps. */
  readonly executionRevisionAt?: number
}

export interface ProtocolFailure {
  readonly id: string
  readonly category: (typeof import('./protocol-failures.ts').FAILURE_CATEGORIES)[number]
  readonly outcome: 'repair-requested' | 'recovered' | 'blocked'
  readonly routeKind: 'protocol-repair' | 'proposal-binding' | 'confirm-workflow-plan' | 'ordinary'
  readonly createdAt: number
  readonly correctionCount: 0 | 1
  readonly expectedActionTypes: readonly string[]
  readonly observedActionTypes?: readonly string[]
  readonly rejectedActionType?: string
  readonly executionKey?: string
  readonly proposalId?: string
  readonly stepId?: string
}

/** One delivery of a source's content to the model. */
export interface SourceReadReceipt {
  readonly id: string
  readonly sourceId: string
  readonly sourceAlias: string
  readonly sourceTitle: string
  readonly sourceVersionMarker: string
  readonly sourceKind: string
  readonly readScope: ReadScope
  readonly createdAt: number
  readonly characterCount?: number
  readonly excerptCharacterCount?: number
  readonly deliveredAt?: number
  readonly deliveryStatus: 'delivered' | 'available'
  readonly roleId?: string
  readonly workflowId?: string
  readonly summary?: string
  readonly stale?: true
}

export interface AnalysisArtifact {
  readonly id: string
  readonly title: string
  readonly kind: string
  readonly status: string
  readonly createdAt: number
  readonly updatedAt: number
  readonly sourceReceiptIds?: readonly string[]
  readonly summary?: string
  readonly targetId?: string
}

export interface CurrentWorkState {
  readonly updatedAt: number
  readonly phase: 'idle' | 'planning' | 'reading' | 'executing' | 'waiting-confirmation' | 'blocked' | 'done'
  readonly objective?: string
  readonly nextAction?: string
  readonly staleReason?: string
  readonly currentStepId?: string
  readonly needsUserInput?: true
  readonly sourceReceiptIds?: readonly string[]
  readonly artifactIds?: readonly string[]
}

export type LedgerStatus = 'idle' | 'waiting' | 'done' | 'blocked'

export interface LastActionResult {
  readonly actionTypes: readonly ReceiptActionType[]
  readonly status: LedgerStatus
  readonly summaries: readonly string[]
  readonly targets?: readonly string[]
  readonly runRequests?: readonly UnknownRecord[]
  readonly verifiedAt?: number
}

/** The assistant's memory of the work on one canvas. It travels inside the canvas. */
export interface AssistantTaskLedger {
  readonly version: 1
  readonly updatedAt: number
  readonly status: LedgerStatus
  readonly goal?: string
  readonly lastUserMessage?: string
  readonly lastModelReply?: string
  readonly lastReusablePrompt?: string
  readonly plan?: readonly string[]
  readonly currentWorkState?: CurrentWorkState
  readonly pending?: PendingAction
  readonly workflowPlan?: WorkflowPlan
  readonly preflightPlan?: UnknownRecord
  readonly lastActionResult?: LastActionResult
  /** Newest first; one for each execution key. */
  readonly executionReceipts?: readonly ExecutionReceipt[]
  readonly protocolFailures?: readonly ProtocolFailure[]
  readonly sourceReadReceipts?: readonly SourceReadReceipt[]
  readonly analysisArtifacts?: readonly AnalysisArtifact[]
  readonly harnessRun?: HarnessRunRecord
  readonly threadKernel?: AssistantRunStoreV2
}

/** One line of the log that the draft keeps of the assistant's actions. */
export interface ActionLogEntry {
  readonly id: string
  readonly actionType: string
  readonly createdAt: number
  readonly summary: string
  readonly targets?: readonly string[]
}
