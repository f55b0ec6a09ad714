/*
 * Lists the source nodes of a plan without repeats and up to a fixed limit, or nothing when there
 * is no plan.
 */
import { MAX_SOURCES } from '#shared/canvas/assistant/quick-actions.ts'
import { uniqueStrings } from '#shared/canvas/assistant/post-state.ts'
import type { WorkflowPlan } from '#shared/canvas/assistant/types.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { sourceIdsOfWork } from '../ledger/source-reads.ts'

/** The nodes that a plan was made from. */
export function collectPlanSourceNodeIds(
  { assistantTaskLedger }: Pick<CanvasDraft, 'assistantTaskLedger'>,
  plan: WorkflowPlan | null | undefined,
): readonly string[] {
  if (!plan) return []
  // An empty list counts as a missing one: both fall back to the sources of the ledger's work.
  const ids = plan.sourceNodeIds?.length ? plan.sourceNodeIds : sourceIdsOfWork(assistantTaskLedger)
  // Repeats are removed before the cut, so they use up no places.
  return uniqueStrings(ids).slice(0, MAX_SOURCES)
}
