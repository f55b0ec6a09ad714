/*
 * Flattens one canvas capture for a query and lists the objects and ports that the query may refer
 * to. Both exports read the same runtime scene and throw CANVAS_QUERY_CAPTURE_INVALID once a list
 * passes the shared limit, so a scene that is too large is refused and not shortened.
 */
import type { PrivateReference, QueryObjectKind } from '#shared/assistant/formats/main-canvas.ts'
import { MAX_CAPTURE_REFERENCES, readPrivateId } from '#shared/assistant/formats/query-capture.ts'
import { refuse } from '#shared/kit/records.ts'
import type { AssistantCanvasCapture } from '../types.ts'

// What a query capture hands to the main process: the scene as plain lists, and every id that it may name.

const fail = refuse('CANVAS_QUERY_CAPTURE_INVALID')

/**
 * Exactly MAX_CAPTURE_REFERENCES items still pass. The bound counts one collection at a time, not
 * their sum.
 */
function listed<Item>(items: Iterable<Item>): Item[] {
  const list = [...items]
  return list.length > MAX_CAPTURE_REFERENCES ? fail() : list
}

export function projectSceneForQuery(capture: AssistantCanvasCapture) {
  const { geometry, projection, runtime, scope, source, workflowScopeKey } = capture
  const { selection } = runtime
  // The freeze is shallow: the lists are new arrays, while scope, projection and geometry are the
  // capture's own objects.
  return Object.freeze({
    runtimeKey: source?.runtimeKey,
    workflowScopeKey,
    scope,
    projection,
    geometry,
    snapshot: {
      ...runtime,
      nodesById: listed(runtime.nodesById),
      edgesById: listed(runtime.edgesById),
      groupsById: listed(runtime.groupsById),
      selection: {
        ...selection,
        nodeIds: listed(selection.nodeIds),
        edgeIds: listed(selection.edgeIds),
        groupIds: listed(selection.groupIds),
      },
    },
  })
}

export function listQueryReferences({ runtime }: AssistantCanvasCapture): readonly PrivateReference[] {
  const references = new Map<string, PrivateReference>()
  const objectIds = new Set<string>()
  function add(kind: QueryObjectKind, privateId: string): void {
    // With the kind in the key, a repeat such as a port shared by two edges is skipped, but a node
    // and a group of one id get through to the clash check.
    const key = `${kind}:${privateId}`
    if (references.has(key)) return
    // One id must not name two things.
    if (kind !== 'port' && objectIds.has(privateId)) fail()
    if (references.size >= MAX_CAPTURE_REFERENCES) fail()
    objectIds.add(privateId)
    references.set(key, Object.freeze({ kind, privateId: readPrivateId(privateId, kind, fail) }))
  }
  const edges = [...runtime.edgesById.values()]
  for (const id of runtime.nodesById.keys()) add('node', id)
  for (const id of runtime.groupsById.keys()) add('group', id)
  for (const { id } of edges) add('edge', id)
  for (const { fromNodeId, fromPortId, toNodeId, toPortId } of edges) {
    // The NUL keeps the two ids apart: node "a" with port "bc" and node "ab" with port "c" give
    // different keys.
    add('port', `${fromNodeId}\0${fromPortId}`)
    add('port', `${toNodeId}\0${toPortId}`)
  }
  return Object.freeze([...references.values()])
}
