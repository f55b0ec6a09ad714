import { utf8Length } from '#primitives'
import { PROJECT_UNDO_POLICY } from '#shared/assistant/plans/types.ts'
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import { pickMembers } from '#shared/kit/values.ts'
import { cleanAssistantProviderCanvasMutationArgumentsV2 } from '../../plans/mutation-arguments.ts'
import {
  createAssistantProviderCanvasMutationPlanV2,
  type MutationPlan,
  type MutationPlanInput,
} from '../../plans/mutation-plan.ts'
import { CALL_KEYS } from '../../plans/plan-fields.ts'
import { createVerifiedValues } from '../../wire/verified-queries.ts'
import { cleanFrozenStart, frozenStartDigest } from '../frozen-start.ts'

/** By all that a plan is worked out from. Whoever asks, permits, claims or reports a change wants it again. */
const plans = createVerifiedValues(4_194_304, 32)

/** For a source and details that the run's records have given: their digests stand for every byte of them. */
export function planRecordedMutation(
  input: MutationPlanInput,
  undoPolicy: string | null = PROJECT_UNDO_POLICY,
): MutationPlan {
  const { argumentsText, details, scope, source, startDescriptor, toolName } = input
  const key = digest('assistant-mutation-plan-verification-v2', {
    ...pickMembers(input, CALL_KEYS),
    toolName,
    arguments: cleanAssistantProviderCanvasMutationArgumentsV2(toolName, argumentsText),
    start: frozenStartDigest(cleanFrozenStart(startDescriptor, scope)),
    source: source.reference,
    details: details.map(({ reference }) => reference),
    undoPolicy,
  })
  const known = plans.get(key) as MutationPlan | undefined
  if (known) return known
  const plan = createAssistantProviderCanvasMutationPlanV2(input, undoPolicy)
  return plans.set(key, plan, utf8Length(canonicalJson(plan)))
}
