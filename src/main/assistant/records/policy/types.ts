import type {
  CeilingBudget,
  CreateTask,
  ModelTurnCapability,
  ProcessMediaCapability,
  WalletBudget,
} from '#shared/assistant/model/wire-records.ts'
import type { JsonObject } from '#shared/kit/canonical-json.ts'
import type { MaterialLimits } from '#shared/settings/task-spending.ts'

// What the user accepted when a run began. It is written once, and re-derived from its facts at every reading.

export const EXECUTION_MODES = ['automatic', 'generation-confirm'] as const
export type ExecutionMode = (typeof EXECUTION_MODES)[number]

/** How much a task's generations may cost in all. */
export interface CappedGenerationBudget {
  readonly currency: 'points'
  readonly maxChargePoints: string
  readonly maxRequests: number
}

/** How much one generation of each kind may cost. */
export interface LimitedGenerationBudget {
  readonly currency: 'points'
  readonly limits: MaterialLimits
  readonly maxRequests: number
}

interface PolicyFacts {
  readonly source: 'user-task-mode'
  readonly mode: ExecutionMode
  readonly runDigest: string
  readonly goalRevision: number
  readonly sourceMessageId: string
  readonly registryRevision: string
  readonly accountDigest: string
  readonly policyDigest: string
}

export interface ExecutionPolicyV1 extends PolicyFacts {
  readonly schema: 'assistant-main-execution-policy-v1'
  readonly modelBudget: CeilingBudget
  readonly generationBudget: CappedGenerationBudget
}

export interface ExecutionPolicyV2 extends PolicyFacts {
  readonly schema: 'assistant-main-execution-policy-v2'
  readonly modelBudget: WalletBudget
  readonly generationBudget: LimitedGenerationBudget
}

export type ExecutionPolicy = ExecutionPolicyV1 | ExecutionPolicyV2

/** The one budget offer of a run: everything that its model task will be created with. */
export interface ModelBudgetOffer {
  readonly confirmationId: string
  readonly runDigest: string
  readonly goalRevision: number
  readonly accountDigest: string
  readonly capability: ModelTurnCapability
  readonly processInput?: ProcessMediaCapability
  readonly initialContext: JsonObject
  /** Absent in the oldest offers, which stand for "main-canvas-default-draft-v1". */
  readonly registryRevision?: string
  readonly create: CreateTask
  readonly createdAt: number
  readonly expiresAt: number
  /** Exactly under execution modes. */
  readonly executionPolicy?: ExecutionPolicy
}

export interface BudgetDecision {
  readonly type: 'budget-decided'
  readonly confirmationId: string
  readonly decision: 'approve' | 'reject'
  readonly source: 'user' | 'task-mode'
  /** Only when the task mode decided. */
  readonly policyDigest?: string
  readonly decidedAt: number
}

/** Binds the user's decision to one admitted request at one price. */
export interface ModelTurnApprovalOffer {
  readonly runDigest: string
  readonly goalRevision: number
  readonly accountDigest: string
  readonly policyDigest: string
  readonly localTurnId: string
  readonly taskId: string
  readonly clientTurnId: string
  readonly requestDigest: string
  readonly capabilityRevision: string
  readonly admissionDigest: string
  readonly admissionId: string
  readonly maxChargePoints: string
  readonly turnIndex: number
  readonly createdAt: number
  readonly expiresAt: number
  readonly confirmationId: string
}

export interface ModelTurnApproval {
  readonly offer: ModelTurnApprovalOffer
  readonly decision: {
    readonly confirmationId: string
    readonly decision: 'approve' | 'reject'
    readonly source: 'user'
    readonly decidedAt: number
  } | null
  /** The user approved too late: the turn is measured and priced again. */
  readonly refreshRequested?: boolean
}
