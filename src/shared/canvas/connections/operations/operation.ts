/*
 * Holds what the operation planners share: the shapes of requests, the plan step they give back,
 * and the checks on foreign input. The checks fail by throwing through refusePlan, so a planner
 * can go on without testing a result. Removal is joined here as well, from planning over
 * completing the delta to projecting it onto the draft.
 */
import { planNodeRemoval, type RemovalTargets } from '../../layout/removal-plan.ts'
import type { CanvasDraft } from '../../types.ts'
import type { ConfigurationBundle, ReferenceRules } from '../reference-rules.ts'
import { completeRemovalDelta, projectDeltaOntoDraft, type SceneSource } from '../removal-delta.ts'
import { PrivateGraphPlanError } from '../verdict.ts'

type Ids = readonly string[]

export type LayoutOperation = { readonly type: 'layout'; readonly nodeIds: Ids } & (
  | { readonly layout: 'auto' }
  | { readonly layout: 'move'; readonly direction: 'left' | 'right' | 'up' | 'down'; readonly distance: number }
  | { readonly layout: 'grid' | 'horizontal' | 'vertical'; readonly gap?: number }
)

export type GroupOperation = { readonly type: 'group' } & (
  | { readonly operation: 'create'; readonly nodeIds: Ids; readonly allocatedGroupId: string; readonly title?: string }
  | { readonly operation: 'add' | 'remove'; readonly groupId: string; readonly nodeIds: Ids }
  | { readonly operation: 'set-collapsed'; readonly groupId: string; readonly collapsed: boolean }
)

export interface ConnectOperation {
  readonly type: 'connect'
  readonly sourceNodeId: string
  readonly targetNodeId: string
  readonly sourcePort: string
  readonly targetPort: string
  readonly replaceEdgeId?: string
}

/** A change of the canvas's structure that the assistant asks for. The planners check it as foreign input. */
export type PrivateGraphOperation =
  | LayoutOperation
  | GroupOperation
  | ConnectOperation
  | { readonly type: 'disconnect'; readonly edgeId: string }
  | { readonly type: 'delete'; readonly nodeIds: Ids; readonly groupIds: Ids; readonly edgeIds: Ids }

/**
 * Planners compare the policy with this value to decide whether nodes outside the selection have
 * to be taken into account.
 */
export const PRESERVE_UNSELECTED = 'preserve-unselected-v1'

export interface PlanningInput<Model> {
  readonly operation: PrivateGraphOperation
  readonly source: SceneSource
  readonly referenceRules: ReferenceRules<Model>
  readonly configurationBundle?: ConfigurationBundle<Model>
  readonly layoutPlacementPolicy?: typeof PRESERVE_UNSELECTED
}

export type GraphActionType =
  | 'v2_move_node'
  | 'v2_arrange_canvas'
  | 'v2_connect_nodes'
  | 'v2_disconnect_nodes'
  | 'v3_group_nodes'
  | 'v3_delete_nodes'

export interface PlanStep {
  readonly afterDraft: CanvasDraft
  readonly actionTypes: readonly GraphActionType[]
  readonly requiresConfirmation: boolean
  readonly participantNodeIds: Ids
}

/**
 * The never type lets callers put this behind ?? or in a ternary, and lets the compiler narrow
 * types after a guarding call.
 */
export function refusePlan(reason: string, ...affectedIds: string[]): never {
  throw new PrivateGraphPlanError(reason, affectedIds)
}

/**
 * Refuses surplus keys only; a missing key passes and is left to the checks of its value. A key
 * that is present but undefined still counts as surplus.
 */
export function checkKeys(operation: object, keys: readonly string[]): void {
  if (Object.keys(operation).some((key) => key !== 'type' && !keys.includes(key))) refusePlan('invalid-operation')
}

const DEFAULT_MOST_IDS = 32

export function checkIds(ids: Ids, least = 1, most = DEFAULT_MOST_IDS): Ids {
  // The array test has to come first, because the others read length and call every. Duplicates
  // show in the set size: ['a', 'a'] has length 2 but size 1.
  const sound =
    Array.isArray(ids) &&
    ids.length >= least &&
    ids.length <= most &&
    ids.every((id) => typeof id === 'string' && id !== '') &&
    new Set(ids).size === ids.length
  return sound ? ids : refusePlan('invalid-targets')
}

export function draftAfterRemoval(source: SceneSource, targets: RemovalTargets): CanvasDraft {
  // The snapshot stands after the spread, so a property of that name in the targets can't replace
  // the one from the source.
  return projectDeltaOntoDraft(
    source,
    completeRemovalDelta(source, planNodeRemoval({ ...targets, snapshot: source.snapshot })),
  )
}
