/*
 * Sorts chosen nodes by the frames they are presented with, not their stored ones, and refuses the
 * whole list rather than leave an id out.
 */
import { compareCodeUnits } from '../../values.ts'
import { readFrame } from '../draft/fields.ts'
import { presentedFrame } from '../nodes/size-policies.ts'
import type { RuntimeNode, SceneSnapshot } from '../scene/types.ts'
import type { Frame } from '../types.ts'

export interface VisibleNode {
  readonly node: RuntimeNode
  readonly visibleFrame: Frame
}

/** Top to bottom, then left to right. Null unless the ids are distinct nodes with usable frames. */
export function orderNodesByVisibleFrame(
  snapshot: Pick<SceneSnapshot, 'nodesById'>,
  nodeIds: readonly string[],
): readonly VisibleNode[] | null {
  const entries = [...new Set(nodeIds)].flatMap((id): VisibleNode[] => {
    const node = snapshot.nodesById.get(id)
    const frame = readFrame(node?.frame)
    if (!node || !frame) return []
    return [Object.freeze({ node, visibleFrame: presentedFrame(node.definitionId, node.frame, node.content) })]
  })
  // Duplicate, unknown and frameless ids all leave fewer entries than ids: ['a', 'a'] gives one
  // entry for two.
  if (entries.length === 0 || entries.length !== nodeIds.length) return null
  // The id settles equal positions, so the result does not depend on the order of nodeIds.
  const inReadingOrder = (a: VisibleNode, b: VisibleNode) =>
    a.visibleFrame.y - b.visibleFrame.y || a.visibleFrame.x - b.visibleFrame.x || compareCodeUnits(a.node.id, b.node.id)
  return Object.freeze(entries.sort(inReadingOrder))
}
