/*
 * Plans how chosen members line up as a grid, a row or a column, and turns such a plan into moves.
 * planSelectedLayout checks the request, sorts the members, computes a corner for each visible
 * frame and shifts the logical frame by the same distance; it returns null rather than a partial
 * plan. layoutMoves reads the logical frames of a plan, while planGroupArrange runs the planner on
 * the nodes of one group and measures the new frame around them.
 */
import { compareCodeUnits, isFiniteNumber, isOneOf } from '#shared/kit/values.ts'
import { MAX_GROUP_MEMBERS, NODE_GAP } from '../constants.ts'
import type { RuntimeGroup, RuntimeNode, SceneSnapshot } from '../scene/types.ts'
import type { Frame, Point } from '../types.ts'
import { isValidFrame, moveFrame, unionFrames } from './frames.ts'
import { orderNodesByVisibleFrame } from './groups.ts'
import { measureMemberBounds, visibleNodeFrame } from './node-frames.ts'
import { largest } from './spacing.ts'

export const ARRANGE_MODES = ['grid', 'horizontal', 'vertical'] as const
export type ArrangeMode = (typeof ARRANGE_MODES)[number]

/**
 * A requested gap must be a whole number from the minimum to the maximum, both included.
 */
export const SELECTED_LAYOUT_GAP = Object.freeze({ minimum: 16, default: NODE_GAP, maximum: 160 })
export const DEFAULT_LAYOUT_EPSILON = 0.01
export const STABLE_ORDER_POLICY = 'stable-layout-v1'

export interface SelectedLayoutMember<Value> {
  readonly id: string
  readonly logicalFrame: Frame
  /** The logical frame when absent. */
  readonly visibleFrame?: Frame
  /**
   * Passed through untouched and handed back in the planned order.
   */
  readonly value: Value
}

export interface SelectedLayoutRequest<Value> {
  readonly mode: string
  readonly members: readonly SelectedLayoutMember<Value>[]
  readonly gapWorld?: number
  readonly epsilonWorld?: number
  readonly orderPolicy?: string
}

export interface SelectedLayoutPlan<Value> {
  readonly anchor: Point
  readonly changedNodeIds: readonly string[]
  readonly gapWorld: number
  readonly mode: ArrangeMode
  readonly orderedMemberIds: readonly string[]
  readonly orderedMembers: readonly Value[]
  readonly sourceLogicalFrames: ReadonlyMap<string, Frame>
  readonly sourceVisibleFrames: ReadonlyMap<string, Frame>
  readonly targetLogicalFrames: ReadonlyMap<string, Frame>
  readonly targetVisibleFrames: ReadonlyMap<string, Frame>
}

type Member<Value> = Required<SelectedLayoutMember<Value>>

const MODE_RULES: Readonly<
  Record<ArrangeMode, { columns: (count: number) => number; stableKey: (frame: Frame) => number }>
> = {
  grid: {
    // Five members make ceil(2.24) = 3 columns, and so rows of three and two.
    columns: (count) => Math.ceil(Math.sqrt(count)),
    // Sorts by vertical centre in steps of a millionth, so centres of 100 and 100.0000001 both
    // give 100000000 and x decides between them.
    stableKey: ({ y, height }) => Math.round((y + height / 2) * 1e6),
  },
  horizontal: { columns: (count) => count, stableKey: ({ x }) => x },
  vertical: { columns: () => 1, stableKey: ({ y }) => y },
}

