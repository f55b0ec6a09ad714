import { unique } from '#shared/kit/values.ts'
import { groupFrameAround, presentedFrame } from '../nodes/size-policies.ts'
import type { RuntimeNode } from '../scene/types.ts'
import type { Frame } from '../types.ts'
import { isUsableFrame, isValidFrame, unionFrames } from './frames.ts'

export interface NodeLookup {
  readonly nodesById: { readonly get: (id: string) => RuntimeNode | undefined }
}

/** The frame as drawn, which can differ in size from the stored one. */
export function visibleNodeFrame(node: RuntimeNode, frame: Frame = node.frame): Frame {
  return presentedFrame(node.definitionId, frame, node.content)
}

export function isPlaceableNode(node: RuntimeNode | undefined): node is RuntimeNode {
  return !!node && node.status !== 'invalid' && isValidFrame(node.frame) && isUsableFrame(visibleNodeFrame(node))
}

/** The frame of a group around these nodes; nothing for fewer than two, or when a frame is not valid. */
export function measureMemberBounds(
  scene: NodeLookup,
  ids: Iterable<string>,
  frameOverrides?: ReadonlyMap<string, Frame>,
): Frame | null {
  const frames: Frame[] = []
  for (const id of unique(ids)) {
    const node = scene.nodesById.get(id)
    if (!node) continue
    const frame = frameOverrides?.get(id) ?? node.frame
    if (!isValidFrame(frame)) return null
    frames.push(visibleNodeFrame(node, frame))
  }
  const bounds = frames.length >= 2 && groupFrameAround(unionFrames(frames)!)
  return isValidFrame(bounds) ? Object.freeze(bounds) : null
}

/** The upserts that give these nodes their new frames; ids that name no node are passed over. */
export function withNodeFrames(scene: NodeLookup, ids: Iterable<string>, frames: ReadonlyMap<string, Frame>) {
  const upserts = new Map<string, RuntimeNode>()
  for (const id of ids) {
    const [node, frame] = [scene.nodesById.get(id), frames.get(id)]
    if (node && frame) upserts.set(id, { ...node, frame })
  }
  return upserts
}
