import { createDisposalStore, type DisposalStore } from '#shared/kit/disposal.ts'
import { clamp } from '#shared/kit/values.ts'
import { isEndlessMotionCalm, watchEndlessMotion } from '#pages/ui/endless-motion.ts'

export interface Decoration {
  readonly setActive: (active: boolean) => void
  readonly destroy: () => void
}

export const INERT: Decoration = Object.freeze({ setActive() {}, destroy() {} })

/** The length of a frame at 60 Hz, the unit of all speeds here. */
export const FRAME_MS = 16.667

export const reducedMotionQuery = (): MediaQueryList => matchMedia('(prefers-reduced-motion: reduce)')

export function smoothstep(min: number, max: number, value: number): number {
  const amount = clamp((value - min) / (max - min), 0, 1)
  return amount * amount * (3 - 2 * amount)
}

/** The same seed always gives the same picture. */
export function createRandom(seed: number): () => number {
  let state = seed >>> 0
  return () => (state = (Math.imul(state, 1664525) + 1013904223) >>> 0) / 2 ** 32
}

export function listen<Type extends keyof GlobalEventHandlersEventMap | 'visibilitychange'>(
  owned: DisposalStore,
  target: EventTarget,
  type: Type,
  listener: (event: (GlobalEventHandlersEventMap & DocumentEventMap)[Type]) => void,
  options: AddEventListenerOptions = { passive: true },
): void {
  target.addEventListener(type, listener as EventListener, options)
  owned.add(() => target.removeEventListener(type, listener as EventListener, options))
}

/** Gives a canvas the pixels of a box on this display, which clears it, and answers the pixel ratio. */
export function sizeCanvas(canvas: HTMLCanvasElement, width: number, height: number, highestRatio: number): number {
  const ratio = Math.min(devicePixelRatio || 1, highestRatio)
  canvas.width = Math.max(1, Math.round(width * ratio))
  canvas.height = Math.max(1, Math.round(height * ratio))
  return ratio
}

export function measureBox(element: Element): { readonly width: number; readonly height: number } {
  const { width, height } = element.getBoundingClientRect()
  return { width: Math.max(1, Math.round(width)), height: Math.max(1, Math.round(height)) }
}

/** At most one call of `work` in a frame, however often it is asked for. */
export function oncePerFrame(owned: DisposalStore, work: FrameRequestCallback) {
  let pending = 0
  function cancel(): void {
    cancelAnimationFrame(pending)
    pending = 0
  }
  function request(): void {
    if (pending || owned.isDisposed()) return
    pending = requestAnimationFrame((now) => {
      pending = 0
      work(now)
    })
  }
  owned.add(cancel)
  return { request, cancel, isPending: () => pending !== 0 }
}

export interface AnimationSteps {
  /** Its size decides that of the drawing. */
  readonly observed: Element
  readonly resize: () => void
  readonly advance: (now: number, elapsedMs: number) => void
  /** Motion has become impossible: the drawing is inactive, the page hidden, or motion is calm. */
  readonly rest?: (motionReduced: boolean) => void
  /** While this holds, it also moves when only endless motion is calm. */
  readonly isFollowingPointer?: () => boolean
}

export interface Animation extends Decoration {
  readonly owned: DisposalStore
  readonly isMoving: () => boolean
  readonly isMotionReduced: () => boolean
  /** To be called when the pointer has moved. */
  readonly wake: () => void
}

/** Frames run only while the drawing is active, visible and allowed to move. It starts inactive. */
export function createAnimation({ observed, resize, advance, rest, isFollowingPointer }: AnimationSteps): Animation {
  const owned = createDisposalStore()
  let active = false
  let previous = 0

  const mayMove = () => !isEndlessMotionCalm() || (isFollowingPointer?.() === true && !reducedMotionQuery().matches)
  const isMoving = () => active && !document.hidden && mayMove()
  const frame = oncePerFrame(owned, (now) => {
    advance(now, Math.max(0, now - previous))
    previous = now
    if (isMoving()) frame.request()
    else follow()
  })

  function follow(): void {
    if (owned.isDisposed()) return
    if (!isMoving()) {
      frame.cancel()
      rest?.(isEndlessMotionCalm())
    } else if (!frame.isPending()) {
      previous = performance.now()
      frame.request()
    }
  }

  const sizes = new ResizeObserver(oncePerFrame(owned, resize).request)
  sizes.observe(observed)
  owned.add(() => sizes.disconnect())
  listen(owned, document, 'visibilitychange', follow)
  owned.add(watchEndlessMotion(follow))

  return {
    owned,
    isMoving,
    isMotionReduced: isEndlessMotionCalm,
    wake: () => isMoving() && follow(),
    setActive(next) {
      if (next === active) return
      active = next
      follow()
    },
    destroy: owned.dispose,
  }
}
