/*
 * Computes new frames for canvas members joined by relations, in columns that run from left to
 * right. layoutMembers checks its input, turns components into blocks with a stage each, and
 * places one column at a time, so that a block reads the placed frames of its predecessors, which
 * lie in earlier stages. Block frames and the obstacle list change along the way, which makes the
 * column order matter. When arranging, layoutWithGroups first stacks the free groups, then hands
 * them on as fixed members with the nodes flowing to their right.
 */
import { codedError } from '#shared/kit/errors.ts'
import { isFiniteNumber } from '#shared/kit/values.ts'
import type { Frame, Point } from '../types.ts'
import {
  compareMembers,
  findLayoutComponents,
  LAYOUT_LANES,
  type LayoutComponent,
  type LayoutMember,
  type LayoutRelation,
} from './components.ts'
import { bottomOf, isValidFrame, moveFrame, rightOf, unionFrames } from './frames.ts'
import { columnGap, defaultAnchor, groupStackGap, largest, pushClear, rowGap, snap, stageGap } from './spacing.ts'

export interface MemberLayoutRequest {
  readonly members: readonly LayoutMember[]
  readonly relations: readonly LayoutRelation[]
  readonly inserting: boolean
  readonly anchor?: Point
}

/** A component with the frames of its members and the frame around them; `frame` is updated when it is placed. */
interface Block {
  readonly component: LayoutComponent
  readonly memberFrames: ReadonlyMap<string, Frame>
  readonly origin: Point
  readonly fixed: boolean
  readonly predecessors: readonly Block[]
  /**
   * The lane index plus a whole number of bands, one band being LANE_COUNT stages; greater than
   * the stage of each predecessor.
   */
  readonly stage: number
  frame: Frame
}

const LANE_COUNT = LAYOUT_LANES.length
const bandOf = (stage: number) => Math.floor(stage / LANE_COUNT)
const compareBlocks = (a: Block, b: Block) => compareMembers(a.component.members[0]!, b.component.members[0]!)

/** Free members on a cycle are set out in one column for each lane; any others stay as they lie. */
function arrangeComponent({ members }: LayoutComponent): Map<string, Frame> {
  const frames = new Map(members.map(({ id, frame }) => [id, frame]))
  if (members.length === 1 || members.some(({ fixed }) => fixed)) return frames
  // Local coordinates that start at 0,0; layoutMembers later shifts them to where the block lands.
  let x = 0
  for (const lane of LAYOUT_LANES) {
    const column = members.filter(({ type }) => type === lane)
    let y = 0
    for (const { id, frame } of column) {
      frames.set(id, { ...frame, x, y })
      y = snap(y + frame.height + rowGap)
    }
    if (column.length > 0) x = snap(x + largest(column.map(({ frame }) => frame.width)) + columnGap)
  }
  return frames
}

/** Components come sources first, so each finds its predecessors staged. */
function stageComponents(components: readonly LayoutComponent[]): Block[] {
  // A predecessor missing from this map would be undefined and fail when its stage is read.
  const blocks = new Map<LayoutComponent, Block>()
  for (const component of components) {
    const memberFrames = arrangeComponent(component)
    const frame = unionFrames(memberFrames.values())!
    const lane = LAYOUT_LANES.findIndex((type) => component.members.some((member) => member.type === type))
    const predecessors = [...component.incoming].map((predecessor) => blocks.get(predecessor)!)
    // Picks the first stage past the predecessor that falls in this component's lane. If there
    // were four lanes, lane 1 after stage 2 gives 0 * 4 + 1 = 1, which is not past 2, so it
    // becomes 5; lane 3 after stage 2 gives 3 and stays in the band.
    const stagesAfter = predecessors.map(({ stage }) => {
      const sameBand = bandOf(stage) * LANE_COUNT + lane
      return sameBand > stage ? sameBand : sameBand + LANE_COUNT
    })
    const fixed = component.members.some((member) => member.fixed)
    const stage = largest([lane, ...stagesAfter])
    blocks.set(component, { component, memberFrames, origin: frame, fixed, predecessors, stage, frame })
  }
  return [...blocks.values()]
}

