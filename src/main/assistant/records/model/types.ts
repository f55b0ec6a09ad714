import type {
  AcceptedCall,
  CancelAck,
  CompletedTurn,
  CreateTask,
  ErrorEnvelope,
  ModelInputError,
  ModelTurnCapability,
  ProcessMediaCapability,
  TaskAck,
  TaskCloseAck,
  TaskCreationFenceAck,
  TaskStatus,
  TerminalEvent,
  TerminalState,
  TurnAck,
  TurnAdmission,
  TurnEvent,
  TurnInput,
  TurnStatus,
} from '#shared/assistant/model/wire-records.ts'
import type { FundingWatermark } from '#shared/assistant/model/funding-records.ts'
import type { BudgetDecision, ModelBudgetOffer, ModelTurnApproval, ModelTurnApprovalOffer } from '../policy/types.ts'

// What the model port asked of the service and learned from it. A claim is written before its request is sent, and
// a claim that stands makes the request count as sent for good.

export const MODEL_SESSION_KIND = 'harness-model-session-recorded'
export const MODEL_SESSION_PROTOCOL = 'main-model-session-v1'

/** A refusal by which the service demands a newer task protocol. */
export interface BillingPolicyRefusal {
  readonly ok: false
  readonly protocol: 'model-billing-policy-v1'
  readonly code: 'MODEL_BILLING_PROTOCOL_REQUIRED'
  readonly retryable: false
  readonly requiredTaskProtocol: 'model-task-v4'
  readonly operation: 'task_create' | 'turn_preflight'
  readonly requestState: 'not_started' | 'existing'
  readonly clientTaskId: string
  readonly taskId: string | null
  readonly clientTurnId: string | null
}

export interface BillingRejection {
  readonly httpStatus: number
  readonly error: BillingPolicyRefusal
}

export interface TaskAuthorization {
  readonly runDigest: string
  readonly goalRevision: number
  readonly accountDigest: string
  /** The budget offer's confirmation id. */
  readonly authorizationRef: string
  readonly capability: ModelTurnCapability
  readonly processInput?: ProcessMediaCapability
  readonly create: CreateTask
}

/** A turn's end as its own stream showed it. It stands for a status read. */
export interface TerminalSnapshot {
  readonly protocol: 'main-model-terminal-snapshot-v2'
  readonly taskId: string
  readonly turnId: string
  readonly clientTurnId: string
  readonly turnIndex: number
  readonly phase: 'terminal'
  readonly state: TerminalState
  readonly terminalSequence: number
  readonly completionDigest: string | null
  readonly code: string | null
  readonly event: TerminalEvent
}

export type TerminalEvidence = TurnStatus | TerminalSnapshot

/** Why a turn never started. */
export interface TurnRejection {
  readonly error?: ModelInputError | ErrorEnvelope
  readonly httpStatus?: number
  readonly requestDigest?: string
  readonly admission?: TurnAdmission
  readonly fundingBlocked?: true
  readonly startRejected?: true
}

export interface ContextPreparation {
  readonly id: string
  readonly sourceDigest: string
  readonly sourceMessageCount: number
  readonly phase: 'preparing' | 'completed' | 'failed' | 'cancelled'
  readonly startedAt: number
  readonly updatedAt: number
  readonly reason?: 'protected-limit'
  readonly projectionDigest?: string
}

/** One received model event. The extras are what the user is shown of it. */
export interface StreamRecord {
  readonly sequence: number
  readonly terminal: TerminalEvent | null
  readonly bytes: number
  readonly sha256: string
  readonly publicReplyEvent?: TurnEvent
  readonly publicReplyTruncated?: true
  readonly thoughtEvent?: TurnEvent
  readonly thoughtOmitted?: true
}

export interface PublicReplyState {
  readonly text: string
  /** More came than can be shown. Nothing is added any more. */
  readonly truncated: boolean
}

export interface ThoughtState {
  /** A paragraph that has begun. */
  readonly pending: string
  /** That paragraph was too long; its end is dropped too. */
  readonly skipping: boolean
  readonly text: string
  readonly full: boolean
}

export interface TurnThoughts extends ThoughtState {
  /** UTF-16 units of reasoning that were taken. */
  readonly received: number
}

export interface SessionTurn {
  /** The digest of every received event; the event of sequence n stands at n - 1. */
  readonly hashes: readonly string[]
  /** Of the last received event. */
  readonly sequence?: number
  readonly admission?: TurnAdmission
  readonly approval?: ModelTurnApproval
  readonly dispatched?: boolean
  readonly ack?: TurnAck
  readonly status?: TerminalEvidence
  readonly rejection?: TurnRejection
  readonly billingPolicyRejection?: BillingRejection
  readonly terminal?: TerminalEvent
  /** The answer and the thoughts as far as the user may see them. */
  readonly publicReply?: PublicReplyState
  readonly userThoughts?: TurnThoughts
}

export interface CancelBody {
  readonly appId: string
  readonly clientCancelId: string
}

export interface FenceBody extends CancelBody {
  /** Only wallet tasks. */
  readonly protocol?: string
}

export interface CloseBody {
  readonly appId: string
  readonly clientCloseId: string
}

