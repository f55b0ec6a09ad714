/*
 * Compares the executions that a run's events say were started with those whose references reached
 * a final state, and reports whether any is left open.
 */
import { asList, asText, isRecord } from '#shared/kit/values.ts'
import type { RuntimeEvent } from '../records/runs/types.ts'

const FINAL_STATES = ['verified', 'failed']

/** Whether something that the run has started may still be under way. */
export function hasUnresolvedAssistantExecutionV1(
  events: readonly Pick<RuntimeEvent, 'kind'>[],
  references: unknown,
): boolean {
  const statesByExecution = new Map<string, string[]>()
  for (const [position, reference] of asList(references).entries()) {
    if (!isRecord(reference)) continue
    const { owner, executionKey, actionId, receiptId, state } = reference
    // The position keeps references without any id apart, so they are not merged into one
    // execution.
    const identity = asText(executionKey) || asText(actionId) || asText(receiptId) || `anonymous-${position}`
    const key = `${asText(owner) || 'unknown'}:${identity}`
    statesByExecution.set(key, [...(statesByExecution.get(key) ?? []), asText(state)])
  }
  const executions = [...statesByExecution.values()]
  // One final state among an execution's references is enough, in whatever order they come.
  const finalCount = executions.filter((states) => states.some((state) => FINAL_STATES.includes(state))).length
  const startedCount = events.filter(({ kind }) => kind === 'execution-started').length
  // The second test catches starts without a reference: two start events and one verified
  // reference still count as unresolved.
  return finalCount < executions.length || startedCount > finalCount
}
