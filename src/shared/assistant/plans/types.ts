import type { UnknownRecord } from '#shared/kit/values.ts'
import type { ExecutionReceipt } from '#shared/canvas/assistant/types.ts'
import type { SceneItemKind } from '#shared/canvas/scene/types.ts'
import type { CanvasDraftEdge, CanvasDraftGroup, CanvasDraftNode } from '#shared/canvas/types.ts'
import type { CreationContext } from '../formats/creation-context.ts'
import type { ToolSource } from '../formats/tool-source.ts'

/** Page and main process each bring their own `digest` and `canonicalJson`, which give the same bytes. */
export interface DigestPorts {
  readonly digest: (domain: string, value: unknown) => string
  readonly canonical: (value: unknown) => string
}

export type MutationKind = SceneItemKind
export type CanvasObject = CanvasDraftNode | CanvasDraftEdge | CanvasDraftGroup

/** Null where the object did not exist before, or does not exist after. */
export interface MutationChange {
  readonly kind: MutationKind
  readonly id: string
  readonly beforeDigest: string | null
  readonly afterDigest: string | null
}

export const PROJECT_UNDO_POLICY = 'project-ledger-v1'

/** What proof, undo and commit read of a plan, whichever tool made it. */
export interface MutationIntent {
  readonly toolName?: string
  readonly actionId: string
  readonly executionKey: string
  readonly canvasTransactionId: string
  readonly undoTransactionId: string
  readonly intentDigest: string
  readonly binding: Pick<CreationContext, 'sceneRevision'>
  readonly actionTypes: readonly string[]
  readonly changes: readonly MutationChange[]
  readonly requiresConfirmation: boolean
  readonly undoPolicy?: string
  readonly undoSnapshotDigest?: string
  readonly safeProjection: { readonly summary: string }
}

/** What every plan of the loop has in common. */
export interface PlanFrame<Schema extends string = string> extends MutationIntent {
  readonly schema: Schema
  readonly source: ToolSource
  readonly binding: CreationContext
  readonly undoPolicy: typeof PROJECT_UNDO_POLICY
  readonly undoSnapshotDigest: string
}

/** An object that a change was planned against, as the plan saw it. */
export interface PlanBinding {
  readonly kind: MutationKind
  readonly id: string
  readonly beforeDigest: string
  readonly queryRef: string
  readonly queryDigest: string
}

export interface PlanCodec<Plan> {
  /** Gives a valid plan back unchanged and throws for any other. It grants nothing. */
  readonly clean: (plan: unknown) => Plan
}

export interface UndoChange extends MutationChange {
  /** The whole object as it stood before; null when the change made it. */
  readonly before: (UnknownRecord & { readonly id: string }) | null
}

export interface UndoRelation {
  readonly kind: MutationKind
  readonly id: string
  readonly digest: string
}

export interface UndoOrder {
  readonly kind: MutationKind
  readonly before: readonly string[]
  readonly after: readonly string[]
}

export interface MutationUndoRecord {
  readonly schema: 'project-mutation-undo-record-v1'
  readonly actionId: string
  readonly executionKey: string
  readonly intentDigest: string
  readonly baseRevision: number
  readonly nextRevision: number
  readonly changes: readonly UndoChange[]
  readonly relations: readonly UndoRelation[]
  readonly orders: readonly UndoOrder[]
  readonly recordDigest: string
}

/** Digests only: contents of the canvas never leave its file. */
export interface MutationUndoReference {
  readonly schema: 'assistant-mutation-undo-recovery-v1'
  readonly actionId: string
  readonly receiptId: string
  readonly sourceReceiptDigest: string
  readonly recordDigest: string
  readonly intentDigest: string
  readonly baseRevision: number
  readonly nextRevision: number
  readonly changes: readonly MutationChange[]
}

export interface MutationUndoStep {
  readonly recovery: MutationUndoReference
  readonly actionId: string
  readonly executionKey: string
  readonly canvasTransactionId: string
}

export interface ChangedFact {
  readonly kind: MutationKind
  readonly id: string
  readonly fact: CanvasObject | null
}

export interface MutationReadback {
  readonly receipt: ExecutionReceipt
  readonly changedFacts: readonly ChangedFact[]
}

export interface MutationReadbackProof {
  readonly receiptId: string
  readonly canvasTransactionId: string
  readonly undoTransactionId: string
  readonly changedFactsDigest: string
  readonly continuationState: 'reread-required'
  readonly undoRecovery?: MutationUndoReference
  readonly readbackDigest: string
}
