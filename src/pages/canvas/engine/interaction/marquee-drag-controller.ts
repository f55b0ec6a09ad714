/*
 * Follows one pointer from press to release and turns it into selection intents or into a drag
 * gesture. A begin call opens the single shared `session`, update and finish act on it when the
 * pointer id matches, and `end` clears it along with the marquee, the guides and the pointer
 * capture. A marquee dispatches its selection at release, while a drag sends world offsets as it
 * goes and at release either commits or cancels. The last pointer position is kept apart from the
 * session, so it can be read between gestures.
 */
import { selectionSize, type SelectionMode } from '#shared/canvas/scene/selection.ts'
import type { SceneStore, SelectionTarget } from '#shared/canvas/scene/types.ts'
import { equalCameras, screenToWorld } from '#shared/canvas/scene/viewport.ts'
import type { Point } from '#shared/canvas/types.ts'
import { clamp, unique } from '#shared/kit/values.ts'
import { boundsBetween, frameOfBounds, type Camera, type SpatialBounds } from '../frame/boxes.ts'
import type { SpatialIndex } from '../frame/spatial-index.ts'
import { distanceBetween } from '../links/bezier.ts'
import { createAlignmentGuideRenderer } from './alignment-guides.ts'
import { createDragAlignmentSession, type DragAlignmentSession } from './drag-alignment.ts'
import { openGesture, type DispatchIntent, type GestureIntent, type OpenGesture } from './intents.ts'
import {
  hasModifier,
  localPoint,
  offsetFrom,
  PRIMARY_BUTTON,
  setPointerCaptured,
  worldPointOver,
  type PointerSample,
} from './pointer.ts'

/**
 * Measured as a distance, and reaching it is enough: a 3 px horizontal move is still a click, 4 px
 * starts the rectangle.
 */
const MARQUEE_ACTIVATION_PX = 4
/**
 * Compared with the sum of both axis offsets and has to be exceeded: an offset of (3, 0) is still
 * a click, (2, 2) adds up to 4 and drags.
 */
const DRAG_THRESHOLD_PX = 3
/**
 * In world units, for each axis. Smaller changes count as none, so rounding noise neither sends an
 * update nor makes a history entry.
 */
const WORLD_EPSILON = 0.001

export type PointerSessionKind = 'selection.marquee' | 'drag.node' | 'drag.group'

export interface FinishRecord {
  /**
   * For a marquee also true when the view moved under it, even though the caller did not ask to
   * cancel.
   */
  readonly cancelled: boolean
  /**
   * False when the released pointer owns no session. The record then has a null kind and nothing
   * was changed.
   */
  readonly handled: boolean
  readonly historyCommitted: boolean
  readonly kind: PointerSessionKind | null
  /**
   * Tells that the pointer passed the threshold, not that anything ended up elsewhere: a node
   * dragged out and back reports `moved` without `historyCommitted`.
   */
  readonly moved: boolean
}

export interface MarqueeDragNeeds {
  readonly root: HTMLElement
  readonly sceneStore: Pick<SceneStore, 'getSnapshot'>
  readonly spatialIndex: Pick<SpatialIndex, 'get'>
  readonly dispatchIntent: DispatchIntent
  readonly nextTransactionId: (label: string) => string
  readonly marqueeElement?: HTMLElement
  readonly alignmentGuideElement?: HTMLElement
  readonly getGridSnapEnabled?: () => boolean
  readonly edgeBoxHitTest?: (rectangle: SpatialBounds) => readonly string[]
  readonly onGestureActiveChange?: (kind: PointerSessionKind | null) => void
  readonly onHistoryAvailabilityChange?: () => void
  /** A plain click on the one selected node. */
  readonly onNodePrimaryAction?: (nodeId: string) => void
}

/** Runs a marquee, a node drag or a group drag from press to release; one at a time. */
export interface MarqueeDragController {
  readonly beginMarquee: (press: PointerSample) => boolean
  readonly beginNodeDrag: (press: PointerSample, nodeId: string) => boolean
  readonly beginGroupDrag: (press: PointerSample, groupId: string) => boolean
  readonly update: (move: PointerSample) => boolean
  /**
   * Expects the release of the pointer that began the session; another pointer's release leaves
   * the session running.
   */
  readonly finish: (release: PointerSample, cancelled?: boolean) => FinishRecord
  readonly cancel: (pointerId?: number) => boolean
  readonly getGestureKind: () => PointerSessionKind | null
  readonly getPointerId: () => number | null
  readonly recordPointer: (event: PointerSample) => void
  readonly clearPointer: () => void
  readonly getCurrentPointerWorld: () => Point | null
  readonly dispose: () => void
}

