/*
 * Declares the data for three stages of a canvas change: the intent to make it, the recovery proof
 * that it happened, and the undo action that takes it back. Nothing here exists at run time, so
 * limits the types can't express, such as ranges or unique ids, are kept by the reader functions.
 * Literal `schema` values tell the members of a union apart. A step proof can stand alone in an
 * undo action or sit inside one step of a task proof.
 */
import type { AssistantRuntimeMode } from '../runtime/risk-policy.ts'
import type { GenerationReview } from '../formats/generation-confirmation.ts'
import type { MaterialLimitPause } from '../formats/material-limit-pause.ts'
import type { ModelBudgetConfirmation } from '../formats/model-budget-confirmation.ts'
import type { ModelTurnConfirmation } from '../formats/model-turn-confirmation.ts'
import type { MutationConfirmation } from '../plans/mutation-confirmation.ts'
import type { VoiceConsentConfirmation } from '../formats/voice-consent-confirmation.ts'
import type { ProviderCanvasActionReference, ProviderCanvasConfirmation } from './canvas-action-references.ts'
import type { MutationUndoReference } from '../plans/types.ts'

// How a change of the canvas is taken back. The page hands over a recovery proof with every verified change; when the
// user asks for the undo, the main process hands it back inside an undo action.

interface Revisions {
  /**
   * The two must differ: 4 and 5 are accepted, 4 and 4 are refused.
   */
  readonly baseRevision: number
  readonly nextRevision: number
}

/**
 * On each axis the position after is the position before plus the delta, as in 100 + 40 = 140. The
 * numbers are redundant on purpose of checking: a proof with 141 there is refused, and so is one
 * whose deltas are both 0.
 */
export interface MovedNode {
  readonly afterX: number
  readonly afterY: number
  readonly beforeX: number
  readonly beforeY: number
  readonly deltaX: number
  readonly deltaY: number
  readonly targetNodeId: string
  readonly targetNodeType: string
}

/** The only proof without a schema. */
export interface MoveRecovery extends Revisions, MovedNode {
  /**
   * Declared as undefined so that `schema` can be read on any step proof without narrowing first,
   * and compared with the undefined entry in undo-action.ts.
   */
  readonly schema?: undefined
  readonly actionId: string
  readonly actionType: 'v2_move_node'
  readonly receiptId: string
}

/**
 * Shares its action type with the single move, so only `schema` separates the two. One action id
 * and one receipt cover all the nodes, and a node may appear only once.
 */
export interface SelectedLayoutRecovery extends Revisions {
  readonly schema: 'assistant-selected-layout-recovery-v1'
  readonly actionId: string
  readonly actionType: 'v2_move_node'
  readonly receiptId: string
  /** Only the nodes that moved. */
  readonly nodes: readonly MovedNode[]
}

/**
 * Carries no coordinates, unlike the move proofs; it identifies the created node and holds a
 * digest instead.
 */
export interface CreateNodeRecovery extends Revisions {
  readonly schema: 'assistant-create-node-recovery-v1'
  readonly actionId: string
  readonly actionType: 'v2_create_node'
  readonly receiptId: string
  readonly postStateDigest: string
  readonly targetNodeId: string
  readonly targetNodeType: string
}

/**
 * A task proof is left out, so tasks cannot be nested in one another.
 */
export type StepRecovery = MoveRecovery | SelectedLayoutRecovery | CreateNodeRecovery | MutationUndoReference

/**
 * Within one task, steps may not share an undo transaction id, nor their proofs a receipt id.
 */
export interface TaskUndoStep {
  readonly actionId: string
  readonly executionKey: string
  readonly canvasTransactionId: string
  readonly undoTransactionId: string
  readonly recovery: StepRecovery
}

