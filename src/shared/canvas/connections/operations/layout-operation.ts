/*
 * Turns a layout request into a plan step. The ids are checked first, then one of three planners
 * works out target frames for the nodes, and these are projected onto the draft as upserts. The
 * planners share one result shape, so auto, move and arrangement take the same path from there on.
 * Groups either come with the targets, as for auto layout, or are refitted around the moved nodes.
 * A failed check throws through refusePlan, so no partial plan comes back.
 */
import { findFreePlacementOffset } from '../../layout/free-placement.ts'
import { isValidFrame, moveFrame } from '../../layout/frames.ts'
import { refitGroupsForNodeFrames } from '../../layout/groups.ts'
import { isPlaceableNode, visibleNodeFrame, withNodeFrames } from '../../layout/node-frames.ts'
import { layoutScene, lockedGroupIds } from '../../layout/scene-layout.ts'
import { layoutMemberOfNode, planSelectedLayout, STABLE_ORDER_POLICY } from '../../layout/selected-layout.ts'
import type { RuntimeGroup, RuntimeNode, SceneSnapshot } from '../../scene/types.ts'
import type { Frame } from '../../types.ts'
import { projectDeltaOntoDraft, type SceneSource } from '../removal-delta.ts'
import {
  checkIds,
  checkKeys,
  PRESERVE_UNSELECTED,
  refusePlan,
  type LayoutOperation,
  type PlanningInput,
  type PlanStep,
} from './operation.ts'

/**
 * Applies to auto layout alone; the other layouts use the default limit of checkIds.
 */
const MAX_AUTO_LAYOUT_NODES = 256
const MAX_MOVE_DISTANCE = 240
const STABLE_EPSILON = 0.0000001
/**
 * Y grows downwards, so 'up' is negative. A Map gives undefined for a foreign word such as
 * 'constructor', which a plain object would find on its prototype.
 */
const DIRECTIONS = new Map([
  ['left', { x: -1, y: 0 }],
  ['right', { x: 1, y: 0 }],
  ['up', { x: 0, y: -1 }],
  ['down', { x: 0, y: 1 }],
])

interface Targets {
  readonly nodeFrames: ReadonlyMap<string, Frame>
  /** Refitted around the nodes when absent. */
  readonly groupUpserts?: ReadonlyMap<string, RuntimeGroup>
}

/**
 * Runs only under the preserve-unselected policy. Unlisted nodes and locked groups are handed to
 * the layout as fixed, and the result is filtered to listed nodes once more.
 */
function planAuto({ draft, snapshot }: SceneSource, nodeIds: readonly string[], policy: unknown): Targets {
  if (policy !== PRESERVE_UNSELECTED) refusePlan('invalid-layout')
  const listed = new Set(nodeIds)
  const { changedIds, nodeFrames, groupFrames } = layoutScene(snapshot, {
    fixedNodeIds: [...snapshot.nodesById.keys()].filter((id) => !listed.has(id)),
    fixedGroupIds: lockedGroupIds(draft),
  })
  // The changed ids mix nodes and groups. An id that names no group becomes an empty array, which
  // flatMap drops: from n1 and g1 only g1 remains.
  const groups = changedIds.flatMap((id) => snapshot.groupsById.get(id) ?? [])
  // The group map is set even when empty, which keeps planLayoutOperation from refitting groups
  // over the frames computed here.
  return {
    nodeFrames: new Map(changedIds.filter((id) => listed.has(id)).map((id) => [id, nodeFrames.get(id)!])),
    groupUpserts: new Map(groups.map((group) => [group.id, { ...group, frame: groupFrames.get(group.id)! }])),
  }
}

function planMove(nodes: readonly RuntimeNode[], direction: string, distance: number): Targets {
  const step = DIRECTIONS.get(direction)
  // The declared types don't bind foreign input, so isSafeInteger also turns away strings, NaN and
  // fractions. Distances 1 and 240 pass; 0 and 241 are refused.
  if (!step || !Number.isSafeInteger(distance) || distance < 1 || distance > MAX_MOVE_DISTANCE)
    refusePlan('invalid-layout')
  const nodeFrames = new Map(nodes.map(({ id, frame }) => [id, moveFrame(frame, step.x * distance, step.y * distance)]))
  // One invalid frame refuses the whole move, so a selection is never moved in part.
  return [...nodeFrames.values()].every(isValidFrame) ? { nodeFrames } : refusePlan('invalid-layout')
}