export interface HarnessModelSession {
  readonly version: number
  /** The canonical text of every event, in order. Absent in the empty session. */
  readonly events?: readonly string[]
  readonly authorization: TaskAuthorization | null
  readonly dispatched: boolean
  readonly ack: TaskAck | null
  readonly taskStatus: TaskStatus | null
  readonly funding?: FundingWatermark
  readonly billingPolicyRejection?: BillingRejection
  readonly budgetOffer?: ModelBudgetOffer
  readonly budgetDecision?: BudgetDecision
  readonly contextPreparations?: Readonly<Record<string, ContextPreparation>>
  readonly fence: { readonly body: FenceBody; readonly ack: TaskCreationFenceAck | null } | null
  readonly cancel: { readonly body: CancelBody; readonly ack: CancelAck | null } | null
  readonly close: { readonly body: CloseBody; readonly ack: TaskCloseAck | null } | null
  /** By local turn id. */
  readonly turns: Readonly<Record<string, SessionTurn>>
}

interface ContextPreparationFields {
  readonly localTurnId: string
  readonly id: string
  readonly sourceDigest: string
  readonly sourceMessageCount: number
}

/** The fields of each event beside its `type`, exactly. */
export interface ModelSessionEventFields {
  readonly 'budget-offered': { readonly offer: ModelBudgetOffer }
  readonly 'budget-decided': {
    readonly confirmationId: string
    readonly decision: 'approve' | 'reject'
    readonly source: 'user'
  }
  readonly 'task-authorized': { readonly authorization: TaskAuthorization }
  readonly 'task-dispatched': object
  readonly 'task-ack': { readonly ack: TaskAck }
  readonly 'task-billing-protocol-rejected': BillingRejection
  readonly 'task-status': { readonly status: TaskStatus }
  readonly 'turn-admission': { readonly localTurnId: string; readonly admission: TurnAdmission }
  readonly 'turn-preflight-rejected': {
    readonly localTurnId: string
    readonly requestDigest: string
    readonly httpStatus: number
    readonly error: ModelInputError
  }
  readonly 'turn-admission-refused': { readonly localTurnId: string; readonly admission: TurnAdmission }
  readonly 'turn-funding-blocked': { readonly localTurnId: string }
  readonly 'turn-billing-protocol-rejected': BillingRejection & { readonly localTurnId: string }
  readonly 'turn-approval-offered': { readonly localTurnId: string; readonly offer: ModelTurnApprovalOffer }
  readonly 'turn-approval-refresh-requested': { readonly localTurnId: string; readonly confirmationId: string }
  readonly 'turn-approval-decided': {
    readonly localTurnId: string
    readonly confirmationId: string
    readonly decision: 'approve' | 'reject'
    readonly source: 'user'
  }
  readonly 'turn-dispatched': { readonly localTurnId: string }
  readonly 'turn-start-wallet-rejected': {
    readonly localTurnId: string
    readonly httpStatus: 409
    readonly error: ErrorEnvelope
  }
  readonly 'turn-ack': { readonly localTurnId: string; readonly ack: TurnAck }
  readonly 'turn-status': { readonly localTurnId: string; readonly status: TurnStatus }
  readonly 'stream-events': { readonly localTurnId: string; readonly records: readonly StreamRecord[] }
  readonly 'creation-fence-requested': { readonly body: FenceBody }
  readonly 'creation-fence-ack': { readonly ack: TaskCreationFenceAck }
  readonly 'cancel-requested': { readonly body: CancelBody }
  readonly 'cancel-ack': { readonly ack: CancelAck }
  readonly 'close-requested': { readonly body: CloseBody }
  readonly 'close-ack': { readonly ack: TaskCloseAck }
  readonly 'context-preparation-started': ContextPreparationFields
  readonly 'context-preparation-completed': ContextPreparationFields
  readonly 'context-preparation-failed': ContextPreparationFields
  readonly 'context-preparation-limit': ContextPreparationFields
  readonly 'context-preparation-cancelled': ContextPreparationFields
}

export type ModelSessionEventType = keyof ModelSessionEventFields

export type ModelSessionEvent<Type extends ModelSessionEventType = ModelSessionEventType> = {
  readonly [Each in Type]: { readonly type: Each } & ModelSessionEventFields[Each]
}[Type]

// The two records of a turn: what is sent, written before; and the verified answer.

export const MODEL_TURN_KIND = 'harness-model-turn-recorded'
export const MODEL_TURN_PROTOCOL = 'main-model-turn-records-v1'

export interface HarnessModelTurnRequest {
  readonly localTurnId: string
  readonly runDigest: string
  readonly goalRevision: number
  readonly registryRevision: string
  readonly taskBinding: TaskAck
  readonly capability: ModelTurnCapability
  /** Exactly the body that is sent. */
  readonly input: TurnInput
  readonly requestDigest: string
}

export interface HarnessModelTurnResult {
  readonly localTurnId: string
  readonly status: TerminalEvidence
  readonly result: CompletedTurn
  /** Under the model's own call ids. Added when the record is read. */
  readonly calls: readonly AcceptedCall[]
}

export interface ModelTurnRecord {
  readonly request: HarnessModelTurnRequest
  readonly requestJson: string
  readonly completed?: HarnessModelTurnResult
  readonly resultJson?: string
  /** The digest of the run-journal record that accepted the result. */
  readonly resultEventDigest?: string
}

/** The run's `modelTurns`. */
export interface ModelTurnRecords {
  readonly version: number
  readonly turns: readonly ModelTurnRecord[]
}
