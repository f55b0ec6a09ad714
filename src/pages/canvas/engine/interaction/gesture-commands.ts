// The scene commands of a gesture's preview, commit and cancel.

import { moveFrame } from '#shared/canvas/layout/frames.ts'
import { measureMemberBounds } from '#shared/canvas/layout/node-frames.ts'
import type { DeltaCommandSpec } from '#shared/canvas/scene/commands.ts'
import { IDLE_INTERACTION } from '#shared/canvas/scene/snapshot.ts'
import type { RuntimeEdge, SceneDelta, SceneInteraction, SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { clampZoom } from '#shared/canvas/scene/viewport.ts'
import type { Frame, Point } from '#shared/canvas/types.ts'
import { zoomAround, type Camera } from '../frame/boxes.ts'
import type { GestureIntent, GestureType } from './intents.ts'

/**
 * A plan carries no id; whoever turns it into a command has to add one.
 */
export type CommandPlan = Omit<DeltaCommandSpec, 'id'>

const ORIGIN: Point = { x: 0, y: 0 }

/** Where a gesture holds the things it moves. */
interface Pose {
  readonly nodeFrames: ReadonlyMap<string, Frame>
  readonly groupFrames: ReadonlyMap<string, Frame>
  readonly camera: Camera
}

export interface ActiveGesture {
  readonly type: GestureType
  readonly gestureId: string
  /**
   * Fixed when the gesture is recorded, so preview, restore and commit all report the same ids.
   */
  readonly changedIds: readonly string[]
  readonly connection: Pick<RuntimeEdge, 'id' | 'fromNodeId' | 'fromPortId'> | null
  /**
   * The base for every update and the pose that cancel and undo go back to.
   */
  readonly start: Pose
  /**
   * Begins as the same object as `start`, so a commit without any update writes the starting pose.
   */
  final: Pose
  previewApplied: boolean
}

const isDrag = (type: GestureType) => type === 'drag.node' || type === 'drag.group'

function framesOf(items: ReadonlyMap<string, { readonly frame: Frame }>, ids: readonly string[]): Map<string, Frame> {
  const frames = new Map<string, Frame>()
  for (const id of ids) {
    const item = items.get(id)
    // Ids that the scene does not know are skipped without an error.
    if (item) frames.set(id, item.frame)
  }
  return frames
}

export function recordGesture(
  intent: GestureIntent,
  { nodesById, groupsById, viewport }: SceneSnapshot,
): ActiveGesture {
  const { type, gestureId, nodeIds = [], groupIds = [], edgeId, fromNodeId, fromPortId } = intent
  const groupFrames = framesOf(groupsById, groupIds)
  // A dragged group brings its members along. A node that is both named and a member is recorded
  // once, as the map is keyed by id.
  const nodeFrames = framesOf(nodesById, [...nodeIds, ...groupIds.flatMap((id) => groupsById.get(id)?.memberIds ?? [])])
  // Moving a node can change the bounds of the groups that hold it, so those groups are recorded
  // too, or a cancel could not put their frames back.
  if (type === 'drag.node') {
    for (const { id, frame, memberIds } of groupsById.values()) {
      if (memberIds.some((memberId) => nodeFrames.has(memberId))) groupFrames.set(id, frame)
    }
  }
  const start = { nodeFrames, groupFrames, camera: { x: viewport.x, y: viewport.y, zoom: viewport.zoom } }
  const edgeIds = type === 'connection' && edgeId ? [edgeId] : []
  return {
    type,
    gestureId,
    changedIds: Object.freeze([...nodeFrames.keys(), ...groupFrames.keys(), ...edgeIds]),
    connection: edgeId && fromNodeId && fromPortId ? { id: edgeId, fromNodeId, fromPortId } : null,
    start,
    final: start,
    previewApplied: false,
  }
}

/**
 * Expects frames from the start pose together with the total offset; feeding it already moved
 * frames would count the offset twice.
 */
function moved(frames: ReadonlyMap<string, Frame>, { x, y }: Point): Map<string, Frame> {
  return new Map(Array.from(frames, ([id, frame]) => [id, moveFrame(frame, x, y)]))
}

function refitted(
  snapshot: SceneSnapshot,
  groupIds: Iterable<string>,
  nodeFrames: Map<string, Frame>,
): Map<string, Frame> {
  const frames = new Map<string, Frame>()
  for (const id of groupIds) {
    // The moved frames are passed along because the snapshot may still hold older ones. A group
    // for which no bounds come back is left out, and so keeps its frame.
    const frame = measureMemberBounds(snapshot, snapshot.groupsById.get(id)?.memberIds ?? [], nodeFrames)
    if (frame) frames.set(id, frame)
  }
  return frames
}

/**
 * Computes each pose from `start` and the totals, not from the previous pose. With a camera x of
 * 10, pan totals of 30 and then 50 give 40 and then 60, so a skipped update does no harm.
 */
export function poseAfter({ type, start }: ActiveGesture, update: GestureIntent, snapshot: SceneSnapshot): Pose {
  const { camera } = start
  // A missing offset counts as no movement, and a missing zoom as the zoom at the start.
  const { deltaScreen = ORIGIN, deltaWorld = ORIGIN, anchorScreen = ORIGIN, zoom = camera.zoom } = update
  switch (type) {
    case 'viewport.pan':
      return { ...start, camera: { ...camera, x: camera.x + deltaScreen.x, y: camera.y + deltaScreen.y } }
    case 'viewport.zoom':
      return { ...start, camera: zoomAround(camera, clampZoom(zoom), anchorScreen) }
    case 'drag.node': {
      const nodeFrames = moved(start.nodeFrames, deltaWorld)
      // Groups are measured anew around their members here, while a dragged group below shifts by
      // the same offset as its members and keeps its size.
      return { camera, nodeFrames, groupFrames: refitted(snapshot, start.groupFrames.keys(), nodeFrames) }
    }
    case 'drag.group':
      return {
        camera,
        nodeFrames: moved(start.nodeFrames, deltaWorld),
        groupFrames: moved(start.groupFrames, deltaWorld),
      }
    case 'connection':
      return start
  }
}

function withFrames<Item>(items: ReadonlyMap<string, Item>, frames: ReadonlyMap<string, Frame>): Map<string, Item> {
  const upserts = new Map<string, Item>()
  for (const [id, frame] of frames) {
    // An item that left the scene during the gesture is not brought back; the others keep their
    // current content and change only their frame.
    const item = items.get(id)
    if (item) upserts.set(id, { ...item, frame })
  }
  return upserts
}

/** Only frames and camera come from the pose: content and window size may have changed during the gesture. */
function deltaOf(type: GestureType, pose: Pose, snapshot: SceneSnapshot, interaction = IDLE_INTERACTION): SceneDelta {
  if (type === 'connection') return { interaction }
  // The camera is spread last, so it replaces x, y and zoom while the viewport's other fields stay
  // current.
  if (!isDrag(type)) return { interaction, viewport: { ...snapshot.viewport, ...pose.camera } }
  return {
    interaction,
    nodeUpserts: withFrames(snapshot.nodesById, pose.nodeFrames),
    groupUpserts: withFrames(snapshot.groupsById, pose.groupFrames),
  }
}

function interactionOf({ type, gestureId, pointerWorld = null }: GestureIntent): SceneInteraction {
  if (type === 'connection') return { kind: 'connecting', gestureId, pointerWorld }
  return { kind: isDrag(type) ? 'dragging' : type === 'viewport.pan' ? 'panning' : 'zooming', gestureId }
}

/**
 * Reads the frames and camera from `final`, so the result of poseAfter has to be stored there
 * first; `update` supplies just the interaction state.
 */
export function planPreview(
  { type, changedIds, final }: ActiveGesture,
  update: GestureIntent,
  snapshot: SceneSnapshot,
): CommandPlan {
  const delta = deltaOf(type, final, snapshot, interactionOf(update))
  return { family: 'interaction', persistence: 'transient', changedIds, geometryChanged: isDrag(type), delta }
}

/**
 * Writes the start pose back and, as deltaOf falls back to IDLE_INTERACTION, also ends the
 * dragging, panning or zooming state.
 */
export function planRestore({ type, changedIds, start }: ActiveGesture, snapshot: SceneSnapshot): CommandPlan {
  const geometryChanged = isDrag(type)
  const family = geometryChanged ? 'geometry' : 'interaction'
  return { family, persistence: 'transient', changedIds, geometryChanged, delta: deltaOf(type, start, snapshot) }
}

/** Null for a connection that lacks one of its ends. */
export function planCommit(gesture: ActiveGesture, intent: GestureIntent, snapshot: SceneSnapshot): CommandPlan | null {
  const { type, changedIds, connection } = gesture
  const delta = deltaOf(type, gesture.final, snapshot)
  const undoable = { family: 'geometry', persistence: 'persistent-user', changedIds, geometryChanged: true } as const
  // Both deltas are built on the snapshot at commit, so they differ in frames and not in content.
  if (isDrag(type)) return { ...undoable, delta, inverseDelta: deltaOf(type, gesture.start, snapshot) }
  if (type !== 'connection') {
    // A camera move is persisted but gets no inverse delta, unlike a drag.
    return { family: 'interaction', persistence: 'persistent-system', changedIds, geometryChanged: false, delta }
  }
  const { toNodeId, toPortId, relationshipType } = intent
  if (!connection || !toNodeId || !toPortId) return null
  // The relationship type is added only when it is set, so the edge gets no empty field.
  const edge = { ...connection, toNodeId, toPortId, ...(relationshipType && { relationshipType }) }
  return { ...undoable, delta: { ...delta, edgeUpserts: new Map([[edge.id, edge]]) } }
}
