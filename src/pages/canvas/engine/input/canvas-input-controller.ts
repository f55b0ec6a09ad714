/*
 * Connects the parts that handle input on the canvas: pointer routing, wheel, hover, links,
 * marquee, keyboard and view navigation. Pointer presses go through the router, which calls back
 * here on a press and on a change of owner; wheel events are received here and passed on as a zoom
 * or a pan. The parts share one scene store, so a press, a new wheel run and a step in the history
 * first end motions that may still hold it. The cursor follows from the pointer's owner, Space and
 * the hovered link.
 */
import type { SceneStore } from '#shared/canvas/scene/types.ts'
import type { Point } from '#shared/canvas/types.ts'
import { createDisposalStore } from '#shared/kit/disposal.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { CANVAS_ATTRIBUTES } from '../constants.ts'
import { listen } from '#pages/ui/listeners.ts'
import type { SpatialIndex } from '../frame/spatial-index.ts'
import type { DispatchIntent } from '../interaction/intents.ts'
import { createMarqueeDragController, type MarqueeDragNeeds } from '../interaction/marquee-drag-controller.ts'
import { isExcludedOverlay, localPoint } from '../interaction/pointer.ts'
import {
  createViewportNavigator,
  type ViewportNavigator,
  type ViewportNavigatorNeeds,
} from '../interaction/viewport-navigator.ts'
import type { ConnectionPreview } from '../links/scene-edge-geometry.ts'
import { createConnectionDrag, type ConnectionDragNeeds } from './connection-drag.ts'
import { projectConnectionPreview, type ConnectionDragState } from './connection-projections.ts'
import { createHoverTracker, type HoverTracker } from './hover-tracker.ts'
import {
  createKeyboardSelectionCommands,
  type KeyboardSelectionCommands,
  type KeyboardSelectionNeeds,
} from './keyboard-selection.ts'
import { createPointerRouter, type PointerRouterNeeds } from './pointer-router.ts'
import {
  createPointerTargets,
  findCollapsedMemberState,
  type PointerTargetNeeds,
  type PointerTargets,
} from './pointer-targets.ts'
import { createWheelGesture } from './wheel-gesture.ts'

export interface CanvasInputNeeds
  extends
    Omit<MarqueeDragNeeds, 'sceneStore' | 'spatialIndex' | 'onGestureActiveChange'>,
    Pick<ConnectionDragNeeds, 'connections' | 'resolveFrameOverride' | 'markDirty'>,
    Pick<PointerTargetNeeds, 'presented' | 'edgeHitTest'>,
    Pick<KeyboardSelectionNeeds, 'onRemoveReferenceEdges'>,
    Pick<ViewportNavigatorNeeds, 'getReducedMotion' | 'scheduleBeforeFrame'>,
    Pick<
      PointerRouterNeeds,
      | 'pointerMenuPress'
      | 'getViewportLocked'
      | 'onActivateCollapsedMember'
      | 'onDismissCollapsedGroupInspection'
      | 'performanceInstrumentation'
    > {
  readonly sceneStore: SceneStore
  readonly spatialIndex: SpatialIndex
}

/** How the page's input reaches the canvas, and how the workspace asks what the user is doing. */
export interface CanvasInputController
  extends
    Pick<ViewportNavigator, 'navigateViewportTo' | 'beginMapPan' | 'updateMapPan' | 'commitMapPan' | 'zoomFromMap'>,
    Pick<KeyboardSelectionCommands, 'deleteSelection' | 'deleteEdge'> {
  readonly hover: HoverTracker
  /** The link that is being dragged out; read it with the functions of connection-projections.ts. */
  readonly connectionDrag: ReadableStore<ConnectionDragState | null>
  readonly getConnectionPreview: () => ConnectionPreview | null
  readonly dispatchIntent: DispatchIntent
  readonly undo: () => boolean
  readonly redo: () => boolean
  readonly activateNodeFromKeyboard: (nodeId: string, toggle: boolean) => boolean
  /** Escape: puts back whatever is in progress; false when nothing was. */
  readonly dismissTransientInteractions: () => boolean
  /** Stops a navigation of the assistant, where it stands (true) or where it began (false). */
  readonly interruptExternalViewportNavigation: (commit: boolean) => void
  readonly settleAssistantViewportNavigation: () => void
  readonly getCurrentPointerWorld: () => Point | null
  readonly resolvePointerTargetAtWorld: PointerTargets['targetAt']
  /** A pointer is held on the canvas. */
  readonly isCanvasGestureActive: () => boolean
  /** That, or the wheel turns, or the user's own navigation runs. */
  readonly isUserGestureActive: () => boolean
  readonly isSpacePanActive: () => boolean
  readonly setSpacePanActive: (active: boolean) => void
  readonly setControlZoomActive: (active: boolean) => void
  readonly markUserInteractionStarted: () => void
  /** Grows whenever the user starts something: compare it to learn whether they acted in between. */
  readonly getUserInteractionRevision: () => number
  readonly subscribeUserInteraction: (listener: () => void) => () => void
  readonly dispose: () => void
}

