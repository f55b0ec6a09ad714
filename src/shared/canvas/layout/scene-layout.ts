/*
 * Lays out a whole scene and returns frames without changing the scene. layoutScene gathers nodes
 * and groups into members, where a group carries its nodes along, turns edges into relations
 * between members, and asks layoutWithGroups for their places. It then applies the distance each
 * member moved to the stored frames of its objects, since the measured frames can differ from the
 * stored ones. placeNewDraftNode takes the same path in insert mode, with everything else in the
 * draft fixed.
 */
import { codedError } from '#shared/kit/errors.ts'
import { compareCodeUnits, unique } from '#shared/kit/values.ts'
import { resolveNodeKind } from '../nodes/node-types.ts'
import { sceneFromDraft } from '../scene/adapter/from-draft.ts'
import type { RuntimeGroup, RuntimeNode, SceneSnapshot } from '../scene/types.ts'
import type { CanvasDraft, CanvasDraftNode, Frame, Point } from '../types.ts'
import type { LayoutMember, LayoutRelation, LayoutType } from './components.ts'
import { isValidFrame, moveFrame, unionFrames } from './frames.ts'
import { layoutWithGroups } from './member-layout.ts'
import { measureMemberBounds, visibleNodeFrame } from './node-frames.ts'
import { largest } from './spacing.ts'

export interface SceneLayoutOptions {
  /** "insert" places the free objects beside the fixed ones; "arrange" is the default. */
  readonly mode?: 'insert' | 'arrange'
  readonly anchor?: Point
  readonly fixedNodeIds?: Iterable<string>
  readonly fixedGroupIds?: Iterable<string>
  /** The frames to measure nodes by whose size is about to change. */
  readonly occupiedNodeFrames?: ReadonlyMap<string, Frame>
}

export interface SceneLayout {
  /**
   * Ids of nodes and groups together, sorted; objects that did not move are left out.
   */
  readonly changedIds: readonly string[]
  /** Of every node and group, moved or not. */
  readonly nodeFrames: ReadonlyMap<string, Frame>
  readonly groupFrames: ReadonlyMap<string, Frame>
}

interface SceneMember extends LayoutMember {
  readonly group?: RuntimeGroup
  /** The nodes that move with it. */
  readonly nodes: readonly RuntimeNode[]
}

export function layoutTypeOfNode(node: RuntimeNode): LayoutType {
  const kind = resolveNodeKind(node)
  return kind === 'document' ? 'text' : (kind ?? 'other')
}

function collectMembers(snapshot: SceneSnapshot, options: SceneLayoutOptions): SceneMember[] {
  const [fixedNodeIds, fixedGroupIds] = [new Set(options.fixedNodeIds), new Set(options.fixedGroupIds)]
  const measure = (node: RuntimeNode) => options.occupiedNodeFrames?.get(node.id) ?? visibleNodeFrame(node)
  // One such node is enough to fix the whole group that holds it.
  const isFixed = (node: RuntimeNode) =>
    node.content.locked === true || fixedNodeIds.has(node.id) || node.status === 'invalid'
  const orderOf = new Map([...snapshot.nodesById.keys()].map((id, order) => [id, order]))
  const claimed = new Set<string>()

  function groupMember(group: RuntimeGroup, position: number): SceneMember {
    // A node listed in several groups goes with the first in zIndex order, and the later groups
    // leave it out.
    const ids = unique(group.memberIds).filter((id) => orderOf.has(id) && !claimed.has(id))
    for (const id of ids) claimed.add(id)
    const nodes = ids.map((id) => snapshot.nodesById.get(id)!)
    // Inserting uses the stored group frame; arranging uses bounds measured around the nodes, with
    // the stored frame as the fallback.
    const alignmentFrame = (options.mode !== 'insert' && measureMemberBounds(snapshot, ids)) || group.frame
    // The negated largest gives the smallest order: 7 and 3 become -7 and -3, and the result is 3.
    // The prefixes in the ids keep a group and a node with the same id apart.
    return {
      id: `group:${group.id}`,
      group,
      nodes,
      type: 'group',
      frame: unionFrames([group.frame, alignmentFrame, ...nodes.map(measure)]) ?? group.frame,
      alignmentFrame,
      order: ids.length > 0 ? -largest(ids.map((id) => -orderOf.get(id)!)) : position,
      fixed: fixedGroupIds.has(group.id) || nodes.some(isFixed),
    }
  }

  const groups = [...snapshot.groupsById.values()]
    .toSorted((a, b) => (a.zIndex ?? 0) - (b.zIndex ?? 0) || compareCodeUnits(a.id, b.id))
    .map(groupMember)
  const nodes = [...snapshot.nodesById.values()]
    .filter(({ id }) => !claimed.has(id))
    .map((node) => ({
      id: `node:${node.id}`,
      nodes: [node],
      type: layoutTypeOfNode(node),
      frame: measure(node),
      order: orderOf.get(node.id)!,
      fixed: isFixed(node),
    }))
  return [...groups, ...nodes]
}

