import { compareCodeUnits, trimmedText, unique, withoutAbsent } from '#shared/kit/values.ts'
import { equalValues } from '../scene/freeze.ts'
import type { RuntimeGroup, RuntimeNode, SceneSnapshot } from '../scene/types.ts'
import type { Frame } from '../types.ts'
import { equalFrames } from './frames.ts'
import { isPlaceableNode, measureMemberBounds, visibleNodeFrame, type NodeLookup } from './node-frames.ts'

const NEW_GROUP_Z_INDEX = -1000
const DEFAULT_GROUP_TITLE = /^编组\s*(\d+)$/
export const MAX_GROUP_TITLE_LENGTH = 80

/** The nodes that exist, in reading order: top, then left, then id. */
export function membersInGroupOrder(scene: NodeLookup, ids: readonly string[]): RuntimeNode[] {
  return unique(ids)
    .flatMap((id) => scene.nodesById.get(id) ?? [])
    .toSorted((a, b) => a.frame.y - b.frame.y || a.frame.x - b.frame.x || compareCodeUnits(a.id, b.id))
}

/** Null unless the ids are distinct nodes that can be placed. A visible frame starts at the stored frame's corner. */
export function orderNodesByVisibleFrame(scene: NodeLookup, ids: readonly string[]) {
  const nodes = membersInGroupOrder(scene, ids)
  if (nodes.length === 0 || nodes.length !== ids.length || !nodes.every(isPlaceableNode)) return null
  return Object.freeze(nodes.map((node) => ({ node, visibleFrame: visibleNodeFrame(node) })))
}

/** The preferred member while it is one, else the first in reading order. */
export function pickActiveMember(
  scene: NodeLookup,
  memberIds: readonly string[],
  preferredId?: string,
): string | undefined {
  if (preferredId && memberIds.includes(preferredId) && scene.nodesById.get(preferredId)) return preferredId
  return membersInGroupOrder(scene, memberIds)[0]?.id
}

/** The group framed around its members and with an active member; nothing when it has fewer than two. */
export function refitGroup(scene: NodeLookup, group: RuntimeGroup): RuntimeGroup | null {
  const frame = measureMemberBounds(scene, group.memberIds)
  const activeMemberId = pickActiveMember(scene, group.memberIds, group.activeMemberId)
  if (!frame || !activeMemberId) return null
  if (equalFrames(frame, group.frame) && activeMemberId === group.activeMemberId) return group
  return { ...group, frame, activeMemberId }
}

/** The groups that change with these nodes, or nothing when one of them can no longer be framed. */
export function refitGroupsForNodeFrames(
  snapshot: SceneSnapshot,
  nodeUpserts: ReadonlyMap<string, RuntimeNode>,
): Map<string, RuntimeGroup> | null {
  const groupUpserts = new Map<string, RuntimeGroup>()
  if (nodeUpserts.size === 0) return groupUpserts
  const scene = { nodesById: snapshot.nodesById.with(nodeUpserts) }
  for (const group of snapshot.groupsById.values()) {
    if (!group.memberIds.some((id) => nodeUpserts.has(id))) continue
    const refitted = refitGroup(scene, group)
    if (!refitted) return null
    if (refitted !== group) groupUpserts.set(group.id, refitted)
  }
  return groupUpserts
}

/** The later scene with the groups of all moved and new nodes framed anew; null when one cannot be. */
export function refitMovedNodeGroups(
  before: SceneSnapshot,
  after: SceneSnapshot,
  keepActiveMember = false,
): SceneSnapshot | null {
  const moved = after.nodesById
    .changedKeys(before.nodesById)
    .flatMap((id) => after.nodesById.get(id) ?? [])
    .filter(({ frame, id }) => !equalValues(frame, before.nodesById.get(id)?.frame))
  if (moved.length === 0) return after
  const groups = refitGroupsForNodeFrames(after, new Map(moved.map((node) => [node.id, node])))
  if (!groups) return null
  if (groups.size === 0) return after
  const refitted = [...groups].map(([id, group]): [string, RuntimeGroup] => {
    const { activeMemberId } = after.groupsById.get(id)!
    return [id, keepActiveMember ? withoutAbsent({ ...group, activeMemberId }) : group]
  })
  return Object.freeze({ ...after, groupsById: after.groupsById.with(refitted) })
}

export function groupsOfNode(snapshot: SceneSnapshot, nodeId: string): RuntimeGroup[] {
  return [...snapshot.groupsById.values()].filter((group) => group.memberIds.includes(nodeId))
}

export function normalizeGroupTitle(title: unknown): string {
  return Array.from(trimmedText(title).replace(/\s+/g, ' ')).slice(0, MAX_GROUP_TITLE_LENGTH).join('').trim()
}

export function nextDefaultGroupTitle(groups: Iterable<{ readonly title: string }>): string {
  const taken = new Set([...groups].map(({ title }) => Number(DEFAULT_GROUP_TITLE.exec(title.trim())?.[1])))
  let number = 1
  while (taken.has(number)) number += 1
  return `编组 ${number}`
}

export interface NewGroup {
  readonly id: string
  readonly memberIds: readonly string[]
  readonly frame: Frame
  readonly title?: string
}

export function createRuntimeGroup(snapshot: SceneSnapshot, { id, memberIds, frame, title }: NewGroup): RuntimeGroup {
  return {
    activeMemberId: pickActiveMember(snapshot, memberIds),
    id,
    frame,
    memberIds,
    collapsed: false,
    title: normalizeGroupTitle(title) || nextDefaultGroupTitle(snapshot.groupsById.values()),
    category: 'uncategorized',
    zIndex: NEW_GROUP_Z_INDEX,
  }
}
