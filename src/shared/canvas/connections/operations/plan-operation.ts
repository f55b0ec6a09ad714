/*
 * Routes a graph operation to the planner for its type, and plans deletions itself. A deletion
 * passes its id checks before the draft after removal is worked out.
 */
import { planConnectOperation } from './connect-operation.ts'
import { planGroupOperation } from './group-operation.ts'
import { planLayoutOperation } from './layout-operation.ts'
import { checkIds, checkKeys, draftAfterRemoval, refusePlan, type PlanningInput, type PlanStep } from './operation.ts'

function planDeleteOperation<Model>({ operation, source }: PlanningInput<Model>): PlanStep {
  if (operation.type !== 'delete') refusePlan('invalid-operation')
  checkKeys(operation, ['nodeIds', 'groupIds', 'edgeIds'])
  // The minimum of 0 allows a request that names only edges, for example, but each list must still
  // be an array.
  const targets = [
    { ids: checkIds(operation.nodeIds, 0), records: source.draft.nodes },
    { ids: checkIds(operation.groupIds, 0), records: source.draft.groups },
    { ids: checkIds(operation.edgeIds, 0), records: source.draft.edges },
  ]
  // Each list may be empty on its own, so a deletion that names nothing is caught here.
  if (targets.every(({ ids }) => ids.length === 0)) refusePlan('invalid-targets')
  for (const { ids, records } of targets) {
    const missing = ids.find((id) => !records.some((record) => record.id === id))
    if (missing) refusePlan('missing-target', missing)
  }
  return {
    afterDraft: draftAfterRemoval(source, operation),
    actionTypes: ['v3_delete_nodes'],
    requiresConfirmation: true,
    participantNodeIds: operation.nodeIds,
  }
}

/** Only plans: the live scene is never changed. A refusal is a thrown `PrivateGraphPlanError`. */
export function planPrivateGraphOperation<Model>(input: PlanningInput<Model>): PlanStep {
  // The optional chain sends a missing operation to the default case, where it is refused instead
  // of causing a TypeError.
  switch (input.operation?.type) {
    case 'layout':
      return planLayoutOperation(input)
    case 'group':
      return planGroupOperation(input)
    case 'connect':
    case 'disconnect':
      return planConnectOperation(input)
    case 'delete':
      return planDeleteOperation(input)
    default:
      return refusePlan('invalid-operation')
  }
}
