/*
 * Knows where each link runs and finds links by area. `sync` follows the scene from one snapshot
 * to the next: after the first full build it reroutes just the edited links and those that touch a
 * changed node or group. The route map, the box tree and the index by endpoint are changed
 * together, and the last snapshot is kept to compare the next one with. `prepare` can do the full
 * build ahead of time, and the first `sync` takes it over if nodes, links and groups are still the
 * same.
 */
import type { RuntimeEdge, SceneSnapshot } from '#shared/canvas/scene/types.ts'
import type { Point } from '#shared/canvas/types.ts'
import type { Slices } from '#shared/kit/slices.ts'
import { createBoxTree } from '../frame/box-tree.ts'
import type { SpatialBounds } from '../frame/boxes.ts'
import { boundsOfV3Edge, buildV3EdgeGeometry, type EdgeGeometry } from './edge-geometry.ts'
import { lineEndsOf, type AnchorOverrides } from './scene-edge-geometry.ts'

/** Most links are never in view while their nodes move, so the curve is built when it is first read. */
export class EdgeRoute implements SpatialBounds {
  readonly minX: number
  readonly minY: number
  readonly maxX: number
  readonly maxY: number
  readonly edge: RuntimeEdge
  readonly start: Point
  readonly end: Point
  /**
   * Revision and zoom are those of the snapshot that made the route. A later zoom alone doesn't
   * replace the route or its curve.
   */
  readonly #geometryRevision: number
  readonly #zoom: number
  #geometry: EdgeGeometry | undefined

  constructor(
    edge: RuntimeEdge,
    { start, end }: { readonly start: Point; readonly end: Point },
    { geometryRevision, viewport }: SceneSnapshot,
  ) {
    // The box comes from the two ends alone, so routes can enter the tree without a curve being
    // built.
    const { minX, minY, maxX, maxY } = boundsOfV3Edge(start, end)
    this.minX = minX
    this.minY = minY
    this.maxX = maxX
    this.maxY = maxY
    this.edge = edge
    this.start = start
    this.end = end
    this.#geometryRevision = geometryRevision
    this.#zoom = viewport.zoom
  }

  get geometry(): EdgeGeometry {
    const { edge, start, end } = this
    return (this.#geometry ??= buildV3EdgeGeometry({
      identity: edge.id,
      geometryRevision: this.#geometryRevision,
      start,
      end,
      zoom: this.#zoom,
    }))
  }
}

/** The curves of all links in an R-tree, kept up link by link. */
export interface EdgeRoutes {
  /** Follows a snapshot and the presented frames of the given ids; answers the links that changed, or null for all. */
  readonly sync: (snapshot: SceneSnapshot, changedIds: readonly string[], fullScene: boolean) => string[] | null
  /** Routes all links ahead of the first `sync`, slice by slice. */
  readonly prepare: (snapshot: SceneSnapshot, slices: Slices) => Promise<void>
  readonly get: (edgeId: string) => EdgeRoute | undefined
  readonly search: (bounds: SpatialBounds) => EdgeRoute[]
  readonly clear: () => void
}

/**
 * From the id of a node or group to the ids of the links ending there. `detach` removes sets that
 * run empty, so having a key means having a link.
 */
type EdgesByEndpoint = Map<string, Set<string>>

/** The links that end at one of the ids. A group stands for its members, and a member moves its group. */
export function collectTouchingEdges(
  { groupsById }: SceneSnapshot,
  edgesByEndpoint: EdgesByEndpoint,
  ids: readonly string[],
): Set<string> {
  const listed = new Set(ids)
  // For a group g with members a and b, the id g also brings in the links at a and b.
  const endpoints = new Set(ids.flatMap((id) => [id, ...(groupsById.get(id)?.memberIds ?? [])]))
  if (listed.size > 0) {
    for (const { id, memberIds } of groupsById.values()) {
      // The other direction: if a is listed and a link ends at g itself, that link is taken too.
      // Groups without links are passed over cheaply.
      if (edgesByEndpoint.has(id) && memberIds.some((memberId) => listed.has(memberId))) endpoints.add(id)
    }
  }
  return new Set([...endpoints].flatMap((id) => [...(edgesByEndpoint.get(id) ?? [])]))
}

const samePoint = (a: Point, b: Point) => a.x === b.x && a.y === b.y

/**
 * Two missing routes count as equal, so a link that had no ends and still has none isn't reported.
 * A new edge object counts as a change even in the same place, because the route hands out its
 * edge.
 */
function sameRoute(a: EdgeRoute | undefined, b: EdgeRoute | undefined): boolean {
  if (!a || !b) return a === b
  return a.edge === b.edge && samePoint(a.start, b.start) && samePoint(a.end, b.end)
}