interface Column {
  readonly stage: number
  readonly fixed: Block[]
  readonly free: Block[]
}

function columnsOf(blocks: readonly Block[]): Column[] {
  const columns: Column[] = []
  for (const block of blocks.toSorted((a, b) => a.stage - b.stage || compareBlocks(a, b))) {
    if (columns.at(-1)?.stage !== block.stage) columns.push({ stage: block.stage, fixed: [], free: [] })
    columns.at(-1)![block.fixed ? 'fixed' : 'free'].push(block)
  }
  return columns
}

const rightEdgeOf = (blocks: readonly Block[]) => largest(blocks.map(({ frame }) => rightOf(frame)))
const predecessorsOf = ({ free }: Column) => free.flatMap(({ predecessors }) => predecessors)

function arrangedColumnX(column: Column, previous: Column | undefined, runningX: number): number {
  // runningX already ends with a columnGap, so a new band adds just the difference that makes it a
  // stageGap. The first column gets no extra.
  const beginsBand = previous && bandOf(previous.stage) !== bandOf(column.stage)
  return Math.max(runningX + (beginsBand ? stageGap - columnGap : 0), rightEdgeOf(predecessorsOf(column)) + columnGap)
}

/**
 * Tries these in order: right of the predecessors, the left edge of the first fixed block in the
 * same column, right of the nearest earlier column with fixed blocks, then left of the nearest
 * later one. With none of them, runningX serves.
 */
function insertedColumnX(column: Column, columns: readonly Column[], runningX: number): number {
  const predecessors = predecessorsOf(column)
  if (predecessors.length > 0) return rightEdgeOf(predecessors) + columnGap
  if (column.fixed[0]) return column.fixed[0].frame.x
  const earlier = columns.findLast(({ stage, fixed }) => stage < column.stage && fixed.length > 0)
  if (earlier) return rightEdgeOf(earlier.fixed) + columnGap
  const later = columns.find(({ stage, fixed }) => stage > column.stage && fixed.length > 0)
  if (!later) return runningX
  return (
    unionFrames(later.fixed.map(({ frame }) => frame))!.x -
    columnGap -
    largest(column.free.map(({ frame }) => frame.width))
  )
}

function placeColumn(column: Column, corner: Point, obstacles: Frame[], inserting: boolean): void {
  const belowFixed = inserting && column.fixed.length > 0
  // For a block without predecessors this is a top edge, not a middle; when inserting, it lies
  // under the lowest fixed block of the column.
  const looseCentre = belowFixed ? largest(column.fixed.map(({ frame }) => bottomOf(frame))) + rowGap : corner.y
  const wishes = column.free.map((block) => {
    // Two predecessors with centres at 50 and 250 give 150, so a block 60 high asks for y 120.
    const centres = block.predecessors.map(({ frame }) => frame.y + frame.height / 2)
    const centre = centres.length > 0 ? centres.reduce((sum, each) => sum + each) / centres.length : looseCentre
    // Isolated blocks have no link in or out and go last, so they cannot push linked ones down.
    return { block, centre, isolated: centres.length + block.component.outgoing.size === 0 }
  })
  wishes.sort(
    (a, b) => Number(a.isolated) - Number(b.isolated) || a.centre - b.centre || compareBlocks(a.block, b.block),
  )

  let runningY = corner.y
  for (const { block, centre } of wishes) {
    const y =
      block.predecessors.length > 0
        ? Math.max(runningY, centre - block.frame.height / 2)
        : snap(Math.max(runningY, centre))
    // Obstacles can shift the block further, so the check and runningY use this result, not the
    // wish.
    block.frame = pushClear({ ...block.frame, x: corner.x, y }, obstacles)
    if (!isValidFrame(block.frame)) throw codedError('CANVAS_LAYOUT_OUTPUT_INVALID')
    // An inserted column can lie beside or before earlier ones, so each placed block becomes an
    // obstacle for those after it.
    if (inserting) obstacles.push(block.frame)
    runningY = snap(bottomOf(block.frame) + rowGap)
  }
}

