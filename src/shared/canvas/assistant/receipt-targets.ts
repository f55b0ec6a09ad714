import { codedError } from '#shared/kit/errors.ts'
import { asList, unique } from '#shared/kit/values.ts'

// A receipt target is the durable id of something on a canvas. The limits are there to validate against; what a write
// may really hold is measured before it is committed.

export const ASSISTANT_TASK_CANVAS_VERIFIED_WRITE_LIMIT = 64
/** Nodes that one write of the older arrange action may change. */
export const ASSISTANT_CANVAS_WRITE_TARGET_LIMIT = 6
/** One complete source task, one later task and the undo. */
export const ASSISTANT_EXECUTION_RECEIPT_LIMIT = ASSISTANT_TASK_CANVAS_VERIFIED_WRITE_LIMIT * 2 + 1
export const ASSISTANT_EXECUTION_RECEIPT_TARGET_LIMIT = ASSISTANT_TASK_CANVAS_VERIFIED_WRITE_LIMIT * 256
export const ASSISTANT_RECEIPT_TARGET_ID_LIMIT = 512

export function isAssistantReceiptTargetId(value: unknown): value is string {
  if (typeof value !== 'string' || value === '' || value.length > ASSISTANT_RECEIPT_TARGET_ID_LIMIT) return false
  return value === value.trim() && !/[/\\\u0000-\u001f\u007f]/.test(value)
}

export function cleanAssistantReceiptTargetIds(value: unknown): string[] {
  return asList(value).filter(isAssistantReceiptTargetId).slice(0, ASSISTANT_EXECUTION_RECEIPT_TARGET_LIMIT)
}

export function requireAssistantReceiptTargetIds(value: unknown): string[] {
  const isValid =
    Array.isArray(value) &&
    value.length <= ASSISTANT_EXECUTION_RECEIPT_TARGET_LIMIT &&
    value.every(isAssistantReceiptTargetId)
  if (!isValid) throw codedError('ASSISTANT_RECEIPT_TARGET_ID_INVALID')
  return unique(value)
}
