/*
 * Rebuilds canvas groups against the nodes that currently exist, both from untyped stored values
 * and from groups already in memory. Either route filters the member ids first, computes bounds
 * from the survivors, and drops the group when no bounds result. The active member is chosen from
 * that same filtered list, so it can't point at a missing node. Nothing is mutated; callers get
 * new arrays and objects.
 */
import { asList, asRecord, trimmedText, unique, withoutAbsent } from '#shared/kit/values.ts'
import { GROUP_CATEGORIES } from '../constants.ts'
import { normalizeGroupSurfaceColorId } from '../group-palette.ts'
import { unionFrames } from '../layout/frames.ts'
import { groupFrameAround, measureDraftNodeFrame } from '../nodes/size-policies.ts'
import type { CanvasDraftGroup, CanvasDraftNode, Frame, GroupCategory } from '../types.ts'
import { choice, flag, nonZero } from './fields.ts'

export type DraftNodesById = ReadonlyMap<string, CanvasDraftNode>

export const groupCategoryLabels: Readonly<Record<GroupCategory, string>> = Object.freeze({
  asset: '资产',
  character: '角色',
  scene: '场景',
  style: '风格',
  shot: '分镜',
  reference: '参考',
  final: '成片',
  uncategorized: '未分类',
})

export const normalizeGroupCategory = (value: unknown): GroupCategory =>
  choice(value, GROUP_CATEGORIES) ?? 'uncategorized'

/**
 * An unknown `groupId` changes no category but still gives a new array. Untouched groups keep
 * their object identity.
 */
export function setGroupCategory(
  groups: readonly CanvasDraftGroup[],
  groupId: string,
  category: GroupCategory,
): CanvasDraftGroup[] {
  return groups.map((group) => (group.id === groupId ? { ...group, category } : group))
}

export function indexDraftNodes(nodes: readonly CanvasDraftNode[] | DraftNodesById): DraftNodesById {
  // A map has `get` and an array doesn't, so an index that is already built passes through at no
  // cost. When an array repeats an id, the later node wins.
  return 'get' in nodes ? nodes : new Map(nodes.map((node) => [node.id, node]))
}

/** The rectangle around the frames of some nodes. */
export function boundsOfNodes(nodes: readonly CanvasDraftNode[]): Frame | undefined {
  return unionFrames(nodes.map((node) => measureDraftNodeFrame(node))) ?? undefined
}

export function computeDraftGroupBounds(nodesById: DraftNodesById, memberIds: readonly string[]): Frame | undefined {
  // Ids are made unique before counting, so `['a', 'a']` is one member and gets no bounds. An
  // unknown id adds an empty list, which `flatMap` removes.
  const members = unique(memberIds).flatMap((id) => nodesById.get(id) ?? [])
  const union = members.length < 2 ? undefined : boundsOfNodes(members)
  return union && groupFrameAround(union)
}

function membersAmong(nodeIds: unknown, nodesById: DraftNodesById): string[] {
  return unique(asList(nodeIds)).filter((id): id is string => typeof id === 'string' && nodesById.has(id))
}

function activeMember(storedId: unknown, collapsed: boolean, memberIds: readonly string[]): string | undefined {
  // A collapsed group needs a member to show, so with members `['a', 'b']` a stale or absent id
  // becomes `'a'`. An open group with no stored id stays without one.
  return collapsed || storedId !== undefined ? (choice(storedId, memberIds) ?? memberIds[0]) : undefined
}

export function restoreDraftGroup(
  value: unknown,
  position: number,
  nodes: readonly CanvasDraftNode[] | DraftNodesById,
): CanvasDraftGroup | undefined {
  const stored = asRecord(value)
  const nodesById = indexDraftNodes(nodes)
  const nodeIds = membersAmong(stored.nodeIds, nodesById)
  const bounds = computeDraftGroupBounds(nodesById, nodeIds)
  if (!bounds) return undefined
  // Only a literal `true` collapses a group, while `locked` below falls back to true when it is
  // not a boolean.
  const collapsed = stored.collapsed === true
  // `position` counts from zero: a group at 0 without id or title becomes `v2-group-restored-1`
  // and `编组 1`.
  return withoutAbsent<CanvasDraftGroup>({
    activeMemberId: activeMember(stored.activeMemberId, collapsed, nodeIds),
    bounds,
    category: normalizeGroupCategory(stored.category),
    collapsed,
    createdAt: nonZero(stored.createdAt),
    id: trimmedText(stored.id) || `v2-group-restored-${position + 1}`,
    locked: flag(stored.locked) ?? true,
    nodeIds,
    surfaceColorId: normalizeGroupSurfaceColorId(stored.surfaceColorId),
    title: trimmedText(stored.title) || `编组 ${position + 1}`,
    updatedAt: nonZero(stored.updatedAt),
  })
}

export function normalizeDraftGroups(
  groups: readonly CanvasDraftGroup[] | undefined,
  nodes: readonly CanvasDraftNode[] | DraftNodesById,
): CanvasDraftGroup[] {
  if (!groups?.length) return []
  // Indexed once for the whole batch, so each group looks its members up in the same map.
  const nodesById = indexDraftNodes(nodes)
  return groups.flatMap((group) => {
    const nodeIds = membersAmong(group.nodeIds, nodesById)
    const bounds = computeDraftGroupBounds(nodesById, nodeIds)
    if (!bounds) return []
    // Fields are listed one by one, so a new group field must be added here and in
    // `restoreDraftGroup` or it is dropped.
    return withoutAbsent<CanvasDraftGroup>({
      activeMemberId: activeMember(group.activeMemberId, group.collapsed, nodeIds),
      bounds,
      category: group.category ?? 'uncategorized',
      collapsed: group.collapsed,
      createdAt: group.createdAt,
      id: group.id,
      locked: group.locked,
      nodeIds,
      surfaceColorId: normalizeGroupSurfaceColorId(group.surfaceColorId),
      title: trimmedText(group.title) || '编组',
      updatedAt: group.updatedAt,
    })
  })
}
