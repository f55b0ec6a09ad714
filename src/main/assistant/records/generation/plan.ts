/*
 * Describes one media generation from the tool source that asked for it to the cost shown for
 * confirmation. A plan carries the canvas draft, the request, the identity and the digest
 * together, with the cost inside its summary. Bindings for a particular way of running are
 * optional fields, so code that reads them must handle their absence.
 */
import type { UnquotedSummary } from '#shared/assistant/facades/types.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import type { WorkflowPlacement } from '#shared/assistant/generation/types.ts'
import type { CanvasDraft, MediaKind } from '#shared/canvas/types.ts'
import type { GenerationCommitBinding, NodeExecutionRequest } from '#shared/generation/requests/types.ts'
import type { ModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import type { ImageCatalogChoices } from './images/catalog.ts'
import type { ImageRunBinding } from './images/run.ts'
import type { MediaRunBinding } from './media/run.ts'
import type { GenerationRunBindingV2 } from './run-v2.ts'

export const GENERATION_PLAN_SCHEMA = 'assistant-main-generation-plan-v1'

/**
 * Narrow on quoteKind before reading costPoints: an unavailable quote has no number at all, which
 * keeps it distinct from a cost of 0.
 */
export type PlannedCost =
  | { readonly quoteKind: 'unavailable' }
  | { readonly quoteKind: 'exact' | 'upper_bound'; readonly costPoints: number }

export interface GenerationSummary extends Omit<UnquotedSummary, 'cost'> {
  readonly cost: PlannedCost
}

/** The same for one call on one node, whatever is quoted. */
export interface PlanIdentity {
  readonly executionRequestId: string
  readonly generationAttemptId: string
}

/** One paid generation of `canvas_generate`. A quoted plan keeps the identity of the unquoted one. */
export interface MainGenerationPlan {
  readonly schema: typeof GENERATION_PLAN_SCHEMA
  readonly source: ToolSource
  readonly nodeId: string
  readonly nodeRef: string
  readonly kind: MediaKind
  /**
   * The identity is left out of the request because the plan holds it in executionIdentity; the
   * commit binding becomes optional, so a plan can exist without one.
   */
  readonly request: Omit<NodeExecutionRequest, 'executionIdentity' | 'generationCommitBinding'> & {
    readonly generationCommitBinding?: GenerationCommitBinding
  }
  readonly inputSignature: string
  readonly workflowScopeKey: string
  readonly confirmationSummary: GenerationSummary
  /** Shared by identity, and on disk a file of its own: see `stored-drafts.ts`. */
  readonly originalDraft: CanvasDraft
  readonly actionId: string
  readonly executionIdentity: PlanIdentity
  readonly planDigest: string
  readonly modelBinding?: ModelBinding
  readonly imageRun?: ImageRunBinding
  readonly imageChoices?: ImageCatalogChoices
  readonly generationRun?: MediaRunBinding | GenerationRunBindingV2
  readonly workflowPlacement?: WorkflowPlacement
}
