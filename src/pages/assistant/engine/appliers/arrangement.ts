/*
 * Sorts the canvas into columns by kind and reports how many nodes moved. The layout first splits
 * everything into movable entries and fixed frames, then works out an offset for each movable
 * node, and finally applies the offsets and refreshes the bounds of the groups concerned. A group
 * travels as one entry, so its inner layout survives. Nodes that do not move keep their object
 * identity, which the action relies on to count the moved ones.
 */
import { computeDraftGroupBounds, indexDraftNodes } from '#shared/canvas/draft/draft-groups.ts'
import { bottomOf, unionFrames } from '#shared/canvas/layout/frames.ts'
import { columnGap, largest, pushClear, rowGap, snap } from '#shared/canvas/layout/spacing.ts'
import { nodeKindOfType } from '#shared/canvas/nodes/node-types.ts'
import { measureDraftNodeFrame } from '#shared/canvas/nodes/size-policies.ts'
import type { CanvasDraftGroup, CanvasDraftNode, Frame, NodeKind } from '#shared/canvas/types.ts'
import { blockedActionResult } from '../targets/action-results.ts'
import type { ActionApplier } from '../types.ts'
import { type ActionOf, applied, isLocked } from './applied.ts'

// Everything in columns by kind: first what others refer to, last what is made of it.

const COLUMNS = ['group', 'material', 'document', 'text', 'table', 'image', 'video', 'audio'] as const
type Column = 'group' | NodeKind

interface Entry {
  readonly column: Column
  readonly frame: Frame
  /** The nodes that move with it. */
  readonly nodeIds: readonly string[]
}

/**
 * From top to bottom, then left to right, so that a column keeps the order the user already sees.
 */
const byPlace = ({ frame: a }: Entry, { frame: b }: Entry) => a.y - b.y || a.x - b.x

function entriesOf(nodes: readonly CanvasDraftNode[], groups: readonly CanvasDraftGroup[]) {
  const byId = indexDraftNodes(nodes)
  // Members of a group are left out of the loop over single nodes; otherwise they would get an
  // entry of their own and be pulled out of the group.
  const grouped = new Set(groups.flatMap(({ nodeIds }) => nodeIds))
  const isFixed = (id: string) => isLocked(byId.get(id)!)
  const movable: Entry[] = []
  const fixed: Frame[] = []
  for (const { locked, nodeIds } of groups) {
    const frame = computeDraftGroupBounds(byId, nodeIds)
    if (!frame) continue
    // One locked member holds the whole group in place, because moving the others would tear it
    // apart. Ids without a node are filtered out first, since `isFixed` expects the node to exist.
    if (locked || nodeIds.filter((id) => byId.has(id)).some(isFixed)) fixed.push(frame)
    else movable.push({ column: 'group', frame, nodeIds })
  }
  for (const node of nodes) {
    if (grouped.has(node.id)) continue
    const frame = measureDraftNodeFrame(node)
    if (isLocked(node)) fixed.push(frame)
    else movable.push({ column: nodeKindOfType(node.type) ?? 'material', frame, nodeIds: [node.id] })
  }
  return { fixed, movable }
}

/** How far each node has to move. What is locked stays, and nothing is put over it. */
function offsetsOf(entries: readonly Entry[], fixed: readonly Frame[]) {
  const offsets = new Map<string, { readonly dx: number; readonly dy: number }>()
  // Needs at least one entry, or there is no union to read. `arrangeCanvasByKind` sees to that by
  // returning early. The top left corner of the movable entries becomes the origin of the layout.
  const { x: left, y: top } = unionFrames(entries.map(({ frame }) => frame))!
  let x = snap(left)
  for (const column of COLUMNS) {
    const members = entries.filter((entry) => entry.column === column).toSorted(byPlace)
    // A kind without entries takes no space, so the next column moves up to its place.
    if (members.length === 0) continue
    let y = snap(top)
    for (const { frame, nodeIds } of members) {
      const slot = pushClear({ ...frame, x, y }, fixed)
      // All nodes of an entry get the same offset. With a frame at x 900 and a slot at x 200, each
      // of them moves by -700.
      for (const id of nodeIds) offsets.set(id, { dx: slot.x - frame.x, dy: slot.y - frame.y })
      y = snap(bottomOf(slot) + rowGap)
    }
    // The widest entry sets the start of the next column: from x 100 with widths 200 and 300, it
    // is 400 plus the gap, snapped.
    x = snap(x + largest(members.map(({ frame }) => frame.width)) + columnGap)
  }
  return offsets
}

export function arrangeCanvasByKind(
  nodes: readonly CanvasDraftNode[],
  groups: readonly CanvasDraftGroup[],
  now = Date.now(),
): { readonly nextNodes: readonly CanvasDraftNode[]; readonly nextGroups: readonly CanvasDraftGroup[] } {
  const { fixed, movable } = entriesOf(nodes, groups)
  const unchanged = { nextNodes: nodes, nextGroups: groups }
  // A single entry has nothing to be lined up with, so it stays where the user put it.
  if (movable.length <= 1) return unchanged
  const offsets = offsetsOf(movable, fixed)
  const moved = new Set<string>()
  const nextNodes = nodes.map((node) => {
    // Fixed nodes have no offset and fall back to zero, which returns the very same object.
    const { dx, dy } = offsets.get(node.id) ?? { dx: 0, dy: 0 }
    if (dx === 0 && dy === 0) return node
    moved.add(node.id)
    return { ...node, position: { x: node.position.x + dx, y: node.position.y + dy } }
  })
  if (moved.size === 0) return unchanged
  const byId = indexDraftNodes(nextNodes)
  // Bounds are computed from the moved nodes. Groups without a moved member keep their object and
  // their `updatedAt`.
  const nextGroups = groups.map((group) =>
    group.nodeIds.some((id) => moved.has(id))
      ? { ...group, bounds: computeDraftGroupBounds(byId, group.nodeIds) ?? group.bounds, updatedAt: now }
      : group,
  )
  return { nextNodes, nextGroups }
}

export const arrangeCanvas: ActionApplier<ActionOf<'v2_arrange_canvas'>> = (action, state, { now }) => {
  if (state.nodes.length === 0) return blockedActionResult(state, '画布上还没有可以整理的节点。', action)
  const { nextGroups: groups, nextNodes: nodes } = arrangeCanvasByKind(state.nodes, state.groups, now)
  const before = indexDraftNodes(state.nodes)
  // Works by identity: a node that was not moved is still the same object as in the state.
  const moved = nodes.filter((node) => before.get(node.id) !== node)
  return applied(action, state, {
    nodes,
    groups,
    summary:
      moved.length > 0 ? `已按类型整理画布，移动了 ${moved.length} 个节点。` : '画布已经是整齐的，没有需要移动的节点。',
    targetIds: (moved.length > 0 ? moved : nodes).map(({ id }) => id),
  })
}
