import type { MutationConfirmation } from '#shared/assistant/plans/mutation-confirmation.ts'
import type { MainGraphPlan } from '#shared/assistant/plans/graph-plan.ts'
import type { MainMutationPlan } from '#shared/assistant/plans/mutation-plan.ts'
import type { MainTablePlan } from '#shared/assistant/plans/table-plan.ts'

/** Only such changes may have to be confirmed. */
export type ConfirmedPlan = MainMutationPlan | MainTablePlan | MainGraphPlan

export type UserDecision = 'approve' | 'reject'

/** The task's execution policy, chosen by the user, decided in the user's place. */
export interface TaskModeAuthorization {
  readonly source: 'task-mode'
  readonly policyDigest: string
}

export interface MutationConfirmationOperation {
  readonly plan: ConfirmedPlan
  readonly confirmation: MutationConfirmation
  readonly decision:
    | null
    | { readonly decision: UserDecision; readonly at: number }
    | ({ readonly decision: 'approve'; readonly at: number } & TaskModeAuthorization)
}

/** The run's `mainMutationConfirmations`. */
export interface MutationConfirmationState {
  readonly version: number
  readonly operations: Readonly<Record<string, MutationConfirmationOperation>>
  /** The canonical text of every event, in order. */
  readonly events: readonly string[]
}

export type MutationConfirmationEvent =
  | {
      readonly type: 'offered'
      readonly callId: string
      readonly plan: ConfirmedPlan
      readonly confirmation: MutationConfirmation
      /** Exactly under execution modes. */
      readonly authorization?: TaskModeAuthorization
    }
  | {
      readonly type: 'decided'
      readonly callId: string
      readonly confirmationId: string
      readonly decision: UserDecision
      readonly source: 'user'
    }
