/*
 * Defines the messages through which input code asks the scene for changes, and wraps the life of
 * one gesture in a small handle. openGesture dispatches "begin" and, if that is accepted, returns
 * an object whose methods send the later phases under the same type and gesture id. Selections and
 * commands are single intents without phases.
 */
import type { SelectionMode } from '#shared/canvas/scene/selection.ts'
import type { DispatchResult, GestureResult, SelectionTarget } from '#shared/canvas/scene/types.ts'
import type { Point } from '#shared/canvas/types.ts'
import type { SpatialBounds } from '../frame/boxes.ts'

export const GESTURE_TYPES = ['viewport.pan', 'viewport.zoom', 'drag.node', 'drag.group', 'connection'] as const
export type GestureType = (typeof GESTURE_TYPES)[number]

/** Updates carry totals since `begin`, never increments, so a dropped one loses nothing. */
export interface GestureIntent {
  readonly type: GestureType
  readonly phase: 'begin' | 'update' | 'commit' | 'cancel'
  readonly gestureId: string
  readonly transactionId?: string
  readonly nodeIds?: readonly string[]
  readonly groupIds?: readonly string[]
  readonly edgeId?: string
  readonly fromNodeId?: string
  readonly fromPortId?: string
  readonly deltaScreen?: Point
  /**
   * The zoom level to reach, not a factor, unlike the offsets around it.
   */
  readonly zoom?: number
  readonly anchorScreen?: Point
  readonly deltaWorld?: Point
  readonly pointerWorld?: Point | null
  readonly toNodeId?: string
  readonly toPortId?: string
  readonly relationshipType?: string
}

export interface SelectionIntent {
  readonly type: 'selection.single' | 'selection.multi' | 'selection.box'
  readonly transactionId?: string
  readonly target?: SelectionTarget
  readonly targets?: readonly SelectionTarget[]
  readonly mode?: SelectionMode
  readonly bounds?: SpatialBounds
  readonly includeKinds?: readonly ('node' | 'group')[]
}

export interface CommandIntent {
  readonly type: 'selection.delete' | 'history.undo' | 'history.redo'
  readonly transactionId?: string
}

export type Intent = GestureIntent | SelectionIntent | CommandIntent

export interface IntentRejection {
  readonly status: 'rejected'
  /**
   * Tells the caller why an intent was turned down without an exception being thrown.
   */
  readonly reason:
    | 'gesture-not-active'
    | 'connection-incomplete'
    | 'unsupported-intent'
    | 'phase-required'
    | 'delete-preparation-failed'
  readonly gestureId?: string
  readonly type?: string
}

export type IntentResult = DispatchResult | GestureResult | IntentRejection
/**
 * The result comes back synchronously, which openGesture needs to decide at once whether a gesture
 * began or was committed.
 */
export type DispatchIntent = (intent: Intent) => IntentResult

/** A begun gesture, as the sessions that drive it see it. */
export interface OpenGesture {
  readonly type: GestureType
  readonly update: (totals: Omit<GestureIntent, 'type' | 'phase' | 'gestureId'>) => void
  /** Always ends the gesture: a refused commit is cancelled, or the scene would stay "dragging" for ever. */
  readonly commit: () => boolean
  readonly cancel: () => void
}

/** Null when the scene store does not let the gesture start. */
export function openGesture(dispatchIntent: DispatchIntent, begin: Omit<GestureIntent, 'phase'>): OpenGesture | null {
  // Anything but "started" yields null, and callers must then send no further phases.
  if (dispatchIntent({ ...begin, phase: 'begin' }).status !== 'started') return null
  const { type, gestureId } = begin
  const cancel = () => void dispatchIntent({ type, gestureId, phase: 'cancel' })
  return Object.freeze<OpenGesture>({
    type,
    // The fixed fields come after the spread, so totals with stray keys cannot redirect the update
    // to another gesture or phase.
    update: (totals) => void dispatchIntent({ ...totals, type, gestureId, phase: 'update' }),
    commit() {
      const committed = dispatchIntent({ type, gestureId, phase: 'commit' }).status === 'committed'
      // A rejected commit, such as one with "connection-incomplete", is followed by a cancel, and
      // the caller gets false.
      if (!committed) cancel()
      return committed
    },
    cancel,
  })
}
