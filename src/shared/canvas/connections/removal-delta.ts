/*
 * Completes a removal plan into a scene delta that also carries its effects on the nodes and
 * groups that stay. The plan is first applied to a snapshot, which is projected to a draft so that
 * the reference rules can run on it, and the changed data goes back into runtime nodes as upserts.
 * Groups are then refitted around those upserts. The result can be projected onto a draft again
 * without dispatching it.
 */
import { NODE_TYPES } from '../constants.ts'
import { refitGroupsForNodeFrames } from '../layout/groups.ts'
import {
  applyRemovalPlanToSnapshot,
  findDependentReferenceNodes,
  withoutRemovedGroups,
  type RemovalPlan,
} from '../layout/removal-plan.ts'
import type { DraftAdapter } from '../scene/adapter/draft-adapter.ts'
import { createEnvelope } from '../scene/adapter/envelope.ts'
import { projectDraft } from '../scene/adapter/to-draft.ts'
import { applyDelta } from '../scene/commands.ts'
import { equalValues } from '../scene/freeze.ts'
import type { RuntimeNode, SceneDelta, SceneSnapshot } from '../scene/types.ts'
import type { CanvasDraft, CanvasDraftNode } from '../types.ts'
import { applyAdaptiveAspectRatios, patchDraftNodeData, syncReferencePrompts } from './reference-sync.ts'
import { PrivateGraphPlanError } from './verdict.ts'

/** A draft with its scene. */
export interface SceneSource {
  readonly draft: CanvasDraft
  readonly snapshot: SceneSnapshot
}

/** Table cells are the only node data that points to groups. */
function forgetGroups(node: CanvasDraftNode, groupIds: readonly string[]): CanvasDraftNode {
  if (node.type !== NODE_TYPES.table || !node.data.cellRefs) return node
  const rows = Object.entries(node.data.cellRefs)
  if (!rows.some(([, cells]) => Object.values(cells).some(({ groupId }) => groupIds.includes(groupId)))) return node
  const keptRows = rows.flatMap(([rowId, cells]) => {
    const kept = Object.entries(cells).filter(([, { groupId }]) => !groupIds.includes(groupId))
    return kept.length > 0 ? [[rowId, Object.fromEntries(kept)]] : []
  })
  return patchDraftNodeData(node, { cellRefs: keptRows.length > 0 ? Object.fromEntries(keptRows) : undefined })
}

/** The upserts that keep the remaining nodes in step with a removal: prompts, cell references and adaptive ratios. */
export function resyncDependentNodes(
  plan: RemovalPlan,
  adapter: Pick<DraftAdapter, 'toDraft'>,
): Map<string, RuntimeNode> {
  const upserts = new Map<string, RuntimeNode>()
  const after = applyRemovalPlanToSnapshot(plan)
  const dependentIds = new Set(findDependentReferenceNodes(plan, after))
  if (dependentIds.size === 0 && plan.groupRemovals.length === 0) return upserts
  const draft = adapter.toDraft(after)
  // Mapping keeps the order and length of the draft's nodes, so an index means the same node in
  // both lists below.
  const cleared = syncReferencePrompts(dependentIds, draft).map((node) => forgetGroups(node, plan.groupRemovals))
  for (const [index, { id, data }] of applyAdaptiveAspectRatios({ ...draft, nodes: cleared }).nodes.entries()) {
    // A node gets in when it depended on a removed reference or lost a cell reference. An adaptive
    // ratio that differs on some other node is not enough.
    if (!dependentIds.has(id) && cleared[index] === draft.nodes[index]) continue
    const node = after.nodesById.get(id)
    // Content is compared by value, so a dependent node whose data came out equal adds nothing to
    // the delta.
    if (node && !equalValues(node.content, data)) upserts.set(id, { ...node, content: { ...data } })
  }
  return upserts
}

const draftOf = (source: SceneSource, scene: SceneSnapshot) => projectDraft(createEnvelope(source.draft), scene)

export function completeRemovalDelta(source: SceneSource, plan: RemovalPlan): SceneDelta {
  const nodeUpserts = resyncDependentNodes(plan, { toDraft: (scene) => draftOf(source, scene) })
  // Refitting starts from the snapshot before the removal, together with the new node records.
  // Without a result there is no valid delta, so the plan fails as a whole.
  const refitted = refitGroupsForNodeFrames(source.snapshot, nodeUpserts)
  if (!refitted) throw new PrivateGraphPlanError('invalid-group-frame')
  const { nodeRemovals, groupRemovals, edgeRemovals } = plan
  const groupUpserts = withoutRemovedGroups([...refitted, ...plan.groupUpserts], plan)
  return { nodeUpserts, nodeRemovals, groupRemovals, edgeRemovals, groupUpserts }
}

/** The draft that a delta would give; no live scene is touched. */
export function projectDeltaOntoDraft(source: SceneSource, delta: SceneDelta): CanvasDraft {
  return draftOf(source, applyDelta(source.snapshot, delta))
}
