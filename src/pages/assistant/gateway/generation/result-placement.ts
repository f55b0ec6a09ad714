/*
 * Works out whether a generation node must move because its result changes its size. The result
 * fields are tried out in a scene built from a copy of the draft, and the old and new frames
 * together are tested against inputs and neighbours. Only when that space is crowded does the
 * layout run, with everything else fixed, and yield a new point. Nothing is written here: the
 * caller commits the point along with the result.
 */
import { cleanWorkflowPlacement } from '#shared/assistant/generation/workflow-placement.ts'
import { framesIntersect, rightOf, unionFrames } from '#shared/canvas/layout/frames.ts'
import { visibleNodeFrame } from '#shared/canvas/layout/node-frames.ts'
import { layoutScene } from '#shared/canvas/layout/scene-layout.ts'
import { columnGap, rowGap } from '#shared/canvas/layout/spacing.ts'
import { sceneFromDraft } from '#shared/canvas/scene/adapter/from-draft.ts'
import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import type { CanvasDraft, Frame, GenerationDraftNode, Point } from '#shared/canvas/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'

export interface ResultPlacementRequest {
  readonly draft: CanvasDraft
  readonly node: GenerationDraftNode
  /** What the result writes into the node. */
  readonly fields: UnknownRecord
  /** Where the assistant put the node. */
  readonly origin: unknown
}

/**
 * An edge can start at a node or at a group. A group counts as one frame stretched over its
 * members, and a source that is not in the scene adds nothing.
 */
function inputFrames(scene: SceneSnapshot, nodeId: string): Frame[] {
  const frameOf = (id: string) => {
    const node = scene.nodesById.get(id)
    return node ? [visibleNodeFrame(node)] : []
  }
  return [...scene.edgesById.values()]
    .filter(({ toNodeId }) => toNodeId === nodeId)
    .flatMap(({ fromNodeId }) => {
      const group = scene.groupsById.get(fromNodeId)
      return group ? (unionFrames([group.frame, ...group.memberIds.flatMap(frameOf)]) ?? []) : frameOf(fromNodeId)
    })
}

/**
 * The new position of a node that its result has made larger, so that its inputs stay to its left and it covers nothing.
 * Undefined when it may stay, or when the user has moved or used it since.
 */
export function placeGenerationResultNode({ draft, fields, node, origin }: ResultPlacementRequest): Point | undefined {
  if (origin === undefined) return undefined
  const { x, y } = cleanWorkflowPlacement(origin)
  const { data, id, position } = node
  // The position must match exactly: a node put at x 100 and now at 101 counts as moved by the
  // user and is left alone.
  const isUntouched =
    position.x === x &&
    position.y === y &&
    !data.locked &&
    !data.generatedAsset &&
    !data.generatedAssets?.length &&
    !draft.groups.some(({ nodeIds }) => nodeIds.includes(id))
  if (!isUntouched) return undefined

  const grown = { ...node, data: { ...data, ...fields } } as GenerationDraftNode
  const scene = sceneFromDraft({ ...draft, nodes: draft.nodes.map((each) => (each.id === id ? grown : each)) })
  const [before, after] = [sceneFromDraft(draft), scene].map((each) => visibleNodeFrame(each.nodesById.get(id)!))
  // Covers both sizes. A frame of 200 by 200 that becomes 320 by 180 at the same corner is tested
  // as 320 by 200.
  const frame = unionFrames([before!, after!])!
  // Adds a row gap above and below. With a gap of 40, a frame at y 100 and 200 high is tested from
  // y 60 with a height of 280.
  const roomy = { ...frame, y: frame.y - rowGap, height: frame.height + 2 * rowGap }
  const others = [
    ...[...scene.nodesById.values()].filter((each) => each.id !== id).map((each) => visibleNodeFrame(each)),
    ...[...scene.groupsById.values()].map((group) => group.frame),
  ]
  // Each input must end at least a column gap before the node. With a gap of 80, an input ending
  // at 300 crowds a node at 370, because 380 is greater.
  const isCrowded =
    inputFrames(scene, id).some((input) => rightOf(input) + columnGap > frame.x) ||
    others.some((other) => framesIntersect(roomy, other))
  if (!isCrowded) return undefined

  const layout = layoutScene(scene, {
    mode: 'insert',
    anchor: { x: frame.x, y: frame.y },
    occupiedNodeFrames: new Map([[id, frame]]),
    fixedNodeIds: [...scene.nodesById.keys()].filter((each) => each !== id),
    fixedGroupIds: scene.groupsById.keys(),
  })
  // The caller moves this node alone, so a layout that relies on shifting anything else cannot be
  // used.
  if (layout.changedIds.some((each) => each !== id)) throw codedError('GENERATION_LAYOUT_FIXED_OBJECT_CHANGED')
  const placed = layout.nodeFrames.get(id)!
  return placed.x === x && placed.y === y ? undefined : { x: placed.x, y: placed.y }
}
