/*
 * Works out what disappears with a set of nodes, groups and edges, and applies that to the scene.
 * planNodeRemoval only builds the plan; applyRemovalPlanToSnapshot turns it into a scene, and
 * findDependentReferenceNodes reads the plan together with the scene that follows. Each plan
 * carries the snapshot it was made on, so later steps can still look up removed objects there.
 */
import { unique } from '#shared/kit/values.ts'
import { applyDelta } from '../scene/commands.ts'
import type { RuntimeGroup, SceneSnapshot } from '../scene/types.ts'
import { refitGroup } from './groups.ts'

export interface RemovalPlan {
  /** The scene that the plan was made on. */
  readonly snapshot: SceneSnapshot
  readonly nodeRemovals: readonly string[]
  readonly groupRemovals: readonly string[]
  readonly edgeRemovals: readonly string[]
  readonly groupUpserts: ReadonlyMap<string, RuntimeGroup>
}

export interface RemovalTargets {
  readonly nodeIds?: Iterable<string>
  readonly groupIds?: Iterable<string>
  readonly edgeIds?: Iterable<string>
}

/** A group left with fewer than two members dissolves; the members of a removed group stay on the canvas. */
export function planNodeRemoval(request: RemovalTargets & { readonly snapshot: SceneSnapshot }): RemovalPlan {
  const { snapshot } = request
  const nodeIds = new Set(request.nodeIds)
  const groupIds = new Set(request.groupIds)
  const edgeIds = new Set(request.edgeIds)
  const groupUpserts = new Map<string, RuntimeGroup>()
  for (const group of snapshot.groupsById.values()) {
    // Groups that lose no member are left as they are, whatever their size.
    if (groupIds.has(group.id) || !group.memberIds.some((id) => nodeIds.has(id))) continue
    const memberIds = unique(group.memberIds).filter((id) => snapshot.nodesById.has(id) && !nodeIds.has(id))
    const remaining = refitGroup(snapshot, { ...group, memberIds })
    if (remaining) groupUpserts.set(group.id, remaining)
    else groupIds.add(group.id)
  }
  // Has to follow the group loop, which adds dissolved groups: when a group of a and b loses a, it
  // dissolves, and the edges of the group itself go too.
  const isRemoved = (id: string) => nodeIds.has(id) || groupIds.has(id)
  for (const edge of snapshot.edgesById.values()) {
    if (isRemoved(edge.fromNodeId) || isRemoved(edge.toNodeId)) edgeIds.add(edge.id)
  }
  return Object.freeze({
    snapshot,
    nodeRemovals: Object.freeze([...nodeIds]),
    groupRemovals: Object.freeze([...groupIds]),
    edgeRemovals: Object.freeze([...edgeIds]),
    groupUpserts,
  })
}

export function withoutRemovedGroups(groups: Iterable<readonly [string, RuntimeGroup]>, plan: RemovalPlan) {
  return new Map([...groups].filter(([id]) => !plan.groupRemovals.includes(id)))
}

/**
 * Works from the snapshot in the plan, so scene changes made since then are not in the result.
 */
export function applyRemovalPlanToSnapshot(plan: RemovalPlan): SceneSnapshot {
  return applyDelta(plan.snapshot, { ...plan, groupUpserts: withoutRemovedGroups(plan.groupUpserts, plan) })
}

/** The remaining nodes that lose a link or are fed by a group whose members changed. */
export function findDependentReferenceNodes(plan: RemovalPlan, after: SceneSnapshot): string[] {
  // Looked up in the plan's snapshot, since a scene with the plan applied no longer holds these
  // edges; ids unknown there are dropped.
  const removedEdges = plan.edgeRemovals.flatMap((id) => plan.snapshot.edgesById.get(id) ?? [])
  const groupEdges =
    plan.groupUpserts.size === 0
      ? []
      : [...after.edgesById.values()].filter((edge) => plan.groupUpserts.has(edge.fromNodeId))
  return unique([...removedEdges, ...groupEdges].map((edge) => edge.toNodeId)).filter((id) => after.nodesById.has(id))
}
