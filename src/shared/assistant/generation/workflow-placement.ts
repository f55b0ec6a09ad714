import { exactRecord, finiteNumber, literal, refuseBare } from '#shared/kit/records.ts'
import type { WorkflowPlacement } from './types.ts'

export const WORKFLOW_PLACEMENT_SCHEMA = 'assistant-workflow-placement-v1'
const fail = refuseBare('ASSISTANT_WORKFLOW_PLACEMENT_INVALID')

/** Where the assistant put a node; its result may move it only from there. */
export function cleanWorkflowPlacement(value: unknown): WorkflowPlacement {
  const { schema, x, y } = exactRecord(value, ['schema', 'x', 'y'], fail)
  return Object.freeze({
    schema: literal(schema, WORKFLOW_PLACEMENT_SCHEMA, fail),
    x: finiteNumber(x, {}, fail),
    y: finiteNumber(y, {}, fail),
  })
}
