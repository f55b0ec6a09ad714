/*
 * Changes groups of nodes: showing a member, arranging, revealing, renaming, collapsing, colouring
 * and creating, and also lays out the whole scene. For an existing group, a planning function
 * reads one snapshot and answers an edit, a marker for "nothing to do", or null for a refusal. A
 * shared commit step turns these into changed ids, an empty list or null, and derives the edit's
 * family from whether geometry changed. Creation and scene layout do their own checks and commit
 * directly.
 */
import { trimmedText, unique, withoutAbsent } from '#shared/kit/values.ts'
import { MAX_GROUP_MEMBERS } from '../../constants.ts'
import { normalizeGroupSurfaceColorId } from '../../group-palette.ts'
import { equalFrames, isUsableFrame } from '../../layout/frames.ts'
import {
  createRuntimeGroup,
  groupsOfNode,
  normalizeGroupTitle,
  pickActiveMember,
  refitGroupsForNodeFrames,
} from '../../layout/groups.ts'
import { withNodeFrames } from '../../layout/node-frames.ts'
import { layoutScene, lockedGroupIds } from '../../layout/scene-layout.ts'
import { planGroupArrange, type ArrangeMode } from '../../layout/selected-layout.ts'
import type { CanvasDraft, Frame } from '../../types.ts'
import { selectOnly } from '../selection.ts'
import type { RuntimeGroup, SceneSnapshot } from '../types.ts'
import { commitEdit, upsertsOf, type Edit, type SessionServices } from './committer.ts'

/** Null when refused, empty when there was nothing to change, else the changed ids of one undoable transaction. */
export type GroupCommandResult = readonly string[] | null

export interface BasicGroupCommands {
  /** Shows one member of a collapsed group and selects the group. */
  readonly activateBasicGroupMember: (groupId: string, memberId: string) => GroupCommandResult
  /**
   * Also expands the group if it is collapsed.
   */
  readonly arrangeBasicGroup: (groupId: string, mode: ArrangeMode) => GroupCommandResult
  /** Expands the collapsed group that hides a node and selects the node. */
  readonly revealBasicGroupMember: (nodeId: string) => GroupCommandResult
  /**
   * The title is normalized first; one with nothing left after that is refused.
   */
  readonly renameBasicGroup: (groupId: string, title: string) => GroupCommandResult
  readonly setBasicGroupCollapsed: (groupId: string, collapsed: boolean) => GroupCommandResult
  readonly setBasicGroupSurfaceColor: (groupId: string, colorId: string | null) => GroupCommandResult
}

/**
 * Kept apart from null so that `commit` can tell a request that is already fulfilled from one that
 * is refused.
 */
const UNCHANGED = 'unchanged'
/**
 * The family is left out because `commit` sets it from `geometryChanged`.
 */
type GroupEdit = Omit<Edit, 'family'> | typeof UNCHANGED | null

const withMembers = (group: RuntimeGroup) => unique([group.id, ...group.memberIds])

/**
 * For changes of title and colour, which move nothing: only the group itself is reported, and
 * `commit` files the edit under 'content'.
 */
const restyle = (group: RuntimeGroup): GroupEdit => ({
  changedIds: [group.id],
  geometryChanged: false,
  contentChanged: true,
  delta: { groupUpserts: upsertsOf(withoutAbsent(group)) },
})

/**
 * Null as the colour is a valid request, while an id that normalizes to nothing is refused. The
 * comparison uses the normalized value, so asking for the colour the group already has commits
 * nothing.
 */
function planColor(group: RuntimeGroup, colorId: string | null): GroupEdit {
  const surfaceColorId = normalizeGroupSurfaceColorId(colorId)
  if (colorId !== null && !surfaceColorId) return null
  return surfaceColorId === group.surfaceColorId ? UNCHANGED : restyle({ ...group, surfaceColorId })
}

function planRename(group: RuntimeGroup, givenTitle: string): GroupEdit {
  const title = normalizeGroupTitle(givenTitle)
  if (!title) return null
  return title === group.title ? UNCHANGED : restyle({ ...group, title })
}

/**
 * Works only on a collapsed group and one of its own members. The active member and the selection
 * change independently: if the member is already shown but the group is not selected, the delta
 * holds a selection and no group.
 */
function planActivation({ selection }: SceneSnapshot, group: RuntimeGroup, memberId: string): GroupEdit {
  if (!group.collapsed || !group.memberIds.includes(memberId)) return null
  const contentChanged = group.activeMemberId !== memberId
  const selectionChanged = !selection.groupIds.has(group.id)
  if (!contentChanged && !selectionChanged) return UNCHANGED
  const delta = {
    ...(contentChanged && { groupUpserts: upsertsOf({ ...group, activeMemberId: memberId }) }),
    ...(selectionChanged && { selection: selectOnly(selection, { groupIds: [group.id] }) }),
  }
  // Geometry counts as changed even when only the selection differs, so `commit` files this under
  // 'scene'.
  return { changedIds: withMembers(group), geometryChanged: true, contentChanged, selectionChanged, delta }
}

