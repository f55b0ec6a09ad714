/*
 * Listens for pointer events on the canvas and decides at the press who handles the pointer until
 * it is let go. The button, the space key and what lies under the pointer choose between a menu
 * press, a pan, a link and a selection gesture, each wrapped in the same small owner object. One
 * variable holds the current owner: while it is set, moves go to that owner, and otherwise they
 * feed the hover. Release and cancel both end it through a single function.
 */
import type { SceneStore } from '#shared/canvas/scene/types.ts'
import { screenToWorld } from '#shared/canvas/scene/viewport.ts'
import type { MeasuringHooks } from '#shared/measuring/hooks.ts'
import { CANVAS_ATTRIBUTES } from '../constants.ts'
import type { FrameScheduler } from '../frame/frame-scheduler.ts'
import { listen, releaseAll } from '#pages/ui/listeners.ts'
import { openGesture, type DispatchIntent } from '../interaction/intents.ts'
import type { MarqueeDragController } from '../interaction/marquee-drag-controller.ts'
import {
  closestWith,
  hasModifier,
  isExcludedOverlay,
  latestPerFrame,
  localPoint,
  MIDDLE_BUTTON,
  offsetFrom,
  SECONDARY_BUTTON,
  setPointerCaptured,
  type PointerSample,
} from '../interaction/pointer.ts'
import type { PointerMenuPress, PresentedFrames } from '../ports.ts'
import type { ConnectionDrag } from './connection-drag.ts'
import type { HoverTracker } from './hover-tracker.ts'
import { findCollapsedMemberState, type PointerTargets } from './pointer-targets.ts'

export interface PointerRouterNeeds {
  readonly root: HTMLElement
  readonly sceneStore: Pick<SceneStore, 'getSnapshot'>
  readonly presented: Pick<PresentedFrames, 'getPresentedSlice'>
  readonly targets: PointerTargets
  readonly hover: Pick<HoverTracker, 'record'>
  readonly marqueeDrag: MarqueeDragController
  readonly connectionDrag: ConnectionDrag
  readonly pointerMenuPress?: PointerMenuPress
  readonly dispatchIntent: DispatchIntent
  readonly nextTransactionId: (label: string) => string
  readonly scheduleBeforeFrame: FrameScheduler['scheduleBeforeFrame']
  readonly isSpacePanActive: () => boolean
  readonly getViewportLocked?: () => boolean
  /** Before a press is routed: whatever else moves the view has to stop. */
  readonly onPress: () => void
  /**
   * Called after an owner has been taken and after one has been let go, with getOwnerKind already
   * giving the new answer.
   */
  readonly onOwnerChange: () => void
  readonly onActivateCollapsedMember?: (groupId: string, nodeId: string) => unknown
  readonly onDismissCollapsedGroupInspection?: () => void
  readonly onHistoryAvailabilityChange?: () => void
  readonly performanceInstrumentation?: MeasuringHooks
}

/** Hands each pressed pointer to exactly one owner, and its moves to that owner once a frame. */
export interface PointerRouter {
  readonly getOwnerKind: () => PointerOwner['kind'] | null
  /** Puts back what the running gesture changed; false when none ran. */
  readonly cancel: () => boolean
  readonly dispose: () => void
}

/**
 * What the router asks of a gesture. An owner that was taken ends with one call, either release or
 * cancel, and release has to apply the final position itself because a waiting move is dropped
 * before it.
 */
interface PointerOwner {
  readonly kind: 'menu' | 'connection' | 'selection' | 'pan'
  readonly move: (event: PointerSample) => void
  readonly release: (event: PointerSample) => void
  readonly cancel: () => void
}

