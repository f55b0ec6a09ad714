import type { Point } from '#shared/canvas/types.ts'
import { isExcludedOverlay } from '#pages/canvas/engine/interaction/pointer.ts'
import { nextFrame } from './frames.ts'

/** No pointer of the machine has it, so a person's mouse does not end a gesture of the script. */
const POINTER_ID = 4711
const HELD: readonly number[] = [1, 4, 2]

/**
 * A pointer and a wheel over the canvas, through the events and elements that a person's use. Points are those of the
 * page.
 */
export function createHand(root: HTMLElement) {
  let held = 0

  /** A pressed pointer belongs to the canvas, and what lies over the canvas keeps its input to itself. */
  function elementAt({ x, y }: Point): Element {
    const element = held === 0 ? document.elementFromPoint(x, y) : null
    return element && root.contains(element) && !isExcludedOverlay(element) ? element : root
  }

  function send(type: string, at: Point, button: number, keys: MouseEventInit = {}): void {
    const event = new PointerEvent(type, {
      ...keys,
      bubbles: true,
      cancelable: true,
      composed: true,
      pointerId: POINTER_ID,
      pointerType: 'mouse',
      isPrimary: true,
      button,
      buttons: held,
      clientX: at.x,
      clientY: at.y,
    })
    elementAt(at).dispatchEvent(event)
  }

  function press(at: Point, button = 0, keys?: MouseEventInit): void {
    const element = elementAt(at)
    held = HELD[button]!
    element.dispatchEvent(
      new PointerEvent('pointerdown', {
        ...keys,
        bubbles: true,
        cancelable: true,
        composed: true,
        pointerId: POINTER_ID,
        pointerType: 'mouse',
        isPrimary: true,
        button,
        buttons: held,
        clientX: at.x,
        clientY: at.y,
      }),
    )
  }
  return { press, send, nextFrame }
}