function planArrangement(snapshot: SceneSnapshot, group: RuntimeGroup, mode: ArrangeMode): GroupEdit {
  const plan = planGroupArrange(snapshot, group, mode)
  // The stored active member is passed as the preference; when no member can be picked, the
  // arrangement is refused.
  const activeMemberId = pickActiveMember(snapshot, group.memberIds, group.activeMemberId)
  if (!plan || !activeMemberId) return null
  // Arranging leaves the group expanded, so a collapsed group is a change even if no frame moves.
  const contentChanged = group.collapsed || activeMemberId !== group.activeMemberId
  if (!contentChanged && plan.changedNodeIds.length === 0 && equalFrames(group.frame, plan.targetGroupFrame))
    return UNCHANGED
  // A collapsed group reports its whole membership, since expanding affects members that did not
  // move. An open group with three members of which one moves reports two ids: its own and that
  // node's.
  return {
    changedIds: group.collapsed ? withMembers(group) : [group.id, ...plan.changedNodeIds],
    geometryChanged: true,
    contentChanged,
    delta: {
      nodeUpserts: withNodeFrames(snapshot, plan.changedNodeIds, plan.targetLogicalFrames),
      groupUpserts: upsertsOf({ ...group, activeMemberId, collapsed: false, frame: plan.targetGroupFrame }),
    },
  }
}

/**
 * Sets the collapsed state in either direction. `select` is the selection to apply, unless
 * collapsing would hide a selected member.
 */
function planCollapse(
  snapshot: SceneSnapshot,
  group: RuntimeGroup,
  collapsed: boolean,
  select?: SceneSnapshot['selection'],
): GroupEdit {
  if (group.collapsed === collapsed) return UNCHANGED
  const activeMemberId = pickActiveMember(snapshot, group.memberIds, group.activeMemberId)
  if (!activeMemberId) return null
  // A hidden member must not stay selected: the next key press would act on what cannot be seen.
  const hidesSelection = collapsed && group.memberIds.some((id) => snapshot.selection.nodeIds.has(id))
  // Hiding wins over `select`: collapsing a group of a and b while a is selected leaves the group
  // selected instead. If neither applies, this is undefined and the selection stays.
  const selection = hidesSelection ? selectOnly(snapshot.selection, { groupIds: [group.id] }) : select
  return {
    changedIds: withMembers(group),
    geometryChanged: true,
    contentChanged: true,
    selectionChanged: selection !== undefined,
    delta: { groupUpserts: upsertsOf({ ...group, activeMemberId, collapsed }), selection },
  }
}

function planReveal(snapshot: SceneSnapshot, nodeId: string): GroupEdit {
  if (!snapshot.nodesById.has(nodeId)) return null
  // Two names are enough to tell the cases apart: none collapsed, exactly one, or more than one.
  const [group, second] = groupsOfNode(snapshot, nodeId).filter(({ collapsed }) => collapsed)
  // The node is not hidden by a group, so nothing is done; it is not selected either.
  if (!group) return UNCHANGED
  // With two collapsed groups, expanding the first would leave the node hidden by the second, so
  // the request is refused.
  return second ? null : planCollapse(snapshot, group, false, selectOnly(snapshot.selection, { nodeIds: [nodeId] }))
}

export function createBasicGroupCommands(services: SessionServices): BasicGroupCommands {
  // Plans on the snapshot of this moment and commits at once. A null plan and a commit without a
  // receipt both come out as null.
  function commit(purpose: string, plan: (snapshot: SceneSnapshot) => GroupEdit): GroupCommandResult {
    const edit = plan(services.sceneStore.getSnapshot())
    if (edit === UNCHANGED) return Object.freeze([])
    return (
      (edit &&
        commitEdit(services, purpose, { ...edit, family: edit.geometryChanged ? 'scene' : 'content' })?.changedIds) ??
      null
    )
  }

  // Looks up the group in the same snapshot that the plan gets, so the two cannot disagree. An
  // unknown group id is refused.
  const commitOnGroup = (
    purpose: string,
    groupId: string,
    plan: (group: RuntimeGroup, snapshot: SceneSnapshot) => GroupEdit,
  ) =>
    commit(purpose, (snapshot) => {
      const group = snapshot.groupsById.get(groupId)
      return group ? plan(group, snapshot) : null
    })

  return Object.freeze<BasicGroupCommands>({
    activateBasicGroupMember: (groupId, memberId) =>
      commitOnGroup('activate-basic-group-member', groupId, (group, snapshot) =>
        planActivation(snapshot, group, memberId),
      ),
    arrangeBasicGroup: (groupId, mode) =>
      commitOnGroup('arrange-basic-group', groupId, (group, snapshot) => planArrangement(snapshot, group, mode)),
    revealBasicGroupMember: (nodeId) => commit('reveal-basic-group-member', (snapshot) => planReveal(snapshot, nodeId)),
    renameBasicGroup: (groupId, title) =>
      commitOnGroup('rename-basic-group', groupId, (group) => planRename(group, title)),
    setBasicGroupCollapsed: (groupId, collapsed) =>
      commitOnGroup('set-basic-group-collapsed', groupId, (group, snapshot) =>
        planCollapse(snapshot, group, collapsed),
      ),
    setBasicGroupSurfaceColor: (groupId, colorId) =>
      commitOnGroup('set-basic-group-surface-color', groupId, (group) => planColor(group, colorId)),
  })
}