/** A link inside one member, or from a node to itself, relates nothing. */
function collectRelations(snapshot: SceneSnapshot, members: readonly SceneMember[]): LayoutRelation[] {
  // A group and its nodes all lead to the group's member, so an edge to a node inside a group
  // relates the whole group.
  const memberIdOf = new Map<string, string>()
  for (const { id, group, nodes } of members) {
    for (const object of group ? [group, ...nodes] : nodes) memberIdOf.set(object.id, id)
  }
  return [...snapshot.edgesById.values()].flatMap((edge) => {
    const [from, to] = [memberIdOf.get(edge.fromNodeId), memberIdOf.get(edge.toNodeId)]
    return from && to && from !== to ? { from, to } : []
  })
}

/** Only computes frames: callers turn them into a geometry command. */
export function layoutScene(snapshot: SceneSnapshot, options: SceneLayoutOptions = {}): SceneLayout {
  // A member whose frame is not valid would make the layout throw; left out here, it keeps its
  // stored frames and its edges relate nothing.
  const members = collectMembers(snapshot, options).filter(({ frame }) => isValidFrame(frame))
  const relations = collectRelations(snapshot, members)
  const placed = layoutWithGroups({ members, relations, inserting: options.mode === 'insert', anchor: options.anchor })
  const nodeFrames = new Map([...snapshot.nodesById].map(([id, { frame }]) => [id, frame]))
  const groupFrames = new Map([...snapshot.groupsById].map(([id, { frame }]) => [id, frame]))
  const changedIds: string[] = []

  for (const { id, frame, group, nodes } of members) {
    // A member measured at 100,50 and placed at 340,60 shifts its stored frames by 240 and 10, and
    // a group's nodes by the same amount.
    const [dx, dy] = [placed.get(id)!.x - frame.x, placed.get(id)!.y - frame.y]
    if (dx === 0 && dy === 0) continue
    for (const object of group ? [group, ...nodes] : nodes) {
      const frames = object === group ? groupFrames : nodeFrames
      frames.set(object.id, moveFrame(object.frame, dx, dy))
      changedIds.push(object.id)
    }
  }
  return Object.freeze({ changedIds: Object.freeze(changedIds.toSorted()), nodeFrames, groupFrames })
}

export const lockedGroupIds = (draft: CanvasDraft): string[] =>
  (draft.groups ?? []).filter(({ locked }) => locked).map(({ id }) => id)

/** The node with a position beside what the draft holds, none of which moves. */
export function placeNewDraftNode<Node extends CanvasDraftNode>(request: {
  readonly draft: CanvasDraft
  readonly node: Node
  readonly center: Point
}): Node {
  const { draft, node, center } = request
  if (draft.nodes.some(({ id }) => id === node.id)) throw codedError('CANVAS_LAYOUT_NEW_NODE_REQUIRED')
  const snapshot = sceneFromDraft({ ...draft, nodes: [...draft.nodes, node] })
  const runtimeNode = snapshot.nodesById.get(node.id)
  if (!runtimeNode) throw codedError('CANVAS_LAYOUT_NODE_MISSING')
  const { width, height } = visibleNodeFrame(runtimeNode)
  // With a centre of 500,300 and a visible size of 200 by 100 the anchor is 400,250. It is only a
  // starting point: links and fixed objects can lead to another place.
  const layout = layoutScene(snapshot, {
    mode: 'insert',
    anchor: { x: center.x - width / 2, y: center.y - height / 2 },
    fixedNodeIds: draft.nodes.map(({ id }) => id),
    fixedGroupIds: snapshot.groupsById.keys(),
  })
  // Only the new node's position is returned, so a shift of another object would be lost; it is
  // raised as an error instead.
  if (layout.changedIds.some((id) => id !== node.id)) throw codedError('CANVAS_LAYOUT_FIXED_OBJECT_CHANGED')
  const { x, y } = layout.nodeFrames.get(node.id)!
  return { ...node, position: { x, y } }
}
