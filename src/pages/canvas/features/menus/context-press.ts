/*
 * Follows one press from begin through update to finish and opens the context menu if the pointer
 * stayed near its start. One press is held at a time, and calls with another pointer id leave it
 * alone. Finish takes the press away before it decides, so a second finish is ignored.
 */
import type { Point } from '#shared/canvas/types.ts'
import { finiteOr } from '#shared/kit/values.ts'
import { distanceBetween } from '../../engine/links/bezier.ts'
import type { PointerMenuPress, PointerTarget } from '../../engine/ports.ts'
import type { ContextMenuRequest, PointerMenuStore } from '../../core/pointer-menu-store.ts'

const SHORT_CLICK_PX = 5

export interface ContextPressNeeds {
  readonly store: PointerMenuStore
  readonly canOpenContext?: (target: PointerTarget) => boolean
  readonly onBeforeOpenContext?: (target: PointerTarget) => void
}

export type PressOutcome =
  | { readonly kind: 'ignored' | 'canceled' }
  | { readonly kind: 'context'; readonly target: PointerTarget }

/** Opens the context menu when a press ends where it began. */
export interface ContextPressGesture extends PointerMenuPress {
  readonly finish: (pointerId: number, x: number, y: number) => PressOutcome
  readonly dispose: () => void
}

interface Press extends ContextMenuRequest {
  readonly pointerId: number
  latest: Point
  /**
   * Once false it stays false, so coming back to the start does not help.
   */
  shortClickEligible: boolean
}

export function createContextPressGesture({
  store,
  canOpenContext,
  onBeforeOpenContext,
}: ContextPressNeeds): ContextPressGesture {
  let press: Press | null = null
  let disposed = false

  function update(pointerId: number, x: number, y: number): boolean {
    if (press?.pointerId !== pointerId) return false
    // A coordinate that is not finite keeps its last good value.
    press.latest = { x: finiteOr(x, press.latest.x), y: finiteOr(y, press.latest.y) }
    // From (10, 10) a move to (15, 10) is still short, one to (16, 10) is not.
    press.shortClickEligible &&= distanceBetween(press.latest, press.originLocal) <= SHORT_CLICK_PX
    return true
  }

  function cancel(pointerId?: number): boolean {
    // Without an id any press is dropped, and an open menu is closed even if nothing was pressed.
    if (pointerId !== undefined && pointerId !== press?.pointerId) return false
    const wasPressed = press !== null
    press = null
    return store.close() || wasPressed
  }

  return Object.freeze<ContextPressGesture>({
    begin(request) {
      if (disposed || press || !Number.isFinite(request.pointerId)) return false
      store.close()
      press = { ...request, latest: request.originLocal, shortClickEligible: true }
      return true
    },
    update,
    finish(pointerId, x, y) {
      // Kept here because cancel clears press; update still writes the last position to the same
      // object.
      const ending = press
      if (!ending || !update(pointerId, x, y)) return { kind: 'ignored' }
      cancel()
      const { target } = ending
      if (!ending.shortClickEligible || target.kind === 'group' || canOpenContext?.(target) === false)
        return { kind: 'canceled' }
      onBeforeOpenContext?.(target)
      store.openContext(ending)
      return { kind: 'context', target }
    },
    cancel,
    getPointerId: () => press?.pointerId,
    dispose() {
      disposed = true
      cancel()
    },
  })
}
