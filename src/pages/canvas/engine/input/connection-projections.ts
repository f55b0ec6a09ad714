// What the link layer and the workspace's port elements show of a link that is being dragged out.

import type { PortRole } from '#shared/canvas/scene/definitions/registry.ts'
import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import type { Point } from '#shared/canvas/types.ts'
import type { ConnectionPreview } from '../links/scene-edge-geometry.ts'
import type { ConnectionCandidate } from '../ports.ts'

/**
 * One state of a running drag. Each move past the threshold replaces it as a whole, so a reader
 * can hold on to the object it got.
 */
export interface ConnectionDragState {
  readonly identity: string
  /** The port that the drag began at. */
  readonly nodeId: string
  readonly portId: string
  readonly role: PortRole
  /**
   * Null when the element of the port gave no usable anchor coordinates.
   */
  readonly previewStartWorld: Point | null
  readonly pointerWorld: Point
  /** Relative to the canvas root. */
  readonly pointerScreen: Point
  /** The port it would attach to: a snap target when allowed, a blocked one when rejected. */
  readonly candidate: ConnectionCandidate | null
}

/**
 * A link can end at a node or at a group, so an id found in either map counts.
 */
const isEndpoint = (scene: SceneSnapshot, id: string) => scene.nodesById.has(id) || scene.groupsById.has(id)

/**
 * Checks the candidate against the given scene, since its node may have been removed after the
 * last pointer move; it then counts as none. An allowed candidate becomes the snap and a rejected
 * one the block, so at most one of the two is set.
 */
function targetsOf(drag: ConnectionDragState, scene: SceneSnapshot) {
  const candidate = drag.candidate && isEndpoint(scene, drag.candidate.nodeId) ? drag.candidate : null
  return {
    candidate,
    snap: candidate?.status === 'allowed' ? candidate : null,
    blocked: candidate?.status === 'rejected' ? candidate : null,
  }
}

/**
 * Gives null once the node or group that the drag began at has left the scene. Without a candidate
 * its four fields are null and the pointer is still reported.
 */
export function projectConnectionCandidate(drag: ConnectionDragState | null, scene: SceneSnapshot) {
  if (!drag || !isEndpoint(scene, drag.nodeId)) return null
  const { candidate } = targetsOf(drag, scene)
  return Object.freeze({
    candidateNodeId: candidate?.nodeId ?? null,
    candidatePortId: candidate?.portId ?? null,
    candidateRole: candidate?.role ?? null,
    candidateStatus: candidate?.status ?? null,
    pointerScreen: drag.pointerScreen,
  })
}

/**
 * The free end follows either the pointer or the snapped port. With a snap pointerWorld is null
 * and the target ids are set; a rejected candidate leaves the line on the pointer.
 */
export function projectConnectionPreview(
  drag: ConnectionDragState | null,
  scene: SceneSnapshot,
): ConnectionPreview | null {
  if (!drag || !isEndpoint(scene, drag.nodeId)) return null
  const { snap } = targetsOf(drag, scene)
  return Object.freeze({
    identity: drag.identity,
    fromEndpointId: drag.nodeId,
    fromPortId: drag.portId,
    fromRole: drag.role,
    fromWorldPoint: drag.previewStartWorld,
    pointerWorld: snap ? null : drag.pointerWorld,
    targetEndpointId: snap?.nodeId ?? null,
    targetPortId: snap?.portId ?? null,
  })
}

/**
 * Names the port that the drag began at, together with the port to show as snapped or as blocked.
 * The fields of the other case stay null.
 */
export function projectConnectionPortState(drag: ConnectionDragState | null, scene: SceneSnapshot) {
  if (!drag || !isEndpoint(scene, drag.nodeId)) return null
  const { snap, blocked } = targetsOf(drag, scene)
  return Object.freeze({
    activeNodeId: drag.nodeId,
    activePortId: drag.portId,
    activeRole: drag.role,
    blockedNodeId: blocked?.nodeId ?? null,
    blockedPortId: blocked?.portId ?? null,
    blockedReason: blocked?.reason ?? null,
    blockedRole: blocked?.role ?? null,
    snapNodeId: snap?.nodeId ?? null,
    snapPortId: snap?.portId ?? null,
    snapRole: snap?.role ?? null,
  })
}
