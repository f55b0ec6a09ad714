import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import type { MainGraphPlan, GraphOperation } from '#shared/assistant/plans/graph-plan.ts'
import type { GraphObjectBinding, GraphRowEvidence, GraphTarget } from '#shared/assistant/plans/graph-objects.ts'
import type { LayoutOperation, MainLayoutPlan } from '#shared/assistant/plans/layout-plan.ts'
import type { MainMutationPlan } from '#shared/assistant/plans/mutation-plan.ts'
import type { NodeSettingsPlan } from '#shared/assistant/plans/node-settings-plan.ts'
import type { MainTablePlan } from '#shared/assistant/plans/table-plan.ts'
import type { PromptObservation } from '../observations/prompt-observation.ts'

export interface GraphObservation {
  readonly schema: 'assistant-main-graph-observation-v1'
  readonly source: ToolSource
  readonly targets: readonly GraphTarget[]
  readonly rowEvidence: GraphRowEvidence | null
  readonly operation: GraphOperation
  readonly observedAt: number
  readonly captureDigest: string
  readonly resultBindings: readonly GraphObjectBinding[]
  readonly observationDigest: string
}

export interface LayoutObservation {
  readonly schema: 'assistant-main-layout-observation-v1' | 'assistant-main-auto-layout-observation-v1'
  readonly source: ToolSource
  readonly nodeIds: readonly string[]
  readonly nodeTitles: readonly string[]
  readonly operation: LayoutOperation
  readonly observedAt: number
  readonly captureDigest: string
  readonly observationDigest: string
}

/** The saved canvas already held what the call asked for: it ends without a write. */
export type WriteObservation = PromptObservation | GraphObservation | LayoutObservation

/** Carried out by the page as one transaction. */
export type MutationPlan = MainMutationPlan | NodeSettingsPlan | MainTablePlan | MainGraphPlan | MainLayoutPlan

/** What a writing tool keeps in its preparation; told apart by `schema`. A settings plan may be `unchanged`. */
export type WritePlan = MutationPlan | WriteObservation

/** What the model reads of a plan that was written and proven. */
export interface WriteResultData {
  readonly mutationNodeIds: readonly string[]
  /** Canonical JSON. */
  readonly content: string
  readonly graphBindings?: readonly GraphObjectBinding[]
}