function checkMembers(members: readonly LayoutMember[]): void {
  const sound = members.every(
    ({ frame, order, type }) => isValidFrame(frame) && isFiniteNumber(order) && LAYOUT_LANES.includes(type),
  )
  if (!sound || new Set(members.map(({ id }) => id)).size !== members.length)
    throw codedError('CANVAS_LAYOUT_INPUT_INVALID')
}

function resolveAnchor({ anchor, members }: MemberLayoutRequest): Point {
  const point = anchor ?? defaultAnchor(members.map(({ frame }) => frame))
  if (!isFiniteNumber(point.x) || !isFiniteNumber(point.y)) throw codedError('CANVAS_LAYOUT_INPUT_INVALID')
  return point
}

/** The new frame of every member: one column for each occupied stage, left to right. */
export function layoutMembers(request: MemberLayoutRequest): Map<string, Frame> {
  const { members, relations, inserting } = request
  checkMembers(members)
  // Returns before the anchor is resolved, so an empty request never fails on its anchor.
  if (members.length === 0) return new Map()
  const blocks = stageComponents(findLayoutComponents(members, relations))
  const anchor = resolveAnchor(request)
  const obstacles = blocks.filter(({ fixed }) => fixed).map(({ frame }) => frame)
  const columns = columnsOf(blocks)

  let runningX = anchor.x
  for (const [index, column] of columns.entries()) {
    if (inserting && column.free.length === 0) continue
    const x = snap(
      inserting ? insertedColumnX(column, columns, runningX) : arrangedColumnX(column, columns[index - 1], runningX),
    )
    placeColumn(column, { x, y: anchor.y }, obstacles, inserting)
    runningX = snap(Math.max(x, rightEdgeOf(column.fixed), rightEdgeOf(column.free))) + columnGap
  }

  // A free member keeps its offset in the block: at 0,120 in a block with origin 0,0 that lands at
  // 500,40, it ends at 500,160.
  return new Map(
    blocks.flatMap(({ fixed, frame, memberFrames, origin }) =>
      [...memberFrames].map(([id, member]): [string, Frame] => [
        id,
        fixed ? member : { ...member, x: frame.x + (member.x - origin.x), y: frame.y + (member.y - origin.y) },
      ]),
    ),
  )
}

/** Stacks the free groups in one column and lets the free nodes flow to the right of it. */
export function layoutWithGroups(request: MemberLayoutRequest): Map<string, Frame> {
  const { members, relations } = request
  const groups = members.filter(({ type }) => type === 'group')
  if (request.inserting || groups.length === 0) return layoutMembers(request)
  const anchor = resolveAnchor(request)
  const obstacles = members.filter(({ fixed }) => fixed).map(({ frame }) => frame)
  const groupFrames = new Map(groups.map(({ id, frame }) => [id, frame]))
  const alignmentOf = (group: LayoutMember) => group.alignmentFrame ?? group.frame
  const freeGroups = groups
    .filter(({ fixed }) => !fixed)
    .toSorted(
      (a, b) => alignmentOf(a).y - alignmentOf(b).y || alignmentOf(a).x - alignmentOf(b).x || compareMembers(a, b),
    )

  let y = snap(anchor.y)
  for (const group of freeGroups) {
    const alignment = alignmentOf(group)
    const placed = pushClear(moveFrame(group.frame, snap(anchor.x) - alignment.x, y - alignment.y), obstacles)
    groupFrames.set(group.id, placed)
    // Takes the lower of the two bottoms, with the alignment's bottom shifted as far as the group
    // moved, so the next group starts below both.
    y = snap(Math.max(bottomOf(placed), bottomOf(alignment) + placed.y - group.frame.y) + groupStackGap)
  }

  // Relations into a group are dropped, so no group can be part of a cycle; there its fixed state
  // would hold the free nodes of the cycle in place too.
  return layoutMembers({
    members: members.map((member) =>
      member.type === 'group' ? { ...member, fixed: true, frame: groupFrames.get(member.id)! } : member,
    ),
    relations: relations.filter(({ to }) => !groupFrames.has(to)),
    inserting: false,
    anchor: { x: snap(largest([...groupFrames.values()].map(rightOf)) + columnGap), y: anchor.y },
  })
}
