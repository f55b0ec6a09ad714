/*
 * Slides the intro up and the login form in after it, with one number, progress, deciding place,
 * opacity, reachability and whether the drawings run. Wheel, keys, the cue and the two show
 * methods choose a target through animateTo, whose frames ease progress to it; a drag writes
 * progress directly and hands over to animateTo on release. finishArrival ends a move and may
 * focus the username. Set-up runs it once too, so both layers have their styles from the start.
 */
import { createDisposalStore } from '#shared/kit/disposal.ts'
import { clamp } from '#shared/kit/values.ts'
import { type Decoration, listen, oncePerFrame, reducedMotionQuery, smoothstep } from '../drawing/animation.ts'

export interface TransitionController {
  /** From 0 at the intro to 1 at the login form. */
  readonly progress: number
  readonly showIntro: () => void
  readonly showLogin: () => void
  readonly destroy: () => void
}

interface Drag {
  readonly pointerId: number
  readonly startY: number
  readonly startProgress: number
  lastY: number
  lastTime: number
  /** Pixels in a millisecond; upward is negative. */
  velocity: number
}

const INTERACTIVE = 'input, button, label, form, a, textarea, select, .login-panel, .login-modal-backdrop'
const EDITABLE = 'input, textarea, select, [contenteditable="true"]'
const KEY_AIMS: Record<string, 0 | 1> = { ArrowDown: 1, PageDown: 1, ' ': 1, ArrowUp: 0, PageUp: 0, Escape: 0 }
const FLICK_VELOCITY = 0.32

const isModalOpen = () => document.querySelector('.login-modal-backdrop') !== null

function present({ style }: HTMLElement, shiftPercent: number, scale: number, opacity: number): void {
  style.transform = `translateY(${shiftPercent.toFixed(3)}%) scale(${scale.toFixed(4)})`
  style.opacity = opacity.toFixed(4)
}

function setReachable(element: HTMLElement, reachable: boolean): void {
  element.style.pointerEvents = reachable ? 'auto' : 'none'
  element.setAttribute('aria-hidden', String(!reachable))
  element.toggleAttribute('inert', !reachable)
}