interface Marquee {
  readonly kind: 'selection.marquee'
  readonly press: PointerSample
  readonly rootBox: DOMRect
  readonly startViewport: Camera
  /** The screen rectangle, from the moment the pointer has left the activation distance. */
  rectangle: SpatialBounds | null
}

interface Drag {
  readonly kind: 'drag.node' | 'drag.group'
  readonly press: PointerSample
  readonly gesture: OpenGesture
  /**
   * Zoom at the press, used for the whole drag so that the same pointer offset keeps giving the
   * same world offset.
   */
  readonly zoom: number
  readonly alignment: DragAlignmentSession
  /**
   * Set when a plain press left this node as the whole selection; a release without movement then
   * triggers the primary action.
   */
  readonly primaryActionNodeId: string | null
  /**
   * Last offset sent to the gesture, in world units from the press and after snapping. It is a
   * total and not a step.
   */
  applied: Point
  moved: boolean
}

/**
 * Shift wins when it is held together with Ctrl or Meta. The keys are read from the press, so
 * letting go of them during the marquee does not change the mode.
 */
const modeOf = (press: PointerSample): SelectionMode =>
  press.shiftKey ? 'add' : hasModifier(press) ? 'toggle' : 'replace'
const differs = (a: Point, b: Point) => Math.abs(a.x - b.x) > WORLD_EPSILON || Math.abs(a.y - b.y) > WORLD_EPSILON

/**
 * Keeps the marquee inside the root when the pointer leaves it: in a box 800 wide, a local x of
 * 830 becomes 800 and -20 becomes 0.
 */
function pointWithin(box: DOMRect, pointer: PointerSample): Point {
  const { x, y } = localPoint(pointer, box)
  return { x: clamp(x, 0, box.width), y: clamp(y, 0, box.height) }
}

function showMarquee(element: HTMLElement | undefined, rectangle: SpatialBounds | null): void {
  if (!element) return
  const frame = rectangle && frameOfBounds(rectangle)
  element.hidden = !frame
  element.style.transform = frame ? `translate3d(${frame.x}px, ${frame.y}px, 0)` : ''
  element.style.width = frame ? `${frame.width}px` : ''
  element.style.height = frame ? `${frame.height}px` : ''
}

