/*
 * Checks that the ceiling in an intent belongs to its plan and equals the budget in its prepared
 * request. Requests with an action context take the ceiling from the fee bound in the catalog's
 * discovery; others carry an observed answer to a price question. In both cases the expected side
 * is worked out again from the plan, the binding and the catalog, so a bound recorded for
 * something else does not match.
 */
import { exact, fail } from '#shared/models/protocols/run-v2/core.ts'
import { requestFor } from '#shared/models/protocols/run-v2/price-bound.ts'
import { clean, type PriceBoundObservation } from '#main/generation/records/run-v2/price-observation.ts'
import { sameJson } from '#main/generation/records/run-v2/request.ts'
import { cleanCatalog, selectedDescriptor } from '#main/generation/runs/v2/actions/action-catalog.ts'
import { cleanDiscovery } from '#main/generation/runs/v2/actions/discovery.ts'
import { type ProfileSelection, selectGenerationRunProfile } from '#main/generation/runs/v2/input/selection.ts'
import type { MainGenerationPlan } from '../plan.ts'
import { policyOf } from '../plan-identity.ts'
import type { ActionFeeBound, CatalogModel, GenerationRunIntentV2 } from '../run-v2.ts'
import { originalNodeOf } from './voice-binding.ts'

// The most that a run may cost, known before it has a price: a task with limits asks for no more than that.

export const isActionCatalog = ({ schema }: { readonly schema?: unknown }): boolean => schema === 'mj-action-catalog-v1'

/** Without a time the discovery may have lapsed. */
export function actionFeeBound(plan: MainGenerationPlan, catalogModel: CatalogModel, now?: number): ActionFeeBound {
  // Only a plan whose policy allows these actions gets a bound. The catalog is cleaned first, and
  // the descriptor picked by its action intent supplies the fee.
  if (policyOf(plan).mjActions !== true) return fail('ACTION_BIRTH_UNSUPPORTED')
  const { actionDiscovery, actionIntent } = cleanCatalog(catalogModel)
  const discovery = now === undefined ? actionDiscovery : cleanDiscovery(actionDiscovery, { now })
  return Object.freeze({
    schema: 'main-mj-action-fee-bound-v1',
    response: { bound: selectedDescriptor(discovery, actionIntent).feeBound },
    discoveryRevision: discovery.revision!,
    expiresAt: discovery.expiresAt!,
  })
}

export function profileOfPlan(
  plan: MainGenerationPlan,
  { modelBinding: binding, catalogModel }: Pick<GenerationRunIntentV2, 'modelBinding' | 'catalogModel'>,
): ProfileSelection {
  const originalNode = originalNodeOf(plan, () => fail('PLAN'))
  return selectGenerationRunProfile({ request: plan.request, originalNode, binding, catalogModel })
}

export function assertPriceBound(intent: GenerationRunIntentV2, now?: number): void {
  const { plan, modelBinding: binding, catalogModel, prepared, priceBound } = intent
  if (!priceBound) return fail('PRICE_BOUND_MISSING')
  const { actionContext, budget, fundingContext } = prepared.body
  if (actionContext) {
    // Compared as a whole, so a changed discovery revision or expiry is refused even when the fee
    // stayed the same.
    if (!sameJson(priceBound, actionFeeBound(plan, catalogModel, now))) fail('PRICE_BOUND_BINDING')
  } else {
    // The stored question must equal the one that this binding and selected profile would ask
    // today. The answer alone would not show which model or profile it was about.
    const { request } = clean(exact(priceBound, ['request', 'response', 'timing']), now)
    const { profile } = profileOfPlan(plan, intent)
    if (!sameJson(request, requestFor({ binding, profile }))) fail('PRICE_BOUND_BINDING')
  }
  const { userChargeLimitPoints } = (priceBound as PriceBoundObservation | ActionFeeBound).response.bound
  // Equality, not a ceiling: with a bound of 120 points, a budget of 100 is refused just like one
  // of 150.
  if (userChargeLimitPoints !== budget.maxUserChargePoints) fail('PRICE_BOUND_BINDING')
  if (fundingContext.protocol !== 'model-task-v2') fail('FUNDING')
}