/** Moves between the intro and the login form below it: by the cue, the wheel, a drag or a key. */
export function createTransitionController(
  intro: HTMLElement,
  loginShell: HTMLElement,
  introDrawings: readonly Decoration[],
): TransitionController {
  const owned = createDisposalStore()
  const reducedMotion = reducedMotionQuery()
  // Kept before the first applyProgress overwrites them, so destroy can put back the inline
  // styles.
  const { transform, opacity, pointerEvents } = loginShell.style
  let progress = 0
  // Someone whose session was ended has to see why, not the intro.
  let focusOnArrival = loginShell.hasAttribute('data-skip-intro')
  let target: 0 | 1 = focusOnArrival ? 1 : 0
  let previousFrame = 0
  let lastWheel = -Infinity
  let drag: Drag | null = null

  function applyProgress(next: number): void {
    progress = next
    present(intro, -100 * next, 1 - 0.018 * next, 1 - 0.94 * smoothstep(0.18, 0.95, next))
    present(loginShell, 100 * (1 - next), 0.992 + 0.008 * next, smoothstep(0.08, 0.72, next))
    // Between 0.42 and 0.68 neither layer takes input; the gap keeps both from being reachable at
    // once.
    setReachable(intro, next < 0.42)
    setReachable(loginShell, next > 0.68)
    for (const drawing of introDrawings) drawing.setActive(next < 0.985)
    document.body.classList.toggle('tle-login-revealed', next > 0.64)
  }

  function finishArrival(): void {
    // The exact target comes first: on the way to the login form it lifts inert, and an inert
    // field could not take the focus below.
    applyProgress(target)
    // Someone who is quick enough to be typing already keeps their place.
    const isTyping = loginShell.contains(document.activeElement) && document.activeElement?.matches(EDITABLE)
    if (focusOnArrival && !isTyping)
      loginShell.querySelector<HTMLElement>('input[autocomplete="username"]')?.focus({ preventScroll: true })
    focusOnArrival = false
  }

  const frame = oncePerFrame(owned, (now) => {
    if (drag) return
    const elapsedMs = clamp(now - previousFrame, 0, 40)
    // The share of the gap closed depends on elapsed time, not on the frame count: 16 ms towards
    // the login form closes about 12.7 %.
    const next = progress + (target - progress) * (1 - Math.exp(-elapsedMs / (target === 1 ? 118 : 132)))
    previousFrame = now
    if (Math.abs(target - next) < 0.0008) return finishArrival()
    applyProgress(next)
    frame.request()
  })

  function animateTo(aim: 0 | 1, focus = true): void {
    if (aim === 0 && isModalOpen()) return
    target = aim
    focusOnArrival = focus && aim === 1
    frame.cancel()
    if (reducedMotion.matches) return finishArrival()
    // Starts the clock anew; otherwise the time spent at rest would make the first step a full 40
    // ms one.
    previousFrame = performance.now()
    frame.request()
  }

  function handleWheel(event: WheelEvent): void {
    const { deltaX, deltaY, timeStamp } = event
    if (drag || isModalOpen() || Math.abs(deltaY) < Math.max(5, Math.abs(deltaX))) return
    const aim = deltaY > 0 ? 1 : 0
    // A wheel turn towards the present target restarts the move while progress is more than 0.03
    // away, and after that keeps its default effect. A turn the other way is ignored for 180 ms
    // after the last accepted one.
    if (aim === target ? Math.abs(progress - target) <= 0.03 : timeStamp - lastWheel < 180) return
    event.preventDefault()
    lastWheel = timeStamp
    animateTo(aim)
  }

  function handlePointerDown({ button, target: pressed, pointerId, clientY, timeStamp }: PointerEvent): void {
    // Past halfway the form's own controls keep their presses; before that even a press on a
    // button may begin a drag.
    if (
      button !== 0 ||
      isModalOpen() ||
      !(pressed instanceof Element) ||
      (progress > 0.5 && pressed.closest(INTERACTIVE))
    )
      return
    // Movement counts from the progress at the press, so a slide caught halfway does not jump.
    drag = { pointerId, startY: clientY, startProgress: progress, lastY: clientY, lastTime: timeStamp, velocity: 0 }
    frame.cancel()
    try {
      pressed.setPointerCapture(pointerId)
    } catch {
      // The drag still follows the window's pointer events.
    }
  }

  function handlePointerMove({ pointerId, clientY, timeStamp }: PointerEvent): void {
    if (drag?.pointerId !== pointerId) return
    Object.assign(drag, {
      velocity: (clientY - drag.lastY) / Math.max(timeStamp - drag.lastTime, 1),
      lastY: clientY,
      lastTime: timeStamp,
    })
    // An upward drag over the intro's full height is worth 1: 200 px up on 800 px adds 0.25.
    applyProgress(clamp(drag.startProgress + (drag.startY - clientY) / Math.max(intro.offsetHeight, 1), 0, 1))
  }

  function finishDrag({ pointerId, clientY }: PointerEvent): void {
    if (drag?.pointerId !== pointerId) return
    const { velocity, startY } = drag
    drag = null
    // A quick release goes by direction, so −0.5 px per ms opens the login form even from 0.1; a
    // slower one goes to the nearer end, with 0.5 counting as login.
    const goesOn = Math.abs(velocity) > FLICK_VELOCITY ? velocity < 0 : progress >= 0.5
    animateTo(goesOn ? 1 : 0, Math.abs(clientY - startY) > 12)
  }

  function handleKeyDown(event: KeyboardEvent): void {
    const aim = KEY_AIMS[event.key]
    // The test is for undefined because 0, the intro, is a valid aim.
    if (aim === undefined || isModalOpen() || document.activeElement?.closest(EDITABLE)) return
    event.preventDefault()
    animateTo(aim)
  }

  const capturing = { capture: true, passive: true }
  listen(owned, window, 'wheel', handleWheel, { capture: true, passive: false })
  listen(owned, window, 'keydown', handleKeyDown, { capture: true })
  listen(owned, window, 'pointerdown', handlePointerDown, capturing)
  listen(owned, window, 'pointermove', handlePointerMove, capturing)
  listen(owned, window, 'pointerup', finishDrag, capturing)
  listen(owned, window, 'pointercancel', finishDrag, capturing)
  listen(owned, intro.querySelector('.tle-enter-cue')!, 'click', () => animateTo(1))
  // Repeats the present target without asking for focus: if motion is now reduced, a running slide
  // ends at once.
  listen(owned, reducedMotion, 'change', () => animateTo(target, false))
  owned.add(() => {
    Object.assign(loginShell.style, { transform, opacity, pointerEvents })
    for (const name of ['aria-hidden', 'inert']) loginShell.removeAttribute(name)
    document.body.classList.remove('tle-login-revealed')
  })

  // When the intro is skipped, a field focused before set-up would count as typing in
  // finishArrival and stop the username from being focused.
  if (document.activeElement instanceof HTMLElement && loginShell.contains(document.activeElement))
    document.activeElement.blur()
  finishArrival()

  return {
    get progress() {
      return progress
    },
    showIntro: () => animateTo(0),
    showLogin: () => animateTo(1),
    destroy: owned.dispose,
  }
}
