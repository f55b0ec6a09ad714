import { equalFrames } from '#shared/canvas/layout/frames.ts'
import { visibleNodeFrame } from '#shared/canvas/layout/node-frames.ts'
import { canonicalPortId, measureEdgeEndpoint } from '#shared/canvas/scene/definitions/edge-endpoint.ts'
import type { PortRole } from '#shared/canvas/scene/definitions/registry.ts'
import type { RuntimeEdge, SceneSnapshot } from '#shared/canvas/scene/types.ts'
import type { Frame, Point } from '#shared/canvas/types.ts'
import type { PortAnchorOverride } from '../ports.ts'
import { buildV3EdgeGeometry, EdgeGeometry } from './edge-geometry.ts'

export type FrameOverride = (endpointId: string) => Frame | null | undefined

/** Where endpoints and their ports are shown, when that is not where the scene has them. */
export type AnchorOverrides = [resolveFrameOverride?: FrameOverride, getPortAnchorOverride?: PortAnchorOverride]

/** The link that is being dragged out: from a port to the pointer, or to the port it has snapped to. */
export interface ConnectionPreview {
  readonly identity: string
  readonly fromEndpointId: string
  readonly fromPortId: string
  readonly fromRole: PortRole
  readonly fromWorldPoint: Point | null
  readonly pointerWorld: Point | null
  readonly targetEndpointId: string | null
  readonly targetPortId: string | null
}

export const oppositeRole = (role: PortRole): PortRole => (role === 'source' ? 'target' : 'source')

function sideAnchor({ x, y, width, height }: Frame, role: PortRole): Point {
  return { x: role === 'source' ? x + width : x, y: y + height / 2 }
}

/** Where a line attaches to a node or group; null when the scene holds neither. */
export function lineAnchorOf(
  snapshot: SceneSnapshot,
  endpointId: string,
  role: PortRole,
  portId: string,
  ...[resolveFrameOverride, getPortAnchorOverride]: AnchorOverrides
): Point | null {
  const node = snapshot.nodesById.get(endpointId)
  const sceneFrame = node ? visibleNodeFrame(node) : snapshot.groupsById.get(endpointId)?.frame
  if (!sceneFrame) return null
  const frame = resolveFrameOverride?.(endpointId) ?? sceneFrame
  // A node's own ports, such as the rows of a table, hold only where the node is shown as the scene has it.
  const hasOwnPort = node && portId !== canonicalPortId(role) && equalFrames(frame, sceneFrame)
  if (!hasOwnPort) return sideAnchor(frame, role)
  return getPortAnchorOverride?.(endpointId, portId) ?? measureEdgeEndpoint(node, role, portId).lineAnchor
}

/** Where a link's line begins and ends; null when the scene does not hold both ends. */
export function lineEndsOf(
  snapshot: SceneSnapshot,
  { fromNodeId, fromPortId, toNodeId, toPortId }: RuntimeEdge,
  ...overrides: AnchorOverrides
): { readonly start: Point; readonly end: Point } | null {
  const start = lineAnchorOf(snapshot, fromNodeId, 'source', fromPortId, ...overrides)
  const end = lineAnchorOf(snapshot, toNodeId, 'target', toPortId, ...overrides)
  return start && end && { start, end }
}

export interface PreviewGeometryRequest extends ConnectionPreview {
  readonly snapshot: SceneSnapshot
  readonly resolveFrameOverride?: FrameOverride
  readonly getPortAnchorOverride?: PortAnchorOverride
}

/** Runs from the source side to the target side, whichever end the user holds. */
export function buildV3ConnectionPreviewGeometry(request: PreviewGeometryRequest): EdgeGeometry | null {
  const { snapshot, identity, fromEndpointId, fromPortId, fromRole, targetEndpointId, resolveFrameOverride } = request
  const targetRole = oppositeRole(fromRole)
  const targetPortId = request.targetPortId ?? canonicalPortId(targetRole)
  const port = lineAnchorOf(snapshot, fromEndpointId, fromRole, fromPortId, resolveFrameOverride)
  const loose =
    lineAnchorOf(snapshot, targetEndpointId ?? '', targetRole, targetPortId, resolveFrameOverride) ??
    request.pointerWorld
  if (!port || !loose) return null
  const held = request.getPortAnchorOverride?.(fromEndpointId, fromPortId) ?? request.fromWorldPoint ?? port
  const [start, end] = fromRole === 'source' ? [held, loose] : [loose, held]
  return buildV3EdgeGeometry({
    identity,
    geometryRevision: snapshot.geometryRevision,
    start,
    end,
    zoom: snapshot.viewport.zoom,
  })
}
