/*
 * Turns scene snapshots into the frames at which collapsed groups and their members are presented.
 * A sync moves the running motions up to the clock, settles which group is inspected, aims the
 * tracks again if the scene, the inspection or reduced motion asks for it, and hands out the ids
 * that changed. Nodes and groups have separate tracks, which all functions here share. An id
 * without a track is answered with null. The previous snapshot is replaced only after aiming,
 * because aiming compares against it.
 */
import { positive } from '#shared/canvas/draft/fields.ts'
import { isUsableFrame } from '#shared/canvas/layout/frames.ts'
import { visibleNodeFrame } from '#shared/canvas/layout/node-frames.ts'
import type { RuntimeGroup, SceneSnapshot } from '#shared/canvas/scene/types.ts'
import type { Frame, Point } from '#shared/canvas/types.ts'
import { compareTexts, finiteOr } from '#shared/kit/values.ts'
import type { AccordionSyncResult } from '../../ports.ts'
import {
  createFrameTracks,
  MOVE_TOLERANCE,
  pairOf,
  samePair,
  shiftPair,
  type FrameTracks,
  type TrackTarget,
} from './frame-tracks.ts'
import { layoutStack } from './stack-layout.ts'

const DEFAULT_DURATION_MS = 320

export interface AccordionResult extends AccordionSyncResult {
  readonly revision: number
}

interface AccordionSync {
  readonly snapshot: SceneSnapshot
  readonly now: number
  readonly reducedMotion: boolean
}

export type CollapsedGroupAccordion = ReturnType<typeof createCollapsedGroupAccordion>

/**
 * Undefined unless exactly one group and no node or edge is selected.
 */
function soleSelectedGroup({ selection: { groupIds, nodeIds, edgeIds }, groupsById }: SceneSnapshot) {
  const [groupId = ''] = groupIds
  return groupIds.size === 1 && nodeIds.size + edgeIds.size === 0 ? groupsById.get(groupId) : undefined
}

function baseFrameOf({ nodesById }: SceneSnapshot, nodeId: string): Frame | undefined {
  const node = nodesById.get(nodeId)
  return node && visibleNodeFrame(node)
}

