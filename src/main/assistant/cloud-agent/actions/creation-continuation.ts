import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import type { SafeCanvasSummary } from '#shared/assistant/formats/safe-canvas-summary.ts'
import { codedError } from '#shared/kit/errors.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { createAssistantProviderCanvasCreationBindingV1 } from '../catalogue/canvas-context.ts'
import type { CreationPlan } from '../evidence/creation-proof.ts'
import { recoveryError } from '../evidence/recovery-error.ts'
import type { PrimitiveReport } from '../evidence/report-kinds.ts'
import { safeResultTextOf } from '../evidence/tool-report.ts'
import { cleanAssistantProviderCanvasPlanV2 } from '../plans/canvas-plan.ts'
import { TABLE_PLAN_SCHEMA } from '../plans/table-plan.ts'
import { sameCanonical } from '../schema/fields.ts'

// What an earlier creation means for the next call: one that made nothing leaves the canvas as it was known, and after any
// other the model has to look again.

export interface EarlierCreation {
  readonly scope: RunScope
  /** As it was known before the creation. */
  readonly safeCanvasSummary: SafeCanvasSummary
  readonly plan: CreationPlan
  readonly report: PrimitiveReport
}

/** The canvas has changed, and only another read can say how. */
export const readRequired = (code: string, reason: string) =>
  Object.assign(recoveryError(code, reason), { canvasReadRequired: true as const })

const codeOf = (kind: 'CREATE' | 'TABLE') => `ASSISTANT_PROVIDER_CANVAS_${kind}_CONTINUATION_V2_RECOVERY_REQUIRED`

export function advanceAssistantProviderCanvasCreationContinuationV2(given: EarlierCreation): SafeCanvasSummary {
  const scope = runScope(given.scope)
  const safeCanvasSummary = cleanAssistantSafeCanvasSummaryV1(given.safeCanvasSummary)
  const plan = cleanAssistantProviderCanvasPlanV2(given.plan) as CreationPlan
  const code = codeOf(plan.schema === TABLE_PLAN_SCHEMA ? 'TABLE' : 'CREATE')
  const binding = createAssistantProviderCanvasCreationBindingV1({ scope, safeCanvasSummary })
  const follows = sameCanonical(plan.scope, scope) && sameCanonical(plan.primitiveIntent.binding, binding)
  if (!follows) throw recoveryError(code, 'an earlier creation was planned on another canvas')
  // It proves the stored report once more.
  safeResultTextOf(plan, given.report)
  if (given.report.status !== 'verified') return safeCanvasSummary
  throw readRequired(code, 'the canvas has to be read again after a creation')
}

export function advanceAssistantProviderCanvasTableContinuationV2(given: EarlierCreation): SafeCanvasSummary {
  if (given.plan.schema !== TABLE_PLAN_SCHEMA) throw codedError(codeOf('TABLE'), 'plan makes no table')
  return advanceAssistantProviderCanvasCreationContinuationV2(given)
}
