import type { PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import type {
  ActionLogEntry,
  AssistantCanvasAction,
  AssistantTaskLedger,
  CanvasActionType,
  CanvasTransactionRef,
  ExecutionReceipt,
  ExecutionVerification,
  PendingActionOption,
  ProposalRisk,
  ProtocolFailure,
  QuickAction,
} from '#shared/canvas/assistant/types.ts'
import type { CanvasResourceItem } from '#shared/canvas/resources/resource-item.ts'
import type { CanvasDraft, CanvasDraftNode, DraftViewport, Point } from '#shared/canvas/types.ts'

// A turn in which a reply itself carries the canvas actions. Nothing here throws on what a model or a user wrote: it
// ends as a result with a sentence.

/** What the tables that a step creates must be like. */
export interface StepAcceptance {
  readonly maxCreatedTargets?: number
  readonly tableTemplateId?: string
  readonly requirePopulatedRows?: boolean
}

/** The step that the user has already confirmed, when a turn goes on with it. */
export interface ExpectedCanvasAction {
  readonly executionKey: string
  readonly proposalId: string
  readonly stepId?: string
  readonly hostRoleId: string
  readonly sourceRoleId?: string
  readonly canonicalGoal: string
  readonly allowedActionTypes: readonly CanvasActionType[]
  readonly requiredActionTypes?: readonly CanvasActionType[]
  readonly targetIds?: readonly string[]
  readonly reason?: string
  readonly acceptance?: StepAcceptance
  /** What the user reads when the step fails. */
  readonly fallbackBody?: string
}

type ProtocolFailureCategory = ProtocolFailure['category']

/** Asks the model once more, for a reply that can be used. */
export interface ProtocolRepair {
  /** "bind-proposal" wants a plan in place of a promise. */
  readonly kind: 'bind-proposal' | 'repair-action'
  readonly category: ProtocolFailureCategory
  readonly allowedActionTypes: readonly string[]
  readonly requiredActionTypes?: readonly string[]
  readonly canonicalGoal: string
  readonly executionKey?: string
  readonly proposalId?: string
  readonly stepId?: string
  readonly targetIds?: readonly string[]
}

export interface TurnMessage {
  readonly role: 'user' | 'assistant'
  readonly body: string
}

/** One model reply, as it is handed over. */
export interface AssistantActionInput {
  readonly responseBody: string
  readonly userMessage: string
  readonly canonicalGoal?: string
  readonly expectedCanvasAction?: ExpectedCanvasAction
  /** 1 for the reply to a repair request. */
  readonly protocolRepairAttempt?: number
  readonly protocolRepairSourceCategory?: ProtocolFailureCategory
  /** A change that the reply proposes must come as a plan. */
  readonly requireBoundProposal?: boolean
  /** Blocks the turn at once, whatever the reply holds. */
  readonly forcedProtocolFailureCategory?: ProtocolFailureCategory
  /** When given, the only action types that a stored plan may use. */
  readonly proposalBindingAllowedActionTypes?: readonly string[]
  readonly forbidCanvasActions?: { readonly blockWorkflowPlan?: boolean; readonly fallbackBody: string }
  readonly attachments?: readonly { readonly source?: string; readonly nodeId?: string }[]
  readonly assistantModeId?: string
  readonly hostRoleId?: string
  readonly sourceRoleId?: string
  readonly recentMessages?: readonly TurnMessage[]
  readonly reportActivity?: (activity: TurnActivity) => void
  readonly reportObservation?: (observation: TurnObservation) => void
}

export interface TurnObservation {
  readonly version: 1
  readonly id: string
  readonly status: string
  readonly title: string
  readonly summary: string
  readonly evidence: readonly string[]
  readonly actionTypes: readonly string[]
  readonly targets: readonly string[]
  readonly repairHint?: string
  readonly createdAt: number
}

export interface TurnActivity {
  readonly status: 'waiting' | 'running' | 'done' | 'blocked' | 'cancelled'
  readonly title: string
  readonly summary: string
  readonly steps: readonly {
    readonly id: string
    readonly label: string
    readonly status: 'waiting' | 'running' | 'done' | 'blocked'
    readonly detail?: string
  }[]
  readonly targets?: readonly string[]
}

export type TurnOutcome = 'verified' | 'blocked' | 'answered' | 'waiting' | 'stopped'

/** What a turn ends as. "verified" stands only beside a verified receipt. */
export interface AssistantTurnResult {
  readonly visibleBody: string
  readonly outcome?: TurnOutcome
  readonly activity?: TurnActivity
  readonly feedback?: string
  readonly mutationCount?: number
  readonly receipt?: ExecutionReceipt | null
  readonly verification?: ExecutionVerification | null
  readonly quickActions?: readonly QuickAction[]
  readonly canvasTransaction?: CanvasTransactionRef
  readonly protocolRepair?: ProtocolRepair
  /** Why a turn is blocked or stopped; null for any other. */
  readonly error?: string | null
}

export interface ActionVerification {
  readonly actionType: CanvasActionType
  readonly status: 'verified' | 'blocked' | 'skipped'
  readonly summary: string
  /** Labels of the nodes or groups concerned. */
  readonly targets: readonly string[]
  readonly targetIds?: readonly string[]
}

export interface ActionGateOptions {
  readonly requiredActionTypes?: readonly string[]
  readonly userMessage: string
  readonly confirmedProposalRisk?: ProposalRisk
  readonly exactPayloadConfirmed?: boolean
  readonly assistantModeId?: string
  readonly confirmationGranted?: boolean
  readonly skipIntentCheck?: boolean
}

export type ActionGateResult =
  | { readonly ok: true }
  | {
      readonly ok: false
      readonly feedback: string
      readonly visibleBody: string
      readonly requiresConfirmation?: true
    }

/** The parts of a draft that a batch changes. */
export interface ActionDraftState {
  readonly nodes: CanvasDraft['nodes']
  readonly edges: CanvasDraft['edges']
  readonly groups: CanvasDraft['groups']
  readonly viewport?: DraftViewport
  readonly activeEditor?: CanvasDraft['activeEditor']
  readonly assistantActionLog?: readonly ActionLogEntry[]
  readonly createdNodes: readonly CanvasDraftNode[]
}

/** What applying a batch yields. */
export interface ActionApplyResult extends ActionDraftState {
  readonly summaries: readonly string[]
  readonly verifications: readonly ActionVerification[]
  /** The draft changed. */
  readonly updated: boolean
  readonly handled: boolean
  readonly needsClarification?: boolean
  /** Which target was meant: asked for before anything runs. */
  readonly clarification?: { readonly selector: string; readonly quickActions: readonly QuickAction[] }
}

/** A file of the project, as selectors name it. */
export interface ActionResource {
  readonly id: string
  readonly title?: string
  readonly summary?: string
  readonly sourceTitle?: string
  readonly sourcePath?: string
  readonly resourceContentCategory?: string
  readonly resourceContentCategoryLabel?: string
  readonly resourceNote?: string
  readonly prompt?: string
  readonly modelTitle?: string
  readonly primaryAsset?: { readonly title?: string; readonly path?: string }
  readonly resourceTags?: readonly string[]
  readonly assets?: readonly { readonly id?: string; readonly title?: string; readonly path?: string }[]
}

/**
 * What lies outside the draft. An action that needs an absent one is blocked with a sentence. An applier calls them in
 * a dry run too: they only note what is to be done, and it is done once, after the change of the canvas.
 */
export interface ActionEffects {
  readonly selectNode?: (nodeId: string, focus: boolean) => boolean
  readonly startGeneration?: (nodeId: string) => boolean
  readonly setResourceFavorite?: (resourceId: string, favorite: boolean) => boolean
  readonly updateResourceMetadata?: (
    resourceId: string,
    change: { readonly contentCategory?: string; readonly tags?: readonly string[]; readonly note?: string },
  ) => boolean
}

/** Everything that an applier reads. Each applier takes one action and the state before it, and answers the state after. */
export interface ActionContext {
  /** With the selection of the scene in its nodes: for resolving targets, never to be committed. */
  readonly draft: CanvasDraft
  readonly isDryRun: boolean
  readonly userMessage: string
  readonly currentTarget?: { readonly nodeId: string }
  readonly resources: readonly CanvasResourceItem[]
  /** Read once for dry run and real run. */
  readonly insertionPoint?: Point
  readonly models: {
    readonly audio: readonly PageCatalogModel[]
    readonly image: readonly PageCatalogModel[]
    readonly video: readonly PageCatalogModel[]
  }
  readonly effects: ActionEffects
  readonly now: number
  /** New ids, equal in dry run and real run. */
  readonly createId: (prefix: string) => string
}

export type ActionApplier<Action extends AssistantCanvasAction = AssistantCanvasAction> = (
  action: Action,
  state: ActionDraftState,
  context: ActionContext,
) => ActionApplyResult

/** An applier for every type of action that there is. */
export type ActionAppliers = {
  readonly [Type in CanvasActionType]: ActionApplier<AssistantCanvasAction & { readonly type: Type }>
}

/** An action set that waits for the user's word, held by the page; the ledger has the lasting form. */
export interface PendingConfirmationRef {
  readonly kind: 'target' | 'plan'
  readonly actions?: readonly AssistantCanvasAction[]
  readonly options?: readonly PendingActionOption[]
  readonly createdAt: number
  readonly expiresAt?: number
  readonly quickActions?: readonly QuickAction[]
  readonly selector?: string
  readonly sourceUserMessage: string
  readonly canonicalGoal?: string
  readonly executionKey?: string
  readonly hostRoleId?: string
  readonly parentWorkflowStepId?: string
  readonly proposalId?: string
  readonly sourceRoleId?: string
}

export type PendingConfirmationHolder = { current: PendingConfirmationRef | null }

/** How a turn writes into the ledger of the draft that it read. */
export interface LedgerWrites {
  readonly commitLedger: (draft: CanvasDraft, ledger: AssistantTaskLedger) => void
  readonly withWorkflowPlanOutcome: (
    ledger: AssistantTaskLedger,
    outcome: string,
    summary: string,
  ) => AssistantTaskLedger
  readonly recordWorkflowPlanOutcome: (result: { readonly outcome: string; readonly summary: string }) => void
}
