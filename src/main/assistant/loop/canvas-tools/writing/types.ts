import type { GraphRowEvidence, ResolvedGraphTarget } from '#shared/assistant/plans/graph-objects.ts'
import type { MutationReadback } from '#shared/assistant/plans/types.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import type { MutationPlan, WritePlan } from '#main/assistant/records/canvas-plans/write-plan.ts'
import type {
  ConfirmedPlan,
  MutationConfirmationOperation,
  UserDecision,
} from '#main/assistant/records/confirmations/types.ts'
import type { ExecutionReference } from '#main/assistant/records/runs/types.ts'
import type { HarnessToolInput, HarnessToolPreparation } from '#main/assistant/records/tools/types.ts'
import type { CanvasCommands } from '../broker.ts'
import type { TableReferences } from '../reading/types.ts'

/** Text and settings tools name a node id; the others what their references resolved to. */
export type MutationTarget =
  | string
  | readonly string[]
  | TableReferences
  | { readonly targets: readonly ResolvedGraphTarget[]; readonly rowEvidence: GraphRowEvidence | null }

export interface PrepareMutation {
  readonly source: ToolSource
  readonly target: MutationTarget
  readonly signal: AbortSignal
  /** Only for a settings call with a Midjourney action. */
  readonly mjSourceNodeId?: string
}

/** One run's way to plan a change, have the page carry it out, and prove it on the saved canvas. */
export interface MutationDomain {
  readonly prepare: (order: PrepareMutation) => Promise<WritePlan>
  readonly execute: (plan: MutationPlan, signal: AbortSignal) => Promise<CanvasCommands['mutate']['answer']>
  /** A failure is the caller's to ignore. */
  readonly present: (plan: MutationPlan) => Promise<void>
  readonly persist: (plan: MutationPlan, receiptId: string) => Promise<boolean>
  readonly read: (
    plan: MutationPlan,
  ) => Promise<{ readonly readback: MutationReadback; readonly reference: ExecutionReference }>
}

/** The user's consent to one tool's changes that remove or replace something. */
export interface MutationConfirmationOwner {
  readonly retained: (callId: string) => Promise<MutationConfirmationOperation | undefined>
  readonly offer: (plan: ConfirmedPlan) => Promise<MutationConfirmationOperation>
  readonly preparation: (operation: MutationConfirmationOperation) => Promise<HarnessToolPreparation>
  /** False when the confirmation is none of this tool's. */
  readonly confirm: (input: {
    readonly confirmationId: string
    readonly decision: UserDecision
    readonly source: 'user'
  }) => Promise<boolean>
  readonly authorize: (input: Pick<HarnessToolInput, 'call' | 'prepared'>) => Promise<boolean>
}