/** Says, frame by frame, where collapsed groups and their members are drawn. */
export function createCollapsedGroupAccordion({ durationMs }: { readonly durationMs?: number } = {}) {
  const nodes = createFrameTracks(positive(durationMs) ?? DEFAULT_DURATION_MS)
  const groups = createFrameTracks(positive(durationMs) ?? DEFAULT_DURATION_MS)
  let previous: SceneSnapshot | null = null
  let collapsedGroups: readonly RuntimeGroup[] = []
  let inspectedId: string | null = null
  // The inspection that the current targets were computed for. When it differs from `inspectedId`,
  // the next sync lays out again even if the scene is the same.
  let laidOutInspectedId: string | null = null
  let clock = 0
  let revision = 0
  let disposed = false

  function result(): AccordionResult {
    // Taking the ids empties both lists, so a change is reported once, by whichever of `sync` and
    // `settleGroup` comes first.
    const [changedNodeIds, changedGroupIds] = [nodes.takeChanged(), groups.takeChanged()]
    if (changedNodeIds.length + changedGroupIds.length > 0) revision += 1
    const needsAnimation = nodes.isMoving() || groups.isMoving()
    return Object.freeze({ changedNodeIds, changedGroupIds, needsAnimation, revision })
  }

  /** Collapsing a selected group keeps its active member on show, for as long as the group stays the selection. */
  function followSelection(snapshot: SceneSnapshot): void {
    const group = soleSelectedGroup(snapshot)
    const stack = group?.collapsed && group.memberIds.length >= 2 ? group.id : null
    // This also ends an inspection set through `inspectCollapsedGroup` once its group is not the
    // only selection or is open.
    if (stack !== inspectedId) inspectedId = null
    // Only a group seen open in the previous snapshot is inspected by itself; one that was already
    // collapsed when it got selected keeps its plain strip.
    if (stack && previous?.groupsById.get(stack)?.collapsed === false) inspectedId = stack
  }

  /** The delta, when the group and all its members only moved together, as under a drag. */
  function rigidMoveOf(compact: TrackTarget, members: ReadonlyMap<string, TrackTarget>): Point | null {
    // Targets are compared with targets, not with what is presented, so a drag is recognised even
    // while the group is still collapsing.
    const before = groups.all.get(compact.groupId)?.target
    if (!before?.targetCollapsed || members.size < 2) return null
    const delta = {
      x: compact.visibleFrame.x - before.visibleFrame.x,
      y: compact.visibleFrame.y - before.visibleFrame.y,
    }
    if (Math.max(Math.abs(delta.x), Math.abs(delta.y)) <= MOVE_TOLERANCE) return null
    const follows = (from: TrackTarget | undefined, to: TrackTarget) =>
      from?.targetCollapsed && from.groupId === to.groupId && samePair(shiftPair(from, delta), to)
    // A single member that did not follow rules out the shift for all, so the group and its
    // members are always moved in the same way.
    const together = [...members].every(([id, target]) => follows(nodes.all.get(id)?.target, target))
    return together && follows(before, compact) ? delta : null
  }

  /** Answers false for a group that cannot be a stack. A node in `claimed` stays with the earlier group. */
  function aimStack(snapshot: SceneSnapshot, group: RuntimeGroup, claimed: Set<string>, startedAt: number | null) {
    const layout = layoutStack(snapshot, group, group.id === inspectedId)
    if (!layout) return false
    const collapsed = { groupId: group.id, targetCollapsed: true }
    const compact: TrackTarget = { ...collapsed, role: 'slice', ...pairOf(layout.compactGroupFrame) }
    // A node claimed by an earlier group is left out only after the layout, so its slot in this
    // strip stays empty.
    const own = layout.members.filter(({ nodeId }) => !claimed.has(nodeId))
    const members = new Map(own.map((member) => [member.nodeId, { ...member, ...collapsed }]))
    const delta = rigidMoveOf(compact, members)
    // A group that is collapsed when it is first seen, as in a canvas being loaded, shows so at once.
    const start = previous?.groupsById.has(group.id) ? startedAt : null
    // `shift` needs an existing track for each id. A delta exists only if the group and all these
    // members had one, which `rigidMoveOf` has checked.
    const aim = (tracks: FrameTracks, id: string, target: TrackTarget, origin: Frame) =>
      delta ? tracks.shift(id, target, delta) : tracks.aim(id, target, start, pairOf(origin))
    for (const [id, target] of members) {
      claimed.add(id)
      aim(nodes, id, target, baseFrameOf(snapshot, id) ?? target.visibleFrame)
    }
    // The outline sets out from the open group's frame, as the members set out from their own.
    aim(groups, group.id, compact, group.frame)
    return true
  }

  function aimEverything(snapshot: SceneSnapshot, startedAt: number | null): void {
    // Stacks are aimed first and fill these sets; the tracks that are in neither `claimed` nor
    // `stacked` are then sent home.
    const claimed = new Set<string>()
    const stacked = new Set<string>()
    const invalid = new Set<string>()
    for (const group of collapsedGroups)
      (aimStack(snapshot, group, claimed, startedAt) ? stacked : invalid).add(group.id)

    function sendHome(tracks: FrameTracks, kept: Set<string>, homeOf: (id: string) => Frame | undefined): void {
      for (const [id, { target }] of tracks.all) {
        if (kept.has(id)) continue
        const home = homeOf(id)
        // Nothing is left to animate towards when the group stopped being a valid stack or the
        // home frame is gone, so the track ends at once.
        if (invalid.has(target.groupId) || !isUsableFrame(home)) tracks.drop(id)
        else tracks.aim(id, { ...target, ...pairOf(home), targetCollapsed: false }, startedAt)
      }
    }
    sendHome(nodes, claimed, (id) => baseFrameOf(snapshot, id))
    sendHome(groups, stacked, (id) => snapshot.groupsById.get(id)?.frame)
  }

  function sync({ snapshot, now, reducedMotion }: AccordionSync): AccordionResult {
    if (disposed) return result()
    // The clock never runs backwards: after 50, a sync at 20 still counts as 50.
    clock = Math.max(clock, finiteOr(now, clock))
    // Motions advance before anything is aimed, so a new target sets out from the frame reached
    // now and not from the one of the last sync.
    nodes.advance(clock)
    groups.advance(clock)
    // Maps are compared by identity. A groups map changed in place would go unnoticed, and the
    // sorted list below would be stale.
    const regrouped = snapshot.groupsById !== previous?.groupsById
    if (regrouped) {
      // The order decides which group gets a node that is a member of two: the lower one, and for
      // equal heights the one whose id sorts first.
      collapsedGroups = [...snapshot.groupsById.values()]
        .filter(({ collapsed }) => collapsed)
        .sort((a, b) => a.zIndex - b.zIndex || compareTexts(a.id, b.id))
    }
    followSelection(snapshot)
    // If reduced motion is switched on midway, the scene may be unchanged; aiming again without a
    // start time makes the running motions jump to their ends.
    const cutShort = reducedMotion && (nodes.isMoving() || groups.isMoving())
    if (regrouped || cutShort || snapshot.nodesById !== previous?.nodesById || inspectedId !== laidOutInspectedId) {
      aimEverything(snapshot, reducedMotion ? null : clock)
    }
    previous = snapshot
    laidOutInspectedId = inspectedId
    return result()
  }

  /** An empty id ends the inspection. Answers the groups whose inspection changed. */
  function inspectCollapsedGroup(groupId: string): readonly string[] {
    const [before, after] = [inspectedId, groupId.trim() || null]
    if (disposed || before === after) return []
    // No frame changes here; the next sync notices the difference and aims the tracks.
    inspectedId = after
    // Going from group a to group b answers both, as one loses its whole member and the other
    // gains one.
    return [before, after].filter((id) => id !== null).sort()
  }

  function dispose(): void {
    if (disposed) return
    disposed = true
    for (const tracks of [nodes, groups]) {
      for (const id of tracks.all.keys()) tracks.drop(id)
      tracks.takeChanged()
    }
    inspectedId = null
    previous = null
    // The revision still rises, since the presented frames are all gone; the changed ids
    // themselves are discarded.
    revision += 1
  }

  return Object.freeze({
    sync,
    /** Ends the group's motions at their targets. */
    settleGroup(groupId: string): AccordionResult {
      // A member on its way out of the stack is dropped here, so its presented frame becomes null.
      nodes.settle(groupId)
      groups.settle(groupId)
      return result()
    },
    inspectCollapsedGroup,
    // With the id of the inspected group this does nothing; with another id or none the inspection
    // ends.
    clearCollapsedGroupInspection: (keptId?: string) => (keptId === inspectedId ? [] : inspectCollapsedGroup('')),
    getInspectedCollapsedGroupId: () => inspectedId,
    getPresentedSlice: (nodeId: string) => nodes.all.get(nodeId)?.presentation ?? null,
    getPresentedFrame: (nodeId: string) => nodes.all.get(nodeId)?.presentation.visibleFrame ?? null,
    getPresentedGroupFrame: (groupId: string) => groups.all.get(groupId)?.presentation.visibleFrame ?? null,
    getRevision: () => revision,
    dispose,
  })
}
