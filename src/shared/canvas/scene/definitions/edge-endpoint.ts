import { clamp, trimmedText } from '#shared/kit/values.ts'
import { TABLE_BODY_TOP, TABLE_ROW_OUTPUT_PREFIX, V2_INPUT_HANDLE_ID, V2_OUTPUT_HANDLE_ID } from '../../constants.ts'
import { bottomOf, isValidFrame } from '../../layout/frames.ts'
import type { Frame, Point } from '../../types.ts'
import type { RuntimeNode } from '../types.ts'
import { definitionOfNode, unknownFallbackDefinition } from './builtin-definitions.ts'
import { sidePort } from './members.ts'
import type { PortRole } from './registry.ts'

/** World units. A node's terminal floats beside its edge; a table row's lies on the edge. */
export const LINK_TERMINAL = Object.freeze({ outerSize: 22, coreSize: 8, offset: 20, hotSize: 44, rowHotSize: 28 })

export interface EdgeEndpoint {
  readonly endpointId: string
  readonly kind: 'table-row' | 'node' | 'unknown'
  readonly role: PortRole
  readonly side: 'right' | 'left'
  readonly portId: string
  /** Where the link's line attaches. */
  readonly lineAnchor: Point
  readonly terminalCenter: Point
  readonly terminalOuterSize: number
  readonly terminalCoreSize: number
  /** The pointer target around the terminal. */
  readonly hotZone: Frame
  readonly frame: Frame
}

export function canonicalPortId(role: PortRole, portId?: string | null): string {
  return trimmedText(portId) || (role === 'source' ? V2_OUTPUT_HANDLE_ID : V2_INPUT_HANDLE_ID)
}

/** With a frame override the definition's ports are not consulted. */
export function measureEdgeEndpoint(
  node: RuntimeNode,
  role: PortRole,
  givenPortId?: string | null,
  frameOverride?: Frame | null,
): EdgeEndpoint {
  const portId = canonicalPortId(role, givenPortId)
  const resolved = definitionOfNode(node)
  const { geometry } = resolved ?? unknownFallbackDefinition
  const definedFrame = frameOverride ?? geometry.getFrame(node)
  const frame = isValidFrame(definedFrame) ? definedFrame : node.frame
  const defaultPort = sidePort(frame, role)
  const port = (frameOverride ? undefined : geometry.getPorts(node).find(({ id }) => id === portId)) ?? defaultPort
  const isRow = portId.startsWith(TABLE_ROW_OUTPUT_PREFIX)
  // The link of a row that lies below the frame leaves from the table's corner, not from empty canvas.
  const y = isRow ? clamp(port.y, frame.y + TABLE_BODY_TOP, bottomOf(frame)) : port.y
  const offset = isRow ? 0 : role === 'source' ? LINK_TERMINAL.offset : -LINK_TERMINAL.offset
  const hotSize = isRow ? LINK_TERMINAL.rowHotSize : LINK_TERMINAL.hotSize
  return Object.freeze({
    endpointId: node.id,
    kind: isRow ? 'table-row' : resolved ? 'node' : 'unknown',
    role,
    side: defaultPort.side,
    portId,
    lineAnchor: Object.freeze({ x: port.x, y }),
    terminalCenter: Object.freeze({ x: port.x + offset, y }),
    terminalOuterSize: isRow ? 0 : LINK_TERMINAL.outerSize,
    terminalCoreSize: isRow ? 0 : LINK_TERMINAL.coreSize,
    hotZone: Object.freeze({ x: port.x + offset - hotSize / 2, y: y - hotSize / 2, width: hotSize, height: hotSize }),
    frame,
  })
}