export function createPointerRouter(needs: PointerRouterNeeds): PointerRouter {
  const { root, targets, hover, marqueeDrag, connectionDrag, pointerMenuPress, dispatchIntent, nextTransactionId } =
    needs
  const scene = needs.sceneStore.getSnapshot
  const report = (kind: 'move' | 'up' | 'cancel') =>
    needs.performanceInstrumentation?.onPointerEvent?.(kind, performance.now())
  // The owner is looked up when the frame runs and not when the move arrives, so a move without an
  // owner by then does nothing.
  const moves = latestPerFrame(needs, (event: PointerSample) => held?.owner.move(event))
  let held: { readonly pointerId: number; readonly owner: PointerOwner } | null = null

  // The box and the world point are taken at the press, and later samples are placed relative to
  // that same box. Null when there is no menu handler or when it declines the press.
  function beginMenu(press: PointerSample): PointerOwner | null {
    const { pointerId } = press
    const box = root.getBoundingClientRect()
    const originLocal = localPoint(press, box)
    const originWorld = screenToWorld(originLocal, scene().viewport)
    const target = targets.targetAt(originWorld, press.target)
    const boundary = { width: box.width, height: box.height }
    if (!pointerMenuPress?.begin({ pointerId, boundary, originLocal, originWorld, target })) return null
    const tell = (step: 'update' | 'finish') => (event: PointerSample) => {
      const { x, y } = localPoint(event, box)
      pointerMenuPress[step](pointerId, x, y)
    }
    return {
      kind: 'menu',
      move: tell('update'),
      release: tell('finish'),
      cancel: () => pointerMenuPress.cancel(pointerId),
    }
  }

  function beginPan(press: PointerSample): PointerOwner | null {
    // With the view locked the press gets no owner, so its moves go on feeding the hover.
    if (needs.getViewportLocked?.()) return null
    const gesture = openGesture(dispatchIntent, { type: 'viewport.pan', gestureId: nextTransactionId('pointer-pan') })
    if (!gesture) return null
    // The offset is counted from the press and not from the last move, so skipped samples lose
    // nothing. A press at x 100 followed by moves to 110 and 130 sends 10 and then 30.
    const move = (event: PointerSample) => gesture.update({ deltaScreen: offsetFrom(press, event) })
    const release = (event: PointerSample) => {
      // The last stretch of the pan is sent before the commit, as the release may come with a move
      // still waiting.
      move(event)
      if (gesture.commit()) needs.onHistoryAvailabilityChange?.()
    }
    return { kind: 'pan', move, release, cancel: gesture.cancel }
  }

  // The link drag does its own final update and commit in finish, so its methods serve as the
  // owner's without wrapping.
  function beginConnection(press: PointerSample, port: Element): PointerOwner | null {
    const { begin, update: move, finish: release, cancel } = connectionDrag
    return begin(press, port) ? { kind: 'connection', move, release, cancel } : null
  }

  /** The owner of the session that the marquee and drag controller has just begun, if it has. */
  function sessionOwner(onClick?: () => unknown): PointerOwner | null {
    // The controller tells through its pointer id whether a session began; null means that it did
    // not, and the press stays without an owner.
    if (marqueeDrag.getPointerId() === null) return null
    const release = (event: PointerSample) => {
      const { handled, cancelled, moved } = marqueeDrag.finish(event)
      // A click is a session that the controller handled and that ended without moving or being
      // cancelled.
      if (handled && !cancelled && !moved) onClick?.()
    }
    return { kind: 'selection', move: marqueeDrag.update, release, cancel: () => marqueeDrag.cancel() }
  }

  function beginOnNode(press: PointerSample, nodeId: string): PointerOwner | null {
    // A member of a collapsed group stands for its group: a drag moves the whole group, while a
    // click without movement activates that member.
    const member = findCollapsedMemberState(scene(), nodeId, needs.presented.getPresentedSlice(nodeId))
    if (member && scene().groupsById.get(member.groupId)?.collapsed) {
      marqueeDrag.beginGroupDrag(press, member.groupId)
      return sessionOwner(() => needs.onActivateCollapsedMember?.(member.groupId, nodeId))
    }
    marqueeDrag.beginNodeDrag(press, nodeId)
    return sessionOwner()
  }

  function beginSelection(press: PointerSample): PointerOwner | null {
    const target = targets.targetAt(
      screenToWorld(localPoint(press, root.getBoundingClientRect()), scene().viewport),
      press.target,
    )
    if (target.kind === 'node') return beginOnNode(press, target.id)
    // A link is selected at the press itself and cannot be dragged, so there is no owner and
    // nothing is left to do on release.
    if (target.kind === 'edge') {
      const mode = hasModifier(press) ? 'toggle' : 'replace'
      dispatchIntent({ type: 'selection.single', target, mode, transactionId: nextTransactionId('select-edge') })
      return null
    }
    // With a modifier the plate of a group counts as blank, so that its members can be picked by a marquee.
    if (target.kind === 'group' && !hasModifier(press) && marqueeDrag.beginGroupDrag(press, target.id))
      return sessionOwner()
    // Reached on blank canvas, on a group pressed with a modifier, and on a group whose drag did
    // not begin. A click that draws no marquee dismisses the inspection of a collapsed group.
    marqueeDrag.beginMarquee(press)
    return sessionOwner(needs.onDismissCollapsedGroupInspection)
  }

  // The order sets the priority. A press with another button first ends a menu press, and panning
  // comes before ports, so with the space pan active a press on a port moves the view instead of
  // starting a link.
  function route(press: PointerSample, port: Element | null): PointerOwner | null {
    if (press.button === SECONDARY_BUTTON) return beginMenu(press)
    pointerMenuPress?.cancel()
    if (press.button === MIDDLE_BUTTON || needs.isSpacePanActive()) return beginPan(press)
    return port ? beginConnection(press, port) : beginSelection(press)
  }

  function pointerdown(press: PointerEvent): void {
    const port = closestWith(press.target, CANVAS_ATTRIBUTES.connectionNodeId)
    // A second finger or button is ignored while a pointer is held. Overlays keep their own
    // presses, except on a port, which may lie inside one.
    if (held || press.button > SECONDARY_BUTTON || (!port && isExcludedOverlay(press.target))) return
    // The middle button would start the browser's own scrolling.
    if (press.button === MIDDLE_BUTTON) press.preventDefault()
    needs.onPress()
    marqueeDrag.recordPointer(press)
    // An open editor saves when it loses the focus, which must happen before a gesture holds its node.
    root.focus({ preventScroll: true })
    // A text selected beside the canvas would be copied in place of its nodes.
    getSelection()?.removeAllRanges()
    const owner = route(press, port)
    if (!owner) return
    // Set before the capture and the callback, so that whoever is told of the change already finds
    // the new owner.
    held = { pointerId: press.pointerId, owner }
    // With the capture the root keeps getting the moves after the pointer has left it.
    setPointerCaptured(root, press.pointerId, true)
    needs.onOwnerChange()
  }

  function pointermove(event: PointerEvent): void {
    marqueeDrag.recordPointer(event)
    if (!held) return hover.record(event)
    // Moves of other pointers reach neither the owner nor the hover during a gesture.
    if (event.pointerId !== held.pointerId) return
    // A menu press must hear of every move: one that strays and returns within a frame is no click.
    if (held.owner.kind === 'menu') return held.owner.move(event)
    report('move')
    moves.push(event)
  }

  // Ends the current owner in the way the caller chooses, and returns false when there is none.
  function letGo(end: (owner: PointerOwner) => void): boolean {
    const ending = held
    if (!ending) return false
    // Cleared before the owner ends, so a cancel that is called from inside the ending finds
    // nothing held and cannot end it twice.
    held = null
    moves.drop()
    setPointerCaptured(root, ending.pointerId, false)
    try {
      end(ending.owner)
    } finally {
      // In a finally block, so the change of owner is announced even when the ending throws.
      needs.onOwnerChange()
    }
    return true
  }

  const cancel = () => letGo((owner) => owner.cancel())

  function pointerup(event: PointerEvent): void {
    // Covers the case without an owner too: held?.pointerId is then undefined, which equals no
    // pointer id.
    if (event.pointerId !== held?.pointerId) return
    report('up')
    letGo((owner) => owner.release(event))
    // The hover got no moves during the gesture, so the release point brings it up to date.
    hover.record(event)
  }

  function pointercancel(event: PointerEvent): void {
    if (event.pointerId !== held?.pointerId) return
    report('cancel')
    cancel()
  }

  const unbind = releaseAll(
    listen(root, {
      pointerdown,
      pointermove,
      pointerleave: marqueeDrag.clearPointer,
      // The browser's own menu is suppressed on the canvas but stays available inside excluded
      // overlays.
      contextmenu: (event) => isExcludedOverlay(event.target) || event.preventDefault(),
    }),
    // On the window, so that a release ends the gesture even when the capture was refused or lost.
    listen(window, { pointerup, pointercancel }, { capture: true }),
  )
  // Disposing also cancels a running gesture, so its changes are put back and the pointer capture
  // is released.
  return Object.freeze({ getOwnerKind: () => held?.owner.kind ?? null, cancel, dispose: releaseAll(cancel, unbind) })
}
