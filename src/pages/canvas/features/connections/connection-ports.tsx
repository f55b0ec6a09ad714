/*
 * Shows connection ports beside nodes and keeps them placed through one presentation manager.
 * ConnectionPorts decides which nodes show ports, NodePorts derives a node's ports from the scene,
 * and each Port registers its element with the manager. React thus controls which ports exist and
 * their state, while the manager receives the elements to lay out. Drag state flows down as a prop
 * and decides how each port looks.
 */
import { Plus } from 'lucide-react'
import { useLayoutEffect, useRef, useState } from 'react'
import { equalValues } from '#shared/canvas/scene/freeze.ts'
import { unique } from '#shared/kit/values.ts'
import { CANVAS_ATTRIBUTES } from '../../engine/constants.ts'
import { projectConnectionPortState } from '../../engine/input/connection-projections.ts'
import { useAttendedNodeIds, useConnectionDrag } from '../../core/overlay/attended-nodes.ts'
import { useWorkspace } from '../use-workspace.ts'
import { shallowEqual, useScene, useSelected } from '../../core/workspace-context.ts'
import { portsOfNode, type PortDescriptor } from './node-ports.ts'
import {
  createPortPresentationManager,
  type PortPresentationManager,
  type PortState,
  type ShownPort,
} from './port-presentation.ts'
import './connections.css'

type DragPorts = ReturnType<typeof projectConnectionPortState>

const HINTS = { source: '点击新建下游节点，或拖到另一个节点以连接', target: '点击新建上游节点，或拖到上游节点以接入' }

/** From further away a port would cover the neighbouring cards and take their clicks. */
const SMALLEST_ZOOM = 0.1

/**
 * The first match wins, so the port being dragged from stays active even if it is also the snap or
 * blocked target. Without a drag the first three tests fail and availability alone decides.
 */
function stateOf({ nodeId, portId, availability }: PortDescriptor, drag: DragPorts): PortState {
  if (drag?.activeNodeId === nodeId && drag.activePortId === portId) return 'active'
  if (drag?.snapNodeId === nodeId && drag.snapPortId === portId) return 'snapped'
  if (drag?.blockedNodeId === nodeId && drag.blockedPortId === portId) return 'blocked'
  return availability === 'available' ? 'idle' : 'waiting'
}

/** The ports of the nodes that the user attends to, and of both ends of a dragged link. */
export function ConnectionPorts() {
  const { sceneStore, nodeElements: domRegistry, presentedFrames, slots } = useWorkspace()
  // The initializer runs once per mount, so all ports share one manager and later renders do not
  // lose what was registered.
  const [manager] = useState(() =>
    createPortPresentationManager({
      sceneStore,
      domRegistry,
      presentedFrames,
      getPortAnchorOverride: slots.getPortAnchorOverride,
    }),
  )
  useLayoutEffect(() => manager.bind(), [manager])
  const attendedIds = useAttendedNodeIds()
  const drag = useSelected(
    useConnectionDrag(),
    (state) => projectConnectionPortState(state, sceneStore.getSnapshot()),
    shallowEqual,
  )
  // Selects a boolean, not the zoom, so zooming re-renders only when the limit is crossed.
  const isFar = useScene(({ viewport }) => viewport.zoom < SMALLEST_ZOOM)
  // A drag overrides both attention and the zoom limit. With no snapped or blocked node the active
  // one is listed twice, and unique reduces that to one entry, which also keeps the React keys
  // distinct.
  const nodeIds = drag
    ? unique([drag.activeNodeId, drag.snapNodeId ?? drag.blockedNodeId ?? drag.activeNodeId])
    : isFar
      ? []
      : attendedIds

  // The ref callback is a new function on each render, so the manager must cope with null and with
  // receiving the same container again.
  return (
    <div ref={(element) => manager.setContainer(element)} className="canvas-v3-connection-ports">
      {nodeIds.map((nodeId) => (
        <NodePorts key={nodeId} nodeId={nodeId} drag={drag} manager={manager} />
      ))}
    </div>
  )
}

interface ManagedProps {
  readonly manager: PortPresentationManager
}

function NodePorts({ nodeId, drag, manager }: ManagedProps & { readonly nodeId: string; readonly drag: DragPorts }) {
  const { canEditNode, editing } = useWorkspace()
  const rowWindow = useSelected(editing.table, (state) => state.activeTableVisibleRowWindow)
  // Scrolling a table changes the row window and can move ports whose own props stay the same, so
  // everything is laid out again before the browser paints.
  useLayoutEffect(() => manager.layOutAll(), [manager, rowWindow])
  // Builds a new list on each scene change; comparing by value avoids a render when the ports are
  // equal. A node that may not be edited shows none.
  const ports = useScene(
    ({ nodesById }) => (canEditNode(nodeId) ? portsOfNode(nodesById.get(nodeId)!, rowWindow) : []),
    equalValues,
  )
  return ports.map((port) => <Port key={port.portId} {...port} state={stateOf(port, drag)} manager={manager} />)
}

function Port({ nodeId, portId, role, state, rowHeightWorld, manager }: ManagedProps & ShownPort) {
  const ref = useRef<HTMLDivElement>(null)
  // Any change of a dependency unregisters the port and registers it again with the new values.
  // Calling setPort with the key alone is the removal, which also runs on unmount.
  useLayoutEffect(() => {
    const key = `${nodeId} ${portId}`
    manager.setPort(key, ref.current, { nodeId, portId, role, state, rowHeightWorld })
    return () => manager.setPort(key)
  }, [manager, nodeId, portId, role, state, rowHeightWorld])
  // These attributes let pointer code recognise a port from a DOM element; the canvas double click
  // looks for the port id to leave ports alone.
  const identity = {
    [CANVAS_ATTRIBUTES.connectionNodeId]: nodeId,
    [CANVAS_ATTRIBUTES.connectionPortId]: portId,
    [CANVAS_ATTRIBUTES.connectionRole]: role,
  }
  return (
    <div ref={ref} className="canvas-v3-connection-port" data-state={state} title={HINTS[role]} {...identity}>
      <span>
        <Plus aria-hidden />
      </span>
    </div>
  )
}