export function createEdgeRoutes(...overrides: AnchorOverrides): EdgeRoutes {
  const tree = createBoxTree<EdgeRoute>()
  const routes = new Map<string, EdgeRoute>()
  const edgesByEndpoint: EdgesByEndpoint = new Map()
  // The snapshot of the latest `sync`; null makes the next one a full build.
  let last: SceneSnapshot | null = null
  let prepared: SceneSnapshot | null = null

  // A link from a node to itself is held once, as the ids form a set.
  function attach({ id, fromNodeId, toNodeId }: RuntimeEdge): void {
    for (const endpointId of [fromNodeId, toNodeId]) {
      edgesByEndpoint.set(endpointId, (edgesByEndpoint.get(endpointId) ?? new Set<string>()).add(id))
    }
  }

  // For a link from a node to itself the second round may find the set already gone, which the
  // optional call allows for.
  function detach({ id, fromNodeId, toNodeId }: RuntimeEdge): void {
    for (const endpointId of [fromNodeId, toNodeId]) {
      const edgeIds = edgesByEndpoint.get(endpointId)
      if (edgeIds?.delete(id) && edgeIds.size === 0) edgesByEndpoint.delete(endpointId)
    }
  }

  function routeOf(snapshot: SceneSnapshot, edge: RuntimeEdge | undefined): EdgeRoute | undefined {
    const ends = edge && lineEndsOf(snapshot, edge, ...overrides)
    return ends ? new EdgeRoute(edge, ends, snapshot) : undefined
  }

  function clear(): void {
    tree.load([])
    routes.clear()
    edgesByEndpoint.clear()
    last = null
  }

  // The link is indexed even when it has no route, so that a later change at its endpoint can
  // still find it. The tree is left to the caller, who loads all routes in one go.
  function add(snapshot: SceneSnapshot, edge: RuntimeEdge): void {
    attach(edge)
    const route = routeOf(snapshot, edge)
    if (route) routes.set(edge.id, route)
  }

  function rebuild(snapshot: SceneSnapshot): void {
    clear()
    for (const edge of snapshot.edgesById.values()) add(snapshot, edge)
    tree.load(routes.values())
  }

  async function prepare(snapshot: SceneSnapshot, slices: Slices): Promise<void> {
    // What lies in a collapsed group is shown elsewhere, which only a frame decides.
    if (last || [...snapshot.groupsById.values()].some(({ collapsed }) => collapsed)) return
    clear()
    for (const edge of snapshot.edgesById.values()) {
      add(snapshot, edge)
      // Hands over between links whenever the slice is used up, so a large scene doesn't hold the
      // thread in one piece.
      if (slices.isOver()) await slices.next()
    }
    tree.load(routes.values())
    prepared = snapshot
  }

  /** Whether the links lie as they were prepared. */
  function isPrepared({ edgesById, nodesById, groupsById }: SceneSnapshot): boolean {
    // Compares the maps by identity. A snapshot that differs only in its viewport still matches,
    // while one with a replaced node, link or group map doesn't.
    const lies = prepared?.edgesById === edgesById && prepared.nodesById === nodesById
    return lies && prepared?.groupsById === groupsById
  }

  function reroute(snapshot: SceneSnapshot, edgeId: string): boolean {
    const before = routes.get(edgeId)
    const after = routeOf(snapshot, snapshot.edgesById.get(edgeId))
    if (sameRoute(before, after)) return false
    // The tree must be given the old route object itself, so this comes before the map lets go of
    // it.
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
      // The index is brought up to date before it is searched below. A link moved to another node
      // is taken from its old endpoints and entered at the new ones; a removed link is only taken
      // out.
      if (before) detach(before)
      if (after) attach(after)
    }
    // An id can occur in both lists. Its second turn finds the route already in place and answers
    // false, so each changed link is reported once. Moved nodes aren't looked for here and must be
    // named in `changedIds`.
    return [...editedIds, ...collectTouchingEdges(snapshot, edgesByEndpoint, changedIds)].filter((id) =>
      reroute(snapshot, id),
    )
  }

  function sync(snapshot: SceneSnapshot, changedIds: readonly string[], fullScene: boolean): string[] | null {
    const changed = last && !fullScene ? follow(last, snapshot, changedIds) : null
    // An empty list means that nothing changed and is not the same as null. A prepared build
    // serves the first `sync` only: `prepared` is dropped right after, so a later full scene is
    // always rebuilt.
    if (changed === null && !isPrepared(snapshot)) rebuild(snapshot)
    prepared = null
    last = snapshot
    return changed
  }

  return Object.freeze<EdgeRoutes>({
    sync,
    prepare,
    get: (edgeId) => routes.get(edgeId),
    search: (bounds) => tree.search(bounds),
    clear,
  })
}
