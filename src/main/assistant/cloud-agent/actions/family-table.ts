/*
 * Names, for each family of tools, the functions that plan its actions, check what was saved or
 * own its reports; the main owner uses this table unless it is given another.
 */
import { createGenerationActionOwnerV2 } from '../generation/action-owner.ts'
import type { ActionFamilies } from './action-families.ts'
import { assertAssistantProviderCanvasTableSavedV2 } from './creation-saved.ts'
import { createGenerationMainPlanV2 } from './generation-plans.ts'
import { createAssistantProviderCanvasMutationMainPlanV2 } from './mutation-plans.ts'
import { assertAssistantProviderCanvasMutationSavedV2 } from './mutation-saved.ts'

/**
 * The check under `creation` serves tables and basic nodes alike, as it branches on the plan's
 * schema.
 */
export const ACTION_FAMILIES: ActionFamilies = Object.freeze({
  creation: { assertSaved: assertAssistantProviderCanvasTableSavedV2 },
  mutation: {
    createPlans: createAssistantProviderCanvasMutationMainPlanV2,
    assertSaved: assertAssistantProviderCanvasMutationSavedV2,
  },
  generation: { createPlans: createGenerationMainPlanV2, createOwner: createGenerationActionOwnerV2 },
})
