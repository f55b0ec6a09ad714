/*
 * Answers what lies under a pointer by asking in a fixed order: the node named by the DOM element,
 * the first presented node from the spatial index, a link from the injected hit test, then the
 * groups at that point, and blank when none answers. Node and link ids are checked against the
 * scene's current snapshot on every call, so a stale id from the index, the DOM or the hit test is
 * dropped. A separate lookup tells whether a node is shown inside a collapsed group.
 */
import { isUsableFrame } from '#shared/canvas/layout/frames.ts'
import type { SceneSnapshot, SceneStore } from '#shared/canvas/scene/types.ts'
import { boundsOfFrame } from '#shared/canvas/scene/viewport.ts'
import type { Frame, Point } from '#shared/canvas/types.ts'
import { compareTexts } from '#shared/kit/values.ts'
import type { MeasuringHooks } from '#shared/measuring/hooks.ts'
import { CANVAS_ATTRIBUTES } from '../constants.ts'
import { containsPoint, frameOfBounds } from '../frame/boxes.ts'
import type { SpatialIndex } from '../frame/spatial-index.ts'
import { closestValue } from '../interaction/pointer.ts'
import type { PointerTarget, PresentedFrames, PresentedSlice } from '../ports.ts'

export interface PointerTargetNeeds {
  readonly sceneStore: Pick<SceneStore, 'getSnapshot'>
  readonly spatialIndex: Pick<SpatialIndex, 'queryPoint'>
  readonly presented: PresentedFrames
  readonly edgeHitTest: (point: Point) => string | null
  readonly performanceInstrumentation?: Pick<MeasuringHooks, 'onHitTest'>
}

export interface PointerTargets {
  readonly isPresented: (nodeId: string) => boolean
  readonly frameOf: (nodeId: string) => Frame | null
  readonly nodeAt: (point: Point) => string | null
  readonly edgeAt: (point: Point) => string | null
  /** What is drawn on top: a node, else a link, else a group. An element that stands for a node wins. */
  readonly targetAt: (point: Point, element?: EventTarget | null) => PointerTarget
}

/** The entries whose frame holds the point, best first; of two groups on one level the inner one. */
function orderContextTargetsAtPoint<
  Entry extends { readonly kind: string; readonly id: string; readonly zIndex: number },
>(request: {
  readonly entries: readonly Entry[]
  readonly resolveFrame: (entry: Entry) => Frame | null | undefined
  readonly point: Point
}): Entry[] {
  // An entry without a usable frame drops out here; the area is kept because the sort needs it to
  // tell inner from outer groups.
  const hits = request.entries.flatMap((entry) => {
    const frame = request.resolveFrame(entry)
    return isUsableFrame(frame) && containsPoint(boundsOfFrame(frame), request.point)
      ? { entry, area: frame.width * frame.height }
      : []
  })
  // Higher zIndex comes first, area counts only between two groups, and the id settles the rest so
  // that equal hits keep one order. At equal zIndex a 200 by 100 group (20000) comes before a 500
  // by 400 one (200000).
  return hits
    .sort(
      (a, b) =>
        b.entry.zIndex - a.entry.zIndex ||
        (a.entry.kind === 'group' && b.entry.kind === 'group' ? a.area - b.area : 0) ||
        compareTexts(a.entry.id, b.entry.id),
    )
    .map(({ entry }) => entry)
}

export function createPointerTargets({
  sceneStore,
  spatialIndex,
  presented,
  edgeHitTest,
  performanceInstrumentation: measure,
}: PointerTargetNeeds): PointerTargets {
  // Called without its store from here on, so getSnapshot must not depend on `this`.
  const scene = sceneStore.getSnapshot
  const isPresented = (nodeId: string) => scene().nodesById.has(nodeId) && presented.isNodePresented(nodeId)
  const nodeAt = (point: Point) =>
    spatialIndex.queryPoint(point).find(({ kind, id }) => kind === 'node' && isPresented(id))?.id ?? null

  function edgeAt(point: Point): string | null {
    measure?.onHitTest?.('link')
    const id = edgeHitTest(point)
    return id && scene().edgesById.has(id) ? id : null
  }

  function targetAt(point: Point, element?: EventTarget | null): PointerTarget {
    measure?.onHitTest?.('target')
    const named =
      closestValue(element, CANVAS_ATTRIBUTES.nodeId) || closestValue(element, CANVAS_ATTRIBUTES.connectionNodeId)
    // The element wins even where geometry would find another node, but only while its own node is
    // presented; otherwise the point decides.
    const nodeId = isPresented(named) ? named : nodeAt(point)
    if (nodeId) return { kind: 'node', id: nodeId }
    const edgeId = edgeAt(point)
    if (edgeId) return { kind: 'edge', id: edgeId }
    // The index order is not relied on for groups: they are sorted again so that the inner one
    // comes first.
    const groups = spatialIndex.queryPoint(point).filter(({ kind }) => kind === 'group')
    const [group] = orderContextTargetsAtPoint({ entries: groups, resolveFrame: frameOfBounds, point })
    return group ? { kind: 'group', id: group.id } : { kind: 'blank' }
  }

  // The presented frame goes before the stored one; null means that neither is known.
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
  // The slice outranks the groups' own flags. One that heads for the open state is in "transition"
  // even when `transitioning` is false; "collapsed" needs it at rest with a collapsed target.
  if (slice?.nodeId === nodeId) {
    return {
      groupId: slice.groupId,
      nodeId,
      phase: slice.transitioning || !slice.targetCollapsed ? 'transition' : 'collapsed',
    }
  }
  // If several collapsed groups list the node, the first in map order is taken.
  const group = [...groupsById.values()].find(({ collapsed, memberIds }) => collapsed && memberIds.includes(nodeId))
  return group ? { groupId: group.id, nodeId, phase: 'collapsed' } : null
}
