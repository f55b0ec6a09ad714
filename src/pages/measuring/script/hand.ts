import type { Point } from '#shared/canvas/types.ts'
import { isExcludedOverlay, MIDDLE_BUTTON, PRIMARY_BUTTON } from '#pages/canvas/engine/interaction/pointer.ts'
import { nextFrame } from './frames.ts'

/** No pointer of the machine has it, so a person's mouse does not end a gesture of the script. */
const POINTER_ID = 4711
const BITS = { [PRIMARY_BUTTON]: 1, [MIDDLE_BUTTON]: 4 }
type Button = keyof typeof BITS

/** Uses the canvas through the events and elements that a person's pointer and wheel use. Points are the page's. */
export function createHand(root: HTMLElement) {
  let buttons = 0

  /** What lies over the canvas keeps its input to itself. */
  function elementAt({ x, y }: Point): Element {
    const element = document.elementFromPoint(x, y)
    return element && root.contains(element) && !isExcludedOverlay(element) ? element : root
  }

  function send(type: string, element: Element, { x, y }: Point, button: number): void {
    const shared = { bubbles: true, cancelable: true, composed: true, pointerType: 'mouse', isPrimary: true }
    const place = { pointerId: POINTER_ID, clientX: x, clientY: y, button, buttons }
    element.dispatchEvent(new PointerEvent(type, { ...shared, ...place }))
  }

  function press(at: Point, button: Button = PRIMARY_BUTTON, element = elementAt(at)): void {
    buttons = BITS[button]
    send('pointerdown', element, at, button)
  }

  /** A pressed pointer belongs to the canvas wherever it goes. */
  const move = (to: Point) => send('pointermove', root, to, -1)

  /** Cancelled, a gesture changes nothing. */
  function letGo(type: 'pointerup' | 'pointercancel', at: Point, button: Button = PRIMARY_BUTTON): void {
    buttons = 0
    send(type, root, at, button)
  }

  /** Along the points, one each frame. */
  async function drag(path: readonly Point[], button: Button = PRIMARY_BUTTON): Promise<void> {
    press(path[0]!, button)
    for (const point of path.slice(1)) {
      await nextFrame()
      move(point)
    }
    await nextFrame()
    letGo('pointerup', path.at(-1)!, button)
  }

  /** One event each frame. */
  async function wheel(at: Point, deltas: readonly Point[], ctrlKey = false): Promise<void> {
    const element = elementAt(at)
    for (const { x, y } of deltas) {
      const place = { clientX: at.x, clientY: at.y, deltaX: x, deltaY: y, ctrlKey }
      element.dispatchEvent(new WheelEvent('wheel', { ...place, bubbles: true, cancelable: true, composed: true }))
      await nextFrame()
    }
  }

  return Object.freeze({ click: (at: Point) => drag([at]), drag, wheel, press, move, letGo })
}
