/*
 * Accepts a creation fence acknowledgement only if it repeats both client ids that the caller
 * expects.
 */
import { freeze } from '#shared/kit/plain-json.ts'
import { createShape } from '../shape.ts'
import type { TaskCreationFenceAck } from '../wire-records.ts'

const { id, is, orNull, record, sameId } = createShape('MODEL_TURN_TASK_FENCE_UNCONFIRMED')

export function cleanTaskCreationFenceAck(
  value: unknown,
  expected: { clientTaskId: string; clientCancelId: string },
): TaskCreationFenceAck {
  // Built on each call because the expected ids are part of the table. A null `taskId` passes too.
  return record<TaskCreationFenceAck>({
    ok: is(true),
    protocol: is('model-task-v1'),
    clientTaskId: sameId(expected.clientTaskId),
    clientCancelId: sameId(expected.clientCancelId),
    taskId: orNull(id),
    creationFenced: is(true),
  })(freeze(value))
}