/** Centres each frame in its cell of a grid whose columns and rows fit their largest member. */
function placeGridMembers(frames: readonly Frame[], columnCount: number, anchor: Point, gap: number): Point[] {
  const rowOf = (index: number) => Math.floor(index / columnCount)
  const columnOf = (index: number) => index % columnCount
  // Sizes each track by its largest member. With widths of 100 and 60 in the first column and a
  // gap of 16, the second column starts 116 after the first, and the narrower member sits 20 in
  // from the left.
  function tracks(trackOf: (index: number) => number, side: 'width' | 'height', start: number) {
    const found: { start: number; size: number }[] = []
    // Indexes fill the tracks without holes, so the first empty track ends the loop.
    for (let track = 0; frames.some((_, index) => trackOf(index) === track); track += 1) {
      const previous = found.at(-1)
      const size = largest(frames.filter((_, index) => trackOf(index) === track).map((frame) => frame[side]))
      found.push({ start: previous ? previous.start + previous.size + gap : start, size })
    }
    return found
  }
  const [columns, rows] = [tracks(columnOf, 'width', anchor.x), tracks(rowOf, 'height', anchor.y)]
  return frames.map(({ width, height }, index) => {
    const [column, row] = [columns[columnOf(index)]!, rows[rowOf(index)]!]
    return { x: column.start + (column.size - width) / 2, y: row.start + (row.size - height) / 2 }
  })
}

/**
 * Needs at least two members and no more than the group limit, ids that are present and unique,
 * and valid frames of both kinds.
 */
function areSoundMembers(members: readonly Member<unknown>[]): boolean {
  return (
    members.length >= 2 &&
    members.length <= MAX_GROUP_MEMBERS &&
    new Set(members.map(({ id }) => id)).size === members.length &&
    members.every(
      ({ id, logicalFrame, visibleFrame }) => id && isValidFrame(logicalFrame) && isValidFrame(visibleFrame),
    )
  )
}

/** Arranges members in a grid, a row or a column from their top-left; without a policy they go in reading order. */
export function planSelectedLayout<Value>(request: SelectedLayoutRequest<Value>): SelectedLayoutPlan<Value> | null {
  const { mode, orderPolicy, gapWorld = SELECTED_LAYOUT_GAP.default, epsilonWorld = DEFAULT_LAYOUT_EPSILON } = request
  if (!isOneOf(mode, ARRANGE_MODES) || !isOneOf(orderPolicy, [undefined, STABLE_ORDER_POLICY])) return null
  if (
    !Number.isSafeInteger(gapWorld) ||
    gapWorld < SELECTED_LAYOUT_GAP.minimum ||
    gapWorld > SELECTED_LAYOUT_GAP.maximum
  )
    return null
  if (!isFiniteNumber(epsilonWorld) || epsilonWorld < 0 || epsilonWorld > 1) return null
  // Copies into a new array, so the sort below leaves the request's own list alone.
  const members = request.members.map((member) => ({
    ...member,
    visibleFrame: member.visibleFrame ?? member.logicalFrame,
  }))
  if (!areSoundMembers(members)) return null

  // Without a policy even a horizontal layout sorts by y first, then x, then id; with the stable
  // policy the mode picks the first key.
  const sortKey = MODE_RULES[orderPolicy ? mode : 'vertical'].stableKey
  members.sort(
    (a, b) =>
      sortKey(a.visibleFrame) - sortKey(b.visibleFrame) ||
      a.visibleFrame.x - b.visibleFrame.x ||
      compareCodeUnits(a.id, b.id),
  )
  const visibleFrames = members.map(({ visibleFrame }) => visibleFrame)
  const { x, y } = unionFrames(visibleFrames)!
  const anchor = Object.freeze({ x, y })
  const corners = placeGridMembers(visibleFrames, MODE_RULES[mode].columns(members.length), anchor, gapWorld)
  const targets = members.map((member, index) => moveMember(member, corners[index]!, epsilonWorld))
  // One member that cannot be moved rejects the whole plan.
  if (!targets.every((target) => target !== null)) return null

  const framesOf = (list: readonly Member<Value>[], frame: 'logicalFrame' | 'visibleFrame') =>
    new Map(list.map((member) => [member.id, member[frame]]))
  // Changed members are told by identity, so moveMember has to return the very same object for one
  // that stays.
  return Object.freeze({
    anchor,
    changedNodeIds: targets.filter((target, index) => target !== members[index]).map(({ id }) => id),
    gapWorld,
    mode,
    orderedMemberIds: members.map(({ id }) => id),
    orderedMembers: members.map(({ value }) => value),
    sourceLogicalFrames: framesOf(members, 'logicalFrame'),
    sourceVisibleFrames: framesOf(members, 'visibleFrame'),
    targetLogicalFrames: framesOf(targets, 'logicalFrame'),
    targetVisibleFrames: framesOf(targets, 'visibleFrame'),
  })
}