/** Several changes of one run, undone together. */
export interface TaskCanvasRecovery {
  /**
   * A task with a single step is refused. The first step matters beyond its order, because the
   * surrounding undo action must repeat its four ids.
   */
  readonly schema: 'assistant-task-canvas-recovery-v1'
  /** Newest first. */
  readonly steps: readonly TaskUndoStep[]
}

export type UndoRecovery = StepRecovery | TaskCanvasRecovery

/**
 * Binds each undo schema to one proof type at compile time. For unknown data the same pairing is
 * checked by the table in undo-action.ts.
 */
interface UndoOf<Schema extends string, Recovery> {
  readonly schema: Schema
  readonly sourceRunId: string
  readonly actionId: string
  readonly executionKey: string
  readonly canvasTransactionId: string
  readonly undoTransactionId: string
  readonly recovery: Recovery
}

export type UndoAction =
  | UndoOf<'assistant-deterministic-move-undo-v1', MoveRecovery>
  | UndoOf<'assistant-selected-layout-undo-v1', SelectedLayoutRecovery>
  | UndoOf<'assistant-create-node-undo-v1', CreateNodeRecovery>
  | UndoOf<'assistant-mutation-undo-v1', MutationUndoReference>
  | UndoOf<'assistant-task-canvas-undo-v1', TaskCanvasRecovery>

export interface DeterministicMoveIntent {
  readonly schema: 'assistant-deterministic-move-intent-v1'
  readonly confirmationId: string
  readonly actionId: string
  readonly executionKey: string
  readonly undoTransactionId: string
  readonly targetNodeId: string
  readonly sceneRevision: number
  /**
   * The offset is fixed by literal types: a node at x 100 goes to 140, and an intent with 41 is
   * refused.
   */
  readonly deltaX: 40
  readonly deltaY: 0
}

/**
 * Deltas are relative to where the node stands. The type admits any number; the limits are applied
 * when a plan is read.
 */
export interface LayoutMove {
  readonly type: 'v2_move_node'
  readonly node: string
  readonly deltaX: number
  readonly deltaY: number
}

export interface SelectedLayoutPlan {
  readonly schema: 'assistant-selected-layout-plan-v1'
  readonly contextDigest: string
  readonly goalRevision: number
  readonly planRevision: number
  readonly moves: readonly LayoutMove[]
}

/**
 * Holds the plan's fields flat beside the ids for carrying it out. `planDigest` is taken over the
 * plan with the plan's own schema, not over this object.
 */
export interface SelectedLayoutIntent {
  readonly schema: 'assistant-selected-layout-intent-v1'
  readonly confirmationId: string
  readonly actionId: string
  readonly executionKey: string
  readonly canvasTransactionId: string
  readonly undoTransactionId: string
  readonly contextDigest: string
  readonly goalRevision: number
  readonly planRevision: number
  readonly sceneRevision: number
  readonly modelCallRef: string
  readonly planDigest: string
  readonly selectedNodeIds: readonly string[]
  readonly moves: readonly LayoutMove[]
}

/**
 * Tells the number of targets and a digest, not the moves themselves. An arrangement of one target
 * is refused, as is a summary with a line break.
 */
export interface ProviderCanvasToolReference {
  readonly schema: 'assistant-provider-canvas-tool-reference-v1'
  readonly actionRef: string
  readonly capabilityId: string
  readonly action: 'move' | 'arrange' | 'create'
  readonly targetCount: number
  readonly summary: string
  readonly executionKey: string
  readonly intentDigest: string
  readonly assistantModeId: AssistantRuntimeMode
}

/** What a run has prepared and the user, the policy or the page has yet to deal with. */
export type ActionIntent =
  | MaterialLimitPause
  | MutationConfirmation
  | VoiceConsentConfirmation
  | GenerationReview
  | ModelBudgetConfirmation
  | ModelTurnConfirmation
  | DeterministicMoveIntent
  | SelectedLayoutIntent
  | ProviderCanvasToolReference
  | ProviderCanvasConfirmation
  | ProviderCanvasActionReference
