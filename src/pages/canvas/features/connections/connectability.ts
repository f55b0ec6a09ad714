// Whether a node that does not exist yet could be linked to a port of one that does.

import type { SceneSource } from '#shared/canvas/connections/removal-delta.ts'
import { checkStructureInput, connectionNodeKind } from '#shared/canvas/connections/scene-checks.ts'
import { getTablePorts } from '#shared/canvas/connections/table-ports.ts'
import { ALLOWED, rejected, type ConnectionVerdict } from '#shared/canvas/connections/verdict.ts'
import { V2_INPUT_HANDLE_ID, V2_OUTPUT_HANDLE_ID } from '#shared/canvas/constants.ts'
import type { GraphEdits } from '#shared/canvas/scene/session/graph-edits.ts'
import type { SceneCommand, SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { CREATABLE_KINDS, createManualNodeTemplate, type CreatableKind } from '../commands/manual-node-record.ts'
import type { PendingConnection } from '../../core/pointer-menu-store.ts'
import {
  connectReference,
  edgeBetween,
  judgeLink,
  judgePlainLink,
  type LinkCatalog,
  type LinkEnds,
} from './link-rules.ts'

export interface PendingLink extends SceneSource {
  readonly catalog: LinkCatalog
  readonly connection: PendingConnection
}

/**
 * The id of a node that exists only in the trial draft below and is never stored.
 */
const WOULD_BE_ID = 'would-be-node'

/** A drag from an output makes the new node the link's target, one from an input its source. */
export function linkEndsWith(connection: PendingConnection, createdNodeId: string, createdOutput?: string): LinkEnds {
  const { sourceNodeId: nodeId, sourcePortId: portId } = connection
  // The connection's node keeps its own port in either direction. createdOutput matters only when
  // the new node is the source; as a target it is given no port, which leaves that choice to the
  // link rules.
  return connection.sourceRole === 'source'
    ? { sourceNodeId: nodeId, sourcePortId: portId, targetNodeId: createdNodeId }
    : { sourceNodeId: createdNodeId, sourcePortId: createdOutput, targetNodeId: nodeId, targetPortId: portId }
}

/** May a new node of the kind feed this port? */
export function resolveReverseConnectability(
  snapshot: SceneSnapshot,
  nodeId: string,
  portId: string,
  createdKind: string,
): ConnectionVerdict {
  // Text and table count as structure, the one kind of input that image and video nodes accept
  // from a new node.
  const isStructure = createdKind === 'text' || createdKind === 'table'
  switch (connectionNodeKind(snapshot.nodesById.get(nodeId))) {
    case 'table':
      // A table takes a new node of any kind, but only through its general input, not through
      // another port.
      return portId === V2_INPUT_HANDLE_ID ? ALLOWED : rejected('unsupported-port')
    case 'text':
      return ALLOWED
    case 'image':
    case 'video':
      return isStructure ? ALLOWED : rejected('unsupported-source')
    case 'audio':
      // Audio refuses both groups; they differ only in the reason that is reported.
      return rejected(isStructure ? 'unsupported-structure-input' : 'unsupported-source')
    default:
      // Also the answer for a node that is missing from the scene, if it has no connection kind.
      return rejected('unsupported-target')
  }
}

/** Judged on a draft that holds a default node of the kind, by the rules that a real one would meet. */
export function resolveForwardConnectability(
  { snapshot, draft, catalog, connection }: PendingLink,
  kind: string,
): ConnectionVerdict {
  // Comes first so that its more specific reason is reported before the general one for a kind
  // that cannot be created.
  const admission = checkStructureInput(snapshot, connection.sourceNodeId, connection.sourceRole, kind)
  if (admission.status === 'rejected') return admission
  if (!isOneOf(kind, CREATABLE_KINDS)) return rejected('unsupported-kind')
  // The draft is copied with the extra node, so the real one stays untouched. The template carries
  // no remembered choices, and its position is arbitrary because the node is never placed.
  const nodes = [...draft.nodes, createManualNodeTemplate(kind, WOULD_BE_ID, { x: 0, y: 0 }, catalog)]
  const verdict = judgeLink({ draft: { ...draft, nodes }, catalog, ...linkEndsWith(connection, WOULD_BE_ID) })
  return verdict.status === 'allowed' ? ALLOWED : verdict
}

export function resolveConnectability(link: PendingLink, kind: CreatableKind): ConnectionVerdict {
  const { sourceNodeId, sourcePortId, sourceRole } = link.connection
  // The role is that of the port where the drag began: a drag from an input asks whether the new
  // node may feed it, one from an output whether the new node may receive it.
  return sourceRole === 'target'
    ? resolveReverseConnectability(link.snapshot, sourceNodeId, sourcePortId, kind)
    : resolveForwardConnectability(link, kind)
}

/** The command that links a node which the link's scene and draft already hold. */
export function buildCreatedNodeConnectionCommand(
  session: Pick<GraphEdits, 'buildConnectPortsCommand' | 'buildReferenceGraphCommand'>,
  link: PendingLink,
  createdNodeId: string,
  createdKind: CreatableKind,
): SceneCommand | null {
  const { snapshot, draft } = link
  const created = snapshot.nodesById.get(createdNodeId)
  // The rules are asked again although the menu may have asked already, since the scene and draft
  // passed here now hold the real node.
  if (!created || resolveConnectability(link, createdKind).status === 'rejected') return null
  // A table's output is looked up among its ports and may be undefined if it has none; the other
  // kinds use the fixed output handle.
  const output =
    createdKind === 'table' ? getTablePorts(created).find(({ role }) => role === 'source')?.portId : V2_OUTPUT_HANDLE_ID
  const ends = linkEndsWith(link.connection, createdNodeId, output)
  const edge = edgeBetween(ends)
  // Three outcomes: a rejection ends here, an allowed plain link becomes a connect command, and no
  // verdict at all means that the link is a reference and needs the node changes made below.
  const plain = judgePlainLink(snapshot, edge)
  if (plain?.status === 'rejected') return null
  if (plain)
    return (
      session.buildConnectPortsCommand(edge.source, edge.sourceHandle, edge.target, edge.targetHandle, snapshot)
        ?.command ?? null
    )
  const reference = connectReference({ ...link, ...ends })
  // The command is built against the same draft and scene that the link was judged on, so both
  // must describe the same moment.
  return reference && session.buildReferenceGraphCommand(reference.nodes, reference.edges, { draft, snapshot })
}
