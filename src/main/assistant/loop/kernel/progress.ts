import { currentGoalTurns } from '../../records/journal/business-outcome.ts'
import type { HarnessJournalState } from '../../records/journal/types.ts'
import { isRejectedWithoutEffect } from '../../records/tools/clean.ts'

/**
 * Whether the task is refused too often: `maximum` times in a row, or by one tool that meanwhile never succeeded.
 * Worked out from the journal each time, so that a restart forgets nothing.
 */
export function exhaustedHarnessProgress(state: HarnessJournalState, maximum: number): boolean {
  if (state.consecutiveRejections >= maximum) return true
  const rejections = new Map<string, number>()
  for (const { id, name } of currentGoalTurns(state).flatMap(({ response }) => response?.toolCalls ?? [])) {
    const result = state.toolCalls[id]?.result
    if (result?.status === 'completed') rejections.delete(name)
    if (!isRejectedWithoutEffect(result)) continue
    const count = (rejections.get(name) ?? 0) + 1
    if (count >= maximum) return true
    rejections.set(name, count)
  }
  return false
}
