/*
 * Gives the canvas engine its connection rules, bound to one workspace core. During a drag the
 * engine calls findConnectionTarget, which asks resolveConnection for verdicts and
 * resolveCandidatePortId for table ports. A finished link goes through commitConnection, which
 * runs the rules again on a flushed draft and applies the result, while a click on a port opens
 * the quick-create menu with a pending link. The verdict cache is the state held here, and
 * settleAccordion empties it.
 */
import { getTablePorts } from '#shared/canvas/connections/table-ports.ts'
import type { ConnectionVerdict } from '#shared/canvas/connections/verdict.ts'
import type { PortRole } from '#shared/canvas/scene/definitions/registry.ts'
import type { Point } from '#shared/canvas/types.ts'
import type { ConnectionTargeting } from '../../engine/ports.ts'
import type { WorkspaceCore } from '../../core/workspace-core.ts'
import {
  findConnectionTarget,
  isPointerOverNode,
  measurePort,
  settleAccordionForConnection,
  type TargetSearch,
} from './connection-target.ts'
import { CREATABLE_KINDS } from '../commands/manual-node-record.ts'
import { resolveConnectability } from './connectability.ts'
import { connectDraftNodes, judgeLink } from './link-rules.ts'
import { connectionRejectionMessage } from './rejection-messages.ts'

const MENU_OFFSET = 16

/** The rules that the engine asks while a link is dragged out, and the edit that ends the drag. */
export function createConnections(core: WorkspaceCore): ConnectionTargeting {
  const { session, modelCatalog, slots, canEditNode } = core
  const scene = core.sceneStore.getSnapshot
  /** A verdict walks the canvas, so it is kept for the rest of the drag. */
  const verdicts = new Map<string, ConnectionVerdict>()

  const resolveConnection: TargetSearch['resolveConnection'] = (
    sourceNodeId,
    targetNodeId,
    sourcePortId,
    targetPortId,
  ) => {
    // The content revision is part of the key, so a changed revision leads to a new verdict. The
    // JSON array keeps the ids apart, where plain joining could make two different sets of ids
    // look alike.
    const key = JSON.stringify([scene().contentRevision, sourceNodeId, targetNodeId, sourcePortId, targetPortId])
    const ends = { sourceNodeId, targetNodeId, sourcePortId, targetPortId }
    const verdict =
      verdicts.get(key) ??
      judgeLink({ draft: session.readDraft(), snapshot: scene(), catalog: modelCatalog.getSnapshot(), ...ends })
    verdicts.set(key, verdict)
    return verdict
  }

  /** Of a table, the row that is nearest to the pointer. */
  function resolveCandidatePortId(nodeId: string, role: PortRole, pointer: Point): string | undefined {
    // The node must be in the current scene, as the lookup is not checked.
    const node = scene().nodesById.get(nodeId)!
    const distanceOf = (portId: string) =>
      Math.abs(
        (slots.getPortAnchorOverride(nodeId, portId) ?? measurePort(node, role, portId).lineAnchor).y - pointer.y,
      )
    // Ports of the other role drop out through the empty array. When none is left the result is
    // undefined, and rank passes that to canonicalPortId.
    const portIds = getTablePorts(node).flatMap((port) => (port.role === role ? port.portId : []))
    return portIds.sort((a, b) => distanceOf(a) - distanceOf(b))[0]
  }

  const { getPortAnchorOverride } = slots
  return Object.freeze<ConnectionTargeting>({
    getPortAnchorOverride,
    isPointerOverNode,
    findConnectionTarget: (search) =>
      findConnectionTarget({ ...search, resolveConnection, resolveCandidatePortId, getPortAnchorOverride }),
    settleAccordion(nodeId) {
      verdicts.clear()
      return settleAccordionForConnection(core.engine.getSnapshot()?.materialNodeLayer, nodeId, scene())
    },
    commitConnection(sourceNodeId, sourcePortId, targetNodeId, targetPortId) {
      if (!canEditNode(sourceNodeId) || !canEditNode(targetNodeId)) return false
      // The flush comes before the scene is read, so the snapshot is taken after any edits the
      // flush brings in. The same base goes to the rules and to applyReferenceGraph.
      const base = { draft: core.draftFlush.flush(), snapshot: scene() }
      const ends = { sourceNodeId, sourcePortId, targetNodeId, targetPortId }
      const linked = connectDraftNodes({ ...base, ...ends, catalog: modelCatalog.getSnapshot() })
      // False covers both a link that the rules refuse and a graph that the session does not
      // apply.
      return linked !== null && session.applyReferenceGraph(linked.nodes, linked.edges, base)
    },
    onPortClick({ releaseScreen, releaseWorld, ...connection }) {
      const boundary = core.rootRef.current?.getBoundingClientRect()
      if (!boundary || core.isCanvasLocked() || !canEditNode(connection.sourceNodeId)) return
      const link = {
        draft: core.draftFlush.flush(),
        snapshot: scene(),
        catalog: modelCatalog.getSnapshot(),
        connection,
      }
      core.pointerMenuStore.openQuickCreate({
        entry: 'connection-release',
        boundary,
        // Beside the port: the second press of a double click must not choose.
        originLocal: { x: releaseScreen.x + MENU_OFFSET, y: releaseScreen.y },
        originWorld: releaseWorld,
        pendingConnection: connection,
        disabledKinds: CREATABLE_KINDS.filter(
          (kind) => kind === 'table' || resolveConnectability(link, kind).status === 'rejected',
        ),
      })
    },
    onReleaseRejected: ({ reason }) => core.host.toasts.show({ text: connectionRejectionMessage(reason) }),
  })
}