/** The member itself when the move stays within epsilon; nothing when its numbers cannot hold the move. */
function moveMember<Value>(member: Member<Value>, corner: Point, epsilon: number): Member<Value> | null {
  // The corner is meant for the visible frame; the logical frame follows by the same distance.
  const [dx, dy] = [corner.x - member.visibleFrame.x, corner.y - member.visibleFrame.y]
  const logicalFrame = moveFrame(member.logicalFrame, dx, dy)
  // A double can swallow a small step: 1e17 + 1 is still 1e17. This is tested before epsilon, so
  // even a tiny lost move gives null.
  const vanished =
    (dx !== 0 && logicalFrame.x === member.logicalFrame.x) || (dy !== 0 && logicalFrame.y === member.logicalFrame.y)
  if (!isValidFrame(logicalFrame) || vanished) return null
  if (Math.abs(dx) <= epsilon && Math.abs(dy) <= epsilon) return member
  // Takes the corner as it is rather than adding dx and dy, so the visible frame lands there
  // without a rounding error.
  return { ...member, logicalFrame, visibleFrame: Object.freeze({ ...member.visibleFrame, ...corner }) }
}

export interface NodeMove {
  readonly type: 'v2_move_node'
  readonly node: string
  readonly deltaX: number
  readonly deltaY: number
}

/** What moves when a plan is carried out. */
export function layoutMoves<Value>(plan: SelectedLayoutPlan<Value>): readonly NodeMove[] {
  const { changedNodeIds, sourceLogicalFrames, targetLogicalFrames } = plan
  const moves = changedNodeIds.map((node): NodeMove => {
    const [source, target] = [sourceLogicalFrames.get(node)!, targetLogicalFrames.get(node)!]
    return Object.freeze({ type: 'v2_move_node', node, deltaX: target.x - source.x, deltaY: target.y - source.y })
  })
  // Uses the default epsilon whatever the plan used: a plan made with 0 can list a node moved by
  // 0.005 as changed, yet no move comes out for it.
  return Object.freeze(
    moves.filter(({ deltaX, deltaY }) => Math.max(Math.abs(deltaX), Math.abs(deltaY)) > DEFAULT_LAYOUT_EPSILON),
  )
}

export const layoutMemberOfNode = (node: RuntimeNode): SelectedLayoutMember<RuntimeNode> => ({
  id: node.id,
  logicalFrame: node.frame,
  visibleFrame: visibleNodeFrame(node),
  value: node,
})

export interface GroupArrangePlan extends SelectedLayoutPlan<RuntimeNode> {
  readonly groupId: string
  readonly targetGroupFrame: Frame
}

export function planGroupArrange(
  snapshot: SceneSnapshot,
  group: Pick<RuntimeGroup, 'id'>,
  mode: string,
): GroupArrangePlan | null {
  // Only the id of the group passed in is used; its members come from the snapshot.
  const memberIds = snapshot.groupsById.get(group.id)?.memberIds ?? []
  const members = orderNodesByVisibleFrame(snapshot, memberIds)?.map(({ node }) => layoutMemberOfNode(node))
  if (!members) return null
  const plan = planSelectedLayout({ mode, members, gapWorld: NODE_GAP })
  // Measured from the target logical frames, so the group frame fits the members after the move.
  const targetGroupFrame = plan && measureMemberBounds(snapshot, memberIds, plan.targetLogicalFrames)
  return targetGroupFrame && Object.freeze({ ...plan, groupId: group.id, targetGroupFrame })
}
