/*
 * Bounds an asynchronous read in time and turns its failure into a value, and tells whether a stop
 * readback proves the end of one particular turn.
 */
import { isOneOf } from '#shared/kit/values.ts'
import { startTimeLimit, untilAborted } from '#shared/kit/waiting.ts'
import type { StopReadback } from '../../records/model/port.ts'

export type BoundedRead<Value> =
  | { readonly ok: true; readonly value: Value }
  | { readonly ok: false; readonly timedOut?: true }

/** When the time is up the operation may still be at work, or have taken effect. */
export async function readWithin<Value>(
  operation: (signal: AbortSignal) => Promise<Value>,
  timeoutMs: number,
): Promise<BoundedRead<Value>> {
  const limit = startTimeLimit(timeoutMs)
  // The async wrapper turns a synchronous throw of the operation into a rejection, so both kinds
  // of failure reach the catch below.
  const read = (async () => operation(limit.signal))()
  try {
    return { ok: true, value: await untilAborted(limit.signal, read, () => limit.signal.reason) }
  } catch {
    // A timeout is marked apart from an ordinary failure, because after it the outcome is still
    // open.
    return limit.isTimeUp() ? { ok: false, timedOut: true } : { ok: false }
  } finally {
    limit.lift()
  }
}

export function confirmedStop(value: Partial<StopReadback> | undefined, taskId: string, turnId: string): boolean {
  // An ended status proves nothing unless both ids match too; a missing value gives false.
  const hasEnded = isOneOf(value?.status, ['cancelled', 'completed', 'failed', 'incomplete'])
  return hasEnded && value?.taskId === taskId && value.turnId === turnId
}
