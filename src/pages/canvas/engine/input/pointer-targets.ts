import type { SceneSnapshot, SceneStore } from '../../../../shared/canvas/scene/types.ts'
import type { Frame, Point } from '../../../../shared/canvas/types.ts'
import { CANVAS_ATTRIBUTES } from '../constants.ts'
import type { SpatialIndex } from '../frame/spatial-index.ts'
import { closestValue } from '../interaction/pointer.ts'
import type { PointerTarget, PresentedFrames, PresentedSlice } from '../ports.ts'

export interface PointerTargetNeeds {
  readonly sceneStore: Pick<SceneStore, 'getSnapshot'>
  readonly spatialIndex: Pick<SpatialIndex, 'queryPoint'>
  readonly presented: PresentedFrames
  readonly edgeHitTest: (point: Point) => string | null
}

export interface PointerTargets {
  readonly isPresented: (nodeId: string) => boolean
  readonly frameOf: (nodeId: string) => Frame | null
  readonly nodeAt: (point: Point) => string | null
  readonly edgeAt: (point: Point) => string | null
  /** What is drawn on top: a node, else a link, else a group. An element that stands for a node wins. */
  readonly targetAt: (point: Point, element?: EventTarget | null) => PointerTarget
}

export function createPointerTargets({
  sceneStore,
  spatialIndex,
  presented,
  edgeHitTest,
}: PointerTargetNeeds): PointerTargets {
  const scene = sceneStore.getSnapshot
  const isPresented = (nodeId: string) => scene().nodesById.has(nodeId) && presented.isNodePresented(nodeId)
  const nodeAt = (point: Point) =>
    spatialIndex.queryPoint(point).find(({ kind, id }) => kind === 'node' && isPresented(id))?.id ?? null

  function edgeAt(point: Point): string | null {
    const id = edgeHitTest(point)
    return id && scene().edgesById.has(id) ? id : null
  }

  function targetAt(point: Point, element?: EventTarget | null): PointerTarget {
    const named =
      closestValue(element, CANVAS_ATTRIBUTES.nodeId) || closestValue(element, CANVAS_ATTRIBUTES.connectionNodeId)
    const nodeId = isPresented(named) ? named : nodeAt(point)
    if (nodeId) return { kind: 'node', id: nodeId }
    const edgeId = edgeAt(point)
    if (edgeId) return { kind: 'edge', id: edgeId }
    const group = spatialIndex.queryPoint(point).find(({ kind }) => kind === 'group')
    return group ? { kind: 'group', id: group.id } : { kind: 'blank' }
  }

  const frameOf = (nodeId: string) =>
    presented.getPresentedFrame(nodeId) ?? scene().nodesById.get(nodeId)?.frame ?? null
  return Object.freeze({ isPresented, frameOf, nodeAt, edgeAt, targetAt })
}

export interface CollapsedMemberState {
  readonly groupId: string
  readonly nodeId: string
  readonly phase: 'collapsed' | 'transition'
}

/** The collapsed group that a node is shown in, if any. */
export function findCollapsedMemberState(
  { nodesById, groupsById }: SceneSnapshot,
  nodeId: string,
  slice: PresentedSlice | null,
): CollapsedMemberState | null {
  if (!nodesById.has(nodeId)) return null
  if (slice?.nodeId === nodeId) {
    return {
      groupId: slice.groupId,
      nodeId,
      phase: slice.transitioning || !slice.targetCollapsed ? 'transition' : 'collapsed',
    }
  }
  const group = [...groupsById.values()].find(({ collapsed, memberIds }) => collapsed && memberIds.includes(nodeId))
  return group ? { groupId: group.id, nodeId, phase: 'collapsed' } : null
}
