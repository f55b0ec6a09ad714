/*
 * Plans a canvas mutation in two steps joined by what the run store holds. Preparation checks the
 * accepted arguments and records the saved source; compiling cleans the same text again, reads
 * that source back by the call's identity and hands both to planRecordedMutation. Compiling
 * therefore relies on preparation having run for the same call.
 */
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import { cleanAssistantProviderCanvasMutationArgumentsV2, type MutationToolName } from '../plans/mutation-arguments.ts'
import type { AcceptedSource } from '../records/accepted-source.ts'
import { planRecordedMutation } from '../records/sources/recorded-plans.ts'
import type { PlanNeeds, SourcedPlans } from './action-families.ts'
import { recordSource } from './recorded-source.ts'

/** Changes of what is on the canvas, planned on the saved file that stood behind the model's last query. */
export function createAssistantProviderCanvasMutationMainPlanV2(needs: PlanNeeds): SourcedPlans {
  const toolName = needs.toolName as MutationToolName
  const { providerProcessRuns } = needs.runtimeStore
  const readArguments = ({ argumentsText }: AcceptedSource) =>
    cleanAssistantProviderCanvasMutationArgumentsV2(toolName, argumentsText)
  return Object.freeze<SourcedPlans>({
    prepareSource: async (call, accepted) => {
      // The result is dropped: cleaning comes first so that arguments it throws on leave no source
      // recorded.
      readArguments(accepted)
      return recordSource(needs, call, accepted)
    },

    async compile(identity: AcceptedToolIdentity, accepted) {
      const { nodeRef } = readArguments(accepted)
      const { argumentsText, requestSequence, start: startDescriptor } = accepted
      // Without a nodeRef the key is left out, not passed as undefined.
      const { bundle, details, draft, reference } = await providerProcessRuns.readMutationSourceV2({
        identity,
        ...(nodeRef !== undefined && { nodeRef }),
      })
      return planRecordedMutation({
        ...identity,
        requestSequence,
        toolName,
        startDescriptor,
        argumentsText,
        source: { reference, draft, bundle },
        details,
      })
    },
  })
}