/**
 * The ids must be exactly the selected nodes, in any order. Equal counts alone would let a, a pass
 * against a selection of a and b; the set size of 1 against 2 stops that. Nodes that already
 * belong to a group, a selected group or an interaction in progress also refuse it.
 */
export function canGroup(snapshot: SceneSnapshot, memberIds: readonly string[]): boolean {
  const { interaction, selection, nodesById } = snapshot
  return (
    memberIds.length >= 2 &&
    memberIds.length <= MAX_GROUP_MEMBERS &&
    interaction.kind === 'idle' &&
    selection.groupIds.size === 0 &&
    selection.nodeIds.size === memberIds.length &&
    new Set(memberIds).size === memberIds.length &&
    memberIds.every((id) => nodesById.has(id) && selection.nodeIds.has(id) && groupsOfNode(snapshot, id).length === 0)
  )
}

/** Groups exactly the selected nodes and answers the new group's id. */
export function createBasicGroup(services: SessionServices, nodeIds: readonly string[], frame: Frame): string | null {
  const snapshot = services.sceneStore.getSnapshot()
  // Something other than an array becomes an empty list, which `canGroup` refuses for having fewer
  // than two members.
  const memberIds = Array.isArray(nodeIds) ? nodeIds.map(trimmedText) : []
  if (!canGroup(snapshot, memberIds) || !isUsableFrame(frame)) return null
  // Only these four fields are copied, so later changes to the caller's frame object, or extra
  // fields on it, do not reach the group.
  const { x, y, width, height } = frame
  const group = createRuntimeGroup(snapshot, {
    id: `v2-group-${crypto.randomUUID()}`,
    memberIds,
    frame: { x, y, width, height },
  })
  const receipt = commitEdit(services, 'create-basic-group', {
    family: 'scene',
    changedIds: withMembers(group),
    geometryChanged: true,
    contentChanged: true,
    selectionChanged: true,
    delta: { groupUpserts: upsertsOf(group), selection: selectOnly(snapshot.selection, { groupIds: [group.id] }) },
  })
  return receipt && group.id
}

/** Lays out the whole scene. Locks live in the draft, not in the scene. */
export function arrangeScene(services: SessionServices, draft: CanvasDraft): readonly string[] {
  // An empty answer covers three cases: nothing moved, the groups could not be refitted, or the
  // commit gave no receipt.
  const snapshot = services.sceneStore.getSnapshot()
  const { changedIds, nodeFrames, groupFrames } = layoutScene(snapshot, { fixedGroupIds: lockedGroupIds(draft) })
  const nodeUpserts = withNodeFrames(snapshot, changedIds, nodeFrames)
  // Moved nodes can change the frames of groups around them, including groups that the layout did
  // not report as changed.
  const refitted = refitGroupsForNodeFrames(snapshot, nodeUpserts)
  if (changedIds.length === 0 || !refitted) return []
  // `changedIds` mixes node and group ids; ids that are not groups map to an empty list and drop
  // out. For each group id left, the layout must supply a frame, because the next step reads it
  // without a check.
  const movedGroups = changedIds.flatMap((id) => snapshot.groupsById.get(id) ?? [])
  const groupUpserts = upsertsOf(
    ...movedGroups.map((group) => ({ ...group, frame: groupFrames.get(group.id)! })),
    ...refitted.values(),
  )
  // The refitted groups are added to the changed ids, and `unique` keeps a group that is in both
  // lists from being reported twice.
  const receipt = commitEdit(services, 'auto-layout', {
    family: 'geometry',
    changedIds: unique([...changedIds, ...refitted.keys()]),
    geometryChanged: true,
    delta: { nodeUpserts, groupUpserts },
  })
  return receipt?.changedIds ?? []
}
