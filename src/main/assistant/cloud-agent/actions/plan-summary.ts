/*
 * Turns a canvas plan into its one-line description and its risk level. The plan's schema selects
 * the source of the text: generation plans are composed here, mutation plans bring their own
 * summary, and the rest use fixed texts. A plan without a valid public text is refused, not shown
 * with a gap.
 */
import {
  CONFIRMATION_V2_SUMMARIES,
  FOCUS_V2_SUMMARY,
  GENERATION_V2_PREFIX,
  isGenerationSummaryV2,
} from '#shared/assistant/undo/canvas-action-references.ts'
import { refuse } from '#shared/kit/records.ts'
import { BASIC_PLAN_SCHEMA } from '../plans/basic-plan.ts'
import type { CanvasPlan } from '../plans/canvas-plan.ts'
import { FOCUS_PLAN_SCHEMA } from '../plans/focus-plan.ts'
import { GENERATION_ACTION_PLAN_SCHEMA, type GenerationActionPlan } from '../plans/generation-action-plan.ts'
import { MUTATION_PLAN_SCHEMA } from '../plans/mutation-plan.ts'
import { TABLE_PLAN_SCHEMA } from '../plans/table-plan.ts'

const fail = refuse('ASSISTANT_PROVIDER_CANVAS_CONFIRMATION_V2_INVALID')

function generationSummary({ primitiveIntent }: GenerationActionPlan): string {
  const { cost, modelTitle, nodeTitle, replacesExistingOutput, specLabel } =
    primitiveIntent.generationPlan.confirmationSummary
  const isKnown = cost.quoteKind !== 'unavailable'
  // With costPoints 12 and quoteKind k this gives "12 积分（k）"; an unavailable quote shows no number
  // at all.
  const price = isKnown ? `${cost.costPoints} 积分（${cost.quoteKind}）` : '金额暂不可用，按实际使用计费'
  const replaced = replacesExistingOutput === true ? '；将更新节点产物并保留版本' : ''
  const summary = `${GENERATION_V2_PREFIX}${nodeTitle} · ${modelTitle} · ${specLabel}；${price}${replaced}`
  // Titles come from the plan, so the composed text is tested as a whole before it is shown.
  return isGenerationSummaryV2(summary) ? summary : fail('plan has no public description')
}

const creationSummary = (kind: string): string =>
  CONFIRMATION_V2_SUMMARIES[kind] ?? fail('plan has no public description')

/** What the user is asked, and what the timeline says afterwards. */
export function summaryForPlanV2(plan: CanvasPlan): string {
  switch (plan.schema) {
    case GENERATION_ACTION_PLAN_SCHEMA:
      return generationSummary(plan)
    case FOCUS_PLAN_SCHEMA:
      return FOCUS_V2_SUMMARY
    case MUTATION_PLAN_SCHEMA:
      return plan.primitiveIntent.safeProjection.summary
    case TABLE_PLAN_SCHEMA: {
      const { template } = plan.arguments
      // A missing template and "blank" both use the plain table text; another template is looked
      // up by its own name.
      return creationSummary(template && template !== 'blank' ? template : 'table')
    }
    case BASIC_PLAN_SCHEMA:
      return creationSummary(plan.arguments.kind)
  }
}

/**
 * Plans that carry no riskLevel count as low.
 */
export const riskOfPlan = (plan: CanvasPlan): 'low' | 'confirm' | 'paid' =>
  'riskLevel' in plan ? plan.riskLevel : 'low'
