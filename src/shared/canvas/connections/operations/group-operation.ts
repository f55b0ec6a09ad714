/*
 * Plans creating a group, folding it, and adding or removing members, each as a new draft with the
 * nodes that take part. Every change of membership that leaves a group standing follows one path:
 * the frame is measured afresh, the change is projected onto the draft, and the links that the
 * group feeds are checked again. Folding skips that last check because the members stay the same.
 * A refusal throws.
 */
import { matches } from '#shared/kit/records.ts'
import { codePointLength, unique } from '#shared/kit/values.ts'
import { MAX_GROUP_MEMBERS } from '../../constants.ts'
import { createRuntimeGroup, groupsOfNode, MAX_GROUP_TITLE_LENGTH, refitGroup } from '../../layout/groups.ts'
import { isPlaceableNode, measureMemberBounds } from '../../layout/node-frames.ts'
import type { RuntimeGroup, SceneSnapshot } from '../../scene/types.ts'
import type { CanvasDraft } from '../../types.ts'
import { completeRemovalDelta, projectDeltaOntoDraft } from '../removal-delta.ts'
import {
  checkIds,
  checkKeys,
  draftAfterRemoval,
  refusePlan,
  type GroupOperation,
  type PlanningInput,
  type PlanStep,
} from './operation.ts'

/**
 * One to 128 letters, digits, colons, underscores or hyphens.
 */
const GROUP_ID_PATTERN = /^[A-Za-z0-9:_-]{1,128}$/

const arePlaceable = (snapshot: SceneSnapshot, ids: readonly string[]) =>
  ids.every((id) => isPlaceableNode(snapshot.nodesById.get(id)))

/**
 * Keeps a node in at most one group. Adding a node to the group it is already in is refused here
 * too.
 */
function checkUngrouped(snapshot: SceneSnapshot, nodeIds: readonly string[]): void {
  if (nodeIds.some((id) => groupsOfNode(snapshot, id).length > 0)) refusePlan('already-grouped')
}

function planNewGroup(
  snapshot: SceneSnapshot,
  operation: Extract<GroupOperation, { operation: 'create' }>,
): RuntimeGroup {
  checkKeys(operation, ['operation', 'nodeIds', 'allocatedGroupId', 'title'])
  const { allocatedGroupId: id, title } = operation
  const memberIds = checkIds(operation.nodeIds, 2)
  // The id must be free among groups, nodes and edges alike, so a group cannot take the id 'p1' of
  // a node.
  const taken = [snapshot.groupsById, snapshot.nodesById, snapshot.edgesById].some((items) => items.has(id))
  if (!matches(id, GROUP_ID_PATTERN) || taken) refusePlan('group-identity-invalid')
  if (title !== undefined && (typeof title !== 'string' || codePointLength(title) > MAX_GROUP_TITLE_LENGTH))
    refusePlan('invalid-title')
  checkUngrouped(snapshot, memberIds)
  // The bounds are measured only once every member is known to be placeable; failing either way
  // refuses the group.
  const frame =
    (arePlaceable(snapshot, memberIds) && measureMemberBounds(snapshot, memberIds)) || refusePlan('invalid-members')
  return createRuntimeGroup(snapshot, { id, memberIds, frame, title })
}

/**
 * Moves the frame to fit the given members, so it has to run on the new member list and not on the
 * old group.
 */
function refit(snapshot: SceneSnapshot, group: RuntimeGroup): RuntimeGroup {
  return (arePlaceable(snapshot, group.memberIds) && refitGroup(snapshot, group)) || refusePlan('invalid-members')
}

/** Re-synchronises the nodes that the group feeds and checks that its links still hold. */
function draftWithMembership<Model>(
  { source, referenceRules, configurationBundle }: PlanningInput<Model>,
  group: RuntimeGroup,
): CanvasDraft {
  const groupUpserts = new Map([[group.id, group]])
  // Nothing is removed directly. The delta is completed from the changed group alone, so that what
  // depends on its membership follows.
  const plan = { snapshot: source.snapshot, nodeRemovals: [], groupRemovals: [], edgeRemovals: [], groupUpserts }
  const afterDraft = projectDeltaOntoDraft(source, completeRemovalDelta(source, plan))
  // Needs the projected draft, since it counts the new members: the pair p1 and p2 with p4 added,
  // beside a direct p3, gives four pictures and breaks a limit of three.
  referenceRules.revalidateGroupReferences(afterDraft, group.id, configurationBundle)
  return afterDraft
}

function step(afterDraft: CanvasDraft, participantNodeIds: readonly string[], requiresConfirmation = false): PlanStep {
  return { afterDraft, actionTypes: ['v3_group_nodes'], requiresConfirmation, participantNodeIds }
}

export function planGroupOperation<Model>(input: PlanningInput<Model>): PlanStep {
  const { operation, source } = input
  const { snapshot } = source
  if (operation.type !== 'group') refusePlan('invalid-operation')
  if (operation.operation === 'create')
    return step(draftWithMembership(input, planNewGroup(snapshot, operation)), operation.nodeIds)
  const group = snapshot.groupsById.get(operation.groupId) ?? refusePlan('missing-group')

  if (operation.operation === 'set-collapsed') {
    checkKeys(operation, ['operation', 'groupId', 'collapsed'])
    if (typeof operation.collapsed !== 'boolean') refusePlan('invalid-operation')
    const memberIds = checkIds(group.memberIds, 2, MAX_GROUP_MEMBERS)
    // No model bundle is needed here, as no link gains or loses a picture.
    const groupUpserts = new Map([[group.id, refit(snapshot, { ...group, collapsed: operation.collapsed })]])
    return step(projectDeltaOntoDraft(source, { groupUpserts }), memberIds)
  }

  checkKeys(operation, ['operation', 'groupId', 'nodeIds'])
  const nodeIds = checkIds(operation.nodeIds)
  // Old members come first and new ones after them. When adding, this union is also the new member
  // list.
  const participantIds = unique([...group.memberIds, ...nodeIds])
  const withMembers = (memberIds: readonly string[]) =>
    draftWithMembership(input, refit(snapshot, { ...group, memberIds }))
  if (operation.operation === 'add') {
    checkUngrouped(snapshot, nodeIds)
    return step(withMembers(checkIds(participantIds, 2, MAX_GROUP_MEMBERS)), participantIds)
  }
  if (operation.operation !== 'remove') refusePlan('invalid-operation')
  // One id outside the group refuses the whole removal; nothing is taken out in part.
  if (nodeIds.some((id) => !group.memberIds.includes(id))) refusePlan('not-group-member')
  const remaining = group.memberIds.filter((id) => !nodeIds.includes(id))
  // A group needs two members. Taking p1 from a pair leaves one, so the group is removed together
  // with its links; with two or more left, it is refitted. Both ways ask for confirmation.
  return step(
    remaining.length < 2 ? draftAfterRemoval(source, { groupIds: [group.id] }) : withMembers(remaining),
    participantIds,
    true,
  )
}