export function createMarqueeDragController(needs: MarqueeDragNeeds): MarqueeDragController {
  const { root, spatialIndex, dispatchIntent, nextTransactionId, marqueeElement } = needs
  const scene = needs.sceneStore.getSnapshot
  const guides = needs.alignmentGuideElement && createAlignmentGuideRenderer(needs.alignmentGuideElement)
  let session: Marquee | Drag | null = null
  let lastPointer: PointerSample | null = null
  let disposed = false

  // Refuses a second press while a session runs, which is what keeps `session` from being
  // overwritten with its gesture still open.
  const mayBegin = (press: PointerSample) => !disposed && !session && press.button === PRIMARY_BUTTON
  // Filters out other pointers, such as a second finger, during a running session.
  const sessionOf = (pointerId: number) => (session?.press.pointerId === pointerId ? session : null)

  function start(next: Marquee | Drag): void {
    session = next
    needs.onGestureActiveChange?.(next.kind)
  }

  // The session is cleared first, so whoever hears `onGestureActiveChange(null)` already finds the
  // controller idle and may begin anew.
  function end({ press }: Marquee | Drag): void {
    session = null
    showMarquee(marqueeElement, null)
    guides?.clear()
    setPointerCaptured(root, press.pointerId, false)
    needs.onGestureActiveChange?.(null)
  }

  function beginMarquee(press: PointerSample): boolean {
    if (!mayBegin(press)) return false
    // Measured once at the press, so both corners of the rectangle refer to the same box for the
    // whole marquee.
    const rootBox = root.getBoundingClientRect()
    start({ kind: 'selection.marquee', press, rootBox, startViewport: scene().viewport, rectangle: null })
    return true
  }

  /** False when the view has moved under the marquee, which ends it. */
  function updateMarquee(marquee: Marquee, move: PointerSample): boolean {
    // The rectangle is in screen pixels, so after a pan or zoom its first corner would lie over
    // another part of the scene.
    if (!equalCameras(scene().viewport, marquee.startViewport)) {
      end(marquee)
      return false
    }
    const [from, to] = [pointWithin(marquee.rootBox, marquee.press), pointWithin(marquee.rootBox, move)]
    // Once shown, the rectangle follows the pointer even back inside the activation distance, so a
    // marquee cannot turn into a click again.
    if (marquee.rectangle || distanceBetween(from, to) >= MARQUEE_ACTIVATION_PX)
      marquee.rectangle = boundsBetween(from, to)
    showMarquee(marqueeElement, marquee.rectangle)
    return true
  }

  // Without a rectangle this was a click: in replace mode it clears the selection, with a modifier
  // held it leaves it alone.
  function selectByMarquee({ press, rectangle, startViewport }: Marquee): void {
    const mode = modeOf(press)
    if (rectangle) {
      // The start viewport still equals the current one here, because the update at release has
      // just compared them.
      const corner = (x: number, y: number) => screenToWorld({ x, y }, startViewport)
      const bounds = boundsBetween(corner(rectangle.minX, rectangle.minY), corner(rectangle.maxX, rectangle.maxY))
      const targets = (needs.edgeBoxHitTest?.(bounds) ?? []).map((id) => ({ id, kind: 'edge' as const }))
      const transactionId = nextTransactionId('marquee-selection')
      // Edges are hit-tested here and passed as targets, while nodes are looked up from `bounds`
      // when the intent is planned. Groups are left out by `includeKinds`.
      dispatchIntent({ type: 'selection.box', bounds, includeKinds: ['node'], mode, targets, transactionId })
    } else if (mode === 'replace') {
      dispatchIntent({
        type: 'selection.multi',
        targets: [],
        mode,
        transactionId: nextTransactionId('clear-selection'),
      })
    }
  }

  function finishMarquee(marquee: Marquee, release: PointerSample, cancelled: boolean): FinishRecord {
    // The release counts as a last move, so a quick marquee with no move event in between still
    // gets its rectangle.
    const completed = !cancelled && updateMarquee(marquee, release)
    // The update may have ended the session already when the view had moved; ending it twice would
    // report the change twice.
    if (session === marquee) end(marquee)
    if (completed) selectByMarquee(marquee)
    return {
      cancelled: !completed,
      handled: true,
      historyCommitted: false,
      kind: marquee.kind,
      moved: marquee.rectangle !== null,
    }
  }

  function select(target: SelectionTarget, mode: SelectionMode): void {
    dispatchIntent({
      type: 'selection.single',
      target,
      mode,
      transactionId: nextTransactionId(`select-${target.kind}`),
    })
  }

  function startDrag(
    press: PointerSample,
    begin: Omit<GestureIntent, 'phase'> & { readonly type: Drag['kind'] },
    movingNodeIds: readonly string[],
    primaryActionNodeId: string | null,
  ): void {
    const gesture = openGesture(dispatchIntent, begin)
    // When the gesture could not be opened no session starts, and the begin methods still answer
    // true because the press has been used for selecting.
    if (!gesture) return
    const snapshot = scene()
    // Created after the gesture has opened but before any offset is applied, so the snapshot shows
    // the nodes at their starting places.
    const alignment = createDragAlignmentSession({ movingNodeIds, snapshot, spatialIndex })
    const { zoom } = snapshot.viewport
    start({
      kind: begin.type,
      press,
      gesture,
      zoom,
      alignment,
      primaryActionNodeId,
      applied: { x: 0, y: 0 },
      moved: false,
    })
  }

  // Selects first and then drags whatever is selected. A press on a node that is already selected
  // keeps the selection, so several nodes move together; a press on another node replaces it. The
  // answer tells whether the press was taken, not whether a drag began.
  function beginNodeDrag(press: PointerSample, id: string): boolean {
    if (!mayBegin(press) || !scene().nodesById.has(id)) return false
    if (hasModifier(press)) select({ kind: 'node', id }, 'toggle')
    else if (!scene().selection.nodeIds.has(id)) select({ kind: 'node', id }, 'replace')
    // Read again, because the select above may have replaced the snapshot.
    const { selection } = scene()
    // A modifier press that toggled the node off ends here: the press is used up, but there is
    // nothing to drag.
    if (!selection.nodeIds.has(id)) return true
    const nodeIds = [...selection.nodeIds]
    // Counted after the press has selected the node, so the first plain click on an unselected
    // node qualifies as well.
    const primaryActionNodeId = !hasModifier(press) && selectionSize(selection) === 1 ? id : null
    startDrag(
      press,
      { type: 'drag.node', gestureId: nextTransactionId('node-drag'), nodeIds },
      nodeIds,
      primaryActionNodeId,
    )
    return true
  }

  function beginGroupDrag(press: PointerSample, id: string): boolean {
    const { groupsById, nodesById } = scene()
    // Duplicate members and ids without a node are dropped before counting, so a group listing `a,
    // a, gone` has one member and cannot be dragged.
    const memberIds = unique(groupsById.get(id)?.memberIds ?? []).filter((memberId) => nodesById.has(memberId))
    if (!mayBegin(press) || memberIds.length < 2) return false
    // A function rather than a value, since it is asked once before and once after the select.
    const isSoleSelection = () => selectionSize(scene().selection) === 1 && scene().selection.groupIds.has(id)
    if (!isSoleSelection()) select({ kind: 'group', id }, 'replace')
    if (isSoleSelection()) {
      startDrag(
        press,
        { type: 'drag.group', gestureId: nextTransactionId('group-drag'), groupIds: [id] },
        memberIds,
        null,
      )
    }
    return true
  }

  // Answers the world offset to apply. With snapping off, leftover guides are cleared, since the
  // setting is read on each move and can change during a drag.
  function snapped({ alignment, zoom }: Drag, offset: Point): Point {
    if (!needs.getGridSnapEnabled?.()) {
      guides?.clear()
      return offset
    }
    alignment.prepare()
    const result = alignment.resolve(offset, zoom)
    guides?.render(result, scene().viewport)
    return { x: result.deltaX, y: result.deltaY }
  }

  function updateDrag(drag: Drag, move: PointerSample): boolean {
    const { x, y } = offsetFrom(drag.press, move)
    drag.moved ||= Math.abs(x) + Math.abs(y) > DRAG_THRESHOLD_PX
    if (!drag.moved) return true
    // Screen pixels become world units: 30 px at zoom 2 is an offset of 15. The offset is counted
    // from the press, so skipped moves lose nothing.
    const deltaWorld = snapped(drag, { x: x / drag.zoom, y: y / drag.zoom })
    if (differs(deltaWorld, drag.applied)) {
      drag.applied = deltaWorld
      drag.gesture.update({ deltaWorld })
    }
    return true
  }

  function finishDrag(drag: Drag, release: PointerSample, cancelled: boolean): FinishRecord {
    // Applies the release position first, as the last move event may lag behind it. A cancelled
    // drag skips this and keeps its last preview for the gesture to undo.
    if (!cancelled) updateDrag(drag, release)
    const { gesture, kind, moved, primaryActionNodeId } = drag
    // Judged on the snapped offset, so a drag that snaps back to its start is cancelled instead of
    // committed as an empty change.
    const displaced = !cancelled && differs(drag.applied, { x: 0, y: 0 })
    // Ends the session before the gesture is closed, so listeners of that commit or cancel see no
    // drag in progress.
    end(drag)
    if (!displaced) gesture.cancel()
    const historyCommitted = displaced && gesture.commit()
    if (historyCommitted) needs.onHistoryAvailabilityChange?.()
    if (primaryActionNodeId && !cancelled && !moved && !hasModifier(release))
      needs.onNodePrimaryAction?.(primaryActionNodeId)
    return { cancelled, handled: true, historyCommitted, kind, moved }
  }

  function finish(release: PointerSample, cancelled = false): FinishRecord {
    const own = sessionOf(release.pointerId)
    if (!own) return { cancelled, handled: false, historyCommitted: false, kind: null, moved: false }
    return own.kind === 'selection.marquee'
      ? finishMarquee(own, release, cancelled)
      : finishDrag(own, release, cancelled)
  }

  function cancel(pointerId?: number): boolean {
    const own = pointerId === undefined ? session : sessionOf(pointerId)
    // The press stands in for the release, which is enough because a cancelled finish reads no
    // position or modifier from it.
    return own !== null && finish(own.press, true).handled
  }

  // Hides the element before the first press, whatever state it was created in.
  showMarquee(marqueeElement, null)
  return Object.freeze<MarqueeDragController>({
    beginMarquee,
    beginNodeDrag,
    beginGroupDrag,
    update(move) {
      const own = sessionOf(move.pointerId)
      return own !== null && (own.kind === 'selection.marquee' ? updateMarquee(own, move) : updateDrag(own, move))
    },
    finish,
    cancel,
    getGestureKind: () => session?.kind ?? null,
    getPointerId: () => session?.press.pointerId ?? null,
    recordPointer: (event) =>
      void (lastPointer = event.target instanceof Node && root.contains(event.target) ? event : null),
    clearPointer: () => void (lastPointer = null),
    // Converted when asked and not when recorded, so the answer is right after a pan or zoom under
    // a resting pointer.
    getCurrentPointerWorld: () => lastPointer && worldPointOver(root, lastPointer, scene().viewport),
    dispose() {
      // Has to run while the guides still exist, because ending a session clears them.
      cancel()
      lastPointer = null
      disposed = true
      guides?.dispose()
    },
  })
}
