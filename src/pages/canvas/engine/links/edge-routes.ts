import type { RuntimeEdge, SceneSnapshot } from '#shared/canvas/scene/types.ts'
import type { Point } from '#shared/canvas/types.ts'
import { createBoxTree } from '../frame/box-tree.ts'
import type { SpatialBounds } from '../frame/boxes.ts'
import { EdgeGeometry } from './edge-geometry.ts'
import { buildSceneEdgeGeometry, type AnchorOverrides } from './scene-edge-geometry.ts'

export interface EdgeRoute extends SpatialBounds {
  readonly edge: RuntimeEdge
  readonly geometry: EdgeGeometry
}

/** The curves of all links in an R-tree, kept up link by link. */
export interface EdgeRoutes {
  /** Follows a snapshot and the presented frames of the given ids; answers the links that changed, or null for all. */
  readonly sync: (snapshot: SceneSnapshot, changedIds: readonly string[], fullScene: boolean) => string[] | null
  readonly get: (edgeId: string) => EdgeRoute | undefined
  readonly search: (bounds: SpatialBounds) => EdgeRoute[]
  readonly clear: () => void
}

type EdgesByEndpoint = Map<string, Set<string>>

/** The links that end at one of the ids. A group stands for its members, and a member moves its group. */
export function collectTouchingEdges(
  { groupsById }: SceneSnapshot,
  edgesByEndpoint: EdgesByEndpoint,
  ids: readonly string[],
): Set<string> {
  const listed = new Set(ids)
  const endpoints = new Set(ids.flatMap((id) => [id, ...(groupsById.get(id)?.memberIds ?? [])]))
  if (listed.size > 0) {
    for (const { id, memberIds } of groupsById.values()) {
      if (edgesByEndpoint.has(id) && memberIds.some((memberId) => listed.has(memberId))) endpoints.add(id)
    }
  }
  return new Set([...endpoints].flatMap((id) => [...(edgesByEndpoint.get(id) ?? [])]))
}

const samePoint = (a: Point, b: Point) => a.x === b.x && a.y === b.y

function sameRoute(a: EdgeRoute | undefined, b: EdgeRoute | undefined): boolean {
  if (!a || !b) return a === b
  const [first, second] = [a.geometry.bezier, b.geometry.bezier]
  return a.edge === b.edge && samePoint(first.start, second.start) && samePoint(first.end, second.end)
}

export function createEdgeRoutes(...overrides: AnchorOverrides): EdgeRoutes {
  const tree = createBoxTree<EdgeRoute>()
  const routes = new Map<string, EdgeRoute>()
  const edgesByEndpoint: EdgesByEndpoint = new Map()
  let last: SceneSnapshot | null = null

  function attach({ id, fromNodeId, toNodeId }: RuntimeEdge): void {
    for (const endpointId of [fromNodeId, toNodeId]) {
      edgesByEndpoint.set(endpointId, (edgesByEndpoint.get(endpointId) ?? new Set<string>()).add(id))
    }
  }

  function detach({ id, fromNodeId, toNodeId }: RuntimeEdge): void {
    for (const endpointId of [fromNodeId, toNodeId]) {
      const edgeIds = edgesByEndpoint.get(endpointId)
      if (edgeIds?.delete(id) && edgeIds.size === 0) edgesByEndpoint.delete(endpointId)
    }
  }

  function routeOf(snapshot: SceneSnapshot, edge: RuntimeEdge | undefined): EdgeRoute | undefined {
    const geometry = edge && buildSceneEdgeGeometry(snapshot, edge, undefined, ...overrides)
    if (!geometry) return undefined
    const { minX, minY, maxX, maxY } = geometry.bounds
    return { minX, minY, maxX, maxY, edge, geometry }
  }

  function clear(): void {
    tree.load([])
    routes.clear()
    edgesByEndpoint.clear()
    last = null
  }

  function rebuild(snapshot: SceneSnapshot): void {
    clear()
    for (const edge of snapshot.edgesById.values()) {
      attach(edge)
      const route = routeOf(snapshot, edge)
      if (route) routes.set(edge.id, route)
    }
    tree.load(routes.values())
  }

  function reroute(snapshot: SceneSnapshot, edgeId: string): boolean {
    const before = routes.get(edgeId)
    const after = routeOf(snapshot, snapshot.edgesById.get(edgeId))
    if (sameRoute(before, after)) return false
    if (before) tree.remove(before)
    routes.delete(edgeId)
    if (after) {
      tree.insert(after)
      routes.set(edgeId, after)
    }
    return true
  }

  function follow(previous: SceneSnapshot, snapshot: SceneSnapshot, changedIds: readonly string[]): string[] {
    const editedIds = snapshot.edgesById.changedKeys(previous.edgesById)
    for (const id of editedIds) {
      const [before, after] = [previous.edgesById.get(id), snapshot.edgesById.get(id)]
      if (before) detach(before)
      if (after) attach(after)
    }
    return [...editedIds, ...collectTouchingEdges(snapshot, edgesByEndpoint, changedIds)].filter((id) =>
      reroute(snapshot, id),
    )
  }

  function sync(snapshot: SceneSnapshot, changedIds: readonly string[], fullScene: boolean): string[] | null {
    const changed = last && !fullScene ? follow(last, snapshot, changedIds) : null
    if (changed === null) rebuild(snapshot)
    last = snapshot
    return changed
  }

  return Object.freeze<EdgeRoutes>({
    sync,
    get: (edgeId) => routes.get(edgeId),
    search: (bounds) => tree.search(bounds),
    clear,
  })
}
