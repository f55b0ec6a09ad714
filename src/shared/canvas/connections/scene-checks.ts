import { TABLE_ROW_OUTPUT_PREFIX, V2_INPUT_HANDLE_ID } from '../constants.ts'
import { isTableNode, isTextNode, nodeKindOfType, productionNodeKind, type KindedNode } from '../nodes/node-types.ts'
import type { RuntimeEdge, SceneSnapshot } from '../scene/types.ts'
import type { MediaKind } from '../types.ts'
import { tableRowIds } from './table-ports.ts'
import { ALLOWED, rejected, type ConnectionVerdict } from './verdict.ts'

// The link rules that need no model: those of text and table nodes, and the gate before every connect.

/** The kinds that take links; material and document nodes only give them. */
export type ConnectionNodeKind = MediaKind | 'text' | 'table'

export function connectionNodeKind(node: KindedNode | null | undefined): ConnectionNodeKind | undefined {
  const kind = nodeKindOfType(node?.definitionId)
  return kind === 'material' || kind === 'document' ? undefined : kind
}

const feedsStructureIntoAudio = (sourceKind: string | undefined, targetKind: string | undefined) =>
  targetKind === 'audio' && (sourceKind === 'text' || sourceKind === 'table')

const hasLink = (snapshot: SceneSnapshot, matches: (edge: RuntimeEdge) => boolean) =>
  [...snapshot.edgesById.values()].some(matches)

/** The common gate, passed before the rule of the link's family. The source may be a group. */
export function checkConnectionPair(snapshot: SceneSnapshot, sourceId: string, targetId: string): ConnectionVerdict {
  const [source, target] = [snapshot.nodesById.get(sourceId), snapshot.nodesById.get(targetId)]
  if (!source && !snapshot.groupsById.has(sourceId)) return rejected('missing-source')
  if (!target) return rejected('missing-target')
  if (sourceId === targetId) return rejected('self')
  if (!connectionNodeKind(target)) return rejected('unsupported-target')
  return feedsStructureIntoAudio(connectionNodeKind(source), connectionNodeKind(target))
    ? rejected('unsupported-structure-input')
    : ALLOWED
}

/** Nothing when neither end is a table. */
export function checkTableRowConnection(
  snapshot: SceneSnapshot,
  sourceId: string,
  targetId: string,
  sourcePortId: string,
  targetPortId: string,
): ConnectionVerdict | null {
  const [source, target] = [snapshot.nodesById.get(sourceId), snapshot.nodesById.get(targetId)]
  if (!isTableNode(source) && !isTableNode(target)) return null
  if (!source) return rejected('missing-source')
  if (!target) return rejected('missing-target')
  if (sourceId === targetId) return rejected('self')
  if (isTableNode(target) && targetPortId !== V2_INPUT_HANDLE_ID) return rejected('unsupported-port')
  if (isTableNode(source)) {
    if (source.content.rowOutputHandlesEnabled !== true) return rejected('ports-disabled')
    if (!tableRowIds(source).some((rowId) => rowId && TABLE_ROW_OUTPUT_PREFIX + rowId === sourcePortId))
      return rejected('missing-row')
  }
  const isSame = (edge: RuntimeEdge) =>
    edge.fromNodeId === sourceId &&
    edge.fromPortId === sourcePortId &&
    edge.toNodeId === targetId &&
    edge.toPortId === targetPortId
  return hasLink(snapshot, isSame) ? rejected('duplicate') : ALLOWED
}

/** Nothing when neither end is a text node. */
export function checkDirectNodeConnection(
  snapshot: SceneSnapshot,
  sourceId: string,
  targetId: string,
): ConnectionVerdict | null {
  const [source, target] = [snapshot.nodesById.get(sourceId), snapshot.nodesById.get(targetId)]
  if (!isTextNode(source) && !isTextNode(target)) return null
  if (sourceId === targetId) return rejected('self')
  if (!source) return rejected('missing-source')
  if (!target) return rejected('missing-target')
  if (!connectionNodeKind(target) || productionNodeKind(target) === 'audio') return rejected('unsupported-target')
  return hasLink(snapshot, (edge) => edge.fromNodeId === sourceId && edge.toNodeId === targetId)
    ? rejected('duplicate')
    : ALLOWED
}

/** For a link between an existing node, in the given role, and a node that is being created. */
export function checkStructureInput(
  snapshot: SceneSnapshot,
  nodeId: string,
  role: 'source' | 'target',
  createdKind: string,
): ConnectionVerdict {
  const kind = connectionNodeKind(snapshot.nodesById.get(nodeId))
  const refused =
    role === 'source' ? feedsStructureIntoAudio(kind, createdKind) : feedsStructureIntoAudio(createdKind, kind)
  return refused ? rejected('unsupported-structure-input') : ALLOWED
}
