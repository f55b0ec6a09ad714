/*
 * Sends a create call to the table planner or to the planner for basic nodes, both for cleaning
 * its arguments and for building its plan. The two entry points share one test on the arguments
 * text, so they cannot choose differently for the same text.
 */
import { utf8Length } from '#primitives'
import { isRecord } from '#shared/kit/values.ts'
import { orNull, plainRecord } from '#shared/kit/records.ts'
import { MAX_ARGUMENT_BYTES } from './arguments-text.ts'
import {
  type BasicArguments,
  type BasicPlan,
  cleanAssistantProviderCanvasBasicArgumentsV2,
  createAssistantProviderCanvasBasicPlanV2,
} from './basic-plan.ts'
import type { CreationPlanInput, CreationPorts } from './creation-input.ts'
import {
  cleanAssistantProviderCanvasTableArgumentsV2,
  createAssistantProviderCanvasTablePlanV2,
  type TableArguments,
  type TablePlan,
} from './table-plan.ts'

// One tool makes both. Only what the model writes in `mode` decides, never the wording of the task.

function fail(): never {
  throw new Error('ASSISTANT_PROVIDER_CANVAS_CREATE_PLAN_V2_INVALID')
}

function isTableRequest(argumentsText: unknown): boolean {
  // The length is checked in UTF-8 bytes before parsing, so an oversized text is never parsed.
  if (typeof argumentsText !== 'string' || utf8Length(argumentsText) > MAX_ARGUMENT_BYTES) return fail()
  // Text that is not JSON throws the parser's own SyntaxError here, not the plan error.
  const value = JSON.parse(argumentsText) as unknown
  // Both members must fit: kind image with mode table still goes to the basic planner, which
  // judges the arguments itself.
  return isRecord(value) && value.kind === 'text' && value.mode === 'table'
}

/** Its failure alone proves that the model's arguments are wrong. */
export const cleanAssistantProviderCanvasCreateArgumentsV2 = (
  argumentsText: unknown,
): TableArguments | BasicArguments =>
  isTableRequest(argumentsText)
    ? cleanAssistantProviderCanvasTableArgumentsV2(argumentsText)
    : cleanAssistantProviderCanvasBasicArgumentsV2(argumentsText)

export function createAssistantProviderCanvasCreatePlanV2(
  input: CreationPlanInput,
  ports?: CreationPorts,
): TablePlan | BasicPlan {
  // Any error while reading the input becomes null and then the one plan error.
  const given = orNull(() => plainRecord(input, fail)) ?? fail()
  return isTableRequest(given.argumentsText)
    ? createAssistantProviderCanvasTablePlanV2(input, ports)
    : createAssistantProviderCanvasBasicPlanV2(input, ports)
}
