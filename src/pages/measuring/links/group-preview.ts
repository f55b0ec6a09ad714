/*
 * Performs a single drag and describes how the canvas answered it. The counters of the trace are
 * read just before and just after the one frame that follows three moves, and their differences go
 * into the answer. The ends of the drawn line are compared with the anchors that the port elements
 * carry as attributes. All of this is read while the drag is still held, because the cancel that
 * follows is expected to clear it.
 */
import type { Point } from '#shared/canvas/types.ts'
import { CANVAS_ATTRIBUTES } from '#pages/canvas/engine/constants.ts'
import { distanceBetween } from '#pages/canvas/engine/links/bezier.ts'
import { buildV3ConnectionPreviewGeometry } from '#pages/canvas/engine/links/scene-edge-geometry.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import { nextFrame } from '../script/frames.ts'
import { createHand } from '../script/hand.ts'
import { type LinkRoute, pointOnNode, pressPort } from './link-routes.ts'
import type { LinkTrace } from './link-trace.ts'

/** In the world. */
const SAME_PLACE = 0.5

/**
 * Gives null without a port, or when either attribute is absent or empty. The strings are tested
 * before they become numbers, so an anchor at "0" still counts.
 */
function anchorOf(port: Element | null): Point | null {
  const { connectionAnchorX, connectionAnchorY } = CANVAS_ATTRIBUTES
  const [x, y] = [connectionAnchorX, connectionAnchorY].map((name) => port?.getAttribute(name) ?? null)
  return x && y ? { x: Number(x), y: Number(y) } : null
}

/** The line that is drawn, from its source to its target. */
function previewLine({ workspace }: MeasuredCanvas) {
  // Without a controller or a running preview there is no line; the last check of the proof relies
  // on that null.
  const preview = workspace.getController()?.getConnectionPreview()
  if (!preview) return null
  return buildV3ConnectionPreviewGeometry({
    ...preview,
    snapshot: workspace.sceneStore.getSnapshot(),
    resolveFrameOverride: workspace.presentedFrames.getNodeFrame,
    getPortAnchorOverride: workspace.slots.getPortAnchorOverride,
  })
}

/** One more drag, from an output: three moves within a frame have to be answered once, by a line between both ports. */
export async function proveOneAnswerPerFrame(canvas: MeasuredCanvas, route: LinkRoute, trace: LinkTrace) {
  const { root, workspace } = canvas
  const hand = createHand(root)
  const { connectionDrag } = workspace.getController()!
  const [target] = route.targets
  const to = pointOnNode(canvas, target)
  const isSame = (a: Point | null, b: Point | undefined) =>
    a !== null && b !== undefined && distanceBetween(a, b) <= SAME_PLACE

  const { element, at: from } = pressPort(canvas, route, hand)
  await nextFrame()
  const begun = connectionDrag.getSnapshot()
  // Read after the frame of the press, so that what the press itself caused is not taken for an
  // answer to the moves.
  const [before, notified] = [trace.read(), trace.getNotifications()]
  // Three points on the straight way to the target, the last one exactly on it: from x 100 to x
  // 300 they are 280, 290 and 300. No frame is awaited in between.
  for (const share of [0.9, 0.95, 1])
    hand.move({ x: from.x + (to.x - from.x) * share, y: from.y + (to.y - from.y) * share })
  await nextFrame()
  const [after, notifications] = [trace.read(), trace.getNotifications() - notified]
  // Built from the scene and the overrides of this moment, so it has to come before the cancel.
  const line = previewLine(canvas)
  const snapped = connectionDrag.getSnapshot()?.candidate
  const answer = {
    attempted: true,
    startedFromRealHotspot: begun?.nodeId === route.port.nodeId && begun.portId === route.port.portId,
    startedWithoutSnapTarget: begun !== null && begun.candidate === null,
    sameFrameInputCount: after.acceptedPointerUpdates - before.acceptedPointerUpdates,
    runtimeNotifications: notifications,
    snapNotifications: after.snapTargetTransitions - before.snapTargetTransitions,
    previewVisible: line !== null && after.previewRenders > before.previewRenders,
    sourceAnchorMatched: isSame(anchorOf(element), line?.bezier.start),
    snapTargetMatched: snapped?.nodeId === target.id && snapped.status === 'allowed',
    targetAnchorMatched: isSame(anchorOf(root.querySelector('[data-state="snapped"]')), line?.bezier.end),
  }
  hand.letGo('pointercancel', to)
  await nextFrame()
  return { ...answer, cleared: connectionDrag.getSnapshot() === null && previewLine(canvas) === null }
}
