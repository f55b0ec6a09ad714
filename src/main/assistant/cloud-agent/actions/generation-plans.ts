/*
 * Plans generation actions in two steps: the source is recorded for an accepted call, and the plan
 * is later compiled from that record.
 */
import { cleanGenerationActionArgumentsV2, createGenerationActionPlanV2 } from '../plans/generation-action-plan.ts'
import type { PlanNeeds, SourcedPlans } from './action-families.ts'
import { recordSource } from './recorded-source.ts'

/** Generations on nodes that the model has read, planned on the saved file that stood behind its query. */
export function createGenerationMainPlanV2(needs: PlanNeeds): SourcedPlans {
  const { providerProcessRuns } = needs.runtimeStore
  return Object.freeze<SourcedPlans>({
    async prepareSource(call, accepted) {
      // The cleaned value is not used; arguments that fail here stop the call before a source is
      // recorded.
      cleanGenerationActionArgumentsV2(accepted.argumentsText)
      return recordSource(needs, call, accepted)
    },

    async compile(identity, { argumentsText, requestSequence, start: startDescriptor }) {
      // Reads what `prepareSource` recorded, so that step has to come first for the same call.
      const { bundle, draft, reference } = await providerProcessRuns.readMutationSourceV2({ identity })
      const source = { reference, draft, bundle }
      return createGenerationActionPlanV2({ ...identity, requestSequence, startDescriptor, argumentsText, source })
    },
  })
}
