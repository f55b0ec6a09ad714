import { digest } from '#shared/kit/canonical-json.ts'
import { harnessRegistryPolicy } from '../registry/revisions.ts'
import { GENERATION_PLAN_SCHEMA, type MainGenerationPlan, type PlanIdentity } from './plan.ts'

// What follows from the call and the node alone. It stays the same through every quote and every preparation.

export type PlanSubject = Pick<MainGenerationPlan, 'source' | 'kind'>

export const policyOf = ({ source }: Pick<MainGenerationPlan, 'source'>) =>
  harnessRegistryPolicy(source.registryRevision)

export function identityOf({ source, nodeId }: Pick<MainGenerationPlan, 'source' | 'nodeId'>): {
  readonly actionId: string
  readonly executionIdentity: PlanIdentity
} {
  const key = digest('assistant-main-generation-identity-v1', { sourceDigest: source.sourceDigest, nodeId })
  return {
    actionId: `main-generation-${key}`,
    executionIdentity: { executionRequestId: `main-generate-${key}`, generationAttemptId: `main-attempt-${key}` },
  }
}

export const sealPlan = (plan: Omit<MainGenerationPlan, 'planDigest'>): MainGenerationPlan => ({
  ...plan,
  planDigest: digest(GENERATION_PLAN_SCHEMA, plan),
})

/** As the plan was before it had a price. */
export function unquotedPlan(plan: MainGenerationPlan): MainGenerationPlan {
  const { planDigest: _digest, modelBinding: _model, generationRun: _run, ...rest } = plan
  const confirmationSummary = { ...plan.confirmationSummary, cost: { quoteKind: 'unavailable' } as const }
  return sealPlan({ ...rest, confirmationSummary })
}

export const isUnquoted = ({
  modelBinding,
  imageRun,
  generationRun,
  confirmationSummary,
}: MainGenerationPlan): boolean =>
  !modelBinding && !imageRun && !generationRun && confirmationSummary.cost.quoteKind === 'unavailable'

/** Whether the service makes it in a generation run of its own, and not as a node execution. */
export function isMediaRunPlan(plan: PlanSubject): boolean {
  const { generationRunProtocol, generationRunImages } = policyOf(plan)
  return generationRunProtocol !== undefined && (plan.kind !== 'image' || generationRunImages === true)
}

export const usesV2 = (source: MainGenerationPlan['source']): boolean =>
  policyOf({ source }).generationRunProtocol === 'generation-run-v2'

/** Whether linked media may go along. */
export function takesReferences(plan: PlanSubject): boolean {
  const { generationReferences, generationRunImages } = policyOf(plan)
  return generationReferences === true && (plan.kind !== 'image' || generationRunImages === true)
}
