// Where the members of a collapsed group stand: side by side in one strip, each cut to a slice.

import { isUsableFrame, unionFrames } from '#shared/canvas/layout/frames.ts'
import { membersInGroupOrder, pickActiveMember } from '#shared/canvas/layout/groups.ts'
import { visibleNodeFrame, type NodeLookup } from '#shared/canvas/layout/node-frames.ts'
import { resolveNodeKind } from '#shared/canvas/nodes/node-types.ts'
import type { RuntimeGroup, RuntimeNode } from '#shared/canvas/scene/types.ts'
import type { ContentKind, Frame } from '#shared/canvas/types.ts'
import { clamp } from '#shared/kit/values.ts'
import type { PresentedSlice } from '../../ports.ts'

/** Wide enough for the title of the active member. */
const COMPACT_MARGIN = 40

/** The focal point is the part of a member that its slice shows. */
const PICTURE_SLICE = { focalX: 0.5, focalY: 0.4, veilAlpha: 0.12 }
/**
 * Writing is cut from its top left corner, so the slice shows where the lines begin.
 */
const WRITING_SLICE = { focalX: 0, focalY: 0, veilAlpha: 0.2 }
const SLICE_STYLES: Readonly<Record<ContentKind, typeof PICTURE_SLICE>> = {
  image: PICTURE_SLICE,
  // Beside the play mark.
  video: { ...PICTURE_SLICE, focalX: 0.24 },
  audio: { focalX: 0.5, focalY: 0.5, veilAlpha: 0 },
  text: WRITING_SLICE,
  document: WRITING_SLICE,
  table: WRITING_SLICE,
}

/**
 * A member without a known kind is cut like writing.
 */
export const sliceStyleOf = (kind: ContentKind | null) => (kind ? SLICE_STYLES[kind] : WRITING_SLICE)

/**
 * `visibleFrame` is the slice itself; `contentFrame` is the whole scaled member behind it, which
 * usually reaches beyond the slice.
 */
export type SliceRecord = Pick<PresentedSlice, 'nodeId' | 'role' | 'visibleFrame' | 'contentFrame'>

export interface StackLayout {
  readonly members: readonly SliceRecord[]
  readonly compactGroupFrame: Frame
}

function sliceOf(node: RuntimeNode, visibleFrame: Frame): SliceRecord {
  const base = visibleNodeFrame(node)
  const { focalX, focalY } = sliceStyleOf(resolveNodeKind(node))
  // The larger factor makes the member cover its slice without gaps. A member of 480 × 135 in a
  // slice of 96 × 270 is scaled by 2, to 960 × 270.
  const scale = Math.max(visibleFrame.height / base.height, visibleFrame.width / base.width)
  const [width, height] = [base.width * scale, base.height * scale]
  // The overhang is split by the focal point: with 960 in 96 and a focal point of 0.5, the content
  // starts 432 left of the slice.
  const x = visibleFrame.x + (visibleFrame.width - width) * focalX
  const y = visibleFrame.y + (visibleFrame.height - height) * focalY
  return { nodeId: node.id, role: 'slice', visibleFrame, contentFrame: { x, y, width, height } }
}

function middleHeight(members: readonly RuntimeNode[]): number {
  const heights = members.map((node) => visibleNodeFrame(node).height).sort((a, b) => a - b)
  // With an even count this takes the upper of the two middle heights: 100, 200, 300 and 400 give
  // 300. One very tall or flat member thus hardly affects the strip. The list must not be empty,
  // which `layoutStack` has checked.
  return clamp(heights[Math.floor(heights.length / 2)]!, 160, 360)
}

/** Null for a group that cannot be a stack: fewer than two members, or one that is repeated, missing or without room. */
export function layoutStack(scene: NodeLookup, group: RuntimeGroup, showActive: boolean): StackLayout | null {
  const nodes = membersInGroupOrder(scene, group.memberIds)
  const frames = nodes.map(({ frame }) => frame)
  const box = unionFrames(frames)
  if (!box || nodes.length < 2 || nodes.length !== group.memberIds.length) return null
  if (![group.frame, ...frames].every(isUsableFrame)) return null

  const activeId = showActive ? pickActiveMember(scene, group.memberIds, group.activeMemberId) : undefined
  const active = nodes.find(({ id }) => id === activeId)
  // With an active member the whole strip takes its height, without the limits that apply
  // otherwise.
  const height = active ? visibleNodeFrame(active).height : middleHeight(nodes)
  // The strip stays near 480 wide at most while the slices can shrink: 3 members get 96 each, 10
  // get 48. From 18 members on the minimum of 28 holds and the strip grows.
  const sliceWidth = clamp(Math.round(480 / nodes.length), 28, 96)
  let cursor = box.x
  const members = nodes.map((node): SliceRecord => {
    // The strip starts at the top left of the box around the members, and the cursor carries the
    // left edge from one slice to the next.
    const frame = { x: cursor, y: box.y, width: node === active ? visibleNodeFrame(node).width : sliceWidth, height }
    cursor += frame.width
    return node === active
      ? { nodeId: node.id, role: 'active', visibleFrame: frame, contentFrame: frame }
      : sliceOf(node, frame)
  })
  // This needs the cursor after the last slice. Three slices of 96 end 288 from the left edge,
  // which makes the group 288 + 80 = 368 wide.
  const compactGroupFrame = {
    x: box.x - COMPACT_MARGIN,
    y: box.y - COMPACT_MARGIN,
    width: cursor - box.x + 2 * COMPACT_MARGIN,
    height: height + 2 * COMPACT_MARGIN,
  }
  return { members, compactGroupFrame }
}