/**
 * Keyed by the kinds of owner the router reports; `syncCursor` falls back to a resting cursor when
 * there is none.
 */
const CURSORS = { pan: 'grabbing', connection: 'crosshair', selection: 'default', menu: 'default' } as const

export function createCanvasInputController(needs: CanvasInputNeeds): CanvasInputController {
  const { root, sceneStore, presented, dispatchIntent } = needs
  const owned = createDisposalStore()
  const userRevision = createStore(0)
  const targets = createPointerTargets(needs)
  const keyboard = createKeyboardSelectionCommands(needs)
  const wheel = createWheelGesture(needs)
  const connectionDrag = createConnectionDrag({ ...needs, targets })
  const marqueeDrag = owned.own(createMarqueeDragController(needs))
  // `onEdgeHoverChange` and `isCanvasGestureActive` read `pointers`, which is assigned further
  // down. Calling either while the parts are still being created would throw, so these parts may
  // use them only later.
  const hover = owned.own(createHoverTracker({ ...needs, targets, onEdgeHoverChange }))
  const navigator = owned.own(
    createViewportNavigator({
      ...needs,
      hasPointerGesture: isCanvasGestureActive,
      nextGestureId: needs.nextTransactionId,
    }),
  )
  let spacePan = false
  let controlZoom = false
  const isSpacePanActive = () => spacePan
  const pointers = owned.own(
    createPointerRouter({
      ...needs,
      targets,
      hover,
      marqueeDrag,
      connectionDrag,
      isSpacePanActive,
      onPress: takeOver,
      onOwnerChange: syncCursor,
    }),
  )

  function isCanvasGestureActive(): boolean {
    return pointers.getOwnerKind() !== null
  }

  function markUserInteractionStarted(): void {
    userRevision.set(userRevision.getSnapshot() + 1)
  }

  /** The store runs one gesture at a time: what moves the view by itself ends where it stands. */
  function takeOver(): void {
    markUserInteractionStarted()
    // True keeps the place that was reached, while `dismissTransientInteractions` passes false to
    // put the view back.
    wheel.end(true)
    navigator.interrupt(true)
  }

  function syncCursor(): void {
    const owner = pointers.getOwnerKind()
    // Counts only while no pointer is held. An armed Space wins over a hovered link, except on a
    // locked canvas, where there is nothing to grab.
    const resting = spacePan && !needs.getViewportLocked?.() ? 'grab' : hover.getHoveredEdgeId() ? 'pointer' : 'default'
    root.setAttribute(CANVAS_ATTRIBUTES.cursor, owner ? CURSORS[owner] : resting)
  }

  function onEdgeHoverChange(): void {
    needs.markDirty('edge')
    syncCursor()
  }

  function setSpacePanActive(active: boolean): void {
    if (active === spacePan) return
    // Set before `hover.clear`, which may call back into `syncCursor`, where the new value is
    // read.
    spacePan = active
    if (active) {
      root.setAttribute(CANVAS_ATTRIBUTES.spacePan, 'armed')
      hover.clear()
    } else {
      root.removeAttribute(CANVAS_ATTRIBUTES.spacePan)
    }
    syncCursor()
  }

  function onWheel(event: WheelEvent): void {
    // A pinch on a trackpad arrives as a wheel event with `ctrlKey` set. The flag set through
    // `setControlZoomActive` is read for each event, so one run can change between pan and zoom.
    const zooms = event.ctrlKey || event.metaKey || controlZoom
    // An overlay keeps its own scrolling, but a zoom over it still goes to the canvas, as the
    // browser would otherwise zoom the page. An event that was already handled is left alone.
    if (event.defaultPrevented || (!zooms && isExcludedOverlay(event.target))) return
    // Comes before the lock is checked, so a locked canvas does not let the page scroll or zoom
    // instead.
    event.preventDefault()
    if (needs.getViewportLocked?.()) return
    // Only the first event of a run takes over. `takeOver` ends the wheel's run, so calling it for
    // each event would break every run into single steps.
    if (!wheel.isActive()) {
      takeOver()
      needs.pointerMenuPress?.cancel()
    }
    // A zoom needs the pointer's place within the root, because the point under it has to stay
    // fixed.
    if (zooms) wheel.zoom(event, localPoint(event, root.getBoundingClientRect()))
    else wheel.pan(event)
  }

  /** The releases of keys that are held when the window loses the focus never arrive. */
  function onWindowBlur(): void {
    controlZoom = false
    setSpacePanActive(false)
  }

  function dismissTransientInteractions(): boolean {
    // Asked before the interruption, after which the answer would be lost.
    const navigated = navigator.hasActiveGesture()
    navigator.interrupt(false)
    // The list makes every part cancel what it has in progress; a chain of `||` would stop at the
    // first that answers true. A missing menu press gives undefined and does not count.
    return [navigated, pointers.cancel(), needs.pointerMenuPress?.cancel(), wheel.end(false)].includes(true)
  }

  function activateNodeFromKeyboard(nodeId: string, toggle: boolean): boolean {
    hover.setKeyboardNode(nodeId)
    const snapshot = sceneStore.getSnapshot()
    const member = findCollapsedMemberState(snapshot, nodeId, presented.getPresentedSlice(nodeId))
    // A member of a collapsed group is never selected here. The callback runs only if the scene
    // itself has the group collapsed, but the answer is true either way, so the key counts as
    // handled.
    if (member) {
      if (snapshot.groupsById.get(member.groupId)?.collapsed) needs.onActivateCollapsedMember?.(member.groupId, nodeId)
      return true
    }
    needs.onDismissCollapsedGroupInspection?.()
    return keyboard.activateNode(nodeId, toggle)
  }

  function stepHistory(type: 'history.undo' | 'history.redo'): boolean {
    // Done first, since a gesture still running in the store would stand in the way of the history
    // step. The workspace is told only after a commit.
    takeOver()
    const committed = dispatchIntent({ type }).status === 'committed'
    if (committed) needs.onHistoryAvailabilityChange?.()
    return committed
  }

  /** A user's navigation ends a run of wheel events; the assistant's waits for it. */
  function byUser<Arguments extends unknown[]>(navigate: (...values: Arguments) => boolean) {
    return (...values: Arguments) => {
      markUserInteractionStarted()
      wheel.end(true)
      return navigate(...values)
    }
  }

  // A passive listener could not prevent the browser's own scrolling and zooming.
  owned.add(listen(root, { wheel: onWheel }, { passive: false }))
  owned.add(listen(window, { blur: onWindowBlur }))
  // Disposing in the middle of a wheel run keeps the view where it has got to.
  owned.add(() => wheel.end(true))
  owned.add(() => setSpacePanActive(false))
  return Object.freeze<CanvasInputController>({
    hover,
    connectionDrag: connectionDrag.state,
    // Worked out on each call from the current drag and scene, so the preview follows nodes that
    // move meanwhile.
    getConnectionPreview: () => projectConnectionPreview(connectionDrag.state.getSnapshot(), sceneStore.getSnapshot()),
    dispatchIntent,
    undo: () => stepHistory('history.undo'),
    redo: () => stepHistory('history.redo'),
    activateNodeFromKeyboard,
    dismissTransientInteractions,
    // Refused with false while a pointer is held, so that a drag does not lose the nodes it is
    // moving.
    deleteSelection: () => !isCanvasGestureActive() && keyboard.deleteSelection(),
    deleteEdge: keyboard.deleteEdge,
    navigateViewportTo(target, durationMs, options) {
      // Without options the navigation counts as the user's.
      if (options?.owner !== 'assistant') wheel.end(true)
      return navigator.navigateViewportTo(target, durationMs, options)
    },
    beginMapPan: byUser(navigator.beginMapPan),
    updateMapPan: navigator.updateMapPan,
    commitMapPan: navigator.commitMapPan,
    zoomFromMap: byUser(navigator.zoomFromMap),
    interruptExternalViewportNavigation: navigator.interruptAssistant,
    settleAssistantViewportNavigation: () => navigator.interruptAssistant(true),
    getCurrentPointerWorld: marqueeDrag.getCurrentPointerWorld,
    resolvePointerTargetAtWorld: targets.targetAt,
    isCanvasGestureActive,
    isUserGestureActive: () => isCanvasGestureActive() || wheel.isActive() || navigator.hasActiveUserGesture(),
    isSpacePanActive,
    setSpacePanActive,
    setControlZoomActive: (active) => void (controlZoom = active),
    markUserInteractionStarted,
    getUserInteractionRevision: userRevision.getSnapshot,
    subscribeUserInteraction: userRevision.subscribe,
    dispose: owned.dispose,
  })
}
