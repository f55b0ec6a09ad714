import type { GraphObjectBinding } from '#shared/assistant/plans/graph-objects.ts'
import type { MainPlan } from '#shared/assistant/plans/main-plan.ts'
import type { GraphObservation } from '../observations/graph-observation.ts'
import type { LayoutObservation } from '../observations/layout-observation.ts'
import type { PromptObservation } from '../observations/prompt-observation.ts'

/** The saved canvas already held what the call asked for: it ends without a write. */
export type WriteObservation = PromptObservation | GraphObservation | LayoutObservation

/** Carried out by the page as one transaction. */
export type MutationPlan = MainPlan

/** What a writing tool keeps in its preparation; told apart by `schema`. A settings plan may be `unchanged`. */
export type WritePlan = MutationPlan | WriteObservation

/** What the model reads of a plan that was written and proven. */
export interface WriteResultData {
  readonly mutationNodeIds: readonly string[]
  /** Canonical JSON. */
  readonly content: string
  readonly graphBindings?: readonly GraphObjectBinding[]
}