function planArrangement(
  snapshot: SceneSnapshot,
  nodes: readonly RuntimeNode[],
  request: { mode: string; gapWorld?: number },
  policy: unknown,
): Targets {
  // Without a policy both options are left out altogether, not passed as undefined.
  const stableOrder = policy === undefined ? {} : { orderPolicy: STABLE_ORDER_POLICY, epsilonWorld: STABLE_EPSILON }
  const plan =
    planSelectedLayout({ ...request, ...stableOrder, members: nodes.map(layoutMemberOfNode) }) ??
    refusePlan('invalid-layout')
  if (policy !== PRESERVE_UNSELECTED) return { nodeFrames: plan.targetLogicalFrames }
  const others = [...snapshot.nodesById.values()].filter(
    (node) => isPlaceableNode(node) && !plan.targetLogicalFrames.has(node.id),
  )
  // The offset is searched with visible frames but applied to the logical ones. All nodes get the
  // same x and y, which keeps the spacing of the arrangement.
  const { x, y } = findFreePlacementOffset(
    [...plan.targetVisibleFrames.values()],
    others.map((node) => visibleNodeFrame(node)),
  )
  return { nodeFrames: new Map([...plan.targetLogicalFrames].map(([id, frame]) => [id, moveFrame(frame, x, y)])) }
}

function planTargets(operation: LayoutOperation, source: SceneSource, policy: unknown): Targets {
  // Passing undefined lets the default parameter of checkIds take effect, which is 32.
  const nodeIds = checkIds(operation.nodeIds, 1, operation.layout === 'auto' ? MAX_AUTO_LAYOUT_NODES : undefined)
  const nodes = nodeIds.map((id) => {
    const node = source.snapshot.nodesById.get(id)
    return isPlaceableNode(node) ? node : refusePlan('missing-target', id)
  })
  switch (operation.layout) {
    case 'auto':
      checkKeys(operation, ['nodeIds', 'layout'])
      return planAuto(source, nodeIds, policy)
    case 'move':
      checkKeys(operation, ['nodeIds', 'layout', 'direction', 'distance'])
      return planMove(nodes, operation.direction, operation.distance)
    default:
      checkKeys(operation, ['nodeIds', 'layout', 'gap'])
      return planArrangement(source.snapshot, nodes, { mode: operation.layout, gapWorld: operation.gap }, policy)
  }
}

export function planLayoutOperation<Model>({
  operation,
  source,
  layoutPlacementPolicy,
}: PlanningInput<Model>): PlanStep {
  if (operation.type !== 'layout') refusePlan('invalid-operation')
  const targets = planTargets(operation, source, layoutPlacementPolicy)
  const movedIds = [...targets.nodeFrames.keys()]
  // Frames are computed from the snapshot but projected onto the draft, so under a policy each
  // moved node must exist in the draft too.
  const undrafted = layoutPlacementPolicy && movedIds.find((id) => !source.draft.nodes.some((node) => node.id === id))
  if (undrafted) refusePlan('missing-target', undrafted)
  const nodeUpserts = withNodeFrames(source.snapshot, movedIds, targets.nodeFrames)
  // Move and arrangement bring no groups, so theirs are refitted here. A refit without a result
  // refuses the plan.
  const groupUpserts =
    targets.groupUpserts ?? refitGroupsForNodeFrames(source.snapshot, nodeUpserts) ?? refusePlan('invalid-group-frame')
  // Auto layout names only the nodes whose frames changed as participants; the other layouts name
  // all requested ids.
  return {
    afterDraft: projectDeltaOntoDraft(source, { nodeUpserts, groupUpserts }),
    actionTypes: [operation.layout === 'move' ? 'v2_move_node' : 'v2_arrange_canvas'],
    requiresConfirmation: false,
    participantNodeIds: operation.layout === 'auto' ? movedIds : operation.nodeIds,
  }
}
