import type { Point } from '#shared/canvas/types.ts'
import { isExcludedOverlay, MIDDLE_BUTTON, PRIMARY_BUTTON } from '#pages/canvas/engine/interaction/pointer.ts'
import { nextFrame } from './frames.ts'

/** No pointer of the machine has it, so a person's mouse does not end a gesture of the script. */
const POINTER_ID = 4711
const BITS = { [PRIMARY_BUTTON]: 1, [MIDDLE_BUTTON]: 4 }
type Button = keyof typeof BITS

const STEP_MS = 1000 / 60

/** Between the steps of one gesture. */
type Pace = () => () => Promise<unknown>
const oneEachFrame: Pace = () => nextFrame

/** A gesture takes as long as a person's: when frames are slow, several steps fall into one. */
export const paceOfAPerson: Pace = () => {
  const startedAt = performance.now()
  let steps = 0
  return async () => {
    steps += 1
    while (performance.now() - startedAt < (steps - 0.5) * STEP_MS) await nextFrame()
  }
}

/** Uses the canvas through the events and elements that a person's pointer and wheel use. Points are the page's. */
export function createHand(root: HTMLElement, pace = oneEachFrame) {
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

  /** Along the points. */
  async function drag(path: readonly Point[], button: Button = PRIMARY_BUTTON): Promise<void> {
    const nextStep = pace()
    press(path[0]!, button)
    for (const point of path.slice(1)) {
      await nextStep()
      move(point)
    }
    await nextStep()
    letGo('pointerup', path.at(-1)!, button)
  }

  async function wheel(at: Point, deltas: readonly Point[], ctrlKey = false): Promise<void> {
    const element = elementAt(at)
    const nextStep = pace()
    for (const { x, y } of deltas) {
      const place = { clientX: at.x, clientY: at.y, deltaX: x, deltaY: y, ctrlKey }
      element.dispatchEvent(new WheelEvent('wheel', { ...place, bubbles: true, cancelable: true, composed: true }))
      await nextStep()
    }
  }

  return Object.freeze({ click: (at: Point) => drag([at]), drag, wheel, press, move, letGo })
}

export type Hand = ReturnType<typeof createHand>
